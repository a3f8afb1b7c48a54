#pragma once

#include <cstddef>

// Plain blocks of a megabyte and more, from the system itself. They stay at hand for a moment after their
// last use: pictures that are made anew in each frame would otherwise get untouched memory every time, which
// costs several times what painting them does. For any thread.
namespace large_blocks {

inline constexpr size_t kLeast = 1 << 20;

void* take(size_t size);  // null when there is no memory
void* takeZeroed(size_t size);
void give(void* block, size_t size);
void* resize(void* block, size_t size, size_t newSize);  // null leaves it as it was

void trim();  // now and then: what nobody has wanted again goes back to the system
bool drop();  // all of that, at once. False: there was none

}  // namespace large_blocks
