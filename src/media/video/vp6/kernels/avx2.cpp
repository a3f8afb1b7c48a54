#include "media/video/vp6/kernels/vector.inc"

// Compiled for processors with AVX2.
constinit const vp6::Kernels vp6::kAvx2Kernels = kKernels;
