// The rules for constants, registers, conversions, arithmetic and iteration.
#include <utility>

#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

// --- The stack and the registers

void Verifier::pushPoolConstant() {
    checkStack(0, 1);
    const uint32_t operand = instruction_.first;
    const auto entry = [&](const auto& list) -> auto& {
        // Yields a reference into the pool, after the operand has been checked against the size of
        // that list.
        return list[checkIndex(operand, list.size())];
    };
    switch (instruction_.op) {
        case Op::kPushNull:
            return pushConstant(types_.null, Value::null());
        case Op::kPushUndefined:
            return pushConstant(types_.voidType, Value::undefined());
        case Op::kPushTrue:
            return pushConstant(types_.boolean, Value::boolean(true));
        case Op::kPushFalse:
            return pushConstant(types_.boolean, Value::boolean(false));
        case Op::kPushNaN:
            return pushConstant(types_.number, Value::fromBits(Value::kNaN));
        case Op::kPushByte:
            // Only the low 8 bits count, and they carry a sign: 255 pushes -1. Likewise kPushShort
            // makes -1 of 65535.
            return pushConstant(types_.intType, Value::integer(static_cast<int8_t>(operand)));
        case Op::kPushShort:
            return pushConstant(types_.intType, Value::integer(static_cast<int16_t>(operand)));
        case Op::kPushInt:
            return pushConstant(types_.intType, Value::integer(entry(pool_.ints)));
        case Op::kPushUint:
            return pushConstant(types_.uintType, Value::integer(entry(pool_.uints)));
        case Op::kPushDouble:
            return pushConstant(types_.number, Value::loaded(entry(pool_.doubles)));
        case Op::kPushString:
            return pushConstant(types_.string, Value::of(entry(pool_.strings).get()));
        // Any other opcode is taken for a push of a namespace, so the caller must send only
        // opcodes of this group.
        default:
            return pushConstant(types_.namespaceType,
                                Value::plain(Atom::fromNamespace(entry(pool_.namespaces))));
    }
}

void Verifier::swap() {
    checkStack(2, 2);
    // Being moved counts as going somewhere, so neither operand is a fresh product any more.
    state_[below(2)].isProduct = state_[top()].isProduct = false;
    sink_.emitSwap(below(2));
    std::swap(state_[below(2)], state_[top()]);
}

void Verifier::storeRegister(uint32_t index) {
    checkStack(1, 0);
    checkRegister(index);
    sink_.emitCopy(top(), index);
    const FrameValue& value = state_[top()];
    // The register takes over the type, notNull and actual, but not the literal or isProduct,
    // which are facts about operands.
    setValue(index, {.traits = value.traits, .notNull = value.notNull, .actual = value.actual});
    pop();
}

void Verifier::stepRegister(Op step, Traits* type) {
    const uint32_t index = readRegister(instruction_.first);
    // Converts the register in place. The step keeps that type, so the state needs no further
    // change.
    coerce(index, type);
    sink_.emit(step, index);
}

void Verifier::returnValue() {
    coerce(top(), method_.returnType);
    sink_.emitReturn(top());
    pop();
    // What follows is dead until arriveAtTarget finds the next target.
    unreachable_ = true;
}

// --- Conversions and type tests

void Verifier::convert(Traits* type) {
    checkStack(1, 1);
    coerce(top(), type);
}

void Verifier::asType() {
    checkStack(1, 1);
    Traits* type = checkClassType(instruction_.first);
    const Traits* known = state_[top()].traits;
    // A value that is already of the type and in a fitting form passes unchanged and keeps its
    // narrower static type; no call is emitted.
    if (known && known->isSubtypeOf(type) && isMachineCompatible(type, known)) return;
    auto* site = newSite<TypeSite>();
    site->type = type;
    // The result must have room for null, which an int has not, so a type that is no pointer gives
    // Object.
    callLate(LateOp::kAsType, site, 1, isPointerRep(type->rep) ? type : types_.object);
}

void Verifier::asTypeLate() {
    checkStack(2, 1);
    // The operand on top is the class; its itraits are the type of its instances. If they are
    // unknown, the result is any.
    Traits* type = state_[top()].traits ? state_[top()].traits->itraits.get() : nullptr;
    callLate(LateOp::kAsTypeLate, nullptr, 2, !type || isPointerRep(type->rep) ? type : types_.object);
}

// --- Arithmetic

// Without a type for the operand it stays as it is.
void Verifier::unary(Traits* operand, Traits* result) {
    checkStack(1, 1);
    if (operand) coerce(top(), operand);
    sink_.emit(instruction_.op, top());
    // notNull is read after the conversion and before replace overwrites the slot.
    replace(1, result, state_[top()].notNull && instruction_.op != Op::kNot);
}

// Both operands are converted in their own slots, left before right, and the result takes the slot
// of the left one.
void Verifier::binary(Traits* left, Traits* right, Traits* result) {
    checkStack(2, 1);
    coerce(below(2), left);
    coerce(top(), right);
    sink_.emit(instruction_.op, below(2));
    replace(2, result);
}

void Verifier::anyBinary(Op op, Traits* result) {
    checkStack(2, 1);
    // Has to be found out before replace overwrites the operands, and is set after it, on the new
    // value. Unlike binary, this converts neither operand.
    const bool isProduct = op == Op::kMultiply && state_[below(2)].isInteger() && state_[top()].isInteger();
    sink_.emit(op, below(2));
    replace(2, result, op == Op::kAdd);
    state_[top()].isProduct = isProduct;
}

void Verifier::add() {
    checkStack(2, 1);
    const FrameValue &left = state_[below(2)], &right = state_[top()];
    // A string that may be null does not settle the matter: null + 1 is the number 1. Only a
    // string known not to be null makes this a concatenation; otherwise kAdd decides at run time.
    if ((left.traits == types_.string && left.notNull) || (right.traits == types_.string && right.notNull)) {
        convertToString(below(2));
        // A number on the right goes to kConcat as it is, while the left operand is always made a
        // string.
        if (!right.isNumeric()) convertToString(top());
        sink_.emit(Op::kConcat, below(2));
        replace(2, types_.string, true);
    } else if (left.isNumeric() && right.isNumeric()) {
        anyBinary(Op::kAddD, types_.number);
    } else {
        anyBinary(Op::kAdd, types_.object);
    }
}

void Verifier::storeToMemory(Traits* value) {
    checkStack(2, 0);
    // binary leaves one result slot even for a store, which yields nothing; the pop takes it off
    // again.
    binary(value, types_.intType, nullptr);
    pop();
}

// --- Iteration, literals and XML

void Verifier::iterate(LateOp op, Traits* result) {
    checkStack(2, 1);
    checkType(top(), types_.intType);
    // kNextValue gets a site for properties and kHasNext a plain one; the other operations run
    // without.
    Site* const site = op == LateOp::kNextValue ? newSite<PropertySite>()
                       : op == LateOp::kHasNext ? newSite()
                                                : nullptr;
    callLate(op, site, 2, result);
}

void Verifier::hasNext2() {
    checkStack(0, 1);
    const uint32_t object = readRegister(instruction_.first), index = readRegister(instruction_.second);
    // One register cannot hold both the object and the int index.
    if (object == index) fail(ErrorId::kHasNextSameRegister);
    checkType(index, types_.intType);
    coerce(object, nullptr);
    // The instruction may put another object into the register, so notNull and actual are
    // forgotten as well as the type.
    setValue(object, {});
    // The register has changed its form before anything can throw.
    for (Protection& range : openRanges_) mergeIntoHandler(range, Conflict::kKills);
    // stackEnd() is the first free slot, where the result goes; the push below makes it live.
    sink_.emitHasNext2(object, index, state_.stackEnd());
    push(types_.boolean);
}

void Verifier::newObject() {
    const uint32_t pairs = instruction_.first;
    // Doubled in 64 bits, since 0x80000000 pairs would wrap to 0 in 32 and pass the check. After
    // it, 2 * i cannot overflow.
    checkStack(uint64_t{pairs} * 2, 1);
    // Each pair is a name with its value above it: for two pairs the names are at below(4) and
    // below(2).
    for (uint32_t i = 1; i <= pairs; ++i) checkType(below(2 * i), types_.string);
    auto* site = newSite<LiteralSite>();
    site->count = 2 * pairs;
    callLate(LateOp::kNewObject, site, site->count, types_.object, true);
}

void Verifier::setDefaultNamespace() {
    const bool isLate = instruction_.op == Op::kDxnsLate;
    if (isLate) checkStack(1, 0);
    if (!method_.is(MethodInfo::kSetDxns)) fail(ErrorId::kCannotSetDefaultNamespace, &method_);
    // Both forms end with the namespace on top of the stack. The early one pushes it only in
    // passing, and kSpareSlots leaves room for that even when the declared stack is full.
    if (!isLate) {
        pushConstant(types_.string,
                     Value::of(pool_.strings[checkIndex(instruction_.first, pool_.strings.size())].get()));
    }
    sink_.emitLate(LateOp::kSetDefaultNamespace, nullptr, top(), 1);
    pop();
}

}  // namespace ork2
