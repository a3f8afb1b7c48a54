#pragma once

#include <cstdint>

struct FontCharacter;
struct Matrix;
class TextField;

// Glyphs that are fitted to whole pixels change their width and their place, and a field's letters are laid
// out with that. Its lines break as they do where nothing is enlarged.

// Pixels across for one of the field, at that `deviceMatrix`. 0: its glyphs are not fitted so.
float pixelFitScale(const TextField& field, const Matrix& toDevice);

struct FittedGlyph {
    FittedGlyph() = default;  // of what is not fitted
    FittedGlyph(const FontCharacter& font, uint16_t glyph, char16_t code, float pixelsPerEm);

    float stretch = 1;
    float zoneStart = 0;  // pixels from its origin to the place that goes between two
};

// In pixels, like the plain `advance`. With it the next glyph's zone begins a whole number of pixels behind
// this one's, wherever the text stands.
double fittedAdvance(double advance, const FittedGlyph& glyph, const FittedGlyph& next);
