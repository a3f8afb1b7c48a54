#pragma once

#include "platform/host/font.h"

// The files behind installed fonts, for the font engine, which shapes text itself. Main thread only.
namespace host {

FontId styledFont(FontId font, int style);  // the member of its family that is nearest to `style`
std::vector<uint8_t> fontTable(FontId font, uint32_t tag);  // empty when there is none

}  // namespace host
