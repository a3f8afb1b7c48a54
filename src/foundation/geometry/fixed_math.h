#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/numbers.h"

// Arithmetic with 16.16 fixed-point numbers. Angles are in degrees.

// Product, rounded to the nearest with halves upward.
inline int32_t fixedMul(int32_t a, int32_t b) {
    return int32_t((int64_t(a) * b + 0x8000) >> 16);
}

// Quotient, saturated; a division by 0 gives the limit on the side of a.
int32_t fixedDiv(int32_t a, int32_t b);

// From a table of 512 steps a turn, interpolated: legacy content depends on its values.
int32_t fixedCos(int32_t angle);
int32_t fixedSin(int32_t angle);

// Above -180 and up to 180 degrees; 90 for (0, 0). Only the ratio of the two counts, so they may have any
// fixed-point form as long as they share it.
int32_t fixedAtan2(int32_t y, int32_t x);

int32_t pointAngle(Point p, Point centre);  // of p seen from the centre, 16.16
Point pointOnCircle(int32_t radius, int32_t angle, Point centre);
