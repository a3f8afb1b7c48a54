#pragma once

#include <span>
#include <vector>

#include "vm2/core/value.h"
#include "vm2/exec/env.h"

namespace ork2 {

// A running call as a debugger shows it. Only interpreted methods have registers to show: those that are
// called while a debugger is there.
class DebuggerFrame {
  public:
    explicit DebuggerFrame(CallStackNode& node) : node_(&node) {}

    CallStackNode& node() const { return *node_; }
    MethodEnv& env() const { return *node_->env; }

    std::span<Value> registers() const;  // the receiver, the parameters, the other locals
    Atom thisObject() const;             // undefined in a compiled method
    // Within the script's own rules; false when the code relies on the register never to hold that. May
    // throw.
    bool setRegister(uint32_t number, Atom value) const;

    // From the innermost on. `own` of them belong to the call, the others to the place of its definition.
    std::vector<Atom> scopes(size_t* own = nullptr) const;

  private:
    uint32_t codeOffset() const;

    CallStackNode* node_;
};

}  // namespace ork2
