#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>
#include <span>
#include <utility>

#include "vm2/core/core.h"

namespace ork2 {

// Sorts positions by a comparison of scripts, which may contradict itself and may throw.
//
// Scripts see in which order equal elements end, so this is one certain quicksort. With few different keys it
// is quadratic; it has a budget of comparisons, and when that is spent a merge sort takes over.
template <class Compare>
class IndexSort {
  public:
    // compare(a, b) of two entries is below, at or above 0. `scratch` is as long as `indices`.
    IndexSort(OrkCore& core, std::span<uint32_t> indices, std::span<uint32_t> scratch, Compare compare)
        : core_(core), indices_(indices), scratch_(scratch), compare_(compare) {}

    void run() {
        if (!quickSort()) mergeSort();
    }

  private:
    struct Range {
        uint32_t low, high;  // both belong to it
    };

    int compareAt(uint32_t a, uint32_t b) { return compare_(indices_[a], indices_[b]); }
    void swapAt(uint32_t a, uint32_t b) { std::swap(indices_[a], indices_[b]); }

    bool orderPair(uint32_t at) {
        if (compareAt(at, at + 1) <= 0) return false;
        swapAt(at, at + 1);
        return true;
    }

    // Around the middle element. Answers the pivot's place, and where the greater elements begin.
    std::pair<uint32_t, uint32_t> partition(uint32_t low, uint32_t high) {
        swapAt(low, low + (high - low + 1) / 2);
        uint32_t left = low, right = high + 1;
        for (;; swapAt(left, right)) {
            do ++left;
            while (left <= high && compareAt(left, low) <= 0);
            do --right;
            while (right > low && compareAt(right, low) >= 0);
            if (left > right) break;
        }
        swapAt(low, right);
        budget_ -= (left - low) + (high - right);
        return {right, left};
    }

    // False when the budget is spent. The larger part waits, so few ever do.
    bool quickSort() {
        const auto count = uint32_t(indices_.size());
        budget_ = 10000 + int64_t{4} * count * std::bit_width(count);
        Range waiting[std::numeric_limits<uint32_t>::digits + 2];
        int depth = 0;
        if (count > 1) waiting[depth++] = {0, count - 1};
        while (depth) {
            const auto [low, high] = waiting[--depth];
            if (high - low < 3) {
                orderPair(low);
                if (high - low == 2 && orderPair(low + 1)) orderPair(low);
                continue;
            }
            if (budget_ < 0) return false;
            core_.checkInterrupt();
            const auto [pivot, greater] = partition(low, high);
            const bool hasLeft = low + 1 < pivot, hasRight = greater < high;
            if (hasLeft) waiting[depth++] = {low, pivot - 1};
            if (hasRight) waiting[depth++] = {greater, high};
            if (hasLeft && hasRight && pivot - low - 1 < high - greater) {
                std::swap(waiting[depth - 1], waiting[depth - 2]);
            }
        }
        return true;
    }

    void mergeSort() {
        const size_t count = indices_.size();
        for (size_t width = 1; width < count; width *= 2) {
            for (size_t start = 0; start < count; start += 2 * width) {
                merge(start, std::min(start + width, count), std::min(start + 2 * width, count));
            }
            std::ranges::copy(scratch_, indices_.begin());
        }
    }

    void merge(size_t start, size_t middle, size_t end) {
        core_.checkInterrupt();
        for (size_t out = start, left = start, right = middle; out < end; ++out) {
            const bool takeLeft = right == end || (left < middle && compareAt(left, right) <= 0);
            scratch_[out] = indices_[takeLeft ? left++ : right++];
        }
    }

    OrkCore& core_;
    std::span<uint32_t> indices_, scratch_;
    Compare compare_;
    int64_t budget_ = 0;
};

}  // namespace ork2
