#pragma once

#include <gtk/gtk.h>

#include "platform/host/loop.h"
#include "platform/host/types.h"
#include "platform/host/window.h"

namespace host {

// The mouse over a window's view. The player hears of a mouse that leaves only when no button is down, and of
// a release that something else has had in the window's place with the next event.
struct Mouse {
    int x = 0, y = 0;  // in the view; a drag may lead out of it
    bool isOver = false;
    bool isGuessed = false;  // by expectMouse: the next look tells the player even the same place
    Cursor cursor = Cursor::kArrow;
    guint32 unknownTurn = 0;  // when the wheel was turned nobody knows how far; 0: it was not

    // What the player must hear the end of.
    bool heardPress = false;      // of the primary button
    bool heardOver = false;       // true while `isOver` is, and until a drag ends
    Timer* leaveTimer = nullptr;  // tells that end from the event loop
};

void connectMouse(Window* window);

// No event tells that the view has moved, or grown, under a mouse that stands still.
void findMouse(Window* window);

// The view is on its way from one place on the screen to another. Until the desktop has done its part, the
// mouse is where it will be then.
void expectMouse(Window* window, Box from, Box to);

}  // namespace host
