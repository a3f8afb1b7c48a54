#pragma once

#include <cstdint>

#include "raster/color_transform.h"

// Smooth texels of 32-bit bitmaps on newer processors, which read those of four pixels at once.
struct SmoothRun {
    const uint8_t* pixels;
    int32_t rowBytes;
    int32_t lastColumn, lastRow;  // at most 32766: positions then have room in 32 bits
    int32_t u, v, stepU, stepV;   // 16.16
    int32_t count;
};

// Returns how many pixels it has done. It stops before the first four of which one lies in the last column or
// row, whose neighbours are on the other side of the bitmap, and when less than four are left.
int smoothTexelsAvx2(const SmoothRun& run, ColorQuad* colors);
