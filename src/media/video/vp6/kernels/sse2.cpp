/*
 * Gives the constant table kKernels from vector.inc a name that other sources can link to.
 */
#include "media/video/vp6/kernels/vector.inc"

constinit const vp6::Kernels vp6::kSse2Kernels = kKernels;
