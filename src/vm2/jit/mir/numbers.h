// Finds the untyped variables that hold nothing but numbers whenever they are read, so that these need not
// lie as Values. Where that depends on the variables themselves, as in "sum += x * y", they get the benefit
// of the doubt until something speaks against it.
#pragma once

#include <span>
#include <vector>

#include "vm2/exec/value.h"
#include "vm2/jit/mir/mir.h"

namespace ork2::jit {

enum class Form : uint8_t {
    kValue,
    kMostlyDouble,  // a Value, for which the test for a double comes first
    kDouble,
    kCounter,  // as a Long: begins as an int, and moves by small steps
    kArray,    // a Value whose elements a loop uses. A second variable says which Array it is, or 0
};

// No loop lasts long enough to bring a counter there.
constexpr double kCounterLimit = 0x1p44;

// Of the first `count` variables. `held` is what some of them have held, if it is known.
std::vector<Form> findForms(const Mir& mir, uint32_t count, std::span<const Value> held);

}  // namespace ork2::jit
