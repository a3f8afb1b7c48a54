/*
 * Finds the object whose prototype owns a function, so that `super` can start behind that
 * prototype. findMethodHolder() has findHolder() walk the prototype chain, where functions are
 * compared by identity, not by their code. If neither the chain nor the object itself has the
 * function, the search is repeated with the function that called it, as long as that one runs on
 * the same `this`.
 */
#include "vm1/interp/method_holder.h"

#include <algorithm>
#include <span>

#include "display/action_queue.h"
#include "vm1/object/ork1_function.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/ork1_machine.h"

namespace {

// Whether an object has the function as a method, getter or setter under a name that passes the test. What
// prototypes have under the names for constructors is of another class.
template <typename Test>
bool hasAsMember(const Ork1Machine& machine, const Ork1Object& object, const Ork1Object& function,
                 const Test& isIt) {
    const Ork1Atom value = Ork1Atom::rawObject(&function);
    for (const Ork1Property& record : std::span(object.records, object.count)) {
        if (record.value.get().plain() == value && !record.isEmpty() && !record.isElement() &&
            !machine.isSameName(record.name(), machine.names.constructor) &&
            !machine.isSameName(record.name(), machine.names.hiddenConstructor) && isIt(record.name())) {
            return true;
        }
    }
    // The visitor returns nothing, so matches are gathered with |=, and a later miss cannot wipe
    // out an earlier hit.
    bool isAccessor = false;
    if (object.ext->hooks) {
        object.ext->hooks->forEach([&](Ork1String* name, const Ork1PropertyHooks* hooks) {
            isAccessor |= (hooks->getter.get() == value || hooks->setter.get() == value) && isIt(name);
        });
    }
    return isAccessor;
}
bool hasAsMember(const Ork1Machine& machine, const Ork1Object& object, const Ork1Object& function) {
    return hasAsMember(machine, object, function, [](Ork1String*) { return true; });
}

// For each name under which `object` has the function, `other` is searched for the same name. If
// one has it only as `a` and the other only as `b`, the answer is false.
bool haveUnderOneName(const Ork1Machine& machine, const Ork1Object& object, const Ork1Object& other,
                      const Ork1Object& function) {
    return hasAsMember(machine, object, function, [&](Ork1String* name) {
        return hasAsMember(machine, other, function, [&](Ork1String* otherName) {
            return machine.isSameName(name, Ork1Atom::name(otherName));
        });
    });
}

// Tests what lies behind `object`, not `object` itself. The step limit ends the walk even if the
// chain runs in a circle.
template <typename Test>
Ork1Object* findBefore(Ork1Object* object, const Test& isIt) {
    for (uint32_t steps = 0; object && steps < Ork1Object::kMaxChain; ++steps) {
        Ork1Object* const proto = object->getProto();
        if (proto && isIt(*proto)) return object;
        object = proto;
    }
    return nullptr;
}

Ork1Object* findHolder(Ork1Machine& machine, Ork1Object& object, Ork1Object& function) {
    const Ork1Property* const record = function.findRecordCaseSensitive(machine.names.prototype);
    const Ork1Atom own = record ? record->value.get().plain() : Ork1Atom::undefined();
    // With the chain o, F.prototype, G.prototype, the function G yields F.prototype, the object
    // just before its own prototype.
    Ork1Object* const found =
        own.isObject() ? findBefore(&object, [&](Ork1Object& proto) { return own.object() == &proto; })
                       : nullptr;
    if (found) return found;
    const auto hasIt = [&](const Ork1Object& proto) { return hasAsMember(machine, proto, function); };
    Ork1Object* holder = findBefore(&object, hasIt);
    // Moves up while the next prototype with the function shares no name for it. If A has it as
    // `x` and B behind it as `y`, holder goes from o to A, and `super` begins behind B. If both
    // have it as `x`, holder stays at o.
    for (uint32_t steps = 0; holder && steps < Ork1Object::kMaxChain; ++steps) {
        Ork1Object* const above = findBefore(holder->getProto(), hasIt);
        if (!above || haveUnderOneName(machine, *holder->getProto(), *above->getProto(), function)) break;
        holder = above;
    }
    return holder;
}

// What the code of a function sees as `this`, if it sees any.
Ork1Object* thisOf(Ork1Machine& machine, const Ork1ActionContext& context) {
    const auto& function = *static_cast<Ork1Function*>(context.function.get());
    Ork1Atom value;
    // A preloaded `this` lies in register 1, otherwise it is a variable of the activation. With
    // neither, the value stays undefined and the answer is null.
    if (function.preloadFlags & Ork1Function::kPreloadThis) {
        if (context.registerCount > 1) value = context.registers[1].plain();
    } else if (context.activation) {
        const Ork1Property* const record =
            context.activation->findRecordCaseSensitive(machine.names.thisName);
        if (record) value = record->value.get().plain();
    }
    return value.isObject() || value.isClip() ? machine.toObject(&value) : nullptr;
}

}  // namespace

Ork1Object* findMethodHolder(Ork1Machine& machine, Ork1Object& object, Ork1Object& function,
                             const Ork1ActionContext* caller) {
    Ork1Object* candidate = &function;
    while (true) {
        if (Ork1Object* holder = findHolder(machine, object, *candidate)) return holder;
        if (hasAsMember(machine, object, *candidate)) return nullptr;
        // A caller on another `this` tells nothing about this object. Each round goes one context
        // outwards, so the loop ends at the latest when the callers run out.
        if (!caller || !caller->function || thisOf(machine, *caller) != &object) return nullptr;
        candidate = caller->function;
        caller = caller->previous;
    }
}
