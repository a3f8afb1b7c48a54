#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "raster/color_transform.h"
#include "raster/scan/blend_mode.h"

class ShaderProgram;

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
