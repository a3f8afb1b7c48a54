#pragma once

#include <memory>

#include "foundation/noise.h"
#include "vm2/core/object.h"

namespace ork2 {

// Only a home for functions: it can be neither called nor constructed.
class MathClass final : public ClassClosure {
  public:
    explicit MathClass(VTable* vtable);

    Atom call(int32_t argc, Atom* argv) override;
    Atom construct(int32_t argc, Atom* argv) override;
    bool wantsPrototype() const override { return false; }

    // Apart: in here the collector would take the state for an address now and then.
    const std::unique_ptr<RandomState> random = std::make_unique<RandomState>();
};

}  // namespace ork2
