#pragma once

#include "player/core/current_movie.h"
#include "security/scoped_context.h"

class Ork1Object;
class Timeline;

// For whom the player calls scripts of the first machine. Whatever goes on by itself (timers, loads, sounds,
// connections) notes who has asked for it, and its scripts are called as if that code went on:
//
// | called by the player       | rights                | movie                             |
// |----------------------------|-----------------------|-----------------------------------|
// | timers, loads, sounds      | who has asked         | that it was asked for             |
// | handlers of objects        | who has made the      | the guest that has made the       |
// |                            | object                | connection, or the object's maker |
// | listeners (GuestListeners) | who sends the message | the guest that has added it, or   |
// |                            |                       | the listener's maker              |
//
// Old guests share their classes, so the code may be of another movie than the one that it runs for: what it
// begins is that one's.
//
// The version by which the player calls and converts follows: that of the rights for texts and functions,
// that of the movie for names.
class Requester {
  public:
    // The code that runs. `clip`: for which it acts; null: for its movie.
    explicit Requester(Player& player, const Timeline* clip = nullptr);

    Movie* movie() const;  // with which ends what was asked for; null: it has gone, and left no trace
    Movie* guest() const;  // null: there was none, or it has gone
    Movie* place() const;  // where the code's paths begin: in its own movie, until that has gone

    class Scope {
      public:
        explicit Scope(const Requester& requester);

      private:
        const ExactRights rights_;
        const ScopedMovie movie_;
    };

    Player& player;
    const Member<SecurityContext> rights;
    const int32_t version;  // of the movie of the code

  private:
    const Member<GCWeakRef> codeMovie_, guest_;
};

// A base of connections and the like, which script objects hold.
struct MadeOnRequest {
    explicit MadeOnRequest(Player& player) : requester(player) {}
    const Requester requester;
};

// Around what a listener is told: see above. Inside a script that one's movie goes on.
class ListenerScope {
  public:
    ListenerScope(const Ork1Object& listener, Movie* guest);  // null: none is known

  private:
    const ScopedMovie movie_;
};

// The same around what the player tells an object from outside, the making of texts and the search for the
// handler included: that has the object's rights, too.
class HandlerScope {
  public:
    explicit HandlerScope(const Ork1Object& object);       // perhaps a connection's
    HandlerScope(const Ork1Object& object, Movie* guest);  // null: none is known

  private:
    const CalleeRights rights_;
    const ListenerScope movie_;
};
