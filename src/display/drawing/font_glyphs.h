#pragma once

#include <cstdint>
#include <string>

#include "foundation/geometry/rect.h"

struct FontCharacter;

// The glyphs that movies carry with their fonts. Those of tag 91, which have no glyphs of this sort, are in
// engine_font.h.

int32_t unitsPerEm(const FontCharacter& font);
// In the font's data: of a glyph, or with the glyph count of what follows the glyphs. Not checked.
uint32_t glyphOffset(const FontCharacter& font, uint32_t entry);

struct GlyphShape {  // for a ShapeReader
    const uint8_t* data = nullptr;
    uint32_t length = 0;
};
// False for damaged data. The glyph must be below the font's count.
bool findGlyphShape(const FontCharacter& font, uint32_t glyph, GlyphShape* out);

// In the font's units, from the baseline; false for a font without layout.
bool findGlyphBox(const FontCharacter& font, uint32_t glyph, Rect* out);

// The character that a glyph stands for; 0xFFFF when the font does not say.
char16_t findGlyphCharacter(const FontCharacter& font, uint32_t glyph);
std::string fontName(const FontCharacter& font);  // UTF-8; empty: it has none
