#pragma once

#include <cstdint>

// How a movie's frame lies in its window.
struct StageMode {
    enum Scale : uint8_t { kShowAll, kNoBorder, kExactFit, kNoScale };
    enum Alignment : uint8_t { kLeft = 1, kRight = 2, kTop = 4, kBottom = 8, kOrigin = 16 };

    // What a letter of a script's text stands for, in either case; 0 for any other.
    static constexpr uint8_t sideOf(char16_t letter) {
        const auto lower = char16_t(letter | 0x20);
        return lower == 'l'   ? kLeft
               : lower == 'r' ? kRight
               : lower == 't' ? kTop
               : lower == 'b' ? kBottom
                              : 0;
    }

    Scale scale = kShowAll;
    uint8_t alignment = 0;  // none: centred

    bool operator==(const StageMode&) const = default;
};
