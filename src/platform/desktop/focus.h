#pragma once

#include "platform/host/loop.h"

namespace host {

struct Window;

// Whether a window has the keyboard. A menu or the desktop may borrow it: for the player the window stays
// what it was until the keyboard comes back, or has gone elsewhere.
struct Focus {
    bool isActive = false;       // for the player
    Timer* lookTimer = nullptr;  // runs while the keyboard is lent
    bool wasLent = false;        // at the last look
};

void connectFocus(Window* window);

// A menu or dialog takes the keyboard, or gives it back. Looks after it until it is settled.
void watchKeyboard(Window* window);

}  // namespace host
