/*
 * Computes powers as scripts expect them, taking NaN, zero and infinite operands first, then whole
 * exponents by squaring, and leaving the rest to std::pow.
 */
#include "vm2/core/math_utils.h"

namespace ork2::MathUtils {

namespace {

double infinitePower(double x, double y) {
    if (std::fabs(x) == 1) return makeNaN();
    return (y > 0) == (std::fabs(x) < 1) ? 0 : makeInfinity();
}

// By squaring: scripts see its rounding.
double wholePower(double x, int32_t n) {
    if (std::isinf(x)) return n < 0 ? 1 / x : n % 2 ? x : makeInfinity();
    double result = 1, base = x;
    // For 3 to the 5th, bits 101 multiply in 3 and 81. The unsigned negation also holds for
    // INT32_MIN.
    for (uint32_t bits = n < 0 ? 0 - uint32_t(n) : n; bits; bits >>= 1, base *= base) {
        if (!(bits & 1)) continue;
        result = n > 0 ? result * base : result / base;
        // 2 to the -1074 gets here: base has overflowed to infinity, though the true result is not
        // zero.
        if (n < 0 && result == 0 && base != 0) return std::pow(x, n);  // it may be subnormal
    }
    return result;
}

}  // namespace

double pow(double x, double y) {
    if (y != y) return y;
    if (y == 0) return 1;
    if (std::isinf(y)) return infinitePower(x, y);
    if (const int32_t n = truncToInt(y); n == y) return wholePower(x, n);
    if (std::isinf(x)) return y < 0 ? 0 : y >= 1 ? x : makeInfinity();
    if (x == 0) return y > 0 ? 0 : makeInfinity();
    return std::pow(x, y);
}

}  // namespace ork2::MathUtils
