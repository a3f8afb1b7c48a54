/*
 * Builds the SSE2 table and chooses between both at start.
 */
#include "bitmap/filters/kernels/kernels.inc"

const FilterKernels sse2FilterKernels = kKernels;

// The processor must be queried first, as this can run before other constructors.
const FilterKernels* chosenFilterKernels =
    (__builtin_cpu_init(), __builtin_cpu_supports("avx2")) ? &avx2FilterKernels : &sse2FilterKernels;
