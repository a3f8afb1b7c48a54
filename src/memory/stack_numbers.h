#pragma once

#include <cstdint>
#include <vector>

// The numbers from `least` to `most` that stand in a frame of the script thread, perhaps with other bits
// beside those of `mask`, by size. What scripts keep in their registers and nobody else knows is found so.
// Frames that are over may leave a number behind.
std::vector<uint32_t> numbersOnStack(uint32_t least, uint32_t most, uint32_t mask);
