#pragma once

#include <cstdint>

#include "platform/host/font.h"
#include "platform/host/types.h"

// Draws boxes, lines and text straight into a picture that the player owns and may change between two calls.
// Needs no display. Colours are 0xAARRGGBB, not premultiplied; x runs to the right, y down.
namespace host {

struct Canvas;

Canvas* openCanvas(const Pixels& pixels);  // null for a picture without pixels; they must outlive the canvas
void closeCanvas(Canvas* canvas);

// `save` keeps clip and transformation until the matching `restore`.
void save(Canvas* canvas);
void restore(Canvas* canvas);
void clip(Canvas* canvas, Box box);
void transform(Canvas* canvas, const double m[6]);  // {a, b, c, d, tx, ty}, applied before what is in force

void fillBox(Canvas* canvas, Box box, uint32_t argb);
void drawLine(Canvas* canvas, int x1, int y1, int x2, int y2,
              uint32_t argb);  // one pixel wide, both ends painted
// Glyphs stand on whole pixels, which looks sharp, or exactly where they are placed.
enum class GlyphPlaces { kWholePixels, kExact };
void drawGlyphs(Canvas* canvas, const PlacedGlyph* glyphs, int count, float size, uint32_t argb, float x,
                float y, GlyphPlaces places = GlyphPlaces::kWholePixels);

}  // namespace host
