// Where a compiled method's node keeps its fields.
#pragma once

#include <cstddef>

#include "vm2/jit/routines.h"

namespace ork2::jit {

static_assert(offsetof(CallStackNode, env) == 0, "it is the home of a variable");
constexpr int32_t kNodeNext = offsetof(CallStackNode, next), kNodeFile = offsetof(CallStackNode, file),
                  kNodeLine = offsetof(CallStackNode, line),  // and the landing behind it
    kNodeLanding = offsetof(CallStackNode, landing),
                  kNodeXmlNamespace = offsetof(CallStackNode, defaultXmlNamespace),
                  kNodePosition = sizeof(CallStackNode);

}  // namespace ork2::jit
