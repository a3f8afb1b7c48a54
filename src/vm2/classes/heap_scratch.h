#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

#include "memory/gc.h"
#include "memory/unwind_scope.h"

namespace ork2 {

// Zeroed working room of a native, for the stack only. The collector sees the atoms and pointers in it,
// without barriers or counts, and a script error may jump over it. Empty when there is no memory. For short
// rows of values `Scratch` (vm2/exec/late/scratch.h) is quicker.
template <class T>
class HeapScratch final : UnwindScope, public std::span<T> {
  public:
    HeapScratch(GC* gc, uint32_t count) : std::span<T>(allocate(gc, count)) {}
    ~HeapScratch() override { GC::free(this->data()); }

  private:
    static std::span<T> allocate(GC* gc, uint32_t count) {
        void* block = count
                          ? gc->calloc(count, sizeof(T), std::is_arithmetic_v<T> ? GC::kZeroed : GC::kRecord)
                          : nullptr;
        return {static_cast<T*>(block), block ? count : 0};
    }
};

}  // namespace ork2
