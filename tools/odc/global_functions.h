// The functions of OD1 and OD2 that are no functions for the machine but actions: random(5), getTimer(),
// fscommand("quit").
#pragma once

#include "odc/ast.h"

namespace odc {

bool isActionName(std::string_view name);

// A Call of such a name becomes an Action; every other expression stays as it is. Throws Error when the
// arguments do not fit.
NodePtr withAction(NodePtr expression);

}  // namespace odc
