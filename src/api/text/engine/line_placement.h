// What a line that has been broken needs to be a display object.
#pragma once

#include "api/text/engine/text_line.h"

namespace ork2 {

// Its picture, its inline graphics and its mirror regions. Scripts may hear of the graphics.
void placeLine(NativeCall& call, TextLineObject& line);

}  // namespace ork2
