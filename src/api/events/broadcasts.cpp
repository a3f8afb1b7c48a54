/*
 * Sends the events that go straight to whoever listens for them, such as "enterFrame", without
 * searching the display list. startListening enters a dispatcher in the audience of its type and
 * returns a ticket, which the dispatcher's listener list has to carry for the entry to count.
 * Sending first drops lapsed entries, then enters the scripts once and calls the remaining
 * dispatchers in the order they were entered. "render" is sent only after a request, and the
 * contexts that asked decide who hears it.
 */
#include "api/events/broadcasts.h"

#include <algorithm>
#include <array>
#include <bitset>

#include "api/events/dispatcher.h"
#include "api/events/event.natives.h"
#include "api/events/listeners.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "memory/references.h"

namespace ork2 {
namespace {

// Indexed by the value of Broadcast, so the rows must keep the order of that enumeration.
constexpr struct {
    std::string_view type;
    const char* label;  // for samples
    bool displayObjectsOnly;
} kBroadcasts[] = {
    {"enterFrame", "[enterFrameEvent]", true}, {"frameConstructed", "[rrameConstructedEvent]", true},
    {"exitFrame", "[exitFrameEvent]", true},   {"render", "[renderEvent]", true},
    {"activate", "[activateEvent]", false},    {"deactivate", "[activateEvent]", false},
    {"allComplete", "[all-complete]", false},
};

constexpr Broadcast kFrameBroadcasts[] = {Broadcast::kEnterFrame, Broadcast::kFrameConstructed,
                                          Broadcast::kExitFrame};

// Those who listen for one broadcast. Nobody takes an entry out: it lapses when its dispatcher dies, or has
// no list with its ticket any more.
class Audience {
  public:
    // The weak reference lets the dispatcher be collected although it is still entered here.
    struct Entry {
        EventDispatcherObject* dispatcher() const { return static_cast<EventDispatcherObject*>(ref->get()); }

        Member<GCWeakRef> ref;
        uint32_t ticket;
    };

    // The type is interned, so that types can be compared by address when somebody starts to
    // listen.
    Audience(PlayerVmCore& core, std::string_view type)
        : type(core.internStringUTF8(type)), entries(core.gc) {}

    uint32_t add(EventDispatcherObject& dispatcher) {
        // Pruning waits until the list has more than doubled: with 10 entries left last time, it
        // happens at 21, which keeps adding cheap. It must not happen during a send, which goes by
        // index, nor after the new entry is in, since no list can carry its ticket yet.
        if (!isRunning && entries.size() > 2 * sizeAfterPruning_) prune();
        // Counting up before use makes 1 the first ticket and leaves 0 to mean that there is none.
        if (!entries.add(Entry{GC::getWeakRef(&dispatcher), ++lastTicket_}))
            dispatcher.core().throwOutOfMemory();
        return lastTicket_;
    }

    void prune() {
        // If a dispatcher stops listening and starts again, it can have two entries, say with
        // tickets 3 and 7. Its new list carries 7, so the first entry goes and the dispatcher is
        // not called twice.
        const Entry* end = std::remove_if(entries.begin(), entries.end(), [&](const Entry& entry) {
            const ListenerList* list =
                entry.dispatcher() ? entry.dispatcher()->getListenerList(type, false) : nullptr;
            return !list || list->ticket != entry.ticket;
        });
        while (entries.end() != end) entries.removeAt(entries.size() - 1);
        sizeAfterPruning_ = entries.size();
    }

    const Member<String> type;
    CollectedList<Entry> entries;
    bool isRunning = false;

  private:
    uint32_t lastTicket_ = 0, sizeAfterPruning_ = 0;
};

class Broadcasts final : public ApiService {
  public:
    explicit Broadcasts(PlayerVmCore& core)
        : ApiService(core), renderRequests_(core.gc), renderRequestsDue_(core.gc) {
        for (size_t i = 0; i < audiences_.size(); ++i)
            audiences_[i] = gcNew<Audience>(core.gc, 0, core, kBroadcasts[i].type);
    }

    uint32_t startListening(EventDispatcherObject& dispatcher, const String* type, bool capture) {
        // Marked for every type, capture or not, and not cleared again. A clear bit therefore
        // proves that nobody has listened, while a set one may be out of date.
        typesHeard_.set(bitOf(type));
        // Listeners for the capture phase are not entered in an audience and get 0, as do types
        // that are not broadcast.
        for (size_t i = 0; i < audiences_.size() && !capture; ++i) {
            if (audiences_[i]->type != type) continue;
            return kBroadcasts[i].displayObjectsOnly && !dispatcher.displayTarget()
                       ? 0
                       : audiences_[i]->add(dispatcher);
        }
        return 0;
    }

    bool anybodyListens(const String* type) const { return typesHeard_[bitOf(type)]; }

    // A dispatcher comes up once for each entry, so one that listens for both "enterFrame" and
    // "exitFrame" is in the result twice.
    std::vector<EventDispatcherObject*> frameListeners() {
        std::vector<EventDispatcherObject*> found;
        for (const Broadcast kind : kFrameBroadcasts) {
            for (const Audience::Entry& entry : audiences_[size_t(kind)]->entries) {
                EventDispatcherObject* const dispatcher = entry.dispatcher();
                if (dispatcher && dispatcher->getListenerList(audiences_[size_t(kind)]->type, false))
                    found.push_back(dispatcher);
            }
        }
        return found;
    }

    // Asks the dispatcher's own lists instead of searching the audiences.
    bool hearsFrames(const EventDispatcherObject& dispatcher) const {
        return std::ranges::any_of(kFrameBroadcasts, [&](Broadcast kind) {
            return dispatcher.getListenerList(audiences_[size_t(kind)]->type, false);
        });
    }

    // Compares addresses, so the type has to be an interned string.
    bool isSentInFrames(const String* type) const {
        return std::ranges::any_of(kFrameBroadcasts,
                                   [&](Broadcast kind) { return audiences_[size_t(kind)]->type == type; });
    }

    void requestRender(SecurityContext& asker) {
        // A context is noted once, however often it asks before the next "render".
        if (std::ranges::find(renderRequests_, &asker, &Member<SecurityContext>::get) ==
            renderRequests_.end())
            renderRequests_.add(&asker);
    }

    void send(Broadcast kind, ScriptObject* target) {
        Audience& audience = *audiences_[size_t(kind)];
        // A broadcast sent from one of its own listeners is dropped. isRunning is tested first, so
        // that such a nested "render" leaves the waiting requests alone.
        if (audience.isRunning || (kind == Broadcast::kRender && !takeRenderRequests())) return;
        audience.prune();
        if (audience.entries.empty()) return;

        audience.isRunning = true;
        enterScripts(core_, kBroadcasts[size_t(kind)].label, nullptr, [&] {
            EventObject* event = nullptr;
            // The count is fixed at the start: a dispatcher entered by a listener is added behind
            // it and waits for the next broadcast. Entries are fetched by index each time because
            // such an addition may move the list.
            for (uint32_t i = 0, count = audience.entries.size(); i < count; ++i) {
                EventDispatcherObject* dispatcher = audience.entries[i].dispatcher();
                if (!dispatcher || !isAddressed(kind, *dispatcher, audience.type)) continue;
                event = freshEvent(event, PlayerToplevel::of(dispatcher), audience.type);
                event->target = event->currentTarget = target ? target : dispatcher->effectiveTarget();
                dispatcher->invokeListeners(*event);
            }
        });
        // Until this is reset, further sends of the same kind return at once.
        audience.isRunning = false;
    }

    // The stage outlives all movies, and they listen there for keys and the mouse.
    void movieStopped(Movie& movie) override {
        // The stage is handled by itself because it need not be in an audience. The entries of
        // emptied lists stay until the next pruning, so the loops below can run undisturbed.
        if (core_.stage) static_cast<EventDispatcherObject*>(core_.stage)->removeListenersOfMovie(&movie);
        for (Audience* audience : audiences_) {
            for (const Audience::Entry& entry : audience->entries) {
                if (entry.dispatcher()) entry.dispatcher()->removeListenersOfMovie(&movie);
            }
        }
    }

  private:
    static constexpr uint32_t kTypeBits = 12;

    // A type stays at its address while it has listeners. Two may share a bit, which only costs the time of
    // asking.
    static size_t bitOf(const String* type) { return toWord(type) * 0x9E3779B1 >> (32 - kTypeBits); }

    // The last event serves again when its listeners have left no trace of it or on it.
    static EventObject* freshEvent(EventObject* last, PlayerToplevel& toplevel, String* type) {
        const bool isClean = last && &last->toplevel() == &toplevel && !last->isStopped() &&
                             !last->isHeardElsewhere && referencesTo(*last) == 0;
        if (isClean) return last;
        return toplevel.make<EventObject>(EventNatives::kClass, type);
    }

    // Those made by "render" listeners themselves wait for the next update.
    bool takeRenderRequests() {
        // The requests due are kept in a list of their own because isAddressed reads them all
        // through the sending, while listeners add new ones to renderRequests_.
        renderRequestsDue_.clear();
        for (SecurityContext* asker : renderRequests_) renderRequestsDue_.add(asker);
        renderRequests_.clear();
        return !renderRequestsDue_.empty();
    }

    bool isAddressed(Broadcast kind, EventDispatcherObject& dispatcher, const String* type) {
        // The other kinds go to everybody entered. These two depend on the rights of the
        // listeners, and "render" also on the dispatcher being on the stage.
        if (kind != Broadcast::kRender && kind != Broadcast::kAllComplete) return true;
        ListenerList* list = dispatcher.getListenerList(type, false);
        if (!list || (kind == Broadcast::kRender && !dispatcher.isOnStage())) return false;
        // One listener that qualifies is enough for the dispatcher to be called. For "render", its
        // context and that of somebody who asked must have access to each other.
        return std::ranges::any_of(list->all(), [&](const Listener& listener) {
            SecurityContext& rights = *listener.securityContext;
            if (kind == Broadcast::kAllComplete) return rights.sandboxType() == DomainRecord::kLocalTrusted;
            return std::ranges::any_of(renderRequestsDue_, [&](SecurityContext* asker) {
                return canAccessEachOther(rights, *asker);
            });
        });
    }

    std::array<Audience*, std::size(kBroadcasts)> audiences_{};
    CollectedList<Member<SecurityContext>> renderRequests_, renderRequestsDue_;
    std::bitset<1 << kTypeBits> typesHeard_;
};

}  // namespace

void broadcast(PlayerVmCore& core, Broadcast kind, ScriptObject* target) {
    // If scripts cannot run, nothing is sent, and requests for "render" stay waiting.
    if (core.canRunScripts()) core.service<Broadcasts>().send(kind, target);
}

void requestRender(PlayerVmCore& core, SecurityContext& asker) {
    core.service<Broadcasts>().requestRender(asker);
}

std::vector<EventDispatcherObject*> frameListeners(PlayerVmCore& core) {
    return core.service<Broadcasts>().frameListeners();
}

bool hearsFrames(const EventDispatcherObject& dispatcher) {
    return PlayerVmCore::of(dispatcher.core()).service<Broadcasts>().hearsFrames(dispatcher);
}

bool isSentInFrames(PlayerVmCore& core, const String* type) {
    return core.service<Broadcasts>().isSentInFrames(type);
}

bool anybodyListens(PlayerVmCore& core, const String* type) {
    return core.canRunScripts() && core.service<Broadcasts>().anybodyListens(type);
}

// The caller must keep the ticket in the listener list, or the entry lapses at the next pruning. 0
// means that the dispatcher was not entered.
uint32_t startListening(EventDispatcherObject& dispatcher, const String* type, bool capture) {
    return PlayerVmCore::of(dispatcher.core())
        .service<Broadcasts>()
        .startListening(dispatcher, type, capture);
}

}  // namespace ork2
