#pragma once

#include <cstdint>

#include "text/classic/drawing/embedded_font.h"
#include "text/classic/text_line.h"

class TextField;

// Sets cells of one format in an embedded font, a glyph at a time: measuring and drawing go the same steps.
// Characters that the font lacks take no room. Lengths are twips.
//
//     for (GlyphRun run(field, format, cells, following); run.next();) ...
class GlyphRun {
  public:
    // `following`: the code behind the cells, or 0; the last one is kerned with it. Without `mayFit` each has
    // its own width.
    GlyphRun(const TextField& field, const TextFormatRecord& format, TextCells cells, char16_t following,
             bool mayFit = true);

    bool next();  // false at the end; at once without a font

    const std::optional<EmbeddedFont> font;
    const int32_t height;
    const bool wholePixels;  // a font for small text: glyphs stand on pixels of the unscaled field
    const bool fitted;       // to pixels of the layout; see aa/fitted_advance.h

    int32_t at = -1;  // which of the cells it is
    char16_t code = 0;
    uint16_t glyph = 0;
    double advance = 0;  // with kerning, letter spacing and fitting

  private:
    double fit(double twips, char16_t nextCode) const;

    TextCells cells_;
    const char16_t following_;
    const bool kerned_;
    const int32_t letterSpacing_;
};
