#pragma once

#include "fonts/cff/outline_builder.h"
#include "fonts/sfnt/sfnt_font.h"

namespace fonts::cff {

// In pixels. The box holds the control points too, and is all 0 for a glyph that draws nothing.
struct GlyphOutline {
    std::vector<PathElement> path;
    Vector min, max;
    Vector advance;  // where the pen stands afterwards
};

// The outlines of a font with a 'CFF ' table, which must outlive it. A bad glyph does not harm the others.
class CffGlyphScaler {
  public:
    struct Options {
        bool hinting = false, darkening = false;
        bool quadratic = false;  // else cubic curves
    };

    static std::optional<CffGlyphScaler> createForFont(FontError& error, const SfntFont& font,
                                                       Options options);
    CffGlyphScaler(CffFont font, Options chosen) : options(chosen), font_(std::move(font)) {}

    uint32_t glyphCount() const { return font_.glyphCount(); }

    // `transform` leads from the em to pixels; its origin is snapped to whole pixels, or along the line of
    // small text to halves or quarters. An unknown glyph is glyph 0. After an error the outline is empty.
    FontError getOutline(Glyph glyph, const Transform& transform, GlyphOutline& outline);

    Options options;

  private:
    CffFont font_;
};

}  // namespace fonts::cff
