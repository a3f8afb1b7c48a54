#pragma once

#include <cstdint>

#include "memory/gc_object.h"
#include "vm2/core/atom.h"

namespace ork2 {

class VTable;

// The base of everything counted that an atom can point to: script objects, strings and namespaces.
class ScriptableObject : public GCRefCounted {
  public:
    GC* gc() const { return GC::of(this); }

    virtual Atom atom() const = 0;
    virtual uint64_t size() const = 0;  // bytes, as the sampler reports them

    void finalize() final {
        if (activeSamplers) [[unlikely]]
            noteDeallocation(true);
        GCRefCounted::finalize();
    }

  protected:
    explicit ScriptableObject(Atom::Tag tag, VTable* vtable = nullptr) {
        if (activeSamplers) [[unlikely]]
            noteAllocation(tag, vtable);
    }
    ~ScriptableObject() override {
        if (activeSamplers) [[unlikely]]
            noteDeallocation(false);
    }

  private:
    friend class Sampler;

    [[gnu::cold]] void noteAllocation(Atom::Tag tag, VTable* vtable);
    [[gnu::cold]] void noteDeallocation(bool hasSize) const;

    static inline uint32_t activeSamplers = 0;  // of all players
};

}  // namespace ork2
