/*
 * Opens the OpenType data of a font character on first use and answers for its outlines and
 * characters. of() comes first, and its result stays in the character's FontState. The scaler
 * draws the glyphs, while the reverse table from glyph to character is filled at the first
 * question.
 */
#include "display/drawing/engine_font.h"

#include "display/drawing/font_state.h"
#include "player/movie/tags.h"

EngineFont* EngineFont::of(FontCharacter& font) {
    if (font.tagCode != kTagFont4 || !font.data) return nullptr;
    std::unique_ptr<EngineFont>& known = FontState::of(font).engineFont;
    if (!known) {
        // Stored before opening, so a refused font is remembered as an object without sfnt_ and is
        // not opened again at each call.
        known = std::make_unique<EngineFont>();
        fonts::FontError error = fonts::FontError::kNone;
        known->sfnt_ = fonts::SfntFont::open(error, {font.data, font.dataLength});
        if (known->sfnt_) {
            known->sfnt_->owner = &font;
            known->sfnt_->style = (font.flags & FontCharacter::kBold ? host::kBold : 0) |
                                  (font.flags & FontCharacter::kItalic ? host::kItalic : 0);
            known->scaler_ = fonts::cff::CffGlyphScaler::createForFont(error, *known->sfnt_,
                                                                       {.hinting = true, .quadratic = true});
        }
    }
    return known->sfnt_ ? known.get() : nullptr;
}

const fonts::cff::GlyphOutline* EngineFont::outline(uint32_t glyph, float pixelsPerEm) {
    // The size goes into the matrix as fixed point; the negative d turns the font's upward y axis
    // down.
    const auto scale = fonts::cff::Fix16(pixelsPerEm * float(fonts::cff::kOne));
    if (!scaler_ || fonts::failed(scaler_->getOutline(glyph, {.a = scale, .d = -scale}, outline_)))
        return nullptr;
    return &outline_;
}

char16_t EngineFont::characterOf(uint32_t glyph) {
    constexpr char16_t kUnknown = 0xFFFF;
    if (characters_.empty() && scaler_) {
        characters_.assign(scaler_->glyphCount(), kUnknown);
        fonts::FontError error = fonts::FontError::kNone;
        // Counts from 0xFFFF down to 0, so a lower code overwrites a higher one: a glyph shown by
        // 0x391 and 0x41 ends with 0x41. Glyph 0 stands for a missing character and is left out.
        for (char32_t code = 0x10000; code-- > 0 && !fonts::failed(error);) {
            const fonts::Glyph shown = sfnt_->glyphFor(error, code);
            if (shown != 0 && shown < characters_.size()) characters_[shown] = char16_t(code);
        }
    }
    return glyph < characters_.size() ? characters_[glyph] : kUnknown;
}
