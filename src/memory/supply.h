#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

#include "memory/region.h"

// Before a large piece of collected memory is written from end to end: has the system supply its pages in one
// go. One by one they cost more than the writing.
inline void supplyPages(void* start, size_t size) {
#ifdef MADV_POPULATE_WRITE
    constexpr size_t kLarge = 256 << 10;
    if (size < kLarge) return;
    const auto offset = reinterpret_cast<uintptr_t>(start) % region::kPageSize;
    madvise(static_cast<char*>(start) - offset, size + offset, MADV_POPULATE_WRITE);
#endif
}
