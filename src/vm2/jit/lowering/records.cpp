#include "vm2/jit/lowering/records.h"

#include <algorithm>

#include "vm2/core/pool.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/frame_layout.h"

namespace ork2::jit {

namespace {

constexpr Ref kMaxRecords = 1 << 20;

}  // namespace

RecordCode::RecordCode(MethodInfo& method, Toplevel* toplevel, MirBuilder& builder, TakenIn* taken)
    : method_(method),
      toplevel_(toplevel),
      core_(*method.pool->core),
      b_(builder),
      known_(method),
      takenIn_(taken) {}

bool RecordCode::hasGivenUp() const {
    return b_.size() > kMaxRecords || (takenIn_ && takenIn_->isUnfit);
}

Ref RecordCode::append(const MirInstruction& record) {
    if (mayThrow(record.effect)) {
        if (isBare()) takenIn_->isUnfit = true;
        notePosition();
    }
    return b_.append(record);
}

Ref RecordCode::withRoutine(MirOp op, Routine routine, Inputs inputs, int64_t number) {
    const RoutineInfo& info = routineInfo(routine);
    return append({.op = op,
                   .kind = info.result,
                   .effect = info.effect,
                   .routine = routine,
                   .in = inputs,
                   .number = number});
}

void RecordCode::callIfSet(Ref flags, Routine routine) {
    withRoutine(MirOp::kIfEqual, routine, {flags, b_.constant(b_[flags].kind, 0)});
}

Ref RecordCode::coreField(Kind kind, const void* field) {
    return b_.load(kind, 0, toWord(field));
}

void RecordCode::jumpUnlessEqual(Ref word, Ref expected, LabelId other) {
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, word, expected), false, other);
}

// Before what may throw, the node learns which handlers protect it.
void RecordCode::notePosition() {
    if (rangeEdges_.empty()) return;
    const auto stretch =
        static_cast<size_t>(std::ranges::upper_bound(rangeEdges_, state_->pc) - rangeEdges_.begin());
    if (std::exchange(here_.storedStretch, stretch) != stretch)
        b_.store(node(), kNodePosition, b_.word(state_->pc));
}

// --- The environment, and the node on the call stack

Ref RecordCode::env() {
    if (here_.env) return here_.env;
    const MethodEnv* only = known_.environmentOf(method_);
    return here_.env = only ? b_.word(toWord(only)) : b_.use(envVariable_, Kind::kWord);
}

Ref RecordCode::ownVTable() {
    return b_.loadFixed(env(), Layout::kEnvVTable);
}

Ref RecordCode::ownToplevel() {
    return known_.hasOneEnvironment() ? b_.word(toWord(toplevel_))
                                      : b_.loadFixed(ownVTable(), Layout::kVTableToplevel);
}

FrameArea RecordCode::nodeArea() const {
    for (const TakenIn* around = takenIn_; around; around = around->outer) {
        if (around->node) return *around->node;
    }
    return FrameArea::kCallStackNode;
}

Ref RecordCode::node() {
    return b_.area(nodeArea(), sizeof(CompiledFrame));
}

void RecordCode::pushNode() {
    b_.remark("    alloc CallStackNode\n");
    b_.store(node(), kNodeNext, coreField(Kind::kLong, &core_.callStack));
    b_.store(node(), kNodeFile, b_.constant(Kind::kLong, 0));
    b_.store(node(), kNodeLine, b_.constant(Kind::kLong, 0));
    b_.store(0, toWord(&core_.callStack), b_.pure(MirOp::kUintToLong, Kind::kLong, node()));
    countCall(env());
    if (!method_.is(MethodInfo::kSetDxns)) return;
    b_.remark("    init dxns\n");
    const Ref scope = b_.loadFixed(env(), Layout::kEnvScope);
    b_.store(node(), kNodeXmlNamespace, b_.load(Kind::kLong, scope, Layout::kScopeXmlNamespace));
}

void RecordCode::popNode() {
    b_.store(0, toWord(&core_.callStack), b_.load(Kind::kLong, node(), kNodeNext));
}

void RecordCode::countCall(Ref env) {
    b_.count(env, Layout::kEnvInvocations);
}

// --- In the code of a caller

bool RecordCode::isBare() const {
    return takenIn_ && !takenIn_->node;
}

LabelId RecordCode::labelOfCall() {
    return isBare() ? takenIn_->call.exits.other : b_.newLabel();
}

void RecordCode::leaveIf(Ref condition) {
    if (!takenIn_->canLeave) takenIn_->isUnfit = true;
    b_.jumpIf(condition, true, labelOfCall());
}

void RecordCode::noteStore() {
    for (TakenIn* around = takenIn_; around; around = around->outer) around->canLeave = false;
}

// --- Debugging

void RecordCode::emitDebugFile(String* name) {
    if (isBare()) return;
    b_.store(node(), kNodeFile, b_.constant(Kind::kLong, toWord(name)));
}

void RecordCode::emitDebugLine(uint32_t line) {
    if (isBare()) return;
    b_.store(node(), kNodeLine, b_.word(line));
    callIfSet(b_.pure(MirOp::kOr, Kind::kLong, coreField(Kind::kLong, &core_.debugger),
                      coreField(Kind::kLong, &core_.hooks)),
              Routine::kDebugLine);
}

}  // namespace ork2::jit
