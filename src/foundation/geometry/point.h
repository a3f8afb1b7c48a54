#pragma once

#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "foundation/numbers.h"

constexpr int32_t kTwipsPerPixel = 20;

inline double twipsToPixels(double twips) {
    return twips / kTwipsPerPixel;
}
inline int32_t wholePixelsToTwips(int64_t pixels) {  // saturated
    return saturateToInt32(pixels * kTwipsPerPixel);
}
// Cut to whole twips. NaN is 0, and what is too far stays clear of the mark of an empty rectangle.
inline int32_t pixelsToTwips(double pixels) {
    constexpr double kFarthest = 0x7FFFFFE;
    const double twips = pixels * kTwipsPerPixel;
    return twips != twips ? 0
                          : int32_t(twips > kFarthest    ? kFarthest
                                    : twips < -kFarthest ? -kFarthest
                                                         : twips);
}

// A point or a vector, in twips unless a caller says pixels.
struct Point {
    int32_t x = 0, y = 0;

    bool operator==(const Point&) const = default;

    int32_t length() const {  // saturated at 0x7FFFFFFF
        return saturateToInt32(roundToInt64(std::sqrt(double(x) * x + double(y) * y)));
    }
    void normalize(int32_t length);  // scales to that length; unchanged when its own is 0
};

struct FloatPoint {
    float x = 0, y = 0;

    bool operator==(const FloatPoint&) const = default;
};

inline Point middle(Point p, Point q) {  // rounded down
    return {int32_t((int64_t(p.x) + q.x) >> 1), int32_t((int64_t(p.y) + q.y) >> 1)};
}

// At `part`, 0 to 1 in 16.16, of the way from p to q.
inline Point between(Point p, Point q, int32_t part) {
    auto mix = [part](int32_t from, int32_t to) {
        return int32_t(from + (((int64_t(to) - from) * part + 0x8000) >> 16));
    };
    return {mix(p.x, q.x), mix(p.y, q.y)};
}

// |dx| + |dy| less half the smaller: at most 12 % too long. Saturated at 0x7FFFFFFF.
inline int32_t approxDistance(Point p, Point q) {
    int64_t dx = std::llabs(int64_t(p.x) - q.x), dy = std::llabs(int64_t(p.y) - q.y);
    return saturateToInt32(dx + dy - ((dx < dy ? dx : dy) >> 1));
}
