#pragma once

#include "odc/ast.h"
#include "odc/odc.h"

namespace odc {

// Turns a script of the first script machine into an action list, its final 0 included. `version` is that of
// the movie.
Bytes compileActions(const Node& script, int version);

}  // namespace odc
