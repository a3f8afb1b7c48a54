#pragma once

#include <cstdint>
#include <memory>

#include "raster/bitmap_surface.h"
#include "raster/fills/fill_color_record.h"
#include "raster/fills/texture_mapping.h"

// A bitmap seen in perspective: pictures of 3D objects and textured triangles. The surface must live as long
// as the fill can be painted.
struct PerspectiveFillData : FillData {
    std::unique_ptr<FillData> clone() const override { return std::make_unique<PerspectiveFillData>(*this); }

    BitmapSurface* surface = nullptr;
    bool allowsSmoothing = true;
    ColorTransform colorTransform;
    TextureMapping mapping;

    // While procedures are chosen
    using Sampler = void (*)(const PerspectiveFillData& data, float x, float y, int count, ColorQuad* colors);
    Sampler sampler = nullptr;
    std::shared_ptr<const ColorTransformLut> lut;
};
