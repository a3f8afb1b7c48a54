#pragma once

#include "odc/odc.h"

namespace odc {

// Shader text becomes bytecode; README.md describes the text. `firstLine` is that of the text, for errors.
Bytes assembleShader(std::string_view text, int firstLine = 1);

}  // namespace odc
