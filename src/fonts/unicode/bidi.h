#pragma once

#include <span>
#include <vector>

#include "fonts/unicode/unicode.h"

namespace fonts {

// The embedding levels of one paragraph by UAX #9 as it was before isolates. Of rule L1 only tabs are
// lowered; the spaces at a line's end wait for the line. What rule X9 would remove goes with the character
// before it.
std::vector<uint8_t> resolveBidiLevels(std::vector<BidiClass> classes, uint8_t paragraphLevel);

}  // namespace fonts
