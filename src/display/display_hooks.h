#pragma once

class DisplayObject;
class Ork1Object;
class Player;

// What the second machine's object of a display object says about the mouse.
struct MouseRules {
    bool isButton = false;             // a button of that machine
    bool buttonMode = false;           // a clip that acts as one
    bool enabled = true;               // it may be the mouse's target itself
    bool children = true;              // what is in it may be
    DisplayObject* hitArea = nullptr;  // stands for its shapes; a button must have one

    static MouseRules of(const DisplayObject& object);  // as above without such an object
};

// What the display list asks of subsystems that build on it. Each owner fills in its members when it is
// installed. Null: nothing happens, movies play on without that.
struct DisplayHooks {
    // --- First script machine: whether the running code may read the object. Null: it may
    bool (*mayUseObject)(Player& player, Ork1Object& object) = nullptr;
};
extern DisplayHooks displayHooks;
