// The class object of a class that has no instances of its own: [Native(cls="AbstractClass")]. A subclass can
// be constructed only when it, or a class between, is [Native] itself.
#pragma once

#include "vm2/exec/toplevel.h"

namespace ork2 {

class AbstractClass : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    ScriptObject* createInstance(VTable* ivtable, ScriptObject*) override {
        toplevel().throwArgumentError(ErrorId::kCannotInstantiate, ivtable->traits->name);
    }
};

}  // namespace ork2
