#pragma once

#include "platform/host/loop.h"
#include "platform/host/types.h"

// How large a window's view is, and whether it fills the screen.
//
// What the player wants counts at once: its picture gets that size while the desktop is still busy. Then a
// timer looks at what the desktop, or the user, has made of it. The player hears of each size that its
// picture does not have, and of the last one again once it has stood for a while.
namespace host {

struct Window;

struct ViewSize {
    Box wanted = {};                  // what the player has asked for last
    Box smallest = {}, largest = {};  // for the user; none until the player sets them
    // All these wait until the window is shown: measuring the menu bar earlier costs time twice.
    bool isApplied = false;
    Timer* lookTimer = nullptr;  // runs until the size stands
    bool isPassing = false;      // the player has heard of a size that may not be the last
};

struct FullScreen {
    bool isOn = false;  // as the player wants it
    // How often to look whether the desktop has followed. Until it has, or none is left, the window has sizes
    // and states that nobody wants.
    int looks = 0;
    // What was before, both on the screen.
    Box view = {};
    int frameX = 0, frameY = 0;
};

void connectSize(Window* window);
void requestSize(Window* window, int w, int h);  // of the desktop
void applySizes(Window* window);                 // all that have waited: the window is about to be shown

}  // namespace host
