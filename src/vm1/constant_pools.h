#pragma once

#include <cstdint>

#include "memory/gc_object.h"

struct Ork1ConstantPool;

// The constant pools of one movie by the place of the action that made them, so that code which runs again
// reads no text anew. Collected.
class Ork1ConstantPools final : public GCFinalizable {
  public:
    ~Ork1ConstantPools() override { GC::free(slots_); }

    Ork1ConstantPool* find(uint32_t place) const;  // null: it has not run yet
    void add(uint32_t place, Ork1ConstantPool* pool);

  private:
    struct Slot {
        Ork1ConstantPool* pool;
        uint32_t place;
    };
    Slot* slotFor(uint32_t place) const;

    Slot* slots_ = nullptr;  // collected
    uint32_t capacity_ = 0, count_ = 0;
};
