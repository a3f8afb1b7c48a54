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

// From destination pixels to positions: u = a*x + c*y + tx, v = b*x + d*y + ty, all in 16.16. A photo drawn
// small begins a hundred thousand texels before the first pixel of its row, so this has 64 bits too.
struct SampleMatrix {
    // Of the factors and the translation: positions on any target then fit.
    static constexpr int64_t kMostFactor = int64_t{1} << 40, kFarthest = int64_t{1} << 60;

    SampleMatrix() = default;
    SampleMatrix(const Matrix& fixed)
        : a(fixed.a), b(fixed.b), c(fixed.c), d(fixed.d), tx(fixed.tx), ty(fixed.ty) {}

    int64_t a = 1 << 16, b = 0, c = 0, d = 1 << 16, tx = 0, ty = 0;
};

// Maps a point, rounding to the nearest and halves away from 0. Every fill finds its first pixel this way and
// steps on from there, so the rounding shows in the picture.
inline SamplePosition mapSample(const SampleMatrix& m, int64_t x, int64_t y) {
    auto product = [](int64_t coordinate, int64_t factor) {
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
inline double pixelCover(int64_t alongX, int64_t alongY) {
    return std::sqrt(double(alongX) * alongX + double(alongY) * alongY);
}

// Smooth sampling looks at the middle of a pixel, less half a texel.
inline int64_t smoothSampleOffset(int64_t alongX, int64_t alongY) {
    return std::min({int64_t{0}, alongX, alongY}) - roundToInt((65536 - pixelCover(alongX, alongY)) * 0.5);
}
