#pragma once

#include <cstddef>

// A long buffer that never moves: its whole range is reserved at first and committed step by step. Whoever
// writes commits first; allocate leaves room for a page without access at the end.
class GuardedRegion {
  public:
    GuardedRegion() = default;
    ~GuardedRegion() { release(); }
    GuardedRegion(const GuardedRegion&) = delete;
    GuardedRegion& operator=(const GuardedRegion&) = delete;

    char* allocate(size_t size);  // null when refused
    char* commit(size_t n);       // that much more; answers committedEnd, unmoved when refused
    void release();
    void discard(size_t from, size_t to);  // frees the pages in that range, which read as zeros from then on
    // For regions that fill quickly: far fewer page faults, up to 2 MiB more at the end.
    void useLargePages();

    char* base = nullptr;
    char* end = nullptr;
    char* committedEnd = nullptr;  // base <= committedEnd <= end
};
