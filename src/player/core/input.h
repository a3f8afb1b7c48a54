#pragma once

#include "foundation/geometry/rect.h"
#include "memory/member.h"
#include "memory/word.h"
#include "player/core/player.h"
#include "player/core/user_action.h"

class DisplayObject;
class SecurityContext;

// What the user's input means to the movie that is played. Made anew for each; where the mouse itself is
// stands in Devices.
struct Input {
    bool mouseHidden = false;
    bool inputBlocked = false;
    Player::Cursor cursorChoice = Player::kNoChange;  // by a script; kNoChange: by what is under the pointer
    HiddenRef<DisplayObject> trackedTarget;
    HiddenRef<DisplayObject> mouseTarget;  // the object under the pointer
    HiddenRef<DisplayObject> pressedText;  // until the button is up, whatever is under the pointer then
    struct Drag {
        Member<DisplayObject> object;
        Point lastMouse;  // as Devices::mousePosition
        Rect constraint;  // twips of the object's parent; empty: none
        bool suspended = false;
    } drag;
    struct Focus {
        Member<DisplayObject> object;  // has the keyboard
        bool rectShown = false;        // it got it by a key or a script, so a rectangle marks it
        bool inKeyEvent = false;
        bool changedInKeyEvent = false;  // by a script: Tab then moves nothing
        bool savedForPanel = false, savedRectShown = false;
        Member<DisplayObject> saved;
    } focus;
    Member<SecurityContext> lastKeyContext;  // of the object that had the focus
    MoviesActedOn moviesWithKeyboard;        // since the latest click; none: the one in the window
};
