#include <cstring>
#include <utility>

#include "media/h264/kernels/tables.h"

// Compiled without vector code: what the others are compared with.

namespace {
#include "media/h264/kernels/inter_kernels.inc"
}  // namespace

constinit const H264InterKernels h264InterKernelsScalar = makeKernels();
