// Texts that grow.
//
// `out += letter` mostly needs no new string: when only the local knows the old one, that becomes the longer
// one itself. Such a local has a variable beside it for the address of the text that it alone knows. Whoever
// reads the local to keep its text clears that; looking at letters or comparing does no harm. The sum in
// `a + b + c` grows, too, while it is known to one operand only.
#include <algorithm>

#include "vm2/jit/lowering/frame.h"
#include "vm2/jit/lowering/method_code.h"

namespace ork2::jit {

namespace {

struct Destination {
    uint32_t local;
    bool isString;  // what goes there has been converted
};

// The local that takes the operand on top at once, as a text or as it is.
std::optional<Destination> destinationAt(std::span<const uint8_t> code, uint64_t pc) {
    for (bool isString = false; pc < code.size();) {
        const Instruction next = Instruction::decode(code, static_cast<uint32_t>(pc));
        if (next.op == Op::kSetLocal) return Destination{next.first, isString};
        if (next.op >= Op::kSetLocal0 && next.op <= Op::kSetLocal3)
            return Destination{static_cast<uint32_t>(next.op) - static_cast<uint32_t>(Op::kSetLocal0),
                               isString};
        if (next.op != Op::kCoerceS && next.op != Op::kConvertS && next.op != Op::kCoerceA)
            return std::nullopt;
        isString |= next.op != Op::kCoerceA;
        pc = next.next();
    }
    return std::nullopt;
}

}  // namespace

// Sums go there, and texts do.
void FrameCode::findOwnTexts() {
    const std::span<const uint8_t> code = codeOf(method_);
    std::set<uint32_t> sums, texts;
    for (uint64_t pc = 0; pc < code.size();) {
        const Instruction instruction = Instruction::decode(code, static_cast<uint32_t>(pc));
        pc = instruction.next();
        if (instruction.op != Op::kAdd && instruction.op != Op::kPushString) continue;
        const std::optional<Destination> to = destinationAt(code, pc);
        if (!to || formOf(to->local) != Form::kValue) continue;
        if (instruction.op == Op::kAdd) sums.insert(to->local);
        if (instruction.op == Op::kPushString || to->isString) texts.insert(to->local);
    }
    for (const uint32_t local : sums) {
        if (!texts.contains(local)) continue;
        ownTexts_[local] = b_.mir().variableCount++;
        b_.def(ownTexts_[local], b_.word(0));
    }
}

// What the value was converted from, if that is the same text.
Ref FrameCode::textIn(Ref value) const {
    for (;;) {
        const MirInstruction& record = b_[value];
        if (record.op == MirOp::kBox || record.op == MirOp::kTextIn) {
            value = record.in[0];
        } else if (record.op == MirOp::kIfUnequal) {
            value = record.in[2];
        } else {
            return value;
        }
    }
}

// Somebody may keep the text from now on. An operand of an earlier block may be that of any local.
void FrameCode::share(uint32_t slot, Ref value) {
    const Rep rep = (*state_)[slot].rep();
    if ((here_.newTexts.empty() && ownTexts_.empty()) || (rep != Rep::kAtom && rep != Rep::kString)) return;
    const Ref text = textIn(value);
    here_.newTexts.erase(text);
    const MirInstruction record = b_[text];
    for (const auto& [local, own] : ownTexts_) {
        const bool isFromBefore =
            record.op == MirOp::kUse &&
            (record.variable() == variableOf(local) || record.variable() >= variableOf(state_->localCount));
        if (isFromBefore || text == textIn(here_.held[local].ref)) b_.def(own, b_.word(0));
    }
}

void FrameCode::noteStored(uint32_t local, Ref value) {
    const auto own = ownTexts_.find(local);
    if (own == ownTexts_.end()) return;
    const Ref text = textIn(value);
    const bool isNew = here_.newTexts.erase(text);
    b_.def(own->second, !isNew ? b_.word(0) : b_[text].kind == Kind::kValue ? toPointer(text) : text);
}

// What may grow in place of the sum of two operands: nobody needs it any more then.
Ref FrameCode::ownTextFor(uint32_t slot, Ref left) {
    const Ref text = textIn(left);
    if (here_.newTexts.erase(text)) return b_[text].kind == Kind::kValue ? toPointer(text) : text;
    if (ownTexts_.empty() || slot != state_->stackBase) return b_.word(0);
    const std::span<const uint8_t> code = codeOf(method_);
    const std::optional<Destination> to = destinationAt(code, Instruction::decode(code, state_->pc).next());
    const auto own = to ? ownTexts_.find(to->local) : ownTexts_.end();
    return own == ownTexts_.end() ? b_.word(0) : b_.use(own->second, Kind::kWord);
}

// Takes back the join that has made a text, if nobody else needs that. Texts never change, so a later one
// does.
std::optional<MirInstruction> FrameCode::takeBackJoin(Ref text) {
    const MirInstruction record = b_[text];
    if (record.routine != Routine::kJoin) return std::nullopt;
    for (Ref later = text + 1; later < b_.size(); ++later)
        if (std::ranges::count(b_[later].in, text)) return std::nullopt;
    b_.forget(text);
    return record;
}

// Two parts at a time. `a + (b + c)` makes no text of the second sum.
Ref FrameCode::join(uint32_t slot) {
    constexpr size_t kMostTakenBack = 16;
    Ref joined = peek(slot);
    Typed right = peekOperand(slot + 1);
    std::vector<Ref> parts;  // the last one first
    const auto takeLast = [&](Ref sum) {
        const std::optional<MirInstruction> record = takeBackJoin(sum);
        if (record) parts.push_back(record->in[1]);
        return record;
    };
    for (bool isNew = here_.newTexts.contains(right.ref); isNew && parts.size() < kMostTakenBack;) {
        const std::optional<MirInstruction> sum = takeLast(right.ref);
        if (!sum) break;
        right = {sum->in[0], Rep::kString};
        isNew = sum->in[2] == sum->in[0];
    }
    parts.push_back(box(right));
    Ref own = ownTextFor(slot, joined);
    if (const std::optional<MirInstruction> sum = own == joined ? takeLast(joined) : std::nullopt) {
        joined = sum->in[0];
        own = sum->in[2];
    }
    while (!parts.empty()) {
        Inputs inputs = {joined, parts.back()};
        parts.pop_back();
        const bool isLast = parts.empty();
        inputs[2] = isLast ? own : parts.back();
        if (!isLast) {
            inputs[3] = own;
            parts.pop_back();
        }
        own = joined = call(isLast ? Routine::kJoin : Routine::kJoinBoth, inputs);
    }
    here_.newTexts.insert(joined);
    return joined;
}

// Only where a local waits for the sum that mostly holds a text.
std::optional<Ref> FrameCode::joinAny(uint32_t slot) {
    if (ownTexts_.empty()) return std::nullopt;
    const Ref own = ownTextFor(slot, peek(slot));
    if (b_.constantOf(own)) return std::nullopt;
    const Ref left = box(peekOperand(slot));
    const Ref joined = call(Routine::kJoinAny, {left, box(peekOperand(slot + 1)), own});
    here_.newTexts.insert(joined);
    return joined;
}

}  // namespace ork2::jit
