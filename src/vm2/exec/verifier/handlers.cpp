// Exception handlers. One is entered with the registers as they were before the instruction that threw, no
// scopes, and the exception on the stack; so every state that such an instruction can start from is merged
// into its own.
#include <algorithm>
#include <utility>

#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

namespace {

// Instructions that can throw although opcodes.def does not say so, which is what compilers of files go by.
bool throwsUnannounced(Op op) {
    switch (op) {
        case Op::kGetSlot:
        case Op::kSetSlot:
        case Op::kSetGlobalSlot:
        case Op::kPushScope:
        case Op::kPushWith:
        case Op::kReturnValue:
        case Op::kReturnVoid:
        case Op::kBkpt:
        case Op::kBkptLine:
        case Op::kSxi1:
        case Op::kSxi8:
        case Op::kSxi16:
            return true;
        default:
            // Both ranges rest on the order in which Op declares its members, so an opcode put
            // between their ends counts as throwing too.
            return (op >= Op::kIfNlt && op <= Op::kLookupSwitch) || (op >= Op::kLi8 && op <= Op::kSf64);
    }
}

}  // namespace

std::span<ExceptionHandler> Verifier::handlers() const {
    return method_.exceptions ? method_.exceptions->handlers() : std::span<ExceptionHandler>();
}

// The table is made once: functions that an earlier walk has met know the types of its catch scopes.
void Verifier::parseExceptionHandlers() {
    // The table starts right behind the last byte of the code.
    KobReader reader(pool_, method_.body.codePos + method_.body.codeLength, toplevel_);
    const uint32_t count = reader.count();
    if (!count) return;
    ExceptionHandlerTable* table = ExceptionHandlerTable::make(core_, count);
    for (uint32_t i = 0; i < count; ++i) {
        const ExceptionHandler& handler = table->handlers()[i] = readHandler(reader, i);
        Target& target = getTarget(handler.target);
        // As a label the handler's state keeps no literals, and outside the scopes no knowledge
        // that a value is not null.
        target.isLabel = true;
        rangesAhead_.push_back({i, &target});
        catches_.emplace(handler.target, i);
        handlerTargets_.push_back(target.id);
    }
    // Set only when all entries have been read, and before the sort, which looks up the ranges
    // through handlers(). If an earlier walk has set a table, that one stays.
    if (!method_.exceptions) method_.exceptions = table;
    // The range that starts first ends up at the back, where protectInstruction takes it off
    // cheaply: starts 4, 10 and 2 are sorted to 10, 4, 2. Equal starts keep their table order.
    std::ranges::stable_sort(rangesAhead_, std::greater(),
                             [&](auto& range) { return handlers()[range.index].from; });
}

ExceptionHandler Verifier::readHandler(KobReader& reader, uint32_t index) {
    const uint32_t from = reader.u30(), to = reader.u30(), target = reader.u30(), typeIndex = reader.u30();
    // Index 0 means a handler for any type, and below, a name index of 0 means that the exception
    // has no name.
    Traits* type = typeIndex ? checkClassType(typeIndex) : nullptr;
    const uint32_t nameIndex = reader.u30();
    const Multiname* name = nameIndex ? &checkMultiname(nameIndex) : nullptr;
    if (verbose_) {
        core_.console.format("            exception[%d] from=%d to=%d target=%d type=%t name=", index, from,
                             to, target, type);
        (name ? core_.console.writeMultiname(name) : core_.console.write("(none)")).writeChar('\n');
    }
    // The bounds must ascend, from <= to <= target <= code size; an empty range passes.
    if (from > to || to > target || target > code_.size()) fail(ErrorId::kIllegalHandler);
    if (name && !(name->isBinding() && name->getNamespace())) fail(ErrorId::kPoolEntryWrongType, nameIndex);
    return {from, to, target, type,
            name ? Traits::newCatchTraits(pool_, name->name, name->getNamespace(), type) : types_.object};
}

// Opens the ranges that begin by this instruction, merges the state into the handlers of the open
// ones, then closes those that are over. It has to see the state before the instruction changes
// it.
void Verifier::protectInstruction() {
    const uint32_t pc = state_.pc;
    while (!rangesAhead_.empty() && handlers()[rangesAhead_.back().index].from <= pc) {
        spend(openRanges_.size());
        const Protection& range = rangesAhead_.back();
        // Keeps the open ranges in the order of their table entries, wherever they start.
        openRanges_.insert(std::ranges::upper_bound(openRanges_, range.index, {}, &Protection::index), range);
        rangesAhead_.pop_back();
    }
    spend(openRanges_.size());

    const bool announced = opcodeInfo(instruction_.op).mayThrow;
    for (Protection& range : openRanges_) {
        const ExceptionHandler& handler = handlers()[range.index];
        // The start of a range goes into the handler whatever the instruction is. That gives the
        // handler a state, in which the killed registers can be marked at once.
        if (pc == handler.from && !range.handler->passed) {
            mergeIntoHandler(range, Conflict::kFails);
            markKilledRegisters(range);
        } else if (pc < handler.to && announced) {
            mergeIntoHandler(range, Conflict::kFails);
        } else if (pc < handler.to && (throwsUnannounced(instruction_.op) || catches_.contains(pc))) {
            // As these throws are not announced, a clash of register types only kills the register
            // and does not refuse the method. The start of a catch counts as well, since
            // receiveException may convert the exception there.
            mergeIntoHandler(range, Conflict::kKills);
        }
    }
    // Comes after the merges, so a range with from = to = 8 still reaches its handler once, at 8.
    std::erase_if(openRanges_, [&](const Protection& range) { return handlers()[range.index].to <= pc; });
}

void Verifier::mergeIntoHandler(Protection& protection, Conflict conflict) {
    // Registers that have not changed since the last merge have nothing new to tell this handler.
    if (protection.mergedVersion == registersVersion_) return;
    protection.mergedVersion = registersVersion_;

    // For the merge the frame poses as the handler's entry: no scopes and one operand, the
    // exception, of type any. The lowest operand slot is overwritten for that, so it is saved and
    // put back with both depths.
    const uint32_t scopeDepth = std::exchange(state_.scopeDepth, 0),
                   stackDepth = std::exchange(state_.stackDepth, 1);
    const FrameValue lowest = std::exchange(state_[state_.stackBase], {});
    mergeState(*protection.handler, conflict);
    state_[state_.stackBase] = lowest;
    state_.scopeDepth = scopeDepth;
    state_.stackDepth = stackDepth;
}

// Needs the handler's state to be stored already, as it writes into its values.
void Verifier::markKilledRegisters(const Protection& protection) {
    constexpr uint64_t kWorkOfDecoding = 4;
    for (uint64_t pc = state_.pc; pc < handlers()[protection.index].to;) {
        spend(kWorkOfDecoding);
        const Instruction inside = Instruction::decode(code_, static_cast<uint32_t>(pc));
        // The handler cannot tell whether the throw came before or after the kill, so the register
        // counts as killed for the whole range.
        if (inside.op == Op::kKill)
            protection.handler->values[checkRegister(inside.first)] = {.killed = true};
        pc = inside.next();
    }
}

// Several table entries may share one target; the exception is then coerced to the type of each of
// them. With a maxStack of 0 the exception alone is one operand too many, and the method fails.
void Verifier::receiveException() {
    const auto [first, end] = catches_.equal_range(state_.pc);
    for (auto entry = first; entry != end && state_.stackDepth; ++entry) {
        if (state_.stackDepth > method_.body.maxStack) fail(ErrorId::kStackOverflow);
        coerce(top(), handlers()[entry->second].type);
    }
}

}  // namespace ork2
