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

    // Low memory, committed at its first touch; null when there is no room.
    void* allocPages(uint32_t count, bool zero = false);
    void freePages(void* address);
    uint32_t blockSize(const void* address) const;  // in pages

    // Address space without access; null when refused.
    char* reserveRegion(size_t length);
    // Makes a part readable and writable; length 0 is one page. Answers address + length, or null.
    char* commitRegion(void* address, size_t length);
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
