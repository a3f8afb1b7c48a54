#pragma once

#include <cstdint>
#include <memory>

#include "foundation/geometry/matrix.h"
#include "raster/fills/bitmap_sampler.h"
#include "raster/fills/fill_color_record.h"

// What bitmap and shader fills share: the drawing code computes `inverse` for both alike, after `matrix` is
// set.
struct MappedFillData : FillData {
    Matrix matrix;         // of the bitmap or shader in the shape
    SampleMatrix inverse;  // from destination pixels to the fill
    ColorTransform colorTransform;
};

// Bitmaps that repeat in both directions or are clipped to their own rectangle. The drawing code sets type,
// surface and the shared fields and may copy the data from one fill to another as a whole. The surface must
// live as long as the fill can be painted.
struct BitmapFillData : MappedFillData {
    std::unique_ptr<FillData> clone() const override { return std::make_unique<BitmapFillData>(*this); }

    enum Type : uint16_t { kRepeating = 0x40, kClippedBit = 1, kNoSmoothingBit = 2 };  // as movies store it

    uint16_t type = kRepeating;
    BitmapSurface* surface = nullptr;
    std::shared_ptr<BitmapSurface> ownedSurface;  // the same, when it was made for this fill alone
    std::shared_ptr<BitmapSurface> heldSurface;   // the same, when it stays only while somebody holds it

    // While procedures are chosen
    BitmapSampling sampling;
    std::shared_ptr<const ColorTransformLut> lut;
    BitmapSampler sampler = nullptr;
    DirectCopy directCopy = nullptr;  // straight into the destination, when nothing else is asked for
};

// For drawing commands of scripts. Without a surface nothing is painted.
void setBitmapFill(FillColorRecord& fill, const ColorTransform& transform, BitmapSurface* surface,
                   const Matrix& matrix, bool clipped, bool smooth);
