// Branches, and the joining of types where paths meet.
#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

namespace {

constexpr uint64_t kMaxValuesStored = 16 << 20;  // in the states of all targets at one time

// Where a target keeps a live slot, and the other way round.
uint32_t slotOf(const FrameState& state, uint32_t index) {
    // A target stores its live slots without the gap between the scopes and the operands. With 3
    // locals, 2 scopes and stackBase 8, index 4 is slot 4, and index 5 is slot 5 - 5 + 8 = 8.
    return index < state.scopeEnd() ? index : index - state.scopeEnd() + state.stackBase;
}

}  // namespace

// Ids are given in the order in which offsets are first mentioned. Callers hold references and
// pointers to targets while they ask for others, so the container must not move its entries.
Verifier::Target& Verifier::getTarget(int64_t offset) {
    const auto [entry, isNew] = targets_.try_emplace(offset);
    if (isNew) entry->second.id = targetCount_++;
    return entry->second;
}

// A backward branch may bring a null where the jumps up to here have not, or another text.
void Verifier::makeLabel(Target& target) {
    target.isLabel = true;
    // Scope entries keep their notNull, here as in storeState and mergeState. If no state is
    // stored yet, the flag alone has to do, and storeState heeds it later.
    const uint32_t scopeEnd = state_.localCount + target.scopeDepth;
    for (uint32_t i = 0; i < target.values.size(); ++i) {
        target.values[i].literal = nullptr;
        if (i < state_.localCount || i >= scopeEnd) target.values[i].notNull = false;
    }
}

// A target that only later jumps reach takes the state that stands before it in the code.
void Verifier::arriveAtTarget(Target& target) {
    if (!unreachable_) {
        // Registers are adapted while the block before is still open, so that this happens only on
        // the way that falls through.
        adaptKilledRegisters(target);
        sink_.emitBlockEnd();
    }
    if (!unreachable_ || !target.initialized) mergeState(target);
    if (verbose_) core_.console.format("B%d:\n", targetsPassed_);

    loadState(target);
    // From here on code is checked against this state, so mergeValue no longer lets a later branch
    // widen it.
    target.passed = true;
    ++targetsPassed_;
    unreachable_ = false;

    sink_.emitLabel(target.id);
    // Comes after the label, so it holds for every way into the block.
    for (uint32_t i = 0; i < state_.localCount; ++i) {
        if (state_[i].killed) resetRegister(i, nullptr, true);
    }
}

// A killed register may meet any type: it takes that type's start value on the way.
void Verifier::adaptKilledRegisters(const Target& target) {
    // Registers are killed only on account of handlers, so a method without them has nothing to
    // adapt. A target without a state will take the register as it is.
    if (!target.initialized || !method_.exceptions) return;
    for (uint32_t i = 0; i < state_.localCount; ++i) {
        const FrameValue& known = target.values[i];
        if (state_[i].killed && !known.killed && state_[i].traits != known.traits)
            resetRegister(i, known.traits, true);
    }
}

// The first state to arrive is stored as it is; each later one must have the same depths and is
// then joined value by value. Conflict decides what becomes of a register whose types clash.
void Verifier::mergeState(Target& target, Conflict conflict) {
    const uint32_t count = state_.scopeEnd() + state_.stackDepth;
    spend(count);
    if (!target.initialized) return storeState(target);
    if (state_.stackDepth != target.stackDepth)
        fail(ErrorId::kStackUnbalanced, state_.stackDepth, target.stackDepth);
    if (state_.scopeDepth != target.scopeDepth)
        fail(ErrorId::kScopeUnbalanced, state_.scopeDepth, target.scopeDepth);
    for (uint32_t i = 0; i < count; ++i) {
        FrameValue& known = target.values[i];
        const FrameValue& arriving = state_[slotOf(state_, i)];
        // A register once killed in the target stays so, whatever arrives.
        if (known != arriving && !known.killed) mergeValue(target, known, arriving, conflict);
        if (target.isLabel && (i < state_.localCount || i >= state_.scopeEnd())) known.notNull = false;
    }
}

void Verifier::storeState(Target& target) {
    const uint32_t count = state_.scopeEnd() + state_.stackDepth;
    valuesStored_ += count;
    // Past 16,777,216 stored values the whole work allowance is spent at once, which bounds memory
    // by the same means as time.
    if (valuesStored_ > kMaxValuesStored) spend(kMaxWork);
    target.initialized = true;
    target.scopeDepth = state_.scopeDepth;
    target.stackDepth = state_.stackDepth;
    target.values.resize(count);
    for (uint32_t i = 0; i < count; ++i) {
        const FrameValue& value = state_[slotOf(state_, i)];
        const bool isScope = i >= state_.localCount && i < state_.scopeEnd();
        // The facts that hold only along a single path, isProduct and actual, are left out. A
        // killed value loses its type too.
        target.values[i] = value.killed ? FrameValue{.killed = true}
                                        : FrameValue{.traits = value.traits,
                                                     .notNull = value.notNull && (isScope || !target.isLabel),
                                                     .isWith = value.isWith,
                                                     .literal = target.isLabel ? nullptr : value.literal};
    }
}

void Verifier::mergeValue(const Target& target, FrameValue& known, const FrameValue& arriving,
                          Conflict conflict) {
    if (known.isWith != arriving.isWith) fail(ErrorId::kTypesIrreconcilable, known.traits, arriving.traits);
    Traits* merged = known.traits;
    if (merged != arriving.traits) {
        // Paid before the search, which walks both base chains several times: depths of 3 and 5
        // cost 32.
        spend(4 * (depthOf(merged) + depthOf(arriving.traits)));
        const std::optional<Traits*> common = findCommonBase(known.traits, arriving.traits, types_);
        // A clash may kill the register only while the code at the target is still unchecked.
        // Afterwards that code relies on the type, and the method fails.
        if (!common && !target.passed && (conflict == Conflict::kKills || arriving.killed)) {
            known = {.killed = true};
            return;
        }
        if (!common && !known.traits) fail(ErrorId::kTypesIrreconcilable, arriving.traits, known.traits);
        if (!common) fail(ErrorId::kTypesIrreconcilable, known.traits, arriving.traits);
        merged = *common;
    }
    // Losing notNull does not matter for any or for numbers.
    const bool losesNotNull = known.notNull && !arriving.notNull && merged && !known.isNumeric();
    // Code behind a passed target was checked with the old type. A branch back may bring a
    // subtype, which leaves the merged type as it was, but not a base or an unrelated type.
    if (target.passed && (merged != known.traits || losesNotNull)) {
        fail(ErrorId::kTypesIrreconcilable, known.traits, merged);
    }
    known.traits = merged;
    known.notNull &= arriving.notNull;
    if (known.literal != arriving.literal) known.literal = nullptr;
}

void Verifier::loadState(const Target& target) {
    state_.scopeDepth = target.scopeDepth;
    state_.stackDepth = target.stackDepth;
    for (uint32_t i = 0; i < target.values.size(); ++i) {
        state_[slotOf(state_, i)] = target.values[i];
    }
    // A new version makes the open ranges merge these registers into their handlers again.
    ++registersVersion_;
}

// --- The rules

void Verifier::jump() {
    Target& target = getTarget(instruction_.target());
    // Must come before the jump is emitted, since nothing after it runs on this way; the merge
    // then sees the adapted registers.
    adaptKilledRegisters(target);
    sink_.emitJump(target.id);
    mergeState(target);
    unreachable_ = true;
}

void Verifier::branchIf(bool sense) {
    checkStack(1, 0);
    coerce(top(), types_.boolean);
    Target& target = getTarget(instruction_.target());
    adaptKilledRegisters(target);
    sink_.emitIf(top(), sense, target.id);
    // The condition is gone on both ways, so it is popped before the state is merged into the
    // target.
    pop();
    // A product that lies below the condition has now lived through a branch and no longer counts
    // as fresh.
    for (uint32_t slot = state_.stackBase; slot < state_.stackEnd(); ++slot) state_[slot].isProduct = false;
    mergeState(target);
}

void Verifier::compareAndBranch(Op comparison, bool sense) {
    anyBinary(comparison, types_.boolean);
    branchIf(sense);
}

void Verifier::lookupSwitch() {
    checkStack(1, 0);
    checkType(top(), types_.intType);
    Target& otherwise = getTarget(instruction_.target());
    // The operand is the highest case index, so 2 means three cases. If the instruction runs past
    // the end of the code, no case is read, and the check below fails.
    const uint32_t caseCount = instruction_.next() <= code_.size() ? instruction_.second + 1 : 0;
    const auto caseTarget = [&](uint32_t i) -> Target& {
        return getTarget(instruction_.caseTarget(code_, i));
    };

    // One emitted switch serves all targets, so the registers are adapted to each of them before
    // it.
    adaptKilledRegisters(otherwise);
    caseTargets_.clear();
    for (uint32_t i = 0; i < caseCount; ++i) {
        spend(state_.localCount);
        adaptKilledRegisters(caseTarget(i));
        caseTargets_.push_back(caseTarget(i).id);
    }
    sink_.emitSwitch(top(), caseTargets_, otherwise.id);
    pop();

    mergeState(otherwise);
    if (!caseCount) fail(ErrorId::kLastInstructionTooLong);
    for (uint32_t i = 0; i < caseCount; ++i) mergeState(caseTarget(i));
    unreachable_ = true;
}

}  // namespace ork2
