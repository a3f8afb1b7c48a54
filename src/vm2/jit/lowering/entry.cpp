// What a compiled method does before its first instruction, and how it returns.
#include <algorithm>

#include "memory/references.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

// Sets up the state a method body is compiled against and emits how arguments, locals and results
// pass in and out. `prologue` comes first, since the other steps rely on its `state_` and its
// fresh `here_`. It then takes one of two ways: a method with its own entry loads its arguments
// from memory, while one taken into a caller starts from the caller's records. Returns part in the
// same way, into a real return or a result handed over inside the caller. A method entered at a
// loop has a second path that skips the loading of arguments, and `epilogue` completes it after
// the body.
void CodegenMIR::prologue(const FrameState& state) {
    state_ = &state;
    Mir& mir = b_.mir();
    here_ = BlockKnowledge(state.values.size());
    tendToDouble_.resize(here_.held.size());
    if (takenIn_) return beginTakenIn();
    // Variables are numbered by slot, then comes the environment, then one answer for each entry
    // of `forms_`. With 10 slots and 3 forms, the environment is variable 10, the answers are 11
    // to 13 and the count is 14.
    mir.envVariable = envVariable_ = static_cast<uint32_t>(here_.held.size());
    firstAnswer_ = mir.envVariable + 1;
    mir.variableCount = firstAnswer_ + static_cast<uint32_t>(forms_.size());
    // A handler finds the thrown value as its first operand, because variables and slots have the
    // same numbers here.
    mir.thrownVariable = state.stackBase;

    const LabelId entered = b_.newLabel();
    receiveArguments(entered);
    if (method_.is(MethodInfo::kSetsSlotDefaults)) applySlotDefaults();
    b_.remark("    debug_enter\n");
    announceEntry();
    // Both paths meet here, behind the slot defaults and the announcement, so going on from the
    // interpreter repeats neither. Binding the label forgets what the block knew; the locals are
    // in their variables by then.
    if (loopToEnter_ != kFromStart) startBlock(entered);
    if (!method_.exceptions) return branchIfGoingOn(loopEntry_);

    // Both ends of a range count as edges. Handlers over 10 to 40 and 20 to 30 give 10, 20, 30, 40
    // after sorting; equal edges stay in the list twice.
    for (const ExceptionHandler& handler : method_.exceptions->handlers()) {
        rangeEdges_.insert(rangeEdges_.end(), {handler.from, handler.to});
    }
    std::ranges::sort(rangeEdges_);
    b_.remark("    exception setup\n");
    b_.control(MirOp::kProtect);
    startBlock(b_.newLabel());
    // The jump into the loop waits until after `kProtect`, so that a run that goes on from the
    // interpreter has passed it too.
    branchIfGoingOn(loopEntry_);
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
        // Multiplying by the comparison's 0 or 1 leaves `args` when the count is the mark
        // `kGoesOn`, and 0 in an ordinary call. The variable is thus defined on both paths.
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
        // Index 0 is the receiver. With one required parameter of three, 0 and 1 are plain loads,
        // while 2 and 3 choose between the caller's value and the default by `argc`.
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
    const bool isFromStart = loopToEnter_ == kFromStart;  // else the interpreter has made an Array
    if (isFromStart && leaveRestInPlace(local, argc, args)) {
        // `leaveRestInPlace` has written the slot itself, with the address of the first element.
        ++local;
    } else if (method_.is(MethodInfo::kNeedRest) || method_.is(MethodInfo::kNeedArguments)) {
        b_.remark(method_.is(MethodInfo::kNeedRest) ? "    create rest\n" : "    create arguments\n");
        write(local++, call(Routine::kExtraArguments, {argc, args}));
    }
    for (; local < state_->localCount; ++local) emitConst(local, Value::undefined(), Rep::kAtom);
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
        // The receiver is read from local 0, so the arguments have to be written before this runs.
        b_.store(slotBase(read(0), &type), slot.offset,
                 slot.rep == Rep::kAtom ? b_.word(value.word()) : constantOf(Value::of(value), slot.rep));
    }
}

void CodegenMIR::callWithValues() {
    b_.mir().variableCount = 1;  // the environment alone, which lies where a node would begin
    b_.area(FrameArea::kCallStackNode, sizeof(MethodEnv*));
    here_.env = incoming(Incoming::kEnv);
    const Ref args = incoming(Incoming::kArguments);
    std::vector<Ref> converted;
    // The argument count is never looked at and no default is filled in: `args` must hold the
    // receiver and all parameters. Two parameters mean three loads, but a count of 2 in the call
    // below.
    for (int32_t i = 0; i <= method_.paramCount; ++i) {
        const Ref value = b_.load(Kind::kValue, args, i * sizeof(Value));
        converted.push_back(coerce({value, Rep::kAtom}, method_.paramType(i)));
    }
    pass(converted);
    const Rep result = method_.returnRep;
    b_.control(MirOp::kReturn, box({callMethod(here_.env, method_.paramCount, result), result}));
}

void CodegenMIR::emitReturn(uint32_t slot) {
    if (takenIn_) return returnTakenIn(slot);
    // The result is read before the exit is announced, and the node goes last, mirroring the
    // entry, where it is pushed before the announcement.
    const Ref result = read(slot);
    announceExit();
    popNode();
    b_.control(MirOp::kReturn, result);
}

void CodegenMIR::epilogue(std::span<const TargetId> handlers) {
    for (TargetId handler : handlers) b_.mir().handlers.push_back(labelOf(handler));
    if (loopToEnter_ != kFromStart) goOn();
}

// --- In the code of a caller

void CodegenMIR::beginTakenIn() {
    Mir& mir = b_.mir();
    // The body's variables go behind those the caller has so far. If it has 20 and the body has 8
    // slots, these become 20 to 27 and the environment 28.
    firstVariable_ = mir.variableCount;
    envVariable_ = firstVariable_ + static_cast<uint32_t>(here_.held.size());
    mir.variableCount = envVariable_ + 1;

    here_.env = takenIn_->call.env;
    b_.def(envVariable_, here_.env);
    // With a node, the call is counted and its entry recorded now. Without one, both wait for
    // `returnTakenIn`.
    if (takenIn_->node) {
        b_.store(node(), 0, b_.pure(MirOp::kUintToLong, Kind::kLong, here_.env));
        countCall(here_.env);
        record(CallEvent::kEntry);
    }
    findOwnTexts();
    const std::vector<Ref>& arguments = takenIn_->call.arguments;
    const auto given = static_cast<int32_t>(arguments.size());
    for (int32_t i = 0; i <= method_.paramCount; ++i) {
        // The number of arguments is known while compiling, so a missing one becomes a constant
        // without any test at run time.
        write(i,
              i < given ? arguments[i] : constantOf(Value::of(method_.defaultValue(i)), method_.paramRep(i)));
    }
    uint32_t local = method_.paramCount + 1;
    if (method_.is(MethodInfo::kNeedRest) || method_.is(MethodInfo::kNeedArguments)) receiveRow(local++);
    for (; local < state_->localCount; ++local) emitConst(local, Value::undefined(), Rep::kAtom);
    if (method_.is(MethodInfo::kSetsSlotDefaults)) applySlotDefaults();
}

// The extra arguments lie as a caller would have put them.
void CodegenMIR::receiveRow(uint32_t local) {
    const auto& arguments = takenIn_->call.arguments;
    const auto given = static_cast<uint32_t>(arguments.size()),
               first = method_.is(MethodInfo::kNeedRest) ? static_cast<uint32_t>(method_.paramCount) + 1 : 0;
    // Elements keep their index as arguments. For a rest after one parameter and 4 given, `first`
    // is 2 and places 2 and 3 are filled. The row reaches at least to `first`, so the address of
    // the elements lies within it even when there are none.
    const Ref row = b_.area(FrameArea::kExtraArguments, std::max(first + 1, given) * sizeof(Value));
    for (uint32_t i = first; i < given; ++i) b_.store(row, i * sizeof(Value), arguments[i]);
    // The count passed on leaves out the receiver. If an Array would be needed, the local stays
    // unwritten and the attempt is marked unfit.
    if (!leaveRestInPlace(local, b_.word(given - 1), row)) takenIn_->isUnfit = true;
}

void CodegenMIR::returnTakenIn(uint32_t slot) {
    const auto result = [&] { return takenIn_->call.givesValue ? box(operand(slot)) : read(slot); };
    const Exits& exits = takenIn_->call.exits;
    // Within one block the result is handed over as a record, without variable or jump. Otherwise
    // it goes through a variable, as several returns can meet at `done`.
    if (takenIn_->call.isInBlock()) {
        takenIn_->end.result = result();
        return takenIn_->node ? record(CallEvent::kExit) : takenIn_->end.uncounted.push_back(env());
    }
    if (exits.result) b_.def(*exits.result, result());
    if (!takenIn_->node) countCall(env());
    // `kWhole` stands for entry and exit together, since without a node no entry was recorded.
    record(takenIn_->node ? CallEvent::kExit : CallEvent::kWhole);
    b_.jump(*exits.done);
}

}  // namespace ork2::jit
