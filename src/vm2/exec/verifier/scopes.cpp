// The rules for the scope stack, for finding names along it, and for what captures it.
#include "vm2/exec/toplevel.h"
#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

// Traits without a chain count as having no outer scopes. startFrame accepts such traits only for
// their own init method.
uint32_t Verifier::outerScopeCount() const {
    const ScopeTypeChain* outer = method_.declaringTraits->scope;
    return outer ? outer->size : 0;
}

// --- The scope stack

void Verifier::pushScope(bool isWith) {
    checkStack(1, 0);
    // The method's own scopes fill the slots from localCount up to stackBase. With 3 registers and
    // room for 2 scopes stackBase is 5, and a third push finds scopeEnd already there.
    if (state_.scopeEnd() == state_.stackBase) fail(ErrorId::kScopeOverflow);
    Traits* type = state_[top()].traits;
    const ScopeTypeChain* outer = method_.declaringTraits->scope;
    // Chain entries from size up to fullSize are not captured scopes but the types that the
    // method's first pushes must have. With size 2 and fullSize 3, the push at depth 0 is held to
    // entry 2 and the one at depth 1 is free.
    if (!isWith && outer && outer->size + state_.scopeDepth < outer->fullSize) {
        Traits* expected = (*outer)[outer->size + state_.scopeDepth].type;
        if (!type || !type->isSubtypeOf(expected)) fail(ErrorId::kIllegalOperandType, type, expected);
    }
    // The check must come before the copy, because the scope is recorded as not null and that
    // record is what later reads of it go by.
    nullCheck(top());
    sink_.emitCopy(top(), state_.scopeEnd());
    state_[state_.scopeEnd()] = {type, true, isWith};
    ++state_.scopeDepth;
    pop();
}

void Verifier::popScope() {
    if (!state_.scopeDepth) fail(ErrorId::kScopeUnderflow);
    --state_.scopeDepth;
}

void Verifier::getScopeObject(uint32_t index) {
    if (index >= state_.scopeDepth) fail(ErrorId::kScopeIndexRange, index);
    pushCopy(state_.localCount + index);
}

void Verifier::getOuterScope(uint32_t index) {
    if (index >= outerScopeCount()) fail(ErrorId::kScopeIndexRange, outerScopeCount() ? index : 0);
    Traits* type = (*method_.declaringTraits->scope)[index].type;
    // The value is written to stackEnd while that is still the next free slot; push then takes the
    // slot over with its type.
    sink_.emitGetOuterScope(index, state_.stackEnd(), repOf(type));
    push(type, true);
}

void Verifier::getGlobalScope() {
    // The outermost scope is the global object: entry 0 of the captured chain or, without a chain,
    // the first scope that this method pushed.
    outerScopeCount() ? getOuterScope(0) : getScopeObject(0);
}

void Verifier::setGlobalSlot() {
    if (!state_.scopeDepth && !outerScopeCount()) fail(ErrorId::kNoGlobalScope);
    checkStack(1, 0);
    getGlobalScope();
    Traits* global = state_[top()].traits;
    // Slot ids count from 1. An id of 0 wraps to 4294967295, which no slot count exceeds, so
    // checkSlot refuses it. This has to precede setSlot, which uses the owner and the index
    // unchecked.
    checkSlot(global, instruction_.first - 1);
    setSlot(top(), below(2), global, instruction_.first - 1);
    pop(2);
}

// --- Finding names

const Multiname& Verifier::checkNameToFind() {
    const Multiname& name = checkMultiname(instruction_.first);
    if (!state_.scopeDepth && !outerScopeCount()) fail(ErrorId::kFindWithoutScope);
    return name;
}

void Verifier::findProperty(const Multiname& name, LateOp op) {
    const uint32_t operands = checkNameOperands(name, 0, 1);
    checkStack(operands, operands + 1);
    if (name.isBinding() && findEarly(name)) return;
    ScopeSite* site = newScopeSite();
    site->name = name;
    callLate(op, site, operands, types_.object, !name.isAttribute() && !name.hasRuntimeName());
}

bool Verifier::hasName(Traits* scope, const Multiname& name) {
    // A scope of unknown type gives no early answer, so the caller goes on to the next scope out.
    if (!scope) return false;
    prepareSearch(*scope, name);
    return bool(toplevel_->getScopeBinding(scope, name));
}

// Pushes the object that has the name, if the types of the scopes tell. The global object counts last.
bool Verifier::findEarly(const Multiname& name) {
    const uint32_t outerCount = outerScopeCount();
    spend(state_.scopeDepth + outerCount);
    // Goes from the innermost scope outwards. Without outer scopes, local scope 0 is the global
    // object and is left to findScript: at depth 3 this tries 2 and 1, but with outer scopes 2, 1
    // and 0.
    for (uint32_t i = state_.scopeDepth; i-- > (outerCount ? 0 : 1);) {
        const FrameValue& scope = state_[state_.localCount + i];
        if (hasName(scope.traits, name)) return getScopeObject(i), true;
        // A with object may hold the name at run time though its type does not show it. Choosing a
        // scope further out would then be wrong, so the search is left to the running code.
        if (scope.isWith) return false;
    }
    for (uint32_t i = outerCount; i-- > 1;) {
        const ScopeTypeChain::Entry& scope = (*method_.declaringTraits->scope)[i];
        if (hasName(scope.type, name)) return getOuterScope(i), true;
        if (scope.isWith) return false;
    }
    return findScript(name);
}

// A name stays with the script that the file first found it in: code and caches know that script's type.
bool Verifier::findScript(const Multiname& name) {
    pool_.boundScripts.resize(pool_.multinames.size());
    // The cache is keyed by the name index of the current instruction, so `name` must be that
    // instruction's name. A miss leaves the entry null, and the next use asks again.
    MethodInfo*& script = pool_.boundScripts[instruction_.first];
    if (!script) script = pool_.getNamedScript(name).value;
    if (!script) return false;

    Traits* global = script->declaringTraits;
    const bool hasOuter = outerScopeCount() > 0;
    // If the method's own global object has the script's type, it is already at hand and no lookup
    // by name is emitted.
    if (hasOuter ? (*method_.declaringTraits->scope)[0].type == global
                 : state_.scopeDepth && state_[state_.localCount].traits == global) {
        getGlobalScope();
        return true;
    }
    auto* site = newSite<DefinitionSite>(name);
    site->global = global;
    site->nameIndex = instruction_.first;
    sink_.emitFindDef(site, state_.stackEnd());
    push(global, true);
    return true;
}

void Verifier::findDef() {
    const Multiname& name = checkMultiname(instruction_.first);
    checkStack(0, 1);
    if (!name.isBinding()) fail(ErrorId::kIllegalNameForOpcode, int32_t(Op::kFindDef), name);
    if (!findScript(name)) callLate(LateOp::kFindDef, newSite(name), 0, types_.object, true);
}

void Verifier::getLex() {
    const Multiname& name = checkNameToFind();
    if (name.isRuntime()) fail(ErrorId::kIllegalNameForOpcode, int32_t(Op::kGetLex), name);
    findProperty(name, LateOp::kFindPropStrict);
    // The object found is now on top, with its scope's type if it was found early, so this read
    // can become a slot access or a getter call.
    getProperty(name, 1);
}

// --- Capturing the scopes

ScopeSite* Verifier::newScopeSite() {
    auto* site = newSite<ScopeSite>();
    site->scopeDepth = state_.scopeDepth;
    site->withBase = LocalScopes::kNoWith;
    // Going downwards lets the lowest with scope win: if scopes 1 and 3 are marked, withBase
    // becomes 3 and then 1.
    for (uint32_t i = state_.scopeDepth; i-- > 0;) {
        if (state_[state_.localCount + i].isWith) site->withBase = i;
    }
    return site;
}

ScopeTypeChain* Verifier::captureScopes(uint32_t expected) {
    constexpr uint64_t kWorkOfEntry = 32;  // it stays in memory
    spend((outerScopeCount() + state_.scopeDepth) * kWorkOfEntry);
    // Local scopes follow the outer ones, so 2 outer and 3 local scopes put the local ones in
    // entries 2 to 4. The `expected` entries after them are for the caller to fill.
    ScopeTypeChain* chain =
        ScopeTypeChain::make(core_, method_.declaringTraits->scope, state_.scopeDepth, expected);
    for (uint32_t i = 0; i < state_.scopeDepth; ++i) {
        const FrameValue& scope = state_[state_.localCount + i];
        (*chain)[outerScopeCount() + i] = {scope.traits, scope.isWith};
    }
    return chain;
}

// The methods of a type are verified for one chain of scopes, so every place that makes it must have the
// same.
void Verifier::bindScopes(Traits* type, ScopeTypeChain* chain, MethodInfo* user) {
    // The first place that makes the type sets its chain. Later places capture chains of their
    // own, which are compared by content and not by address.
    if (!type->scope) type->scope = chain;
    if (*type->scope != *chain) fail(ErrorId::kAlreadyBound, user, type);
}

void Verifier::newFunction() {
    checkStack(0, 1);
    MethodInfo* function = checkMethod(instruction_.first);
    if (function->is(MethodInfo::kBound))
        fail(ErrorId::kAlreadyBound, function, function->declaringTraits.get());
    function->initFunctionTraits(toplevel_);

    ScopeTypeChain* chain = captureScopes(0);
    chain->outer = method_.declaringTraits->scope;
    // initFunctionTraits has to run first, as these are the traits it prepares. Binding in turn
    // precedes queueing, because startFrame refuses a function whose traits have no chain.
    bindScopes(function->declaringTraits, chain, function);
    if (function->activationTraits) bindScopes(function->activationTraits, chain, function);
    if (core_.verifyEagerly) pool_.queueMethod(function);

    ScopeSite* site = newScopeSite();
    // setSlot takes freshFunction_ when it next stores to a slot, and notes this function as the
    // likely one there.
    site->method = freshFunction_ = function;
    callLate(LateOp::kNewFunction, site, 0, function->declaringTraits, true);
}

void Verifier::newClass() {
    checkStack(1, 1);
    const uint32_t index = instruction_.first, count = static_cast<uint32_t>(pool_.classInits.size());
    if (index >= count) fail(ErrorId::kClassIndexRange, index, count);
    MethodInfo* classInit = pool_.classInits[index];
    Traits *classType = classInit->declaringTraits, *instanceType = classType->itraits;
    // The innermost scope must be the class object of the base class, recognized by its itraits.
    // With no local scope there is nothing to compare.
    if (state_.scopeDepth) {
        const Traits* innermost = state_[state_.scopeEnd() - 1].traits;
        if (!innermost || innermost->itraits != instanceType->base) fail(ErrorId::kCorruptKob);
    }

    // The class initializer must push the class first, and instance methods the instance. With 3
    // scopes captured, entry 3 is an expected type in the class chain but a real scope in the
    // instance chain, whose entry 4 is the expected instance type.
    ScopeTypeChain* classScopes = captureScopes(1);
    (*classScopes)[classScopes->size].type = classType;
    ScopeTypeChain* instanceScopes = ScopeTypeChain::make(core_, classScopes, 1, 1);
    (*instanceScopes)[classScopes->size].type = classType;
    (*instanceScopes)[instanceScopes->size].type = instanceType;
    bindScopes(classType, classScopes, classInit);
    bindScopes(instanceType, instanceScopes, classInit);
    for (Traits* type : {classType, instanceType}) {
        type->resolveSignatures(toplevel_);
        if (core_.verifyEagerly) pool_.queueTraitsMethods(type);
    }

    coerce(top(), types_.classType);
    ScopeSite* site = newScopeSite();
    site->method = classInit;
    callLate(LateOp::kNewClass, site, 1, classType, true);
}

void Verifier::newActivation() {
    if (!method_.is(MethodInfo::kNeedActivation)) fail(ErrorId::kActivationWithoutFlag);
    callLate(LateOp::kNewActivation, nullptr, 0, method_.activationTraits, true);
}

void Verifier::newCatch() {
    checkStack(0, 1);
    // The operand is an index into this method's own handlers, and the chosen one supplies the
    // type of the catch scope.
    if (instruction_.first >= handlers().size()) fail(ErrorId::kCorruptKob);
    auto* site = newSite<TypeSite>();
    site->type = handlers()[instruction_.first].scopeTraits;
    callLate(LateOp::kNewCatch, site, 0, site->type, true);
}

}  // namespace ork2
