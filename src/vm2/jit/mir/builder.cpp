#include "vm2/jit/mir/builder.h"

#include <algorithm>

#include "memory/region.h"
#include "vm2/core/print_writer.h"
#include "vm2/jit/mir/listing.h"
#include "vm2/jit/routines.h"

namespace ork2::jit {

namespace {

constexpr int kRecordsCompared = 21;  // keeps the search short in long blocks

constexpr bool isCompare(MirOp op) {
    return op == MirOp::kCompareInt || op == MirOp::kCompareUint || op == MirOp::kCompareReal;
}

constexpr bool isOutcome(MirOp op) {
    return op == MirOp::kEq || op == MirOp::kNe || op == MirOp::kLt || op == MirOp::kLe;
}

constexpr bool commutes(MirOp op) {
    return op == MirOp::kAdd || op == MirOp::kMul || op == MirOp::kAnd || op == MirOp::kOr ||
           op == MirOp::kXor;
}

std::optional<uint32_t> foldWords(MirOp op, uint32_t a, uint32_t b) {
    switch (op) {
        case MirOp::kAdd:
            return a + b;
        case MirOp::kSub:
            return a - b;
        case MirOp::kMul:
            return a * b;
        case MirOp::kAnd:
            return a & b;
        case MirOp::kOr:
            return a | b;
        case MirOp::kXor:
            return a ^ b;
        case MirOp::kShiftLeft:
            return a << (b & 31);
        default:
            return std::nullopt;
    }
}

bool leavesWordAlone(MirOp op, uint32_t b) {
    switch (op) {
        case MirOp::kAdd:
        case MirOp::kSub:
        case MirOp::kOr:
        case MirOp::kXor:
        case MirOp::kShiftLeft:
        case MirOp::kShiftRight:
        case MirOp::kShiftZeros:
            return b == 0;
        case MirOp::kAnd:
            return b == UINT32_MAX;
        default:
            return false;
    }
}

}  // namespace

MirBuilder::MirBuilder(bool reuse, PrintWriter* listing) : reuse_(reuse), listing_(listing) {
    constexpr size_t kUsualRecords = 128;
    mir_.records.reserve(kUsualRecords);
    olderOfSameOp_.reserve(kUsualRecords);
    mir_.records.emplace_back();
    olderOfSameOp_.push_back(0);
}

Ref MirBuilder::findEqual(const MirInstruction& record) const {
    if (record.op == MirOp::kObjectIn || record.op == MirOp::kObjectOf) {
        const auto known = answers_.find(record.in[0]);
        if (known != answers_.end() && known->second.first == record) return known->second.second;
    }
    const Ref floor = record.effect == Effect::kRead ? std::max(blockStart_, lastWrite_) : blockStart_;
    Ref candidate = newestOf_[static_cast<size_t>(record.op)];
    for (int i = 0; i < kRecordsCompared && candidate > floor; ++i) {
        if (mir_[candidate] == record) return candidate;
        candidate = olderOfSameOp_[candidate];
    }
    return 0;
}

bool MirBuilder::changesObjects(const MirInstruction& record) const {
    if (record.op == MirOp::kStore) return mir_[record.in[0]].op != MirOp::kArea;
    return record.effect == Effect::kOnce || record.effect == Effect::kCall ||
           (record.effect == Effect::kWrite &&
            (record.op == MirOp::kCall || record.op == MirOp::kSetAtom || record.op == MirOp::kSetPointer));
}

Ref MirBuilder::append(const MirInstruction& record) {
    assert(record.routine == Routine::kNone || fitsRoutine(mir_, record));
    const bool reusable =
        reuse_ && isReused(record.effect) && record.op != MirOp::kUse && !isCompare(record.op);
    if (const Ref equal = reusable ? findEqual(record) : 0) {
        ++reuseCount_;
        if (listing_) listing_->format("        \tcse   @%d\n", equal);
        return equal;
    }
    const Ref ref = mir_.end();
    mir_.records.push_back(record);
    Ref& newest = newestOf_[static_cast<size_t>(record.op)];
    olderOfSameOp_.push_back(newest);
    if (reusable) newest = ref;
    if (changesObjects(record)) lastWrite_ = ref;
    if (listing_) {
        formatIns(listing_->format("       @%d\t", ref), mir_, ref);
        listing_->writeChar('\n');
    }
    return ref;
}

MirBuilder::Mark MirBuilder::mark() const {
    return {mir_.end(),         mir_.labels.size(), mir_.tables.size(), mir_.detours.size(),
            mir_.variableCount, newestOf_,          blockStart_,        lastWrite_};
}

void MirBuilder::rewind(const Mark& mark) {
    mir_.records.resize(mark.records);
    answers_.erase(answers_.lower_bound(mark.records), answers_.end());
    olderOfSameOp_.resize(mark.records);
    mir_.labels.resize(mark.labels);
    mir_.tables.resize(mark.tables);
    mir_.detours.resize(mark.detours);
    mir_.variableCount = mark.variableCount;
    newestOf_ = mark.newestOf;
    blockStart_ = mark.blockStart;
    lastWrite_ = mark.lastWrite;
    remark("        \ttaken back to @%d\n", static_cast<int32_t>(mark.records));
}

void MirBuilder::remark(const char* pattern, int32_t number) {
    if (listing_) listing_->format(pattern, number);
}

Ref MirBuilder::area(FrameArea area, uint32_t sizeNeeded) {
    uint32_t& size = mir_.areaSizes[static_cast<size_t>(area)];
    size = std::max(size, sizeNeeded);
    return append({.op = MirOp::kArea, .kind = Kind::kWord, .number = static_cast<int64_t>(area)});
}

std::optional<int64_t> MirBuilder::constantOf(Ref ref) const {
    if (mir_[ref].op != MirOp::kImm) return std::nullopt;
    return mir_[ref].number;
}

// --- Operations

Ref MirBuilder::fold(MirOp op, Kind kind, Ref a, Ref b) {
    const std::optional<int64_t> left = constantOf(a), right = constantOf(b);
    if (kind == Kind::kWord && right) {
        const auto second = static_cast<uint32_t>(*right);
        if (leavesWordAlone(op, second)) return a;
        const auto folded = left ? foldWords(op, static_cast<uint32_t>(*left), second) : std::nullopt;
        return folded ? word(*folded) : 0;
    }
    if (!left || b) return 0;
    const int64_t asSigned = mir_[a].kind == Kind::kWord ? static_cast<int32_t>(*left) : *left;
    switch (op) {
        case MirOp::kIntToLong:
            return constant(kind, static_cast<uint64_t>(asSigned));
        case MirOp::kUintToLong:
            return constant(kind, static_cast<uint64_t>(*left));
        case MirOp::kLowWord:
            return word(static_cast<uint32_t>(*left));
        case MirOp::kIntToReal:
            return real(static_cast<double>(asSigned));
        case MirOp::kUintToReal:
            return real(static_cast<double>(*left));
        case MirOp::kNeg:
            return kind == Kind::kDouble ? real(-std::bit_cast<double>(*left)) : 0;
        default:
            return 0;
    }
}

Ref MirBuilder::pure(MirOp op, Kind kind, Ref a, Ref b) {
    if (commutes(op) && constantOf(a)) std::swap(a, b);
    if (const Ref folded = fold(op, kind, a, b)) return folded;
    return append({.op = op, .kind = kind, .in = {a, b}});
}

// A known address becomes a part of the displacement.
void MirBuilder::fixAddress(Ref& base, int64_t& displacement) const {
    const std::optional<int64_t> known = constantOf(base);
    if (!known || !*known) return;
    displacement += *known;
    base = 0;
}

// At a known address it is read at once, unless it has not been set yet.
Ref MirBuilder::loadFixed(Ref base, int64_t displacement, bool leadsToScope) {
    const std::optional<int64_t> known = constantOf(base);
    const uint32_t value =
        known && *known ? *fromWord<uint32_t>(static_cast<uint32_t>(*known + displacement)) : 0;
    if (value) return word(value);
    if (!leadsToScope) return load(Kind::kWord, base, displacement, Effect::kPure);
    fixAddress(base, displacement);
    return append(
        {.op = MirOp::kLoad, .kind = Kind::kWord, .variant = true, .in = {base}, .number = displacement});
}

Ref MirBuilder::load(Kind kind, Ref base, int64_t displacement, Effect effect) {
    fixAddress(base, displacement);
    const MirInstruction& last = mir_[lastWrite_];
    if (reuse_ && lastWrite_ > blockStart_ && last.op == MirOp::kStore && last.in[0] == base &&
        last.number == displacement && mir_[last.in[1]].kind == kind) {
        return last.in[1];
    }
    return append({.op = MirOp::kLoad, .kind = kind, .effect = effect, .in = {base}, .number = displacement});
}

void MirBuilder::store(Ref base, int64_t displacement, Ref value) {
    fixAddress(base, displacement);
    append({.op = MirOp::kStore, .effect = Effect::kWrite, .in = {base, value}, .number = displacement});
}

void MirBuilder::count(Ref base, int64_t displacement) {
    fixAddress(base, displacement);
    append({.op = MirOp::kIncrease, .effect = Effect::kWrite, .in = {base}, .number = displacement});
}

void MirBuilder::def(uint32_t variable, Ref value) {
    append({.op = MirOp::kDef, .effect = Effect::kWrite, .in = {value}, .number = variable});
}

Ref MirBuilder::use(uint32_t variable, Kind kind) {
    return append({.op = MirOp::kUse, .kind = kind, .number = variable});
}

// A compare leaves the processor's flags, so each stands directly before its one reader.
Ref MirBuilder::compare(MirOp op, MirOp compare, Ref a, Ref b) {
    return append({.op = op, .kind = Kind::kWord, .in = {append({.op = compare, .in = {a, b}})}});
}

// --- Control

LabelId MirBuilder::newLabel() {
    mir_.labels.push_back(0);
    return static_cast<LabelId>(mir_.labels.size() - 1);
}

void MirBuilder::control(MirOp op, Ref input, int64_t number) {
    append({.op = op, .effect = Effect::kWrite, .in = {input}, .number = number});
}

void MirBuilder::bind(LabelId label, bool isSeldom) {
    mir_.labels[label] = blockStart_ = mir_.end();
    append({.op = MirOp::kBlock, .effect = Effect::kWrite, .variant = isSeldom, .number = label});
}

// But not what memory holds.
void MirBuilder::bindAgain(LabelId label, const Mark& mark, bool isSeldom) {
    bind(label, isSeldom);
    newestOf_ = mark.newestOf;
    lastWrite_ = blockStart_;
    blockStart_ = mark.blockStart;
}

void MirBuilder::jump(LabelId label) {
    control(MirOp::kJump, 0, label);
}

// The generator makes one of such a record and the jump behind it.
Ref MirBuilder::askAgain(Ref condition) {
    const MirInstruction question = mir_[condition];
    if (question.op != MirOp::kAnyCompare && question.op != MirOp::kTextEqual &&
        question.op != MirOp::kValueToBool) {
        return condition;
    }
    forget(condition);
    return append(question);
}

void MirBuilder::jumpIf(Ref condition, bool sense, LabelId label) {
    if (const std::optional<int64_t> known = constantOf(condition)) {
        if ((*known != 0) == sense) jump(label);
        return;
    }
    const MirInstruction outcome = mir_[condition];
    if (outcome.op == MirOp::kXor && constantOf(outcome.in[1]) == 1 && isOutcome(mir_[outcome.in[0]].op))
        return jumpIf(outcome.in[0], !sense, label);
    const auto on = [&](MirInstruction compare, MirOp whenTrue, MirOp whenFalse) {
        control(sense ? whenTrue : whenFalse, append(compare), label);
    };
    switch (outcome.op) {
        case MirOp::kEq:
            return on(mir_[outcome.in[0]], MirOp::kJumpEq, MirOp::kJumpNe);
        case MirOp::kLt:
            return on(mir_[outcome.in[0]], MirOp::kJumpLt, MirOp::kJumpNlt);
        case MirOp::kLe:
            return on(mir_[outcome.in[0]], MirOp::kJumpLe, MirOp::kJumpNle);
        case MirOp::kNe:
            // For a NaN "ne" is 0, but "jne" jumps.
            if (mir_[outcome.in[0]].op == MirOp::kCompareReal) break;
            return on(mir_[outcome.in[0]], MirOp::kJumpNe, MirOp::kJumpEq);
        default:
            break;
    }
    on({.op = MirOp::kCompareInt, .in = {condition, word(0)}}, MirOp::kJumpNe, MirOp::kJumpEq);
}

void MirBuilder::jumpTable(Ref index, std::vector<LabelId> targets) {
    mir_.tables.push_back(std::move(targets));
    control(MirOp::kJumpTable, index, static_cast<int64_t>(mir_.tables.size() - 1));
}

}  // namespace ork2::jit
