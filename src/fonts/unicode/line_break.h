#pragma once

#include <span>

#include "fonts/unicode/unicode.h"

namespace fonts {

struct LineBreak {
    size_t index;
    bool mandatory;  // the end of the text is
    bool operator==(const LineBreak&) const = default;
};

// The first place after `start` where a line may end, by the pair table of UAX #14.
LineBreak findLineBreak(std::span<const LineBreakClass> classes, size_t start);

}  // namespace fonts
