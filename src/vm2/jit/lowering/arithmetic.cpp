// Sums, products, comparisons, and the texts of values.
#include "vm2/jit/lowering/values.h"

namespace ork2::jit {

// A typed number counts as a double unless it is known to be whole. For other operands the
// record's own mark decides, which anyArithmetic passes on from operand to result.
bool ValueCode::isLikelyDouble(Typed value) const {
    return value.rep == Rep::kNumber ? !integers_.isExactWhole(value.ref) : b_[value.ref].likelyDouble;
}

// Works on Values and gives a Value. With givesNumber the result is used as a number, so both
// operands are expected to be numbers; a plain addition may also join texts, and expects nothing.
Ref ValueCode::anyArithmetic(MirOp op, Typed left, Typed right, bool givesNumber) {
    const bool likelyDouble = isLikelyDouble(left) || isLikelyDouble(right);
    if (op != MirOp::kAdd || givesNumber) {
        expectNumber(left);
        expectNumber(right);
    }
    // Converting an operand that is not known to be a number can run script, so the record then
    // counts as a call.
    const Effect effect = isNumber(left) && isNumber(right) ? Effect::kPure : Effect::kCall;
    const Ref a = box(left), b = box(right);
    // Whatever is not a sum, difference or product becomes a remainder here, so a division must
    // not come this way; arithmetic() keeps it out.
    const auto [onValues, routine] = op == MirOp::kAdd   ? std::pair(MirOp::kAnyAdd, Routine::kAdd)
                                     : op == MirOp::kSub ? std::pair(MirOp::kAnySub, Routine::kSubtract)
                                     : op == MirOp::kMul ? std::pair(MirOp::kAnyMul, Routine::kMultiply)
                                                         : std::pair(MirOp::kAnyRem, Routine::kModulo);
    return append({.op = onValues,
                   .kind = Kind::kValue,
                   .effect = effect,
                   .variant = givesNumber,
                   .routine = routine,
                   .likelyDouble = likelyDouble,
                   .in = {a, b}});
}

// Would doubles round where integers, which a counter takes part in, hardly ever grow too large?
bool ValueCode::staysWhole(MirOp op, Typed left, Typed right) const {
    // At least one operand must be a long that was turned into a double.
    if (!integers_.isLongAsReal(left.ref) && !integers_.isLongAsReal(right.ref)) return false;
    const auto wholeIn = [&](Typed value) {
        // Operands that are not typed as Number are taken to be whole with a bound of 2^32.
        return value.rep == Rep::kNumber ? integers_.wholeOf(value.ref)
                                         : std::optional(Integers::Whole{0x1p32});
    };
    const std::optional<Integers::Whole> a = wholeIn(left), b = wholeIn(right);
    if (!a || !b || !a->isExact || !b->isExact) return false;
    // Doubles are exact below 2^53. Bounds of 2^32 and 2^20 give 2^52, so doubles will do; 2^32
    // twice gives 2^64, and the product stays with Values. A remainder does so unless its divisor
    // is constant, a sum or difference never.
    return op == MirOp::kMul ? a->bound * b->bound >= 0x1p53 : op == MirOp::kRem && !b_.constantOf(right.ref);
}

// The result is a double. Untyped operands are mostly whole numbers, and stay such as long as the others are.
Ref ValueCode::arithmetic(MirOp op, Typed left, Typed right) {
    const bool isUntyped = left.rep == Rep::kAtom || right.rep == Rep::kAtom;
    if ((isUntyped && op != MirOp::kDiv && !isLikelyDouble(left) && !isLikelyDouble(right)) ||
        staysWhole(op, left, right)) {
        // The detour over Values ends in toNumber, so the caller gets a double either way.
        return toNumber({anyArithmetic(op, left, right, true), Rep::kAtom});
    }
    const Ref a = toNumber(left), b = toNumber(right);
    return op == MirOp::kRem ? withRoutine(op, Routine::kRealModulo, {a, b})
                             : b_.pure(op, Kind::kDouble, a, b);
}

// What bytes give for a number is one, or undefined behind their end.
bool ValueCode::addsAsNumber(Typed value) const {
    // A read behind the end gives undefined, which becomes NaN as a number, just what adding
    // undefined to a number gives. So it can be added as a double, provided that the holder is not
    // a guess and the key is not a Value.
    const MirInstruction& record = b_[value.ref];
    const bool isByte = record.op == MirOp::kGetElement && !record.guessesHolder() &&
                        record.storage() == Storage::kBytes && b_[record.in[1]].kind != Kind::kValue;
    return isByte || isNumber(value);
}

// The result is a Value.
Ref ValueCode::add(Typed left, Typed right) {
    if (isNumber(left)) expectNumber(right);  // what is added to a number mostly is one
    if (isNumber(right)) expectNumber(left);
    if (addsAsNumber(left) && addsAsNumber(right))
        return box({arithmetic(MirOp::kAdd, left, right), Rep::kNumber});
    // An int and an untyped local come here: the local may turn out to be a text, so the result
    // must stay a Value. If one side is known to be a pointer, the routine is called at once.
    if (!isPointerRep(left.rep) && !isPointerRep(right.rep))
        return anyArithmetic(MirOp::kAdd, left, right, false);
    const Ref a = box(left);
    return call(Routine::kAdd, {a, box(right)});
}

// Of two numbers. Whole ones stay such.
ValueCode::Typed ValueCode::choose(MirOp op, Typed a, Typed b) {
    const bool isUntyped = a.rep == Rep::kAtom || b.rep == Rep::kAtom;
    if (isUntyped && !isLikelyDouble(a) && !isLikelyDouble(b)) {
        const Ref first = box(a);
        return {
            b_.append({.op = MirOp::kAnyChoose, .kind = Kind::kValue, .variant = op, .in = {first, box(b)}}),
            Rep::kAtom};
    }
    const Ref first = toNumber(a), second = toNumber(b);
    const auto isInteger = [&](Ref real) {
        const std::optional<Integers::Whole> whole = integers_.wholeOf(real);
        // An integer cannot hold negative zero, so an operand that may be one has to be compared
        // as a double.
        return whole && whole->isExact && !whole->mayBeNegativeZero && whole->bound < Value::kIntegerLimit;
    };
    if (!isInteger(first) || !isInteger(second))
        return {b_.pure(op, Kind::kDouble, first, second), Rep::kNumber};
    // Both are whole and in range: the choice is made between longs and its result turned back, so
    // callers see a double here as well.
    const Ref integer = integers_.from(first, Kind::kLong);
    const Ref chosen = b_.pure(op, Kind::kLong, integer, integers_.from(second, Kind::kLong));
    return {b_.pure(MirOp::kIntToReal, Kind::kDouble, chosen), Rep::kNumber};
}

// --- Comparisons

Ref ValueCode::compareValues(MirOp outcome, Routine routine, Typed left, Typed right) {
    if (left.isNumeric() && right.isNumeric()) {
        const Ref a = toNumber(left);
        return integers_.compare(outcome, a, toNumber(right));
    }
    // Order against a letter suggests that the other side is a text too; any other order suggests
    // numbers. For equality, a number on one side suggests one on the other.
    const bool isOrder = outcome != MirOp::kEq, isWithLetter = isOrder && (isLetter(left) || isLetter(right));
    if (isWithLetter) {
        left = expectText(left);
        right = expectText(right);
    } else {
        if (isOrder || isNumber(right)) expectNumber(left);
        if (isOrder || isNumber(left)) expectNumber(right);
    }
    // Numbers and strings are compared without running script, which makes the record pure.
    const auto isSimple = [&](Typed value) { return isNumber(value) || value.rep == Rep::kString; };
    const bool isPure = isSimple(left) && isSimple(right);
    const Ref a = box(left), b = box(right);
    const MirInstruction& last = b_[b];
    // Only the right operand is looked at. Against a constant null or undefined even a pointer is
    // compared in line.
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

// Is the Value a number, a Boolean or a text? Its bits tell.
std::optional<Ref> ValueCode::isOfRep(Ref value, Rep rep) {
    // The subtraction wraps, so Values below the start end up at a huge distance and fail the mask
    // in isWithin.
    const auto beyond = [&](Value start) {
        return b_.pure(MirOp::kSub, Kind::kLong, value, b_.constant(Kind::kLong, start.bits()));
    };
    const Ref none = b_.constant(Kind::kLong, 0);
    // True if the distance has no bits outside the given ones.
    const auto isWithin = [&](Ref distance, uint64_t bits) {
        const Ref others = b_.pure(MirOp::kAnd, Kind::kLong, distance, b_.constant(Kind::kLong, ~bits));
        return b_.compare(MirOp::kEq, MirOp::kCompareInt, others, none);
    };
    if (rep == Rep::kNumber) return b_.pure(MirOp::kXor, Kind::kWord, isPlain(value), b_.word(1));
    // Two distances pass: 0, which is false, and 1 << kTagBits, which is true.
    if (rep == Rep::kBoolean) return isWithin(beyond(Value::boolean(false)), 1 << Atom::kTagBits);
    if (rep != Rep::kString) return std::nullopt;
    const Ref address = beyond(Value::plain(Atom::nullString()));
    // A string lies less than 2^32 from the null string and has the same tag, so the tag bits of
    // the distance must be 0. Distance 0 is the null string itself, which is no text and is ruled
    // out below.
    const Ref isString = isWithin(address, UINT32_MAX - Atom::kTagMask);
    return b_.pure(MirOp::kAnd, Kind::kWord, isString,
                   b_.compare(MirOp::kNe, MirOp::kCompareInt, address, none));
}

// --- Texts

Ref ValueCode::toText(Typed value) {
    // The text is also entered in here_.newTexts, as the result of a conversion made here.
    if (value.isNumeric()) return *here_.newTexts.insert(call(Routine::kToString, {box(value)})).first;
    if (value.rep != Rep::kString) return withRoutine(MirOp::kTextIn, Routine::kToString, {box(value)});
    // A typed string may be null: it is compared with 0, and the routine supplies the text for
    // that case.
    return withRoutine(MirOp::kIfUnequal, Routine::kNullText, {value.ref, b_.word(0), value.ref});
}

Ref ValueCode::charCodeAt(Ref text, Typed place) {
    // A place that may have a fraction, or is not known to be a number, goes to the routine as a
    // Value.
    const bool isWhole = place.rep == Rep::kInt || integers_.isExactWhole(toNumber(place));
    if (!isWhole) return call(Routine::kCharCodeAt, {text, box(place)});
    const Ref index = place.rep == Rep::kInt ? place.ref : integers_.from(toNumber(place), Kind::kLong);
    return b_.pure(MirOp::kCodeToReal, Kind::kDouble, b_.pure(MirOp::kCharCode, Kind::kWord, text, index));
}

}  // namespace ork2::jit
