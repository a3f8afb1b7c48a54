#pragma once

#include <cstdint>

#include "raster/scan/raster_edge.h"

// Whether the edges of a fill are closed in all rows. What has begun in a row and not ended is a gap, unless
// another edge goes on or comes back there.
class OutlineGaps {
  public:
    void add(FillRule rule, int32_t topRow, int32_t endRow, int direction) {
        const uint64_t begin = keyOf(topRow), end = keyOf(endRow);
        if (rule == kWinding) {
            sum_ += direction > 0 ? begin - end : end - begin;
        } else {
            sum_ ^= begin ^ end;
        }
        addClosed(rule);
    }
    void addClosed(FillRule rule) { rules_ |= rule == kWinding ? 1 : 2; }

    bool isOpen() const { return sum_ || rules_ == 3; }  // or cannot be followed

    // For sums that are 0 only if what has been added has also been taken away.
    static uint64_t keyOf(int32_t row) {
        const uint64_t key = (uint64_t(uint32_t(row)) + 1) * 0x9E3779B97F4A7C15;
        return (key ^ key >> 29) * 0xBF58476D1CE4E5B9;
    }

  private:
    uint64_t sum_ = 0;
    uint8_t rules_ = 0;  // a bit for winding and one for toggling edges
};
