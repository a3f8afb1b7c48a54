// Makes avx2Strips, one of two sets built from shared source.
#define STRIP_KERNELS avx2Strips
#include "shader/engine/strips.inc"
