#pragma once

#include "vm2/jit/mir/mir.h"

namespace ork2 {
class PrintWriter;
}

namespace ork2::jit {

// A record as verbose listings show it, without a line end.
void formatIns(PrintWriter& out, const Mir& mir, Ref ref);

}  // namespace ork2::jit
