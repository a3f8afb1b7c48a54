#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"

struct FontCharacter;
class TextField;

// Glyphs that are fitted to whole pixels change their width and their place, and a field's letters are laid
// out with that, as they are fitted where nothing is enlarged.

// Twips. A word in smaller letters would be up to a quarter wider than its font has it.
constexpr int32_t kSmallestFitted = 8 * kTwipsPerPixel;

bool areLettersFitted(const TextField& field);  // those that are aligned to the left

struct FittedGlyph {
    FittedGlyph() = default;  // of what is not fitted
    FittedGlyph(const FontCharacter& font, uint16_t glyph, char16_t code, float pixelsPerEm);

    float stretch = 1;
    float zoneStart = 0;  // pixels from its origin to the place that goes between two
};

// In pixels, like the plain `advance`. With it the next glyph's zone begins a whole number of pixels behind
// this one's, wherever the text stands.
double fittedAdvance(double advance, const FittedGlyph& glyph, const FittedGlyph& next);
