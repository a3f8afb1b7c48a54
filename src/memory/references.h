#pragma once

#include "memory/gc_object.h"

// How many fields name it; what only running code knows is not counted.
inline uint32_t referencesTo(const GCRefCounted& object) {
    return (object.countWord() & 0xFF) - 1;
}

// For what lives as long as almost all that will name it: counting that costs nothing more, and only a full
// collection frees it.
inline void stopCounting(GCRefCounted& object) {
    while (!(object.countWord() & GCRefCounted::kPermanent)) object.incrementRef();
}
