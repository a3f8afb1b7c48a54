#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "raster/scan/number_set.h"

// The fills that are on at one point of a row and hide all below them, by number: the highest lies nearest to
// the viewer.
//
// Those that could be seen when they went on are few and stand in a short sorted list. The others are in a
// set whose cost does not grow with their number. Whoever takes a fill out has to know where it was put.
class LayerStack {
  public:
    static constexpr int32_t kNone = NumberSet::kNone;

    void makeEmpty(uint32_t limit) {
        near_ = 0;
        far_.makeEmpty(limit);
        farLimit_ = kNone;
    }

    int32_t highest() const {
        const int32_t top = near_ ? list_[near_ - 1] : kNone;
        return top > farLimit_ ? top : std::max(top, highestFar());
    }

    bool insertNear(int32_t n) {  // false when there is no room
        if (near_ == kNearRoom) return false;
        int i = near_++;
        for (; i > 0 && list_[i - 1] > n; --i) list_[i] = list_[i - 1];
        list_[i] = n;
        return true;
    }
    void removeNear(int32_t n) {
        int i = --near_;
        for (int32_t above = list_[i]; above != n; std::swap(above, list_[i])) --i;
    }
    void flipFar(int32_t n) {  // puts it in or takes it out
        far_.flip(n);
        farLimit_ = std::max(farLimit_, n);
    }

  private:
    static constexpr int kNearRoom = 16;

    int32_t highestFar() const {
        if (farLimit_ >= 0 && !far_.contains(farLimit_)) farLimit_ = far_.below(farLimit_);
        return farLimit_;
    }

    int near_ = 0;
    int32_t list_[kNearRoom];  // ascending
    NumberSet far_;
    mutable int32_t farLimit_ = kNone;  // no number in the set is higher
};
