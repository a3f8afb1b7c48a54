#include "memory/marked_last.h"

#include "memory/gc.h"

static std::vector<GCMarkedLast*> known;  // of all collectors

GCMarkedLast::GCMarkedLast(std::vector<const void*> blocks) : blocks_(std::move(blocks)) {
    known.push_back(this);
}

GCMarkedLast::~GCMarkedLast() {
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

void GCMarkedLast::finishMarking(GC* gc) {
    const auto isOurs = [&](const GCMarkedLast* each) { return GC::of(each->blocks_[0]) == gc; };
    for (GCMarkedLast* each : known) {
        if (isOurs(each)) each->othersMarked();
    }
    for (GCMarkedLast* each : known) {
        if (isOurs(each)) each->lookIntoBlocks();
    }
}

void GCMarkedLast::lookIntoBlocks() {
    isMarking_ = false;
    for (const void* block : blocks_) {
        GCPage::of(block)->stateOf(block) &= ~GCPage::kMarked;
        GC::of(block)->markOrQueue(nullptr, block);
    }
}
