#pragma once

#include <memory>

#include "bitmap/filters/filter.h"
#include "vm2/core/object.h"

namespace ork2 {

// Holds one filter, of the type that its class says. Whoever uses it for longer takes a clone.
class BitmapFilterObject : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    static BitmapFilterObject* make(Toplevel& toplevel, const BitmapFilter& model);

    // Before it is used: a shader's program is made anew. ArgumentError when that cannot be.
    void prepare();

    std::unique_ptr<BitmapFilter> filter;  // never null
};

// Makes the instances of all the filter classes, and refuses any other subclass.
class BitmapFilterClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    ScriptObject* createInstance(VTable* ivtable, ScriptObject* prototype) override;
};

}  // namespace ork2
