#pragma once

#include "vm2/core/object.h"

namespace ork2 {

// The class of a kind of value that is no object. Calling it and `new` are the same conversion.
class PrimitiveClass : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t argc, Atom* argv) override { return construct(argc, argv); }
};

// Boolean, Number, int and uint.
class NumericClass final : public PrimitiveClass {
  public:
    using PrimitiveClass::PrimitiveClass;

    Atom construct(int32_t argc, Atom* argv) override;
};

}  // namespace ork2
