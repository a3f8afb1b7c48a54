/*
 * Marks blocks in one `PointerTrace` that all calls share, so the order of calls matters.
 */
#include "memory/survey.h"

#include "memory/gc_stress.h"
#include "memory/pointer_trace.h"

static bool goesOn(const void*, const void*) {
    return true;
}

GCSurvey::GCSurvey(const GC& gc) : gc_(gc), trace_(std::make_unique<PointerTrace>(&gc)) {}

GCSurvey::~GCSurvey() = default;

void GCSurvey::leaveOut(const void* block) {
    // Counts as reached from now on, though nothing it names was followed.
    if (*trace_) trace_->markSeen(block);
}

void GCSurvey::reachFromRoots() {
    if (!*trace_) return;
    GCStress::eachRoot(&gc_, [&](const void* start, const void* end) { trace_->from(start, end, goesOn); });
}

void GCSurvey::reach(const void* block) {
    if (!*trace_) return;
    // A local word serves as a range of one word to start from.
    const uint32_t word = toWord(block);
    trace_->from(&word, &word + 1, goesOn);
}

bool GCSurvey::isReached(const void* block) const {
    return !*trace_ || trace_->hasSeen(block);  // without memory nothing can be denied
}
