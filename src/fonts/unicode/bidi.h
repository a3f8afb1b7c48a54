#pragma once

#include <span>
#include <vector>

#include "fonts/unicode/unicode.h"

namespace fonts {

// The embedding levels of one paragraph by UAX #9 without isolates. Of rule L1 only tabs are lowered; the
// spaces at a line's end wait for the line. What rule X9 would remove goes with the character before it.
// `text` is for pairs of brackets, and may be left out.
std::vector<uint8_t> resolveBidiLevels(std::vector<BidiClass> classes, uint8_t paragraphLevel,
                                       std::span<const char32_t> text = {});

}  // namespace fonts
