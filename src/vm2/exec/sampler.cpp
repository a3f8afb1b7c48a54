/*
 * Collects samples in two deques kept in step: a record names its stretch of frames by first index
 * and depth. Stack samples, allocations and deaths all pass through addRecord(), which may stop
 * the sampling and drop everything, so its callers check for null. An allocation gives its object
 * an id in ids_, and the death takes that id out again. The collector's callbacks keep alive what
 * records name, note the dead before the sweep and clear stale references after it.
 */
#include "vm2/exec/sampler.h"

#include <chrono>
#include <vector>

#include "foundation/clock.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

using Kind = SampleRecord::Kind;

void ScriptableObject::noteAllocation(Atom::Tag tag, VTable* vtable) {
    if (OrkCore* core = gc()->core) core->sampler->recordAllocation(this, tag, vtable);
}

void ScriptableObject::noteDeallocation(bool hasSize) const {
    if (OrkCore* core = gc()->core) core->sampler->recordDeallocation(this, hasSize);
}

Sampler::Sampler(OrkCore& core) : GCObserver(core.gc), core_(core) {}

Sampler::~Sampler() {
    core_.gc->workHook = nullptr;
}

void Sampler::startSampling() {
    if (!enabled) return;
    running_ = true;
    // A joinable timer means sampling was only paused. Going on would attach the observer and
    // count this sampler a second time.
    if (timer_.joinable()) return;

    ++ScriptableObject::activeSamplers;
    attach(core_);
    core_.gc->workHook = this;
    timer_ = std::jthread([&attention = core_.attention](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            attention |= OrkCore::kSampleDue;
        }
    });
}

void Sampler::pauseSampling() {
    running_ = false;
}

// The work hook stays, because work that it has been told of may still be going on.
void Sampler::stopSampling() {
    if (!timer_.joinable()) return;
    // Assigning an empty jthread asks the old one to stop and joins it, so this may wait for its
    // sleep to end.
    timer_ = {};
    running_ = false;
    detach(core_);
    --ScriptableObject::activeSamplers;
    clearSamples();
    ids_ = {};
}

void Sampler::clearSamples() {
    records_ = {};
    frames_ = {};
}

SampleRecord* Sampler::addRecord(Kind kind) {
    // Measured before the new record goes in, so the total may pass `room` by one record and its
    // frames.
    if (records_.size() * sizeof(SampleRecord) + frames_.size() * sizeof(SampleFrame) > room) {
        stopSampling();
        return nullptr;
    }
    core_.attention &= ~OrkCore::kSampleDue;
    SampleRecord& record = records_.emplace_back();
    record.time = readMicroseconds();
    record.kind = kind;
    record.firstFrame = uint32_t(frames_.size());
    for (const CallStackNode* node = core_.callStack; node && kind != Kind::kDeallocation;
         node = node->next) {
        const char* label = node->env ? nullptr : static_cast<const PseudoFrame*>(node)->label;
        // Nodes with neither label nor method are skipped, so depth can be less than the length of
        // the call stack. With 40 frames stored and three nodes, one of them bare, firstFrame is
        // 40 and depth is 2.
        if (label || node->method()) frames_.push_back({node->method(), label, node->file, node->line});
    }
    record.depth = uint32_t(frames_.size()) - record.firstFrame;
    return &record;
}

void Sampler::sample() {
    // Clears and tests the bit in one atomic step, so a tick that the timer raises meanwhile is
    // kept for the next call.
    const bool isDue = core_.attention.fetch_and(~OrkCore::kSampleDue) & OrkCore::kSampleDue;
    const SampleRecord* record = isDue && running_ ? addRecord(Kind::kStack) : nullptr;
    if (record && !record->depth) records_.pop_back();
}

void Sampler::recordAllocation(ScriptableObject* object, Atom::Tag tag, VTable* vtable) {
    if (!running_) return;
    GCWeakRef* ref = GC::getWeakRef(object);  // may collect, and so fill the room
    // running_ is asked again because a collection in the line above may have stopped the
    // sampling.
    SampleRecord* record = running_ ? addRecord(Kind::kAllocation) : nullptr;
    if (!record) return;
    record->id = ids_[object] = nextId_++;
    record->tag = tag;
    record->object = ref;
    record->vtable = vtable;
    record->toplevel = vtable ? nullptr : runningToplevel(core_);
}

void Sampler::recordDeallocation(const ScriptableObject* object, bool hasSize) {
    // Objects without an id were never recorded and are passed over. The entry is taken out first,
    // so its id outlives a stopSampling() within addRecord().
    const auto entry = ids_.extract(object);
    SampleRecord* record = entry ? addRecord(Kind::kDeallocation) : nullptr;
    if (!record) return;
    record->id = entry.mapped();
    record->size = hasSize ? object->size() : 0;
}

// --- The collector

void Sampler::keepAlive() {
    auto keep = [this](const void* block) {
        if (block) core_.gc->markOrQueue(nullptr, block);
    };
    for (const SampleRecord& record : records_) {
        keep(record.object);
        keep(record.vtable);
        keep(record.toplevel);
    }
    for (const SampleFrame& frame : frames_) keep(frame.method);  // with its pool, where the file's name lies
}

// Before any finalizer runs: an object asks its neighbours for its size.
void Sampler::presweep() {
    // Gathered first, because recordDeallocation() removes entries from ids_ and may even replace
    // the map, which would break the loop over it.
    std::vector<const ScriptableObject*> dead;
    for (const auto& [object, id] : ids_) {
        if (!GC::isMarked(object)) dead.push_back(object);
    }
    for (const ScriptableObject* object : dead) recordDeallocation(object, true);
}

void Sampler::postsweep() {
    for (SampleRecord& record : records_) {
        if (record.object && !record.object->get()) record.object = nullptr;
    }
}

void Sampler::enter(const char* label) {
    // Deeper work gets no frame but is still counted, so that each leave() matches its enter():
    // the 17th level raises the depth to 17, and leaving it resets nothing.
    if (workDepth_ < kMaxWorkDepth) work_[workDepth_].emplace(core_, label);
    ++workDepth_;
}

void Sampler::leave() {
    if (workDepth_ && --workDepth_ < kMaxWorkDepth) work_[workDepth_].reset();
}

}  // namespace ork2
