#pragma once

#include <cstddef>
#include <cstdint>

// What the codecs ask of the system they run in. Kept this small so that the library stands alone.

unsigned codecCpuCount();     // at least 1
int64_t codecMicroseconds();  // a clock that only goes forward

// Blocks with an alignment of 64; the bytes are zero. Null when count * size overflows or memory is short.
void* codecAllocate(size_t count, size_t size);
void codecFree(void* block);
