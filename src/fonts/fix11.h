#pragma once

#include <algorithm>
#include <cstdint>

// Numbers with 11 fraction bits: lengths in 1/2048 pixel ("layout units") and parts of an em. Results are
// rounded to the nearest, halves upward, and saturate.
namespace fonts {

constexpr int32_t kFix11One = 2048;

constexpr int32_t saturate(int64_t value) {
    return int32_t(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

constexpr int32_t fix11Mul(int32_t a, int32_t b) {
    return saturate((int64_t(a) * b + kFix11One / 2) >> 11);
}

constexpr int32_t fix11MulDiv(int32_t a, int32_t b, int32_t c) {
    const int64_t product = int64_t(a) * b;
    if (c == 0) return product < 0 ? INT32_MIN : INT32_MAX;
    const int64_t dividend = c < 0 ? -product : product, divisor = c < 0 ? -int64_t(c) : c;
    return saturate(dividend < 0 ? -((-dividend + (divisor - 1) / 2) / divisor)
                                 : (dividend + divisor / 2) / divisor);
}

}  // namespace fonts
