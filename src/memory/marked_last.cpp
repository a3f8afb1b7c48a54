/*
 * Holds groups of blocks back during marking. beginMarking sets their mark bits so that they pass
 * for done; lookIntoBlocks later clears the bits and marks the blocks in earnest, with what they
 * name. Each group opened may make another reachable, so lookIntoReached is to be repeated until
 * it answers false.
 */
#include "memory/marked_last.h"

#include "memory/gc.h"

static std::vector<GCMarkedLast*> known;  // of all collectors

GCMarkedLast::GCMarkedLast(std::vector<const void*> blocks) : blocks_(std::move(blocks)) {
    known.push_back(this);
}

GCMarkedLast::~GCMarkedLast() {
    // Otherwise the blocks would keep a mark although nothing they name had been marked through
    // them.
    if (isMarking_) lookIntoBlocks();
    std::erase(known, this);
}

// What is marked already is not looked into.
void GCMarkedLast::beginMarking(GC* gc) {
    for (GCMarkedLast* each : known) {
        if (GC::of(each->blocks_[0]) != gc) continue;
        each->isMarking_ = true;
        for (const void* block : each->blocks_) GCPage::of(block)->stateOf(block) |= GCPage::kMarked;
    }
}

bool GCMarkedLast::lookIntoReached(GC* gc) {
    const auto lookIntoThose = [gc](bool (GCMarkedLast::*wanted)()) {
        bool isAny = false;
        for (GCMarkedLast* each : known) {
            if (!each->isMarking_ || GC::of(each->blocks_[0]) != gc || !(each->*wanted)()) continue;
            each->lookIntoBlocks();
            isAny = true;
        }
        return isAny;
    };
    // goesOnAlone is asked only when no group was found reached in this round.
    return lookIntoThose(&GCMarkedLast::isReached) || lookIntoThose(&GCMarkedLast::goesOnAlone);
}

void GCMarkedLast::lookIntoOthers(GC* gc) {
    for (GCMarkedLast* each : known) {
        if (each->isMarking_ && GC::of(each->blocks_[0]) == gc) each->lookIntoBlocks();
    }
}

void GCMarkedLast::lookIntoBlocks() {
    isMarking_ = false;
    for (const void* block : blocks_) {
        GCPage::of(block)->stateOf(block) &= ~GCPage::kMarked;
        GC::of(block)->markOrQueue(nullptr, block);
    }
}
