// Tells of calls, or writes them down (vm2/exec/call_recorder.h).
#include "vm2/exec/call_recorder.h"
#include "vm2/jit/lowering/method_code.h"
#include "vm2/jit/lowering/records.h"

namespace ork2::jit {

namespace {

bool hasLines(const MethodInfo& method) {
    return anyInstruction(method, [](Op op) { return op == Op::kDebugLine; });
}

}  // namespace

// If somebody wants that.
void RecordCode::record(CallEvent event, MethodInfo& method) {
    if (!b_.mir().recorder) return;
    const Routine routine = event == CallEvent::kEntry  ? Routine::kEnter
                            : event == CallEvent::kExit ? Routine::kExit
                                                        : Routine::kOpenLog;
    append({.op = MirOp::kRecordCall,
            .effect = routineInfo(routine).effect,
            .variant = event,
            .routine = routine,
            .number = toWord(&method)});
    if (event == CallEvent::kExit && takenIn_) reopenLog();
}

// Who hears of a method's lines wants to know in which call they are.
void RecordCode::announceEntry() {
    CallRecorder* const recorder = CallRecorder::alone(core_);
    if (recorder && !hasLines(method_)) b_.mir().recorder = recorder;
    record(CallEvent::kEntry);
    const Ref attention = coreField(Kind::kWord, &core_.attention);
    if (b_.mir().recorder) return callIfSet(attention, Routine::kAttend);
    callIfSet(b_.pure(MirOp::kOr, Kind::kLong, b_.pure(MirOp::kUintToLong, Kind::kLong, attention),
                      coreField(Kind::kLong, &core_.hooks)),
              Routine::kEnter);
}

void RecordCode::announceExit() {
    record(CallEvent::kExit);
    if (!b_.mir().recorder) callIfSet(coreField(Kind::kLong, &core_.hooks), Routine::kExit);
}

void RecordCode::closeLog() {
    if (const CallRecorder* recorder = b_.mir().recorder)
        b_.store(0, toWord(&recorder->log.left), b_.constant(Kind::kLong, 0));
}

// A method has just returned.
void RecordCode::reopenLog() {
    const CallRecorder* recorder = b_.mir().recorder;
    if (!recorder) return;
    const Ref left = b_.load(Kind::kWord, 0, toWord(&recorder->log.callersLeft));
    b_.store(0, toWord(&recorder->log.left.now), left);
    b_.store(0, toWord(&recorder->log.left.afterTurn), left);
}

void RecordCode::noteTurn() {
    const CallRecorder* recorder = b_.mir().recorder;
    if (!recorder) return;
    const CallRecorder::Log::Left& left = recorder->log.left;
    b_.store(0, toWord(&left.now), b_.load(Kind::kWord, 0, toWord(&left.afterTurn)));
    b_.store(0, toWord(&left.afterTurn), b_.word(0));
}

// The record of a method without a node comes when it is over, so there can be none inside.
bool RecordCode::canTakeIn(const MethodInfo& callee) const {
    return !b_.mir().recorder || (!isBare() && !hasLines(callee));
}

void RecordCode::callIfWatched(LabelId label) {
    const CallObserver* const recorder = b_.mir().recorder;
    const Ref hooks = coreField(Kind::kLong, &core_.hooks),
              known = b_.constant(Kind::kLong, toWord(recorder));
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareInt, hooks, known), false, label);
}

}  // namespace ork2::jit
