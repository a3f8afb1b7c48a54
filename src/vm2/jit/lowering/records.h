// Appends records to a method's MIR, and has what any of them may need: the method's environment, its node on
// the call stack, and whoever hears of calls.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "vm2/core/core.h"
#include "vm2/core/method.h"
#include "vm2/exec/env.h"
#include "vm2/exec/verifier/code_sink.h"
#include "vm2/jit/lowering/block_knowledge.h"
#include "vm2/jit/lowering/known_objects.h"
#include "vm2/jit/lowering/taken_in.h"
#include "vm2/jit/mir/builder.h"
#include "vm2/jit/routines.h"

namespace ork2::jit {

class RecordCode : public CodeSink {
  public:
    bool hasGivenUp() const override;
    void emitDebugFile(String* name) override;
    void emitDebugLine(uint32_t line) override;

  protected:
    using Inputs = std::array<Ref, MirInstruction::kMaxInputs>;

    RecordCode(MethodInfo& method, Toplevel* toplevel, MirBuilder& builder, TakenIn* taken);

    Ref append(const MirInstruction& record);
    Ref withRoutine(MirOp op, Routine routine, Inputs inputs, int64_t number = 0);
    Ref call(Routine routine, Inputs inputs, int64_t number = 0) {
        return withRoutine(MirOp::kCall, routine, inputs, number);
    }
    void callIfSet(Ref flags, Routine routine);
    Ref coreField(Kind kind, const void* field);
    void jumpUnlessEqual(Ref word, Ref expected, LabelId other);
    void notePosition();

    // --- The environment, and the node on the call stack

    Ref env();
    Ref ownVTable();
    Ref ownToplevel();
    FrameArea nodeArea() const;
    FrameArea nodeAreaInside() const { return nodeInside(nodeArea()); }
    Ref node();
    void pushNode();
    void popNode();
    void countCall(Ref env);

    // --- In the code of a caller

    bool isBare() const;
    bool canLeave() const { return !isBare() || takenIn_->canLeave; }  // to a call, which begins anew
    LabelId labelOfCall();  // to make it after all: a bare body leaves to its own
    void leaveIf(Ref condition);
    void noteStore();

    // --- Who hears of calls (recording.cpp)

    void record(CallEvent event) { record(event, method_); }
    void record(CallEvent event, MethodInfo& method);
    void announceEntry();
    void announceExit();
    void closeLog();
    void reopenLog();
    void noteTurn();
    bool canTakeIn(const MethodInfo& callee) const;
    void callIfWatched(LabelId label);

    MethodInfo& method_;
    Toplevel* const toplevel_;
    OrkCore& core_;
    const FrameState* state_ = nullptr;
    MirBuilder& b_;
    KnownObjects known_;
    BlockKnowledge here_;
    TakenIn* const takenIn_;
    uint32_t envVariable_ = 0;
    std::vector<uint32_t> rangeEdges_;  // the offsets at which protected ranges begin or end
};

}  // namespace ork2::jit
