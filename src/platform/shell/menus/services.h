#pragma once

class StandalonePlayer;

// Menu items whose work another subsystem does.
struct MenuService {
    bool (*enabled)(StandalonePlayer&);
    bool (*checked)(StandalonePlayer&);
    void (*run)(StandalonePlayer&);
};

inline bool never(StandalonePlayer&) {  // what has no check mark
    return false;
}

extern const MenuService printService;     // prints the movie
extern const MenuService debuggerService;  // connects to a debugger, or ends the session
extern const MenuService settingsService;  // opens the settings
