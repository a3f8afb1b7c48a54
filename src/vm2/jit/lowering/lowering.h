// The compiler's front end: turns the verifier's walk into MIR.
//
// It is a chain of classes, each of which uses those before it and answers the verifier for its own subject:
//
//   RecordCode  records.h   appends records; has the environment, the call-stack node, and who hears of calls
//   ValueCode   values.h    converts values, and computes with them
//   FrameCode   frame.h     locals, scopes and operands; blocks and jumps
//   ObjectCode  objects.h   slots, properties, elements, and loops over objects
//   CallCode    calls.h     calls, and small methods that are taken into the code of their caller
//   CodegenMIR              how a method begins and ends
//
// Whatever guesses what it will meet does so with a Guess (guess.h); taken_in.h has the records of methods
// that are put into their callers' code.
#pragma once

#include <span>
#include <vector>

#include "vm2/jit/compiler.h"
#include "vm2/jit/lowering/calls.h"

namespace ork2::jit {

class CodegenMIR final : public CallCode {
  public:
    CodegenMIR(MethodInfo& method, Toplevel* toplevel, MirBuilder& builder, TakenIn* taken = nullptr)
        : CallCode(method, toplevel, builder, taken) {}

    // Before a walk: of the environment that the method runs in, or of its caller's code.
    void learnFrom(const MethodEnv& env) { known_.learnFrom(env); }
    void learnFrom(const KnownObjects& caller) { known_.learnFrom(caller); }
    // Also before it: the method can be entered too where this call is (compiler.h).
    void enterAlsoAt(const InterpretedFrame& running);
    // And what an earlier walk has found out about the locals.
    void layOut(std::vector<VariableForm> forms) { forms_ = std::move(forms); }

    // In place of a walk: code that converts a row of Values and calls the method.
    void callWithValues();

    void prologue(const FrameState& state) override;
    void beginInstruction(Op op) override;
    void emitReturn(uint32_t slot) override;
    void epilogue(std::span<const TargetId> handlers) override;

  private:
    // --- Entry (entry.cpp)

    Ref incoming(Incoming which);
    void receiveArguments(LabelId entered);
    Ref defaultOf(int32_t parameter);
    void applySlotDefaults();
    void beginTakenIn();
    void receiveRow(uint32_t local);
    void returnTakenIn(uint32_t slot);

    // --- From the interpreter into a loop (loop_entry.cpp)

    void branchIfGoingOn(LabelId label);
    void goOn();
    void goBack();

    static constexpr uint32_t kFromStart = UINT32_MAX;

    uint32_t loopToEnter_ = kFromStart, givenRegisters_ = 0;  // a variable: their address, or 0
    std::vector<uint32_t> loopsNotRun_;                       // by then; in order
    std::vector<FrameValue> loopState_;                       // of the live slots there, and nothing else
    LabelId loopEntry_ = 0, loopHead_ = 0;
};

}  // namespace ork2::jit
