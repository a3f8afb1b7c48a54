#pragma once

#include <array>
#include <cstdint>

#include "foundation/clock.h"
#include "foundation/geometry/point.h"
#include "foundation/key_event.h"
#include "player/core/user_action.h"

// Where the mouse is and what the user holds down or has switched on, whatever movie is played.
struct Devices {
    Point mousePixels;       // in the window
    Point mousePosition;     // the same with 20 units to a pixel, as scripts' coordinates have them
    Moment mouseTime;        // when the user made the mouse's latest event, however late it is heard
    int64_t mouseDelay = 0;  // milliseconds from there until the player hears of it
    bool mouseInside = false;
    bool mouseIsDown = false;
    bool mouseMovesOn = false;    // the next move is there: what this one changes is shown with it
    bool overwritesText = false;  // the Insert key has switched typing to that
    static constexpr int32_t kLeastDoubleClickReach = 3;
    int32_t doubleClickReach = kLeastDoubleClickReach;  // pixels between its two clicks, wherever they fall
    KeyEvent lastKeyEvent;
    bool keyPressedButton = false;  // it has just done that, and types nothing where the focus is now
    bool inUserAction = false;      // a click or key is being handled: scripts may do what needs one

    bool isElsewhere = false;   // the keyboard has left the window
    bool windowIsUsed = false;  // the user has clicked or typed in it, and not only to leave

    UserAction userAction;  // the latest: the release of a key or button belongs to its press
    std::array<UserAction, 8> earlierActions;  // one for each place in the window, without a page so far
    UserAction currentAction() const { return inUserAction ? userAction : UserAction(); }
    // Or one of a moment ago: what it asks for may have to wait for a frame, or for a server's answer.
    UserAction recentAction() const {
        return inUserAction || isRecent(userAction) ? userAction : UserAction();
    }
    static bool isRecent(const UserAction& action) {
        constexpr int64_t kCountsMs = 5000;
        return millisecondsSince(action.heard) < kCountsMs;
    }
    // For what covers the screen or replaces the clipboard: whoever has turned to another program meanwhile
    // writes and copies there.
    UserAction actionHere() const { return isElsewhere ? currentAction() : recentAction(); }
    struct {
        bool isCancelled = false;  // the latest that a movie has opened; until the user answers it counts so
        MoviesActedOn actedOn;     // since then
    } dialogs;
    void eventHandled(bool around) {  // `around`: whether it came while a click or key was being handled
        if (inUserAction) userAction.heard = Moment::now();
        inUserAction = around;
    }
};
