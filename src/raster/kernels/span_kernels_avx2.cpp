/*
 * Supplies operations on four pixels and on eight floats in 256-bit registers to span_kernels.inc,
 * and publishes the resulting table as avx2Kernels. The include is compiled against the names
 * defined above it, so it has to come after them. Wide must match the plain One lane by lane, or
 * the forms no longer give equal results.
 */
#include <immintrin.h>

#include "raster/kernels/span_kernels.h"
#include "raster/kernels/sse_lanes.inc"

namespace {

using One = Sse<1>;

// Four pixels in a 256-bit register.
struct Wide {
    static constexpr int kPixels = 4;
    __m256i v;

    Wide() = default;
    explicit Wide(__m256i v) : v(v) {}
    explicit Wide(int n) : v(_mm256_set1_epi16(short(n))) {}

    static Wide repeat(const ColorQuad& c) {
        return Wide(_mm256_broadcastq_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(&c))));
    }
    static Wide load(const ColorQuad* c) {
        return Wide(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(c)));
    }
    void store(ColorQuad* c) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(c), v); }
    static Wide loadPixels(const uint32_t* p) {
        return Wide(_mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))));
    }
    void storePixels(uint32_t* p) const {
        // Packing the two halves as 128-bit registers keeps the pixels in order; a 256-bit pack
        // would interleave them. Lanes count as signed here: 300 becomes 255, but 32768 or more
        // would become 0.
        _mm_storeu_si128(reinterpret_cast<__m128i*>(p),
                         _mm_packus_epi16(_mm256_castsi256_si128(v), _mm256_extracti128_si256(v, 1)));
    }

    friend Wide operator+(Wide a, Wide b) { return Wide(_mm256_add_epi16(a.v, b.v)); }
    friend Wide operator-(Wide a, Wide b) { return Wide(_mm256_sub_epi16(a.v, b.v)); }
    friend Wide operator*(Wide a, Wide b) { return Wide(_mm256_mullo_epi16(a.v, b.v)); }
    friend Wide operator>>(Wide a, int n) { return Wide(_mm256_srli_epi16(a.v, n)); }
    friend Wide average(Wide a, Wide b) { return Wide(_mm256_avg_epu16(a.v, b.v)); }
    friend Wide subtractToZero(Wide a, Wide b) { return Wide(_mm256_subs_epu16(a.v, b.v)); }
    friend Wide minimum(Wide a, Wide b) { return Wide(_mm256_min_epu16(a.v, b.v)); }
    friend Wide maximum(Wide a, Wide b) { return Wide(_mm256_max_epu16(a.v, b.v)); }
    // AVX2 has no unsigned comparison of 16-bit lanes, but a is at most b just where it equals the
    // smaller of the two.
    friend Wide isAtMost(Wide a, Wide b) { return Wide(_mm256_cmpeq_epi16(minimum(a, b).v, a.v)); }
    friend Wide choose(Wide mask, Wide a, Wide b) { return Wide(_mm256_blendv_epi8(b.v, a.v, mask.v)); }
    friend Wide alphaOf(Wide a) {
        return Wide(_mm256_shufflehi_epi16(_mm256_shufflelo_epi16(a.v, 0xFF), 0xFF));
    }
    friend Wide withAlpha(Wide color, Wide alpha) { return Wide(_mm256_blend_epi16(color.v, alpha.v, 0x88)); }
};

constexpr int kLanes = 8;
using Ints [[gnu::vector_size(4 * kLanes)]] = int32_t;
using Floats [[gnu::vector_size(4 * kLanes)]] = float;

Floats estimateRoot(Floats v) {
    // An input of 0 gives infinity and then 0, whereas v times its inverse root would not be a
    // number.
    return _mm256_rcp_ps(_mm256_rsqrt_ps(v));
}
Floats exactRoot(Floats v) {
    return _mm256_sqrt_ps(v);
}
Ints truncated(Floats v) {
    return Ints(_mm256_cvttps_epi32(v));
}

}  // namespace

#include "raster/kernels/span_kernels.inc"

const SpanKernels avx2Kernels = kernels;
