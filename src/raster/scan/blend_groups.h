#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "raster/color_transform.h"

class ShaderProgram;

enum BlendMode : uint8_t {
    kBlendOpaque = 0,  // covers all that lies below; what comes with alpha is at least kBlendNormal
    kBlendNormal = 1,
    kBlendLayer = 2,
    kBlendMultiply = 3,
    kBlendScreen = 4,
    kBlendLighten = 5,
    kBlendDarken = 6,
    kBlendDifference = 7,
    kBlendAdd = 8,
    kBlendSubtract = 9,
    kBlendInvert = 10,
    kBlendAlpha = 11,
    kBlendErase = 12,
    kBlendOverlay = 13,
    kBlendHardlight = 14,
    kBlendShader = 15,
};

// What kBlendShader needs for a run: the program, and the pixel at which the run begins.
struct ShaderBlend {
    const ShaderProgram* program = nullptr;
    int x = 0, y = 0;
};

// One object that is drawn as a whole: its shapes are put together first, the result is colour-transformed
// and blended with what lies below.
struct BlendGroup {
    uint64_t id = 0;  // the layer of the group's first shape: tells apart two groups of equal properties
    BlendMode mode = kBlendNormal;
    const ShaderProgram* shader = nullptr;                   // for kBlendShader
    std::shared_ptr<const ColorTransformLut> lut = nullptr;  // none: colours stay as they are

    // The table is built here once and shared by all shapes of the group.
    void setColorTransform(const ColorTransform& transform) {
        lut = ColorTransformLut::forBlendGroup(transform);
    }
};

// The groups that surround a shape, outermost first.
struct BlendGroupStack {
    static constexpr size_t kMaxGroups = 24;
    std::vector<BlendGroup> groups;
};
