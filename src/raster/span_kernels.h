#pragma once

#include <cstdint>

#include "raster/color_transform.h"

// The inner loops of compositing, in three forms with equal results: plain, and with the vector instructions
// of older and newer processors. "Over": s + ((256 - alpha of s) * d >> 8) in every lane.
struct SpanKernels {
    void (*fill)(ColorQuad color, ColorQuad* colors, int count);
    void (*over)(const ColorQuad* source, ColorQuad* colors, int count);
    // Several colours over the same run, the lowest first.
    void (*colorsOver)(const ColorQuad* sources, int sourceCount, ColorQuad* colors, int count);

    // Modes from kBlendMultiply to kBlendHardlight, by number; `single`: one source pixel for the whole run.
    void (*blend[16])(const ColorQuad* source, bool single, ColorQuad* colors, int count);

    // Pixels 0xAARRGGBB; `opaque`: with alpha 255 whatever they are.
    void (*pack)(const ColorQuad* colors, uint32_t* pixels, int count, bool opaque);
    void (*unpack)(const uint32_t* pixels, ColorQuad* colors, int count, bool opaque);
};

extern const SpanKernels plainKernels, sse2Kernels, avx2Kernels;

// The fastest that this processor runs.
const SpanKernels& spanKernels();
