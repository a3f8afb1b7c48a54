/*
 * Compares static types for the places where paths meet: how long a chain of bases is, whether two
 * types share a machine form, and which type covers both. findCommonBase rules out a clash of
 * forms first, then climbs the base chains, and last tests the form of what it found. startValueOf
 * stands apart and gives the value that a fresh slot of a type holds.
 */
#include "vm2/exec/verifier/frame_state.h"

#include "vm2/core/core.h"

namespace ork2 {

namespace {

// Once both are at the same depth, climbing in step ends at a shared base, or at null for both,
// which means any. With depths 4 and 2, `a` climbs twice first.
Traits* nearestCommonBase(Traits* a, Traits* b) {
    uint32_t depthA = depthOf(a), depthB = depthOf(b);
    for (; depthA > depthB; --depthA) a = a->base;
    for (; depthB > depthA; --depthB) b = b->base;
    while (a != b) {
        a = a->base;
        b = b->base;
    }
    return a;
}

}  // namespace

uint32_t depthOf(const Traits* type) {
    uint32_t depth = 0;
    for (; type; type = type->base) ++depth;
    return depth;
}

bool isMachineCompatible(const Traits* a, const Traits* b) {
    const Rep repA = repOf(a), repB = repOf(b);
    return repA == repB || (isPointerRep(repA) && isPointerRep(repB));
}

std::optional<Traits*> findCommonBase(Traits* a, Traits* b, const BuiltinTraits& builtin) {
    if (!isMachineCompatible(a, b)) return std::nullopt;
    if (a == builtin.null) return b;
    if (b == builtin.null) return a;
    Traits* common = nearestCommonBase(a, b);
    // Two types can agree in form while their base lies in another, and a value must fit the
    // merged slot as it is.
    if (!isMachineCompatible(a, common)) return std::nullopt;
    return common;
}

Value startValueOf(const Traits* type, const BuiltinTraits& builtin) {
    switch (repOf(type)) {
        case Rep::kAtom:
            return type == builtin.object ? Value::null() : Value::undefined();
        case Rep::kInt:
        case Rep::kUint:
            return Value::integer(0);
        case Rep::kNumber:
            return Value::fromBits(Value::kNaN);
        case Rep::kBoolean:
            return Value::boolean(false);
        default:
            return Value::null();
    }
}

}  // namespace ork2
