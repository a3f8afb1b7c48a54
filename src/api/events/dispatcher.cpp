/*
 * Keeps the listeners of each dispatcher in two tables, one for the capture phase and one for the
 * rest, and carries events past them. Changes go through writableList(), which copies a list that
 * is being read, so that a running loop keeps what it began with. A dispatch takes an
 * AncestorChain made beforehand: dispatchWithChain() sets the target and limits the depth,
 * flowThrough() walks the phases, invokeListeners() goes by priority, and callListeners() enters
 * the scripts. Security contexts decide how far a chain reaches and which listeners are called.
 * The natives at the end check arguments and intern type names first, as the tables are searched
 * by interned strings.
 */
#include "api/events/dispatcher.h"

#include <algorithm>
#include <functional>

#include "api/display/lost_clips.h"
#include "api/display/objects.h"
#include "api/events/broadcasts.h"
#include "api/events/dispatcher.natives.h"
#include "api/events/event.natives.h"
#include "api/events/listeners.h"
#include "api/events/raise.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {
namespace {

using Phase = EventObject::Phase;

constexpr uint32_t kTypesAtFirst = 4;

// A list lies in its table under the tag of a box, which the collector follows without counting.
Atom asValue(const ListenerList* list) {
    // getListenerList() turns this back with an unchecked cast, so nothing but lists may go into
    // these tables.
    return {toWord(list) | Atom::kDouble};
}

// Keeps a list as it is while listeners run.
class Reading {
  public:
    // A count and not a flag, because readers nest: a listener may dispatch the same type on the
    // same object again, and the list has to stay fixed until the outermost loop has left it.
    explicit Reading(ListenerList& list) : list_(list) { ++list_.readers; }
    ~Reading() { --list_.readers; }  // if an error jumps over this, the list is only copied once in vain

  private:
    ListenerList& list_;
};

}  // namespace

// The question has a direction: that one may access the other says nothing about the reverse.
// Warnings are off while canAccess() runs, since a refusal is an ordinary outcome when listeners
// are filtered.
bool mayAccessQuietly(SecurityContext& asker, SecurityContext& owner) {
    if (&asker == &owner) return true;
    const ScopedSecurityWarnings quiet(*GC::of(&asker)->player, false);
    return asker.canAccess(&owner);
}

bool canAccessEachOther(SecurityContext& a, SecurityContext& b) {
    return mayAccessQuietly(a, b) && mayAccessQuietly(b, a);
}

AncestorChain::AncestorChain(EventDispatcherObject& start, Path former) {
    const EventDispatcherObject* first = start.displayTarget();
    if (!first) return;
    // Each object is compared with the innermost one, not with its neighbour, and the first
    // refusal ends the chain. With field, sprite and stage, a sprite that refuses leaves just the
    // field, even if the stage would agree.
    const auto reaches = [&](EventDispatcherObject* object) {
        if (!object || !canAccessEachOther(*first->creatorContext, *object->creatorContext)) return false;
        append(object);
        return true;
    };
    // A path from the caller replaces the walk through the tree below. A null entry ends it just
    // as a refusal does.
    for (EventDispatcherObject* object : former) {
        if (!reaches(object)) return;
    }
    // Clips of the first machine may stand between, which have no objects here.
    const DisplayObject* step = former.empty() ? first->nativeObject.get() : nullptr;
    // The order of the tests matters: reaches() answers false for null, which would end the chain,
    // so a step without an object must pass it by and go on to the parent.
    while (step && (!step->ork2Object() || reaches(EventDispatcherObject::of(*step))))
        step = DisplayObjectObject::parentOf(*step);
}

void AncestorChain::append(EventDispatcherObject* object) {
    // The first 16 entries lie in the chain itself. The 17th finds size_ and room_ both at 16, so
    // room grows to 64, the 16 are copied over, and the new one goes to index 16.
    if (size_ == room_) {
        room_ *= 4;
        auto** larger =
            static_cast<EventDispatcherObject**>(object->core().allocRecord(room_ * sizeof object));
        std::copy_n(objects_, size_, larger);
        objects_ = larger;
    }
    GC::writeBarrier(objects_ + size_++, object);
}

EventDispatcherObject::EventDispatcherObject(VTable* vtable, ScriptObject* prototype)
    : ScriptObject(vtable, prototype) {
    for (Hashtable& table : lists_) table.initialize(kTypesAtFirst);
}

EventDispatcherObject::~EventDispatcherObject() {
    // The tables are torn down by hand, as they were set up; the lists in them belong to the
    // collector.
    for (Hashtable& table : lists_) table.destroy();
}

// A creatorContext is what marks a display object here. The answer is null when the target is no
// dispatcher or has no such context, so callers have to test it.
EventDispatcherObject* EventDispatcherObject::displayTarget() {
    auto* object = target_ ? PlayerToplevel::of(this).as<EventDispatcherObject>(
                                 target_->atom(), EventDispatcherNatives::kClass)
                           : this;
    return object && object->creatorContext ? object : nullptr;
}

bool EventDispatcherObject::isOnStage() {
    const EventDispatcherObject* object = displayTarget();
    return object && object->nativeObject &&
           object->nativeObject->isSelfOrDescendantOf(object->nativeObject->player().displayList.stageRoot);
}

// --- Listeners

ListenerList* EventDispatcherObject::getListenerList(const String* type, bool capture) const {
    // The flag is the index: 0 holds the listeners for target and bubbling, 1 those for capture.
    // Null can stand for "no listeners" because removal takes an emptied list out of the table.
    const Hashtable::Pair* pair = lists_[capture].find(Atom::fromString(type));
    return pair ? payload<ListenerList>(pair->value.get().word()) : nullptr;
}

// A list may be changed in place only while nobody reads it. Otherwise a copy takes its place in
// the table, and the running loop goes on over the old one. Callers must work on the result, not
// on the pointer they passed.
ListenerList* EventDispatcherObject::writableList(String* type, bool capture, ListenerList* list) {
    if (list && !list->readers) return list;
    list = list ? list->copy() : gcNew<ListenerList>(gc(), 0, startListening(*this, type, capture));
    lists_[capture].add(type->atom(), asValue(list));
    return list;
}

template <class Predicate>
void EventDispatcherObject::removeListenersIf(String* type, bool capture, Predicate unwanted) {
    ListenerList* list = getListenerList(type, capture);
    // Asking first spares a copy when a list that is being read has nothing to lose.
    if (!list || std::ranges::none_of(list->all(), unwanted)) return;
    list = writableList(type, capture, list);
    list->removeIf(unwanted);
    if (list->all().empty()) lists_[capture].remove(type->atom());
}

// `visit(type, capture)` may replace or remove that list.
template <class Visit>
void EventDispatcherObject::forEachList(Visit visit) const {
    for (const bool capture : {false, true}) {
        const Hashtable& table = lists_[capture];
        // Only an index is kept from one visit to the next, and 0 ends the walk. The list itself
        // is not passed on, so a visitor looks it up by type and phase.
        for (int32_t i = 0; (i = table.nextIndex(i, &i));) visit(table.keyAt(i).string(), capture);
    }
}

void EventDispatcherObject::addListener(String* type, bool capture, ScriptObject* function, int32_t priority,
                                        bool weak) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    const PlayerCodeContext& caller = top.codeContext();
    // Adding a function again for the same type and phase changes nothing: first with priority 0,
    // then with 5, it stays at 0. Dead listeners are noticed on the way, but cleared only if no
    // match ends the search.
    if (ListenerList* list = getListenerList(type, capture); list && list->mayHold(function)) {
        bool hasDead = false;
        for (const Listener& listener : list->all()) {
            if (listener.matches(function)) return;  // with whatever priority
            hasDead |= !listener.isAlive();
        }
        if (hasDead) removeListenersIf(type, capture, std::not_fn(&Listener::isAlive));
    }

    ScriptObject* wrapper = weak ? WeakClosureObject::make(top, function) : nullptr;
    // The list is looked up afresh, as clearing the dead may have replaced or removed it. Context
    // and movie are those of the calling code, not of this object: callListeners() filters by the
    // one, removeListenersOfMovie() finds listeners by the other.
    writableList(type, capture, getListenerList(type, capture))
        ->insert({wrapper ? wrapper : function, caller.securityContext, HiddenRef<Movie>(caller.movie),
                  priority, wrapper != nullptr});
}

void EventDispatcherObject::removeListener(String* type, bool capture, const ScriptObject* function) {
    ListenerList* list = getListenerList(type, capture);
    const std::optional<uint32_t> place = list ? list->placeOf(function) : std::nullopt;
    if (!place) return;
    // The place was found in the old list and is used in the one returned here, so a copy must
    // keep the order.
    list = writableList(type, capture, list);
    list->removeAt(*place);
    if (list->all().empty()) lists_[capture].remove(type->atom());
}

void EventDispatcherObject::removeListenersOfMovie(const Movie* movie) {
    forEachList([&](String* type, bool capture) {
        removeListenersIf(type, capture,
                          [&](const Listener& listener) { return listener.ownerMovie.get() == movie; });
    });
}

bool EventDispatcherObject::hasListenersFor(const String* type, Reader reader) {
    for (const bool capture : {true, false}) {
        ListenerList* list = getListenerList(type, capture);
        if (!list) continue;
        // Only a script is filtered, only at a dispatcher that hides foreign listeners, and only
        // for the list without capture. A listener then counts if the caller may access its
        // context. In all cases dead ones do not count.
        const bool filtered = !capture && reader == Reader::kScript && hidesForeignListeners();
        SecurityContext* caller = filtered ? &PlayerToplevel::of(this).currentSecurityContext() : nullptr;
        for (const Listener& listener : list->all()) {
            if (listener.isAlive() && (!caller || mayAccessQuietly(*caller, *listener.securityContext)))
                return true;
        }
    }
    return false;
}

// The answer concerns the way, not a certain event: a parent's listener without capture counts
// even if the event will not bubble.
bool EventDispatcherObject::willTriggerAny(const String* type, const AncestorChain& chain, Reader reader) {
    // The chain does not hold a dispatcher that acts for a display object.
    if ((target_ || !creatorContext) && hasListenersFor(type, reader)) return true;
    return std::ranges::any_of(chain.objects(),
                               [&](auto* object) { return object->hasListenersFor(type, reader); });
}

// --- Dispatching

void EventDispatcherObject::dispatchWithChain(EventObject& event, const AncestorChain& chain) {
    event.target = effectiveTarget();
    if (!displayTarget()) return flowThrough(event, {});
    // With an empty chain nothing is sent; subspan(1) below also needs at least one entry.
    if (chain.objects().empty()) return;

    // Counts the dispatches of this object that are nested in each other. With a limit of 3 the
    // fourth throws, and further tries at that depth return silently until one of the three ends,
    // which resets the flag. The test stands before the count is raised, so a refused dispatch has
    // nothing to undo.
    if (dispatchDepth_ >= PlayerToplevel::of(this).player().scriptRun.maxScriptDepth) {
        if (std::exchange(recursionReported_, true)) return;
        toplevel().throwError(ErrorId::kDispatchRecursion);
    }
    ++dispatchDepth_;
    const Finally leave([this] {
        --dispatchDepth_;
        recursionReported_ = false;
    });
    // The first entry is this object, or the one it acts for, and gets its turn in the target
    // phase, so only the rest are ancestors.
    flowThrough(event, chain.objects().subspan(1));
}

void EventDispatcherObject::flowThrough(EventObject& event,
                                        std::span<EventDispatcherObject* const> ancestors) {
    // isStopped() is asked only after an object's listeners have had their turn, so a plain stop
    // still lets the others on that object hear the event. An immediate stop is noticed earlier,
    // in invokeListeners() and callListeners().
    auto goesOnBehind = [&](EventDispatcherObject* object, Phase phase) {
        event.eventPhase = phase;
        event.currentTarget = phase == Phase::kAtTarget ? effectiveTarget() : object;
        object->invokeListeners(event);
        return !event.isStopped();
    };
    // Ancestors are stored from the inside out, so capture counts down and bubbling counts up. For
    // sprite, root and stage the indexes are 2, 1, 0 here: stage, root, sprite.
    for (size_t i = ancestors.size(); i--;) {
        if (!goesOnBehind(ancestors[i], Phase::kCapturing)) return;
    }
    if (!goesOnBehind(this, Phase::kAtTarget) || !event.bubbles) return;
    for (EventDispatcherObject* ancestor : ancestors) {
        if (!goesOnBehind(ancestor, Phase::kBubbling)) return;
    }
}

// The priorities are those that exist now. Each runs the listeners that it has when its turn comes.
void EventDispatcherObject::invokeListeners(EventObject& event) {
    String* const type = event.type;
    const bool capture = event.eventPhase == Phase::kCapturing;
    ListenerList* atStart = getListenerList(type, capture);
    if (!atStart) return;

    const Reading first(*atStart);
    for (std::span<const Listener> left = atStart->all();
         !left.empty() && !event.immediatePropagationStopped;) {
        const int32_t priority = left.front().priority;
        // If the last one left has the same priority as the first, all of them do, and no search
        // is needed. This relies on a list that is sorted by priority.
        const std::span<const Listener> peers =
            left.back().priority == priority ? left : atStart->withPriority(priority);
        // Nothing has run in the first round, so the list is still the current one; later it is
        // looked up again. Say A has priority 10 and B has 0, and A removes B and adds C with 0
        // and D with 5: C is called in the second round, B is not, and D waits for the next event
        // because 5 was not there at the start.
        ListenerList* now = left.size() == atStart->all().size() ? atStart : getListenerList(type, capture);
        if (!now) return;
        // Within one priority the set is fixed: a listener that is removed by one of its peers
        // still gets its turn.
        const Reading current(*now);
        callListeners(now == atStart ? peers : now->withPriority(priority), event);
        left = left.subspan(peers.size());
    }
}

void EventDispatcherObject::callListeners(std::span<const Listener> listeners, EventObject& event) {
    PlayerVmCore& vm = PlayerVmCore::of(core());
    // Anybody's code may listen at the Stage, but hears only of objects that it may access.
    const bool passesStage = this == vm.stage && event.eventPhase != Phase::kAtTarget;
    // The cast holds because only display objects have ancestors, so only their events pass the
    // stage on the way to or from a target. Elsewhere the event names the context, and null lets
    // everybody hear it.
    SecurityContext* const owner =
        passesStage ? static_cast<EventDispatcherObject&>(*event.target).creatorContext.get()
                    : event.actedIn();
    // Settled once for all these listeners, so one that takes the object off the stage does not
    // change how its peers are called.
    const bool isOffStage = nativeObject && isSentInFrames(vm, event.type) && !isOnStage();
    for (const Listener& listener : listeners) {
        if (owner && !mayAccessQuietly(*listener.securityContext, *owner)) continue;
        // The receiver comes first and is not counted, hence call(1, ...) with two entries.
        Atom argv[] = {listener.receiver(), event.atom()};
        enterScripts(vm, nullptr, listener.contextOfCall(), [&] {
            if (Toplevel* const hearer = listener.hearer()) event.handTo(*hearer);
            const auto call = [&] { listener.function->call(1, argv); };
            isOffStage ? runOffStage(*nativeObject, vm, call) : call();
        });
        if (event.immediatePropagationStopped) return;
    }
}

void EventDispatcherObject::captureCreationStack() {
    creationStack_ = StackTrace::capture(core());
}

void EventDispatcherObject::reportUnhandled(ErrorArg what, String* details) {
    PlayerVmCore& vm = PlayerVmCore::of(core());
    String* message = vm.formatErrorMessage(ErrorId::kUnhandledEvent, {what});
    // Without an earlier captureCreationStack() there is no stack, and the line break before it is
    // left out as well.
    String* stack = creationStack_ ? creationStack_->format(vm) : nullptr;
    vm.consoleWriteLine(vm.concatStrings({message, details, stack ? "\n" : "", stack}));
}

uint64_t EventDispatcherObject::size() const {
    uint64_t bytes = ScriptObject::size();
    forEachList([&](String* type, bool capture) {
        // The list needs no null test, as only types that are in the table are visited.
        bytes += sizeof(ListenerList) + getListenerList(type, capture)->all().size_bytes();
    });
    return bytes;
}

// --- Natives

static String* internedType(NativeCall& call, String* type) {
    PlayerToplevel::of(call).checkNullArgument(type, "type");
    return call.core.internString(type);
}

void EventDispatcherNatives::constructor(NativeCall&, EventDispatcherObject* self, ScriptObject* target) {
    if (target) self->target_ = target;
}

void EventDispatcherNatives::addEventListener(NativeCall& call, EventDispatcherObject* self, String* type,
                                              ClassClosure* listener, bool useCapture, int32_t priority,
                                              bool useWeakReference) {
    // The type is checked before the listener, so a call with two nulls gets the error that names
    // the type.
    type = internedType(call, type);
    PlayerToplevel::of(call).checkNullArgument(listener, "listener");
    self->addListener(type, useCapture, listener, priority, useWeakReference);
}

void EventDispatcherNatives::removeEventListener(NativeCall& call, EventDispatcherObject* self, String* type,
                                                 ClassClosure* listener, bool useCapture) {
    type = internedType(call, type);
    PlayerToplevel::of(call).checkNullArgument(listener, "listener");
    self->removeListener(type, useCapture, listener);
}

bool EventDispatcherNatives::hasEventListener(NativeCall& call, EventDispatcherObject* self, String* type) {
    return self->hasListenersFor(internedType(call, type), EventDispatcherObject::Reader::kScript);
}

bool EventDispatcherNatives::willTrigger(NativeCall& call, EventDispatcherObject* self, String* type) {
    return self->willTriggerAny(internedType(call, type), AncestorChain(*self),
                                EventDispatcherObject::Reader::kScript);
}

bool EventDispatcherNatives::dispatchEventFunction(NativeCall& call, EventDispatcherObject* self,
                                                   EventObject* event, EventObject* original) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(event, "event");
    // One that doesn't name its target to the caller has seemed to be unused.
    if (event->target && !event->isNamedToCaller(*event->target)) {
        // clone() is script and may answer with anything, so its result is cast and checked for
        // null again.
        const Atom copy = top.callMethod(event->atom(), top.vm().name<"clone">());
        event = top.as<EventObject>(copy, EventNatives::kClass);
        top.checkNullArgument(event, "event");
    }
    // A target still set here is one that the caller is not told of, or comes from a clone() that
    // gave back a used event. Such an event is not sent, and the caller gets the answer of one
    // that nobody cancelled.
    if (event->target || !top.vm().canRunScripts()) return true;
    // The clone() of a guest may have answered with an event that the page has given it.
    if (&event->toplevel() != &original->toplevel()) event->isOfSeveralSites = true;

    // Made only after clone() has run, since that code may move the object. The same chain then
    // serves the question and the dispatch.
    const AncestorChain chain(*self);
    if (event->type && self->willTriggerAny(event->type, chain, EventDispatcherObject::Reader::kScript)) {
        ScriptObject& target = *self->effectiveTarget();
        if (!event->staysAtHome(target)) event->tell(top.codeContext().toplevel(), target);
        self->dispatchWithChain(*event, chain);
        return !event->defaultPrevented;
    }
    // Nobody listens, so an error event is reported instead. Nobody can have prevented the default
    // either, hence true.
    tryScript(call.core, Catch::kSwallow, [&] { reportIfError(*self, *event); });
    return true;
}

ArrayObject* EventDispatcherNatives::get_listeners(NativeCall& call, EventDispatcherObject* self) {
    ArrayObject* all = nullptr;
    self->forEachList([&](String* type, bool capture) {
        // The array is made at the first list, so the answer is null, not an empty array, when
        // there are no lists. A function that listens for two types appears twice.
        if (!all) all = ArrayObject::make(call.toplevel(), {});
        for (const Listener& listener : self->getListenerList(type, capture)->all()) {
            if (listener.isAlive()) all->push(listener.function->atom());
        }
    });
    return all;
}

}  // namespace ork2
