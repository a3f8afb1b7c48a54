#include "memory/survey.h"

#include "memory/gc_stress.h"
#include "memory/pointer_trace.h"

static bool goesOn(const void*, const void*) {
    return true;
}

GCSurvey::GCSurvey(const GC& gc, From from) : trace_(std::make_unique<PointerTrace>(&gc)) {
    if (from == From::kNothing || !*trace_) return;
    GCStress::eachRoot(&gc, [&](const void* start, const void* end) { trace_->from(start, end, goesOn); });
}

GCSurvey::~GCSurvey() = default;

void GCSurvey::reach(const void* block) {
    if (!*trace_) return;
    const uint32_t word = toWord(block);
    trace_->from(&word, &word + 1, goesOn);
}

bool GCSurvey::isReached(const void* block) const {
    return !*trace_ || trace_->hasSeen(block);  // without memory nothing can be denied
}
