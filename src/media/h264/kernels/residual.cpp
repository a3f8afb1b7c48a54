/*
 * Transforms the DC levels of luma and chroma in place and scales them to serve as first
 * coefficients.
 */
#include "media/h264/kernels/residual.h"

void h264LumaDc(int32_t levels[16], int32_t scale) {
    for (int y = 0; y < 4; y++) h264TransformDc(levels + y * 4, 1);
    for (int x = 0; x < 4; x++) h264TransformDc(levels + x, 4);
    for (int i = 0; i < 16; i++) levels[i] = (levels[i] * scale + 32) >> 6;
}

void h264ChromaDc420(int32_t levels[4], int32_t scale) {
    int a = levels[0] + levels[1], b = levels[0] - levels[1];
    int c = levels[2] + levels[3], d = levels[2] - levels[3];
    int result[4] = {a + c, b + d, a - c, b - d};
    // No rounding here, unlike in the other two: 3 with a scale of 16 gives 48 >> 5 = 1.
    for (int i = 0; i < 4; i++) levels[i] = (result[i] * scale) >> 5;
}

void h264ChromaDc422(int32_t levels[8], int32_t scale) {
    // The levels are four rows of two, so a column advances by 2.
    for (int x = 0; x < 2; x++) h264TransformDc(levels + x, 2);
    for (int y = 0; y < 4; y++) {
        int left = levels[y * 2], right = levels[y * 2 + 1];
        levels[y * 2] = ((left + right) * scale + 32) >> 6;
        levels[y * 2 + 1] = ((left - right) * scale + 32) >> 6;
    }
}
