/*
 * Makes the SSE2 table of kernels from the shared loops.
 */
#include "raster/span_kernels.h"
#include "raster/sse_lanes.inc"

namespace {
using One = Sse<1>;
using Wide = Sse<2>;
}  // namespace

#include "raster/span_kernels.inc"

const SpanKernels sse2Kernels = kernels;
