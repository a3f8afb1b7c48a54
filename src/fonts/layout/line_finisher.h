#pragma once

#include "fonts/layout/glyph_run.h"

// A broken line becomes positions: baselineOffsets, then orderLine, then AtomTable::build.
namespace fonts {

namespace LineFinisher {

// The font's baselines at this size, measured from `dominant`. The extent is left to the caller.
BaselineTable lineBaselines(FontError& error, const SfntFont& font, int32_t fontSize, Baseline dominant,
                            Axis axis);

void baselineOffsets(GlyphRun& run, int start, int end, const BaselineTable& baselines);

// Writes the pen positions. The trailing spaces of a right-to-left paragraph lie left of x = 0.
void orderLine(GlyphRun& run, int start, int trailingStart, int end, uint8_t paragraphLevel);

}  // namespace LineFinisher

// The atoms of a finished line from left to right. Each component of a ligature is one.
struct AtomTable {
    struct Atom {              // without padding, as tables at rest are packed (packed_run.h)
        int32_t left, center;  // `left` lies midway in the gap to the atom before
        uint32_t textBegin, textEnd;
        bool wordBoundaryOnLeft;
        bool isGroup;  // the next of `groups` has its own atoms
        uint16_t level;
    };

    static AtomTable build(GlyphRun& run, int start, int end);

    int32_t rightOf(size_t atom) const { return atom + 1 < atoms.size() ? atoms[atom + 1].left : right; }

    std::vector<Atom> atoms;
    std::vector<AtomTable> groups;
    int32_t right = 0;

    // Of a group, which is turned and measured from its pen
    int32_t top = 0, bottom = 0;
    int32_t penX = 0, penY = 0;
    Rotation rotation = Rotation::kNone;

  private:
    void add(int32_t leftEdge, int32_t rightEdge, TextPosition begin, TextPosition end, uint8_t level);
    void addAtom(GlyphRun& run, int start, int end);
};

}  // namespace fonts
