#pragma once

#include <cstdint>
#include <memory>

#include "foundation/geometry/matrix.h"
#include "raster/bitmap_surface.h"
#include "raster/fills/sample_position.h"
#include "raster/raster_target.h"

// Reads runs of colours from a bitmap along a line: the inner loops of bitmap fills.
//
// Every sampler has its own rounding, and which one a fill gets depends on the movie's version; pictures are
// compared to the last bit, so none may stand in for another.

// How a fill reads its bitmap.
struct BitmapSampling {
    const BitmapSurface* surface = nullptr;      // the bitmap or one of its half-size copies
    std::shared_ptr<const BitmapSurface> level;  // keeps that copy alive
    SampleMatrix inverse;                        // destination pixel to texel
    int64_t offsetU = 0, offsetV = 0;            // of the sampled place in the pixel
    int32_t coverU = 0, coverV = 0;              // what one destination pixel covers, 16.16
    int32_t mostRead = 1;                        // texels in a row for the average of what it covers
    bool clipped = false;                        // not repeating
    bool smooth = false;
    bool version8Rules = false;
    bool skipTransparent = false;  // averages leave out transparent texels: those of an opaque fill

    SamplePosition step() const { return {inverse.a, inverse.b}; }
    SamplePosition positionAt(int x, int y) const {
        const SamplePosition p = mapSample(inverse, int64_t{x} << 16, int64_t{y} << 16);
        return {p.u + offsetU, p.v + offsetV};
    }
};

// It has pixels, or at least a place for them.
bool isDrawable(const BitmapSurface* surface);
// It has pixels to read now.
bool isReadable(const BitmapSurface* surface);

// `count` colours from `at` on. All texels lie inside the bitmap; their right and lower neighbours beyond its
// edge are those of the first column and row.
using BitmapSampler = void (*)(const BitmapSampling& sampling, SamplePosition at, int count,
                               ColorQuad* colors);
// Nearest texels, written straight as opaque pixels of the destination.
using DirectCopy = void (*)(const BitmapSampling& sampling, SamplePosition at, int count, uint8_t* pixels);

BitmapSampler nearestSampler(const BitmapSurface& surface);
// Newer processors have a faster form with equal results.
BitmapSampler smoothSampler(const BitmapSampling& sampling, bool highQualityReduction,
                            bool hasAvx2 = __builtin_cpu_supports("avx2"));
DirectCopy directCopy(const BitmapSurface& surface, PixelFormat destination);  // may be null

// The nearest colour, or a smooth one, for a place that may lie outside of the bitmap.
ColorQuad sampleClamped(const BitmapSampling& sampling, SamplePosition at);
