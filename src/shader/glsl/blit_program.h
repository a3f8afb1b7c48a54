#pragma once

#include <cstdint>

#include "raster/scan/blend_groups.h"
#include "shader/glsl/token_stream.h"

// The programs with which a graphics card blends: one for each source, blend mode, and with or without a
// colour transform.
//
// Texture 0 is the source, premultiplied; texture 1 the destination as it is, for all modes but the normal
// one; texture 2 the chroma of video; the vertex's colour how much of a pixel is covered. Constants, red
// first: c0 the colour transform's multipliers, c1 its offsets, c2 a solid colour, c3 to c5 the columns that
// turn luma, U and V into colours, c6.w the luma of black, negative.
struct BlitProgramKey {
    enum Source : uint8_t { kTexture = 0, kSolidColor = 0x80, kOpaqueVideo = 0x40, kVideoWithAlpha = 0x60 };

    Source source = kTexture;
    BlendMode mode = kBlendNormal;
    bool hasColorTransform = false;

    auto operator<=>(const BlitProgramKey&) const = default;
};
ShaderTokenStream buildBlitProgram(const BlitProgramKey& key);
