#include "media/video/common/rgb_vector.inc"

// Compiled for processors with AVX2.
constinit const RgbKernels rgbKernelsAvx2 = kKernels;
