#pragma once

#include "foundation/geometry/point.h"
#include "foundation/key_event.h"

// Where the mouse is and what the user holds down or has switched on, whatever movie is played.
struct Devices {
    Point mousePixels;    // in the window
    Point mousePosition;  // the same with 20 units to a pixel, as scripts' coordinates have them
    bool mouseInside = false;
    bool mouseIsDown = false;
    bool overwritesText = false;  // the Insert key has switched typing to that
    KeyEvent lastKeyEvent;
    bool inUserAction = false;  // a click or key is being handled: scripts may do what needs one
};
