#pragma once

#include <cstdint>

#include "memory/collected_list.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "vm1/object/ork1_atom.h"

class Movie;
class Ork1Object;
class Player;

// Who has added which listener to "Key", "Mouse", "Selection" and "Stage". Old guests of one domain share
// these objects, which outlive them, so what a guest has added must go with it.
//
// But what is named by the domain's other globals stays: classes do, and a guest that comes later finds them
// ready and does not add them again. So the code that adds a listener may be another guest's than the one
// that it does it for.
class GuestListeners final : public GCRootRegion {
  public:
    explicit GuestListeners(Player& player);

    // The guest whose event it is that scripts run for, or null. The machine tells for which movie the player
    // has begun to run them; null: they have ended.
    Movie* runningGuest() const;
    void runsFor(Movie* movie) { runsFor_ = movie; }

    void added(Ork1Atom listener);            // by the scripts that run, to any broadcaster
    Movie* guestOf(Ork1Atom listener) const;  // null: none, or it has gone
    void movieStopped(const Movie& movie);
    void beforeBroadcast() {  // a global that has named a listener may name another now
        if (reviewIsDue_) dropThoseOfNobody();
    }

  private:
    struct Entry {
        Movie* guest() const;  // null: it has gone

        AtomMember1 listener;
        Member<GCWeakRef> guestRef;
    };

    void dropThoseOfNobody();
    void forgetUnlisted();

    Player& player_;
    Movie* runsFor_ = nullptr;
    CollectedList<Entry> entries_;
    uint32_t tidyAt_;  // so many entries
    bool reviewIsDue_ = false;
};
