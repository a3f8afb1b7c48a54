/*
 * Steps through cells of text and works out how far each glyph of an embedded font moves the pen.
 * The constructor settles what holds for the whole run, and next() then finds a glyph and its
 * advance, which fit() adjusts to pixels where the run allows it.
 */
#include "text/classic/drawing/glyph_run.h"

#include "player/movie/character.h"
#include "text/classic/aa/fitted_advance.h"
#include "text/classic/aa/glyph_placement.h"
#include "text/classic/text_field.h"

// Members are set in the order of their declaration, so font and height must stay declared before
// those that read them.
GlyphRun::GlyphRun(const TextField& field, const TextFormatRecord& format, TextCells cells,
                   char16_t following, bool mayFit)
    : font(findEmbeddedFont(field, format)),
      height(format.height()),
      wholePixels(font && field.movieVersion() >= 7 && (font->character().flags & FontCharacter::kSmallText)),
      fitted(mayFit && field.lettersFitted && height >= kSmallestFitted && font &&
             font->character().alignmentZones && !cells.empty() &&
             field.paragraphFormats[cells[0].paragraphFormat].align == ParagraphFormat::kLeft),
      cells_(font ? cells : TextCells()),
      following_(following),
      kerned_(field.movieVersion() >= 8 && (format.styleFlags & TextFormatRecord::kKerning)),
      letterSpacing_(field.movieVersion() >= 8 ? format.letterSpacing : 0) {}

bool GlyphRun::next() {
    do {
        if (cells_.empty()) return false;
        ++at;
        code = cells_[0].code;
        cells_ = cells_.subspan(1);
        glyph = font->glyphIndexOfChar(code);
    } while (glyph == EmbeddedFont::kNoGlyph);
    const char16_t nextCode = cells_.empty() ? following_ : cells_[0].code;
    const int32_t kerning = kerned_ ? font->kerning(code, nextCode) : 0;
    const int64_t step = int64_t{font->scale(font->advance(glyph) + kerning, height)} + letterSpacing_;
    // Without fitting, a font for small text has its steps rounded up: at 20 twips to a pixel, 101
    // becomes 120.
    advance =
        fitted ? fit(double(step), nextCode)
               : double(wholePixels ? (step + kTwipsPerPixel - 1) / kTwipsPerPixel * kTwipsPerPixel : step);
    return true;
}

double GlyphRun::fit(double twips, char16_t nextCode) const {
    const float pixelsPerEm = float(quarterPixels(height)) / 4;
    const uint16_t nextGlyph = font->glyphIndexOfChar(nextCode);
    const FittedGlyph self(font->character(), glyph, code, pixelsPerEm);
    // The fitted width depends on the neighbour too; one that the font lacks counts as an empty
    // glyph.
    const FittedGlyph next = nextGlyph == EmbeddedFont::kNoGlyph
                                 ? FittedGlyph()
                                 : FittedGlyph(font->character(), nextGlyph, nextCode, pixelsPerEm);
    return fittedAdvance(twips / kTwipsPerPixel, self, next) * kTwipsPerPixel;
}
