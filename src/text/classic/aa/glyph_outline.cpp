/*
 * Turns a font's glyphs into outlines of moves, controls and anchors, scaled to an em of
 * kOutlineEm and with y turned over. By the font's tag, the points come either from the font
 * engine, at a given size, or from the shape records stored with the font. It also reads a glyph's
 * alignment zones and works out a hash over the font's data, tag, flags and zones, which is kept
 * in the font's state.
 */
#include "text/classic/aa/glyph_outline.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "display/drawing/font_glyphs.h"
#include "display/drawing/font_state.h"
#include "player/movie/character.h"
#include "player/movie/shape_reader.h"
#include "player/movie/tags.h"

namespace {

// A sign, five bits of exponent and ten of fraction, without a hidden one.
float zoneNumber(uint16_t bits) {
    // 0x4600 has exponent 17 and fraction 512, so it is 0.5 * 2 = 1; 0xC600 is -1.
    const float size = std::ldexp(float(bits & 0x3FF) / 1024, (bits >> 10 & 31) - 16);
    return bits & 0x8000 ? -size : size;
}

void reverseContour(std::span<OutlinePoint> contour) {
    if (contour.empty()) return;
    std::ranges::reverse(contour);
    // Move A, control, anchor B has become anchor B, control, move A; swapping the outer kinds
    // lets it start with a move again.
    std::swap(contour.front().kind, contour.back().kind);
}

uint32_t superFastHash(std::span<const uint8_t> bytes) {
    auto h = static_cast<uint32_t>(bytes.size());
    auto pair = [&](size_t at) -> uint32_t { return bytes[at] | bytes[at + 1] << 8; };
    for (; bytes.size() >= 4; bytes = bytes.subspan(4)) {
        h += pair(0);
        h = h << 16 ^ pair(2) << 11 ^ h;
        h += h >> 11;
    }
    if (bytes.size() == 3) {
        h += pair(0);
        h ^= h << 16 ^ uint32_t { bytes[2] } << 18;
        h += h >> 11;
    } else if (bytes.size() == 2) {
        h += pair(0);
        h ^= h << 11;
        h += h >> 17;
    } else if (bytes.size() == 1) {
        h += bytes[0];
        h ^= h << 10;
        h += h >> 1;
    }
    h ^= h << 3;
    h += h >> 5;
    h ^= h << 2;
    h += h >> 15;
    return h ^ h << 10;
}

std::optional<GlyphOutline> buildEngineGlyphOutline(const FontCharacter& font, uint32_t glyph,
                                                    float fittedTo) {
    // What is kept with a font is no part of its definition.
    EngineFont* const engineFont = EngineFont::of(const_cast<FontCharacter&>(font));
    const fonts::cff::GlyphOutline* const pixels =
        engineFont ? engineFont->outline(glyph, fittedTo) : nullptr;
    if (!pixels) return {};
    // The engine answers in fixed-point pixels at size `fittedTo`, which must not be 0: at size
    // 16, 8 pixels come out as half of kOutlineEm.
    const float scale = kOutlineEm / fittedTo / float(fonts::cff::kOne);
    GlyphOutline outline;
    auto add = [&](fonts::cff::Vector p, OutlinePoint::Kind kind) {
        outline.push_back({float(p.x) * scale, -float(p.y) * scale, kind});
    };
    for (const fonts::cff::PathElement& element : pixels->path) {
        using enum fonts::cff::PathElement::Type;
        if (element.type == kQuadratic) add(element.control1, OutlinePoint::kControl);
        add(element.end, element.type == kMove ? OutlinePoint::kMove : OutlinePoint::kAnchor);
    }
    return outline;
}

}  // namespace

std::optional<GlyphOutline> buildEmbeddedGlyphOutline(const FontCharacter& font, uint32_t glyph,
                                                      float fittedTo) {
    if (font.tagCode == kTagFont4) return buildEngineGlyphOutline(font, glyph, fittedTo);
    GlyphShape shape;
    if (!findGlyphShape(font, glyph, &shape)) return {};
    const float scale = kOutlineEm / float(unitsPerEm(font));
    GlyphOutline outline;
    auto add = [&](Point p, OutlinePoint::Kind kind) {
        outline.push_back({float(p.x) * scale, -float(p.y) * scale, kind});
    };
    size_t contour = 0;
    int side = 0;  // of the ink: 1 left, -1 right, 0 both or none
    auto endContour = [&] {
        // Contours with ink on the right are turned round, so that ink lies on the same side of
        // all of them, which filling by winding depends on. Edges with ink on both sides were
        // never added.
        if (side < 0) reverseContour(std::span(outline).subspan(contour));
        contour = outline.size();
    };

    ShapeReader reader(shape.data, shape.length);
    while (const ShapeReader::Record record = reader.next()) {
        if (record != ShapeReader::kEdge) {
            // Before `side` changes, as the contour collected so far must be turned by its own
            // side.
            endContour();
            side = (reader.fill0 != 0) - (reader.fill1 != 0);
        } else if (side != 0) {
            if (outline.size() == contour) add(reader.edge.start(), OutlinePoint::kMove);
            if (!reader.edge.isLine) add(reader.edge.control(), OutlinePoint::kControl);
            add(reader.edge.end(), OutlinePoint::kAnchor);
        }
    }
    endContour();
    // A damaged shape gives nothing, not the part read so far.
    if (reader.damaged()) return {};
    return outline;
}

GlyphZones zonesOfGlyph(const FontCharacter& font, uint32_t glyph) {
    GlyphZones zones;
    if (!font.alignmentZones) return zones;
    // `glyph` must be below glyphCount, the length of this table.
    const FontCharacter::AlignmentZone& stored = font.alignmentZones[glyph];
    if (stored.flags & 1) zones.x = {zoneNumber(stored.xStart), zoneNumber(stored.xSize)};
    if (stored.flags & 2) zones.y = {zoneNumber(stored.yStart), zoneNumber(stored.ySize)};
    return zones;
}

uint32_t fontDataHash(FontCharacter& font) {
    uint32_t& hash = FontState::of(font).hash;
    if (hash) return hash;
    std::vector<uint8_t> rest{static_cast<uint8_t>(font.tagCode), font.flags};
    for (int i = 0; font.alignmentZones && i < font.glyphCount; ++i) {
        const FontCharacter::AlignmentZone& zone = font.alignmentZones[i];
        for (uint16_t word : {zone.xStart, zone.yStart, zone.xSize, zone.ySize, uint16_t{zone.flags}})
            rest.insert(rest.end(), {static_cast<uint8_t>(word), static_cast<uint8_t>(word >> 8)});
    }
    // 0 in the font's state means that no hash is known yet, so a result of 0 is stored as 1;
    // otherwise it would be worked out again at each call.
    return hash = std::max(superFastHash({font.data, font.dataLength}) ^ superFastHash(rest), 1u);
}
