#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Those of some numbers, given by size, that stand in a frame of the script thread, perhaps with other bits
// beside those of `mask`. What scripts keep in their registers and nobody else knows is found so. Frames that
// are over may leave a number behind.
std::vector<uint32_t> numbersOnStack(std::span<const uint32_t> numbers, uint32_t mask);
