// Makes sse2Strips, one of two sets built from shared source.
#define STRIP_KERNELS sse2Strips
#include "shader/engine/strips.inc"
