// What a compiled method does before its first instruction.
#include <algorithm>

#include "memory/references.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/compiler.h"
#include "vm2/jit/frame_layout.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

void CodegenMIR::prologue(const FrameState& state) {
    state_ = &state;
    Mir& mir = b_.mir();
    here_ = BlockKnowledge(state.values.size());
    tendToDouble_.resize(here_.held.size());
    if (inlining_) return beginInlined();
    mir.envVariable = envVariable_ = static_cast<uint32_t>(here_.held.size());
    firstAnswer_ = mir.envVariable + 1;
    mir.variableCount = firstAnswer_ + static_cast<uint32_t>(forms_.size());
    mir.thrownVariable = state.stackBase;

    const LabelId entered = b_.newLabel();
    receiveArguments(entered);
    if (method_.is(MethodInfo::kSetsSlotDefaults)) applySlotDefaults();
    b_.remark("    debug_enter\n");
    announceEntry();
    if (loopToEnter_ != kFromStart) startBlock(entered);
    if (!method_.exceptions) return branchIfGoingOn(loopEntry_);

    for (const ExceptionHandler& handler : method_.exceptions->handlers()) {
        rangeEdges_.insert(rangeEdges_.end(), {handler.from, handler.to});
    }
    std::ranges::sort(rangeEdges_);
    b_.remark("    exception setup\n");
    b_.control(MirOp::kProtect);
    startBlock(b_.newLabel());
    branchIfGoingOn(loopEntry_);
}

// --- Taking over from the interpreter, in the middle of a loop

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

// To the interpreter, if the call has come from there.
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
    popNode();
    closeLog();
    b_.control(MirOp::kReturn, b_.word(0));
    startBlock(stay);
}

void CodegenMIR::countCall(Ref env) {
    b_.count(env, Layout::kEnvInvocations);
}

void CodegenMIR::pushNode() {
    b_.remark("    alloc CallStackNode\n");
    b_.store(node(), kNodeNext, coreField(Kind::kLong, &core_.callStack));
    b_.store(node(), kNodeFile, b_.constant(Kind::kLong, 0));
    b_.store(node(), kNodeLine, b_.constant(Kind::kLong, 0));
    b_.store(0, ::toWord(&core_.callStack), b_.pure(MirOp::kUintToLong, Kind::kLong, node()));
    countCall(env());
    if (!method_.is(MethodInfo::kSetDxns)) return;
    b_.remark("    init dxns\n");
    const Ref scope = b_.loadFixed(env(), Layout::kEnvScope);
    b_.store(node(), kNodeXmlNamespace, b_.load(Kind::kLong, scope, Layout::kScopeXmlNamespace));
}

void CodegenMIR::popNode() {
    b_.store(0, ::toWord(&core_.callStack), b_.load(Kind::kLong, node(), kNodeNext));
}

Ref CodegenMIR::defaultOf(int32_t parameter) {
    return constantOf(Value::of(method_.defaultValue(parameter)), method_.paramRep(parameter));
}

// The type keeps the values alive. What a subclass has put into a slot before it calls this initializer stays
// counted, so a full collection has to free it.
void CodegenMIR::applySlotDefaults() {
    const Traits& type = *method_.declaringTraits;
    for (const auto& slot : Layout::slotDefaults(type)) {
        const Atom value = slot.value;
        if (value.isString()) stopCounting(*value.string());
        if (value.isNamespace()) stopCounting(*value.ns());
        b_.store(slotBase(read(0), &type), slot.offset,
                 slot.rep == Rep::kAtom ? b_.word(value.word()) : constantOf(Value::of(value), slot.rep));
    }
}

Ref CodegenMIR::incoming(Incoming which) {
    return b_.append({.op = MirOp::kArg, .kind = Kind::kWord, .number = static_cast<int64_t>(which)});
}

// Who goes on from the interpreter has them, and jumps to `entered`.
void CodegenMIR::receiveArguments(LabelId entered) {
    b_.remark("    define incoming args\n");
    here_.env = incoming(Incoming::kEnv);
    const Ref argc = incoming(Incoming::kArgumentCount), args = incoming(Incoming::kArguments);
    pushNode();
    findOwnTexts();
    if (loopToEnter_ != kFromStart) {
        loopEntry_ = b_.newLabel();
        givenRegisters_ = b_.mir().variableCount++;
        const Ref isGiven = b_.compare(MirOp::kEq, MirOp::kCompareInt, argc, b_.word(kGoesOn));
        b_.def(givenRegisters_, b_.pure(MirOp::kMul, Kind::kWord, isGiven, args));
        branchIfGoingOn(entered);
    }

    for (int32_t i = 0; i <= method_.paramCount; ++i) {
        const Rep rep = method_.paramRep(i);
        b_.remark(i > method_.requiredCount() ? "    init optional param %d\n" : "    param %d\n", i);
        MirInstruction load{.op = MirOp::kLoad,
                            .kind = kindOf(rep),
                            .in = {args},
                            .number = static_cast<int64_t>(i * sizeof(Value))};
        if (i > method_.requiredCount()) {
            load.op = MirOp::kOptionalArg;
            load.in = {args, argc, defaultOf(i)};
        }
        Ref argument = b_.append(load);
        // A caller that knows the receiver only as Object or by an interface passes it as a Value.
        if (i == 0 && isPointerRep(rep))
            argument = b_.pure(MirOp::kAnd, Kind::kWord, argument, b_.word(~Atom::kTagMask));
        write(i, argument);
    }

    uint32_t local = method_.paramCount + 1;
    if (leaveRestInPlace(local, argc, args)) {
        ++local;
    } else if (method_.is(MethodInfo::kNeedRest) || method_.is(MethodInfo::kNeedArguments)) {
        b_.remark(method_.is(MethodInfo::kNeedRest) ? "    create rest\n" : "    create arguments\n");
        write(local++, call(Routine::kExtraArguments, {argc, args}));
    }
    for (; local < state_->localCount; ++local) emitConst(local, Value::undefined(), Rep::kAtom);
}

void CodegenMIR::callWithValues() {
    b_.mir().variableCount = 1;  // the environment alone, which lies where a node would begin
    b_.area(FrameArea::kCallStackNode, sizeof(MethodEnv*));
    here_.env = incoming(Incoming::kEnv);
    const Ref args = incoming(Incoming::kArguments);
    std::vector<Ref> converted;
    for (int32_t i = 0; i <= method_.paramCount; ++i) {
        const Ref value = b_.load(Kind::kValue, args, i * sizeof(Value));
        converted.push_back(coerce({value, Rep::kAtom}, method_.paramType(i)));
    }
    pass(converted);
    const Rep result = method_.returnRep;
    b_.control(MirOp::kReturn, box({callMethod(here_.env, method_.paramCount, result), result}));
}

}  // namespace ork2::jit
