// The code of loads, stores, compares, arithmetic and plain conversions.
#include <algorithm>
#include <bit>
#include <cmath>

#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"
#include "vm2/kob/opcodes.h"

namespace ork2::jit {

using namespace x64;

namespace {

// Turns single MIR records into x64 instructions: memory access, compares, integer and double
// arithmetic, and conversions. A method asks the register allocator for its inputs, as registers,
// operands or immediates, then for a result register, and emits through the assembler. Compares
// leave their answer in the CPU flags, from which a later record makes a 0 or 1. A load whose sole
// reader is such a compare emits no load itself but hands its address on through a shared field.
// rax, rcx, rdx and xmm15 serve as scratch, so a value kept there lasts only within one sequence.
constexpr uint64_t kSignBit = uint64_t{1} << 63;

// In bytes, for the bounds check. The default covers the 32-bit integer and the single-precision
// accesses.
int32_t widthOfAccess(Op op) {
    switch (op) {
        case Op::kLi8:
        case Op::kSi8:
            return 1;
        case Op::kLi16:
        case Op::kSi16:
            return 2;
        case Op::kLf64:
        case Op::kSf64:
            return 8;
        default:
            return 4;
    }
}

// Whatever is not listed becomes xor, so callers must sort out kMul and kNeg before they ask.
Alu aluOf(MirOp op) {
    switch (op) {
        case MirOp::kAdd:
            return Alu::kAdd;
        case MirOp::kSub:
            return Alu::kSub;
        case MirOp::kAnd:
            return Alu::kAnd;
        case MirOp::kOr:
            return Alu::kOr;
        default:
            return Alu::kXor;
    }
}

// Of a constant power of 2, by which multiplying gives the same as dividing.
std::optional<double> exactReciprocal(const MirInstruction& divisor) {
    constexpr double kLargest = 0x1p1000;
    if (divisor.op != MirOp::kImm) return std::nullopt;
    const double value = divisor.real(), size = std::fabs(value);
    int exponent;
    // frexp gives exactly 0.5 for a power of 2: 8 is 0.5 * 2^4, so dividing by 8 becomes
    // multiplying by 0.125. The bounds keep the reciprocal a normal, finite number and also turn
    // away zero, infinity and NaN. Negative powers pass, as the sign is taken off for the test
    // only.
    const bool isPower = size >= 1 / kLargest && size <= kLargest && std::frexp(size, &exponent) == 0.5;
    return isPower ? std::optional(1 / value) : std::nullopt;
}

}  // namespace

// For a word just the low 32 bits count, so 0xFFFFFFFF passes as -1. A wider integer must equal
// its sign-extended low half: 0x80000000 does not, and gets nullopt. Doubles get nullopt too.
std::optional<int32_t> Generator::immediate(Ref input) const {
    const MirInstruction& record = mir_[input];
    const auto value = static_cast<int32_t>(record.number);
    const bool fits = record.op == MirOp::kImm && record.kind != Kind::kDouble &&
                      (record.kind == Kind::kWord || value == record.number);
    return fits ? std::optional(value) : std::nullopt;
}

// --- Memory

Operand Generator::address(const MirInstruction& record) {
    const int32_t displacement = record.displacement();
    // Without a base the displacement is itself the address. An area lies in the frame, so it is
    // addressed from rbp and needs no register for its base.
    if (!record.in[0]) return at(kNoReg, displacement);
    const MirInstruction& base = mir_[record.in[0]];
    if (base.op == MirOp::kArea) return at(kRbp, frame_.offsetOf(base.area()) + displacement);
    return at(general(record.in[0]), displacement);
}

// A load that nobody needs but a comparison with a constant just behind it.
bool Generator::isReadInPlace(Ref value) const {
    const MirInstruction& record = mir_[value];
    const Ref reader = liveness_.lastUse(value);
    const MirInstruction& question = mir_[reader];
    const bool compares = question.op == MirOp::kCompareInt || question.op == MirOp::kCompareUint ||
                          question.op == MirOp::kIfEqual || question.op == MirOp::kIfUnequal;
    // The loaded value must be the left input and not the right one as well, since only the left
    // side can be the memory operand of a compare with an immediate.
    if (record.op != MirOp::kLoad || !compares || question.in[0] != value ||
        std::ranges::count(question.in, value) != 1 || !immediate(question.in[1])) {
        return false;
    }
    // Only dead records and immediates may stand between. A live store there could change the
    // memory before the compare reads it, and another load could overwrite readInPlace_.
    for (Ref between = value + 1; between < reader; ++between) {
        if (!liveness_.isDead(between) && mir_[between].op != MirOp::kImm) return false;
    }
    return true;
}

void Generator::load(const MirInstruction& record) {
    // Nothing is loaded here. compare() asks the same question about this record and then uses the
    // address kept in readInPlace_.
    if (isReadInPlace(current_)) return void(readInPlace_ = address(record));
    const Operand from = address(record);
    registers_.move(registers_.forResultAfterInputs(), from, record.kind);
}

void Generator::store(const MirInstruction& record) {
    const Operand to = address(record);
    // The width comes from the kind of the value stored, not from the store record.
    const Kind kind = mir_[record.in[1]].kind;
    if (const std::optional<int32_t> value = immediate(record.in[1]))
        return as_.storeImm(widthOf(kind), to, *value);
    registers_.store(to, registers_.inRegister(record.in[1]), kind);
}

// Reads an argument if the count in in[1] reaches it, else takes the default in in[2]. The
// displacement doubles as the index: with 8-byte Values, displacement 16 is index 2, so a count of
// 1 takes the default and a count of 2 reads the slot.
void Generator::optionalArgument(const MirInstruction& record) {
    const Operand from = address(record);
    const Reg count = general(record.in[1]);
    const AnyReg result = registers_.forResult();
    const Label missing = as_.newLabel(), done = as_.newLabel();
    as_.aluImm(Alu::kCmp, Width::k32, count, static_cast<int32_t>(record.displacement() / sizeof(Value)));
    as_.jump(Cond::kLess, missing);
    registers_.move(result, from, record.kind);
    as_.bind(done);

    // The default is put out of the straight path, so the usual case runs through without a taken
    // jump.
    const ColdSection cold(as_);
    as_.bind(missing);
    registers_.copy(result, record.in[2]);
    as_.jump(done);
}

// Base and size are read at each access: the bytes may have moved since the last.
void Generator::accessDomainMemory(const MirInstruction& record) {
    const Op op = record.memoryOp();
    const Reg index = general(record.in[0]);
    const AnyReg value =
        record.op == MirOp::kMemoryLoad ? registers_.forResult() : registers_.inRegister(record.in[1]);
    const auto field = [&](int32_t offset) { return inMemory(record.domain(), offset); };
    as_.mov(Width::k32, kRax, field(Layout::kMemorySize));
    // The end of the access is computed in 64 bits, so that a 32-bit index cannot wrap: 0xFFFFFFFF
    // + 4 stays above any 32-bit size instead of becoming 3. With a size of 16, a 4-byte access at
    // 12 ends at 16 and passes; at 13 it ends at 17 and throws.
    as_.lea(Width::k64, kRcx, at(index, widthOfAccess(op)));
    as_.alu(Alu::kCmp, Width::k64, kRcx, kRax);
    as_.jump(Cond::kAbove, throwing(Routine::kMemoryRange));
    // rax held the size until the check was done; only now is it free for the base.
    as_.mov(Width::k64, kRax, field(Layout::kMemoryBase));

    const Operand place = at(kRax, index, 0);
    switch (op) {
        case Op::kLi8:
            // Narrow loads fill the upper bits with zeros. Sign extension is a record of its own,
            // see convert().
            return as_.extend(kMovzx8, Width::k32, asGeneral(value), place);
        case Op::kLi16:
            return as_.extend(kMovzx16, Width::k32, asGeneral(value), place);
        case Op::kLi32:
        case Op::kLf64:
            return registers_.move(value, place, record.kind);
        case Op::kLf32:
            as_.sse(kMovss, asXmm(value), place);
            return as_.sse(kCvtss2sd, asXmm(value), asXmm(value));
        case Op::kSi8:
            return as_.store8(place, asGeneral(value));
        case Op::kSi16:
            return as_.store16(place, asGeneral(value));
        case Op::kSf32:
            // Narrowed in a scratch register, because the value's own register must keep the
            // double for later readers.
            as_.sse(kMovapd, kXmm15, asXmm(value));
            as_.sse(kCvtsd2ss, kXmm15, kXmm15);
            return as_.sse(kMovssStore, kXmm15, place);
        default:
            return registers_.store(place, value, mir_[record.in[1]].kind);
    }
}

// --- Compares

void Generator::compare(const MirInstruction& record) {
    const Ref left = record.in[0], right = record.in[1];
    if (record.op == MirOp::kCompareReal) {
        // The operands are swapped on purpose: "left < right" then reads as "above", which is
        // false when either side is a NaN, since an unordered compare sets the carry flag.
        const Xmm greater = real(right);
        return as_.sse(kUcomisd, greater, registers_.operand(left));
    }
    const Width width = widthOf(mir_[left].kind);
    const std::optional<int32_t> value = immediate(right);
    // Must come before general(left), as this value was never loaded into a register. The
    // immediate is certain to exist, because isReadInPlace() has required it.
    if (isReadInPlace(left)) return as_.aluImm(Alu::kCmp, width, readInPlace_, *value);
    const Reg reg = general(left);
    // Testing a register against itself sets the flags that the conditions here read just as a
    // compare with 0 would, in a shorter instruction.
    if (value == 0) return as_.test(width, reg, reg);
    value ? as_.aluImm(Alu::kCmp, width, reg, *value)
          : as_.alu(Alu::kCmp, width, reg, registers_.operand(right));
}

// Signed compares use less, unsigned ones below, and doubles above because of their swapped
// operands. The default outcome is less-or-equal. Overwrites rax, and rcx for equality of doubles.
void Generator::setFromFlags(Reg to, MirOp outcome, MirOp compare) {
    const bool isReal = compare == MirOp::kCompareReal, isSigned = compare == MirOp::kCompareInt;
    switch (outcome) {
        case MirOp::kEq:
            as_.set(Cond::kEqual, kRax);
            break;
        case MirOp::kNe:
            as_.set(Cond::kNotEqual, kRax);
            break;  // a NaN sets the zero flag
        case MirOp::kLt:
            as_.set(isReal ? Cond::kAbove : isSigned ? Cond::kLess : Cond::kBelow, kRax);
            break;
        default:
            as_.set(isReal ? Cond::kAboveEqual : isSigned ? Cond::kLessEqual : Cond::kBelowEqual, kRax);
    }
    if (isReal && outcome == MirOp::kEq) {
        // Unordered also sets the zero flag, so equality needs the parity flag clear as well. Both
        // flags are stored before the `and`, which overwrites them.
        as_.set(Cond::kNoParity, kRcx);
        as_.alu(Alu::kAnd, Width::k32, kRax, kRcx);
    }
    // A set instruction writes one byte only; the rest of the register still holds old bits until
    // this extension.
    as_.extend(kMovzx8, Width::k32, to, kRax);
}

// in[0] is the compare itself, whose flags must still stand when this code runs.
void Generator::outcome(const MirInstruction& record) {
    setFromFlags(generalResult(), record.op, mir_[record.in[0]].op);
}

// Gives in[2], or in[3] if in[0] equals in[1].
void Generator::choose(const MirInstruction& record) {
    const Width width = widthOf(mir_[record.in[0]].kind);
    const Reg tested = general(record.in[0]);
    const std::optional<int32_t> value = immediate(record.in[1]);
    const Operand refused = value ? Operand(kNoReg) : registers_.operand(record.in[1]);
    const Operand otherwise = registers_.operand(record.in[3]);
    const Reg result = asGeneral(registers_.forResultFrom(record.in[2]));
    // Emitted after all operands and the result are in place, so that no register move comes
    // between the compare and the cmov that reads its flags.
    value ? as_.aluImm(Alu::kCmp, width, tested, *value) : as_.alu(Alu::kCmp, width, tested, refused);
    as_.cmov(Cond::kEqual, widthOf(record.kind), result, otherwise);
}

// --- Integers

void Generator::integerArithmetic(const MirInstruction& record) {
    const Width width = widthOf(record.kind);
    if (record.op == MirOp::kNeg)
        return as_.unary(Unary::kNeg, width, asGeneral(registers_.forResultFrom(record.in[0])));

    if (const std::optional<int32_t> value = immediate(record.in[1])) {
        // Subtracting 5 becomes adding -5 by lea. INT32_MIN has no negative in 32 bits, so it
        // stays a real subtraction.
        const bool subtracts = record.op == MirOp::kSub && *value != INT32_MIN;
        if (record.op != MirOp::kAdd && record.op != MirOp::kMul && !subtracts) {
            return as_.aluImm(aluOf(record.op), width, asGeneral(registers_.forResultFrom(record.in[0])),
                              *value);
        }
        // lea and the three-operand imul write to a register other than their input, which saves
        // copying the left side first.
        const Reg left = general(record.in[0]), result = asGeneral(registers_.forResultAfterInputs());
        return record.op == MirOp::kMul ? as_.imulImm(width, result, left, *value)
                                        : as_.lea(width, result, at(left, subtracts ? -*value : *value));
    }
    const Operand right = registers_.operand(record.in[1]);
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    record.op == MirOp::kMul ? as_.imul(width, result, right)
                             : as_.alu(aluOf(record.op), width, result, right);
}

void Generator::chooseInteger(const MirInstruction& record) {
    const Operand right = registers_.operand(record.in[1]);
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    as_.alu(Alu::kCmp, widthOf(record.kind), result, right);
    // The result starts as the left side and is replaced only if the right one is better: for
    // min(7, 3), 7 is greater, so 3 moves in. The comparison is signed.
    as_.cmov(record.op == MirOp::kMin ? Cond::kGreater : Cond::kLess, widthOf(record.kind), result, right);
}

void Generator::shift(const MirInstruction& record) {
    const Shift op = record.op == MirOp::kShiftLeft    ? Shift::kLeft
                     : record.op == MirOp::kShiftRight ? Shift::kRightSigned
                                                       : Shift::kRight;
    const std::optional<int32_t> count = immediate(record.in[1]);
    // A variable count has to be in cl, where the processor itself uses only the low five bits for
    // 32-bit shifts. The mask for constants does the same: 33 shifts by 1.
    if (!count) registers_.copy(kRcx, record.in[1]);
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    count ? as_.shift(op, Width::k32, result, *count & 31) : as_.shiftByCl(op, Width::k32, result);
}

// Multiplies by a reciprocal that is a little too large, which is exact for dividends within 2^53. The answer
// is in rdx; the dividend is in neither rax nor rdx, and may be negative only where that is said.
void Generator::divideByConstant(Reg dividend, int64_t divisor, bool wantsRemainder, bool mayBeNegative) {
    constexpr int kDividendBits = 53,
                  kLeastShift = 62;  // the upper half of a product with four times the dividend
    // A mask does for powers of 2: for 8 it is 7. Negative dividends are kept out because -3 & 7
    // is 5, not -3, and the limit on the divisor lets the mask fit an immediate.
    if (wantsRemainder && !mayBeNegative && divisor <= INT32_MAX && !(divisor & (divisor - 1))) {
        as_.mov(Width::k64, kRdx, dividend);
        return as_.aluImm(Alu::kAnd, Width::k64, kRdx, static_cast<int32_t>(divisor - 1));
    }
    // The shift grows with the divisor, so the excess of the rounded-up reciprocal adds less than
    // 1 / (2 * divisor) to the quotient, too little to reach the next integer. For 10 it is 62;
    // for 1000, ten bits wide, it is 64, which leaves 2 to shift after the multiplication.
    const int shift = std::max(
        kLeastShift, kDividendBits + 1 + static_cast<int>(std::bit_width(static_cast<uint64_t>(divisor))));
    as_.movImm(kRdx, static_cast<uint64_t>((static_cast<unsigned __int128>(1) << shift) /
                                           static_cast<uint64_t>(divisor)) +
                         1);
    as_.lea(Width::k64, kRax, at(kNoReg, dividend, 2));
    as_.unary(Unary::kMulSigned, Width::k64, kRdx);
    if (shift > kLeastShift)
        as_.shift(Shift::kRightSigned, Width::k64, kRdx, static_cast<uint8_t>(shift - kLeastShift));
    if (mayBeNegative) {
        // The shifted product is rounded down, so a negative dividend needs 1 added: -57 by 10
        // gives -6, then -5. The sign bit is that 1.
        as_.mov(Width::k64, kRax, dividend);
        as_.shift(Shift::kRight, Width::k64, kRax, 63);  // toward zero
        as_.alu(Alu::kAdd, Width::k64, kRdx, kRax);
    }
    if (!wantsRemainder) return;
    // Remainder as quotient * -divisor + dividend: 5 * -10 + 57 is 7. The dividend's register must
    // therefore still be intact.
    as_.imul(Width::k64, kRdx, as_.constant(static_cast<uint64_t>(-divisor)));
    as_.alu(Alu::kAdd, Width::k64, kRdx, dividend);
}

// Signed 64-bit quotient or remainder; a divisor of 0 gives 0 for both. In the general path the
// result needs a register apart from both inputs, as it is overwritten before they are read again.
void Generator::divide(const MirInstruction& record) {
    const bool wantsRemainder = record.op == MirOp::kRem;
    const Reg dividend = general(record.in[0]);
    const MirInstruction& right = mir_[record.in[1]];
    if (right.op == MirOp::kImm && right.integer() > 0) {
        divideByConstant(dividend, right.integer(), wantsRemainder, true);
        return as_.mov(Width::k64, asGeneral(registers_.forResultAfterInputs()), kRdx);
    }
    const Reg divisor = general(record.in[1]), result = generalResult();
    const Label done = as_.newLabel();
    if (wantsRemainder) {
        as_.mov(Width::k64, result, dividend);
        // Jumps to `done` if the cheap way was enough; otherwise falls through to the full
        // division, which starts again from the untouched dividend.
        reduceInPlace(result, divisor, done);
    }
    // Comes before the test, so that setting the result cannot disturb the flags the jump reads.
    as_.movImm(result, 0);
    as_.test(Width::k64, divisor, divisor);
    as_.jump(Cond::kEqual, done);
    as_.mov(Width::k64, kRax, dividend);
    as_.signExtendRax(Width::k64);
    as_.unary(Unary::kDivSigned, Width::k64, divisor);
    as_.mov(Width::k64, result, wantsRemainder ? kRdx : kRax);
    as_.bind(done);
}

// Most remainders serve to stay within bounds: one subtraction does it then, if any.
void Generator::reduceInPlace(Reg dividend, Reg divisor, Label done) {
    const Label other = as_.newLabel();
    as_.test(Width::k64, divisor, divisor);
    as_.jump(Cond::kSign, other);
    as_.alu(Alu::kCmp, Width::k64, dividend, divisor);
    as_.jump(Cond::kBelow, done);
    as_.alu(Alu::kSub, Width::k64, dividend, divisor);
    as_.alu(Alu::kCmp, Width::k64, dividend, divisor);
    as_.jump(Cond::kBelow, done);
    as_.bind(other);
}

// --- Doubles and conversions

// With a NaN the instruction gives its second operand.
void Generator::chooseReal(MirOp op, Xmm left, Operand right) {
    const Label done = as_.newLabel();
    // Only a NaN is unordered with itself. A NaN on the left then stays as the result; one on the
    // right comes through the instruction as its second operand.
    as_.sse(kUcomisd, left, left);
    as_.jump(Cond::kParity, done);
    as_.sse(op == MirOp::kMin ? kMinsd : kMaxsd, left, right);
    as_.bind(done);
}

void Generator::realArithmetic(const MirInstruction& record) {
    // The right operand is made before this runs, thus before the result takes over the left
    // input.
    const auto with = [&](Opcode op, Operand right) {
        as_.sse(op, asXmm(registers_.forResultFrom(record.in[0])), right);
    };
    switch (record.op) {
        case MirOp::kNeg:
            // Flipping the sign bit also turns 0 into -0, which subtracting from 0 would not.
            return with(kXorpd, as_.constant(kSignBit));
        case MirOp::kAbs:
            return with(kAndpd, as_.constant(~kSignBit));
        case MirOp::kSqrt:
        case MirOp::kFloor:
        case MirOp::kCeil: {
            const Xmm result = asXmm(registers_.forResultFrom(record.in[0]));
            if (record.op == MirOp::kSqrt) return as_.sse(kSqrtsd, result, result);
            return as_.round(record.op == MirOp::kFloor ? Rounding::kDown : Rounding::kUp, result);
        }
        case MirOp::kMin:
        case MirOp::kMax: {
            const Operand right = registers_.operand(record.in[1]);
            return chooseReal(record.op, asXmm(registers_.forResultFrom(record.in[0])), right);
        }
        case MirOp::kAdd:
            return with(kAddsd, registers_.operand(record.in[1]));
        case MirOp::kSub:
            return with(kSubsd, registers_.operand(record.in[1]));
        case MirOp::kMul:
            return with(kMulsd, registers_.operand(record.in[1]));
        default:
            if (const std::optional<double> factor = exactReciprocal(mir_[record.in[1]]))
                return with(kMulsd, as_.constant(std::bit_cast<uint64_t>(*factor)));
            return with(kDivsd, registers_.operand(record.in[1]));
    }
}

void Generator::convert(const MirInstruction& record) {
    // This conversion reads 64 bits. From memory it would take in the four bytes behind the word,
    // so the word must be in a register.
    const Operand from =
        record.op == MirOp::kUintToReal ? Operand(general(record.in[0])) : registers_.operand(record.in[0]);
    const AnyReg to = registers_.forResultAfterInputs();
    switch (record.op) {
        case MirOp::kExtend8:
            return as_.extend(kMovsx8, Width::k32, asGeneral(to), from);
        case MirOp::kExtend16:
            return as_.extend(kMovsx16, Width::k32, asGeneral(to), from);
        case MirOp::kIntToLong:
            return as_.extend(kMovsx32, Width::k64, asGeneral(to), from);
        case MirOp::kUintToLong:
            // A 32-bit move clears the upper half of the register, which is the whole zero
            // extension.
            return registers_.move(to, from, Kind::kWord);
        case MirOp::kLowWord:
            return as_.mov(Width::k32, asGeneral(to), from);
        case MirOp::kIntToReal:
            return as_.intToDouble(widthOf(mir_[record.in[0]].kind), asXmm(to), from);
        default:
            // Read as a signed 64-bit number, a word with a zero upper half is not negative:
            // 0xFFFFFFFF becomes 4294967295.0, not -1.0.
            return as_.intToDouble(Width::k64, asXmm(to), from);
    }
}

}  // namespace ork2::jit
