// The table of the routines in routines.def and exec/late/operations.def.
#pragma once

#include <cstdint>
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

// Of three rows for the kinds of keys, or for int, uint and Number.
constexpr Routine operator+(Routine first, int distance) {
    return static_cast<Routine>(static_cast<int>(first) + distance);
}

constexpr Routine routineOf(LateOp op) {
    return Routine::kFirstLate + static_cast<int>(op);
}

struct RoutineInfo {
    std::string_view name;
    const void* address;
    Effect effect;
    Kind result;
    uint8_t wordCount;  // of its parameters, without the doubles
    bool takesEnv;
    bool answersBool;  // which fills only the lowest byte
};

const RoutineInfo& routineInfo(Routine routine);

}  // namespace ork2::jit
