#pragma once

#include "media/h264/core/parameter_sets.h"

// Dequantisation factors of a pair of parameter sets; H264SliceContext tells how to use them.

struct H264ScaleTables {
    int32_t scale4x4[6][88][16];
    int32_t scale8x8[2][88][64];
};

void h264BuildScaleTables(const H264SeqParamSet&, const H264PicParamSet&, H264ScaleTables&);
