#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "foundation/geometry/matrix.h"
#include "raster/fills/fill_color_record.h"
#include "raster/fills/gradient.h"
#include "raster/fills/sample_position.h"
#include "raster/kernels/span_kernels.h"

// Gradients, drawn in a square of -16384 to 16384 that `matrix` places in the shape. The drawing code sets
// the fields up to `inverse` and may copy the data from one fill to another as a whole.

enum GradientType : uint8_t {  // as movies store them
    kLinearGradient = 0x10,
    kRadialGradient = 0x12,
    kFocalGradient = 0x13,
};

struct GradientFillData : FillData {
    std::unique_ptr<FillData> clone() const override { return std::make_unique<GradientFillData>(*this); }

    GradientType type = kLinearGradient;
    uint8_t spreadInterpolation = 0;  // bits 2-3: GradientSpread, bits 0-1: GradientInterpolation
    int16_t focalRatio = 0;           // 1/256 of the radius, to the right of the centre
    GradientRecord record;
    Matrix matrix;
    SampleMatrix inverse;  // from destination pixels * 256 to the square * 256

    std::shared_ptr<const GradientColors> colors;  // while procedures are chosen
};

// For drawing commands of scripts. The transform is applied to the stops.
void setGradientFill(FillColorRecord& fill, const ColorTransform& transform, bool isLinear,
                     uint8_t spreadInterpolation, int focalRatio, const Matrix& matrix,
                     const GradientRecord& record);
