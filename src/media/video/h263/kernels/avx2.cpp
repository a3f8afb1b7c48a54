#include "media/video/h263/kernels/vector.inc"

// Compiled for processors with AVX2.
constinit const h263::Kernels h263::kAvx2Kernels = kKernels;
