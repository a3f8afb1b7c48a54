// The slots of the frame, and the control flow.
#include "vm2/jit/lowering/frame.h"

#include <algorithm>

#include "vm2/core/core.h"
#include "vm2/core/pool.h"

namespace ork2::jit {

// Tracks which record each slot stands for within the current block, and moves values through
// variables between blocks. A slot without a record is loaded from its variable when first looked
// at. Writes to locals define their variables at once, while scopes and operands wait until a
// save. A branch therefore saves first, then attends to a possible loop, then jumps, and the next
// block starts with nothing known. Operands that are cheap to recompute can bypass the variables:
// `keepOperands` lists their records and `startBlock` appends them again.
void FrameCode::printSlot(uint32_t slot) const {
    if (here_.held[slot].ref) core_.console.format("@%d", here_.held[slot].ref);
}

// --- Slots

Ref FrameCode::read(uint32_t slot) {
    const Ref value = peek(slot);
    // A reader may keep the value, so a text that belonged to one local alone has to be noted as
    // shared. Code that merely looks uses `peek`.
    share(slot, value);
    return value;
}

Ref FrameCode::peek(uint32_t slot) {
    // A reference, so the load is remembered: a second look in the same block finds the record.
    // Ref 0 means there is none.
    Ref& ref = here_.held[slot].ref;
    if (!ref) ref = useOf(slot);
    return ref;
}

Ref FrameCode::useOf(uint32_t slot, bool givesBack) {
    const Form form = formOf(slot);
    // These variables hold a bare double or long, so they are loaded as that kind and boxed for
    // users of the slot.
    if (form == Form::kDouble || form == Form::kCounter)
        return boxed(form, b_.use(variableOf(slot), form == Form::kDouble ? Kind::kDouble : Kind::kLong));
    const Ref use = b_.append({.op = MirOp::kUse,
                               .kind = kindOf((*state_)[slot].rep()),
                               .variant = givesBack,
                               .likelyDouble = form == Form::kMostlyDouble || tendToDouble_[slot],
                               .number = variableOf(slot)});
    // The answer to the local's type question lies in a second variable. Tying it to the fresh
    // load lets the question be answered without a new test.
    if (form == Form::kObject) b_.know(questionOf(slot, use), b_.use(firstAnswer_ + slot, Kind::kWord));
    return use;
}

MirInstruction FrameCode::questionOf(uint32_t slot, Ref value) const {
    MirInstruction question = forms_[slot].question;
    question.in[0] = value;
    return question;
}

void FrameCode::define(uint32_t slot, Ref value) {
    b_.def(variableOf(slot), value);
    if (formOf(slot) != Form::kObject) return;
    const MirInstruction question = questionOf(slot, value);
    const bool isConstant = b_[value].op == MirOp::kImm,  // mostly undefined or null
        asksForAny = question.op == MirOp::kObjectIn;
    // The answer is defined along with the value, because `useOf` takes the two as a pair. A
    // constant needs no test: its answer is the question's `otherwise`, or 0.
    b_.def(firstAnswer_ + slot, isConstant   ? b_.word(asksForAny ? question.otherwise() : 0)
                                : asksForAny ? objectIn(value, question.otherwise())
                                             : objectOf(value, question.type()));
}

FrameCode::Typed FrameCode::operand(uint32_t slot) {
    return unwrap({read(slot), (*state_)[slot].rep()});
}

void FrameCode::noteTendency(uint32_t slot, Ref value) {
    const MirInstruction& record = b_[value];
    if (record.kind != Kind::kValue) return;
    const bool isConstant = record.op == MirOp::kImm;
    // A whole constant says nothing about what follows. A local that starts as 0 and then takes
    // doubles keeps its tendency when it is set to 0 again.
    if (isConstant && !record.value().isDouble()) return;
    tendToDouble_[slot] = isConstant || record.likelyDouble;
}

void FrameCode::write(uint32_t slot, Ref value) {
    noteTendency(slot, value);
    const bool isLocal = slot < state_->localCount;
    const Form form = formOf(slot);
    if (form == Form::kDouble || form == Form::kCounter) {
        const bool isNumber = unwrap({value, Rep::kAtom}).isNumeric();
        const std::optional<Ref> number = numberFor(form, value);
        // When `numberFor` finds no number, the variable keeps its former content and just `held`
        // carries the value to the end of the block.
        if (number) b_.def(variableOf(slot), *number);
        here_.held[slot] = {isNumber ? boxed(form, *number) : value,
                            true};  // this block may still read another
        return;
    }
    if (isLocal) {
        define(slot, value);
        noteStored(slot, value);
    }
    // A local is already in its variable, so `saveBelow` need not define it. An operand or scope
    // is marked unsaved and gets its variable there.
    here_.held[slot] = {value, isLocal};
}

void FrameCode::saveBelow(uint32_t end) {
    const auto save = [&](uint32_t first, uint32_t last) {
        for (uint32_t slot = first; slot < last; ++slot) {
            // Setting `saved` in the same step makes a second save free. With scopes in slot 4, a
            // stack from 7 and `end` 9, slots 4, 7 and 8 are stored and the gap between is left
            // alone.
            if (!std::exchange(here_.held[slot].saved, true)) b_.def(variableOf(slot), here_.held[slot].ref);
        }
    };
    b_.remark("    save state\n");
    save(state_->localCount, state_->scopeEnd());
    save(state_->stackBase, end);
}

Ref FrameCode::storeValues(FrameArea area, uint32_t first, uint32_t count) {
    if (count) b_.remark("        \tstore boxed args\n");
    const Ref row = b_.area(area, count * sizeof(Value));
    for (uint32_t i = 0; i < count; ++i) b_.store(row, i * sizeof(Value), box(operand(first + i)));
    return row;
}

void FrameCode::emitConst(uint32_t slot, Value value, Rep rep) {
    write(slot, constantOf(value, rep));
}

void FrameCode::emitCopy(uint32_t from, uint32_t to) {
    const Ref value = peek(from);
    if (isRestInPlace(from)) return copyRest(from, to);
    const bool isNew = here_.newTexts.contains(textIn(value)), isOperand = to >= state_->stackBase;
    if (isNew == isOperand) share(from, value);  // else a local's goes to an operand, or the other way
    write(to, value);
}

void FrameCode::emitSwap(uint32_t slot) {
    const Ref lower = peek(slot);
    // Both values are looked up before either slot is overwritten, hence the separate `lower`.
    write(slot, peek(slot + 1));
    write(slot + 1, lower);
}

// --- Blocks and jumps

LabelId FrameCode::labelOf(TargetId target) {
    while (labels_.size() <= target) labels_.push_back(b_.newLabel());
    return labels_[target];
}

// How to read a value again that some local has too, or the number that a local keeps.
std::optional<MirInstruction> FrameCode::localHolding(Ref value) const {
    constexpr uint32_t kMostSearched = 64;
    for (uint32_t local = 0; local < std::min(state_->localCount, kMostSearched); ++local) {
        const Form form = formOf(local);
        const bool keepsNumber = form == Form::kDouble || form == Form::kCounter;
        Ref kept = here_.held[local].ref;
        // Such a local is held boxed, but its variable has the bare number. The comparison
        // therefore goes by what is inside the box.
        if (keepsNumber) kept = b_[kept].op == MirOp::kBox ? b_[kept].in[0] : 0;
        // The variable can be loaded only as the kind it was defined with, so a value of another
        // kind does not match.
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
bool FrameCode::describe(Ref value, std::vector<MirInstruction>& records) const {
    constexpr size_t kMostRecords = 6;
    const std::optional<MirInstruction> local = localHolding(value);
    MirInstruction record = local.value_or(b_[value]);
    const bool isCheap = record.op == MirOp::kBox || record.op == MirOp::kIntToReal ||
                         record.op == MirOp::kIntToLong || record.op == MirOp::kAdd ||
                         record.op == MirOp::kSub ||
                         (record.op == MirOp::kRem && integers_.isExactWhole(value));
    if (!local && !isCheap && record.op != MirOp::kImm) return false;
    // Inputs come before their user and are replaced by positions counted from 1; 0 remains "no
    // input". Local plus 1 gives three records: the use, the constant, and an add of {1, 2}.
    for (Ref& input : record.in) {
        if (!input) continue;
        if (!describe(input, records)) return false;
        input = static_cast<Ref>(records.size());
    }
    records.push_back(record);
    // The limit holds at every level of the recursion. After a false answer the list may be partly
    // filled and must not be used.
    return records.size() <= kMostRecords;
}

// Of two integers. As its factors it goes on into other blocks: a double has not all the bits that it keeps
// when it is converted to an integer.
bool FrameCode::describeProduct(Ref value, std::vector<MirInstruction>& records) {
    MirInstruction product = b_[value];
    const auto isInteger = [&](Ref factor) {
        const MirOp op = b_[factor].op;
        return op == MirOp::kImm || op == MirOp::kIntToReal || op == MirOp::kUintToReal;
    };
    // Checked in full before any variable is taken, so a refusal emits nothing.
    if (product.op != MirOp::kMul ||
        !std::ranges::all_of(product.in.begin(), product.in.begin() + 2, isInteger))
        return false;
    records.clear();
    for (Ref& factor : std::span(product.in).first(2)) {
        MirInstruction record = b_[factor];
        // A converted integer is passed on in a variable of its own and converted again later; a
        // constant has no input and is copied. An integer times 3 becomes use, conversion {1},
        // constant, product {2, 3}.
        if (const Ref integer = std::exchange(record.in[0], 0)) {
            const uint32_t variable = b_.mir().variableCount++;
            b_.def(variable, integer);
            records.push_back({.op = MirOp::kUse, .kind = b_[integer].kind, .number = variable});
            record.in[0] = static_cast<Ref>(records.size());
        }
        records.push_back(record);
        factor = static_cast<Ref>(records.size());
    }
    records.push_back(product);
    return true;
}

// Ends no block yet. Operands from `passing` on are needed only until memory changes: what was loaded as an
// atom then becomes a Value where somebody wants one.
FrameCode::Kept FrameCode::keepOperands(uint32_t passing, Locals locals) {
    Kept kept;
    saveBelow(state_->stackBase);
    for (uint32_t slot = state_->stackBase; slot < state_->stackEnd(); ++slot) {
        if (here_.held[slot].saved) continue;
        std::vector<MirInstruction> records;
        const MirInstruction value = b_[here_.held[slot].ref];
        // A product goes by variables made just for it, so it survives changes to locals.
        // `describe` may read locals again, which is right only while they stay as they are.
        if (((*state_)[slot].isProduct && describeProduct(here_.held[slot].ref, records)) ||
            (locals == Locals::kStay && describe(here_.held[slot].ref, records))) {
            kept.emplace_back(slot, std::move(records));
        } else if (slot >= passing && value.op == MirOp::kAtomToValue) {
            // The variable receives the untagged atom's word instead of a Value. The slot stays
            // unsaved, and the block that follows has to get it by way of `kept`.
            b_.def(variableOf(slot), value.in[0]);
            MirInstruction again = value;
            again.in = {1};
            kept.push_back(
                {slot, {{.op = MirOp::kUse, .kind = Kind::kWord, .number = variableOf(slot)}, again}});
        } else {
            b_.def(variableOf(slot), here_.held[slot].ref);
            here_.held[slot].saved = true;
        }
    }
    return kept;
}

void FrameCode::startBlock(LabelId label, const Kept& kept, bool isSeldom) {
    b_.bind(label, isSeldom);
    // Other paths may lead to this label, so nothing known before it holds here, apart from what
    // `kept` describes.
    here_ = BlockKnowledge(here_.held.size());
    for (const auto& [slot, records] : kept) {
        // Position 0 maps to 0, so absent inputs stay absent. If the first two records become @7
        // and @8, inputs {1, 2} of the third turn into {7, 8}.
        std::vector<Ref> made = {0};
        for (MirInstruction record : records) {
            for (Ref& input : record.in) input = made[input];
            made.push_back(b_.append(record));
        }
        here_.held[slot] = {made.back(), false};
    }
}

void FrameCode::emitBlockEnd() {
    b_.remark("       block end\n");
    saveBelow(state_->stackEnd());
}

void FrameCode::emitLabel(TargetId target) {
    newestLabel_ = labelOf(target);
    // No operands are kept here, so code that falls into the label must have gone through
    // `emitBlockEnd`.
    startBlock(newestLabel_);
}

void FrameCode::attendBeforeLoopingTo(LabelId label) {
    // A label that is not bound yet lies ahead, and a jump there closes no loop.
    if (!b_.mir().labels[label]) return;
    noteTurn();
    callIfSet(coreField(Kind::kWord, &core_.attention), Routine::kAttend);
}

void FrameCode::emitJump(TargetId target) {
    // Saving comes before the attention check, whose call may split the block.
    emitBlockEnd();
    attendBeforeLoopingTo(labelOf(target));
    b_.jump(labelOf(target));
}

void FrameCode::emitIf(uint32_t boolean, bool sense, TargetId target) {
    Ref condition = read(boolean);
    // True when the condition is the newest record and one slot alone holds it. If saving or
    // attending has added records since, it is asked again so that it stands next to its jump.
    const bool isForThis = condition + 1 == b_.size() &&
                           std::ranges::count(here_.held, condition, &BlockKnowledge::Held::ref) == 1;
    saveBelow(boolean);
    attendBeforeLoopingTo(labelOf(target));
    if (isForThis && condition + 1 < b_.size()) condition = b_.askAgain(condition);
    b_.jumpIf(condition, sense, labelOf(target));
}

void FrameCode::emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) {
    const Ref number = read(index);
    saveBelow(index);
    std::vector<LabelId> targets;
    for (TargetId target : cases) targets.push_back(labelOf(target));
    const auto isBehind = [&](LabelId label) { return b_.mir().labels[label] != 0; };
    const auto behind = std::ranges::find_if(targets, isBehind);
    // One check serves the whole switch: it is made if any target lies behind, and whichever case
    // is then taken has passed it.
    attendBeforeLoopingTo(behind == targets.end() ? labelOf(otherwise) : *behind);

    const Ref count = b_.word(static_cast<uint32_t>(cases.size()));
    // Compared as unsigned, so an index of -1 becomes 4294967295 and goes to `otherwise`. With
    // three cases, only 0, 1 and 2 reach the table, which has no test of its own here.
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, number, count), false, labelOf(otherwise));
    b_.jumpTable(number, std::move(targets));
}

void FrameCode::emitThrow(uint32_t slot) {
    call(Routine::kThrow, {box(operand(slot))});
}

}  // namespace ork2::jit
