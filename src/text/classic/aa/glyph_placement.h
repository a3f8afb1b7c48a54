#pragma once

#include <cstdint>

struct AlignmentZone;
struct DistanceShape;
struct FontCharacter;

// Where a glyph's picture lies, and how its shape maps into it. Pixels, with y upwards; a picture's pixel is
// sampled at the whole coordinates of its lower left corner.

enum class GridFit : uint32_t {
    kNone = 0,
    kPixel = 1,     // the glyph's alignment zones go between pixels
    kSubpixel = 2,  // across, between thirds of pixels
    kOutline = 3,   // its stems do
};

struct GlyphRenderParams {
    float x, y;  // of its origin
    float size;  // the em, before the scales
    float scaleX, scaleY;
    float angle;   // radians, anticlockwise
    uint32_t lcd;  // not 0: a sample for each colour of a pixel
    GridFit gridFit;
    float outsideCutoff, insideCutoff;
    int32_t movieVersion;
};

struct GlyphPlacement {
    int32_t originX, originY;  // of the picture
    int32_t width, height;
    float m00, m01, tx, m10, m11, ty;  // from the shape to the picture
    float shiftX;                      // by which fitting has moved the glyph
};

GlyphPlacement placeGlyph(const DistanceShape& shape, const GlyphRenderParams& params);

// Angles are radians; a degree is the finest step that counts.
bool isAlongPixels(float angle);  // level or upright, whichever way
bool isUpright(float angle);      // read upward or downward

// By how much a glyph is stretched across so that its zone is a whole number of pixels wide, or of thirds.
float zoneStretch(const AlignmentZone& zone, float pixelsPerEm, bool thirds);

// Sizes are in steps of a quarter pixel.
inline int32_t quarterPixels(int32_t twips) {
    return (twips + 2) / 5;
}

// Whether GridFit::kOutline takes the place of kPixel: for Han and Hiragana, which have many thin strokes.
bool fitsOutline(const FontCharacter& font, char16_t code);
