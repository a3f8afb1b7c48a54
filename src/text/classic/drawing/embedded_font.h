#pragma once

#include <cstdint>
#include <optional>

#include "text/classic/text_format.h"

struct FontCharacter;
class TextField;

// A font of a movie with all that a field needs to set text in it: codes, advances and kerning. A view of the
// movie's bytes, for the time of one operation. Lengths are in the font's units.
class EmbeddedFont {
  public:
    static constexpr uint16_t kNoGlyph = 0xFFFF;

    static std::optional<EmbeddedFont> of(FontCharacter& font);  // none: it has no layout, or is damaged

    uint16_t glyphIndexOfChar(char16_t code) const;
    int32_t advance(uint16_t glyph) const;
    int32_t kerning(char16_t code, char16_t next) const;
    int32_t scale(int32_t length, int32_t height) const;  // to twips, at a height in twips
    FontMetrics metrics(int32_t height) const;

    FontCharacter& character() const { return *font_; }

  private:
    EmbeddedFont(FontCharacter& font, uint32_t codeTable);

    FontCharacter* font_;
    const uint8_t* codes_;
    const uint8_t* layout_;  // ascent, descent, leading, then the advances
    int32_t unitsPerEm_;
};

// By the format's name and style: in the field's movie, else in any other.
std::optional<EmbeddedFont> findEmbeddedFont(const TextField& field, const TextFormatRecord& format);
