#pragma once

#include <emmintrin.h>

#include <cstdint>

// Four floats side by side, with the arithmetic operators; a plain float in an expression fills all four.
using Float4 = float __attribute__((vector_size(16)));
using Int4 = int32_t __attribute__((vector_size(16)));  // their bits, and what comparing them gives

inline Float4 load4(const float* from) {
    return _mm_loadu_ps(from);
}

inline void store4(float* to, Float4 values) {
    _mm_storeu_ps(to, values);
}

inline Float4 reversed(Float4 values) {
    return _mm_shuffle_ps(values, values, _MM_SHUFFLE(0, 1, 2, 3));
}

// Row i at `to` gets lane i of a, b, c and d.
inline void storeTransposed(float* to, int stride, Float4 a, Float4 b, Float4 c, Float4 d) {
    _MM_TRANSPOSE4_PS(a, b, c, d);
    store4(to, a);
    store4(to + stride, b);
    store4(to + 2 * stride, c);
    store4(to + 3 * stride, d);
}

// Transposes four rows that lie in memory.
inline void transpose4(float* to, int toStride, const float* from, int fromStride) {
    storeTransposed(to, toStride, load4(from), load4(from + fromStride), load4(from + 2 * fromStride),
                    load4(from + 3 * fromStride));
}
