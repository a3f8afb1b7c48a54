#pragma once

#include <cstddef>

#include "text/classic/aa/glyph_outline.h"

// One glyph for every size and place: its outline in the middle of the unit square, with room around it for
// the soft edge.
struct DistanceShape {
    DistanceShape(GlyphOutline outline, const GlyphZones& zones);

    size_t byteSize() const { return sizeof *this + points.size() * sizeof(OutlinePoint); }

    GlyphOutline points;
    GlyphZones zones;
    float emUnit;            // the em in the square's units
    float offsetX, offsetY;  // of the glyph's origin in the square
};
