#pragma once

#include "memory/gc_object.h"

// Most objects that die are of two C++ classes. When these have told how to finalize them, reaps do so
// without looking for that in the objects' virtual tables.
class UsualFinalizer {
  public:
    using Function = void (*)(GCRefCounted& object);

    static void setFirst(const GCRefCounted& example, Function function) {
        first_ = {virtualTableOf(example), function};
    }
    static void setSecond(const GCRefCounted& example, Function function) {
        second_ = {virtualTableOf(example), function};
    }
    [[gnu::always_inline]] static void finalize(GCRefCounted& object) {
        const uintptr_t table = virtualTableOf(object);
        if (table == first_.virtualTable) {
            first_.function(object);
        } else if (table == second_.virtualTable) {
            second_.function(object);
        } else {
            object.finalize();
        }
    }

  private:
    struct Known {
        uintptr_t virtualTable;
        Function function;
    };

    static uintptr_t virtualTableOf(const GCRefCounted& object) {
        return *reinterpret_cast<const uintptr_t*>(&object);
    }

    static inline Known first_{}, second_{};
};
