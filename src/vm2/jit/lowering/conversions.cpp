// Between the forms of values: words, doubles, pointers, Values and atoms.
#include "vm2/core/pool.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/values.h"

namespace ork2::jit {

// The value is of the type, but a number may come in either of its forms.
Ref ValueCode::constantOf(Value value, Rep rep) {
    switch (rep) {
        case Rep::kAtom:
            // Rep::kAtom stands here for a boxed Value, so the constant is the full bits of it and
            // not the single word of an atom.
            return b_.constant(Kind::kValue, value.bits());
        case Rep::kNumber:
            return b_.real(value.asNumber());
        case Rep::kInt:
        case Rep::kUint:
            // Going through asNumber lets either form of a number give the same word. For a uint,
            // 4294967295 wraps to -1 in doubleToInt32 and the cast makes it 0xFFFFFFFF again.
            return b_.word(static_cast<uint32_t>(doubleToInt32(value.asNumber())));
        default:
            return b_.word(late::slotWord(core_, rep, value));
    }
}

// What a Value or a double was made of, if that says more or is nearer to hand.
ValueCode::Typed ValueCode::unwrap(Typed value) {
    const MirInstruction record = b_[value.ref];
    // The Value itself is handed back, so boxing the double again costs nothing. This holds for a
    // known number alone: converting a text changes it, and the Value would then not equal the
    // double.
    if (record.op == MirOp::kValueToReal && isKnownNumber(record.in[0])) return {record.in[0], Rep::kAtom};
    if (record.op == MirOp::kBox) {
        // A Long leaves as a double, since a caller that sees Rep::kInt takes the ref for a word.
        // box() finds the Long again through isLongAsReal.
        if (b_[record.in[0]].kind == Kind::kLong)
            return {b_.pure(MirOp::kIntToReal, Kind::kDouble, record.in[0]), Rep::kNumber};
        return {record.in[0], record.rep()};
    }
    if (record.op == MirOp::kImm && record.kind == Kind::kValue) {
        const Value constant = record.value();
        if (constant.isNumber()) return {b_.real(constant.asNumber()), Rep::kNumber};
    }
    return value;
}

// --- What is known of a value

bool ValueCode::isKnownNumber(Ref value) const {
    // False means that nothing is known, not that the value is no number. An addition counts only
    // when it is marked as giving a number, because on other operands it may join texts.
    const MirInstruction& record = b_[value];
    return here_.numbers.contains(value) || record.op == MirOp::kAnySub || record.op == MirOp::kAnyMul ||
           record.op == MirOp::kAnyChoose || record.routine == Routine::kModulo ||
           (record.op == MirOp::kAnyAdd && record.givesNumber());
}

// Is the Value no number?
Ref ValueCode::isPlain(Ref value) {
    // One unsigned comparison tests both ends of the range of 2^32 values from kAtomBase on.
    // kAtomBase + 7 gives the distance 7 and passes; kAtomBase - 1 wraps to 2^64 - 1 and fails.
    const Ref distance = b_.pure(MirOp::kSub, Kind::kLong, value, b_.constant(Kind::kLong, Value::kAtomBase));
    return b_.compare(MirOp::kLt, MirOp::kCompareUint, distance, b_.constant(Kind::kLong, uint64_t{1} << 32));
}

// Is it a text of one letter that the code names?
bool ValueCode::isLetter(Typed value) const {
    const MirInstruction& record = b_[value.ref];
    if (record.op != MirOp::kImm || (value.rep != Rep::kString && value.rep != Rep::kAtom)) return false;
    const Value text =
        value.rep == Rep::kString ? Value::of(fromWord<String>(record.word())) : record.value();
    return text.isString() && text.string()->length() == 1;
}

// A ref without a note in here_.types gives false, so callers must read false as "not proven" and
// keep their cast or check.
bool ValueCode::isKnownInstance(Ref pointer, const Traits* type) const {
    const auto known = here_.types.find(pointer);
    return known != here_.types.end() && known->second->isSubtypeOf(type);
}

bool ValueCode::isNewArray(Ref ref) const {
    return b_[ref].op == MirOp::kNewArray || b_[ref].routine == Routine::kNewLongArray;
}

// A bare body could not convert anything else: it leaves then.
void ValueCode::expectNumber(Typed value) {
    // An immediate needs no test, as its value is already there to look at. Where the body may not
    // leave, the value stays unproven and unbox() has to assume that a script may run.
    if (!isBare() || !canLeave() || value.rep != Rep::kAtom || isKnownNumber(value.ref) ||
        b_[value.ref].op == MirOp::kImm) {
        return;
    }
    leaveIf(isPlain(value.ref));
    // Noted after the exit, because the value is a number just on the path that goes on. Later
    // uses then skip the test, and unbox() can treat the conversion as pure.
    here_.numbers.insert(value.ref);
}

// Beside a letter there mostly is a text. A bare body leaves for anything else.
ValueCode::Typed ValueCode::expectText(Typed value) {
    if (!isBare() || !canLeave() || value.rep != Rep::kAtom || b_[value.ref].op == MirOp::kImm) return value;
    // The word is 0 when no text was found, which is when the body leaves. Past that point the
    // result is used as a text pointer, with no Value around it.
    const Ref text = withRoutine(MirOp::kTextIn, Routine::kNoText, {value.ref});
    leaveIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, text, b_.word(0)));
    return {text, Rep::kString};
}

// --- Into Values and atoms

Ref ValueCode::box(Typed value) {
    // Unwrapping first means that a Value that was merely opened is returned as it was, instead of
    // being boxed a second time.
    value = unwrap(value);
    if (value.rep == Rep::kAtom) return value.ref;
    if (integers_.isLongAsReal(value.ref)) {
        value = {b_[value.ref].in[0], Rep::kInt};
    } else if (value.rep == Rep::kNumber) {
        // A remainder of two exact whole numbers is computed anew from its operands by
        // anyArithmetic, whose result is already a Value, so the double is not boxed.
        const MirInstruction record = b_[value.ref];
        if (record.op == MirOp::kRem && integers_.isExactWhole(record.in[0]) &&
            integers_.isExactWhole(record.in[1]))
            return anyArithmetic(MirOp::kRem, {record.in[0], value.rep}, {record.in[1], value.rep}, true);
        const std::optional<Integers::Whole> whole = integers_.wholeOf(value.ref);
        // The integer form holds just what is exact, below kIntegerLimit and not possibly -0. An
        // integer has no negative zero, so turning -0 into 0 would change 1 / x from -Infinity to
        // Infinity.
        if (whole && whole->bound < Value::kIntegerLimit && whole->isExact && !whole->mayBeNegativeZero) {
            value = {integers_.from(value.ref, Kind::kLong), Rep::kInt};
        }
    }
    // Constants are boxed now rather than at run time. The kind is asked before the rep, since a
    // Long arrives from the steps above under Rep::kInt and would otherwise be cut to 32 bits.
    if (const std::optional<int64_t> bits = b_.constantOf(value.ref)) {
        const Kind kind = b_[value.ref].kind;
        return constantOf(kind == Kind::kDouble ? Value::loaded(std::bit_cast<double>(*bits))
                          : kind == Kind::kLong ? Value::integer(*bits)
                                                : late::valueIn(value.rep, static_cast<uint32_t>(*bits)),
                          Rep::kAtom);
    }
    return b_.append({.op = MirOp::kBox,
                      .kind = Kind::kValue,
                      .variant = value.rep,
                      .likelyDouble = value.rep == Rep::kNumber,
                      .in = {value.ref}});
}

Ref ValueCode::toAtom(Typed value) {
    value = unwrap(value);
    // Tagging a pointer takes a single OR, which works because the tag's bits are clear in the
    // pointer; toPointer() undoes it with the mask.
    if (isPointerRep(value.rep))
        return b_.pure(MirOp::kOr, Kind::kWord, value.ref, b_.word(late::tagOf(value.rep)));
    if (b_[value.ref].op == MirOp::kAtomToValue && !b_[value.ref].isOfSlot()) return b_[value.ref].in[0];
    const Ref boxed = box(value);
    // A constant becomes an atom here if it is no number, or an integer that Atom::fitsInt
    // accepts. Others, such as 0.5, are left to Routine::kToAtom at run time.
    if (const std::optional<int64_t> bits = b_.constantOf(boxed)) {
        const Value constant = Value::fromBits(static_cast<uint64_t>(*bits));
        if (constant.isPlain() || (constant.isInteger() && Atom::fitsInt(constant.asInteger())))
            return b_.word(constant.toAtom(core_).word());
    }
    return withRoutine(MirOp::kValueToAtom, Routine::kToAtom, {boxed});
}

// Between a frame and a slot.
Ref ValueCode::valueIn(Ref word, Rep rep) {
    if (rep != Rep::kAtom) return word;
    // A Value that was just turned into an atom is taken back from before that conversion, so a
    // round trip leaves nothing to do.
    const MirInstruction& record = b_[word];
    return record.op == MirOp::kValueToAtom ? record.in[0] : b_.pure(MirOp::kAtomToValue, Kind::kValue, word);
}

// --- Out of them

Ref ValueCode::toNumber(Typed value) {
    // Int and uint need different instructions for the same bits: the word 0xFFFFFFFF is -1 as an
    // int and 4294967295 as a uint.
    switch (value.rep) {
        case Rep::kNumber:
            return value.ref;
        case Rep::kInt:
        case Rep::kBoolean:
            return b_.pure(MirOp::kIntToReal, Kind::kDouble, value.ref);
        case Rep::kUint:
            return b_.pure(MirOp::kUintToReal, Kind::kDouble, value.ref);
        default:
            return unbox(MirOp::kValueToReal, Routine::kToNumber, value);
    }
}

Ref ValueCode::toInt(Typed value, bool isProduct) {
    if (value.rep == Rep::kNumber) return integers_.toInt(value.ref, isProduct);
    // Int, uint and boolean words pass unchanged, because int and uint differ only in how the 32
    // bits are read. isProduct matters for doubles alone.
    return value.isNumeric() || value.rep == Rep::kBoolean
               ? value.ref
               : unbox(MirOp::kValueToInt, Routine::kToInt, value);
}

// Only an object runs a script for it.
Ref ValueCode::unbox(MirOp op, Routine routine, Typed value) {
    // This must come before the effect is chosen: in a bare body it may record the value as a
    // number, and isKnownNumber then lets the conversion be pure.
    expectNumber(value);
    const Ref boxed = box(value);
    const Effect effect = isKnownNumber(boxed) || value.rep == Rep::kString ? Effect::kPure : Effect::kCall;
    return append(
        {.op = op, .kind = routineInfo(routine).result, .effect = effect, .routine = routine, .in = {boxed}});
}

Ref ValueCode::toBoolean(Typed value) {
    switch (value.rep) {
        case Rep::kBoolean:
            return value.ref;
        case Rep::kNumber:
            return integers_.compare(MirOp::kNe, value.ref, b_.real(0));
        case Rep::kAtom:
            return withRoutine(MirOp::kValueToBool, Routine::kToBoolean, {value.ref});
        // A text cannot be tested by its pointer as the default case does, since an empty text is
        // false although its pointer is not null.
        case Rep::kString:
            return call(Routine::kToBoolean, {box(value)});
        default:
            return b_.compare(MirOp::kNe, MirOp::kCompareInt, value.ref, b_.word(0));
    }
}

// Of a Value or an atom that is known to be of a pointer type.
Ref ValueCode::toPointer(Ref value) {
    // Nothing is checked here: for a Value or atom of another type the masked word would still be
    // used as a pointer.
    if (b_[value].kind == Kind::kValue) value = b_.pure(MirOp::kLowWord, Kind::kWord, value);
    return b_.pure(MirOp::kAnd, Kind::kWord, value, b_.word(~Atom::kTagMask));
}

Ref ValueCode::objectIn(Ref value, uint32_t none) {
    const MirInstruction record = b_[value];
    return b_.append({.op = MirOp::kObjectIn,
                      .kind = Kind::kWord,
                      .in = {record.op == MirOp::kAtomToValue ? record.in[0] : value},
                      .number = none});
}

Ref ValueCode::objectOf(Ref value, const Traits* type) {
    const MirInstruction record = b_[value];
    // An atom is used directly where the Value was made from one. The variant tells the
    // instruction which of the two forms its input has.
    const bool isAtom = record.op == MirOp::kAtomToValue;
    return b_.append({.op = MirOp::kObjectOf,
                      .kind = Kind::kWord,
                      .variant = isAtom,
                      .in = {isAtom ? record.in[0] : value},
                      .number = toWord(type)});
}

Ref ValueCode::vtableOf(Ref object) {
    return b_.loadFixed(object, Layout::kObjectVTable);
}

Ref ValueCode::coerce(Typed value, Traits* type) {
    // A lambda, so that the call is emitted just on the paths that ask for it. The type may be
    // null; that case has to reach the code after the switch, by way of Rep::kAtom.
    const auto slowly = [&] { return call(Routine::kCoerce, {box(value)}, toWord(type)); };
    switch (repOf(type)) {
        case Rep::kInt:
        case Rep::kUint:
            return toInt(value);
        case Rep::kNumber:
            return toNumber(value);
        case Rep::kBoolean:
            return toBoolean(value);
        case Rep::kObject:
            if (isPointerRep(value.rep) && isKnownInstance(value.ref, type)) return value.ref;
            // An Array made in this code needs no cast to Array, and looking through the box finds
            // its pointer. Another target type still takes the cast, even for a new Array.
            if (const Ref array = b_[value.ref].op == MirOp::kBox ? b_[value.ref].in[0] : value.ref;
                type == core_.traits.array && isNewArray(array)) {
                return array;
            }
            if (b_[value.ref].op == MirOp::kAtomToValue && !b_[value.ref].isOfSlot())
                return withRoutine(MirOp::kCast, Routine::kCastAtom, {b_[value.ref].in[0]}, toWord(type));
            return withRoutine(MirOp::kCast, Routine::kCast, {box(value)}, toWord(type));
        case Rep::kString:
            if (value.rep == Rep::kString) return value.ref;
            return withRoutine(MirOp::kTextIn, Routine::kCoerceToText, {box(value)});
        case Rep::kNamespace:
            return value.rep == type->rep ? value.ref : toPointer(slowly());
        case Rep::kAtom:
            break;
    }
    if (type == core_.traits.voidType) return slowly();
    // An unboxed value cannot be undefined, so boxing is enough. A Value bound for a typed place
    // is compared with undefined below, and becomes null if it is equal.
    if (!type || value.rep != Rep::kAtom) return box(value);
    return withRoutine(MirOp::kIfUnequal, Routine::kNull,
                       {value.ref, constantOf(Value::undefined(), Rep::kAtom), value.ref});
}

// --- Locals that are no Values

Ref ValueCode::boxed(Form form, Ref number) {
    // A counter is a Long and goes through box(). A double is boxed directly, because box() might
    // see through it to an earlier Value or choose the integer form.
    if (form == Form::kCounter) return box({number, Rep::kInt});
    return b_.append({.op = MirOp::kBox,
                      .kind = Kind::kValue,
                      .variant = Rep::kNumber,
                      .likelyDouble = true,
                      .in = {number}});
}

// None when it is no number: then no other block reads it.
std::optional<Ref> ValueCode::numberFor(Form form, Ref value) {
    const Typed typed = unwrap({value, Rep::kAtom});
    // unwrap() has already turned number constants into doubles, so an immediate that is still a
    // Value is no number. Booleans, texts and other pointers are excluded by their rep.
    const bool isOther = typed.rep == Rep::kAtom ? b_[typed.ref].op == MirOp::kImm : !typed.isNumeric();
    if (isOther) return std::nullopt;
    if (typed.isNumeric()) {
        const Ref real = toNumber(typed);
        if (form == Form::kDouble) return real;
        // A counter takes the Long directly when the number is proven whole. A double without that
        // proof falls through and is converted by Routine::kRealToLong.
        if (integers_.isExactWhole(real)) return integers_.from(real, Kind::kLong);
    }
    const Ref real = b_.append({.op = MirOp::kValueToReal,
                                .kind = Kind::kDouble,
                                .routine = Routine::kNumberIn,
                                .in = {box(typed)}});
    return form == Form::kDouble ? real : call(Routine::kRealToLong, {real});
}

}  // namespace ork2::jit
