#pragma once

#include "memory/gc_object.h"

// How many fields name it; what only running code knows is not counted.
inline uint32_t referencesTo(const GCRefCounted& object) {
    return (object.countWord() & 0xFF) - 1;
}
