#include <emmintrin.h>

#include <cstring>
#include <utility>

#include "media/h264/kernels/tables.h"

// Compiled for every x86-64 processor.

#define H264_VECTOR_KERNELS

namespace {
#include "media/h264/kernels/inter_kernels.inc"
}  // namespace

constinit const H264InterKernels h264InterKernelsSse2 = makeKernels();
