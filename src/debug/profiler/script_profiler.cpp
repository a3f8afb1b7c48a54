/*
 * Turns the calls, exits, catches and lines of the second machine into profile records. The
 * callbacks write through the output, while compiled code fills a log that shares the output's end
 * and is opened for a few records at a time. The call callbacks close that log first, so its next
 * use must ask openLog() again.
 */
#include "debug/profiler/script_profiler.h"

#include <algorithm>

#include "debug/profiler/profiler_output.h"
#include "vm2/core/core.h"
#include "vm2/exec/env.h"

namespace ork2 {
namespace {

using Tag = ProfilerOutput::Tag;

bool setsUpLibrary(const MethodEnv& env) {
    const VTable& table = *env.vtable;
    return table.init == &env && !table.poolEnv->codeContext && table.traits->name == env.core->names.global;
}

// The stack grows down.
bool isInside(const CallStackNode* node, const CallStackNode* outer) {
    // Without an outer node, every call counts as inside.
    return !outer || node < outer;
}

}  // namespace

ScriptProfiler::ScriptProfiler(OrkCore& core, ProfilerOutput& output)
    : GCObserver(core.gc), core_(core), output_(output) {
    // Both writers now move the same end, so their records follow one another without gaps.
    output.shareEnd(log.end);
    attach(core);
}

ScriptProfiler::~ScriptProfiler() {
    detach(core_);
}

bool ScriptProfiler::isQuiet() const {
    return setUp_ || !output_.isEnabled();
}

ScriptProfiler::Names& ScriptProfiler::namesOf(MethodInfo& method) {
    // Methods whose addresses share a slot displace each other here, but their names stay in the
    // map, whose entries do not move when it grows.
    Recent& recent = recent_[toWord(&method) / sizeof(MethodInfo) % std::size(recent_)];
    if (recent.method != &method) recent = {&method, &names_[&method]};
    Names& names = *recent.names;
    if (names.stream == output_.stream()) return names;
    const Traits* type = method.declaringTraits;
    String* typeName = type && type->name ? type->format() : core_.names.empty;
    String* methodName = method.name();
    const uint32_t typeId = output_.nameId(typeName->toUTF8()),
                   methodId = output_.nameId(methodName ? methodName->toUTF8() : "");
    // The file is forgotten too, so that it is named anew in this stream.
    names = {output_.stream(), {typeId, methodId}, nullptr, 0};
    return names;
}

void ScriptProfiler::entered(CallStackNode& node) {
    closeLog();
    // Only the outermost such script is kept; those it starts do not replace it.
    if (!setUp_ && setsUpLibrary(*node.env)) setUp_ = &node;
    if (isQuiet()) return;
    output_.writeMethod(Tag::kMethodEntry, namesOf(*node.env->method).method);
}

void ScriptProfiler::leaving(CallStackNode& node) {
    closeLog();
    // Tested before setUp_ is cleared, so the exit of a set-up script stays out just as its entry
    // did.
    if (!isQuiet()) output_.writeMethodExit();
    if (!calls_.empty() && calls_.back().node == &node) calls_.pop_back();
    if (setUp_ == &node) setUp_ = nullptr;
}

void ScriptProfiler::caught(CallStackNode* innermost) {
    closeLog();
    while (!calls_.empty() && isInside(calls_.back().node, innermost)) calls_.pop_back();
    // An exception that leaves the set-up script ends the silence as well.
    if (setUp_ && isInside(setUp_, innermost)) setUp_ = nullptr;
    if (isQuiet() || !innermost || !innermost->method()) return;
    output_.writeMethod(Tag::kCatch, namesOf(*innermost->method()).method);
}

// --- What compiled code writes

CallRecorder::Record ScriptProfiler::entryRecord(MethodInfo& method) {
    closeLog();  // names may need its room, and compiling takes time
    const std::span<const uint8_t> name = namesOf(method).method.bytes();
    Record record{uint8_t(Tag::kMethodEntry), uint8_t(name.size())};
    static_assert(sizeof record.following == sizeof(ProfilerOutput::MethodName) - 1);
    std::memcpy(record.following, name.data(), name.size());
    return record;
}

bool ScriptProfiler::openLog() {
    constexpr int32_t kRecords = 16;  // a microsecond passes meanwhile
    if (isQuiet()) return closeLog(), false;
    log.time = output_.beginRecords(kRecords);
    // All records of this batch share the one time taken above.
    log.left = {kRecords - 1, kRecords - 1};
    return true;
}

// --- Lines

void ScriptProfiler::lineReached(CallStackNode& node) {
    if (isQuiet()) return;
    // A call gets its entry at its first line, with no file yet, so its file is written first.
    if (calls_.empty() || calls_.back().node != &node) calls_.push_back({&node, nullptr, 0});
    Call& call = calls_.back();
    if (node.file && node.file != call.file) {
        Names& names = namesOf(*node.env->method);
        if (names.file != node.file) {
            names.fileId = output_.nameId(node.file->toUTF8());
            names.file = node.file;
        }
        output_.writeFile(names.fileId);
        call.file = node.file;
    }
    // While lines are unwanted the old line is kept, so the current one is still written once they
    // are wanted.
    if (node.line == call.line || !output_.wantsLines()) return;
    call.line = node.line;
    output_.writeLine(uint32_t(node.line));
}

void ScriptProfiler::presweep() {
    // These point into names_, so they must go before entries are erased. A dead method's entry
    // would otherwise give its names to a new method at the same address.
    std::ranges::fill(recent_, Recent());
    std::erase_if(names_, [](const auto& entry) { return !GC::isMarked(entry.first); });
}

}  // namespace ork2
