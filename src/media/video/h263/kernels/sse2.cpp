/*
 * Makes the SSE2 set of kernels from the shared vector code.
 */
#include "media/video/h263/kernels/vector.inc"

constinit const h263::Kernels h263::kSse2Kernels = kKernels;
