/*
 * Returns the inter prediction kernels for the set that `kernelSet` names, with one case for each
 * set listed.
 */
#include "media/h264/kernels/tables.h"
#include "media/video/common/kernels.h"

const H264InterKernels& h264InterKernels() {
    switch (kernelSet()) {
        case KernelSet::Scalar:
            return h264InterKernelsScalar;
        case KernelSet::Sse2:
            return h264InterKernelsSse2;
        case KernelSet::Avx2:
            return h264InterKernelsAvx2;
    }
    __builtin_unreachable();
}
