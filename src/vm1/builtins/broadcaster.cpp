#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "memory/collected_list.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/as_closed.h"
#include "security/kept_apart.h"
#include "security/quiet_check.h"
#include "security/security_manager.h"
#include "vm1/builtins/library.h"
#include "vm1/builtins/native_call.h"
#include "vm1/guest_listeners.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// OdBroadcaster: objects that send messages to listeners.
//
// Whoever may use such an object sends by it what he likes, and can write into its list. So a listener that
// is closed to him hears him only if it has been added by code that may use it, and only by a function that a
// movie has written. Otherwise a guest could run its page by making it a listener of an open movie. By a
// MovieClipLoader he hears the player's news alone, so there everybody may add his own.
namespace {

constexpr int32_t kMost = 1 << 20;  // elements of a list that are looked at: a length can be any number

// Who has been added like that. They lie behind the function "broadcastMessage" that a movie has got for its
// broadcaster, or behind its loader or field. The other broadcasters of the class library have none: who
// listens to "Key" waits for the player's messages, not for those of guests.
class AddedListeners final : public GCFinalizable {
  public:
    explicit AddedListeners(GC* gc) : entries_(gc) {}

    void add(Ork1Object& broadcaster, Ork1Object& listener) {
        if (entries_.size() >= tidyAt_) tidy();
        GCWeakRef *const from = GC::getWeakRef(&broadcaster), *const to = GC::getWeakRef(&listener);
        if (from && to) entries_.add(Entry{from, to, listener.effectiveContext()});
    }
    void remove(Ork1Object& broadcaster, Ork1Object& listener) {
        const Entry::Pair both{GC::getWeakRef(&broadcaster), GC::getWeakRef(&listener)};
        for (uint32_t i = entries_.size(); i--;)
            if (entries_[i].pair() == both) entries_.removeAt(i);
    }
    // Messages go round in the order in which listeners have come: it is mostly the next one.
    bool contains(Ork1Object& broadcaster, Ork1Object& listener) {
        const Entry::Pair both{GC::getWeakRef(&broadcaster), GC::getWeakRef(&listener)};
        const uint32_t count = entries_.size(), first = latest_ + 1;
        for (uint32_t i = 0; i < count; ++i) {
            latest_ = (first + i) % count;
            if (entries_[latest_].pair() == both && entries_[latest_].isCurrent()) return true;
        }
        return false;
    }

  private:
    struct Entry {
        using Pair = std::pair<const GCWeakRef*, const GCWeakRef*>;
        Pair pair() const { return {broadcaster, listener}; }
        bool isCurrent() const {
            const auto* const object = static_cast<Ork1Object*>(listener->get());
            return object && broadcaster->get() && object->effectiveContext() == movie;
        }

        Member<GCWeakRef> broadcaster, listener;
        Member<SecurityContext> movie;  // a clip may have got another one since
    };

    // Scripts can empty a list and add the same listeners again.
    void tidy() {
        std::set<Entry::Pair> known;
        uint32_t kept = 0;
        for (uint32_t i = 0; i < entries_.size(); ++i) {
            const Entry& entry = entries_[i];
            if (entry.isCurrent() && known.insert(entry.pair()).second) entries_[kept++] = entry;
        }
        while (entries_.size() > kept) entries_.removeAt(entries_.size() - 1);
        tidyAt_ = std::max(kFew, 2 * kept);
    }

    static constexpr uint32_t kFew = 64;
    CollectedList<Entry> entries_;
    uint32_t latest_ = 0, tidyAt_ = kFew;
};

bool isOfMovie(const Ork1Object& function) {
    const SecurityContext* const own = function.effectiveContext();
    return own && !own->isClone;
}

bool tellsOnlyNews(const Ork1Object& broadcaster) {
    return broadcaster.kind == kMovieClipLoaderObject || broadcaster.kind == kTextFieldObject;
}

// The object behind which they lie, or null. No script runs: neither accessors nor "__resolve".
Ork1Object* keeperOf(const Ork1NativeCall& call, Ork1Object& broadcaster) {
    if (tellsOnlyNews(broadcaster)) return call.openObject(Ork1Atom::rawObject(&broadcaster));
    const Ork1Atom name = call.machine().names.broadcastMessage;
    Ork1Object* from = &broadcaster;
    const Ork1Property* record = nullptr;
    for (uint32_t steps = 0; from && steps < Ork1Object::kMaxChain; ++steps, from = from->getProto())
        if ((record = from->findProperty(name))) break;
    Ork1Object* const function = record ? call.openObject(record->value) : nullptr;
    const bool isKeeper = function && function->ext->nativeKind == kObjectNatives &&
                          function->ext->nativeMethod == kBroadcastMessage && isOfMovie(*function);
    return isKeeper ? function : nullptr;
}

// Null: there are none. Scripts can run any constructor on any object, so it may be something else.
AddedListeners* listenersIn(GCFinalizable* nativeObject) {
    return dynamic_cast<AddedListeners*>(nativeObject);
}

AddedListeners* addedListenersOf(const Ork1NativeCall& call, Ork1Object& broadcaster) {
    Ork1Object* const keeper = keeperOf(call, broadcaster);
    return keeper ? listenersIn(keeper->behind().nativeObject) : nullptr;
}

// May the code that adds a listener of that movie use it? A section may also ask to hear its page without
// letting it in: by another name the function would do what somebody else has chosen.
bool mayAdd(const Ork1NativeCall& call, const Ork1Object& broadcaster, SecurityContext* movie) {
    const QuietCheck quiet(call.player);
    SecurityContext* const own = call.asker();
    if (!own || !movie || own->canAccess(movie)) return true;
    return call.isNamed && own->isForSeveral() && own->caller->canAccess(movie) &&
           (tellsOnlyNews(broadcaster) || call.player.securityManager->liesInside(*own->caller, *own->owner));
}

void addListener(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1Object* const broadcaster = call.thisObject();
    if (!broadcaster) return;
    call.result = Ork1Atom::boolean(true);
    Ork1Atom listener = call.argument(0).plain(), list;
    machine.callMethod(broadcaster, "removeListener", &listener, 1);
    if (machine.unwindState) return;
    machine.getMemberOrVariable(broadcaster, machine.names.listeners, &list);
    if (Ork1Object* const object = machine.toObject(&list)) machine.callMethod(object, "push", &listener, 1);
    machine.guestListeners->added(listener);

    Ork1Object* const object =
        listener.isObject() || listener.isClip() ? machine.toObject(&listener) : nullptr;
    Ork1Object* const keeper = object ? keeperOf(call, *broadcaster) : nullptr;
    if (!keeper || !mayAdd(call, *broadcaster, object->effectiveContext())) return;
    if (!keeper->behind().nativeObject && !keeper->behind().nativeData)
        keeper->ensureExtension().nativeObject = gcNew<AddedListeners>(call.player.gc, 0, call.player.gc);
    if (AddedListeners* const added = listenersIn(keeper->behind().nativeObject))
        added->add(*broadcaster, *object);
}

// (broadcaster, listener)
void listenerRemoved(Ork1NativeCall& call) {
    Ork1Atom from = call.argument(0), listener = call.argument(1);
    Ork1Object* const broadcaster = call.machine().toObject(&from);
    Ork1Object* const object = call.machine().toObject(&listener);
    AddedListeners* const added = broadcaster && object ? addedListenersOf(call, *broadcaster) : nullptr;
    if (added) added->remove(*broadcaster, *object);
}

// For the message that is being sent: the function that was called may be another broadcaster's.
AddedListeners* admittedBy(const Ork1NativeCall& call, Ork1Object& broadcaster) {
    return listenersIn(tellsOnlyNews(broadcaster) ? broadcaster.behind().nativeObject.get()
                                                  : call.nativeObject);
}

// The player has called the function as an object's handler, with all rights of its movie. A guest that the
// movie has let in may have put it there, and others into the list.
bool isPlantedFor(const Ork1NativeCall& call, Ork1Object& broadcaster, Ork1Object& listener) {
    if (!call.machine().mayAccess || call.isNews || call.player.scriptRun.scriptDepth) return false;
    const SecurityContext *const own = broadcaster.effectiveContext(), *const its =
                                                                           listener.effectiveContext();
    AddedListeners* const added = admittedBy(call, broadcaster);
    if (own == its || (added && added->contains(broadcaster, listener))) return false;
    // Whoever can have put it there may use it himself: he has nothing to gain.
    return !own || !its || !isAsClosedAs(*own, *its);
}

// Whether the listener hears the message though it is closed to the sender.
bool isAdmitted(Ork1NativeCall& call, Ork1Object& broadcaster, Ork1Object& listener, Ork1Atom message) {
    Ork1Machine& machine = call.machine();
    if (machine.needsNoAccessCheck(&listener) || (tellsOnlyNews(broadcaster) && !call.isNews)) return false;
    AddedListeners* const added = admittedBy(call, broadcaster);
    if (!added) return false;
    const QuietCheck quiet(call.player);
    if (machine.canAccessObject(&listener, Access::kUse) ||
        areKeptApart(*call.asker(), *listener.effectiveContext()) || !added->contains(broadcaster, listener))
        return false;
    const CalleeRights its(call.player, listener.effectiveContext());
    Ork1Atom function;
    return machine.getMemberOrVariable(&listener, message, &function) && function.plain().isObject() &&
           !function.plain().object()->ext->native && isOfMovie(*function.plain().object());
}

// The player tells with all rights of the broadcaster's movie. A guest that this one has let in may have made
// a listener that inherits from what is closed to the guest: so it hears by what its own movie finds, too.
// Null: the sender's rights are enough.
SecurityContext* rightsOfBoth(const Ork1NativeCall& call, const Ork1Object& broadcaster,
                              const Ork1Object& listener) {
    const bool isByPlayer =
        broadcaster.kind == kTextFieldObject || (!call.isNews && !call.player.scriptRun.scriptDepth);
    SecurityContext* const both = call.machine().mayAccess && isByPlayer ? call.askerFor(listener) : nullptr;
    return both == call.asker() ? nullptr : both;
}

// From version 7 on a listener that comes or goes meanwhile changes nothing for the others.
void broadcastMessage(Ork1NativeCall& call) {
    Ork1Object* const broadcaster = call.thisObject();
    Ork1Machine& machine = call.machine();
    Ork1Atom value;
    if (!broadcaster || !machine.getMemberOrVariable(broadcaster, machine.names.listeners, &value)) return;
    Ork1Object* list = machine.toObject(&value);
    const Ork1Atom message = machine.toName(call.argument(0));
    if (!list || message.type() != Ork1Atom::kName) return;

    auto send = [&](Ork1Atom listener) {
        const Ork1Atom own = listener.plain();
        Ork1Object* object = machine.toObject(&listener);
        if (!object || isPlantedFor(call, *broadcaster, *object)) return;
        std::optional<ListenerScope> scope;  // without one the running script goes on
        if (!call.player.scriptRun.scriptDepth) scope.emplace(*object, machine.guestListeners->guestOf(own));
        std::optional<CalleeRights> rights;
        std::optional<ExactRights> ofBoth;
        if (isAdmitted(call, *broadcaster, *object, message))
            rights.emplace(call.player, object->effectiveContext());
        else if (SecurityContext* const both = rightsOfBoth(call, *broadcaster, *object))
            ofBoth.emplace(call.player, both);
        machine.callIfPresent(object, message, call.arguments + 1,
                              call.argumentCount ? call.argumentCount - 1 : 0);
        call.result = Ork1Atom::boolean(true);
    };
    auto element = [list](int32_t i) {
        Ork1Atom listener;
        list->getElement(i, &listener);
        return listener;
    };
    if (machine.version() < 7) {
        for (int32_t i = 0; i < list->getLength() && !machine.isOutOfTime(); ++i) send(element(i));
        return;
    }
    const uint32_t count = uint32_t(std::clamp(list->getLength(), 0, kMost));
    auto* listeners = static_cast<Ork1Atom*>(
        count ? call.player.gc->calloc(count, sizeof(Ork1Atom), GC::kRecord) : nullptr);
    if (!listeners) return;
    for (uint32_t i = 0; i < count; ++i) storeAtom(&listeners[i], element(int32_t(i)));
    for (uint32_t i = 0; i < count && !machine.isOutOfTime(); ++i) send(listeners[i]);
    GC::free(listeners);
}

constexpr Ork1NativeMethod kMethods[] = {
    {kBroadcastMessage, broadcastMessage}, {13, addListener}, {14, listenerRemoved}};

}  // namespace

const Ork1NativeClass broadcasterClass{kObjectNatives, kMethods};
