#pragma once

#include <cmath>
#include <cstdint>

#include "foundation/numbers.h"

// The arithmetic of scripts where it is not that of the C++ library. Number text: number_text.h.

namespace ork2::MathUtils {

// Toward zero; NaN gives 0, the infinities stay.
inline double toInt(double x) {
    const int32_t whole = truncToInt(x);
    if (whole != INT32_MIN) return std::copysign(double(whole), x);
    return x != x ? 0 : std::trunc(x);
}

// NaN when either is; of two that are equal, the second.
inline double min(double a, double b) {
    return b > a || a != a ? a : b;
}
inline double max(double a, double b) {
    return a > b || a != a ? a : b;
}

double pow(double x, double y);

}  // namespace ork2::MathUtils
