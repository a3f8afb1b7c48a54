#pragma once

#include <cstdint>

#include "memory/gc_object.h"
#include "vm2/core/atom.h"

namespace ork2 {

// The base of everything counted that an atom can point to: script objects, strings and namespaces.
class ScriptableObject : public GCRefCounted {
  public:
    GC* gc() const { return GC::of(this); }

    virtual Atom atom() const = 0;
    virtual uint64_t size() const = 0;  // bytes, as the sampler reports them
};

}  // namespace ork2
