/*
 * Stands between the running scripts and the debugger session: it decides when scripts stop, holds
 * them while the debugger looks at them, then lets them go on or ends them. debugLine() and
 * leaving() follow the running code, poll() handles what the session has received, and their stops
 * all go through stop(). update() compares the session with what is switched on, so it has to run
 * after anything that changes either. If a wait ends with the player gone, endsScripts_ stays set
 * until endScriptsIfDue() is called where an exception may be thrown.
 */
#include "debug/vm2/player_debugger.h"

#include <algorithm>

#include "api/errors/errors.natives.h"
#include "api/integration/enter.h"
#include "api/trace/call_trace.h"
#include "debug/session/debugger_session.h"
#include "player/core/debugging.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm2/exec/toplevel.h"
#include "vm2/jit/compiler.h"

namespace ork2 {

PlayerDebugger* PlayerDebugger::of(Player& player) {
    // session() dereferences the pointer without asking, and the constructor already uses it
    // through update(). So the service must not be created before there is a session.
    return player.ork2 && player.debuggerSession ? &player.ork2->service<PlayerDebugger>() : nullptr;
}

PlayerDebugger::PlayerDebugger(PlayerVmCore& core) : ApiService(core), pools_(core.gc), watches_(core.gc) {
    update();
}

PlayerDebugger::~PlayerDebugger() {
    if (isWatching_) detach(core_);
    core_.debugger = nullptr;
}

DebuggerSession& PlayerDebugger::session() const {
    return *core_.player.debuggerSession;
}

// --- Code

void PlayerDebugger::codeLoaded(ConstantPool& pool, Movie& movie) {
    // pools_ keeps the pool alive, to which KobDebugInfo has only a plain pointer. Both lists have
    // the same order, and movieStopped() relies on equal indices.
    pools_.add(&pool);
    code_.push_back(std::make_unique<KobDebugInfo>(pool, movie));
    // Without a debugger the code is only noted here; update() has it read when one attaches.
    if (core_.debugger) session().codeLoaded(movie, *code_.back());
    update();
}

void PlayerDebugger::movieStopped(Movie& movie) {
    // It may point to the breakpoints of the movie that goes away.
    lastFile_ = {};
    // Backwards, so that erasing an entry does not move those still to be visited.
    for (size_t i = code_.size(); i-- > 0;) {
        if (code_[i]->movie != &movie) continue;
        code_.erase(code_.begin() + ptrdiff_t(i));
        pools_.removeAt(uint32_t(i));
    }
}

const KobDebugInfo* PlayerDebugger::codeOf(const MethodInfo& method) const {
    const auto found =
        std::ranges::find(code_, method.pool.get(), [](const auto& code) { return code->pool; });
    return found == code_.end() ? nullptr : found->get();
}

void PlayerDebugger::writeFunctions(ByteWriter& out, uint32_t number, int32_t line) const {
    std::vector<SourceFile::Function> functions;
    for (const auto& code : code_) {
        for (const SourceFile& file : code->sources()) {
            if (file.number == number) functions = file.functions;
        }
    }
    if (line > 0) {
        const auto found = std::ranges::find(functions, uint32_t(line), &SourceFile::Function::firstLine);
        functions = found == functions.end() ? decltype(functions)() : decltype(functions){*found};
    }
    out.writeU32(number);
    out.writeU32(uint32_t(functions.size()));
    for (const SourceFile::Function& function : functions) {
        out.writeU32(function.firstOffset);
        out.writeU32(function.firstLine);
        out.writeU32(function.lastLine);
        out.writeCString(function.method->name()->toUTF8().c_str());
    }
}

// --- When a debugger comes and goes

void PlayerDebugger::update() {
    if (isStopped_) return;  // poll() does it afterwards
    constexpr int32_t kPeriod = 5;
    const bool isAttached = session().isAttached();
    if (isAttached && !core_.debugger) {
        core_.debugger = this;
        for (const auto& code : code_) session().readCode(*code);
        jit::forgetCode(core_);
        alarm_.start(kPeriod, reinterpret_cast<int32_t*>(&core_.attention));
    } else if (!isAttached && core_.debugger) {
        core_.debugger = nullptr;
        core_.passAllExceptionsToDebugger = false;
        core_.service<CallTrace>().stop();
        alarm_.stop();
        // What is left of a step or a watch would otherwise still be there for the next debugger.
        step_ = {};
        watches_.clear();
    }
    const bool wants = isAttached && (step_.isOn || !watches_.empty() ||
                                      core_.player.debugging.breakRequested || session().wantsStops());
    // Must come before the return below: a stop may be requested while lines are already being
    // watched, and then nothing else here changes.
    if (requestedStop() != Reason::kNone) core_.attention |= OrkCore::kInterruptDue;
    if (std::exchange(isWatching_, wants) == wants) return;
    // Positions are not followed while nobody watches, so the old one says nothing. Once it is
    // cleared, the next line counts as a new one.
    here_ = {};
    wants ? attach(core_) : detach(core_);
}

void PlayerDebugger::poll() {
    constexpr int32_t kPeriod = 5;
    if (isBusy()) return;
    // What the session receives can attach, detach or request a stop, so update() and
    // requestedStop() have to come after it.
    session().drain();
    update();
    if (core_.debugger) alarm_.start(kPeriod, reinterpret_cast<int32_t*>(&core_.attention));
    const Reason reason = requestedStop();
    // If a line is about to come, the request is left standing, and debugLine() stops there with a
    // proper position.
    if (reason != Reason::kNone && !awaitsLine(reason)) stop(reason);
    endScriptsIfDue();
}

bool PlayerDebugger::liftsTimeLimit() const {
    return !evaluating_ && session().options_.noTimeLimit;
}

// The running code will come to a line in a moment: it has just been entered, or a native is at work. What
// only waits for breakpoints can wait for the first line of all.
bool PlayerDebugger::awaitsLine(Reason reason) const {
    const CallStackNode* node = core_.callStack;
    if (!node || !node->env || node->method()->is(MethodInfo::kNative)) return true;
    // A frame that already has a line need not wait. One without a line waits only if its code can
    // bring one, or the stop might never happen. For kStart it is enough that the pool names any
    // source, as the line may come from another method.
    const KobDebugInfo* code = node->line ? nullptr : codeOf(*node->method());
    return code && (reason == Reason::kStart ? !code->sources().empty() : code->hasLines(*node->method()));
}

// --- Steps

void PlayerDebugger::step(Step step) {
    // At depth 3, kInto stops at any line, kOver sets the limit to 3 and kOut sets it to 2.
    // kResume brings back the step that the present stop has interrupted.
    const int32_t depth = depthOf(core_.callStack, INT32_MAX);
    switch (step) {
        case Step::kInto:
            step_ = {true, StepState::kNone, depth};
            break;
        case Step::kOver:
            step_ = {true, depth, depth};
            break;
        case Step::kOut:
            step_ = {true, depth - 1, depth};
            break;
        case Step::kResume:
            step_ = stepBefore_;
            break;
    }
}

// Counts no further than needed, as recursion can be deep.
int32_t PlayerDebugger::depthOf(const CallStackNode* node, int32_t most) const {
    int32_t depth = 0;
    // Nodes without an env do not count, just as frames() leaves them out.
    for (; node && depth < most; node = node->next) depth += node->env != nullptr;
    return depth;
}

bool PlayerDebugger::isStepDue(const CallStackNode& node) const {
    if (!step_.isOn) return false;
    if (step_.depth == StepState::kNone) return true;
    // One more than the larger limit is enough to know that a frame lies deeper. After kOver at
    // depth 3, a line at 4 is not due, but one at 3 is. After kOut, 3 is not due, but 2 is. Below
    // the starting depth a step is due in any case.
    const int32_t depth = depthOf(&node, std::max(step_.startingDepth, step_.depth) + 1);
    return depth < step_.startingDepth || depth <= step_.depth;
}

// --- Lines

uint32_t PlayerDebugger::locationOf(const CallStackNode& node) const {
    constexpr uint32_t kNoFile = 0xFFFF;
    const KobDebugInfo* code = node.file ? codeOf(*node.method()) : nullptr;
    const SourceFile* file = code ? code->sourceNamed(node.file) : nullptr;
    return uint32_t(node.line) << 16 | (file ? file->number & 0xFFFF : kNoFile);
}

// Most lines follow one of the same file.
bool PlayerDebugger::breaksAt(const CallStackNode& node) {
    const ConstantPool* pool = node.method()->pool;
    if (pool != lastFile_.pool || node.file != lastFile_.name) {
        const KobDebugInfo* code = codeOf(*node.method());
        const MovieDebugData* data = code ? MovieDebugData::find(code->movie) : nullptr;
        // Keeps a pointer to the movie's breakpoints, not a copy, so changes to them count at
        // once. Without debug data the null is kept too, and the search is not repeated for each
        // line.
        lastFile_ = {pool, node.file, data ? &data->breakpoints() : nullptr, locationOf(node) & 0xFFFF};
    }
    return lastFile_.breakpoints && !lastFile_.breakpoints->empty() &&
           lastFile_.breakpoints->contains(uint32_t(node.line) << 16 | lastFile_.number);
}

// After connecting, and when further code has come, the scripts wait until the debugger lets them go on.
PlayerDebugger::Reason PlayerDebugger::requestedStop() const {
    if (session().stopRequested_) return session().reason_;
    return core_.player.debugging.breakRequested ? Reason::kStart : Reason::kNone;
}

PlayerDebugger::Reason PlayerDebugger::reasonToStop(const CallStackNode& node) {
    // The first reason found wins; watchHit() is not even asked if there is another.
    if (const Reason reason = requestedStop(); reason != Reason::kNone) return reason;
    if (breaksAt(node)) return Reason::kBreakpoint;
    if (isStepDue(node)) return Reason::kStep;
    return watchHit() ? Reason::kWatchpoint : Reason::kNone;
}

// A line that is reached again without leaving it is no other line.
void PlayerDebugger::debugLine(CallStackNode& node) {
    if (!isWatching_ || isBusy()) return;
    const Position position{&node, node.line};
    // Noted even when no stop follows. The frame is part of the position, so a recursive call that
    // reaches the same line is a new one.
    if (std::exchange(here_, position) == position) return;
    if (const Reason reason = reasonToStop(node); reason != Reason::kNone) stop(reason);
    // This may throw, so nothing that has to happen can come after it.
    endScriptsIfDue();
}

void PlayerDebugger::reportTimeout() {
    if (isBusy() || !session().isAttached()) return;
    session().send(debugger::Notice::kScriptTooLong);
    if (session().options_.breakOnFault) stop(Reason::kFault);
    endScriptsIfDue();
}

// In the middle of a native, which may hold plain memory: poll() ends the scripts if need be.
bool PlayerDebugger::stopForFault() {
    if (!core_.callStack) return false;
    stop(Reason::kFault);
    // Says only that scripts were running; stop() may still have declined.
    return true;
}

void PlayerDebugger::breakpoint() {
    stop(Reason::kHaltAction);
    endScriptsIfDue();
}

// A step that ends with its function stops in the middle of the caller's line.
void PlayerDebugger::leaving(CallStackNode& node) {
    if (isBusy()) return;
    CallStackNode* const caller = node.next;
    // The caller goes on in a line it had already reached, which must not count as a new one.
    here_ = {caller, caller ? caller->line : 0};
    const bool isLine = caller && caller->env && caller->file && caller->line;
    // Only leaving the function where the step began counts: begun at depth 3, returning from 4
    // leaves the caller at 3 and nothing happens, while returning from 3 leaves it at 2 and stops.
    if (!step_.isOn || !isLine || depthOf(caller, step_.startingDepth) >= step_.startingDepth) return;
    // The frame has not been left yet. The stack shows the caller only while stop() reports it,
    // and must be put back even if something throws.
    const Finally restore([this, &node] { core_.callStack = &node; });
    core_.callStack = caller;
    stop(Reason::kStep);
}

void PlayerDebugger::caught(CallStackNode* innermost) {
    if (!isBusy()) here_ = {innermost, innermost ? innermost->line : 0};
}

// --- Stops

void PlayerDebugger::stop(Reason reason) {
    if (isBusy() || !session().isAttached() || PlayerWorker::waits()) return;
    // What goes wrong in a native is shown at the line that has called it.
    const Finally restore([this, innermost = core_.callStack] { core_.callStack = innermost; });
    for (CallStackNode*& node = core_.callStack;
         node && node->env && node->method()->is(MethodInfo::kNative);)
        node = node->next;
    isStopped_ = true;
    // The running step moves to stepBefore_, where step() finds it for kResume, and step_ begins
    // empty, so scripts run freely unless the debugger orders a new step. kept puts back what
    // stepBefore_ held before.
    const StepState kept = std::exchange(stepBefore_, std::exchange(step_, {}));
    // Cleared before the report goes out, so a request that arrives during the wait counts as a
    // new one.
    session().stopRequested_ = false;
    session().reason_ = reason;
    // filterException() may have made the table already, with the thrown value in it. It lasts
    // only for this stop, so ids sent during it mean nothing afterwards.
    if (!known_) known_ = gcNew<HeapHashtable>(core_.gc, 0);
    sendStopReport();
    session().flush();
    // The scripts wait in suspendForDebugger(), and false means that they have to end. If the
    // connection was lost while flushing, they simply go on.
    endsScripts_ = session().isAttached() && !core_.player.suspendForDebugger();
    known_ = nullptr;
    stepBefore_ = kept;
    isStopped_ = false;
    refreshWatches();
    core_.attention |= OrkCore::kInterruptDue;  // poll() sees what has changed
    // While stopped, update() does nothing, so a step ordered then has not switched on the
    // watching yet. Waiting for poll() could miss the next line.
    if (step_.isOn && !isWatching_) update();
}

void PlayerDebugger::sendStopReport() {
    constexpr int32_t kFrameId = 1;
    std::vector<DebuggerSession::StackLevel> levels;
    // frames() is empty unless isStopped_ is set, so stop() sets it before this call. The
    // innermost frame comes first, and its location is that of the whole report.
    for (const DebuggerFrame& frame : frames()) {
        const std::string name = frame.env().method->name()->toUTF8();
        levels.push_back({locationOf(frame.node()), kFrameId, name});
    }
    const KobDebugInfo* code = levels.empty() ? nullptr : codeOf(*frames()[0].env().method);
    session().stoppedIn_ = code ? MovieDebugData::find(code->movie) : nullptr;
    session().writeStopReport(levels.empty() ? 0 : levels[0].location, kFrameId, "", levels);
}

std::vector<DebuggerFrame> PlayerDebugger::frames() const {
    constexpr size_t kMost = 500;
    std::vector<DebuggerFrame> found;
    for (CallStackNode* node = isStopped_ ? core_.callStack : nullptr; node && found.size() < kMost;
         node = node->next) {
        if (node->env) found.emplace_back(*node);
    }
    return found;
}

// The player has ended while they waited.
void PlayerDebugger::endScriptsIfDue() {
    // Without running scripts the flag stays set for a later call. Otherwise it is cleared before
    // the throw, so it ends them only once.
    if (!endsScripts_ || !core_.callStack) return;
    endsScripts_ = false;
    Exception* end = Exception::make(core_, Atom::undefined());
    end->uncatchable = end->reported = true;
    core_.throwException(end);
}

// --- Errors

bool PlayerDebugger::filterException(Exception* exception, bool willBeCaught) {
    if (isBusy() || !core_.callStack) return false;
    const Atom thrown = exception->atom;
    const bool isOverflow = core_.isA(thrown, StackOverflowErrorNatives::kClass);
    String* text = core_.names.empty;
    known_ = gcNew<HeapHashtable>(core_.gc, 0);
    // While this is raised, liftsTimeLimit() says no, so making the text is subject to the time
    // limit even if the session has lifted it for scripts.
    ++evaluating_;
    // If this throws, the text stays as far as it had got: empty, or the message without the
    // trace. For a stack overflow only the message property is read, and no record of the value is
    // sent.
    tryScript(core_, Catch::kSwallow, [&] {
        text = core_.string(
            isOverflow ? thrown.object()->toplevel().getPublicProperty(thrown, core_.name<"message">())
                       : thrown);
        String* trace = exception->stackTrace ? exception->stackTrace->format(core_) : core_.names.empty;
        if (!trace->empty()) text = core_.concatStrings({text, "\n", trace});
    });
    ByteWriter data;
    if (!isOverflow) {
        // Whether it will be caught comes first, then a record with parent 0 and no name. The
        // record remembers the thrown object, which is why known_ is made before.
        data.writeU8(willBeCaught);
        writeRecord(data, 0, "", 0, thrown);
    }
    --evaluating_;
    session().reportThrown(text->toUTF8().c_str(), data.bytes());
    if (session().options_.breakOnFault) stop(Reason::kFault);
    // Only now, so that during the stop the debugger can still ask for the thrown value by its id.
    known_ = nullptr;
    return true;
}

}  // namespace ork2
