#pragma once

#include "fonts/sfnt/font_data_stream.h"

namespace fonts {

// The 'cmap' table: which glyph shows a character.
class CharacterMap {
  public:
    // Chooses the subtable that covers most of Unicode; a font without any is malformed.
    void open(FontError& error, FontBytes table);

    bool isSymbolFont() const { return isSymbolFont_; }
    Glyph glyphFor(FontError& error, char32_t code) const;
    Glyph variationGlyph(FontError& error, char32_t code, char32_t selector) const;

  private:
    FontBytes table_;
    uint32_t subtable_ = 0;
    std::optional<uint32_t> variationSubtable_;
    bool isSymbolFont_ = false;
};

}  // namespace fonts
