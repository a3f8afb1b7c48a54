/*
 * Answers questions about a movie font's glyphs straight from the bytes of its tags, keeping
 * nothing between calls. The data begins with a table of offsets, one per glyph and one more for
 * what follows the shapes: first the character codes, then the layout. So glyphOffset() leads to
 * the shapes, and with the glyph count as entry it is where the search for codes and boxes starts.
 */
#include "display/drawing/font_glyphs.h"

#include <cassert>
#include <cstring>
#include <memory>

#include "display/drawing/engine_font.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

namespace {

// From the font's own encoding. Where the system's script has letters of two bytes, a font with a byte for
// each is a Western one.
char16_t decode(uint16_t code, bool wide, bool shiftJis) {
    // Wide codes outside Shift-JIS are UTF-16 units already.
    if (code < 0x80 || (wide && !shiftJis)) return code;
    // The high byte goes first: 0x82A0 becomes 82 A0, which is U+3042 in Shift-JIS. For a code up
    // to 255 the length of 1 leaves out the second byte.
    const char bytes[] = {static_cast<char>(code > 255 ? code >> 8 : code), static_cast<char>(code), 0};
    const int narrow = isDoubleByteSystem() ? kEncodingWindows1252 : kEncodingSystemScript;
    const OwnedText text = convertToUtf8(bytes, shiftJis ? kEncodingShiftJis : narrow, code > 255 ? 2 : 1);
    char16_t unit = 0xFFFF, second;
    if (text) utf8CharToUtf16(text.get(), strlen(text.get()), &unit, &second);
    return unit;
}

}  // namespace

uint32_t glyphOffset(const FontCharacter& font, uint32_t entry) {
    const bool wide = font.flags & FontCharacter::kWideOffsets;
    TagReader table(font.data, entry * (wide ? 4 : 2), font.dataLength);
    return wide ? table.readU32() : table.readU16();
}

char16_t findGlyphCharacter(const FontCharacter& font, uint32_t glyph) {
    constexpr char16_t kUnknown = 0xFFFF;
    constexpr uint8_t kInfoWide = 1, kInfoShiftJis = 0x20;
    if (font.tagCode == kTagFont4) {
        // What is kept with a font is no part of its definition.
        EngineFont* const engineFont = EngineFont::of(const_cast<FontCharacter&>(font));
        return engineFont ? engineFont->characterOf(glyph) : kUnknown;
    }
    // An index past the end would read layout bytes as a code.
    if (glyph >= font.glyphCount) return kUnknown;
    // A font of the first tag has no codes of its own; they come with a separate info tag, behind
    // a name and flags.
    const bool fromInfo = font.tagCode == kTagFont1;
    TagReader table;
    bool wide, shiftJis;
    if (fromInfo) {
        table = TagReader(font.info, 0, font.infoLength);
        table.skipBytes(table.readU8());
        const uint8_t flags = table.readU8();
        wide = flags & kInfoWide;
        shiftJis = flags & kInfoShiftJis;
        // Unless this byte is passed over, the codes are read one byte off.
        if (font.infoTag == kTagFontInfo2 && getMovieVersion(font.movie) >= 6) table.readU8();
    } else {
        table = TagReader(font.data, glyphOffset(font, font.glyphCount), font.dataLength);
        wide = font.flags & FontCharacter::kWideCodes;
        shiftJis = font.flags & FontCharacter::kShiftJis;
    }
    table.skipBytes(glyph * (wide ? 2 : 1));
    const uint16_t code = wide ? table.readU16() : table.readU8();
    return table.truncated ? kUnknown : decode(code, wide, shiftJis);
}

std::string fontName(const FontCharacter& font) {
    if (font.fontName) return font.fontName;
    // A length byte, and never a byte behind the movie's data: the movie reader has seen to it.
    return font.name ? std::string(reinterpret_cast<const char*>(font.name) + 1, font.name[0])
                     : std::string();
}

int32_t unitsPerEm(const FontCharacter& font) {
    // The later tag divides the same em 20 times finer: 1024 * 20 = 20480.
    return font.tagCode == kTagFont3 ? 20480 : 1024;
}

bool findGlyphShape(const FontCharacter& font, uint32_t glyph, GlyphShape* out) {
    assert(glyph < font.glyphCount);
    const uint32_t offset = glyphOffset(font, glyph);
    // Also keeps the unsigned subtraction below from wrapping. The length given out reaches to the
    // end of the font's data, not to the next glyph.
    if (offset >= font.dataLength) return false;
    *out = {font.data + offset, font.dataLength - offset};
    return true;
}

bool findGlyphBox(const FontCharacter& font, uint32_t glyph, Rect* out) {
    if (!(font.flags & FontCharacter::kHasLayout) || glyph >= font.glyphCount) return false;
    TagReader layout(font.data, glyphOffset(font, font.glyphCount), font.dataLength);
    layout.skipBytes(font.glyphCount * (font.flags & FontCharacter::kWideCodes ? 2u : 1u));
    const uint16_t ascent = layout.readU16(), descent = layout.readU16();
    // For glyph 3 this is 2 + 6 = 8 bytes.
    layout.skipBytes(2 + 2 * glyph);  // the leading, and the glyphs before
    const uint16_t advance = layout.readU16();
    if (layout.truncated) return false;
    *out = {0, advance, -ascent, descent};
    return true;
}
