#pragma once

#include <algorithm>

#include "memory/gc.h"

// How the collector reads memory that may hold addresses of blocks. Only its own sources and tests include
// this.

#if defined(__clang__)
#define GC_SPILLS_REGISTERS __attribute__((noinline, optnone))
#else
#define GC_SPILLS_REGISTERS __attribute__((noinline, noipa))
#endif
// It reads words of any type, redzones of the address sanitizer and other frames' locals.
#define GC_READS_ALL __attribute__((no_sanitize("address", "thread", "undefined")))

namespace gc_scan {

// Addresses that collected pages have ever had.
extern uint32_t lowest, highest;

constexpr uint32_t kLongText = 1 << 20;

// Does the word at `p` mean the large block that it is an address in? Nearly every number is one inside some
// long text, and the stack is full of numbers. So a block without pointers of its own is meant only by its
// start and by whole pointers, of 64 bits.
[[gnu::noinline, gnu::cold]] GC_READS_ALL inline bool means(const GCPage* block, const uint32_t* p,
                                                            const uint32_t* end) {
    const bool isWholePointer = reinterpret_cast<uintptr_t>(p) % sizeof(void*) == 0 && p + 1 < end && !p[1];
    return isWholePointer || (block->flags & GC::kPointers) || *p == block->start();
}

// Calls found(page, index) for each word that is an address inside a live block of `gc`.
template <class Found>
GC_READS_ALL inline void eachTarget(const GC* gc, const void* start, const void* end, Found found) {
    const uint32_t base = lowest, span = highest - lowest;
    auto* last = static_cast<const uint32_t*>(end);
    for (auto* p = static_cast<const uint32_t*>(start); p < last; ++p) {
        uint32_t word = *p;
        if (word - base >= span) continue;
        uint32_t entry = gcPageMap[word / region::kPageSize];
        if (!entry) continue;
        auto* page = fromWord<GCPage>(entry & ~(region::kPageSize - 1));
        uint32_t offset = word - static_cast<uint32_t>(reinterpret_cast<uintptr_t>(page)) - page->first;
        if (offset >= page->extent || page->gc != gc) continue;
        if (page->extent >= kLongText && !means(page, p, last)) [[unlikely]]
            continue;
        uint32_t index = static_cast<uint64_t>(offset) * page->reciprocal >> 32;
        if (page->states[index] & GCPage::kLive) found(page, index);
    }
}

// Under valgrind words that were never written are read through a buffer that counts as written.
bool underValgrind();
const void* definedCopy(void* buffer, const void* start, size_t size);

template <class Read>
void inReadablePieces(const void* start, const void* end, Read read) {
    if (!underValgrind()) [[likely]]
        return read(start, end);
    alignas(8) char buffer[1024];
    auto* last = static_cast<const char*>(end);
    size_t size;
    for (auto* p = static_cast<const char*>(start); p < last; p += size) {
        const size_t lead = reinterpret_cast<uintptr_t>(p) % sizeof(void*);  // whole pointers stay aligned
        size = std::min<size_t>(last - p, sizeof buffer - lead);
        const char* copy = static_cast<const char*>(definedCopy(buffer + lead, p, size));
        read(copy, copy + size);
    }
}

template <class Found>
void eachTargetChecked(const GC* gc, const void* start, const void* end, Found found) {
    inReadablePieces(start, end, [&](const void* from, const void* to) { eachTarget(gc, from, to, found); });
}

using Range = void (*)(const void* start, const void* end, void* context);

// The script thread's stack from here up, with the registers spilled onto it.
void visitStack(Range visit, void* context);

template <class Visit>
void visitStack(Visit visit) {
    visitStack([](const void* start, const void* end, void* v) { (*static_cast<Visit*>(v))(start, end); },
               &visit);
}

// Calls visit(page) for each page of the collector that starts blocks, lowest address first.
template <class Visit>
void eachPage(const GC* gc, Visit visit) {
    for (uint32_t a = lowest; a < highest;) {
        uint32_t entry = gcPageMap[a / region::kPageSize];
        if (!entry) {
            a += region::kPageSize;
            continue;
        }
        auto* page = fromWord<GCPage>(entry & ~(region::kPageSize - 1));
        a += page->pages * region::kPageSize;
        if (page->gc == gc) visit(page);
    }
}

}  // namespace gc_scan
