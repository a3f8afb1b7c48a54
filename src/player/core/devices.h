#pragma once

#include <cstdint>

#include "foundation/clock.h"
#include "foundation/geometry/point.h"
#include "foundation/key_event.h"

// Where the mouse is and what the user holds down or has switched on, whatever movie is played.
struct Devices {
    Point mousePixels;       // in the window
    Point mousePosition;     // the same with 20 units to a pixel, as scripts' coordinates have them
    Moment mouseTime;        // when the user made the mouse's latest event, however late it is heard
    int64_t mouseDelay = 0;  // milliseconds from there until the player hears of it
    bool mouseInside = false;
    bool mouseIsDown = false;
    bool overwritesText = false;  // the Insert key has switched typing to that
    KeyEvent lastKeyEvent;
    bool inUserAction = false;  // a click or key is being handled: scripts may do what needs one

    // A key or button that goes down begins an action, and its release belongs to that. Counted from 1.
    uint32_t userActions = 0;
    uint32_t lastPageAction = 0;  // the latest for which a movie has opened a page in the browser
    uint32_t currentAction() const { return inUserAction ? userActions : 0; }
};
