/*
 * Steps through the characters of a text run that its embedded font can draw, giving the glyph and
 * the advance of one with each successful next().
 */
#include "text/classic/glyph_run.h"

#include "player/movie/character.h"
#include "text/classic/text_field.h"

// Without a font the run gets no cells, so next() returns false before it would use the null font.
GlyphRun::GlyphRun(const TextField& field, const TextFormatRecord& format, TextCells cells,
                   char16_t following)
    : font(findEmbeddedFont(field, format)),
      height(format.height()),
      wholePixels(font && field.movieVersion() >= 7 && (font->character().flags & FontCharacter::kSmallText)),
      cells_(font ? cells : TextCells()),
      following_(following),
      kerned_(field.movieVersion() >= 8 && (format.styleFlags & TextFormatRecord::kKerning)),
      letterSpacing_(field.movieVersion() >= 8 ? format.letterSpacing : 0) {}

bool GlyphRun::next() {
    constexpr int64_t kPixel = 20;
    do {
        if (cells_.empty()) return false;
        code = cells_[0].code;
        cells_ = cells_.subspan(1);
        glyph = font->glyphIndexOfChar(code);
    } while (glyph == EmbeddedFont::kNoGlyph);
    if (kerned_) kerning = font->kerning(code, cells_.empty() ? following_ : cells_[0].code);
    const int64_t step = int64_t{font->scale(font->advance(glyph) + kerning, height)} + letterSpacing_;
    // Whole pixels are rounded up: a step of 101 twips gives (101 + 19) / 20 * 20 = 120.
    advance = saturateToInt32(wholePixels ? (step + kPixel - 1) / kPixel * kPixel : step);
    return true;
}
