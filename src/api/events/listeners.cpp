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

}  // namespace

WeakClosureObject* WeakClosureObject::make(PlayerToplevel& toplevel, ScriptObject* function) {
    const MethodClosure* bound = asMethodClosure(function);
    if (bound && !bound->savedThis.get().isObject()) return nullptr;

    const ApiClass type = bound ? WeakMethodClosureNatives::kClass : WeakFunctionClosureNatives::kClass;
    auto* wrapper = static_cast<WeakClosureObject*>(toplevel.playerClass(type)->newInstance());
    wrapper->referent_ = GC::getWeakRef(bound ? bound->savedThis.get().object() : function);
    if (bound) wrapper->method_.set(bound->env);
    return wrapper;
}

bool WeakClosureObject::matchesListener(const ScriptObject* function) const {
    if (!method_) return referent() == function;
    const MethodClosure* bound = asMethodClosure(function);
    return bound && bound->env == method_.get() && bound->savedThis.get() == Atom::fromObject(referent());
}

Atom WeakClosureObject::call(int32_t argc, Atom* argv) {
    ScriptObject* alive = referent();
    if (!alive) return Atom::undefined();
    if (!method_) return alive->call(argc, argv);
    argv[0] = alive->atom();
    return method_.get()->coerceEnter(argc, argv);
}

Atom WeakMethodClosureNatives::get_savedThis(NativeCall&, WeakClosureObject* self) {
    return self->referent() ? self->referent()->atom() : Atom::undefined();
}

ListenerList::ListenerList(uint32_t ticket) : ticket(ticket), listeners_(GC::of(this)) {}

ListenerList* ListenerList::copy() {
    auto* twin = gcNew<ListenerList>(GC::of(this), 0, ticket);
    if (!twin->listeners_.reserve(listeners_.size() + 1)) throwOutOfMemory(GC::of(this));
    for (const Listener& listener : listeners_) twin->listeners_.add(listener);
    return twin;
}

void ListenerList::insert(const Listener& listener) {
    const std::span<const Listener> peers = withPriority(listener.priority);
    const auto index = uint32_t(peers.data() + peers.size() - listeners_.begin());
    // Most lists never get a second one.
    if (!listeners_.reserve(1) || !listeners_.insert(index, listener)) throwOutOfMemory(GC::of(this));
}

std::span<const Listener> ListenerList::withPriority(int32_t priority) {
    const std::span<const Listener> sorted = all();
    const auto first = std::partition_point(sorted.begin(), sorted.end(),
                                            [&](const Listener& each) { return each.priority > priority; });
    const auto last = std::partition_point(first, sorted.end(),
                                           [&](const Listener& each) { return each.priority == priority; });
    return {first, last};
}

}  // namespace ork2
