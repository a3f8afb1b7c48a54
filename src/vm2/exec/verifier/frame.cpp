// What all rules share: the operand stack, the registers, conversions, and the checks of the pool's indexes.
#include <algorithm>
#include <functional>

#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

namespace {

// Models the operand stack and the registers as typed slots, and keeps that model in step with the
// code sent to the sink. A rule checks depths and indexes first, then emits, then changes the
// types, because the sink reads the state from before the operation. Conversions emit nothing
// where the known type already proves the result. Work that cannot be bound goes through a site
// and callLate, and sites of earlier walks are found again by their code offsets.
constexpr int kMaxTypeNesting = 64;  // of Vector.<Vector.<...>>

}  // namespace

// --- The stack

void Verifier::checkStack(uint64_t popped, uint32_t pushed) {
    // Underflow must be ruled out first, or the unsigned subtraction below would wrap. At depth 3,
    // popping 2 and pushing 1 needs a maxStack of at least 2.
    if (state_.stackDepth < popped) fail(ErrorId::kStackUnderflow);
    if (state_.stackDepth - popped + pushed > method_.body.maxStack) fail(ErrorId::kStackOverflow);
}

// Does not test the depth: callers run checkStack first. The slot is overwritten as a whole, so a
// literal or actual type of an earlier value does not survive.
void Verifier::push(Traits* type, bool notNull) {
    ++state_.stackDepth;
    state_[top()] = {type, notNull};
}

void Verifier::replace(uint32_t count, Traits* type, bool notNull) {
    pop(count);
    push(type, notNull);
}

void Verifier::pushConstant(Traits* type, Value value) {
    sink_.emitConst(state_.stackEnd(), value, repOf(type));
    push(type, !value.isNullOrUndefined());
    // Must follow push, which would wipe the literal.
    if (value.isString()) state_[top()].literal = value.string();
}

void Verifier::pushCopy(uint32_t slot) {
    state_[slot].isProduct = false;
    sink_.emitCopy(slot, state_.stackEnd());
    push(state_[slot].traits, state_[slot].notNull);
    // push carries over just the type and notNull, so the actual type is copied by hand.
    state_[top()].actual = state_[slot].actual;
}

// --- The registers

void Verifier::setValue(uint32_t slot, FrameValue value) {
    // The version moves when a register's known value really changes. Stack slots and writes of an
    // equal value leave it alone.
    if (slot < state_.localCount && state_[slot] != value) ++registersVersion_;
    state_[slot] = value;
}

void Verifier::resetRegister(uint32_t index, Traits* type, bool killed) {
    constexpr uint64_t kWorkOfCode = 64;  // a label may need this for every register
    spend(kWorkOfCode);
    sink_.emitConst(index, startValueOf(type, types_), repOf(type));
    setValue(index, {.traits = type, .killed = killed});
}

uint32_t Verifier::checkRegister(uint32_t index) {
    if (index >= state_.localCount) fail(ErrorId::kInvalidRegister, index);
    return index;
}

uint32_t Verifier::readRegister(uint32_t index) {
    const FrameValue& value = state_[checkRegister(index)];
    // A killed register is read as a fresh value of type *. The reset leaves its type null, so a
    // second read emits nothing.
    if (value.killed && value.traits) resetRegister(index, nullptr, true);
    return index;
}

// --- Types

void Verifier::checkType(uint32_t slot, Traits* expected) {
    // The types must be identical: a subtype of the expected one fails too.
    if (state_[slot].traits != expected) fail(ErrorId::kIllegalOperandType, state_[slot].traits, expected);
}

void Verifier::coerce(uint32_t slot, Traits* type) {
    const Traits* from = state_[slot].traits;
    // A killed value goes on even if its type is right, so that setValue clears the mark.
    if (from == type && !state_[slot].killed) return;
    // From a subclass to its base nothing is emitted; from a base to a subclass the sink must
    // convert or test. The type of null suits any type with a compatible representation.
    const bool fits = isMachineCompatible(type, from) &&
                      (!type || from == types_.null || (from && from->isSubtypeOf(type)));
    if (!fits) sink_.emitCoerce(slot, type);
    FrameValue value = {type, state_[slot].notNull};
    // An object type given up for * is kept here, so that a later rule can still make use of it.
    if (!type && from && from->rep == Rep::kObject) value.actual = state_[slot].traits;
    setValue(slot, value);
}

void Verifier::nullCheck(uint32_t slot) {
    FrameValue& value = state_[slot];
    // Numbers and booleans cannot be null and need no code. Setting the flag makes a second check
    // of the same value free.
    if (!value.notNull && (value.rep() == Rep::kAtom || isPointerRep(value.rep()))) sink_.emitNullCheck(slot);
    value.notNull = true;
}

void Verifier::convertToString(uint32_t slot) {
    // A String that may be null is converted as well, since the result is marked as not null.
    if (state_[slot].traits != types_.string || !state_[slot].notNull) sink_.emit(Op::kConvertS, slot);
    state_[slot] = {types_.string, true};
}

// --- What is left to run time

RowSite* Verifier::newRowSite(uint32_t count) {
    auto* site = newSite<RowSite>();
    site->count = count;
    return site;
}

CallSite* Verifier::newCallSite(const Multiname& name, uint32_t argumentCount) {
    auto* site = newSite<CallSite>(name);
    site->argumentCount = static_cast<int32_t>(argumentCount);
    return site;
}

void Verifier::findOlderSites() {
    for (Site* site = method_.sites; site; site = site->next) {
        if (site->codeOffset != UINT32_MAX) olderSites_.push_back(site);
    }
    // Sorted from high to low, so that the lowest offset is at the back, where nextOlderSite can
    // pop it cheaply.
    std::ranges::stable_sort(olderSites_, std::greater(), &Site::codeOffset);
}

// Of those that earlier walks have made for this instruction. The newest comes last.
Site* Verifier::nextOlderSite(const Multiname& name) {
    // Relies on a walk that goes forward: at pc 12 a site of offset 5 is dropped for good, and one
    // of offset 12 is returned if its name has the same text.
    while (!olderSites_.empty() && olderSites_.back()->codeOffset <= state_.pc) {
        Site* older = olderSites_.back();
        olderSites_.pop_back();
        if (older->codeOffset == state_.pc && older->name.name == name.name) return older;
    }
    return nullptr;
}

// The result is tested against its type: a routine may end in a script's or a native's own code.
void Verifier::callLate(LateOp op, Site* site, uint32_t operands, Traits* type, bool notNull) {
    checkStack(operands, 1);
    if (lateOperation(op).usesScopes) spend(state_.scopeDepth);
    sink_.emitLate(op, site, below(operands), operands);
    // For Object or *, the coercion below finds the type already right and emits nothing. For any
    // other type the result enters as *, which makes coerce emit the test.
    replace(operands, type == types_.object ? type : nullptr, notNull);
    coerce(top(), type);
}

// --- The pool

uint32_t Verifier::checkIndex(uint32_t index, size_t count) {
    // Index 0 is refused here, while checkMethod accepts it, as methods count from 0.
    if (index == 0 || index >= count) fail(ErrorId::kPoolIndexRange, index, static_cast<uint32_t>(count));
    return index;
}

const Multiname& Verifier::checkMultiname(uint32_t index) {
    const Multiname& name = pool_.multiname(checkIndex(index, pool_.multinames.size()));
    spend(name.namespaces().size());
    return name;
}

Traits* Verifier::checkClassType(uint32_t index, int depth) {
    // Type parameters are pool indexes themselves and could form a circle. The limit ends such a
    // recursion.
    if (depth > kMaxTypeNesting) fail(ErrorId::kCorruptKob);
    const Multiname& name = checkMultiname(index);
    Traits* type = pool_.getNamedTraits(name, toplevel_);
    if (type && name.isParameterized()) {
        // A parameter index of 0 gives null, the type *.
        Traits* parameter = name.typeParameter ? checkClassType(name.typeParameter, depth + 1) : nullptr;
        type = pool_.resolveParameterizedType(type, parameter);
    }
    if (!type) fail(ErrorId::kClassNotFound, name);
    return type;
}

MethodInfo* Verifier::checkMethod(uint32_t index) {
    const auto count = static_cast<uint32_t>(pool_.methods.size());
    if (index >= count) fail(ErrorId::kMethodIndexRange, index, count);
    return pool_.methods[index];
}

}  // namespace ork2
