#pragma once

#include <vector>

#include "text/layout/paragraph.h"

namespace layout {

// A length of `along` and one of `up`, as seen by who reads with this rotation. Layout units, y upward.
struct Offset {
    int32_t x = 0, y = 0;
    Offset moved(int32_t along, int32_t up, fonts::Rotation rotation) const;
};

// Glyphs that look alike. Lines keep them, and need nothing else to be drawn.
struct LineRun {
    struct Glyph {
        Offset at;  // its origin, from that of the line
        fonts::Glyph glyph;
    };

    const fonts::SfntFont* font;
    int32_t fontSize;
    uint32_t color;  // 0xAARRGGBB
    fonts::Rotation rotation;
    RenderingMode renderingMode;
    bool hintsStems;
    PackedTable<Glyph> glyphs;
};

std::vector<LineRun> buildLineRuns(Paragraph& paragraph, const Line& line, fonts::Rotation lineRotation);

}  // namespace layout
