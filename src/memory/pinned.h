#pragma once

#include "memory/gc.h"

// For finalizers: frees a block without pointers whose last owner dies, unless code that runs is still at
// work on it. Marking frees it then.
inline void freeUnlessPinned(void* block) {
    if (!(GCPage::of(block)->stateOf(block) & GCPage::kPinned)) GC::free(block);
}
