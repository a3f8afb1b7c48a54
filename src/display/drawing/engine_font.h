#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "fonts/cff/glyph_scaler.h"

struct FontCharacter;

// The OpenType font that a font of tag 91 carries. The line-layout engine sets text in it; static texts only
// know its characters.
class EngineFont {
  public:
    // Opened when first asked for, and kept with the character. Null: another tag, or a font that is refused.
    static EngineFont* of(FontCharacter& font);

    const fonts::SfntFont& sfnt() const { return *sfnt_; }  // its `owner` is the FontCharacter

    // In pixels, y down; `pixelsPerEm` decides how hints act. Null: it cannot be drawn. The outline counts
    // until the next call.
    const fonts::cff::GlyphOutline* outline(uint32_t glyph, float pixelsPerEm);
    char16_t characterOf(uint32_t glyph);  // the lowest that it shows; 0xFFFF: none

  private:
    std::unique_ptr<fonts::SfntFont> sfnt_;
    std::optional<fonts::cff::CffGlyphScaler> scaler_;  // none: no outlines in CFF form
    fonts::cff::GlyphOutline outline_;
    std::vector<char16_t> characters_;
};
