#pragma once

#include <cstddef>

#include "memory/page_heap.h"

// A long buffer that never moves: its whole range is reserved at first and committed step by step. Whoever
// writes commits first; a page at the end stays without access.
class GuardedRegion {
  public:
    GuardedRegion() = default;
    ~GuardedRegion() { release(); }
    GuardedRegion(const GuardedRegion&) = delete;
    GuardedRegion& operator=(const GuardedRegion&) = delete;

    char* allocate(size_t size);  // null when refused; a region that was allocated before is released first
    char* commitNext();           // four pages more; these answer committedEnd, unmoved when refused
    char* commit(size_t n);
    char* decommitFrom(size_t n);  // everything from base + n on
    char* trim();                  // everything behind usedEnd
    void release();

    char* base = nullptr;
    char* end = nullptr;
    char* committedEnd = nullptr;  // base <= committedEnd <= end
    char* usedEnd = nullptr;       // kept by the owner: how far the region has been written
};
