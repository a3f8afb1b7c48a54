// Questions to a syntax tree of OD3, and the one change that is made to it.
#pragma once

#include <functional>
#include <set>

#include "odc/ast.h"

namespace odc::kob {

using Names = std::set<std::string>;

// Calls `visit` for everything below the node. It is told of a function, package or class, but not of its
// inside.
void visitBelow(const Node& node, const std::function<void(const Node&)>& visit);

// Whether the node is this name, standing alone.
bool isPlainName(const Node& node, std::string_view name);
bool isPlainName(const Node& node);

// The expression in "[ ]" of a Name, Index or Descendants; null when the name is written out.
const Node* lateName(const Node& node);

// The names that a function uses and does not declare.
Names freeNames(const Node& function);

// The names that must be found through the scope chain, so that a register cannot hold their variables: those
// used by functions inside the node, by `with` blocks and by filters.
Names capturedNames(const Node& node);

// For code whose variables are properties of an object: turns the `var` statements below `block` into
// assignments, and answers a declaration without a value for each name. Those with attributes stay, and so do
// constants on request.
enum class Constants { kStay, kBecomeVariables };
std::vector<NodePtr> liftVariables(Node* block, Constants constants);

}  // namespace odc::kob
