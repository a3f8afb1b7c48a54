#include "media/h264/kernels/vector.inc"

// Compiled for every x86-64 processor.
constinit const H264Kernels h264KernelsSse2 = kKernels;
