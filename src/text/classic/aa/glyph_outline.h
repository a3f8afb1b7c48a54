#pragma once

#include <cstdint>
#include <optional>
#include <vector>

struct FontCharacter;

// Glyphs as the distance-field renderer takes them: y runs upwards, and the ink lies on the same side of all
// contours.

struct OutlinePoint {
    enum Kind : uint8_t {
        kMove,     // begins a contour
        kAnchor,   // ends a line, or a curve
        kControl,  // of the curve to the next one
    };
    float x, y;
    Kind kind;
};
using GlyphOutline = std::vector<OutlinePoint>;

constexpr float kOutlineEm = 1024;

// Empty for a blank; none when the font's data are damaged. The glyph must be below the font's count, but for
// fonts of tag 91. These fit their outlines to a size, in pixels of the em.
std::optional<GlyphOutline> buildEmbeddedGlyphOutline(const FontCharacter& font, uint32_t glyph,
                                                      float fittedTo = kOutlineEm);

// A stretch of a glyph whose two ends are to lie between pixels, in parts of the em.
struct AlignmentZone {
    float start, size;
};
struct GlyphZones {
    std::optional<AlignmentZone> x, y;
};
GlyphZones zonesOfGlyph(const FontCharacter& font, uint32_t glyph);

// Of all that its glyphs' shapes depend on: fonts that several movies carry share what is cached. Never 0.
uint32_t fontDataHash(FontCharacter& font);
