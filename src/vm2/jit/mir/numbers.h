// Finds the untyped variables that hold nothing but numbers whenever they are read, so that these need not
// lie as Values. Where that depends on the variables themselves, as in "sum += x * y", they get the benefit
// of the doubt until something speaks against it.
#pragma once

#include <span>
#include <vector>

#include "vm2/core/value.h"
#include "vm2/jit/mir/mir.h"

namespace ork2::jit {

enum class Form : uint8_t {
    kValue,
    kMostlyDouble,  // a Value, for which the test for a double comes first
    kDouble,
    kCounter,  // as a Long: begins as an int, and moves by small steps
    kObject,   // a Value that loops use as an object. A second variable has the answer to `question`
};

struct VariableForm {
    Form form = Form::kValue;
    // An ObjectOf or ObjectIn, which asks what object it is; still without an input.
    MirInstruction question = {};
};

// No loop lasts long enough to bring a counter there.
constexpr double kCounterLimit = 0x1p44;

// Of the first `count` variables. `held` is what some of them have held, if it is known.
std::vector<VariableForm> findForms(const Mir& mir, uint32_t count, std::span<const Value> held);

}  // namespace ork2::jit
