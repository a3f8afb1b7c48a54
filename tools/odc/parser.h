#pragma once

#include "odc/ast.h"
#include "odc/lexer.h"

namespace odc {

// Parses a script into a Function node without name and parameters.
NodePtr parseScript(const std::vector<Token>& tokens);

}  // namespace odc
