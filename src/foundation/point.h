#pragma once

#include <cstdint>
#include <cstdlib>

// A point or a vector, in twips unless a caller says pixels.
struct Point {
    int32_t x = 0, y = 0;

    bool operator==(const Point&) const = default;

    int32_t length() const;          // saturated at 0x7FFFFFFF
    void normalize(int32_t length);  // unchanged when its own length is 0
};

struct FloatPoint {
    float x = 0, y = 0;

    bool operator==(const FloatPoint&) const = default;
};

// |dx| + |dy| less half the smaller: at most 12 % too long. Saturated at 0x7FFFFFFF.
inline int32_t approxDistance(Point p, Point q) {
    int64_t dx = std::llabs(int64_t(p.x) - q.x), dy = std::llabs(int64_t(p.y) - q.y);
    int64_t distance = dx + dy - ((dx < dy ? dx : dy) >> 1);
    return distance > 0x7FFFFFFF ? 0x7FFFFFFF : int32_t(distance);
}
