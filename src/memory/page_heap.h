#pragma once

#include <cstddef>
#include <cstdint>

// Whole pages that are not collected: runs below 2 GiB for objects that generated code or the second script
// machine addresses, and ranges of ordinary address space that are reserved first and committed as they fill.
// Any thread may call it.
class PageHeap {
  public:
    const uint32_t pageSize = 4096;

    static PageHeap& instance();

    // Low memory; null when there is no room. `grow` false answers from what is free already, which is the
    // same here: memory is committed at its first touch.
    void* allocPages(uint32_t count, bool grow = true, bool zero = false);
    void freePages(void* address);
    uint32_t blockSize(const void* address) const;  // in pages
    bool expandLocked(uint32_t count) const;        // is there room for that many in a row?

    // Address space without access; null when refused. A preferred address is only a wish.
    char* reserveRegion(void* preferred, size_t length);
    // Makes a part readable and writable; length 0 is one page. Answers address + length, or null.
    char* commitRegion(void* address, size_t length);
    bool decommitRegion(void* address, size_t length);  // no access, contents dropped
    bool unmapRegion(void* address, size_t length);

    // One memory mapped twice: `run` may be read and executed and lies below 2 GiB, `write` may be read and
    // written and lies anywhere. Both null when refused.
    struct CodeRegion {
        char* run = nullptr;
        char* write = nullptr;
    };
    CodeRegion reserveCodeRegion(size_t length);
    void releaseCodeRegion(void* run, size_t length);
};
