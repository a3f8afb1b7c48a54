#pragma once

#include "text/classic/aa/glyph_outline.h"

// Ideographs are made of many thin strokes that blur in small sizes. This finds the level and the upright
// ones, moves each to begin between two samples and widens those that are too thin; the rest of the outline
// follows. The outline is in samples; `pixelSize` is the text's em before any scale.
void fitOutline(GlyphOutline* outline, float pixelSize);
