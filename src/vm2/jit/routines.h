// The table of the routines in routines.def and exec/late/operations.def.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "vm2/core/entry.h"
#include "vm2/exec/call_stack.h"
#include "vm2/exec/late/operations.h"
#include "vm2/jit/mir/mir.h"

namespace ork2::jit {

// A Long that stands for a NaN where a routine takes a key.
constexpr int64_t kNaNKey = INT64_MIN;

// A Value that no script has: of what a loop over extra arguments that are no Array iterates over.
constexpr uint64_t kRestInLoop = Value::kAtomBase | 1 << Atom::kTagBits | Atom::kUndefined;

enum class Routine : uint8_t {
    kNone,
#define ROUTINE(Name, listingName, function, effect) k##Name,
#include "vm2/jit/routines.def"
    kFirstLate
};

constexpr Routine routineOf(LateOp op) {
    return static_cast<Routine>(static_cast<int>(Routine::kFirstLate) + static_cast<int>(op));
}

// The one that does the same for an object which is still an atom, or kNone.
constexpr Routine ofAtom(Routine routine) {
    switch (routine) {
        case Routine::kGetProperty:
            return Routine::kGetPropertyOfAtom;
        case Routine::kSetProperty:
            return Routine::kSetPropertyOfAtom;
        case Routine::kFindFunction:
            return Routine::kFindFunctionOfAtom;
        case Routine::kGetAnyByLong:
            return Routine::kGetAnyOfAtomByLong;
        case Routine::kGetAnyByDouble:
            return Routine::kGetAnyOfAtomByDouble;
        case Routine::kGetAnyByValue:
            return Routine::kGetAnyOfAtomByValue;
        case Routine::kPutAnyByLong:
            return Routine::kPutAnyOfAtomByLong;
        case Routine::kPutAnyByDouble:
            return Routine::kPutAnyOfAtomByDouble;
        case Routine::kPutAnyByValue:
            return Routine::kPutAnyOfAtomByValue;
        default:
            return Routine::kNone;
    }
}

struct RoutineInfo {
    std::string_view name;
    const void* address;
    Effect effect;
    Kind result;
    std::span<const Kind> parameters;  // behind the environment
    bool takesEnv;
    bool answersBool;  // which fills only the lowest byte
};

const RoutineInfo& routineInfo(Routine routine);

// Those inputs of a record that its routine gets; the others are for the code in line. A routine with one
// more parameter gets the record's `number` for that.
std::span<const Ref> routineInputs(const MirInstruction& record);
// Are they what the routine takes?
bool fitsRoutine(const Mir& mir, const MirInstruction& record);

}  // namespace ork2::jit
