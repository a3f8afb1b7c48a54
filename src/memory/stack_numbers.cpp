/*
 * Scans the readable parts of the script thread's stack word by word and collects the masked
 * values in range, sorted and without repeats.
 */
#include "memory/stack_numbers.h"

#include <algorithm>

#include "memory/gc_scan.h"

namespace {

struct Search {
    uint32_t least, most, mask;
    std::vector<uint32_t> found;

    GC_READS_ALL void in(const uint32_t* word, const uint32_t* end) {
        for (; word < end; ++word) {
            // One unsigned comparison tests both bounds: with 16 to 31, 10 - 16 wraps to a huge
            // number, above 15.
            if (const uint32_t number = *word & mask; number - least <= most - least) note(number);
        }
    }
    [[gnu::noinline]] void note(uint32_t number) {
        // The place that keeps the list sorted also shows a repeat.
        const auto place = std::ranges::lower_bound(found, number);
        if (place == found.end() || *place != number) found.insert(place, number);
    }
};

}  // namespace

std::vector<uint32_t> numbersOnStack(uint32_t least, uint32_t most, uint32_t mask) {
    Search search{least, most, mask, {}};
    gc_scan::visitStack([&](const void* start, const void* end) {
        gc_scan::inReadablePieces(start, end, [&](const void* from, const void* to) {
            search.in(static_cast<const uint32_t*>(from), static_cast<const uint32_t*>(to));
        });
    });
    return search.found;
}
