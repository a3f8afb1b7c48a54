/*
 * Finds a glyph's outline and box in the raw data of a font, through an offset table whose entry
 * after the last glyph leads to the character codes and the layout behind them.
 */
#include "display/font_glyphs.h"

#include "player/movie/character.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

namespace {

// Of a glyph, or with the glyph count of what follows the glyphs.
uint32_t offsetOf(const FontCharacter& font, uint32_t entry) {
    const bool wide = font.flags & FontCharacter::kWideOffsets;
    // Glyph 5 has its entry at byte 10, or at byte 20 with wide offsets.
    TagReader table(font.data, entry * (wide ? 4 : 2), font.dataLength);
    return wide ? table.readU32() : table.readU16();
}

}  // namespace

int32_t unitsPerEm(const FontCharacter& font) {
    return font.tagCode == kTagFont3 ? 20480 : 1024;
}

bool findGlyphShape(const FontCharacter& font, uint32_t glyph, GlyphShape* out) {
    const uint32_t offset = offsetOf(font, glyph);
    // An offset beyond the data is refused. The length handed out reaches to the end of the font's
    // data, not to the next glyph.
    if (offset >= font.dataLength) return false;
    *out = {font.data + offset, font.dataLength - offset};
    return true;
}

bool findGlyphBox(const FontCharacter& font, uint32_t glyph, Rect* out) {
    if (!(font.flags & FontCharacter::kHasLayout) || glyph >= font.glyphCount) return false;
    TagReader layout(font.data, offsetOf(font, font.glyphCount), font.dataLength);
    layout.skipBytes(font.glyphCount * (font.flags & FontCharacter::kWideCodes ? 2u : 1u));
    const uint16_t ascent = layout.readU16(), descent = layout.readU16();
    layout.skipBytes(2 + 2 * glyph);  // the leading, and the glyphs before
    const uint16_t advance = layout.readU16();
    // One test after all the reads is enough for the whole chain.
    if (layout.truncated) return false;
    *out = {0, advance, -ascent, descent};
    return true;
}
