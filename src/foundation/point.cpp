#include "foundation/point.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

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

int32_t approxDistance(Point p, Point q) {
    int64_t dx = std::llabs(int64_t(p.x) - q.x), dy = std::llabs(int64_t(p.y) - q.y);
    return int32_t(std::min<int64_t>(dx + dy - (std::min(dx, dy) >> 1), 0x7FFFFFFF));
}
