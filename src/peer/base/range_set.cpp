/*
 * Keeps a sorted map from each range's start to its end, where adding and removing both begin at
 * the first range that can matter, erase what they meet on the way up and put back the merged or
 * remaining pieces.
 */
#include "peer/base/range_set.h"

#include <algorithm>

namespace peer {

bool RangeSet::containsValue(uint64_t value) const {
    const auto after = ranges_.upper_bound(value);
    return after != ranges_.begin() && std::prev(after)->second >= value;
}

RangeSet::Ranges::iterator RangeSet::firstEndingAtOrAfter(uint64_t value) {
    const auto after = ranges_.upper_bound(value);
    return after != ranges_.begin() && std::prev(after)->second >= value ? std::prev(after) : after;
}

void RangeSet::addRange(uint64_t start, uint64_t end) {
    if (end < start) return;
    // Looking from start - 1 also catches a range that only touches: adding 4-6 to {1-3, 7-9}
    // leaves 1-9.
    auto range = firstEndingAtOrAfter(start ? start - 1 : 0);
    // At UINT64_MAX, end + 1 would wrap to 0 and end the merge early.
    while (range != ranges_.end() && (end == UINT64_MAX || range->first <= end + 1)) {
        start = std::min(start, range->first);
        end = std::max(end, range->second);
        range = ranges_.erase(range);
    }
    ranges_.emplace_hint(range, start, end);
}

uint64_t RangeSet::removeRange(uint64_t start, uint64_t end) {
    if (end < start) return 0;
    uint64_t removed = 0;
    for (auto range = firstEndingAtOrAfter(start); range != ranges_.end() && range->first <= end;) {
        const auto [low, high] = *range;
        range = ranges_.erase(range);
        // Taking 4-6 out of 1-9 leaves 1-3 and 7-9 and returns 3.
        if (low < start) ranges_.emplace(low, start - 1);
        if (high > end) ranges_.emplace(end + 1, high);
        removed += std::min(high, end) - std::max(low, start) + 1;
    }
    return removed;
}

}  // namespace peer
