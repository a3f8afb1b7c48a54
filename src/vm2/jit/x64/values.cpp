// The code that makes, tests and takes apart Values; core/value.h says how they lie in 64 bits.
#include <bit>
#include <utility>

#include "vm2/exec/late/operators.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"
#include "vm2/kob/opcodes.h"

namespace ork2::jit {

using namespace x64;

namespace {

// Up to this limit every whole number has a double of its own, so realRemainder can go from double
// to integer and back without losing anything.
constexpr uint64_t kExactLimit = uint64_t{1} << 53;

}  // namespace

// The 64 bits come from a constant operand because a cmp takes at most a 32-bit immediate,
// sign-extended. Callers read the flags as unsigned: doubles lie below kAtomBase, atoms from there
// up to kLeastInteger, integers from kLeastInteger on, so one compare tells a kind from those
// above or below it.
void Generator::compareWith(Reg value, uint64_t bits) {
    as_.alu(Alu::kCmp, Width::k64, value, as_.constant(bits));
}

// Of a Value, by what has made it.
bool Generator::isInteger(Ref value) const {
    // A false answer means only that nothing is known while compiling; the value may still turn
    // out to be an integer when the code runs.
    const MirInstruction& record = mir_[value];
    if (record.op == MirOp::kImm) return record.value().isInteger();
    return record.op == MirOp::kBox && (record.rep() == Rep::kInt || record.rep() == Rep::kUint);
}

// Of the record's first two inputs, which are in these registers.
void Generator::jumpUnlessIntegers(const MirInstruction& record, Reg a, Reg b, Label target) {
    const bool isFirst = isInteger(record.in[0]), isSecond = isInteger(record.in[1]);
    if (isFirst && isSecond) return;
    Reg inQuestion = isFirst ? b : a;
    // The AND of two numbers is never above either of them. If it reaches kLeastInteger, both do,
    // so one compare and one jump serve for two Values. Overwrites rax, and leaves a and b as they
    // are.
    if (!isFirst && !isSecond) {
        as_.mov(Width::k64, inQuestion = kRax, a);
        as_.alu(Alu::kAnd, Width::k64, kRax, b);
    }
    compareWith(inQuestion, Value::kLeastInteger);
    as_.jump(Cond::kBelow, target);
}

// --- Into Values

void Generator::cleanDouble(Reg bits) {
    // Adding the bits to themselves drops the sign, and what is then above twice infinity is a
    // NaN. Both infinities double to exactly 2 * kInfinity and stay; 0xFFF8'0000'0000'0001 doubles
    // to 0xFFF0'0000'0000'0002 and becomes Value::kNaN. Without this, a NaN with other bits could
    // read as an atom or an integer. Overwrites rax.
    constexpr uint64_t kInfinity = 0x7FF0'0000'0000'0000;
    as_.lea(Width::k64, kRax, at(bits, bits, 0));  // without the sign
    compareWith(kRax, 2 * kInfinity);
    as_.cmov(Cond::kAbove, Width::k64, bits, as_.constant(Value::kNaN));
}

// An int has been extended to 64 bits.
void Generator::boxInPlace(Reg reg, Rep rep) {
    // Each form but the double is a base plus the payload: an int n becomes kZero + n, and -1
    // becomes kZero - 1 because the addition wraps. True is false plus 1 shifted past the tag. For
    // a pointer the upper half of the register must be 0, or it would spill into the bits of
    // kAtomBase.
    uint64_t base = Value::kZero;
    if (rep == Rep::kNumber) return cleanDouble(reg);
    if (rep == Rep::kBoolean) {
        as_.shift(Shift::kLeft, Width::k32, reg, Atom::kTagBits);
        base = Value::boolean(false).bits();
    } else if (isPointerRep(rep)) {
        base = Value::kAtomBase | late::tagOf(rep);
    }
    as_.alu(Alu::kAdd, Width::k64, reg, as_.constant(base));
}

// Arithmetic on what comes from Values gives no other NaNs than those of Values.
bool Generator::isClean(Ref real, int depth) const {
    // False means "not proven" and costs no more than the few instructions of cleanDouble; a wrong
    // true would let a foreign NaN into a Value. `depth` bounds the walk through the operands: at
    // 0, arithmetic counts as unproven whatever it works on.
    const MirInstruction& record = mir_[real];
    switch (record.op) {
        case MirOp::kValueToReal:
            return record.routine == Routine::kToNumber;
        case MirOp::kIntToReal:
        case MirOp::kUintToReal:
            return true;
        case MirOp::kImm:
            // A NaN is not equal to itself, so a constant NaN gets cleaned like an unknown double.
            return record.real() == record.real();
        case MirOp::kAdd:
        case MirOp::kSub:
        case MirOp::kMul:
        case MirOp::kDiv:
            return depth && isClean(record.in[0], depth - 1) && isClean(record.in[1], depth - 1);
        case MirOp::kNeg:
            return depth && isClean(record.in[0], depth - 1);
        default:
            return false;
    }
}

void Generator::box(const MirInstruction& record) {
    const Rep rep = record.rep();
    if (rep == Rep::kNumber) {
        const Xmm from = real(record.in[0]);
        const Reg result = generalResult();
        as_.movBits(result, from);
        if (!isClean(record.in[0])) cleanDouble(result);
        return;
    }
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    // boxInPlace adds in 64 bits. Without the sign extension the word 0xFFFFFFFF, which is -1,
    // would become kZero + 4294967295 instead of kZero - 1.
    if (rep == Rep::kInt && mir_[record.in[0]].kind == Kind::kWord)
        as_.extend(kMovsx32, Width::k64, result, result);
    boxInPlace(result, rep);
}

// The tag that code expects soon of what an atom holds.
std::optional<int32_t> Generator::expectedTag(Ref value) const {
    // Looks at no more than the next 16 instructions, and not past the last use of the value; the
    // first one that hints at a tag decides. The answer sets only which test atomToValue emits
    // first, so a wrong guess costs time and not correctness.
    constexpr Ref kSoon = 16;
    const Ref end = std::min(liveness_.lastUse(value), value + kSoon);
    for (Ref ref = value + 1; ref <= end; ++ref) {
        const MirOp op = mir_[ref].op;
        const auto& in = mir_[ref].in;
        const bool asks = op == MirOp::kObjectOf || op == MirOp::kCast || op == MirOp::kInstanceOf;
        // A use of the atom itself, from which the value is made, hints as much as a use of the
        // value.
        if (asks && (in[0] == value || in[0] == mir_[value].in[0])) return Atom::kObject;
        const bool computes =
            op == MirOp::kAnyAdd || op == MirOp::kAnySub || op == MirOp::kAnyMul || op == MirOp::kAnyRem;
        // For an element only the index, in[1], suggests an int; the holder in in[0] says nothing
        // here.
        const bool finds = op == MirOp::kGetElement || op == MirOp::kSetElement;
        if ((computes && in[0] == value) || ((computes || finds) && in[1] == value)) return Atom::kInt;
    }
    return std::nullopt;
}

void Generator::atomToValue(const MirInstruction& record) {
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    const std::optional<int32_t> expected = expectedTag(current_);
    // Without a hint no tag deserves to stand first, and the general form is emitted.
    if (!expected) return atomToValueInPlace(result);
    const Label other = as_.newLabel(), isBox = as_.newLabel(), done = as_.newLabel();
    // Subtracting the expected tag leaves the tag bits 0 just when the atom has that tag. The
    // difference goes to rax, so the cold part still finds the whole atom in `result`.
    as_.lea(Width::k32, kRax, at(result, -*expected));
    as_.testImm(kRax, Atom::kTagMask);
    as_.jump(Cond::kNotEqual, other);
    if (*expected == Atom::kInt) {
        // An int atom holds its number above the tag. Extending the sign first and shifting with
        // the sign after that gives the 64-bit number and pushes the tag out; adding kZero makes
        // it a Value.
        as_.extend(kMovsx32, Width::k64, result, result);
        as_.shift(Shift::kRightSigned, Width::k64, result, Atom::kTagBits);
        as_.alu(Alu::kAdd, Width::k64, result, as_.constant(Value::kZero));
    } else {
        as_.alu(Alu::kOr, Width::k64, result, as_.constant(Value::kAtomBase));
    }
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(other);
    as_.lea(Width::k32, kRax, at(result, -static_cast<int32_t>(Atom::kDouble)));
    as_.testImm(kRax, Atom::kTagMask);
    as_.jump(Cond::kEqual, isBox);
    // The box has been ruled out just above, so plainToValue gets no label for it.
    plainToValue(result, std::nullopt);
    as_.jump(done);
    as_.bind(isBox);
    openBox(result);
    as_.jump(done);
}

// Reads only the lower 32 bits of `atom`, so it also works after plainToValue has put kAtomBase
// into the upper half. The tag is part of the address and is taken off in the displacement. The
// load has to come before cleanDouble, which overwrites rax.
void Generator::openBox(Reg atom) {
    as_.mov(Width::k32, kRax, atom);
    as_.mov(Width::k64, atom, at(kRax, -static_cast<int32_t>(Atom::kDouble)));
    cleanDouble(atom);
}

// Makes both candidates, the integer in rcx and the atom in `result`, and lets the tag choose
// between them without a jump. A tag above kInt means a box: with `isBox` the code jumps there,
// with `result` already changed in its upper half; without it the caller must have excluded boxes.
// Overwrites rax and rcx.
void Generator::plainToValue(Reg result, std::optional<Label> isBox) {
    as_.extend(kMovsx32, Width::k64, kRcx, result);
    as_.shift(Shift::kRightSigned, Width::k64, kRcx, Atom::kTagBits);
    as_.alu(Alu::kAdd, Width::k64, kRcx, as_.constant(Value::kZero));
    as_.mov(Width::k32, kRax, result);
    as_.aluImm(Alu::kAnd, Width::k32, kRax, Atom::kTagMask);
    as_.alu(Alu::kOr, Width::k64, result, as_.constant(Value::kAtomBase));
    // The compare stands after the arithmetic, which sets the flags too. Both the jump and the
    // cmov read this one result.
    as_.aluImm(Alu::kCmp, Width::k32, kRax, Atom::kInt);
    if (isBox) as_.jump(Cond::kAbove, *isBox);
    as_.cmov(Cond::kEqual, Width::k64, result, kRcx);
}

// In the main section only. There stands what is likelier: a box, or anything else.
void Generator::atomToValueInPlace(Reg result, bool likelyDouble) {
    const Label other = as_.newLabel(), done = as_.newLabel();
    if (likelyDouble) {
        as_.lea(Width::k32, kRax, at(result, -static_cast<int32_t>(Atom::kDouble)));
        as_.testImm(kRax, Atom::kTagMask);
        as_.jump(Cond::kNotEqual, other);
        openBox(result);
    } else {
        plainToValue(result, other);
    }
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(other);
    // Here the tag has been tested in the main section, so each of the two forms can go ahead
    // without asking again.
    likelyDouble ? plainToValue(result, std::nullopt) : openBox(result);
    as_.jump(done);
}

// --- Out of Values

// With `likelyDouble` only in the main section.
void Generator::unboxNumber(Xmm to, Reg value, Label noNumber, bool likelyDouble) {
    const Label other = as_.newLabel(), done = as_.newLabel();
    // Integers are wider than 32 bits, so the conversion takes all 64. What lies below
    // kLeastInteger at this point is an atom, since doubles have been sorted out before. The jump
    // at the end keeps the code from running into the move for doubles.
    const auto fromInteger = [&] {
        compareWith(value, Value::kLeastInteger);
        as_.jump(Cond::kBelow, noNumber);
        as_.mov(Width::k64, kRax, value);
        as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kZero));
        as_.intToDouble(Width::k64, to, kRax);
        as_.jump(done);
    };
    // `value` itself is not changed, so the code at `noNumber` can still use it. The likelier kind
    // falls through, the other one jumps. Overwrites rax.
    compareWith(value, Value::kAtomBase);
    as_.jump(likelyDouble ? Cond::kAboveEqual : Cond::kBelow, other);
    if (likelyDouble) {
        // The cold section ends with this block, so the move for doubles below lands in the main
        // section again.
        const ColdSection cold(as_);
        as_.bind(other);
        fromInteger();
    } else {
        fromInteger();
        as_.bind(other);
    }
    as_.movBits(to, value);
    as_.bind(done);
}

void Generator::valueToReal(const MirInstruction& record) {
    const Reg value = general(record.in[0]);
    const Xmm result = asXmm(registers_.forResult());
    const SlowPath slow = slowPath(record);
    unboxNumber(result, value, slow.start, mir_[record.in[0]].likelyDouble);
    as_.bind(slow.done);
}

// What does not fit 64 bits gives their least value, the only one from which taking 1 overflows.
void Generator::truncateToWord(Reg to, Xmm from, Label tooLarge) {
    // A NaN and the infinities give the least value too, and go to `tooLarge`. Otherwise the lower
    // 32 bits are the number modulo 2^32: 4294967301.0 gives 5, and -1.5 gives -1. `to` is written
    // only once the number is known to fit.
    as_.truncate(Width::k64, kRax, from);
    as_.aluImm(Alu::kCmp, Width::k64, kRax, 1);
    as_.jump(Cond::kOverflow, tooLarge);
    as_.mov(Width::k32, to, kRax);
}

void Generator::realToInt(const MirInstruction& record) {
    const Xmm from = real(record.in[0]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    truncateToWord(result, from, slow.start);
    as_.bind(slow.done);
}

// In the main section only.
void Generator::wordIn(Reg to, Reg value, Label other) {
    const Label noInteger = as_.newLabel(), done = as_.newLabel();
    // The lower half of kZero is 0, so the lower 32 bits of an integer Value are those of its
    // number: kZero + 4294967301 gives 5 with a single move.
    compareWith(value, Value::kLeastInteger);
    as_.jump(Cond::kBelow, noInteger);
    as_.mov(Width::k32, to, value);
    as_.bind(done);

    // As a double an atom is a NaN.
    const ColdSection cold(as_);
    as_.bind(noInteger);
    as_.movBits(kXmm15, value);
    // Atoms need no test of their own: as NaNs they fail the truncation and reach `other` along
    // with the doubles that are too large.
    truncateToWord(to, kXmm15, other);
    as_.jump(done);
}

void Generator::valueToInt(const MirInstruction& record) {
    const Reg value = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    wordIn(result, value, slow.start);
    as_.bind(slow.done);
}

// Leaves in eax what a double is, if that fits an atom. Uses rdx.
void Generator::smallIntegerIn(Reg value, Label other) {
    // Truncates, converts back and compares the bits, not the numbers. So 7.0 passes, 7.5 comes
    // back as 7.0 and fails, and -0 comes back as +0 and fails as well, which keeps its sign from
    // getting lost in an atom.
    as_.movBits(kXmm15, value);
    as_.truncate(Width::k32, kRax, kXmm15);
    as_.intToDouble(Width::k32, kXmm15, kRax);
    as_.movBits(kRdx, kXmm15);
    as_.alu(Alu::kCmp, Width::k64, kRdx, value);
    as_.jump(Cond::kNotEqual, other);
    // Moves the range from -kSmallLimit up to kSmallLimit - 1 so that it starts at 0; then one
    // unsigned compare checks both ends.
    as_.lea(Width::k32, kRdx, at(kRax, Value::kSmallLimit));
    as_.aluImm(Alu::kCmp, Width::k32, kRdx, 2 * Value::kSmallLimit);
    as_.jump(Cond::kAboveEqual, other);
}

void Generator::valueToAtom(const MirInstruction& record) {
    const Reg value = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    // Written before it is known whether the value is a small integer, since a lea leaves the
    // flags and `value` alone. If the range check passes, this is the answer already. `value` is
    // read again below, so `result` must be in another register.
    as_.lea(Width::k32, result, at(kNoReg, value, Atom::kTagBits, Atom::kInt));
    as_.mov(Width::k64, kRax, value);
    as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kZero - Value::kSmallLimit));
    as_.aluImm(Alu::kCmp, Width::k64, kRax, 2 * Value::kSmallLimit);
    as_.jump(Cond::kBelow, slow.done);
    const Label isNumber = as_.newLabel();
    // Takes the lower half as the atom and subtracts it from the whole. Only for an atom does
    // exactly kAtomBase remain; everything else is a number and goes to the cold part.
    as_.mov(Width::k32, result, value);
    as_.mov(Width::k64, kRax, value);
    as_.alu(Alu::kSub, Width::k64, kRax, result);
    compareWith(kRax, Value::kAtomBase);
    as_.jump(Cond::kNotEqual, isNumber);
    as_.bind(slow.done);

    // Arithmetic leaves many small whole numbers as doubles.
    const ColdSection cold(as_);
    as_.bind(isNumber);
    smallIntegerIn(value, slow.start);
    as_.lea(Width::k32, result, at(kNoReg, kRax, Atom::kTagBits, Atom::kInt));
    as_.jump(slow.done);
}

// Goes on when the type in rax has `type` among its supertypes. Uses rcx.
void Generator::findSupertype(const Traits& type, Label missing) {
    // The supertypes are a table of 32-bit addresses, searched from a place that is fixed while
    // compiling. Below kLeastSupertypes that place is read directly, and one compare decides.
    // Leaves the type in rax, and changes no register but rcx in the search.
    const uint32_t place = Layout::supertypePlace(type);
    const int32_t word = addressOf(&type);
    if (place < Layout::kLeastSupertypes) {
        const auto offset = static_cast<int32_t>(place * sizeof(uint32_t));
        as_.aluImm(Alu::kCmp, Width::k32, at(kRax, Layout::kTraitsSupertypes + offset), word);
        return as_.jump(Cond::kNotEqual, missing);
    }
    const Operand entry = at(kRax, kRcx, 2, Layout::kTraitsSupertypes);
    const Label next = as_.newLabel(), found = as_.newLabel();
    as_.movImm(kRcx, place);
    as_.bind(next);
    // The mask is applied on each round, so the search wraps: with a mask of 7 it goes from entry
    // 7 to entry 0. It ends at the type or at an entry of 0, so a table has to keep one entry
    // free, or a missing type would be searched for without end.
    as_.alu(Alu::kAnd, Width::k32, kRcx, at(kRax, Layout::kTraitsSupertypeMask));
    as_.aluImm(Alu::kCmp, Width::k32, entry, word);
    as_.jump(Cond::kEqual, found);
    as_.aluImm(Alu::kCmp, Width::k32, entry, 0);
    as_.jump(Cond::kEqual, missing);
    as_.aluImm(Alu::kAdd, Width::k32, kRcx, 1);
    as_.jump(next);
    as_.bind(found);
}

// In line: the null object, and objects of the type or one that has it among its supertypes.
void Generator::cast(const MirInstruction& record) {
    const Reg value = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    // Subtracting null takes the object tag off as well, so what is left is 0 for null and the
    // bare address for an object. Null has to leave before the loads below, which would otherwise
    // read from address 0.
    const bool isAtom = mir_[record.in[0]].kind == Kind::kWord;
    if (isAtom) {
        as_.lea(Width::k32, result, at(value, -static_cast<int32_t>(Atom::null().word())));
        as_.test(Width::k32, result, result);
    } else {
        as_.mov(Width::k64, result, value);
        as_.alu(Alu::kSub, Width::k64, result, as_.constant(Value::null().bits()));
    }
    as_.jump(Cond::kEqual, slow.done);
    // In a Value the upper half has to be 0 too: it is what remains there when a double or an
    // integer was given. For an atom, the 32-bit lea has cleared it.
    isAtom ? as_.testImm(result, Atom::kTagMask)
           : as_.test(Width::k64, result, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, kRax, at(result, Layout::kObjectVTable));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableTraits));
    const Traits* const type = record.type();
    // The exact type is the cheapest case and is asked first; the table of supertypes is searched
    // only after that.
    as_.aluImm(Alu::kCmp, Width::k32, kRax, addressOf(type));
    as_.jump(Cond::kEqual, slow.done);
    findSupertype(*type, slow.start);
    as_.bind(slow.done);
}

void Generator::instanceOf(const MirInstruction& record) {
    const Reg value = general(record.in[0]), result = generalResult();
    const Label none = as_.newLabel(), done = as_.newLabel();
    // The result is the object's address, or 0 when it is not of the type. A word is taken as a
    // bare address here, without a tag to remove, unlike in cast. For null the result is 0
    // already, so it can go straight to `done`.
    as_.mov(Width::k64, result, value);
    if (mir_[record.in[0]].kind == Kind::kWord) {
        as_.test(Width::k32, result, result);
        as_.jump(Cond::kEqual, done);
    } else {
        as_.alu(Alu::kSub, Width::k64, result, as_.constant(Value::null().bits()));
        as_.jump(Cond::kEqual, done);
        as_.test(Width::k64, result, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
        as_.jump(Cond::kNotEqual, none);
    }
    const Traits* const type = record.type();
    as_.mov(Width::k32, kRax, at(result, Layout::kObjectVTable));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableTraits));
    as_.aluImm(Alu::kCmp, Width::k32, kRax, addressOf(type));
    as_.jump(Cond::kEqual, done);
    findSupertype(*type, none);
    as_.jump(done);
    as_.bind(none);
    as_.movImm(result, 0);
    as_.bind(done);
}

// In line: objects all of whose prototypes are of the code's own toplevel.
void Generator::inherits(const MirInstruction& record) {
    const Reg object = general(record.in[0]), constructor = general(record.in[1]);
    const std::optional<int32_t> toplevel = immediate(record.toplevel());
    const Reg reader = toplevel ? kNoReg : general(record.toplevel());
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    const Label next = as_.newLabel(), end = as_.newLabel();
    // rcx walks along the prototypes while rdx keeps the one looked for. `result` is written at
    // the very end, so the inputs are still whole at each jump to the slow path.
    pointerIn(constructor, kRcx, slow.start);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kObjectVTable));
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, Layout::kVTableInstances), 0);
    as_.jump(Cond::kEqual, slow.start);  // neither a function nor a class
    as_.mov(Width::k32, kRdx, at(kRcx, Layout::kClassPrototype));
    pointerIn(object, kRcx, slow.start);

    as_.bind(next);
    // The toplevel of each object is checked before its delegate is followed; a foreign one hands
    // the whole question to the slow path.
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kObjectVTable));
    const Operand owner = at(kRax, Layout::kVTableToplevel);
    toplevel ? as_.aluImm(Alu::kCmp, Width::k32, owner, *toplevel)
             : as_.alu(Alu::kCmp, Width::k32, reader, owner);
    as_.jump(Cond::kNotEqual, slow.start);
    // The step comes before the compare, so an object does not count as inheriting from itself.
    // The end of the chain is tested first: even if the constructor's prototype were 0, it would
    // not match, and rcx is then the answer 0 as it stands.
    as_.mov(Width::k32, kRcx, at(kRcx, Layout::kObjectDelegate));
    as_.test(Width::k32, kRcx, kRcx);
    as_.jump(Cond::kEqual, end);
    as_.alu(Alu::kCmp, Width::k32, kRcx, kRdx);
    as_.jump(Cond::kNotEqual, next);
    as_.movImm(kRcx, 1);
    as_.bind(end);
    as_.mov(Width::k32, result, kRcx);
    as_.bind(slow.done);
}

void Generator::nullCheck(const MirInstruction& record) {
    const Reg value = general(record.in[0]);
    if (mir_[record.in[0]].kind == Kind::kWord) {
        as_.test(Width::k32, value, value);
        return as_.jump(Cond::kEqual, throwing(record.routine));
    }
    const SlowPath slow = slowPath(record);
    as_.mov(Width::k64, kRax, value);
    as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kAtomBase));
    // One unsigned compare finds the atoms whose word is at most kUndefined. A double lies below
    // kAtomBase, so the subtraction wraps it to a huge number and it passes.
    as_.aluImm(Alu::kCmp, Width::k64, kRax, Atom::kUndefined);
    as_.jump(Cond::kBelowEqual, slow.start);
    as_.bind(slow.done);
}

// Unlike cast, sends null to `noObject` as well, so `to` holds an address that can be read from
// when the code goes on. On a jump `to` holds the useless difference, and `value` must be in
// another register if it is still needed.
void Generator::pointerIn(Reg value, Reg to, Label noObject) {
    as_.mov(Width::k64, to, value);
    as_.alu(Alu::kSub, Width::k64, to, as_.constant(Value::null().bits()));
    as_.jump(Cond::kEqual, noObject);
    as_.test(Width::k64, to, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.jump(Cond::kNotEqual, noObject);
}

// Leaves the object's Traits in rax.
void Generator::objectIn(Reg value, Reg to, Label noObject) {
    pointerIn(value, to, noObject);
    as_.mov(Width::k32, kRax, at(to, Layout::kObjectVTable));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableTraits));
}

// --- Operators

// In line: whole numbers above 0.
void Generator::realRemainder(const MirInstruction& record) {
    const MirInstruction& right = mir_[record.in[1]];
    // 0 stands for "not known" and fails the test for a constant, as do a constant NaN, fractions
    // and numbers above 2^53.
    const double known = right.op == MirOp::kImm ? right.real() : 0;
    const bool isByConstant = known >= 1 && known <= kExactLimit && known == std::trunc(known);
    const Xmm dividend = real(record.in[0]), divisor = isByConstant ? kXmm15 : real(record.in[1]);
    const Xmm result = asXmm(registers_.forResult());
    const SlowPath slow = slowPath(record);
    const auto toPositiveInteger = [&](Reg to, Xmm from, Ref input) {
        as_.truncate(Width::k64, to, from);
        // After subtracting 1, the numbers from 1 to 2^53 lie below the limit. 0 wraps to the
        // largest number and goes to the slow path, and with it -0 and fractions such as 0.5,
        // which truncate to 0; negative numbers and NaN fail too.
        as_.lea(Width::k64, kRdx, at(to, -1));
        compareWith(kRdx, kExactLimit);
        as_.jump(Cond::kAboveEqual, slow.start);
        if (mir_[input].op == MirOp::kIntToReal || mir_[input].op == MirOp::kUintToReal) return;
        // The way back shows whether a fraction was cut off: 7.5 became 7 and does not equal 7.0.
        // What came from an int has none, so the check is left out for it.
        as_.intToDouble(Width::k64, kXmm15, to);
        as_.sse(kUcomisd, kXmm15, from);
        as_.jump(Cond::kNotEqual, slow.start);
    };
    if (isByConstant) {
        toPositiveInteger(kRcx, dividend, record.in[0]);
        divideByConstant(kRcx, static_cast<int64_t>(known), true, false);
    } else {
        toPositiveInteger(kRax, dividend, record.in[0]);
        toPositiveInteger(kRcx, divisor, record.in[1]);
        // div takes its dividend from rdx and rax together, and the range check has left rdx in
        // disorder. Clearing it must therefore come after both inputs are checked. For 7 by 3 the
        // division leaves 1 in rdx.
        as_.movImm(kRdx, 0);
        as_.unary(Unary::kDiv, Width::k64, kRcx);
    }
    as_.intToDouble(Width::k64, result, kRdx);
    as_.bind(slow.done);
}

// Of a Value that is a constant.
std::optional<int32_t> Generator::knownInteger(Ref value) const {
    const MirInstruction& record = mir_[value];
    if (record.op != MirOp::kImm) return std::nullopt;
    const Value constant = record.value();
    // The two are equal only when the number fits 32 bits, so that it can serve as an immediate or
    // a displacement.
    const bool isSmall = constant.isInteger() && constant.asInteger() == constant.asInt();
    return isSmall ? std::optional(constant.asInt()) : std::nullopt;
}

// A known one needs no register.
void Generator::unboxInput(Xmm to, Ref input, Reg value, Label noNumber, bool likelyDouble) {
    // `value` is not touched here, so the caller may pass kNoReg for it, as anyArithmetic does
    // with a known operand.
    if (mir_[input].op == MirOp::kImm && mir_[input].value().isNumber())
        return as_.sse(kMovsd, to, as_.constant(std::bit_cast<uint64_t>(mir_[input].value().asNumber())));
    unboxNumber(to, value, noNumber, likelyDouble);
}

void Generator::addKnown(Reg result, Reg value, int32_t known, Label noIntegers) {
    compareWith(value, Value::kLeastInteger);
    as_.jump(Cond::kBelow, noIntegers);
    // The Value keeps its base: kZero + 5 with a known 3 becomes kZero + 8. The sum may leave the
    // range of integers; anyArithmetic checks that afterwards.
    as_.lea(Width::k64, result, at(value, known));
}

// By a number above 0, so that no -0 arises, or by -1.
void Generator::multiplyByKnown(Reg result, Reg value, int32_t known, Label noIntegers) {
    compareWith(value, Value::kLeastInteger);
    as_.jump(Cond::kBelow, noIntegers);
    if (known == -1) {
        // 0 times -1 is -0, which no integer can express, so 0 goes to the doubles. Otherwise 2 *
        // kZero - (kZero + 5) gives kZero - 5.
        compareWith(value, Value::kZero);
        as_.jump(Cond::kEqual, noIntegers);
        as_.mov(Width::k64, result, as_.constant(2 * Value::kZero));
        return as_.alu(Alu::kSub, Width::k64, result, value);
    }
    // The product is formed in rcx, so `value` survives for the doubles if it overflows. A product
    // that fits 64 bits but is too large for an integer Value is left for anyArithmetic to find.
    as_.mov(Width::k64, kRcx, value);
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kZero));
    as_.imulImm(Width::k64, kRcx, kRcx, known);
    as_.jump(Cond::kOverflow, noIntegers);
    as_.mov(Width::k64, result, kRcx);
    as_.alu(Alu::kAdd, Width::k64, result, as_.constant(Value::kZero));
}

void Generator::anyArithmetic(const MirInstruction& record) {
    const bool multiplies = record.op == MirOp::kAnyMul, subtracts = record.op == MirOp::kAnySub;
    const std::optional<int32_t> known = knownInteger(record.in[1]);
    // INT32_MIN is excluded because a subtraction adds the negated number, and that one has no
    // negation in 32 bits. In a multiplication 0 and most negative numbers are excluded because
    // they can give -0, as in -5 * 0 or 0 * -3; multiplyByKnown looks after -1 itself.
    const bool isByKnown = known && *known != INT32_MIN && (!multiplies || *known > 0 || *known == -1);
    const Reg a = general(record.in[0]);
    const Reg b = isByKnown ? kNoReg : general(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    // Reads a and b afresh, also after the integer way has failed halfway. So that way must leave
    // both as they were, and `result` must not share a register with them. Integers are converted,
    // so a mixture such as 1 + 0.5 works too.
    const auto onDoubles = [&](bool inLine) {
        unboxNumber(kXmm14, a, slow.start, inLine && mir_[record.in[0]].likelyDouble);
        unboxInput(kXmm15, record.in[1], b, slow.start, inLine && mir_[record.in[1]].likelyDouble);
        as_.sse(multiplies ? kMulsd : subtracts ? kSubsd : kAddsd, kXmm14, kXmm15);
        as_.movBits(result, kXmm14);
    };
    if (record.likelyDouble) {
        onDoubles(true);
        return as_.bind(slow.done);
    }

    const Label noIntegers = as_.newLabel();
    if (isByKnown) {
        multiplies ? multiplyByKnown(result, a, *known, noIntegers)
                   : addKnown(result, a, subtracts ? -*known : *known, noIntegers);
    } else {
        combineIntegers(record, result, a, b, noIntegers);
    }
    // One compare finds a result out of range on either side: too small, it falls below
    // kLeastInteger; too large, it wraps past 64 bits to a low number. The doubles then compute it
    // again from the inputs.
    compareWith(result, Value::kLeastInteger);
    as_.jump(Cond::kBelow, noIntegers);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(noIntegers);
    // This is the cold section already, and unboxNumber may put the integers out of line only from
    // the main one.
    onDoubles(false);
    as_.jump(slow.done);
}

void Generator::combineIntegers(const MirInstruction& record, Reg result, Reg a, Reg b, Label noIntegers) {
    const Operand zero = as_.constant(Value::kZero);
    jumpUnlessIntegers(record, a, b, noIntegers);
    if (record.op == MirOp::kAnyAdd) {
        // Both operands carry kZero, so it is in the sum twice and one is taken off. In a
        // difference the two cancel, and one is added back.
        as_.lea(Width::k64, result, at(a, b, 0));
        return as_.alu(Alu::kSub, Width::k64, result, zero);
    }
    as_.mov(Width::k64, result, a);
    if (record.op == MirOp::kAnySub) {
        as_.alu(Alu::kSub, Width::k64, result, b);
        return as_.alu(Alu::kAdd, Width::k64, result, zero);
    }
    as_.mov(Width::k64, kRcx, b);
    // The bases have to go before a product, or they would be multiplied too. Signed overflow of
    // 64 bits is caught at once, while the flag still tells of it.
    as_.alu(Alu::kSub, Width::k64, kRcx, zero);
    as_.alu(Alu::kSub, Width::k64, result, zero);
    as_.imul(Width::k64, result, kRcx);
    as_.jump(Cond::kOverflow, noIntegers);
    const Label isExact = as_.newLabel();
    as_.test(Width::k64, result, result);
    as_.jump(Cond::kNotEqual, isExact);
    as_.mov(Width::k64, kRax, a);  // 0 times a negative number is -0
    // If either operand is negative, it lies below kZero, and so does the AND of the two. So 0 *
    // -5 goes to the doubles and gives -0 there.
    as_.alu(Alu::kAnd, Width::k64, kRax, b);
    compareWith(kRax, Value::kZero);
    as_.jump(Cond::kBelow, noIntegers);
    as_.bind(isExact);
    as_.alu(Alu::kAdd, Width::k64, result, zero);
}

// In line: of whole numbers that are not below 0, by one above 0.
void Generator::anyRemainder(const MirInstruction& record) {
    const Operand zero = as_.constant(Value::kZero);
    const std::optional<int32_t> known = knownInteger(record.in[1]);
    const bool isByKnown = known && *known > 0;
    const Reg a = general(record.in[0]), b = isByKnown ? kNoReg : general(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    // divideByConstant is given its dividend in rcx, while div wants it in rax. Either way the
    // remainder is in rdx at the end.
    const Reg dividend = isByKnown ? kRcx : kRax;
    const Label isReduced = as_.newLabel();
    as_.mov(Width::k64, dividend, a);
    as_.alu(Alu::kSub, Width::k64, dividend, zero);
    // The borrow of the subtraction tells of everything below kZero at once: negative integers,
    // atoms and doubles. Negative dividends cannot stay in line, since -5 by 5 leaves -0. The same
    // test on the divisor includes equality, to keep out 0.
    as_.jump(Cond::kBelow, slow.start);
    if (isByKnown) {
        divideByConstant(kRcx, *known, true, false);
    } else {
        as_.mov(Width::k64, kRcx, b);
        as_.alu(Alu::kSub, Width::k64, kRcx, zero);
        as_.jump(Cond::kBelowEqual, slow.start);
        // Works on a copy, because rax must still hold the whole dividend if the division is
        // needed after all. At `isReduced` rdx has to be the remainder, whichever way led there.
        as_.mov(Width::k64, kRdx, kRax);
        reduceInPlace(kRdx, kRcx, isReduced);
        as_.movImm(kRdx, 0);
        as_.unary(Unary::kDiv, Width::k64, kRcx);
        as_.bind(isReduced);
    }
    as_.mov(Width::k64, result, kRdx);
    as_.alu(Alu::kAdd, Width::k64, result, zero);
    as_.bind(slow.done);
}

void Generator::anyChoose(const MirInstruction& record) {
    const MirOp op = record.choice();
    const Reg a = general(record.in[0]), b = general(record.in[1]), result = generalResult();
    const Label noIntegers = as_.newLabel(), done = as_.newLabel();
    jumpUnlessIntegers(record, a, b, noIntegers);
    as_.mov(Width::k64, result, a);
    // Both carry the same base, so the Values compare as their numbers do and need not be taken
    // apart. For the lesser of 7 and 3, a is above b and the cmov replaces 7 by 3; with equal ones
    // a stays.
    as_.alu(Alu::kCmp, Width::k64, a, b);
    as_.cmov(op == MirOp::kMin ? Cond::kAbove : Cond::kBelow, Width::k64, result, b);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(noIntegers);
    unboxNumber(kXmm14, a, done, false);
    unboxNumber(kXmm15, b, done, false);
    chooseReal(op, kXmm14, kXmm15);
    as_.movBits(result, kXmm14);
    as_.jump(done);
}

}  // namespace ork2::jit
