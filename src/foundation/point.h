#pragma once

#include <cstdint>

// A point or a vector, in twips unless a caller says pixels.
struct Point {
    int32_t x = 0, y = 0;

    bool operator==(const Point&) const = default;

    int32_t length() const;          // saturated at 0x7FFFFFFF
    void normalize(int32_t length);  // unchanged when its own length is 0
};

int32_t approxDistance(Point p, Point q);  // |dx| + |dy| less half the smaller: at most 12 % too long
