#pragma once

#include "memory/root_region.h"

// Keeps a script's object, which something of it still works for, though no script names it.
struct HeldObject final : GCRootRegion {
    HeldObject(GC* gc, const void* object) : GCRootRegion(gc), object(object) {}
    const void* const object;
};
