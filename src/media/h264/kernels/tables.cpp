#include "media/h264/kernels/tables.h"

#include "media/video/common/kernels.h"

const H264Kernels& h264Kernels() {
    switch (kernelSet()) {
        case KernelSet::Scalar:
            return h264KernelsScalar;
        case KernelSet::Sse2:
            return h264KernelsSse2;
        case KernelSet::Avx2:
            return h264KernelsAvx2;
    }
    __builtin_unreachable();
}
