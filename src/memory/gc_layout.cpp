/*
 * Measures on an existing collector how far the fields that generated code uses lie from its
 * start; the free list is the one for counted objects of the given block size.
 */
#include "memory/gc_layout.h"

GCLayout::GCLayout(const GC& gc, uint32_t blockSize) {
    const auto offsetOf = [&](const auto& field) {
        return static_cast<int32_t>(reinterpret_cast<const char*>(&field) -
                                    reinterpret_cast<const char*>(&gc));
    };
    firstFree = offsetOf(gc.freeLists_[GC::listOf(size_classes::classOf(blockSize), GC::kCountedObject)]);
    entries = offsetOf(gc.zeroCounts.entries_);
    entryCount = offsetOf(gc.zeroCounts.count_);
    openSize = offsetOf(gc.zeroCounts.openSize_);
}
