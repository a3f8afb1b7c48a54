#pragma once

#include <cstdint>

// The codes of the first script machine's actions by their names.
namespace action_code {
enum Code : uint8_t {
#define ACTION(code, name, operands) name = code,
#include "vm1/interp/actions.def"
};
}  // namespace action_code
