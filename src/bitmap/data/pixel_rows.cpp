/*
 * Lays one row of pixels over another, in groups of eight where the processor has AVX2 and singly
 * for the rest.
 */
#include "bitmap/data/pixel_rows.h"

#include "bitmap/data/pixel.h"

void rowOver(const uint32_t* source, uint32_t* below, int32_t count) {
    int32_t x = 0;
    if (__builtin_cpu_supports("avx2")) {
        // Of 21 pixels, 16 go to the vector form and 5 are left.
        x = count & ~7;
        rowOverAvx2(source, below, x);
    }
    rowOverPlain(source + x, below + x, count - x);
}

void rowOverPlain(const uint32_t* source, uint32_t* below, int32_t count) {
    for (int32_t x = 0; x < count; ++x) below[x] = pixelOver(source[x], below[x]);
}
