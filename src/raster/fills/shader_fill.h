#pragma once

#include <cstdint>
#include <memory>

#include "raster/fills/bitmap_fill.h"

// Areas whose colours a shader program computes from each pixel's place.

class ShaderProgram;

struct ShaderFillData : MappedFillData {
    std::unique_ptr<FillData> clone() const override { return std::make_unique<ShaderFillData>(*this); }

    const ShaderProgram* shader =
        nullptr;  // not owned; forgotten by releaseCache(), which leaves the area clear

    // While procedures are chosen
    int64_t offsetX = 0, offsetY = 0;  // of the place in the pixel, 16.16
    std::shared_ptr<const ColorTransformLut> lut;
};

// The caller then computes the inverse matrix and chooses the fill's procedures.
void setShaderFill(FillColorRecord& fill, const ColorTransform& transform, const Matrix& matrix,
                   const ShaderProgram* shader);
