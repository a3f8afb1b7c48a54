// The slots of the frame, and the control flow.
#include "vm2/jit/lowering/lowering.h"

#include <algorithm>

#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/jit/frame_layout.h"

namespace ork2::jit {

namespace {

// That is 1,048,576 records, against which hasGivenUp holds the builder's size.
constexpr Ref kMaxRecords = 1 << 20;

}  // namespace

CodegenMIR::CodegenMIR(MethodInfo& method, Toplevel* toplevel, MirBuilder& builder, Inlining* inlining)
    : method_(method),
      toplevel_(toplevel),
      core_(*method.pool->core),
      b_(builder),
      known_(method),
      inlining_(inlining),
      codeInlined_(inlining ? inlining->codeInlined : ownCodeInlined_) {}

// Two things end the work: too many records, or an inlined body that append has marked as unfit.
// Nothing stops by itself here; whoever drives the lowering has to ask.
bool CodegenMIR::hasGivenUp() const {
    return b_.size() > kMaxRecords || (inlining_ && inlining_->isUnfit);
}

void CodegenMIR::printSlot(uint32_t slot) const {
    if (here_.held[slot].ref) core_.console.format("@%d", here_.held[slot].ref);
}

// --- Slots

Ref CodegenMIR::read(uint32_t slot) {
    // This is peek followed by share. Code that merely moves a value, as emitSwap does, takes
    // peek.
    const Ref value = peek(slot);
    share(slot, value);
    return value;
}

Ref CodegenMIR::peek(uint32_t slot) {
    // The reference is kept, so a second read in the same block finds the same record and makes no
    // further use of the variable.
    Ref& ref = here_.held[slot].ref;
    if (!ref) ref = useOf(slot);
    return ref;
}

Ref CodegenMIR::useOf(uint32_t slot, bool givesBack) {
    // The form tells what the variable keeps. A double or a counter is there as a bare number and
    // is boxed again here, so the caller gets a value and need not know the form.
    const Form form = formOf(slot);
    if (form == Form::kDouble || form == Form::kCounter)
        return boxed(form, b_.use(variableOf(slot), form == Form::kDouble ? Kind::kDouble : Kind::kLong));
    const Ref use = b_.append({.op = MirOp::kUse,
                               .kind = kindOf((*state_)[slot].rep()),
                               .variant = givesBack,
                               .likelyDouble = form == Form::kMostlyDouble || tendToDouble_[slot],
                               .number = variableOf(slot)});
    // A slot of this form has a second variable, at firstAnswer_ + slot, that define keeps in
    // step. With it the builder knows the answer to the slot's question about this use without
    // asking again.
    if (form == Form::kObject) b_.know(questionOf(slot, use), b_.use(firstAnswer_ + slot, Kind::kWord));
    return use;
}

MirInstruction CodegenMIR::questionOf(uint32_t slot, Ref value) const {
    MirInstruction question = forms_[slot].question;
    question.in[0] = value;
    return question;
}

void CodegenMIR::define(uint32_t slot, Ref value) {
    b_.def(variableOf(slot), value);
    if (formOf(slot) != Form::kObject) return;
    const MirInstruction question = questionOf(slot, value);
    // A constant is taken to be no object, so its answer is written down without a test:
    // otherwise() for kObjectIn, 0 for the question about a type.
    const bool isConstant = b_[value].op == MirOp::kImm,  // mostly undefined or null
        asksForAny = question.op == MirOp::kObjectIn;
    b_.def(firstAnswer_ + slot, isConstant   ? b_.word(asksForAny ? question.otherwise() : 0)
                                : asksForAny ? objectIn(value, question.otherwise())
                                             : objectOf(value, question.type()));
}

CodegenMIR::Typed CodegenMIR::operand(uint32_t slot) {
    return unwrap({read(slot), (*state_)[slot].rep()});
}

void CodegenMIR::noteTendency(uint32_t slot, Ref value) {
    const MirInstruction& record = b_[value];
    // A record of another kind says nothing about the slot, nor does a constant that is no double.
    // After `x = 0` the slot keeps the tendency it had; `x = 0.5` sets it.
    if (record.kind != Kind::kValue) return;
    const bool isConstant = record.op == MirOp::kImm;
    if (isConstant && !record.value().isDouble()) return;
    tendToDouble_[slot] = isConstant || record.likelyDouble;
}

void CodegenMIR::write(uint32_t slot, Ref value) {
    noteTendency(slot, value);
    // The variable of a local is defined at once. An operand or a scope is only held until
    // saveBelow, so one that is used up within its block never needs its variable.
    const bool isLocal = slot < state_->localCount;
    const Form form = formOf(slot);
    if (form == Form::kDouble || form == Form::kCounter) {
        // For a numeric value the slot holds the box of the very number that the variable keeps,
        // and localHolding looks for it inside that box. Any other value stays held as it came,
        // for readers in this block.
        const bool isNumber = unwrap({value, Rep::kAtom}).isNumeric();
        const std::optional<Ref> number = numberFor(form, value);
        if (number) b_.def(variableOf(slot), *number);
        here_.held[slot] = {isNumber ? boxed(form, *number) : value,
                            true};  // this block may still read another
        return;
    }
    if (isLocal) {
        define(slot, value);
        noteStored(slot, value);
    }
    here_.held[slot] = {value, isLocal};
}

// Locals are passed over, since write has defined them already. The exchange marks a slot as
// saved, so a second call defines nothing twice. The slots from `end` on are left out: emitIf and
// emitSwitch pass the slot that they use up.
void CodegenMIR::saveBelow(uint32_t end) {
    const auto save = [&](uint32_t first, uint32_t last) {
        for (uint32_t slot = first; slot < last; ++slot) {
            if (!std::exchange(here_.held[slot].saved, true)) b_.def(variableOf(slot), here_.held[slot].ref);
        }
    };
    b_.remark("    save state\n");
    save(state_->localCount, state_->scopeEnd());
    save(state_->stackBase, end);
}

void CodegenMIR::emitConst(uint32_t slot, Value value, Rep rep) {
    write(slot, constantOf(value, rep));
}

void CodegenMIR::emitCopy(uint32_t from, uint32_t to) {
    const Ref value = peek(from);
    if (isRestInPlace(from)) return copyRest(from, to);
    const bool isNew = here_.newTexts.contains(textIn(value)), isOperand = to >= state_->stackBase;
    if (isNew == isOperand) share(from, value);  // else a local's goes to an operand, or the other way
    write(to, value);
}

void CodegenMIR::emitSwap(uint32_t slot) {
    // Must be fetched before the first write replaces what the slot holds. A swap leaves as many
    // holders as before, so share is not called.
    const Ref lower = peek(slot);
    write(slot, peek(slot + 1));
    write(slot + 1, lower);
}

// --- Records

Ref CodegenMIR::env() {
    // Found once for each block. If the method has only one environment, its address is a
    // constant; otherwise it is read from envVariable_.
    if (here_.env) return here_.env;
    const MethodEnv* only = known_.environmentOf(method_);
    return here_.env = only ? b_.word(::toWord(only)) : b_.use(envVariable_, Kind::kWord);
}

FrameArea CodegenMIR::nodeArea() const {
    // A body without a node of its own uses the nearest one around it. If the innermost has none
    // and the next has one, that is taken; if none has, it is the node of the compiled method.
    for (const Inlining* around = inlining_; around; around = around->outer) {
        if (around->node) return *around->node;
    }
    return FrameArea::kCallStackNode;
}

Ref CodegenMIR::node() {
    return b_.area(nodeArea(), sizeof(CompiledFrame));
}

Ref CodegenMIR::coreField(Kind kind, const void* field) {
    // With a base of 0 the field's whole address is the offset, so the code serves this one core.
    return b_.load(kind, 0, ::toWord(field));
}

// Before what may throw, the node learns which handlers protect it.
void CodegenMIR::notePosition() {
    if (rangeEdges_.empty()) return;
    // The count of edges at or before pc names the stretch. With edges at 10 and 40, pc 12 and 30
    // both give 1 and one store serves them; pc 40 gives 2 and stores again. storedStretch belongs
    // to here_, which startBlock resets, so a block never relies on what another one has stored.
    const auto stretch =
        static_cast<size_t>(std::ranges::upper_bound(rangeEdges_, state_->pc) - rangeEdges_.begin());
    if (std::exchange(here_.storedStretch, stretch) != stretch)
        b_.store(node(), kNodePosition, b_.word(state_->pc));
}

Ref CodegenMIR::append(const MirInstruction& record) {
    // The position has to be in the node before the record that may throw. A bare body must not
    // throw at all: such a record makes the inlining unfit. isBare may hold only where inlining_
    // is set.
    if (mayThrow(record.effect)) {
        if (isBare()) inlining_->isUnfit = true;
        notePosition();
    }
    return b_.append(record);
}

Ref CodegenMIR::withRoutine(MirOp op, Routine routine, Inputs inputs, int64_t number) {
    // Kind and effect are those of the routine, so an operation notes the position if its routine
    // may throw, even when its own quick way could not.
    const RoutineInfo& info = routineInfo(routine);
    return append({.op = op,
                   .kind = info.result,
                   .effect = info.effect,
                   .routine = routine,
                   .in = inputs,
                   .number = number});
}

void CodegenMIR::callIfSet(Ref flags, Routine routine) {
    // Flags equal to 0 pass by, anything else calls the routine. The zero has the kind of the
    // flags, so words and longs are both compared at their own width.
    withRoutine(MirOp::kIfEqual, routine, {flags, b_.constant(b_[flags].kind, 0)});
}

// --- Blocks and jumps

LabelId CodegenMIR::labelOf(TargetId target) {
    while (labels_.size() <= target) labels_.push_back(b_.newLabel());
    // Labels are made on demand. Asking for target 5 first makes those for 0 to 5, so a jump
    // forward and the later emitLabel meet at the same one.
    return labels_[target];
}

// How to read a value again that some local has too, or the number that a local keeps.
std::optional<MirInstruction> CodegenMIR::localHolding(Ref value) const {
    // A value that is held only by a local from 64 on counts as not found.
    constexpr uint32_t kMostSearched = 64;
    for (uint32_t local = 0; local < std::min(state_->localCount, kMostSearched); ++local) {
        const Form form = formOf(local);
        const bool keepsNumber = form == Form::kDouble || form == Form::kCounter;
        Ref kept = here_.held[local].ref;
        // The variable has the bare number while the slot holds its box, so the search compares
        // with what is in the box.
        if (keepsNumber) kept = b_[kept].op == MirOp::kBox ? b_[kept].in[0] : 0;
        const bool isOther =
            keepsNumber && b_[value].kind != (form == Form::kDouble ? Kind::kDouble : Kind::kLong);
        if (kept != value || isOther) continue;
        return MirInstruction{.op = MirOp::kUse,
                              .kind = b_[value].kind,
                              .likelyDouble = b_[value].likelyDouble,
                              .number = variableOf(local)};
    }
    return std::nullopt;
}

// False when making it anew takes more than a little arithmetic on locals and constants.
bool CodegenMIR::describe(Ref value, std::vector<MirInstruction>& records) const {
    constexpr size_t kMostRecords = 6;
    const std::optional<MirInstruction> local = localHolding(value);
    // A local comes first. Even the result of a call can be described while some local has it, by
    // a single use of that variable.
    MirInstruction record = local.value_or(b_[value]);
    const bool isCheap = record.op == MirOp::kBox || record.op == MirOp::kIntToReal ||
                         record.op == MirOp::kIntToLong || record.op == MirOp::kAdd ||
                         record.op == MirOp::kSub ||
                         (record.op == MirOp::kRem && integers_.isExactWhole(value));
    if (!local && !isCheap && record.op != MirOp::kImm) return false;
    for (Ref& input : record.in) {
        if (!input) continue;
        if (!describe(input, records)) return false;
        // Inputs become places in the list, counted from 1, because 0 means no input. For a local
        // plus 1 the list is the use, the constant, and a sum with the inputs 1 and 2.
        input = static_cast<Ref>(records.size());
    }
    records.push_back(record);
    // A refusal may leave the list partly filled, so keepOperands starts a fresh one for each
    // slot.
    return records.size() <= kMostRecords;
}

// Ends no block yet.
CodegenMIR::Kept CodegenMIR::keepOperands() {
    // Scopes go to their variables, as do operands that describe refuses. The others come back as
    // records, from which startBlock makes them anew in the next block. Those records read the
    // variables of locals there, so no local may be written in between.
    Kept kept;
    saveBelow(state_->stackBase);
    for (uint32_t slot = state_->stackBase; slot < state_->stackEnd(); ++slot) {
        if (here_.held[slot].saved) continue;
        std::vector<MirInstruction> records;
        if (describe(here_.held[slot].ref, records)) {
            kept.emplace_back(slot, std::move(records));
        } else {
            b_.def(variableOf(slot), here_.held[slot].ref);
            here_.held[slot].saved = true;
        }
    }
    return kept;
}

void CodegenMIR::startBlock(LabelId label, const Kept& kept, bool isSeldom) {
    b_.bind(label, isSeldom);
    // The label may be reached by other ways, so nothing that was learned in the last block holds
    // here.
    here_ = BlockKnowledge(here_.held.size());
    for (const auto& [slot, records] : kept) {
        // The first entry stands for no input, so the places given by describe can be used as they
        // are.
        std::vector<Ref> made = {0};
        for (MirInstruction record : records) {
            for (Ref& input : record.in) input = made[input];
            made.push_back(b_.append(record));
        }
        // The variable does not have this value yet; being unsaved, it is defined by the next
        // saveBelow.
        here_.held[slot] = {made.back(), false};
    }
}

void CodegenMIR::emitBlockEnd() {
    b_.remark("       block end\n");
    saveBelow(state_->stackEnd());
}

void CodegenMIR::emitLabel(TargetId target) {
    newestLabel_ = labelOf(target);
    startBlock(newestLabel_);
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

void CodegenMIR::jumpUnlessEqual(Ref word, Ref expected, LabelId other) {
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, word, expected), false, other);
}

void CodegenMIR::attendBeforeLoopingTo(LabelId label) {
    // A label that is not bound yet lies ahead, so no loop is closed and nothing is asked. Before
    // a jump back, core_.attention is read on each turn and kAttend called if it is set. The
    // callers save their operands first.
    if (!b_.mir().labels[label]) return;
    noteTurn();
    callIfSet(coreField(Kind::kWord, &core_.attention), Routine::kAttend);
}

void CodegenMIR::emitJump(TargetId target) {
    emitBlockEnd();
    attendBeforeLoopingTo(labelOf(target));
    b_.jump(labelOf(target));
}

void CodegenMIR::emitIf(uint32_t boolean, bool sense, TargetId target) {
    Ref condition = read(boolean);
    // True when the condition is the newest record and a single slot holds it, so that it serves
    // this jump alone. If the saving or the test for attention then adds records, it is asked
    // again right before the jump.
    const bool isForThis =
        condition + 1 == b_.size() && std::ranges::count(here_.held, condition, &Held::ref) == 1;
    saveBelow(boolean);
    attendBeforeLoopingTo(labelOf(target));
    if (isForThis && condition + 1 < b_.size()) condition = b_.askAgain(condition);
    b_.jumpIf(condition, sense, labelOf(target));
}

void CodegenMIR::emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) {
    const Ref number = read(index);
    saveBelow(index);
    std::vector<LabelId> targets;
    for (TargetId target : cases) targets.push_back(labelOf(target));
    // One test for attention serves the whole switch. Any case that leads back will do, as only
    // its being bound matters; without one, the default target is tried.
    const auto isBehind = [&](LabelId label) { return b_.mir().labels[label] != 0; };
    const auto behind = std::ranges::find_if(targets, isBehind);
    attendBeforeLoopingTo(behind == targets.end() ? labelOf(otherwise) : *behind);

    const Ref count = b_.word(static_cast<uint32_t>(cases.size()));
    // Compared without a sign, a negative index is a large one. With 3 cases, 0 to 2 go on to the
    // table, while 3 and -1 go to the default.
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, number, count), false, labelOf(otherwise));
    b_.jumpTable(number, std::move(targets));
}

void CodegenMIR::emitReturn(uint32_t slot) {
    // Inside another method's code a return ends the body alone, so the outer node must not be
    // popped here and no kReturn emitted.
    if (inlining_) return returnInlined(slot);
    const Ref result = read(slot);
    announceExit();
    popNode();
    b_.control(MirOp::kReturn, result);
}

void CodegenMIR::emitThrow(uint32_t slot) {
    call(Routine::kThrow, {box(operand(slot))});
}

void CodegenMIR::epilogue(std::span<const TargetId> handlers) {
    for (TargetId handler : handlers) b_.mir().handlers.push_back(labelOf(handler));
    // This comes last because goOn needs loopHead_ and loopState_, which are set only when the
    // lowering reaches the loop's label.
    if (loopToEnter_ != kFromStart) goOn();
}

// --- Debugging

void CodegenMIR::emitDebugFile(String* name) {
    if (isBare()) return;
    b_.store(node(), kNodeFile, b_.constant(Kind::kLong, ::toWord(name)));
}

void CodegenMIR::emitDebugLine(uint32_t line) {
    if (isBare()) return;
    // The line is stored first, so the node is up to date when the routine runs. Both addresses
    // are joined by an or, so one test finds whether a debugger or hooks are there.
    b_.store(node(), kNodeLine, b_.word(line));
    callIfSet(b_.pure(MirOp::kOr, Kind::kLong, coreField(Kind::kLong, &core_.debugger),
                      coreField(Kind::kLong, &core_.hooks)),
              Routine::kDebugLine);
}

}  // namespace ork2::jit
