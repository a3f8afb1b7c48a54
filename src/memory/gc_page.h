#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "memory/region.h"
#include "memory/word.h"

class GC;

// How collected memory is laid out. A page of 4096 bytes holds blocks of one size and kind, or the start of
// one large block that goes on in the pages behind it. Either way the page that a block starts in begins with
// this header, so block address & ~4095 leads to it without a table.
struct GCPage {
    enum State : uint8_t {  // of a block; 0 is free, 64 is counting_record::kState
        kLive = 1,
        kMarked = 2,
        kQueued = 4,  // to be scanned, but the mark stack had no room for it
        kWeak = 8,    // has a weak reference
        kPinned = 16,
        kResting = 32,  // freed, not to be reused before the next sweep (stress mode)
    };

    GC* gc;
    GCPage* next;         // in the collector's list of pages with free blocks
    uint32_t itemSize;    // usable size of a block
    uint32_t reciprocal;  // offset * reciprocal >> 32 is the index of the block; 0 for a large block
    uint32_t extent;      // bytes of all blocks together
    uint16_t first;       // offset of the first block
    uint16_t itemCount;
    uint8_t flags;  // of GC::alloc, without "zeroed"
    uint8_t skip;   // bytes at the start of a block that are not scanned
    uint16_t list;  // index of the free list
    uint32_t pages;
    uint8_t states[];  // one for each block

    static GCPage* of(const void* block) {
        return reinterpret_cast<GCPage*>(reinterpret_cast<uintptr_t>(block) &
                                         ~uintptr_t{region::kPageSize - 1});
    }
    uint32_t start() const { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(this)) + first; }
    uint32_t indexOf(const void* block) const {
        return static_cast<uint64_t>(toWord(block) - start()) * reciprocal >> 32;
    }
    uint8_t& stateOf(const void* block) { return states[indexOf(block)]; }
    void* block(uint32_t index) const { return fromWord(start() + index * itemSize); }
};

// What the page map says about each 4096 bytes of the lower 4 GiB: 0 not collected, else the address of the
// page with the header and one of these kinds.
enum GCPageKind : uint32_t { kNotCollected = 0, kSmallBlocks = 1, kLargeBlock = 2 };

inline constexpr uint32_t kPageMapSize = 1 << 20;
extern uint32_t gcPageMap[kPageMapSize];

namespace size_classes {

inline constexpr uint32_t kHeader = offsetof(GCPage, states);

constexpr uint32_t firstBlock(uint32_t count) {
    return (kHeader + count + 7) & ~7u;
}

constexpr uint32_t blocksPerPage(uint32_t size) {
    uint32_t n = (region::kPageSize - kHeader) / (size + 1);
    while (firstBlock(n) + n * size > region::kPageSize) --n;
    return n;
}

// Each size is the largest that still puts that many blocks into a page.
inline constexpr uint16_t kSizes[] = {8,   16,  24,  32,  40,  48,  56,  64,  72,   80,   88,  96,  104,
                                      112, 120, 128, 144, 160, 176, 192, 208, 232,  248,  264, 288, 304,
                                      336, 360, 400, 448, 504, 576, 672, 808, 1008, 1344, 2016};
inline constexpr uint32_t kCount = sizeof kSizes / sizeof kSizes[0];
inline constexpr uint32_t kLargest = kSizes[kCount - 1];

inline constexpr auto kClassOf = [] {  // by (size + 7) / 8
    std::array<uint8_t, kLargest / 8 + 1> t{};
    for (uint32_t i = 0, c = 0; i < t.size(); ++i) {
        if (i * 8 > kSizes[c]) ++c;
        t[i] = static_cast<uint8_t>(c);
    }
    return t;
}();

constexpr uint32_t classOf(uint32_t size) {
    return kClassOf[(size + 7) / 8];
}

}  // namespace size_classes
