/*
 * Remembers for which guest movie each listener was added, so that it can be taken off the
 * player's lists when that movie stops. added finds the guest by the outermost running code and
 * keeps it through a weak reference. movieStopped clears these references, and dropThoseOfNobody
 * then removes the listeners that no longer have a guest, except those that a global object still
 * names or reaches. Lists are read and changed with the rights of their own security contexts.
 * Entries whose listeners are in no list any more are cleared out from time to time.
 */
#include "vm1/guest_listeners.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

namespace {

constexpr uint32_t kFewEntries = 64;

template <class Visit>
void forEachGlobal(Player& player, Visit visit) {
    for (size_t i = 0; DomainRecord* domain = player.securityManager->domainWithGlobal(i); ++i) {
        visit(*static_cast<Ork1Object*>(domain->globalObject.get()));
    }
}

// The lists of those objects that the player sends messages to.
template <class Visit>
void forEachList(Player& player, Visit visit) {
    forEachGlobal(player, [&](Ork1Object& global) {
        // Each global object is looked into with the rights of its own domain.
        const ExactRights rights(player, global.securityContext);
        for (const char* name : {"Key", "Mouse", "Selection", "Stage"}) {
            const Ork1Property* broadcaster = global.findPropertyByCString(name);
            // Scripts may have replaced these names with something else, so every step is checked.
            if (!broadcaster || !broadcaster->value.get().isObject()) continue;
            const Ork1Property* list =
                broadcaster->value.get().object()->findRecordCaseSensitive(player.ork1->names.listeners);
            if (list && list->value.get().isObject()) visit(*list->value.get().object());
        }
    });
}

// What the globals name, directly or through other objects. Clips are not looked into: they go with their
// movie.
class NamedByGlobals {
  public:
    explicit NamedByGlobals(Player& player) : listeners_(player.ork1->names.listeners.get().text()) {
        forEachGlobal(player, [this](Ork1Object& global) { add(&global); });
        // A stack of its own instead of recursion, so that long chains of objects cannot exhaust
        // the native one.
        while (!waiting_.empty()) {
            const Ork1Object& object = *waiting_.back();
            waiting_.pop_back();
            lookInto(object);
        }
    }

    // A clip is no object in this sense, so a clip that listens never counts as named.
    bool contains(Ork1Atom value) const { return value.isObject() && known_.contains(value.object()); }

  private:
    void add(const Ork1Object* object) {
        // An object is put on the stack just once, which also ends the search where objects name
        // each other in a circle.
        if (object && !(object->flags & Ork1Object::kOfClip) && known_.insert(object).second)
            waiting_.push_back(object);
    }

    void lookInto(const Ork1Object& object) {
        for (const Ork1Property& record : std::span(object.records, object.count)) {
            const Ork1Atom value = record.value;
            // The lists of listeners are left out. Otherwise each listener would be named by the
            // very list it is to be removed from.
            if (value.isObject() && record.key() != listeners_->key()) add(value.object());
        }
        // A script's function also holds on to the objects in its scope, so these count as named.
        // Native ones have no such scope.
        if (!object.isFunction() || object.ext->native) return;
        const Ork1ScopeNode* scope = static_cast<const Ork1Function&>(object).scopeChain;
        for (; scope; scope = scope->next()) add(scope->plainObject());
    }

    const Ork1String* const listeners_;
    std::unordered_set<const Ork1Object*> known_;
    std::vector<const Ork1Object*> waiting_;
};

void removeFrom(Ork1Object& list, Ork1Atom listener) {
    const ExactRights rights(list.player(), list.securityContext);
    // Backwards, since a removal moves the later elements down. In [a, b, b] both b are found:
    // first at 2, then at 1.
    for (int32_t i = list.getLength(); i-- > 0;) {
        Ork1Atom element;
        if (list.getElement(i, &element) && element.plain() == listener)
            list.splicePlainArray(i, 1, {}, Ork1Object::Order::kRising);
    }
}

}  // namespace

GuestListeners::GuestListeners(Player& player)
    : GCRootRegion(player.gc), player_(player), entries_(player.gc), tidyAt_(kFewEntries) {}

Movie* GuestListeners::Entry::guest() const {
    return guestRef ? static_cast<Movie*>(guestRef->get()) : nullptr;
}

Movie* GuestListeners::runningGuest() const {
    const Ork1ActionContext* first = player_.displayList.actions.currentContext;
    while (first && first->previous) first = first->previous;
    // With no code running, the player's current movie decides.
    if (!first) return oldGuestMovieAround(player_.currentMovie);
    // If the run has begun with a function, runsFor_ is asked first; the movie of the function
    // itself decides when that gives no guest.
    Movie* const guest = first->function ? oldGuestMovieAround(runsFor_) : nullptr;
    return guest ? guest : oldGuestMovieAround(first->ownClipOrMovie());
}

void GuestListeners::added(Ork1Atom listener) {
    listener = listener.plain();
    if (!listener.isObject() && !listener.isClip()) return;
    Movie* const guest = runningGuest();
    // Without a guest there is nothing to note, but an older entry for this listener may still
    // have to go.
    if (!guest && entries_.empty()) return;
    const auto known = std::ranges::find_if(entries_, [&](const Entry& e) { return e.listener == listener; });
    // The latest adding counts. If it is not done by a guest, the listener has no entry any more
    // and outlives the guest that added it before.
    if (known != entries_.end()) entries_.removeAt(uint32_t(known - entries_.begin()));
    // An entry may have lost its guest without movieStopped, as the reference is weak.
    reviewIsDue_ = std::ranges::any_of(entries_, [](const Entry& e) { return !e.guest(); });
    if (!guest) return;
    // Before the new entry is added, so that this clearing cannot remove it.
    if (entries_.size() >= tidyAt_) forgetUnlisted();
    entries_.add(Entry{listener, GC::getWeakRef(guest)});
}

Movie* GuestListeners::guestOf(Ork1Atom listener) const {
    for (uint32_t i = 0; i < entries_.size(); ++i) {
        if (entries_[i].listener == listener) return entries_[i].guest();
    }
    // Null means either an unknown listener or, from the loop above, one whose guest has gone.
    return nullptr;
}

void GuestListeners::movieStopped(const Movie& movie) {
    if (movie.isRoot()) return entries_.clear();  // the globals go, too
    bool hadSome = false;
    for (Entry& entry : entries_) {
        if (entry.guest() != &movie) continue;
        // The entry itself stays until dropThoseOfNobody has decided whether the globals still
        // need the listener.
        entry.guestRef = nullptr;
        hadSome = true;
    }
    if (hadSome) dropThoseOfNobody();
}

void GuestListeners::dropThoseOfNobody() {
    reviewIsDue_ = false;
    const NamedByGlobals shared(player_);
    // Backwards, so that removing an entry does not make the loop skip another.
    for (uint32_t i = entries_.size(); i--;) {
        const Ork1Atom listener = entries_[i].listener;
        // A listener that the globals name keeps its entry without a guest and is looked at again
        // next time.
        if (entries_[i].guest() || shared.contains(listener)) continue;
        forEachList(player_, [&](Ork1Object& list) { removeFrom(list, listener); });
        entries_.removeAt(i);
    }
}

// Listeners that scripts have removed, or added to objects of their own.
void GuestListeners::forgetUnlisted() {
    std::unordered_set<uint32_t> listed;
    forEachList(player_, [&](Ork1Object& list) {
        for (const Ork1Property& record : std::span(list.records, list.count)) {
            listed.insert(record.value.get().plain().word());
        }
    });
    for (uint32_t i = entries_.size(); i--;) {
        if (!listed.contains(entries_[i].listener.get().word())) entries_.removeAt(i);
    }
    // The next clearing waits until the entries have doubled: with 100 left it comes at 200, with
    // 10 left at 64. This keeps the cost of each adding low.
    tidyAt_ = std::max(kFewEntries, 2 * entries_.size());
}
