// The innermost loops of a method, and the variables that each uses most: those stay in registers while it
// runs.
#pragma once

#include <vector>

#include "vm2/jit/mir/liveness.h"

namespace ork2::jit {

struct Loop {
    struct Variable {
        uint32_t number;
        Kind kind;
    };

    Ref first, last;                  // its head's "bb", and the last jump back to it
    std::vector<Variable> variables;  // read in the loop and of one kind all through it; the busiest first

    bool contains(Ref ref) const { return ref >= first && ref <= last; }
};

// In program order; they do not overlap.
std::vector<Loop> findInnermostLoops(const Mir& mir, const Liveness& liveness);

}  // namespace ork2::jit
