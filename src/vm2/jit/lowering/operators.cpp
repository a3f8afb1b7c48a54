// What instructions make of their operands: arithmetic, comparisons, conversions, domain memory, and the
// intrinsics.
#include "vm2/core/pool.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/frame.h"

namespace ork2::jit {

// Chooses MIR for an operator by the static types and representations of its operands: plain
// instructions where those settle the meaning, otherwise instructions with a routine behind them,
// or calls. Operands lie in consecutive slots, and a result replaces the first of them, so
// everything is read before it is written. Types come from the verifier's state_, while here_
// takes what a conversion proves about its result. The type tests may decline by returning false,
// which leaves the operation to their caller.
Ref FrameCode::compareEqual(uint32_t slot, bool strict) {
    const Traits *leftType = (*state_)[slot].traits, *rightType = (*state_)[slot + 1].traits;
    const auto isNull = [&](const Traits* type) { return type == core_.traits.null; };
    const auto hasIdentity = [&](const Traits* type) {
        return isNull(type) || (repOf(type) == Rep::kObject && !type->is(Traits::kNotComparedByIdentity));
    };
    const auto isNullOrString = [&](const Traits* type) {
        return isNull(type) || type == core_.traits.string;
    };
    // Words are enough for two objects with identity, two booleans, or a string and null. The last
    // condition keeps two strings out, as equal texts may be at different addresses; two nulls are
    // covered by the first line.
    const bool comparesWords =
        (hasIdentity(leftType) && hasIdentity(rightType)) ||
        (repOf(leftType) == Rep::kBoolean && repOf(rightType) == Rep::kBoolean) ||
        (isNullOrString(leftType) && isNullOrString(rightType) && leftType != rightType);
    if (comparesWords) {
        // C++ leaves the order of arguments open. A statement of its own makes sure that the left
        // operand is emitted first.
        const Ref left = peek(slot);
        return b_.compare(MirOp::kEq, MirOp::kCompareUint, left, peek(slot + 1));
    }
    const auto isUntypedOrString = [&](const Traits* type) {
        return repOf(type) == Rep::kAtom || type == core_.traits.string;
    };
    if (leftType == core_.traits.string && rightType == core_.traits.string)
        return withRoutine(MirOp::kTextEqual, Routine::kSameText, {peek(slot), peek(slot + 1)});
    const Typed left = peekOperand(slot);
    // One side is a string and the other may be anything, so both are boxed and the routine
    // decides when they are not simply two texts. Strictness matters only here and in the general
    // case below, where values of different types can meet.
    if ((leftType == core_.traits.string || rightType == core_.traits.string) &&
        isUntypedOrString(leftType) && isUntypedOrString(rightType)) {
        const Ref a = box(left);
        return withRoutine(MirOp::kTextEqual, strict ? Routine::kStrictEquals : Routine::kEquals,
                           {a, box(peekOperand(slot + 1))});
    }
    return compareValues(MirOp::kEq, strict ? Routine::kStrictEquals : Routine::kEquals, left,
                         peekOperand(slot + 1));
}

void FrameCode::emit(Op op, uint32_t slot) {
    if (op >= Op::kLi8 && op <= Op::kSf64) return accessMemory(op, slot);
    if (op == Op::kConcat) return write(slot, join(slot));
    // joinAny may decline, and then the addition goes on to the general case in the switch.
    if (const std::optional<Ref> joined = op == Op::kAdd ? joinAny(slot) : std::nullopt)
        return write(slot, *joined);
    // Only a sum may be the same text as one of the two.
    const auto take = [&](uint32_t from) { return op == Op::kAdd ? operand(from) : peekOperand(from); };
    const Typed first = take(slot);
    // Taken only on demand, because operators with one operand have nothing of their own in the
    // next slot. The first operand is always emitted before it.
    const auto second = [&] { return take(slot + 1); };
    const auto integer = [&](int32_t n) { return Typed{b_.word(static_cast<uint32_t>(n)), Rep::kInt}; };
    // The operands are used as words without conversion, so they must be integers or booleans by
    // now.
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
                // Multiplying by -1 lets an untyped integer keep its form. A value that is likely
                // a double, or has a static type, is converted to a number and negated directly.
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
                // Flipping all bits is the same as -n - 1: 5 becomes -6.
                return onWord(MirOp::kXor, first.ref, -1);
            case Op::kNot:
                // Flips the lowest bit alone, so the operand must be a boolean that is exactly 0
                // or 1.
                return onWord(MirOp::kXor, first.ref, 1);
            case Op::kSxi1:
                // Moves the lowest bit to the top and spreads it back over the word: 1 becomes -1,
                // 2 becomes 0.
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
                // a > b is asked as b < a. The left operand was already taken above, so swapping
                // them here does not change the order in which they are emitted.
                return compareValues(MirOp::kLt, Routine::kLessThan, second(), first);
            case Op::kGreaterEquals:
                // Asked as b <= a and not as the opposite of a < b, which would be true for NaN.
                return compareValues(MirOp::kLe, Routine::kLessEquals, second(), first);

            default:
                // Whatever has no case of its own is converted to text, so a new operator needs a
                // case above.
                return toText(first);
        }
    };
    write(slot, result());
}

void FrameCode::accessMemory(Op op, uint32_t slot) {
    // Depends on the order of the ops: loads come before stores, and among the loads those from
    // kLf32 on give doubles.
    const bool loads = op <= Op::kLf64;
    const Ref result = append({.op = loads ? MirOp::kMemoryLoad : MirOp::kMemoryStore,
                               .kind = !loads            ? Kind::kNone
                                       : op >= Op::kLf32 ? Kind::kDouble
                                                         : Kind::kWord,
                               .effect = Effect::kThrow,
                               .variant = op,
                               .in = {read(loads ? slot : slot + 1), loads ? 0 : read(slot)},
                               .number = toWord(method_.pool->domain.get())});
    if (loads) write(slot, result);
}

void FrameCode::emitIntrinsic(Intrinsic which, uint32_t slot) {
    // Slot itself holds the receiver and arguments start one behind it. Strings and vectors are
    // read from the receiver, while the mathematical functions ignore it.
    const auto argument = [&](uint32_t i = 1) { return read(slot + i); };
    const auto rounded = [&](MirOp op, Routine routine, Ref real) {
        // The processor is asked while compiling, which works because the code runs on the same
        // machine. Without SSE4.1 there is no rounding instruction, and a routine is called.
        return __builtin_cpu_supports("sse4.1") ? b_.pure(op, Kind::kDouble, real) : call(routine, {real});
    };
    const auto result = [&]() -> Ref {
        switch (which) {
            case Intrinsic::kStringLength: {
                // The length shares its word with flags, which have to be masked away.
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
                // Halves go up, not away from zero: 2.5 gives floor(3.0) = 3, and -2.5 gives
                // floor(-2.0) = -2.
                return rounded(MirOp::kFloor, Routine::kFloor,
                               b_.pure(MirOp::kAdd, Kind::kDouble, b_.real(0.5), argument()));
            case Intrinsic::kSin:
                return call(Routine::kSin, {argument()});
            case Intrinsic::kCos:
                return call(Routine::kCos, {argument()});
            default:
                // Only kMin and kMax should get here, as anything that is not kMin is treated as
                // kMax. The operands may have any representation, so the chosen one is converted
                // to a number at the end.
                return toNumber(choose(which == Intrinsic::kMin ? MirOp::kMin : MirOp::kMax,
                                       operand(slot + 1), operand(slot + 2)));
        }
    };
    write(slot, result());
}

// --- Types

void FrameCode::emitCoerce(uint32_t slot, Traits* type) {
    // Rest arguments that still lie in place can stay there while the target is untyped. Any other
    // type needs the actual array, which must exist before the operand is read below.
    if (isRestInPlace(slot) && repOf(type) != Rep::kAtom) makeRest(slot, (*state_)[slot].rep());
    const bool toInteger = repOf(type) == Rep::kInt || repOf(type) == Rep::kUint;
    // Both integer types share one conversion, which is also told whether the operand is a
    // product.
    write(slot,
          toInteger ? toInt(peekOperand(slot), (*state_)[slot].isProduct) : coerce(peekOperand(slot), type));
}

void FrameCode::emitNullCheck(uint32_t slot) {
    // Integers, booleans and numbers cannot be null, so no code is made for them. Bare code leaves
    // on a null pointer instead of calling the routine, but an untyped value is checked by its
    // routine there too.
    const Typed value = peekOperand(slot);
    if (isBare() && isPointerRep(value.rep))
        return leaveIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, value.ref, b_.word(0)));
    if (isPointerRep(value.rep)) withRoutine(MirOp::kNullCheck, Routine::kNullPointer, {value.ref});
    if (value.rep == Rep::kAtom) withRoutine(MirOp::kNullCheck, Routine::kNullValue, {value.ref});
}

// Null means that the type cannot be told while compiling. The early forms have it in their site;
// the late ones take the class from the second operand, by its static type or, if its value is a
// constant, from the object itself.
const Traits* FrameCode::testedType(LateOp op, Site* site, uint32_t first) {
    if (op == LateOp::kIsType || op == LateOp::kAsType) return site->as<TypeSite>()->type;
    if (op != LateOp::kIsTypeLate && op != LateOp::kAsTypeLate) return nullptr;
    // The library's classes are there as soon as their names are found.
    const Traits* classType = (*state_)[first + 1].traits;
    if (classType && classType->itraits && classType->pool->isBuiltin) return classType->itraits;
    const std::optional<int64_t> classObject = b_.constantOf(box(operand(first + 1)));
    const Value known = classObject ? Value::fromBits(static_cast<uint64_t>(*classObject)) : Value::null();
    return known.isObject() ? known.object()->traits()->itraits.get() : nullptr;
}

// For types of objects, and questions for what is none.
bool FrameCode::testType(LateOp op, Site* site, uint32_t first) {
    const Traits* type = testedType(op, site, first);
    if (!type || type == core_.traits.null) return false;
    const Typed value = operand(first);
    const bool isQuestion = op == LateOp::kIsType || op == LateOp::kIsTypeLate;
    // A type without objects can be tested here only as a question about a value that is no
    // pointer. A conversion would have to produce the value in its new form, so it is declined.
    if (type->rep != Rep::kObject) {
        const std::optional<Ref> answer =
            isQuestion && !isPointerRep(value.rep) ? isOfRep(box(value), type->rep) : std::nullopt;
        if (answer) write(first, box({*answer, Rep::kBoolean}));
        return answer.has_value();
    }
    const bool isPointer = value.rep == Rep::kObject;
    // Gives the object, or 0 if it is not of the type. A question therefore compares with 0, while
    // a conversion uses the word as it is, with 0 as its null.
    const Ref object = b_.append({.op = MirOp::kInstanceOf,
                                  .kind = Kind::kWord,
                                  .in = {isPointer ? value.ref : box(value)},
                                  .number = toWord(type)});
    // Later code may rely on this type, which holds for the result of the conversion and not for
    // the operand it came from.
    if (!isQuestion) here_.types[object] = type;
    write(first, isQuestion
                     ? box({b_.compare(MirOp::kNe, MirOp::kCompareUint, object, b_.word(0)), Rep::kBoolean})
                     : box({object, Rep::kObject}));
    return true;
}

}  // namespace ork2::jit
