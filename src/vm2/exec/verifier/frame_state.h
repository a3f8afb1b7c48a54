// What the verifier knows about a method's frame at one instruction: the static type of every register, scope
// entry and operand. All three are slots of one row, in that order.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "vm2/core/traits.h"
#include "vm2/core/value.h"

namespace ork2 {

struct BuiltinTraits;

struct FrameValue {
    Traits* traits = nullptr;  // null: any
    bool notNull = false;      // nor undefined
    bool isWith = false;
    // A register that a protected range may have killed before its handler was entered, and that nothing has
    // been stored in since. It reads as undefined and takes part in no merge; `traits` only says in which
    // form it lies.
    bool killed = false;
    // An operand that is the product of two ints or uints and has gone nowhere yet. Converted to an integer
    // now, it keeps the low 32 bits of the exact product, which hash functions rely on.
    bool isProduct = false;
    // Where `traits` says "any": the class that the value is an instance of, or null. Known until paths meet.
    Traits* actual = nullptr;
    // An operand that is this constant on all ways here.
    String* literal = nullptr;

    Rep rep() const { return repOf(traits); }
    bool isInteger() const { return rep() == Rep::kInt || rep() == Rep::kUint; }
    bool isNumeric() const { return isInteger() || rep() == Rep::kNumber; }
    bool operator==(const FrameValue&) const = default;
};

struct FrameState {
    // Above the deepest operand stack that a method declares, for values that one instruction needs in
    // passing.
    static constexpr uint32_t kSpareSlots = 1;
    static constexpr uint32_t kMaxSlots = 9 << 17;  // more would not fit on the stack

    FrameValue& operator[](uint32_t slot) { return values[slot]; }
    const FrameValue& operator[](uint32_t slot) const { return values[slot]; }

    uint32_t scopeEnd() const { return localCount + scopeDepth; }
    uint32_t stackEnd() const { return stackBase + stackDepth; }
    bool isLive(uint32_t slot) const { return slot < scopeEnd() || (slot >= stackBase && slot < stackEnd()); }

    std::vector<FrameValue> values;
    uint32_t localCount = 0, stackBase = 0;  // the scope stack lies between
    uint32_t scopeDepth = 0, stackDepth = 0;
    uint32_t pc = 0;
};

uint32_t depthOf(const Traits* type);  // itself and its bases

// Can a value of type `b` lie where one of type `a` is expected, as it is?
bool isMachineCompatible(const Traits* a, const Traits* b);

// The type of a slot that holds an `a` on one path and a `b` on another; none when they cannot be reconciled.
std::optional<Traits*> findCommonBase(Traits* a, Traits* b, const BuiltinTraits& builtin);

// Undefined, coerced to the type.
Value startValueOf(const Traits* type, const BuiltinTraits& builtin);

}  // namespace ork2
