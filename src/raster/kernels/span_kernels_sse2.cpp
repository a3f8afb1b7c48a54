/*
 * Chooses SSE types of one and two pixels and vectors of four floats for span_kernels.inc, which
 * needs them declared first, and publishes its table as sse2Kernels.
 */
#include "raster/kernels/span_kernels.h"
#include "raster/kernels/sse_lanes.inc"

namespace {

using One = Sse<1>;
using Wide = Sse<2>;

constexpr int kLanes = 4;
using Ints [[gnu::vector_size(4 * kLanes)]] = int32_t;
using Floats [[gnu::vector_size(4 * kLanes)]] = float;

Floats estimateRoot(Floats v) {
    return _mm_rcp_ps(_mm_rsqrt_ps(v));
}
Floats exactRoot(Floats v) {
    return _mm_sqrt_ps(v);
}
Ints truncated(Floats v) {
    return Ints(_mm_cvttps_epi32(v));
}

}  // namespace

#include "raster/kernels/span_kernels.inc"

const SpanKernels sse2Kernels = kernels;
