#pragma once

#include <cstddef>
#include <cstdint>

#include "media/video/common/codec.h"

// The vector kernels of the conversion to RGB. They give the pixels of the formula in codec.cpp, which also
// takes the rows that are too short for them.

// One row of luma, or two that share a row of chroma, from an even column on.
struct RgbRows {
    uint32_t* out[2];
    const uint8_t* luma[2];
    const uint8_t* alpha[2];
    const uint8_t *cb, *cr;
};

struct RgbKernels {
    static constexpr int kFewestPixels = 32;

    // `count` is even and at least kFewestPixels. Nothing behind these pixels is read.
    using Convert = void (*)(const RgbRows& rows, int count, const YuvFactors& factors);
    Convert convert[2][2];  // by the count of rows less 1; without and with alpha
};

extern const RgbKernels rgbKernelsSse2, rgbKernelsAvx2;
