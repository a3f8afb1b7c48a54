#pragma once

#include <optional>

#include "vm2/core/method.h"
#include "vm2/exec/verifier/frame_state.h"

namespace ork2 {

// What is known about the registers of an interpreted method at one instruction. Its code relies on it, so
// whoever changes a register has to keep to its type.
struct FrameTypes {
    std::vector<FrameValue> registers;
    uint32_t scopeDepth = 0;  // of the scopes that surely lie in the frame
};

// The offset is one in the method's code. May throw; none when no path leads there.
std::optional<FrameTypes> frameTypesAt(BytecodeMethod& method, Toplevel& toplevel, uint32_t offset);

}  // namespace ork2
