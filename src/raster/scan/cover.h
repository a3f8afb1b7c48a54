#pragma once

#include <cstdint>

// The pixels of one axis that an area covers, and how much of each, in 1/256.
struct Cover {
    int64_t first, last;
    uint32_t firstWeight, lastWeight;

    Cover(int64_t from, int32_t length)
        : first(from >> 16),
          last((from + length) >> 16),
          firstWeight(255 - (from >> 8 & 255)),
          lastWeight((from + length) >> 8 & 255) {}

    uint32_t weight(int64_t i, uint32_t inner) const {
        return i == first ? firstWeight * inner >> 8 : i == last ? lastWeight * inner >> 8 : inner;
    }

    // From one pixel to the next that an average reads, of `most` in a row. A bitmap that is read about once
    // may be read whole; but a sheared or repeating one could make each pixel on the screen read all of it.
    static int64_t stride(int64_t from, int64_t to, int32_t most) { return (to - from) / most + 1; }
    static constexpr int32_t kFewRead = 32, kMostRead = 256;
};
