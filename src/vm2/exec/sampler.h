// The sampling profiler: while it runs it notes the call stack every millisecond, and the making and the
// death of every object, string and namespace.
//
// A thread only raises OrkCore::kSampleDue; the sample is taken on the script thread at the next call,
// backward branch, pseudo frame or piece of the collector's work. Samples keep alive the methods and types
// that they name, but not their objects. When they fill their room, sampling stops and all are lost.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <thread>
#include <unordered_map>

#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {

class ScriptableObject;
class Toplevel;
class VTable;

struct SampleFrame {
    MethodInfo* method;  // null: work of the machine or the player
    const char* label;   // of such work, as "[mark]"
    String* file;
    int32_t line;
};

struct SampleRecord {
    enum class Kind : uint8_t { kStack, kAllocation, kDeallocation };

    uint64_t time;  // microseconds
    Kind kind;
    Atom::Tag tag;   // of what was made
    uint32_t depth;  // frames; a deallocation has none
    uint32_t firstFrame;
    uint64_t id;         // of the object; from 1, and never given twice
    uint64_t size;       // of an object that has died
    GCWeakRef* object;   // null after the collection that has found it dead
    VTable* vtable;      // of a script object
    Toplevel* toplevel;  // of the code that has made a string or a namespace, if any ran
};

class Sampler final : GCObserver, GCWorkHook, CallObserver {
  public:
    explicit Sampler(OrkCore& core);
    ~Sampler() override;

    void startSampling();  // after a pause it goes on with the same samples
    void pauseSampling();  // deaths of objects that have an id are still noted
    void stopSampling();   // drops the samples
    void clearSamples();
    bool isRunning() const { return running_; }

    // Any allocation may add to them, or drop them all: read by index, and copy.
    const std::deque<SampleRecord>& getSamples() const { return records_; }
    SampleFrame frameOf(const SampleRecord& record, uint32_t index) const {  // 0 is the innermost
        return frames_[record.firstFrame + index];
    }

    void sample();  // if one is due
    void recordAllocation(ScriptableObject* object, Atom::Tag tag, VTable* vtable);
    void recordDeallocation(const ScriptableObject* object, bool hasSize);

    bool enabled = true;      // else it cannot be started
    size_t room = 256 << 20;  // bytes

  private:
    static constexpr uint32_t kMaxWorkDepth = 16;

    SampleRecord* addRecord(SampleRecord::Kind kind);  // null when there was no room

    void keepAlive() override;
    void presweep() override;
    void postsweep() override;
    void enter(const char* label) override;
    void leave() override;
    void tick() override { sample(); }
    void entered(CallStackNode&) override {}
    void leaving(CallStackNode&) override { sample(); }  // the only chance for a native method

    OrkCore& core_;
    bool running_ = false;
    std::jthread timer_;  // there while running or paused
    std::deque<SampleRecord> records_;
    std::deque<SampleFrame> frames_;
    std::unordered_map<const ScriptableObject*, uint64_t> ids_;  // of the living
    uint64_t nextId_ = 1;
    std::optional<PseudoFrame> work_[kMaxWorkDepth];
    uint32_t workDepth_ = 0;
};

}  // namespace ork2
