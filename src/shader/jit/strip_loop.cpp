/*
 * Writes one vector loop for a run of arithmetic records, with 32 or 16 bytes a turn. add turns
 * records into values_, a list in which operands come before their users, while current_ maps a
 * cell to its latest value. writeLoop then counts uses, computes the values that something needs
 * and stores the results, either at once or in storeRest. Registers are handed out on the way, and
 * held_, pinned_ and each value's `reg` and `spill` must agree throughout. writeLoop uses up the
 * counts and results, so it can run once, after the last add.
 */
#include "shader/jit/strip_loop.h"

#include <algorithm>
#include <cstddef>

#include "shader/engine/strips.h"

using namespace x64;

namespace {

using enum ShaderOpCode;

constexpr VectorOp kLoad{0x10}, kStore{0x11}, kMovaps{0x28};  // unaligned, unaligned, registers
constexpr VectorOp kAddps{0x58}, kMulps{0x59}, kSubps{0x5C}, kMinps{0x5D}, kDivps{0x5E}, kMaxps{0x5F},
    kSqrtps{0x51}, kAndps{0x54}, kAndnps{0x55}, kOrps{0x56}, kCmpps{0xC2};
constexpr VectorOp kPaddd{0xFE, VectorOp::k66}, kPsubd{0xFA, VectorOp::k66}, kPand{0xDB, VectorOp::k66},
    kPandn{0xDF, VectorOp::k66}, kPor{0xEB, VectorOp::k66}, kPxor{0xEF, VectorOp::k66},
    kPcmpeqd{0x76, VectorOp::k66}, kPcmpgtd{0x66, VectorOp::k66}, kPsrldImmediate{0x72, VectorOp::k66},
    kCvtps2dq{0x5B, VectorOp::k66}, kCvtdq2ps{0x5B};
constexpr VectorOp kPmulld{0x40, VectorOp::k66, VectorOp::k0F38},
    kRoundps{0x08, VectorOp::k66, VectorOp::k0F3A};

// Comparisons with a NaN are false, except kUnequal, which is true.
enum Predicate { kEqual = 0, kLess = 1, kAtMost = 2, kUnequal = 4 };
enum RoundingMode { kDown = 9, kUp = 10 };  // without the exception for inexact results

// Records that are one instruction.
struct PlainOp {
    ShaderOpCode code;
    VectorOp op;
    // Must equal kNone, which emit and emitPlain take to mean that no immediate byte follows.
    int immediate = -1;
};
// Left and right may not be swapped even for kMin and kMax: when either is a NaN, the instruction
// answers the right one.
constexpr PlainOp kBinaryOps[] = {{kAdd, kAddps}, {kSub, kSubps},   {kMul, kMulps},    {kDiv, kDivps},
                                  {kMin, kMinps}, {kMax, kMaxps},   {kIntAdd, kPaddd}, {kIntSub, kPsubd},
                                  {kIntOr, kPor}, {kIntAnd, kPand}, {kIntXor, kPxor},  {kIntMul, kPmulld}};
// kFloatToInt rounds by the processor's current mode, by default to the nearest and to even on a
// tie: 1.7 gives 2, and 2.5 gives 2.
constexpr PlainOp kUnaryOps[] = {{kSqrt, kSqrtps},
                                 {kFloatToInt, kCvtps2dq},
                                 {kIntToFloat, kCvtdq2ps},
                                 {kFloor, kRoundps, kDown},
                                 {kCeil, kRoundps, kUp}};
constexpr PlainOp kFloatComparisons[] = {{kFloatEq, kCmpps, kEqual},
                                         {kFloatNe, kCmpps, kUnequal},
                                         {kFloatLt, kCmpps, kLess},
                                         {kFloatLe, kCmpps, kAtMost}};

template <size_t size>
const PlainOp* find(const PlainOp (&ops)[size], ShaderOpCode code) {
    const PlainOp* found = std::ranges::find(ops, code, &PlainOp::code);
    return found == std::end(ops) ? nullptr : found;
}

// Eight lanes fill a 32-byte vector; the 16-byte loop reads the first four.
template <class T>
struct Repeated {
    constexpr explicit Repeated(T value) { std::ranges::fill(lanes, value); }
    T lanes[8];
};
// Without wide vectors, an arithmetic instruction that reads memory needs an address divisible by
// 16. Each member takes 32 bytes, so all of them keep that alignment.
struct alignas(64) Constants {
    Repeated<float> zero{0}, one{1}, minusOne{-1};
    Repeated<int32_t> magnitude{0x7FFFFFFF}, oneInt{1};
};
constexpr Constants kConstants;

}  // namespace

const void* StripLoop::constants() {
    return &kConstants;
}

// Older processors lack the instructions for some.
bool StripLoop::takes(ShaderOpCode code, bool isWide) {
    switch (code) {
        case kFloor:
        case kCeil:
        case kFract:
        case kMod:
        case kIntMul:
            return isWide;
        case kIntDiv:
            return false;
        default:
            // Relies on the order of the enumeration. A code added before kSelect is taken at once
            // and needs its own case in compute, whose default computes kSelect.
            return code <= kSelect;
    }
}

// --- Values

int StripLoop::valueBefore(uint32_t cell) const {
    const auto known = before_.find(cell);
    return known == before_.end() ? kNone : known->second;
}

// The first read of a cell that the loop has not yet written makes a value for its old content,
// marked by the code kConst. It gets no instruction of its own and is loaded from the cell when
// needed.
int StripLoop::valueOf(uint32_t cell) {
    if (const auto known = current_.find(cell); known != current_.end()) return known->second;
    const int index = static_cast<int>(values_.size());
    values_.emplace_back().cell = cell;
    before_[cell] = current_[cell] = index;
    return index;
}

void StripLoop::add(const ShaderOpRecord& record) {
    const ShaderOperands operands = operandsOf(record.code);
    // Kept outside values_ until its operands are known, because valueOf may add to that vector,
    // and operands must get lower indices than their user.
    Value value;
    value.code = record.code;
    value.right = valueOf(record.right);
    if (operands == ShaderOperands::kBoth || operands == ShaderOperands::kSelection)
        value.left = valueOf(record.left);
    if (operands == ShaderOperands::kSelection) value.extra = valueOf(record.extra);
    int result = value.right;
    // A move makes no value: the target becomes another name for the source, and later readers use
    // the source directly.
    if (record.code != kMove) {
        result = static_cast<int>(values_.size());
        values_.push_back(value);
    }
    if (std::ranges::find(written_, record.dest) == written_.end()) written_.push_back(record.dest);
    // The full result counts here, even in a block. All records of the loop share one mask, so it
    // is enough to apply it when the cell is stored.
    current_[record.dest] = result;
}

void StripLoop::countUses() {
    for (const Result& result : results_) ++values_[result.value].uses;
    // Backwards, so that all users of a value are counted before its own operands are. A value
    // without uses adds none, and thus whole chains that lead to nothing drop out. An operand
    // named twice, as in x * x, counts twice.
    for (size_t i = values_.size(); i-- > 0;) {
        if (values_[i].uses == 0) continue;
        for (const int operand : {values_[i].left, values_[i].right, values_[i].extra})
            if (operand != kNone) ++values_[operand].uses;
    }
}

// --- Instructions

Operand StripLoop::cellAt(uint32_t cell) const {
    // kRax is the byte offset within the cells. With cells of 256 bytes, cell 3 is at offset 768
    // plus kRax.
    return at(frame_.cells, kRax, 0, static_cast<int32_t>(cell * frame_.cellBytes));
}

Operand StripLoop::spillAt(int spill) const {
    constexpr int32_t kVectorBytes = 32;
    // With spillStart at -32, spill 0 lies at -64 from kRbp and spill 1 at -96. The slot size must
    // match what the Generator reserves for a spill.
    return at(kRbp, frame_.spillStart - (spill + 1) * kVectorBytes);
}

void StripLoop::emit(VectorOp op, int to, int left, Operand right, int immediate) {
    if (frame_.isWide) {
        code_.wideVector(op, to, left, right);
    } else {
        // The narrow instructions overwrite their left operand, so it is copied to the target
        // first. `right` must therefore not be the target unless `left` is too; kMod breaks this,
        // but is taken for wide vectors only.
        if (to != left) code_.vector(kMovaps, to, static_cast<Xmm>(left));
        code_.vector(op, to, right);
    }
    if (immediate != kNone) code_.immediate(static_cast<uint8_t>(immediate));
}

// Of one operand.
void StripLoop::emitPlain(VectorOp op, int to, Operand right, int immediate) {
    if (frame_.isWide)
        code_.wideVector(op, to, 0, right);
    else
        code_.vector(op, to, right);
    if (immediate != kNone) code_.immediate(static_cast<uint8_t>(immediate));
}

// All bits become 1.
void StripLoop::shiftToTruth(int reg) {
    constexpr int kRightDigit = 2, kSignBit = 31;
    const auto vector = static_cast<Xmm>(reg);
    if (frame_.isWide)
        code_.wideVector(kPsrldImmediate, kRightDigit, reg, vector);
    else
        code_.vector(kPsrldImmediate, kRightDigit, vector);
    code_.immediate(kSignBit);
}

void StripLoop::load(int reg, Operand from) {
    emitPlain(kLoad, reg, from);
}

void StripLoop::storeVector(Operand to, int reg) {
    // The encoding names the register first although memory is the target.
    emitPlain(kStore, reg, to);
}

// In a block the pixels that take no part keep what the cell holds.
void StripLoop::storeCell(uint32_t cell, int reg) {
    // Computes (mask and new) or (not mask and old). The new value is masked first, since the next
    // step overwrites the mask. Both scratch registers are used, so `reg` must be neither of them,
    // and it keeps its value for later readers.
    if (isMasked_) {
        const Operand mask = at(frame_.strip, kRax, 0, offsetof(Strip, mask));
        load(kSecondScratch, mask);
        emit(kAndps, kFirstScratch, kSecondScratch, static_cast<Xmm>(reg));
        emit(kAndnps, kSecondScratch, kSecondScratch, cellAt(cell));
        emit(kOrps, kFirstScratch, kFirstScratch, static_cast<Xmm>(kSecondScratch));
        reg = kFirstScratch;
    }
    storeVector(cellAt(cell), reg);
}

// --- Registers

// The value that computes with this one next; behind all of them for results that wait for the end.
int StripLoop::nextUse(int index) const {
    int next = next_;
    const auto uses = [&](const Value& value) {
        return value.uses > 0 && (value.left == index || value.right == index || value.extra == index);
    };
    while (next < static_cast<int>(values_.size()) && !uses(values_[next])) ++next;
    return next;
}

// The value that is needed last gives way.
int StripLoop::takeRegister() {
    int best = kNone, latest = kNone;
    for (int reg = 0; reg < kFirstScratch; ++reg) {
        // Pinned registers hold operands or the target of the present value. At least one register
        // must be unpinned, or there is none to give.
        if (pinned_ & 1u << reg) continue;
        if (held_[reg] == kNone) return reg;
        if (const int use = nextUse(held_[reg]); use > latest) {
            latest = use;
            best = reg;
        }
    }
    Value& value = values_[held_[best]];
    // The old content of a cell needs no spill, because its cell is not overwritten while it has
    // uses left. Other values are spilled once at most, as they never change.
    if (value.code != kConst && value.spill == kNone) {
        value.spill = spills_++;
        storeVector(spillAt(value.spill), best);
    }
    value.reg = kNone;
    held_[best] = kNone;
    return best;
}

int StripLoop::inRegister(int index) {
    Value& value = values_[index];
    if (value.reg == kNone) {
        const int reg = takeRegister();
        // The spill goes first: in storeRest the cell itself may already have been overwritten.
        load(reg, value.spill != kNone ? spillAt(value.spill) : cellAt(value.cell));
        value.reg = static_cast<int8_t>(reg);
        held_[reg] = index;
    }
    // Stays pinned until pinned_ is next cleared, so that fetching a second operand cannot push
    // out the first.
    pinned_ |= 1u << value.reg;
    return value.reg;
}

// A cell that is read once is read in place.
Operand StripLoop::operand(int index) {
    const Value& value = values_[index];
    // `uses` counts down, so this also holds for the last of several reads if the register was
    // given up in between.
    if (value.reg == kNone && value.code == kConst && value.uses == 1) return cellAt(value.cell);
    return static_cast<Xmm>(inRegister(index));
}

void StripLoop::release(int index) {
    if (index == kNone) return;
    Value& value = values_[index];
    // Must be called once for each use that countUses counted, or a register is freed too early or
    // never.
    if (--value.uses > 0 || value.reg == kNone) return;
    held_[value.reg] = kNone;
    value.reg = kNone;
}

// --- Records

// `to` is none of the operands' registers.
void StripLoop::compute(const Value& value, int to) {
    const auto constant = [&](size_t offset) { return at(frame_.constants, static_cast<int32_t>(offset)); };
    const Operand zero = constant(offsetof(Constants, zero)), one = constant(offsetof(Constants, one)),
                  oneInt = constant(offsetof(Constants, oneInt));
    const auto vector = [](int reg) { return static_cast<Xmm>(reg); };
    constexpr int t = kFirstScratch, u = kSecondScratch;

    if (const PlainOp* plain = find(kBinaryOps, value.code)) {
        const int left = inRegister(value.left);
        return emit(plain->op, to, left, operand(value.right));
    }
    if (const PlainOp* plain = find(kUnaryOps, value.code))
        return emitPlain(plain->op, to, vector(inRegister(value.right)), plain->immediate);
    if (const PlainOp* plain = find(kFloatComparisons, value.code)) {
        const int left = inRegister(value.left);
        emit(plain->op, to, left, operand(value.right), plain->immediate);
        return shiftToTruth(to);
    }
    const int right = inRegister(value.right), left = value.left == kNone ? kNone : inRegister(value.left);
    switch (value.code) {
        case kMod:
            // left - right * floor(left / right), so the result takes the sign of `right`: for -1
            // and 4 the floor is -1 and the result 3.
            emit(kDivps, t, left, vector(right));
            emitPlain(kRoundps, t, vector(t), kDown);
            emit(kMulps, t, right, vector(t));
            return emit(kSubps, to, left, vector(t));
        case kStep:
            // 1.0 where `left` is not below `right`, which includes NaN.
            emit(kCmpps, to, left, vector(right), kLess);
            return emit(kAndnps, to, to, one);
        case kAbs:
            return emit(kAndps, to, right, constant(offsetof(Constants, magnitude)));
        case kRecip:
            // A true division, since the processor's quick reciprocal is just an approximation.
            load(to, one);
            return emit(kDivps, to, to, vector(right));
        case kSign:
            // -1.0 below zero in one register, 1.0 above zero in the other, joined by the or. Zero
            // and NaN fail both comparisons and give 0.
            emit(kCmpps, t, right, zero, kLess);
            emit(kAndps, t, t, constant(offsetof(Constants, minusOne)));
            load(to, zero);
            emit(kCmpps, to, to, vector(right), kLess);
            emit(kAndps, to, to, one);
            return emit(kOrps, to, to, vector(t));
        case kRsqrt:
            emitPlain(kSqrtps, t, vector(right));
            load(to, one);
            return emit(kDivps, to, to, vector(t));
        case kFract:
            // Measured from the floor, so -0.25 gives 0.75.
            emitPlain(kRoundps, t, vector(right), kDown);
            return emit(kSubps, to, right, vector(t));
        case kIntNot:
            emit(kPcmpeqd, to, right, zero);
            return shiftToTruth(to);
        case kIntEq:
            emit(kPcmpeqd, to, left, vector(right));
            return shiftToTruth(to);
        case kIntNe:
            emit(kPcmpeqd, to, left, vector(right));
            // The comparison gives -1 for equal and 0 otherwise; adding 1 makes that 0 and 1.
            return emit(kPaddd, to, to, oneInt);
        case kIntLt:
            // There is only a signed "greater than", hence the swapped operands.
            emit(kPcmpgtd, to, right, vector(left));
            return shiftToTruth(to);
        case kIntLe:
            emit(kPcmpgtd, to, left, vector(right));
            return emit(kPaddd, to, to, oneInt);
        case kZeroIfZero:
            // Compares bits, so a right operand of -0.0 does not count as zero.
            emit(kPcmpeqd, t, right, zero);
            return emit(kPandn, to, t, vector(left));
        default:  // kSelect
            // Takes `left` where `right` is exactly the integer 1 and `extra` for any other
            // number, even other nonzero ones.
            emit(kPcmpeqd, t, right, oneInt);
            emit(kPand, u, t, vector(left));
            emit(kPandn, t, t, vector(inRegister(value.extra)));
            return emit(kPor, to, u, vector(t));
    }
}

void StripLoop::computeValue(int index) {
    pinned_ = 0;
    next_ = index + 1;
    // Operands that are already in registers are pinned before the target is chosen; otherwise the
    // target could take one of theirs.
    for (const int operand : {values_[index].left, values_[index].right, values_[index].extra})
        if (operand != kNone && values_[operand].reg != kNone) pinned_ |= 1u << values_[operand].reg;
    const int to = takeRegister();
    pinned_ |= 1u << to;
    const Value value = values_[index];
    compute(value, to);
    // Not before compute, which still reads the operands. Their registers become free for the next
    // value.
    for (const int operand : {value.left, value.right, value.extra}) release(operand);
    values_[index].reg = static_cast<int8_t>(to);
    held_[to] = index;
    storeResults(index);
}

// As soon as nothing more reads what the cells held before.
void StripLoop::storeResults(int index) {
    for (Result& result : results_) {
        if (result.value != index) continue;
        const int before = valueBefore(result.cell);
        // The old content is still to be read, and may have to be loaded from the cell again. The
        // result then waits for storeRest.
        if (before != kNone && values_[before].uses > 0) continue;
        storeCell(result.cell, values_[index].reg);
        result.value = kNone;
        release(index);
    }
}

// What is left may name cells that others of the rest write: these go to memory first.
void StripLoop::storeRest() {
    std::erase_if(results_, [](const Result& result) { return result.value == kNone; });
    // Needed when cells trade contents: if cell 1 gets the old 2 and cell 2 the old 1, the first
    // store would destroy what the second has to load. All such values are spilled before any
    // store.
    for (const Result& result : results_) {
        Value& value = values_[result.value];
        const bool isOverwritten =
            value.code == kConst &&
            std::ranges::any_of(results_, [&](const Result& other) { return other.cell == value.cell; });
        if (!isOverwritten || value.spill != kNone) continue;
        pinned_ = 0;
        const int reg = inRegister(result.value);
        value.spill = spills_++;
        storeVector(spillAt(value.spill), reg);
    }
    for (const Result& result : results_) {
        pinned_ = 0;
        storeCell(result.cell, inRegister(result.value));
        release(result.value);
    }
}

int StripLoop::writeLoop() {
    countUses();
    if (results_.empty()) return 0;
    held_.fill(kNone);
    code_.movImm(kRax, 0);
    const Label loop = code_.newLabel();
    // The test stands at the end, so the body runs at least once and works on whole vectors. With
    // 40 used bytes the wide loop runs at offsets 0 and 32 and touches 64 bytes, so the cells must
    // reach that far.
    code_.bind(loop);
    // Old contents of cells are left out here, as inRegister and operand fetch them on demand.
    for (int i = 0; i < static_cast<int>(values_.size()); ++i)
        if (values_[i].uses > 0 && values_[i].code != kConst) computeValue(i);
    storeRest();
    code_.aluImm(Alu::kAdd, Width::k64, kRax, frame_.isWide ? 32 : 16);
    code_.alu(Alu::kCmp, Width::k64, kRax, frame_.usedBytes);
    code_.jump(Cond::kBelow, loop);
    return spills_;
}
