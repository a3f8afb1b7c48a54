#pragma once

#include <cstdint>
#include <vector>

// How the lines of a paragraph are placed. A plain value; a field keeps each distinct one once.
struct ParagraphFormat {
    enum Align : int32_t { kLeft = 0, kRight = 1, kCenter = 2, kJustify = 3 };

    int32_t align = kLeft;
    int32_t leftMargin = 0, rightMargin = 0, indent = 0, leading = 0, blockIndent = 0;  // twips
    bool bullet = false;
    std::vector<int32_t> tabStops = {};  // pixels

    bool operator==(const ParagraphFormat&) const = default;
};
