// Arithmetic, comparisons, domain memory, and the intrinsics.
#include "vm2/core/pool.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

bool CodegenMIR::isLikelyDouble(Typed value) const {
    return value.rep == Rep::kNumber ? !integers_.isExactWhole(value.ref) : b_[value.ref].likelyDouble;
}

// --- Arithmetic

Ref CodegenMIR::anyArithmetic(MirOp op, Typed left, Typed right, bool givesNumber) {
    const bool likelyDouble = isLikelyDouble(left) || isLikelyDouble(right);
    if (op != MirOp::kAdd || givesNumber) {
        expectNumber(left);
        expectNumber(right);
    }
    const Effect effect = isNumber(left) && isNumber(right) ? Effect::kPure : Effect::kCall;
    const Ref a = box(left), b = box(right);
    const int distance = static_cast<int>(op) - static_cast<int>(MirOp::kAdd);
    const bool isRemainder = op == MirOp::kRem;
    return append(
        {.op = isRemainder ? MirOp::kAnyRem : static_cast<MirOp>(static_cast<int>(MirOp::kAnyAdd) + distance),
         .kind = Kind::kValue,
         .effect = effect,
         .variant = givesNumber,
         .routine = isRemainder ? Routine::kModulo : Routine::kAdd + distance,
         .likelyDouble = likelyDouble,
         .in = {a, b}});
}

// Would doubles round where integers, which a counter takes part in, hardly ever grow too large?
bool CodegenMIR::staysWhole(MirOp op, Typed left, Typed right) const {
    if (!integers_.isLongAsReal(left.ref) && !integers_.isLongAsReal(right.ref)) return false;
    const auto wholeIn = [&](Typed value) {
        return value.rep == Rep::kNumber ? integers_.wholeOf(value.ref)
                                         : std::optional(Integers::Whole{0x1p32});
    };
    const std::optional<Integers::Whole> a = wholeIn(left), b = wholeIn(right);
    if (!a || !b || !a->isExact || !b->isExact) return false;
    return op == MirOp::kMul ? a->bound * b->bound >= 0x1p53 : op == MirOp::kRem && !b_.constantOf(right.ref);
}

// The result is a double. Untyped operands are mostly whole numbers, and stay such as long as the others are.
Ref CodegenMIR::arithmetic(MirOp op, Typed left, Typed right) {
    const bool isUntyped = left.rep == Rep::kAtom || right.rep == Rep::kAtom;
    if ((isUntyped && op != MirOp::kDiv && !isLikelyDouble(left) && !isLikelyDouble(right)) ||
        staysWhole(op, left, right)) {
        return toNumber({anyArithmetic(op, left, right, true), Rep::kAtom});
    }
    const Ref a = toNumber(left), b = toNumber(right);
    return op == MirOp::kRem ? withRoutine(op, Routine::kRealModulo, {a, b})
                             : b_.pure(op, Kind::kDouble, a, b);
}

// What bytes give for a number is one, or undefined behind their end.
bool CodegenMIR::addsAsNumber(Typed value) const {
    const MirInstruction& record = b_[value.ref];
    const bool isByte = record.op == MirOp::kGetElement && !record.in[3] &&
                        record.storage() == Storage::kBytes && b_[record.in[1]].kind != Kind::kValue;
    return isByte || isNumber(value);
}

// The result is a Value.
Ref CodegenMIR::add(Typed left, Typed right) {
    if (isNumber(left)) expectNumber(right);  // what is added to a number mostly is one
    if (isNumber(right)) expectNumber(left);
    if (addsAsNumber(left) && addsAsNumber(right))
        return box({arithmetic(MirOp::kAdd, left, right), Rep::kNumber});
    if (!isPointerRep(left.rep) && !isPointerRep(right.rep))
        return anyArithmetic(MirOp::kAdd, left, right, false);
    const Ref a = box(left);
    return call(Routine::kAdd, {a, box(right)});
}

// --- Comparisons

Ref CodegenMIR::compareValues(MirOp outcome, Routine routine, Typed left, Typed right) {
    if (left.isNumeric() && right.isNumeric()) {
        const Ref a = toNumber(left);
        return integers_.compare(outcome, a, toNumber(right));
    }
    const bool isOrder = outcome != MirOp::kEq, isWithLetter = isOrder && (isLetter(left) || isLetter(right));
    if (isWithLetter) {
        left = expectText(left);
        right = expectText(right);
    } else {
        if (isOrder || isNumber(right)) expectNumber(left);
        if (isOrder || isNumber(left)) expectNumber(right);
    }
    const auto isSimple = [&](Typed value) { return isNumber(value) || value.rep == Rep::kString; };
    const bool isPure = isSimple(left) && isSimple(right);
    const Ref a = box(left), b = box(right);
    const MirInstruction& last = b_[b];
    const bool isWithNothing =
        last.op == MirOp::kImm && outcome == MirOp::kEq && last.value().isNullOrUndefined();
    const bool isInLine =
        isWithNothing || isWithLetter || !(isPointerRep(left.rep) || isPointerRep(right.rep));
    if (!isInLine) return call(routine, {a, b});
    return append({.op = MirOp::kAnyCompare,
                   .kind = Kind::kWord,
                   .effect = isPure ? Effect::kPure : routineInfo(routine).effect,
                   .variant = outcome,
                   .routine = routine,
                   .in = {a, b}});
}

Ref CodegenMIR::compareEqual(uint32_t slot, bool strict) {
    const Traits *leftType = (*state_)[slot].traits, *rightType = (*state_)[slot + 1].traits;
    const auto isNull = [&](const Traits* type) { return type == core_.traits.null; };
    const auto hasIdentity = [&](const Traits* type) {
        return isNull(type) || (repOf(type) == Rep::kObject && !type->is(Traits::kNotComparedByIdentity));
    };
    const auto isNullOrString = [&](const Traits* type) {
        return isNull(type) || type == core_.traits.string;
    };
    const bool comparesWords =
        (hasIdentity(leftType) && hasIdentity(rightType)) ||
        (repOf(leftType) == Rep::kBoolean && repOf(rightType) == Rep::kBoolean) ||
        (isNullOrString(leftType) && isNullOrString(rightType) && leftType != rightType);
    if (comparesWords) {
        const Ref left = peek(slot);
        return b_.compare(MirOp::kEq, MirOp::kCompareUint, left, peek(slot + 1));
    }
    const auto isUntypedOrString = [&](const Traits* type) {
        return repOf(type) == Rep::kAtom || type == core_.traits.string;
    };
    if (leftType == core_.traits.string && rightType == core_.traits.string)
        return withRoutine(MirOp::kTextEqual, Routine::kSameText, {peek(slot), peek(slot + 1)});
    const Typed left = peekOperand(slot);
    if ((leftType == core_.traits.string || rightType == core_.traits.string) &&
        isUntypedOrString(leftType) && isUntypedOrString(rightType)) {
        const Ref a = box(left);
        return withRoutine(MirOp::kTextEqual, strict ? Routine::kStrictEquals : Routine::kEquals,
                           {a, box(peekOperand(slot + 1))});
    }
    return compareValues(MirOp::kEq, strict ? Routine::kStrictEquals : Routine::kEquals, left,
                         peekOperand(slot + 1));
}

// --- The verifier's

void CodegenMIR::emit(Op op, uint32_t slot) {
    if (op >= Op::kLi8 && op <= Op::kSf64) return accessMemory(op, slot);
    if (op == Op::kConcat) return write(slot, join(slot));
    if (const std::optional<Ref> joined = op == Op::kAdd ? joinAny(slot) : std::nullopt)
        return write(slot, *joined);
    // Only a sum may be the same text as one of the two.
    const auto take = [&](uint32_t from) { return op == Op::kAdd ? operand(from) : peekOperand(from); };
    const Typed first = take(slot);
    const auto second = [&] { return take(slot + 1); };
    const auto integer = [&](int32_t n) { return Typed{b_.word(static_cast<uint32_t>(n)), Rep::kInt}; };
    const auto onWords = [&](MirOp how) { return b_.pure(how, Kind::kWord, first.ref, read(slot + 1)); };
    const auto onWord = [&](MirOp how, Ref word, int32_t n) {
        return b_.pure(how, Kind::kWord, word, integer(n).ref);
    };

    const auto result = [&]() -> Ref {
        switch (op) {
            case Op::kAdd:
                return add(first, second());
            case Op::kAddD:
                return arithmetic(MirOp::kAdd, first, second());
            case Op::kSubtract:
                return arithmetic(MirOp::kSub, first, second());
            case Op::kMultiply:
                return arithmetic(MirOp::kMul, first, second());
            case Op::kDivide:
                return arithmetic(MirOp::kDiv, first, second());
            case Op::kModulo:
                return arithmetic(MirOp::kRem, first, second());
            case Op::kNegate:  // a whole number stays one
                if (first.rep == Rep::kAtom && !isLikelyDouble(first))
                    return arithmetic(MirOp::kMul, first, integer(-1));
                return b_.pure(MirOp::kNeg, Kind::kDouble, toNumber(first));
            case Op::kIncrement:
                return arithmetic(MirOp::kSub, first, integer(-1));  // adding would join texts
            case Op::kDecrement:
                return arithmetic(MirOp::kSub, first, integer(1));

            case Op::kAddI:
                return onWords(MirOp::kAdd);
            case Op::kSubtractI:
                return onWords(MirOp::kSub);
            case Op::kMultiplyI:
                return onWords(MirOp::kMul);
            case Op::kBitAnd:
                return onWords(MirOp::kAnd);
            case Op::kBitOr:
                return onWords(MirOp::kOr);
            case Op::kBitXor:
                return onWords(MirOp::kXor);
            case Op::kLShift:
                return onWords(MirOp::kShiftLeft);
            case Op::kRShift:
                return onWords(MirOp::kShiftRight);
            case Op::kURShift:
                return onWords(MirOp::kShiftZeros);
            case Op::kNegateI:
                return b_.pure(MirOp::kNeg, Kind::kWord, first.ref);
            case Op::kIncrementI:
                return onWord(MirOp::kAdd, first.ref, 1);
            case Op::kDecrementI:
                return onWord(MirOp::kAdd, first.ref, -1);
            case Op::kBitNot:
                return onWord(MirOp::kXor, first.ref, -1);
            case Op::kNot:
                return onWord(MirOp::kXor, first.ref, 1);
            case Op::kSxi1:
                return onWord(MirOp::kShiftRight, onWord(MirOp::kShiftLeft, first.ref, 31), 31);
            case Op::kSxi8:
                return b_.pure(MirOp::kExtend8, Kind::kWord, first.ref);
            case Op::kSxi16:
                return b_.pure(MirOp::kExtend16, Kind::kWord, first.ref);

            case Op::kEquals:
                return compareEqual(slot, false);
            case Op::kStrictEquals:
                return compareEqual(slot, true);
            case Op::kLessThan:
                return compareValues(MirOp::kLt, Routine::kLessThan, first, second());
            case Op::kLessEquals:
                return compareValues(MirOp::kLe, Routine::kLessEquals, first, second());
            case Op::kGreaterThan:
                return compareValues(MirOp::kLt, Routine::kLessThan, second(), first);
            case Op::kGreaterEquals:
                return compareValues(MirOp::kLe, Routine::kLessEquals, second(), first);

            default:
                return toText(first);
        }
    };
    write(slot, result());
}

Ref CodegenMIR::toText(Typed value) {
    if (value.isNumeric()) return *here_.newTexts.insert(call(Routine::kToString, {box(value)})).first;
    if (value.rep != Rep::kString) return withRoutine(MirOp::kTextIn, Routine::kToString, {box(value)});
    return withRoutine(MirOp::kIfUnequal, Routine::kNullText, {value.ref, b_.word(0), value.ref});
}

void CodegenMIR::accessMemory(Op op, uint32_t slot) {
    const bool loads = op <= Op::kLf64;
    const Ref result = append({.op = loads ? MirOp::kMemoryLoad : MirOp::kMemoryStore,
                               .kind = !loads            ? Kind::kNone
                                       : op >= Op::kLf32 ? Kind::kDouble
                                                         : Kind::kWord,
                               .effect = Effect::kThrow,
                               .variant = op,
                               .in = {read(loads ? slot : slot + 1), loads ? 0 : read(slot)},
                               .number = ::toWord(method_.pool->domain.get())});
    if (loads) write(slot, result);
}

Ref CodegenMIR::charCodeAt(Ref text, Typed place) {
    const bool isWhole = place.rep == Rep::kInt || integers_.isExactWhole(toNumber(place));
    if (!isWhole) return call(Routine::kCharCodeAt, {text, box(place)});
    const Ref index = place.rep == Rep::kInt ? place.ref : integers_.from(toNumber(place), Kind::kLong);
    return b_.pure(MirOp::kCodeToReal, Kind::kDouble, b_.pure(MirOp::kCharCode, Kind::kWord, text, index));
}

void CodegenMIR::emitIntrinsic(Intrinsic which, uint32_t slot) {
    const auto argument = [&](uint32_t i = 1) { return read(slot + i); };
    const auto rounded = [&](MirOp op, Routine routine, Ref real) {
        return __builtin_cpu_supports("sse4.1") ? b_.pure(op, Kind::kDouble, real) : call(routine, {real});
    };
    const auto result = [&]() -> Ref {
        switch (which) {
            case Intrinsic::kStringLength: {
                const Ref withFlags = b_.loadFixed(peek(slot), Layout::kStringLength);
                return b_.pure(MirOp::kAnd, Kind::kWord, withFlags, b_.word(Layout::kStringLengthMask));
            }
            case Intrinsic::kCharCodeAt:
                return charCodeAt(peek(slot), operand(slot + 1));
            case Intrinsic::kCharAt:
                return withRoutine(MirOp::kCharAt, Routine::kCharAt, {peek(slot), box(operand(slot + 1))},
                                   reinterpret_cast<intptr_t>(core_.charStrings));
            case Intrinsic::kVectorLength:
                return b_.load(Kind::kWord, read(slot), Layout::kVectorLength);
            case Intrinsic::kAbs:
                return b_.pure(MirOp::kAbs, Kind::kDouble, argument());
            case Intrinsic::kSqrt:
                return b_.pure(MirOp::kSqrt, Kind::kDouble, argument());
            case Intrinsic::kFloor:
                return rounded(MirOp::kFloor, Routine::kFloor, argument());
            case Intrinsic::kCeil:
                return rounded(MirOp::kCeil, Routine::kCeil, argument());
            case Intrinsic::kRound:
                return rounded(MirOp::kFloor, Routine::kFloor,
                               b_.pure(MirOp::kAdd, Kind::kDouble, b_.real(0.5), argument()));
            case Intrinsic::kSin:
                return call(Routine::kSin, {argument()});
            case Intrinsic::kCos:
                return call(Routine::kCos, {argument()});
            default:
                return toNumber(choose(which == Intrinsic::kMin ? MirOp::kMin : MirOp::kMax,
                                       operand(slot + 1), operand(slot + 2)));
        }
    };
    write(slot, result());
}

}  // namespace ork2::jit
