/*
 * Rescales a vector through doubles, whose squares cannot overflow as those of int32_t would.
 */
#include "foundation/geometry/point.h"

void Point::normalize(int32_t length) {
    double own = std::sqrt(double(x) * x + double(y) * y);
    if (own == 0) return;
    x = roundToInt(x * (length / own));
    y = roundToInt(y * (length / own));
}
