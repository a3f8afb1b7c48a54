#pragma once

#include <cstdint>

// How a movie's frame lies in its window.
struct StageMode {
    enum Scale : uint8_t { kShowAll, kNoBorder, kExactFit, kNoScale };
    enum Alignment : uint8_t { kLeft = 1, kRight = 2, kTop = 4, kBottom = 8, kOrigin = 16 };

    Scale scale = kShowAll;
    uint8_t alignment = 0;  // none: centred

    bool operator==(const StageMode&) const = default;
};
