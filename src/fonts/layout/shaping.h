#pragma once

#include "fonts/layout/glyph_run.h"

namespace fonts {

class FallbackFontTable;

namespace Shaping {

// Turns the characters of an analysed run, and of its groups, into glyphs with advances. What no font can
// show gets the missing glyph of its own font. `fallbackFonts` may be null.
void shapeRun(GlyphRun& run, const FallbackFontTable* fallbackFonts);

int32_t groupWidth(const GlyphRun& run);  // with spacing, without line separators

}  // namespace Shaping
}  // namespace fonts
