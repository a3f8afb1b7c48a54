#pragma once

#include <cstdint>

#include "memory/collected_list.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "vm1/object/ork1_atom.h"

class MovieThread;
class Ork1Object;
class Player;
struct Ork1NativeCall;

// Who has added which listener to "Key", "Mouse", "Selection" and "Stage". Guests of one domain share these
// objects, which outlive them, so what a guest has added must go with it.
//
// But what is named by the domain's other globals stays: classes do, and a guest that comes later finds them
// ready and does not add them again. So the code that adds a listener may be another guest's than the one
// that it does it for.
class GuestListeners final : public GCRootRegion {
  public:
    explicit GuestListeners(Player& player);

    // The guest whose event it is that scripts run for, or null. The machine tells for which movie the player
    // has begun to run them; null: they have ended.
    MovieThread* runningGuest() const;
    void runsFor(MovieThread* movie) { runsFor_ = movie; }

    void added(Ork1Atom listener);                  // by the scripts that run, to any broadcaster
    MovieThread* guestOf(Ork1Atom listener) const;  // null: none, or it has gone
    void movieStopped(const MovieThread& movie);
    void beforeBroadcast() {  // a global that has named a listener may name another now
        if (reviewIsDue_) dropThoseOfNobody();
    }

  private:
    struct Entry {
        MovieThread* guest() const;  // null: it has gone

        AtomMember1 listener;
        Member<GCWeakRef> guestRef;
    };

    void dropThoseOfNobody();
    void forgetUnlisted();

    Player& player_;
    MovieThread* runsFor_ = nullptr;
    CollectedList<Entry> entries_;
    uint32_t tidyAt_;  // so many entries
    bool reviewIsDue_ = false;
};

// With which ends what scripts make in this call and what then goes on by itself. A class that guests share
// may be another one's than the one that uses it.
MovieThread* movieOfCall(const Ork1NativeCall& call);

// A base of connections and the like, which script objects hold. What they hear of is told in the guest that
// has made them: the code may be another one's, which has gone.
class MadeInGuest {
  public:
    explicit MadeInGuest(Player& player);
    MovieThread* guest() const;  // null: none, or it has gone

  private:
    Member<GCWeakRef> guestRef_;
};

// Around what the player tells: scripts run for the guest that has made the connection, of an object or
// itself.
class ScopedGuestOf {
  public:
    explicit ScopedGuestOf(const Ork1Object& object);
    ScopedGuestOf(Player& player, const MadeInGuest* made);  // null: nobody knows
    ~ScopedGuestOf();
    ScopedGuestOf(const ScopedGuestOf&) = delete;
    ScopedGuestOf& operator=(const ScopedGuestOf&) = delete;

  private:
    Player& player_;
    MovieThread* const outerMovie_;
};
