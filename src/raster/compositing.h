#pragma once

#include <cstdint>

#include "raster/color_transform.h"
#include "raster/fill_color_record.h"

// Arithmetic of the working colours. "Over": d = s + ((256 - alpha of s) * d >> 8) in every lane.

void overSpan(const ColorQuad* source, ColorQuad* colors, int count);
void colorOverSpan(ColorQuad color, ColorQuad* colors, int count);

void blendSpan(const ColorQuad* source, ColorQuad* colors, int count, uint8_t mode,
               const ShaderProgram* shader);
void blendColorOverSpan(ColorQuad color, ColorQuad* colors, int count, uint8_t mode,
                        const ShaderProgram* shader);
void blendPixel(ColorQuad source, ColorQuad* color, uint8_t mode, const ShaderProgram* shader);

// For the colour runs of fills: puts `source`, the colours that the fill has made for the run (changed in
// place), onto `colors` in the fill's blend mode, with the colour transforms of its groups.
void compositeRun(FillColorRecord& fill, ColorQuad* source, ColorQuad* colors, int count);

// Each 5-bit channel value as 8 bits: 0, 15, 23 ... 255.
extern const uint8_t expand5[32];
