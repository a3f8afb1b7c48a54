#pragma once

#include <array>
#include <cstdint>

#include "foundation/clock.h"
#include "foundation/geometry/point.h"

class DisplayObject;
class Player;
class SecurityContext;

// Whose the user's clicks and keys are. Movies that lie side by side in a window all hear of them, but what
// needs one is only for the movie whose content was clicked or has the keyboard, and for those that it lies
// in.

// Such a movie and those around it, by their rights. Lives in root regions only.
class MoviesActedOn {
  public:
    MoviesActedOn() = default;                                          // none
    MoviesActedOn(const Player& player, const DisplayObject* content);  // null: the movie in the window

    explicit operator bool() const { return movies_[0]; }
    bool operator==(const MoviesActedOn&) const = default;
    bool include(const SecurityContext& asker) const;  // or one whose site speaks for it
    void add(const MoviesActedOn& others);

  private:
    void add(SecurityContext* movie);

    std::array<SecurityContext*, 8> movies_ = {};
};

struct UserAction {
    // Null stands for the player itself.
    bool isFor(const SecurityContext* asker) const { return number && (!asker || movies.include(*asker)); }

    uint32_t number = 0;  // counted from 1; 0: the user has done nothing
    MoviesActedOn movies;
    Moment heard;          // when scripts had last handled a part of it
    bool hasPage = false;  // a movie has opened one in the browser for it
};

// A key or button that goes down begins an action.
void beginClick(Player& player, Point pixels, bool takesKeyboard);  // to what is there
void beginKey(Player& player);
void beginMenuChoice(Player& player);  // in the menu that the latest click or key has opened

// What was for the program, or for a movie that has gone, gives the others no right for later.
void endAction(Player& player);

// Takes the page that a movie may open for a click or key of a moment ago; false: there is none. Where the
// user has gone on since, in this movie or beside it, the one before counts, too: its page may have waited
// for a server.
bool takePageOfAction(Player& player, const SecurityContext& asker);

// Dialogs in which a movie has the user choose files or a printer. After a Cancel the next one waits until he
// has acted in the movie that wants it: nobody could leave one that asks in each frame.
bool beginDialog(Player& player, const SecurityContext& asker);  // false: it has to wait
void endDialog(Player& player, bool isCancelled);
void noteUse(Player& player);  // the latest action was no wish to leave, and allows the next dialog

// Gives the keyboard to an object, or to none, as a script wants it. False: a text field has it that is
// closed to the script. Those who have the keyboard can hand it to others; whoever just takes it gets no
// user's action by that.
bool moveFocusFor(Player& player, SecurityContext* asker, DisplayObject* object);
