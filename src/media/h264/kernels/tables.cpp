/*
 * Picks one of the three kernel sets through the shared chooser.
 */
#include "media/h264/kernels/tables.h"

#include "media/video/common/kernels.h"

const H264Kernels& h264Kernels() {
    return chosenKernels(h264KernelsScalar, h264KernelsSse2, h264KernelsAvx2);
}
