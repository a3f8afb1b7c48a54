#pragma once

#include <unordered_map>
#include <vector>

#include "debug/profiler/profiler_output.h"
#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "vm2/exec/call_recorder.h"

namespace ork2 {

// Writes the calls and lines of the second machine into a profile. What the class libraries do to set
// themselves up stays out of it.
class ScriptProfiler final : CallRecorder, GCObserver {
  public:
    ScriptProfiler(OrkCore& core, ProfilerOutput& output);
    ~ScriptProfiler() override;

    using CallRecorder::operator new, CallRecorder::operator delete;

  private:
    // The numbers that the profile has for a method's names, in one stream.
    struct Names {
        uint32_t stream;
        ProfilerOutput::MethodName method;
        const String* file;  // the last one that the method has named
        uint32_t fileId;
    };
    struct Call {
        const CallStackNode* node;
        const String* file;  // as last written
        int32_t line;
    };

    void entered(CallStackNode& node) override;
    void leaving(CallStackNode& node) override;
    void caught(CallStackNode* innermost) override;
    void lineReached(CallStackNode& node) override;
    Record entryRecord(MethodInfo& method) override;
    Record exitRecord() override { return {uint8_t(ProfilerOutput::Tag::kMethodExit)}; }
    bool openLog() override;
    void presweep() override;

    bool isQuiet() const;
    void closeLog() { log.left = {}, log.callersLeft = 0; }
    Names& namesOf(MethodInfo& method);

    OrkCore& core_;
    ProfilerOutput& output_;
    struct Recent {
        const MethodInfo* method = nullptr;
        Names* names = nullptr;
    };

    std::unordered_map<const MethodInfo*, Names> names_;  // of the living
    Recent recent_[256];                                  // where some of them lie
    std::vector<Call> calls_;                             // that have come to a line, outermost first
    const CallStackNode* setUp_ = nullptr;                // the outermost script of a library that runs
};

}  // namespace ork2
