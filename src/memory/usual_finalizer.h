#pragma once

#include "memory/gc_object.h"

// Most objects that die are of one C++ class. When the class has told how to finalize them, reaps do so
// without looking for that in the objects' virtual tables.
class UsualFinalizer {
  public:
    using Function = void (*)(GCRefCounted& object);

    static void set(const GCRefCounted& example, Function function) {
        virtualTable_ = virtualTableOf(example);
        function_ = function;
    }
    [[gnu::always_inline]] static void finalize(GCRefCounted& object) {
        virtualTableOf(object) == virtualTable_ ? function_(object) : object.finalize();
    }

  private:
    static uintptr_t virtualTableOf(const GCRefCounted& object) {
        return *reinterpret_cast<const uintptr_t*>(&object);
    }

    static inline uintptr_t virtualTable_ = 0;
    static inline Function function_ = nullptr;
};
