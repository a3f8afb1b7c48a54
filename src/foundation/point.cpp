/*
 * Measures and rescales an integer vector through doubles, so squaring large coordinates cannot
 * overflow, and rounds results to the nearest integer.
 */
#include "foundation/point.h"

#include <cmath>

int32_t Point::length() const {
    double exact = std::hypot(double(x), double(y));
    return exact >= 0x7FFFFFFF ? 0x7FFFFFFF : int32_t(std::lround(exact));
}

void Point::normalize(int32_t length) {
    double own = std::hypot(double(x), double(y));
    if (own == 0) return;
    x = int32_t(std::lround(x * (length / own)));
    y = int32_t(std::lround(y * (length / own)));
}
