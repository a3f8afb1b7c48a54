/*
 * Keeps the listeners of a dispatcher in calling order, finds them again by function, and lets
 * weak ones go with what they stand for. A function is reduced to a small key, which sorts out
 * most mismatches before the real comparison; equal keys prove nothing by themselves. A weak
 * listener holds a wrapper that yields the same key as its function, so adding and looking up work
 * alike for both kinds. At a call the wrapper finds its referent again, or does nothing if that
 * has gone.
 */
#include "api/events/listeners.h"

#include <algorithm>

#include "api/events/weak_closures.natives.h"
#include "api/integration/toplevel.h"
#include "vm2/classes/objects/function.h"

namespace ork2 {
namespace {

const MethodClosure* asMethodClosure(const ScriptObject* function) {
    return function->isMethodClosure() ? static_cast<const MethodClosure*>(function) : nullptr;
}

// The factor spreads addresses, which lie at regular distances. No negative number looks like one itself.
Atom listenerKey(const MethodEnv* method, Atom function) {
    // Of the 64 bits of the product the upper 28 are kept, which depend on the bits below them
    // too. Different functions may still share a key.
    const uint64_t bits = toWord(method) + (uint64_t{function.w} << 32 | function.w);
    return Atom::fromSmallInt(int32_t(bits * 0x9E3779B97F4A7C15 >> 36) | Atom::kMinInt);
}

Atom listenerKey(const ScriptObject* function) {
    // A bound method is keyed by its method and receiver, not by the closure's address, so a
    // closure made anew for the same pair finds the listener added with an earlier one.
    const MethodClosure* bound = asMethodClosure(function);
    return bound ? listenerKey(bound->env, bound->savedThis.get())
                 : listenerKey(nullptr, Atom::fromObject(function));
}

// Of a method of the class library; null for any other function.
Toplevel* takerOf(const Listener& listener) {
    if (listener.isWeak) return listener.wrapper().taker();
    const MethodClosure* const bound = asMethodClosure(listener.function);
    return bound && bound->env->isOfLibrary() ? &bound->toplevel() : nullptr;
}

Atom listenerKey(const Listener& listener) {
    return listener.isWeak ? listener.wrapper().key() : listenerKey(listener.function.get());
}

}  // namespace

WeakClosureObject* WeakClosureObject::make(PlayerToplevel& toplevel, ScriptObject* function) {
    const MethodClosure* bound = asMethodClosure(function);
    // Callers have to be ready for null here and keep the function itself.
    if (bound && !bound->savedThis.get().isObject()) return nullptr;

    const ApiClass type = bound ? WeakMethodClosureNatives::kClass : WeakFunctionClosureNatives::kClass;
    auto* wrapper = static_cast<WeakClosureObject*>(toplevel.playerClass(type)->newInstance());
    // For a bound method the receiver is watched. A reference to the closure could die while the
    // receiver lives on, and the listener would be lost.
    wrapper->referent_ = GC::getWeakRef(bound ? bound->savedThis.get().object() : function);
    if (bound) wrapper->method_.set(bound->env);
    if (bound && bound->env->isOfLibrary()) wrapper->taker_ = GC::getWeakRef(&bound->toplevel());
    return wrapper;
}

bool WeakClosureObject::matchesListener(const ScriptObject* function) const {
    // Once the referent has gone this compares null with the function, so a dead listener matches
    // no function.
    if (!method_) return referent() == function;
    const MethodClosure* bound = asMethodClosure(function);
    return bound && bound->env == method_.get() && bound->savedThis.get() == Atom::fromObject(referent()) &&
           (!taker_ || taker() == &bound->toplevel());
}

// Changes when the referent dies, which is why a list stores the key on insertion instead of
// asking again.
Atom WeakClosureObject::key() const {
    return listenerKey(method_.get(), Atom::fromObject(referent()));
}

Toplevel* WeakClosureObject::taker() const {
    return taker_ ? static_cast<Toplevel*>(taker_->get()) : nullptr;
}

Atom WeakClosureObject::call(int32_t argc, Atom* argv) {
    ScriptObject* alive = referent();
    if (!alive) return Atom::undefined();
    if (!method_) return alive->call(argc, argv);
    // The first argument is the receiver's place; the caller's array is overwritten with the
    // object the method was bound to.
    argv[0] = alive->atom();
    // taker() is null both for a method without a taker and for a taker that has gone, so the
    // reference itself is looked at first. Only the second case drops the call.
    if (taker_ && !taker()) return Atom::undefined();
    const CallForTaker call(core(), taker_ ? contextOfCallFor(*taker(), *method_.get()) : nullptr);
    return method_.get()->coerceEnter(argc, argv);
}

MethodEnv* WeakClosureObject::getMethodEnv() const {
    const ScriptObject* const alive = referent();
    if (!alive) return nullptr;
    return method_ ? method_.get() : alive->getMethodEnv();
}

Atom WeakMethodClosureNatives::get_savedThis(NativeCall&, WeakClosureObject* self) {
    return self->referent() ? self->referent()->atom() : Atom::undefined();
}

Atom Listener::receiver() const {
    const ScriptObject* const alive = isWeak ? wrapper().referent() : function.get();
    return alive ? alive->toplevel().atom() : Atom::null();
}

PlayerCodeContext* Listener::contextOfCall() const {
    const auto* const top = static_cast<const PlayerToplevel*>(takerOf(*this));
    return top && top->owner ? top->contextForWork(*securityContext) : nullptr;
}

Toplevel* Listener::hearer() const {
    if (!contextWithTaker) return nullptr;
    if (Toplevel* const taker = takerOf(*this)) return taker;
    // For a weak listener this asks the wrapper, which passes on the method of its referent, or
    // null if that is dead.
    const MethodEnv* const method = function->getMethodEnv();
    return method ? &method->toplevel() : nullptr;
}

ListenerList::ListenerList(uint32_t ticket) : ticket(ticket), listeners_(GC::of(this)) {}

ListenerList::~ListenerList() {
    keys_.destroy();
}

ListenerList* ListenerList::copy() {
    auto* twin = gcNew<ListenerList>(GC::of(this), 0, ticket);
    // One place more than needed, since a copy is made in order to be changed and an added
    // listener then fits.
    if (!twin->listeners_.reserve(listeners_.size() + 1)) throwOutOfMemory(GC::of(this));
    // The stored keys come along, but the key table doesn't: the twin starts with reviewAt_ at 0
    // and gathers its own once it is long enough.
    for (const Listener& listener : listeners_) twin->listeners_.add(listener);
    return twin;
}

bool ListenerList::mayHold(const ScriptObject* function) {
    constexpr uint32_t kLongestWithoutKeys = 49;
    if (listeners_.size() <= kLongestWithoutKeys) return true;
    // With 50 listeners the first call gathers 50 keys and sets the limit to 100. Keys of removed
    // listeners stay behind, which costs at most a needless search, until the count reaches 100
    // and they are gathered afresh.
    if (keys_.count() < reviewAt_) return keys_.contains(listenerKey(function));
    reviewAt_ = 0;  // until all are there: a lack of memory may end this
    keys_.destroy();
    for (const Listener& listener : listeners_) keys_.add(listener.key, Atom::fromBool(true));
    reviewAt_ = 2 * listeners_.size();
    return true;
}

void ListenerList::insert(Listener listener) {
    listener.key = listenerKey(listener);
    // Goes on even if the list has become short again, because a missing key would make mayHold
    // deny a listener that is there. A key left over from a failed insertion does no harm.
    if (reviewAt_) keys_.add(listener.key, Atom::fromBool(true));
    const std::span<const Listener> peers = withPriority(listener.priority);
    // The place just after the peers. Into priorities 5, 0, 0, -1 a new 0 goes to index 3; a new 2
    // has no peers and goes to index 1.
    const auto index = uint32_t(peers.data() + peers.size() - listeners_.begin());
    // Most lists never get a second one.
    if (!listeners_.reserve(1) || !listeners_.insert(index, listener)) throwOutOfMemory(GC::of(this));
}

std::optional<uint32_t> ListenerList::placeOf(const ScriptObject* function) const {
    const Atom key = listenerKey(function);
    for (uint32_t i = 0; i < listeners_.size(); ++i) {
        if (listeners_[i].key == key && listeners_[i].matches(function)) return i;
    }
    return std::nullopt;
}

// Two binary searches, which rely on the falling order that insert keeps. The span points into the
// list and is void once the list changes.
std::span<const Listener> ListenerList::withPriority(int32_t priority) {
    const std::span<const Listener> sorted = all();
    const auto first = std::partition_point(sorted.begin(), sorted.end(),
                                            [&](const Listener& each) { return each.priority > priority; });
    const auto last = std::partition_point(first, sorted.end(),
                                           [&](const Listener& each) { return each.priority == priority; });
    return {first, last};
}

}  // namespace ork2
