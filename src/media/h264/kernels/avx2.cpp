#include "media/h264/kernels/vector.inc"

// Compiled for processors with AVX2.
constinit const H264Kernels h264KernelsAvx2 = kKernels;
