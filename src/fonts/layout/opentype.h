#pragma once

#include "fonts/layout/glyph_run.h"

namespace fonts {

struct Feature {
    Tag name;
    // Whether it is switched on for the records from `first` up to and with `last`. Null: always.
    bool (*filter)(const GlyphRun& run, int first, int last) = nullptr;
};

// Runs the 'GSUB' or 'GPOS' lookups of the features over a range of glyphs, in the font and language of its
// first record; gives the range's new end. A damaged lookup ends where it cannot go on, as does one that
// nests or works without end; the others run, and the text shows.
int applyLayoutFeatures(GlyphRun& run, int start, int end, LayoutTable table, Tag script,
                        std::span<const Feature> features);

}  // namespace fonts
