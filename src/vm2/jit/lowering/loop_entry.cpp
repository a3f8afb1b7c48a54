// Takes over from the interpreter in the middle of a loop, and gives back to it before loops that have not
// run by then.
#include <algorithm>

#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/frame_layout.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

void CodegenMIR::enterAlsoAt(const InterpretedFrame& running) {
    loopToEnter_ = running.codeOffset();
    if (running.code->returnsLeft && !method_.is(MethodInfo::kSetDxns))
        loopsNotRun_ = running.code->loopsNotRun();
}

void CodegenMIR::branchIfGoingOn(LabelId label) {
    if (loopToEnter_ == kFromStart) return;
    const Ref registers = b_.use(givenRegisters_, Kind::kWord);
    b_.jumpIf(b_.compare(MirOp::kNe, MirOp::kCompareInt, registers, b_.word(0)), true, label);
}

void CodegenMIR::beginInstruction(Op op) {
    if (op != Op::kLabel) return;
    if (std::ranges::binary_search(loopsNotRun_, state_->pc)) goBack();
    if (state_->pc != loopToEnter_) return;
    loopHead_ = newestLabel_;
    loopState_ = state_->values;
    for (uint32_t slot = 0; slot < loopState_.size(); ++slot) {
        if (!state_->isLive(slot)) loopState_[slot].killed = true;
    }
}

// The node replaces the interpreter's, and the variables take over what its registers hold; those forget it.
void CodegenMIR::goOn() {
    b_.bind(loopEntry_);
    const Ref left = b_.load(Kind::kLong, node(), kNodeNext);
    for (const int32_t field : {kNodeFile, kNodeXmlNamespace, kNodeNext})
        b_.store(node(), field, b_.load(Kind::kLong, left, field));
    b_.store(node(), kNodeLine, b_.load(Kind::kWord, left, kNodeLine));

    const Ref registers = b_.use(givenRegisters_, Kind::kWord);
    for (uint32_t slot = 0; slot < loopState_.size(); ++slot) {
        if (loopState_[slot].killed) continue;
        const Rep rep = loopState_[slot].rep();
        const int32_t place = static_cast<int32_t>(slot * sizeof(Value));
        Ref value = b_.load(kindOf(rep), registers, place);
        if (rep == Rep::kBoolean)
            value = b_.pure(MirOp::kShiftZeros, Kind::kWord, value, b_.word(Atom::kTagBits));
        if (isPointerRep(rep)) value = toPointer(value);
        const bool isNumber = formOf(slot) == Form::kDouble || formOf(slot) == Form::kCounter;
        define(slot, isNumber ? *numberFor(formOf(slot), value) : value);
        if (rep == Rep::kAtom || isPointerRep(rep)) b_.store(registers, place, b_.constant(Kind::kLong, 0));
    }
    b_.append(
        {.op = MirOp::kJump, .effect = Effect::kWrite, .variant = JumpWay::kIntoLoop, .number = loopHead_});
}

// To the interpreter, if the call has come from there. That takes the node off, and over what was begun in
// it.
void CodegenMIR::goBack() {
    const Ref registers = b_.use(givenRegisters_, Kind::kWord);
    const LabelId stay = b_.newLabel();
    b_.jumpIf(b_.compare(MirOp::kNe, MirOp::kCompareInt, registers, b_.word(0)), false, stay);
    const auto count = static_cast<uint32_t>(state_->values.size());
    for (uint32_t slot = 0; slot < count; ++slot) {
        const FrameValue& value = (*state_)[slot];
        if (!state_->isLive(slot) || value.killed) continue;
        const Ref held = useOf(slot, true);  // typed instructions take a Number for a double
        b_.store(registers, slot * sizeof(Value),
                 value.rep() == Rep::kNumber ? boxed(Form::kDouble, held) : box({held, value.rep()}));
    }
    b_.store(registers, count * sizeof(Value), b_.constant(Kind::kValue, Value::integer(state_->pc).bits()));
    closeLog();
    b_.control(MirOp::kReturn, b_.word(0));
    startBlock(stay);
}

}  // namespace ork2::jit
