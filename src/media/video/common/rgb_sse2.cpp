/*
 * Provides the SSE2 conversion table, initialised before any code runs.
 */
#include "media/video/common/rgb_vector.inc"

constinit const RgbKernels rgbKernelsSse2 = kKernels;
