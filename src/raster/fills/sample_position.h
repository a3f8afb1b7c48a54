#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "foundation/geometry/matrix.h"
#include "foundation/numbers.h"

// Where a destination pixel lies in a bitmap or gradient. Positions have 64 bits, so that neither wide
// bitmaps nor gradients far smaller than their shape make them wrap.
struct SamplePosition {
    int64_t u = 0, v = 0;
};

// Maps a point by a matrix of the 16.16 form, rounding to the nearest and halves away from 0. Every fill
// finds its first pixel this way and steps on from there, so the rounding shows in the picture.
inline SamplePosition mapSample(const Matrix& m, int64_t x, int64_t y) {
    auto product = [](int64_t coordinate, int32_t factor) {
        return coordinate * factor - ((coordinate ^ factor) < 0 ? 1 : 0);
    };
    int64_t u = product(x, m.a), v = product(y, m.d);
    if (m.b != 0 || m.c != 0) {
        u += product(y, m.c);
        v += product(x, m.b);
    }
    return {((u + 0x8000) >> 16) + m.tx, ((v + 0x8000) >> 16) + m.ty};
}

// How far one destination pixel reaches along an axis of the fill, from its steps to the right and down.
inline double pixelCover(int32_t alongX, int32_t alongY) {
    return std::sqrt(double(alongX) * alongX + double(alongY) * alongY);
}

// Smooth sampling looks at the middle of a pixel, less half a texel.
inline int64_t smoothSampleOffset(int32_t alongX, int32_t alongY) {
    return int64_t{std::min({0, alongX, alongY})} - roundToInt((65536 - pixelCover(alongX, alongY)) * 0.5);
}
