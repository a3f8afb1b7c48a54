#include "memory/stack_numbers.h"

#include "memory/gc_scan.h"

namespace {

struct Search {
    std::span<const uint32_t> numbers;
    uint32_t mask;
    std::vector<uint32_t> found;

    GC_READS_ALL void in(const uint32_t* word, const uint32_t* end) {
        const uint32_t least = numbers.front(), span = numbers.back() - least;
        for (; word < end; ++word) {
            if (const uint32_t number = *word & mask; number - least <= span) note(number);
        }
    }
    [[gnu::noinline]] void note(uint32_t number) {
        const auto place = std::ranges::lower_bound(found, number);
        if (place != found.end() && *place == number) return;
        if (std::ranges::binary_search(numbers, number)) found.insert(place, number);
    }
};

}  // namespace

std::vector<uint32_t> numbersOnStack(std::span<const uint32_t> numbers, uint32_t mask) {
    Search search{numbers, mask, {}};
    if (numbers.empty()) return {};
    gc_scan::visitStack([&](const void* start, const void* end) {
        gc_scan::inReadablePieces(start, end, [&](const void* from, const void* to) {
            search.in(static_cast<const uint32_t*>(from), static_cast<const uint32_t*>(to));
        });
    });
    return search.found;
}
