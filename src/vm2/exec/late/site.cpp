/*
 * Hands what a run-time-bound instruction has learnt on to a newer site, and drops what it learnt
 * of types and functions that may end before the code does. `meet` asks `keeps` about each
 * newcomer, and the first one that fails puts the site on the shared list. `forgetGuests` later
 * takes one collector's sites off that list and clears the guests of those still marked, so a site
 * has to be noted again to be visited again.
 */
#include "vm2/exec/late/site.h"

#include <algorithm>

#include "vm2/core/domain.h"
#include "vm2/core/pool.h"

namespace ork2 {

// Of all machines, since their last collections. A site that dies is in here until then.
static std::vector<PropertySite*> sitesWithGuests;

bool keeps(const ConstantPool& code, const ConstantPool* other) {
    if (!other || other == &code || other->isBuiltin) return true;
    // Climbs from the code's domain through its bases. Code in a child domain keeps what its
    // parent defines, but the parent's code does not keep the child's: the climb ends at null.
    const Domain* at = code.domain;
    while (at && at != other->domain) at = at->base;
    return at;
}

// A Vector goes with its elements' type.
bool keeps(const ConstantPool& code, const Traits* type) {
    while (type->element) type = type->element;
    return keeps(code, type->pool.get());
}

void LiteralSite::takeOver(const LiteralSite& older) {
    if (older.room) room = older.room;
}

void PropertySite::takeOver(const PropertySite& older) {
    // An older site that still has all its defaults must not wipe out what this one has learnt.
    const bool hasMetAny =
        older.access != Access::kGeneral || older.binding || older.rep != Rep::kAtom || older.findsByText;
    if (!hasMetAny) return;
    static_cast<Shortcut&>(*this) = older;
    places = older.places;
    earlier = older.earlier;
    findsByText = older.findsByText;
    // Copying the flag alone would leave this site off the list, and its guests would never be
    // cleared.
    if (older.hasGuests) noteGuests();
}

void PropertySite::noteGuests() {
    hasGuests = true;
    sitesWithGuests.push_back(this);
}

void PropertySite::forgetGuests(const GC& gc) {
    std::erase_if(sitesWithGuests, [&](PropertySite* site) {
        if (GC::of(site) != &gc) return false;
        // An unmarked site is about to be swept, so it only leaves the list.
        if (GC::isMarked(site)) site->forgetOwnGuests();
        return true;
    });
}

// Whoever is at work here has found its way already: of that only the types go, which later objects are
// compared with.
void PropertySite::forgetOwnGuests() {
    const ConstantPool& code = *home.get();
    const auto forgetType = [&](Shortcut& way) {
        // With a null type the way matches no object any more, while access and offset stay for
        // whoever is using them.
        if (way.type && !keeps(code, way.type.get())) way.type = way.slotType = nullptr;
    };
    const auto isKept = [&](const Shape* shape) { return !shape || keeps(code, shape->type.get()); };
    const auto forgetFunction = [&](Member<MethodInfo>& function) {
        if (function && !keeps(code, function->pool.get())) function = nullptr;
    };

    hasGuests = false;
    forgetType(*this);
    if (earlier) std::ranges::for_each(*earlier.get(), forgetType);
    if (places) {
        for (Place& place : *places.get()) {
            if (!isKept(place.shape) || !std::ranges::all_of(place.prototypes(), isKept)) place = Place();
        }
    }
    if (kind != Kind::kCall) return;
    FunctionVotes& votes = as<CallSite>()->votes;
    for (Member<MethodInfo>* function : {&votes.leader, &votes.alternate, &votes.third})
        forgetFunction(*function);
    // Votes for a leader that is gone must not count for the next one.
    if (!votes.leader) votes.count = 0;
}

std::vector<const Shortcut*> PropertySite::known() const {
    std::vector<const Shortcut*> ways;
    if (type) ways.push_back(this);
    if (earlier) {
        for (const Shortcut& way : *earlier.get()) {
            if (way.type) ways.push_back(&way);
        }
    }
    return ways;
}

void CallSite::takeOver(const CallSite& older) {
    PropertySite::takeOver(older);
    appliedCount = older.appliedCount;
    // Only the functions pass over; the count starts again at 0 and `hasGuessed` at false.
    if (older.votes.leader) votes = {older.votes.leader, older.votes.alternate, older.votes.third};
}

}  // namespace ork2
