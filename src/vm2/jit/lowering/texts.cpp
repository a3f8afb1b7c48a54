// Texts that grow, and the library's methods of strings.
//
// `out += letter` mostly needs no new string: when only the local knows the old one, that becomes the longer
// one itself. Such a local has a variable beside it for the address of the text that it alone knows. Whoever
// reads the local to keep its text clears that; looking at letters or comparing does no harm. Likewise the
// sum in `a + b + c` grows while it is known to one operand only.
#include <algorithm>

#include "vm2/jit/lowering/lowering.h"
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
void CodegenMIR::findOwnTexts() {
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
Ref CodegenMIR::textIn(Ref value) const {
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
void CodegenMIR::share(uint32_t slot, Ref value) {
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

void CodegenMIR::noteStored(uint32_t local, Ref value) {
    const auto own = ownTexts_.find(local);
    if (own == ownTexts_.end()) return;
    const Ref text = textIn(value);
    const bool isNew = here_.newTexts.erase(text);
    b_.def(own->second, !isNew ? b_.word(0) : b_[text].kind == Kind::kValue ? toPointer(text) : text);
}

// What may grow in place of the sum of two operands: nobody needs it any more then.
Ref CodegenMIR::ownTextFor(uint32_t slot, Ref left) {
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
std::optional<MirInstruction> CodegenMIR::takeBackJoin(Ref text) {
    const MirInstruction record = b_[text];
    if (record.routine != Routine::kJoin) return std::nullopt;
    for (Ref later = text + 1; later < b_.size(); ++later)
        if (std::ranges::count(b_[later].in, text)) return std::nullopt;
    b_.forget(text);
    return record;
}

// Two parts at a time. `a + (b + c)` makes no text of the second sum.
Ref CodegenMIR::join(uint32_t slot) {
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
std::optional<Ref> CodegenMIR::joinAny(uint32_t slot) {
    if (ownTexts_.empty()) return std::nullopt;
    const Ref own = ownTextFor(slot, peek(slot));
    if (b_.constantOf(own)) return std::nullopt;
    const Ref left = box(peekOperand(slot));
    const Ref joined = call(Routine::kJoinAny, {left, box(peekOperand(slot + 1)), own});
    here_.newTexts.insert(joined);
    return joined;
}

// --- The library's methods

static std::optional<Routine> textRoutine(const MethodInfo& method) {
    struct Row {
        LibraryMethod method;
        Routine routine;
        Routine byInt{};  // of the twin that takes integers
    };
    static constexpr Row kRows[] = {
        {LibraryMethod::kStringIndexOf, Routine::kIndexOfByReal, Routine::kIndexOfByInt},
        {LibraryMethod::kStringLastIndexOf, Routine::kLastIndexOfByReal, Routine::kLastIndexOfByInt},
        {LibraryMethod::kStringSubstring, Routine::kSubstringByReal, Routine::kSubstringByInt},
        {LibraryMethod::kStringSlice, Routine::kSliceByReal, Routine::kSliceByInt},
        {LibraryMethod::kStringSubstr, Routine::kSubstrByReal, Routine::kSubstrByInt},
        {LibraryMethod::kStringToUpperCase, Routine::kToUpperCase},
        {LibraryMethod::kStringToLowerCase, Routine::kToLowerCase},
    };
    const auto* row = std::ranges::find(kRows, method.library, &Row::method);
    if (row == std::end(kRows)) return std::nullopt;
    return method.paramRep(method.paramCount) == Rep::kInt ? row->byInt : row->routine;
}

Ref CodegenMIR::callTextRoutine(Routine routine, const MethodInfo& method, Ref text, uint32_t arguments,
                                uint32_t argc) {
    Inputs inputs = {text};
    for (int32_t i = 1; i <= method.paramCount; ++i) {
        const bool isGiven = i <= static_cast<int32_t>(argc);
        inputs[static_cast<size_t>(i)] =
            isGiven ? coerce(operand(arguments + static_cast<uint32_t>(i) - 1), method.paramType(i))
                    : constantOf(Value::of(method.defaultValue(i)), method.paramRep(i));
    }
    return call(routine, inputs);
}

bool CodegenMIR::callTextMethod(const EarlyCall& early, uint32_t receiver) {
    const MethodInfo& method = *early.method;
    if (early.kind != EarlyCall::kVirtual) return false;
    if (method.library == LibraryMethod::kStringFromCharCode && early.argc == 1) {
        write(receiver, call(Routine::kFromCharCode, {toInt(operand(receiver + 1))}));
        return true;
    }
    const std::optional<Routine> routine = textRoutine(method);
    if (routine) write(receiver, callTextRoutine(*routine, method, read(receiver), receiver + 1, early.argc));
    return routine.has_value();
}

// Of an untyped receiver that was a string so far.
bool CodegenMIR::callMethodOfText(LateOp op, CallSite* site, uint32_t first) {
    const Traits* type = core_.traits.string;
    const auto argc = static_cast<uint32_t>(site->argumentCount);
    if (op != LateOp::kCallProperty || site->name.isRuntime() || site->type != type ||
        !site->binding.isMethod() || isBare() || !canBranchInCall(argc + 1)) {
        return false;
    }
    const MethodInfo& method = *type->methods()[site->binding.index()];
    const std::optional<Routine> routine =
        method.is(MethodInfo::kResolved) ? textRoutine(method) : std::nullopt;
    if (!routine || !method.acceptsCount(site->argumentCount)) return false;
    const LabelId other = b_.newLabel(), done = b_.newLabel();
    const Kept kept = keepOperands();
    const Ref start = b_.size();
    tendToDouble_[first] = false;
    callIfWatched(other);
    const Ref text = withRoutine(MirOp::kTextIn, Routine::kNoText, {box(operand(first))});
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, text, b_.word(0)), true, other);
    const Ref result = callTextRoutine(*routine, method, text, first + 1, argc);
    b_.def(variableOf(first), box({result, method.returnRep}));
    b_.jump(done);
    startBlock(other, kept, true);
    b_.def(variableOf(first), callLate(op, site, first, argc + 1));
    finishCall(done, kept, first, start);
    return true;
}

}  // namespace ork2::jit
