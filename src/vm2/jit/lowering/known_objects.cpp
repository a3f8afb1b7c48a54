#include "vm2/jit/lowering/known_objects.h"

#include "vm2/core/pool.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/late/site.h"

namespace ork2::jit {

namespace {

bool isRunning(const OrkCore& core, const MethodInfo* method) {
    const CallStackNode* node = core.callStack;
    while (node && node->method() != method) node = node->next;
    return node;
}

// A script alone has no scopes around it. Classes and instances tell their types.
bool isGlobalOf(const ConstantPool& pool, const ScriptObject& object) {
    const VTable& table = *object.vtable;
    const bool isOfScript = table.init && table.traits->pool == &pool && !table.traits->itraits &&
                            table.scope && !table.scope->size();
    return isOfScript && static_cast<ScriptEnv*>(table.init.get())->global() == &object;
}

bool isConstant(const Traits& owner, uint32_t index) {
    bool isFound = false;
    owner.bindings.forEach([&](const MultinameHashtable::Entry& entry) {
        isFound |= Binding::fromWord(entry.value) == Binding(Binding::kConstant, index);
    });
    return isFound;
}

}  // namespace

bool KnownObjects::hasOneEnvironment() const {
    return poolEnv_ && !method_.pool->isBuiltin && method_.pool == poolEnv_->pool;
}

const MethodEnv* KnownObjects::environmentOf(const MethodInfo& method) const {
    const bool isAlone = hasOneEnvironment() && method.pool == method_.pool && method.id >= 0 &&
                         method.is(MethodInfo::kBound) && !method.is(MethodInfo::kInterpretOnly);
    return isAlone ? poolEnv_->methodEnv(static_cast<uint32_t>(method.id)).get() : nullptr;
}

uint64_t KnownObjects::callsOf(const MethodInfo& method) const {
    const MethodEnv* env = method.id >= 0 && method.pool == poolEnv_->pool
                               ? poolEnv_->methodEnv(static_cast<uint32_t>(method.id)).get()
                               : nullptr;
    return env ? env->invocationCount : 0;
}

uint32_t KnownObjects::definition(uint32_t name) const {
    return hasOneEnvironment() ? poolEnv_->definitions.get()[name] : 0;
}

bool KnownObjects::isOnlyClassObject(const Traits* type) const {
    return type && type->itraits && type->itraits->init && environmentOf(*type->itraits->init);
}

// The functions of one text have different scopes only inside those of its script and classes.
std::optional<Atom> KnownObjects::scope(uint32_t index) const {
    if (!ownEnv_ || !hasOneEnvironment()) return std::nullopt;
    const Atom scope = ownEnv_->scope->at(index);
    if (!scope.isObject()) return std::nullopt;
    const ScriptObject& object = *scope.object();
    const bool isOnlyOne = isGlobalOf(*method_.pool, object) || isOnlyClassObject(object.traits());
    return isOnlyOne ? std::optional(scope) : std::nullopt;
}

// A class is made before its script's initializer has ended. Any other object or text is read each time:
// nothing else would keep it, should an instruction put another one in its place.
std::optional<Value> KnownObjects::constantIn(const ScriptObject& holder, const Traits& owner,
                                              uint32_t index) const {
    if (!hasOneEnvironment() || !isConstant(owner, index)) return std::nullopt;
    const Traits::SlotInfo& slot = owner.slots()[index];
    const Value value = late::load(slot.rep, late::placeIn(&holder, slot.offset));
    const bool isClass = value.isObject() && isOnlyClassObject(value.object()->traits());
    const bool mayChange =
        !isClass && (ValueField::isCounted(value) || isRunning(*method_.pool->core, owner.init));
    return mayChange ? std::nullopt : std::optional(value);
}

// Code may hold the addresses of what its own file or a library keeps. The player's library may end with the
// movie, and before the core's.
bool KnownObjects::outlivesCode(const ConstantPool* pool) const {
    return pool == method_.pool || pool == method_.pool->core->builtinPool ||
           (pool && pool->isBuiltin && !method_.pool->isBuiltin);
}

bool KnownObjects::staysWithCode(const MethodInfo& function) const {
    return keeps(*code_, function.pool.get());
}

// That of a Vector goes with its elements' type.
bool KnownObjects::outlivesCode(const Traits* type) const {
    while (type->element) type = type->element;
    return outlivesCode(type->pool);
}

}  // namespace ork2::jit
