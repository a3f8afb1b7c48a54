// Puts methods without branches into the middle of their callers' blocks.
//
// What the caller has in registers stays there, and what it has found out stays known. Whatever seldom
// happens leads to a detour: the receiver overrides the method, an argument is null, somebody hears of calls.
// That is a block aside, which calls the method and comes back behind its body.
#include <algorithm>

#include "vm2/jit/lowering/calls.h"
#include "vm2/jit/lowering/method_code.h"

namespace ork2::jit {

namespace {

bool branches(const BytecodeMethod& method) {
    int returns = 0;
    const bool jumps = anyInstruction(method, [&](Op op) {
        returns += op == Op::kReturnValue || op == Op::kReturnVoid;
        return (op >= Op::kIfNlt && op <= Op::kLookupSwitch) || op == Op::kLabel || op == Op::kThrow;
    });
    return jumps || returns != 1;
}

// What is made beside a detour may not take the last one's place in memory: the detour could still need that
// (mir/remaking.h).
bool callsOrMakes(const BytecodeMethod& method) {
    return anyInstruction(method, [](Op op) {
        const bool calls =
            op >= Op::kCall && op <= Op::kCallPropVoid && op != Op::kReturnVoid && op != Op::kReturnValue;
        return calls || op == Op::kNewObject || op == Op::kNewArray;
    });
}

}  // namespace

// Has everything since then stayed in one block, but for jumps to the label?
bool CallCode::isInOneBlock(Ref since, LabelId left) const {
    for (Ref ref = since; ref < b_.size(); ++ref) {
        const MirInstruction& record = b_[ref];
        const bool endsBlock =
            record.op == MirOp::kBlock || record.op == MirOp::kJump || record.op == MirOp::kJumpTable;
        if (endsBlock || (isBranch(record.op) && record.label() != left)) return false;
    }
    return true;
}

// As soon as nothing can lead to the call any more.
void CallCode::countCalls(BytecodeMethod& method, const std::vector<Ref>& uncounted) {
    if (isBare() && takenIn_->call.isInBlock()) {
        std::vector<Ref>& later = takenIn_->end.uncounted;
        later.insert(later.end(), uncounted.begin(), uncounted.end());
        return;
    }
    for (Ref env : uncounted) countCall(env);
    record(CallEvent::kWhole, method);
    if (isBare()) noteStore();
}

bool CallCode::takeIntoBlock(const EarlyCall& early, uint32_t receiver, BytecodeMethod& method) {
    if (branches(method)) return false;
    const Checkpoint start = checkpoint();
    const LabelId other = labelOfCall();
    ReplacedCall replaced = boundCall(method, early, receiver, {other});
    const MirBuilder::Mark mark = b_.mark();
    if (!isBare()) callIfWatched(other);
    const std::optional<EndInBlock> end =
        leaveToOthers(replaced, early, receiver, other) ? walkBody(replaced) : std::nullopt;
    if (!end || !isInOneBlock(mark.records, other)) return goBackTo(start), false;
    countCalls(method, end->uncounted);
    const bool hasResult = givesResult(early);
    Ref result = end->result;
    if (!isBare())
        result = addDetour(other, mark, hasResult ? result : 0, [&] { return callBound(early, receiver); });
    if (early.kind != EarlyCall::kConstructor)
        write(receiver, hasResult ? result : constantOf(Value::undefined(), Rep::kAtom));
    return true;
}

// A function that is found at run time. Its body has a node, for whatever may fail in it.
bool CallCode::takeFunctionIntoBlock(MethodInfo& function, const Called& called, uint32_t result,
                                     const std::function<Ref()>& otherwise) {
    BytecodeMethod* const method = smallMethod(&function);
    if (!method || function.is(MethodInfo::kBound) || called.constructs || called.through ||
        !hasRoomForNodes() || branches(*method) || callsOrMakes(*method)) {
        return false;
    }
    notePosition();  // for both ways
    const Checkpoint start = checkpoint();
    const LabelId other = b_.newLabel();
    const MirBuilder::Mark mark = b_.mark();
    const Ref object = functionObject(called, other),
              callee = environmentIfMet(function, called, object, vtableOf(object), other);
    callIfWatched(other);
    ReplacedCall replaced = callOfMet(*method, convertArguments(function, callee, called), callee, {other});
    replaced.canLeave = false;
    const std::optional<EndInBlock> end = walkBody(replaced, nodeAreaInside());
    if (!end || !isInOneBlock(mark.records, other)) return goBackTo(start), false;
    here_ = start.here;
    write(result, addDetour(other, mark, end->result, otherwise));
    return true;
}

// Answers with what the method's body or the call has given.
Ref CallCode::addDetour(LabelId call, const MirBuilder::Mark& mark, Ref given,
                        const std::function<Ref()>& otherwise) {
    const Ref result = given ? b_.append({.op = MirOp::kEither,
                                          .kind = b_[given].kind,
                                          .likelyDouble = b_[given].likelyDouble,
                                          .in = {given}})
                             : 0;
    const LabelId done = b_.newLabel();
    const auto jump = [&](JumpWay way, Ref input) {
        b_.append(
            {.op = MirOp::kJump, .effect = Effect::kWrite, .variant = way, .in = {input}, .number = done});
    };
    jump(JumpWay::kOverDetour, 0);
    b_.mir().detours.push_back({mark.records, call, done, result});
    const BlockKnowledge before = here_;
    b_.bindAgain(call, mark, true);
    const Ref called = otherwise();
    jump(JumpWay::kFromDetour, result ? called : 0);
    b_.bindAgain(done, mark);
    here_ = before;
    here_.storedStretch.reset();
    return result;
}

}  // namespace ork2::jit
