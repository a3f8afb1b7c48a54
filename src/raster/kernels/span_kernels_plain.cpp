/*
 * Supplies the same operations as the vector forms, one pixel and one float at a time, to
 * span_kernels.inc, and picks the table for the running processor. Lanes are 16 bits wide and wrap
 * as those of the registers do, so that results stay equal. Wide is One here, as there is nothing
 * broader.
 */
#include <xmmintrin.h>

#include <cmath>

#include "foundation/numbers.h"
#include "raster/kernels/span_kernels.h"

namespace {

// One pixel in ordinary arithmetic.
struct One {
    static constexpr int kPixels = 1;
    uint16_t lane[4];

    One() = default;
    explicit One(int v) : lane{uint16_t(v), uint16_t(v), uint16_t(v), uint16_t(v)} {}
    static One repeat(const ColorQuad& c) { return load(&c); }
    static One load(const ColorQuad* c) {
        One r(0);
        r.lane[0] = c->blue, r.lane[1] = c->green, r.lane[2] = c->red, r.lane[3] = c->alpha;
        return r;
    }
    // The list follows the order in which ColorQuad declares its fields; it must stay blue, green,
    // red, alpha to undo load().
    void store(ColorQuad* c) const { *c = {lane[0], lane[1], lane[2], lane[3]}; }
    static One loadPixels(const uint32_t* pixel) {
        One r(0);
        for (int i = 0; i < 4; ++i) r.lane[i] = *pixel >> 8 * i & 255;
        return r;
    }
    void storePixels(uint32_t* pixel) const {
        *pixel = 0;
        // Without the limit a lane of 256 would set the lowest bit of the next channel.
        for (int i = 0; i < 4; ++i) *pixel |= uint32_t(lane[i] > 255 ? 255 : lane[i]) << 8 * i;
    }
};
using Wide = One;

template <class F>
One each(One a, const One& b, F f) {
    // Lanes go to `f` as uint32_t because uint16_t would be promoted to int, where 65535 * 65535
    // overflows. The cast back keeps the low 16 bits: 3 - 5 becomes 65534.
    for (int i = 0; i < 4; ++i) a.lane[i] = uint16_t(f(uint32_t(a.lane[i]), uint32_t(b.lane[i])));
    return a;
}

One operator+(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x + y; });
}
One operator-(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x - y; });
}
One operator*(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x * y; });
}
One operator>>(One a, int n) {
    return each(a, One(n), [](uint32_t x, uint32_t y) { return x >> y; });
}
One average(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return (x + y + 1) >> 1; });
}
One minimum(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x < y ? x : y; });
}
One maximum(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x < y ? y : x; });
}
One subtractToZero(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x < y ? 0 : x - y; });
}
One isAtMost(One a, One b) {
    return each(a, b, [](uint32_t x, uint32_t y) { return x <= y ? 0xFFFF : 0; });
}
One choose(One mask, One a, One b) {
    // Masks must be 0 or 0xFFFF, as isAtMost() makes them: the AVX2 form looks at the top bit of
    // each byte instead.
    for (int i = 0; i < 4; ++i) a.lane[i] = mask.lane[i] ? a.lane[i] : b.lane[i];
    return a;
}
One alphaOf(One a) {
    return One(a.lane[3]);
}
One withAlpha(One color, One alpha) {
    color.lane[3] = alpha.lane[3];
    return color;
}

constexpr int kLanes = 1;
using Ints = int32_t;
using Floats = float;

Floats estimateRoot(Floats v) {
    // Uses the processor's estimates even here, since std::sqrt would differ from the vector forms
    // in the low bits.
    return _mm_cvtss_f32(_mm_rcp_ss(_mm_rsqrt_ss(_mm_set_ss(v))));
}
Floats exactRoot(Floats v) {
    return std::sqrt(v);
}
Ints truncated(Floats v) {
    return truncToInt(v);
}

}  // namespace

#include "raster/kernels/span_kernels.inc"

const SpanKernels plainKernels = kernels;

const SpanKernels& spanKernels() {
    // Decided at the first call and kept. The reference binds to a table without copying it;
    // plainKernels is not among the choices.
    static const SpanKernels& best = __builtin_cpu_supports("avx2") ? avx2Kernels : sse2Kernels;
    return best;
}
