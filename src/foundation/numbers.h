#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

// Conversions between floating point and integers.
//
// A C++ cast of a value that does not fit is undefined, and content can make any value, so every conversion
// goes through one of these.

inline double makeNaN() {
    return std::numeric_limits<double>::quiet_NaN();
}
inline double makeInfinity() {
    return std::numeric_limits<double>::infinity();
}
inline bool isNaN(double x) {
    return x != x;
}
inline int isInfinite(double x) {  // 1, -1 or 0
    return std::isinf(x) ? (x > 0 ? 1 : -1) : 0;
}

// Toward zero, and to the nearest (halves to the even one). NaN and what does not fit give -2147483648. The
// compiler's own conversion would answer otherwise for values that it knows beforehand.
inline int32_t truncToInt(double x) {
    int32_t i;
    __asm__("cvttsd2si %1, %0" : "=r"(i) : "x"(x));
    return i;
}
inline int32_t roundToInt(double x) {
    int32_t i;
    __asm__("cvtsd2si %1, %0" : "=r"(i) : "x"(x));
    return i;
}
inline int64_t roundToInt64(double x) {  // -2^63 for NaN and what does not fit
    int64_t i;
    __asm__("cvtsd2si %1, %0" : "=r"(i) : "x"(x));
    return i;
}

// Toward zero and modulo 2^32; 0 for NaN and the infinities. This is how scripts convert to an integer.
int32_t doubleToInt32Slow(double x);
inline int32_t doubleToInt32(double x) {
    int32_t i = truncToInt(x);
    return i != std::numeric_limits<int32_t>::min() ? i : doubleToInt32Slow(x);
}

inline int32_t saturateToInt32(int64_t v) {
    if (v > std::numeric_limits<int32_t>::max()) return std::numeric_limits<int32_t>::max();
    if (v < std::numeric_limits<int32_t>::min()) return std::numeric_limits<int32_t>::min();
    return int32_t(v);
}

// Store the value as a length or position that cannot be negative; true when it had to be clamped.
bool clampInt64ToInt32(int64_t value, int32_t* out);  // into 0 to 0x7FFFFFFF

inline double safeFmod(double a, double b) {  // NaN for b = 0
    return b == 0 ? makeNaN() : std::fmod(a, b);
}
inline double roundHalfUp(double x) {
    return std::floor(x + 0.5);
}
inline double truncateToInteger(double x) {
    return std::trunc(x);
}
