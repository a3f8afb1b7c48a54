// The class objects of Object and Class.
#pragma once

#include "vm2/core/object.h"

namespace ork2 {

class ObjectClass final : public ClassClosure {
  public:
    explicit ObjectClass(VTable* vtable);

    // Object is made before Class and Function. Function's class object calls this to close the gaps.
    void linkPrototypes();

    Atom call(int32_t argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int32_t argc, Atom* argv) override;
};

class ClassClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom construct(int32_t argc, Atom* argv) override;
};

}  // namespace ork2
