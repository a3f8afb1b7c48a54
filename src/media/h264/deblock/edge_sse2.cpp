#include <emmintrin.h>

#include <cstring>

#include "media/h264/deblock/edge_filter.h"

// Compiled for every x86-64 processor.

namespace {
#include "media/h264/deblock/edge_kernels.inc"
}  // namespace

constinit const H264EdgeKernels h264EdgeKernelsSse2 = kKernels;
