#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "foundation/geometry/rect.h"

class WorkerPool;

// Blurring by boxes: each pass makes every value the mean of those around it in its row, later in its column.
// A few passes come close to a bell curve, and cost the same whatever the size of the box. Beyond the sides
// of the picture its outermost values repeat.

// The size of a box in the picture's pixels, at least 1, from a filter's `blur`.
double boxSize(double blur, double scale);
// How many sizes of a box its passes are taken to spread over; their faint ends reach further.
double blurQualityFactor(int32_t quality);

// The passes in one direction. Whole taps around the middle count fully, the next one on each side in part.
struct Box {
    // For lines of `length` values of that many bytes: 4 (pixels) or 1 (alphas).
    Box(double size, int32_t length, int32_t passes, int valueBytes);

    static int32_t mostReach(double size, int32_t passes);  // whatever the length
    int32_t reach() const { return passes * (wholeTaps + 1); }

    int32_t passes = 0;     // 0: nothing is blurred
    int32_t wholeTaps = 0;  // on each side
    uint16_t tapWeight = 1, edgeWeight = 0, totalWeight = 1;

    // sum / totalWeight is (sum * reciprocal >> 16) >> shift, or unless `isExact` one less.
    uint16_t reciprocal = 0;
    int shift = 0;
    bool isExact = true;
};

struct BoxBlur {
    // Called on several threads: `count` values of the picture from (x, y) on.
    using RowReader = std::function<void(int32_t x, int32_t y, int32_t count, uint8_t* out)>;

    // Writes a part of the blurred picture. The rows are read before the first one is written. False: it
    // takes too long, and not all is written.
    bool run(const RowReader& readRow, const Rect& part, uint8_t* out, ptrdiff_t outRowBytes) const;

    Rect picture;
    int valueBytes;
    double sizeX, sizeY;
    int32_t quality;  // passes in each direction
    WorkerPool* workers;
};
