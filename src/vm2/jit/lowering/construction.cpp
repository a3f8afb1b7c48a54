// Functions and instances are made, and with `new` functions make objects: where the site has met one the
// object is made in line, and the function called like any other, or its body taken in.
#include "memory/gc_layout.h"
#include "vm2/core/shape.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/calls.h"
#include "vm2/jit/lowering/method_code.h"

namespace ork2::jit {

namespace {

// An answer might take the place of the object.
bool answersNothing(const MethodInfo& function) {
    return !function.is(MethodInfo::kNative) &&
           !anyInstruction(function, [](Op op) { return op == Op::kReturnValue; });
}

}  // namespace

// Of the class in the slot. Only a native class may refuse.
void CallCode::makeInstance(uint32_t slot) {
    const Traits* type = (*state_)[slot].traits->itraits;
    const Traits* base = type;
    while (base && base->pool == method_.pool) base = base->base;
    write(slot, append({.op = MirOp::kNewObject,
                        .kind = Kind::kWord,
                        .effect = base == core_.traits.object ? Effect::kWrite : Effect::kThrow,
                        .routine = Routine::kNewInstance,
                        .in = {read(slot)},
                        .number = toWord(type)}));
}

// A function, or the object with the variables that functions use. There is one environment for it, so its
// type tells everything else about it.
bool CallCode::makeScoped(LateOp op, Site* site, uint32_t slot) {
    if (!known_.hasOneEnvironment() || method_.is(MethodInfo::kSetDxns)) return false;
    const bool isFunction = op == LateOp::kNewFunction;
    const ScopeSite* scoped = isFunction ? site->as<ScopeSite>() : nullptr;
    if (scoped && scoped->withBase != LocalScopes::kNoWith) return false;  // such a scope may be a number
    const uint32_t count = isFunction ? state_->scopeDepth : 0;
    const Inputs inputs = {
        b_.word(isFunction ? toWord(scoped->method.get()) : toWord(method_.activationTraits.get())), env(),
        isFunction ? storeValues(FrameArea::kScopes, state_->localCount, count) : 0};
    const Ref made = withRoutine(isFunction ? MirOp::kNewFunction : MirOp::kNewActivation,
                                 isFunction ? Routine::kNewFunction : Routine::kNewActivation, inputs, count);
    if (isFunction) here_.madeFunctions[made] = scoped->method;
    here_.types[made] = isFunction ? scoped->method->declaringTraits.get() : method_.activationTraits.get();
    write(slot, box({made, Rep::kObject}));
    return true;
}

bool CallCode::canConstruct(const MethodInfo& function) const {
    const Shape& shape = *Shape::first(*core_.traits.object, function.instanceRoom);
    const bool isSmall = shape.type->totalSize + shape.extraBytes <= GCLayout::kLargestBlock;
    return !function.is(MethodInfo::kBound) && isSmall && answersNothing(function);
}

// Of a function object with this table. It becomes the receiver among the arguments. The variable that keeps
// it through the call.
uint32_t CallCode::makeReceiver(const MethodInfo& function, Ref object, Ref vtable,
                                std::vector<Ref>& arguments) {
    const Shape* shape = Shape::first(*core_.traits.object, function.instanceRoom);
    const Ref made = append({.op = MirOp::kNewPlain,
                             .kind = Kind::kWord,
                             .effect = Effect::kWrite,
                             .routine = Routine::kNewByFunction,
                             .in = {b_.loadFixed(vtable, Layout::kVTableToplevel), object},
                             .number = toWord(shape)});
    const uint32_t variable = b_.mir().variableCount++;
    const Ref value = box({made, Rep::kObject});
    b_.def(variable, value);
    arguments[0] = isPointerRep(function.paramRep(0)) ? made : value;
    return variable;
}

}  // namespace ork2::jit
