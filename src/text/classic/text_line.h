#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "foundation/geometry/rect.h"

inline bool isHardBreak(char16_t code) {
    return code == u'\n' || code == u'\r';
}

// One UTF-16 unit with its formats, as indexes into the tables of its field.
struct TextCell {
    char16_t code = 0;
    uint16_t format = 0;
    uint16_t paragraphFormat = 0;
};
using TextCells = std::span<const TextCell>;

struct LineMetrics {
    double ascent = 0, descent = 0, leading = 0;
    double height = 0;  // their sum
};

// How far the letters of the shown lines may stand out of the text's area: slanted ones lean over the end of
// their line, and accents and vowel signs go higher and deeper than many fonts say. At least as far as the
// gutter, which is free; but not below a line that is itself too high.
struct LetterReach {
    int32_t above, below, beside;
    Rect around(const Rect& area) const;
};

// Cells of one format that are measured together, or one tab.
struct TextRun {
    int32_t endOffset;
    double endX;  // from the line's start, so that a place can be searched for
};

// One line as it is shown. A hard break is the last cell of the line that it ends; a line without one goes on
// in the next.
//
// Only TextContent adds and removes cells. Whoever changes one in place calls invalidate().
struct TextLine {
    std::vector<TextCell> cells;
    std::optional<LineMetrics> metrics;
    std::optional<std::vector<TextRun>> runWidths;
    int32_t measuredInset = 0;              // of the line, which the widths of its tabs hold for
    mutable std::optional<bool> hasJoined;  // letters, as far as endOfRun() has looked for them

    int32_t cellCount() const { return static_cast<int32_t>(cells.size()); }
    bool endsWithBreak() const { return !cells.empty() && isHardBreak(cells.back().code); }
    int32_t shownCount() const { return cellCount() - endsWithBreak(); }
    TextCells range(int32_t from, int32_t to) const { return TextCells(cells).subspan(from, to - from); }
    void invalidate() {
        metrics.reset();
        runWidths.reset();
        hasJoined.reset();
    }
};
