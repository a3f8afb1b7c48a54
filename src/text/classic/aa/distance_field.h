#pragma once

#include "raster/fills/glyph_fill.h"
#include "text/classic/aa/glyph_placement.h"

// A glyph's picture: each sample's distance from the outline, positive inside, becomes its coverage between
// the two cut-offs. Any thread.
GlyphImage renderGlyph(const DistanceShape& shape, const GlyphRenderParams& params,
                       const GlyphPlacement& placement);
