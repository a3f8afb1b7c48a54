/*
 * Builds the shared kernels into the table for AVX2 processors.
 */
#include "bitmap/filters/kernels/kernels.inc"

const FilterKernels avx2FilterKernels = kKernels;
