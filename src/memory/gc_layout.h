// What generated code has to know of a collector to make small counted objects by itself: it takes the first
// free block and enters it among the objects without references. Where there is no block, or no room in that
// table, it calls the collector.
#pragma once

#include "memory/gc_object.h"

struct GCLayout {
    static constexpr int32_t kCountWord = sizeof(GCFinalizable);
    static constexpr uint8_t kIndexShift = 8;       // of the index in the table, in that word
    static constexpr uint32_t kLargestBlock = 128;  // up to here there are blocks of each multiple of 8

    GCLayout(const GC& gc, uint32_t blockSize);

    // Where scripts make small objects and texts: what has died since the last reap lies in the processor's
    // caches, and is used again at once.
    static void reapIfDue(GC* gc) {
        const ZeroCountTable& table = gc->zeroCounts;
        const bool isDue = table.count_ >= table.openSize_ && table.openSize_;
        if (isDue && table.count_ < ZeroCountTable::kCapacity) [[unlikely]]
            gc->reapZeroCountTable();
    }

    // Of an object that has just been made, if nobody needs to hear of its end.
    static void noteHoldingNothing(GCRefCounted& object) {
        countWordOf(object) |= GCRefCounted::kHoldsNothing;
    }
    // Due before such an object gets something to give back. Compiled code makes them too.
    static void noteHolding(GCRefCounted& object) { countWordOf(object) &= ~GCRefCounted::kHoldsNothing; }

    static const uint32_t* markers() { return &GC::markers_; }  // not 0 while stores need a barrier

    // In bytes from the start of the GC
    int32_t firstFree;                      // of the blocks; each holds the address of the next
    int32_t entries, entryCount, openSize;  // of the zero-count table

  private:
    static uint32_t& countWordOf(GCRefCounted& object) {
        return *fromWord<uint32_t>(toWord(&object) + kCountWord);
    }
};
