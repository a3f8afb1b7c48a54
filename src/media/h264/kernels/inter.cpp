#include <cstring>
#include <utility>

#include "media/h264/kernels/tables.h"

// Vector code is worth more here than small code.
#pragma GCC optimize("O3")

namespace sse2 {
namespace {
#include "media/h264/kernels/inter_kernels.inc"
}
const H264InterKernels kernels = makeKernels();
}  // namespace sse2

const H264InterKernels& h264InterKernels() {
    return sse2::kernels;
}
