#include <immintrin.h>

#include <cstring>

#include "media/h264/deblock/edge_filter.h"

// Compiled for processors with AVX2.

namespace {
#include "media/h264/deblock/edge_kernels.inc"
}  // namespace

constinit const H264EdgeKernels h264EdgeKernelsAvx2 = kKernels;
