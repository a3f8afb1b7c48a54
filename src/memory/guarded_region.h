#pragma once

#include <cstddef>

// A long buffer that never moves: its whole range is reserved at first and committed step by step. Whoever
// writes commits first; allocate leaves room for a page without access at the end.
//
// A region for generated code is run where `base` lies and written writeShift bytes further (page_heap.h); it
// is accessible at once, and commit only keeps the books.
class GuardedRegion {
  public:
    explicit GuardedRegion(bool code = false) : code(code) {}
    ~GuardedRegion() { release(); }
    GuardedRegion(const GuardedRegion&) = delete;
    GuardedRegion& operator=(const GuardedRegion&) = delete;

    char* allocate(size_t size);  // null when refused
    char* commitNext();           // four pages more; these answer committedEnd, unmoved when refused
    char* commit(size_t n);
    char* decommitFrom(size_t n);  // everything from base + n on
    char* trim();                  // everything behind the page that holds usedEnd
    void release();
    void discard(size_t from, size_t to);  // frees the pages in that range, which read as zeros from then on
    void
    useLargePages();  // for regions that fill quickly: far fewer page faults, up to 2 MiB more at the end

    char* base = nullptr;
    char* end = nullptr;
    char* committedEnd = nullptr;  // base <= committedEnd <= end
    char* usedEnd = nullptr;       // kept by the owner: how far the region has been written
    ptrdiff_t writeShift = 0;

  private:
    void decommit(char* from);

    const bool code;
};
