// The writer's notes, its control flow, and the finished block.
#include "vm2/exec/interp/quick_code_writer.h"

#include <algorithm>

#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/jit/compiler.h"

namespace ork2 {

namespace {

constexpr size_t kMaxNotes = 64;              // they are searched one by one
constexpr uint32_t kMaxShortFrame = 1 << 16;  // registers that a QuickInstruction can name

}  // namespace

QuickCodeWriter::QuickCodeWriter(BytecodeMethod& method)
    : method_(method),
      traced_(method.pool->verbose || method.pool->core->dynamicProfiler),
      patience_(jit::patienceWith(method)) {}

// Kept by address, since slots, liveness and pc are read from it as the walk goes on. It must
// outlive install(), which takes the register count from it.
void QuickCodeWriter::prologue(const FrameState& state) {
    state_ = &state;
}

void QuickCodeWriter::beginInstruction(Op op) {
    // A value that was popped before anything needed it leaves no instruction behind.
    std::erase_if(notes_, [&](const Note& note) { return !state_->isLive(note.slot); });
    if (notes_.size() > kMaxNotes) carryOut(notes_.front().slot);
    if (op == Op::kLabel && patience_) {
        // kTurn must find scopes and operands in their own registers, so the notes go first.
        carryOutBelow(state_->stackEnd());
        append(QuickOp::kTurn);
    }
    if (!traced_) return;

    // A tree is passed over: its value is already in the slot's own register, and carrying out its
    // conversion would end the chance to narrow it.
    for (uint32_t slot = state_->localCount; slot < state_->stackEnd(); ++slot) {
        if (noteOf(slot).tree == kNone) carryOut(slot);
    }
    WideInstruction& trace = append(QuickOp::kTrace);
    trace.x = state_->scopeDepth;
    trace.y = state_->stackDepth;
}

// --- Notes

QuickCodeWriter::Note QuickCodeWriter::noteOf(uint32_t slot) const {
    // Without a note the value lies in its own register and the verifier's type gives the form.
    // The bound is 2^31 for an int and 2^32 otherwise, which covers a uint; it counts only for
    // whole numbers.
    if (const auto found = std::ranges::find(notes_, slot, &Note::slot); found != notes_.end()) return *found;
    const FrameValue& value = (*state_)[slot];
    return {.slot = slot,
            .source = slot,
            .form = value.isInteger()   ? Form::kInteger
                    : value.isNumeric() ? Form::kDouble
                                        : Form::kAny,
            .bound = value.rep() == Rep::kInt ? 0x1p31 : 0x1p32};
}

void QuickCodeWriter::dropNote(uint32_t slot) {
    std::erase_if(notes_, [slot](const Note& note) { return note.slot == slot; });
}

// A note names a local, or from the stack a scope or a lower operand; so no two wait for each other.
void QuickCodeWriter::setNote(const Note& note) {
    // With localCount 4 and stackBase 6, operand 7 may wait on register 2, 5 or 6 but not 8, and
    // scope 5 on register 3 but not 4.
    const bool canWait =
        note.slot >= state_->localCount && (note.isConstant() || note.source <= note.slot) &&
        (note.slot >= state_->stackBase || note.isConstant() || note.source < state_->localCount);
    // A waiting note writes no register, so notes that name this slot's register stay true until
    // produce() overwrites it.
    dropNote(note.slot);
    canWait ? notes_.push_back(note) : assign(note.slot, note);
}

void QuickCodeWriter::carryOut(uint32_t slot) {
    const auto found = std::ranges::find(notes_, slot, &Note::slot);
    if (found == notes_.end()) return;
    // Copied and erased before it is assigned, because assign() can come back here through
    // beforeWriting() and change the list.
    const Note note = *found;
    notes_.erase(found);
    assign(slot, note);
}

void QuickCodeWriter::carryOutBelow(uint32_t end) {
    for (size_t i = 0; i < notes_.size();) {
        if (notes_[i].slot < end && state_->isLive(notes_[i].slot)) {
            carryOut(notes_[i].slot);
            // Carrying one note out may have removed others, so positions no longer hold and the
            // search starts again.
            i = 0;
        } else {
            ++i;
        }
    }
}

void QuickCodeWriter::assign(uint32_t to, const Note& note) {
    // append() forgets the last null check. It is put back here so that operands can still be
    // moved between the check and the instruction that absorbs it.
    const uint32_t nullCheck = nullCheck_;  // nothing here throws or shows
    if (note.isConstant()) {
        // A conversion that waits on a constant is done now, so no instruction is spent on it at
        // run time.
        const bool toDouble = note.pending == QuickOp::kToNumber;
        produce(QuickOp::kConst, to).k = toDouble ? Value::number(note.constant.asNumber()) : note.constant;
    } else if (note.pending != QuickOp::kMove ||
               (note.source != to && !redirectLastResult(note.source, to))) {
        produce(note.pending, to, note.source);
    }
    nullCheck_ = nullCheck;
}

void QuickCodeWriter::beforeWriting(uint32_t reg) {
    // Searched afresh each time, as carryOut() changes the list. A note of the register itself is
    // no reader: its source and target are the same.
    while (true) {
        const auto reader =
            std::ranges::find_if(notes_, [reg](const Note& n) { return n.source == reg && n.slot != reg; });
        if (reader == notes_.end()) return;
        carryOut(reader->slot);
    }
}

// Lets the last instruction write a local in place of an operand, which is then to be had from there.
bool QuickCodeWriter::redirectLastResult(uint32_t from, uint32_t to) {
    // Only a result that still lies in its operand's register can go elsewhere, and not while a
    // note waits for the old value of the local.
    if (to >= state_->localCount || from < state_->stackBase || lastResult_ == kNone ||
        code_[lastResult_].instruction.a != from || std::ranges::count(notes_, to, &Note::source)) {
        return false;
    }
    code_[lastResult_].instruction.a = to;
    // The operand's register is now never written. Sum into 6, then copy 6 to local 2: the sum
    // writes 2, and slot 6 and whatever named it name 2 instead.
    if (!std::ranges::count(notes_, from, &Note::slot)) notes_.push_back(noteOf(from));
    for (Note& note : notes_) {
        if (note.source == from) note.source = to, note.tree = kNone;
    }
    return true;
}

QuickCodeWriter::Note QuickCodeWriter::prepare(uint32_t slot, Need need) {
    Note note = noteOf(slot);
    // kToNumber can be skipped where an integer will do as well as a double, kToInt and kToUint
    // where only the low 32 bits count. So kLowHalf still carries out a waiting kToNumber.
    const bool canDoWithout =
        note.pending == QuickOp::kToNumber ? need == Need::kAnyNumber : need == Need::kLowHalf;
    if (note.pending != QuickOp::kMove && !canDoWithout) {
        carryOut(slot);
        return noteOf(slot);
    }
    // Only the copy loses its conversion; the slot's own note keeps it for a later reader.
    note.pending = QuickOp::kMove;
    return note;
}

// Operands are asked for from the lowest up: carrying out a note leaves alone what lower ones name.
Register QuickCodeWriter::registerOf(uint32_t slot, Need need) {
    const Note note = prepare(slot, need);
    if (!note.isConstant()) return note.source;
    // A constant has no register yet, so it is written into the slot's own one, which also drops
    // the note.
    assign(slot, note);
    return slot;
}

Register QuickCodeWriter::rowOf(uint32_t first, uint32_t count, Need need) {
    // Going upwards is safe because an operand's source is never above it. A value that is already
    // in place costs nothing.
    for (uint32_t slot = first; slot < first + count; ++slot) {
        const Note note = prepare(slot, need);
        dropNote(slot);
        assign(slot, note);
    }
    return first;
}

// --- Instructions

WideInstruction& QuickCodeWriter::append(QuickOp op, Register b, Register c) {
    WideInstruction instruction(op);
    instruction.b = b;
    instruction.c = c;
    // Whoever wants to change the last result or absorb a null check must do so before appending.
    // The reference returned holds only until the next append.
    lastResult_ = nullCheck_ = kNone;
    return code_.emplace_back(Written{instruction, state_->pc}).instruction;
}

WideInstruction& QuickCodeWriter::produce(QuickOp op, uint32_t slot, Register b, Register c) {
    dropNote(slot);
    // Notes that name the old value are carried out before the instruction that overwrites it.
    // Callers drop the notes of operands they use up, or a needless move would appear here.
    beforeWriting(slot);
    WideInstruction& instruction = append(op, b, c);
    instruction.a = slot;
    lastResult_ = static_cast<uint32_t>(code_.size() - 1);
    return instruction;
}

WideInstruction* QuickCodeWriter::lastResultIn(uint32_t slot) {
    const Note note = noteOf(slot);
    const bool isLast = lastResult_ != kNone && code_[lastResult_].instruction.a == slot &&
                        note.source == slot && note.pending == QuickOp::kMove;
    return isLast ? &code_[lastResult_].instruction : nullptr;
}

void QuickCodeWriter::emitNullCheck(uint32_t slot) {
    append(QuickOp::kNullCheck, registerOf(slot));
    // Set after append(), which clears it. The slot is remembered, not the register, as the object
    // may be moved in between.
    nullCheck_ = static_cast<uint32_t>(code_.size() - 1);
    nullCheckedSlot_ = slot;
}

// For an instruction that tests its object itself.
void QuickCodeWriter::absorbNullCheck(uint32_t object) {
    if (nullCheck_ != kNone && nullCheckedSlot_ == object && code_[nullCheck_].offset == state_->pc) {
        // Not erased, because labels, trees and lastResult_ are positions in code_. epilogue()
        // takes it out.
        code_[nullCheck_].instruction.op = QuickOp::kNop;
    }
}

// --- Moving values

void QuickCodeWriter::emitCopy(uint32_t from, uint32_t to) {
    Note note = noteOf(from);
    // Two slots now read the value, so its instruction must keep the full result.
    if (note.tree != kNone) {
        note.tree = kNone;
        setNote(note);
    }
    note.slot = to;
    setNote(note);
}

void QuickCodeWriter::emitSwap(uint32_t slot) {
    Note lower = noteOf(slot), upper = noteOf(slot + 1);
    const auto liesBelow = [slot](const Note& note) { return note.isConstant() || note.source < slot; };
    // If 6 lies in its own register and 7 names local 2, then afterwards 6 names local 2 and 7
    // names register 6, without an instruction.
    if (liesBelow(upper) && (liesBelow(lower) || lower.source == slot)) {
        std::swap(lower.slot, upper.slot);
        lower.tree = kNone;
        setNote(lower);
        setNote(upper);
        return;
    }
    rowOf(slot, 2, Need::kExact);
    append(QuickOp::kSwap, slot + 1).a = slot;
}

// --- Control

uint32_t& QuickCodeWriter::labelOf(TargetId target) {
    // Target 3 uses entries 6 and 7, so the table grows to 8. New entries are kNone, which
    // emitJump() takes for a label not yet placed.
    if (labels_.size() <= 2 * target) labels_.resize(2 * (target + 1), kNone);
    return labels_[2 * target];
}

void QuickCodeWriter::appendJump(WideInstruction branch, uint32_t label) {
    // Until epilogue() this is a position in labels_, not a distance.
    branch.jump = static_cast<int32_t>(label);
    append(branch.op) = branch;
}

void QuickCodeWriter::emitBlockEnd() {
    carryOutBelow(state_->stackEnd());
}

void QuickCodeWriter::emitLabel(TargetId target) {
    notes_.clear();
    // Other paths may arrive here, so the instruction before must no longer be changed on behalf
    // of what follows.
    lastResult_ = nullCheck_ = kNone;
    labelOf(target) = static_cast<uint32_t>(code_.size());
    labels_[2 * target + 1] = labelOf(target) + 1;
}

// A jump back to a loop's test makes that test itself, which saves a jump in every turn.
void QuickCodeWriter::emitJump(TargetId target) {
    emitBlockEnd();
    const uint32_t head = labelOf(target);
    // A label not yet placed is kNone and fails the first test, so a forward jump stays plain.
    if (head >= code_.size() || !isConditionalJump(code_[head].instruction.op)) {
        return appendJump(WideInstruction(QuickOp::kJump), 2 * target);
    }
    // A copy, as appending may move code_.
    Written test = code_[head];
    const auto exit = static_cast<uint32_t>(test.instruction.jump);
    // If the head at 10 leaves the loop when its test holds, the copy goes to 11 when it does not,
    // and the plain jump behind it goes to the exit.
    test.instruction.sense = !test.instruction.sense;
    appendJump(test.instruction, 2 * target + 1);
    code_.back().offset = test.offset;
    appendJump(WideInstruction(QuickOp::kJump), exit);
}

void QuickCodeWriter::emitIf(uint32_t boolean, bool sense, TargetId target) {
    carryOutBelow(boolean);
    WideInstruction branch(QuickOp::kJumpTest, sense);
    const WideInstruction* last = lastResultIn(boolean);
    uint32_t offset = state_->pc;
    if (last && (last->op == QuickOp::kTest || isComparison(last->op))) {
        // Two negations cancel out: a result with sense false, branched on when false, becomes a
        // branch with sense true.
        branch.sense = last->sense == sense;
        branch.a = last->b;
        if (isComparison(last->op)) {
            branch.op = asBranch(last->op);
            formOfComparison(last->op) ? void(branch.k = last->k) : void(branch.x = last->c);
            // The comparison now happens in the branch, so the branch takes over its bytecode
            // position.
            offset = code_.back().offset;
        }
        code_.pop_back();
    } else {
        branch.a = registerOf(boolean);
    }
    labelOf(target);
    appendJump(branch, 2 * target);
    code_.back().offset = offset;
}

void QuickCodeWriter::emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) {
    carryOutBelow(index);
    // Fetched before the append, since it may write instructions of its own that must not come
    // between kSwitch and its jumps. Three cases give four jumps, the default last.
    const Register reg = registerOf(index, Need::kLowHalf);
    WideInstruction& dispatch = append(QuickOp::kSwitch);
    dispatch.a = reg;
    dispatch.x = static_cast<uint32_t>(cases.size());
    for (TargetId target : cases) appendJump(WideInstruction(QuickOp::kJump), 2 * target);
    appendJump(WideInstruction(QuickOp::kJump), 2 * otherwise);
}

void QuickCodeWriter::emitReturn(uint32_t slot) {
    append(QuickOp::kReturn, registerOf(slot));
}

void QuickCodeWriter::emitThrow(uint32_t slot) {
    append(QuickOp::kThrow, registerOf(slot, Need::kAnyNumber));
}

void QuickCodeWriter::emitDebugFile(String* name) {
    append(QuickOp::kDebugFile).text = name;
}

void QuickCodeWriter::emitDebugLine(uint32_t line) {
    carryOutBelow(state_->stackBase);  // a debugger shows the scopes
    append(QuickOp::kDebugLine).x = line;
}

// --- The finished code

void QuickCodeWriter::epilogue(std::span<const TargetId> handlers) {
    // Entry i counts the instructions kept before i. For kNop, kGetSlot, kJump it holds 0, 0, 1,
    // 2, so a label on a removed instruction leads to the next one kept.
    std::vector<uint32_t> finalIndex(code_.size() + 1);
    for (size_t i = 0; i < code_.size(); ++i)
        finalIndex[i + 1] = finalIndex[i] + (code_[i].instruction.op != QuickOp::kNop);
    for (size_t i = 0; i < code_.size(); ++i) {
        WideInstruction& instruction = code_[i].instruction;
        if (instruction.op == QuickOp::kJump || isConditionalJump(instruction.op)) {
            // The distance is counted from the jump itself: from 7 to 4 it is -3. A target must
            // have passed through emitLabel(), or there is no position to look up.
            instruction.jump = static_cast<int32_t>(finalIndex[labels_[instruction.jump]] - finalIndex[i]);
        }
    }
    // Handlers get positions from the start, not distances.
    for (TargetId handler : handlers) handlers_.push_back(finalIndex[labelOf(handler)]);
    std::erase_if(code_, [](const Written& written) { return written.instruction.op == QuickOp::kNop; });
}

template <class Instruction>
void* QuickCodeWriter::copyInstructions(void* place) const {
    const auto inForm = [](const Written& written) { return Instruction(written.instruction); };
    return std::ranges::transform(code_, static_cast<Instruction*>(place), inForm).out;
}

void QuickCodeWriter::install() {
    constexpr uint32_t kSpecialEntry = MethodInfo::kNeedArguments | MethodInfo::kNeedRest |
                                       MethodInfo::kSetDxns | MethodInfo::kSetsSlotDefaults;
    // This includes the last register, which binary() uses for a constant on the left.
    const auto registerCount = static_cast<uint32_t>(state_->values.size());
    const bool isWide = registerCount > kMaxShortFrame;
    OrkCore& core = *method_.pool->core;
    const size_t instructionSize = isWide ? sizeof(WideInstruction) : sizeof(QuickInstruction);
    // The block holds the header, the instructions, a bytecode offset for each, then the handlers.
    // The limit is tested before the size is cut to 32 bits.
    const size_t size = sizeof(QuickCode) + code_.size() * (instructionSize + sizeof(uint32_t)) +
                        handlers_.size() * sizeof(uint32_t);
    void* block = size < INT32_MAX ? core.gc->alloc(static_cast<uint32_t>(size), 0) : nullptr;
    if (!block) core.throwOutOfMemory();

    auto* code = ::new (block)
        QuickCode{.length = static_cast<uint32_t>(code_.size()),
                  .localCount = state_->localCount,
                  .stackBase = state_->stackBase,
                  .registerCount = registerCount,
                  .isWide = isWide,
                  .isPlain = !(method_.flags & kSpecialEntry) && !method_.exceptions && !traced_ && !isWide,
                  .patience = patience_};
    void* end =
        isWide ? copyInstructions<WideInstruction>(code + 1) : copyInstructions<QuickInstruction>(code + 1);
    auto* offsets = static_cast<uint32_t*>(end);
    std::ranges::copy(handlers_, std::ranges::transform(code_, offsets, &Written::offset).out);

    // The block is complete before the method refers to it, and the entry is switched last, so the
    // interpreter finds code there.
    GC::writeBarrier(&method_.quickCode, code);
    method_.impl = interpretedEntry;
}

}  // namespace ork2
