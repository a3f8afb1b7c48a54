#pragma once

#include "foundation/geometry/rect.h"
#include "memory/member.h"
#include "memory/word.h"
#include "player/core/player.h"
#include "player/core/user_action.h"

class DisplayObject;
class SecurityContext;

// An object that the user has to do with. It does not live because of that; Player::forgetObject clears this.
class InputTarget {
  public:
    InputTarget& operator=(DisplayObject* object) {
        object_.set(object);
        return *this;
    }
    DisplayObject* get() const { return object_.get(); }
    operator DisplayObject*() const { return get(); }
    DisplayObject* operator->() const { return get(); }

  private:
    HiddenRef<DisplayObject> object_;
};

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
        InputTarget object;
        Point lastMouse;  // as Devices::mousePosition
        Rect constraint;  // twips of the object's parent; empty: none
        bool suspended = false;
    } drag;
    struct Focus {
        InputTarget object;      // has the keyboard
        Rect area;               // its own, with all in it, when it got it; empty: does not count
        bool isUnseen = false;   // as a text that hears what is typed before it is shown for the first time
        bool rectShown = false;  // it got it by a key or a script, so a rectangle marks it
        bool inKeyEvent = false;
        bool changedInKeyEvent = false;  // by a script: Tab then moves nothing
        bool savedForPanel = false, savedRectShown = false;
        InputTarget saved;
    } focus;
    Member<SecurityContext> lastKeyContext;  // of the object that had the focus
    MoviesActedOn moviesWithKeyboard;        // since the latest click; none: the one in the window
};
