// What code names by its address, because there is only one.
//
// A movie's file has one environment, and so one global object for each of its scripts, one object for each
// of its classes and one MethodEnv for each of their methods. Whatever is reached from these by fields that
// never change is known while a method is compiled. They live for as long as the code can run. The one
// exception, a class that is made twice, VTable::makeMethodEnv reports in time.
#include "vm2/core/pool.h"
#include "vm2/exec/late/operators.h"
#include "vm2/jit/lowering/lowering.h"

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

bool CodegenMIR::hasOneEnvironment() const {
    return poolEnv_ && !method_.pool->isBuiltin && method_.pool == poolEnv_->pool;
}

// Null when there may be several, as of function values.
const MethodEnv* CodegenMIR::onlyEnv(const MethodInfo& method) const {
    const bool isAlone = hasOneEnvironment() && method.pool == method_.pool && method.id >= 0 &&
                         method.is(MethodInfo::kBound) && !method.is(MethodInfo::kInterpretOnly);
    return isAlone ? poolEnv_->methodEnv(static_cast<uint32_t>(method.id)).get() : nullptr;
}

bool CodegenMIR::isOnlyClassObject(const Traits* type) const {
    return type && type->itraits && type->itraits->init && onlyEnv(*type->itraits->init);
}

// The functions of one text have different scopes only inside those of its script and classes.
std::optional<Ref> CodegenMIR::onlyScope(uint32_t index) {
    if (!ownEnv_ || !hasOneEnvironment()) return std::nullopt;
    const Atom scope = ownEnv_->scope->at(index);
    if (!scope.isObject()) return std::nullopt;
    const ScriptObject& object = *scope.object();
    const bool isOnlyOne = isGlobalOf(*method_.pool, object) || isOnlyClassObject(object.traits());
    return isOnlyOne ? std::optional(b_.word(scope.word())) : std::nullopt;
}

// Of an object whose address is known. A class is made before its script's initializer has ended. Any other
// object or text is read each time: nothing else would keep it, should an instruction put another one in its
// place.
std::optional<Ref> CodegenMIR::constantSlot(Ref object, const Traits* owner, uint32_t index) {
    const std::optional<int64_t> address = b_.constantOf(object);
    if (!address || !*address || !hasOneEnvironment() || !isConstant(*owner, index)) return std::nullopt;
    const Traits::SlotInfo& slot = owner->slots()[index];
    const auto& holder = *::fromWord<ScriptObject>(static_cast<uint32_t>(*address));
    const Value value = late::load(slot.rep, late::placeIn(&holder, slot.offset));
    const bool isClass = value.isObject() && isOnlyClassObject(value.object()->traits());
    if (!isClass && (ValueField::isCounted(value) || isRunning(core_, owner->init))) return std::nullopt;
    return constantOf(value, slot.rep);
}

}  // namespace ork2::jit
