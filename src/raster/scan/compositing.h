#pragma once

#include <cstdint>

#include "raster/color_transform.h"
#include "raster/fills/fill_color_record.h"
#include "raster/scan/destination.h"

class BandPainter;

// Puts visible layers together. "Over" is normal drawing: d = s + ((256 - alpha of s) * d >> 8) in every
// lane.

constexpr int kMaxFillDepth = 24;  // layers that antialiased painting keeps

// Paints layers, the topmost first, over the background. x in pixels, x1 exclusive, any length.
void compositeLayers(const BandPainter& painter, int x0, int x1, FillColorRecord* const* layers, int count);
void compositeOverBackground(const BandPainter& painter, int x0, int x1, const ColorQuad* colors);
// One pixel, onto a colour.
ColorQuad compositePixelLayers(const BandPainter& painter, int x, FillColorRecord* const* layers, int count,
                               ColorQuad below);

// The blend group of that level in which the fill is painted, or null.
inline const BlendGroup* groupAt(const FillColorRecord& fill, size_t level) {
    return fill.blendStack && level < fill.blendStack->groups.size() ? &fill.blendStack->groups[level]
                                                                     : nullptr;
}

inline bool shareGroup(const FillColorRecord& a, const FillColorRecord& b, size_t level) {
    const BlendGroup *ga = groupAt(a, level), *gb = groupAt(b, level);
    return ga && gb && ga->id == gb->id;
}

// Of a fill outside of blend groups, see FillKind.
inline const uint32_t* opaquePixels(const FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    const OpaquePixelsProc pixels = fillKinds[fill.kind]->opaquePixels;
    return pixels && !fill.blendStack ? pixels(fill, painter, x0, x1) : nullptr;
}

ColorQuad pixelColor(FillColorRecord& fill, const BandPainter& painter, int x);

// For what is alone in its groups, from the one that is being drawn inward: the colour transforms of them
// all, the innermost first, as they work on what several layers have in common.
void applyGroupColors(const FillColorRecord& fill, ColorQuad* colors, int count);

// For the colour runs of fills: puts `source`, the colours that the fill has made for the run (changed in
// place), onto `colors` in the fill's blend mode, with the colour transforms of its groups.
void compositeRun(FillColorRecord& fill, ColorQuad* source, ColorQuad* colors, int count);

// Blends a run, or with `single` one colour, onto colours in a mode of BlendMode. One pixel by itself follows
// its own rounding in alpha and erase mode.
void blendSpan(const ColorQuad* source, bool single, ColorQuad* colors, int count, uint8_t mode,
               const ShaderBlend& shader);
void blendPixel(ColorQuad source, ColorQuad* color, uint8_t mode, const ShaderBlend& shader);
