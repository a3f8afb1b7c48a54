// Where scripts stop: breakpoints, steps, faults and watched values, and what the debugger is told then.
#include <algorithm>

#include "debug/session/debugger_session.h"
#include "debug/vm2/player_debugger.h"
#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/clock.h"
#include "memory/gc_object.h"
#include "memory/heap_walk.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/character.h"
#include "vm1/interp/action_frame.h"
#include "vm1/ork1_machine.h"

using debug_calls::Fault;
using debugger::Notice;

// A position in the first machine's bytecode: the movie and the offset from the start of its
// bytes. The default, without a movie, has the location 0.
struct DebuggerSession::Place {
    MovieDebugData* data = nullptr;  // null: in no movie that is known
    uint32_t offset = debugger::kNone;

    uint32_t location() const { return data ? data->locationAt(offset) : 0; }
};

// --- Where the scripts are

DebuggerSession::Place DebuggerSession::placeOf(const uint8_t* action) const {
    if (!action) return {};
    for (MovieDebugData* data : movies_) {
        // The address tells the movie by itself, as it lies within the bytes of the one that the
        // code came from. Places of movies that have gone are skipped.
        if (data && data->movie.containsAddress(action))
            return {data, uint32_t(action - data->movie.bytes->data())};
    }
    return {};
}

DebuggerSession::Place DebuggerSession::runningPlace() const {
    const ActionFrame* frame = machine().runningFrame;
    return frame && frame->context ? placeOf(frame->address()) : Place();
}

// A caller goes on behind its call, perhaps with the next line, so what counts is the byte before.
DebuggerSession::Place DebuggerSession::placeOf(const Ork1ActionContext& context) const {
    // A context that still has a frame is placed by the frame's own address. The saved entry below
    // serves for those without one.
    for (const ActionFrame* frame = machine().runningFrame; frame; frame = frame->outer) {
        if (frame->context == &context) return placeOf(frame->address());
    }
    const ActionEntry* entry = context.function ? &context.body
                               : context.queue  ? context.queue->head.get()
                                                : nullptr;
    // If the call ends with byte 19 and the next line starts at 20, readOffset is 20, and byte 19
    // still gives the line of the call. With a readOffset of 0 nothing has been read, and there is
    // no byte before it.
    return entry && entry->code && entry->readOffset ? placeOf(entry->code + entry->readOffset - 1) : Place();
}

bool DebuggerSession::beginsLine(const uint8_t* action) const {
    // Asks just the movie whose code is running, without a search through the list.
    const MovieDebugData* data = MovieDebugData::find(player_.scriptRun.codeMovie);
    return data && data->movie.containsAddress(action) &&
           data->beginsLine(uint32_t(action - data->movie.bytes->data()));
}

// --- Stopping

bool DebuggerSession::wantsStops() const {
    // A depth above 0 counts by itself, since stopsAt then goes by the depth and not by
    // stopRequested_.
    return stopRequested_ || depthTarget_ > 0 || std::ranges::any_of(movies_, [](const MovieDebugData* data) {
               return data && !data->breakpoints().empty();
           });
}

// Looks for commands, unless it has done so a moment ago.
void DebuggerSession::poll() {
    constexpr int32_t kPeriod = 5;
    const Moment now = Moment::now();
    // The pause between looks applies only while a stop is wanted; otherwise each call drains.
    if (now - lastPoll_ < kPeriod && wantsStops()) return;
    lastPoll_ = now;
    drain();
}

bool DebuggerSession::reachLine() {
    // Comes first, because a command that has just arrived may set a breakpoint or a step that
    // concerns this very line, or the debugger may have gone.
    poll();
    if (!isAttached() || isEvaluating()) return true;
    const Place place = runningPlace();
    // True lets the script go on. False can only come from stop, when the player ends during the
    // wait.
    return !place.data || !stopsAt(*place.data, place.offset) || stop(place);
}

bool DebuggerSession::stopsAt(const MovieDebugData& data, uint32_t offset) {
    // A breakpoint is looked at first and replaces a reason that is already noted, so a step that
    // ends on one is reported as a breakpoint.
    if (data.breaksAt(offset)) {
        reason_ = Reason::kBreakpoint;
        return true;
    }
    // After stepping over at depth 3, the lines of a called function at depth 4 are passed, and
    // the next one at 3 or less is due. Target 0 takes any depth, provided that a stop has been
    // requested.
    const bool isDue = depthTarget_ > 0 ? player_.scriptRun.debugFrameDepth <= depthTarget_ : stopRequested_;
    // A reason that requestStop has noted, such as a watchpoint, is kept.
    if (isDue && reason_ == Reason::kNone) reason_ = Reason::kStep;
    return isDue;
}

// Until the debugger lets the script go on. False: the player ends meanwhile.
bool DebuggerSession::stop(const Place& place) {
    // The old target is saved for Step::kResumeStep. The new one is the present depth, from which
    // step works out where to stop next.
    previousDepthTarget_ = depthTarget_;
    depthTarget_ = player_.scriptRun.debugFrameDepth;
    stoppedIn_ = place.data;
    sendStopReport(place);
    // The report has to be out before the player is suspended, or the debugger would not know that
    // there is something to resume.
    flush();
    return !isAttached() || player_.suspendForDebugger();
}

void DebuggerSession::requestStop(Reason reason) {
    reason_ = reason;
    stopRequested_ = true;
    // Target 0 lets the next line that is reached stop, however deep it is.
    depthTarget_ = 0;
    machine().debugging.attention = 1;
    // The attention mark above is for the first machine; the second has a debugger of its own that
    // has to be told.
    if (ork2::PlayerDebugger* code = ork2::PlayerDebugger::of(player_)) code->update();
}

ork2::PlayerDebugger* DebuggerSession::stoppedCode() const {
    ork2::PlayerDebugger* code = ork2::PlayerDebugger::of(player_);
    return code && code->isStopped() ? code : nullptr;
}

void DebuggerSession::step(Step step) {
    // When the second machine is the one that stopped, its own debugger does the stepping and the
    // depths here stay as they are. Step::kContinue matches none of the cases, so the player
    // simply resumes.
    if (ork2::PlayerDebugger* code = stoppedCode()) {
        using Next = ork2::PlayerDebugger::Step;
        if (step == Step::kInto) code->step(Next::kInto);
        if (step == Step::kOver) code->step(Next::kOver);
        if (step == Step::kOut) code->step(Next::kOut);
        if (step == Step::kResumeStep) code->step(Next::kResume);
        reason_ = Reason::kNone;
        stoppedIn_ = nullptr;
        return player_.resumeFromDebugger(false);
    }
    // depthTarget_ is still the depth of the stop. From depth 3, kInto makes it 0, kOver leaves 3
    // and kOut makes it 2. kOver keeps it at 1 or more, because 0 would mean any depth.
    if (step == Step::kInto || step == Step::kContinue) depthTarget_ = 0;
    if (step == Step::kOver) depthTarget_ = std::max(depthTarget_, 1);
    if (step == Step::kOut && depthTarget_ > 1) --depthTarget_;
    // Takes up the step that the last stop interrupted: a restored target above 0 is enough for
    // stopsAt, without stopRequested_.
    if (step == Step::kResumeStep) depthTarget_ = previousDepthTarget_;
    stopRequested_ = step == Step::kInto || step == Step::kOver || step == Step::kOut;
    reason_ = Reason::kNone;
    if (step == Step::kContinue) stoppedIn_ = nullptr;
    player_.resumeFromDebugger(false);
}

// Scripts have run to their end. A step that has not found its line yet goes on in the next ones.
void DebuggerSession::resetStepping() {
    if (stopRequested_) return;
    depthTarget_ = 0;
    reason_ = Reason::kNone;
    stoppedIn_ = nullptr;
}

// --- Faults

void DebuggerSession::fault(Fault fault, const char* text) {
    static constexpr struct {
        Fault fault;
        Notice notice;
        bool hasText;
    } kRows[] = {
        {Fault::kTargetMissing, Notice::kTargetMissing, true},
        {Fault::kRecursionLimit, Notice::kRecursionLimit, false},
        {Fault::kWithNothing, Notice::kWithNothing, false},
        {Fault::kEndlessChain, Notice::kEndlessChain, false},
        {Fault::kLoadFailed, Notice::kLoadFailed, true},
        {Fault::kScriptTooLong, Notice::kScriptTooLong, false},
        {Fault::kLogged, Notice::kLogged, true},
    };
    // Faults while the class library is being installed are not reported and stop nothing.
    if (player_.scriptRun.installingClassLibrary) return;
    if (fault == Fault::kThrown) {
        reportThrown("", {});
    } else {
        // The result is used as it is, so each fault other than kThrown that gets here needs a
        // row.
        const auto* row = std::ranges::find(kRows, fault, &std::remove_cvref_t<decltype(*kRows)>::fault);
        Writer out(*this, row->notice);
        if (row->hasText) out->writeCString(text);
    }
    // The report has gone out by now in any case; the option only decides about stopping.
    if (!options_.breakOnFault || isEvaluating()) return;
    requestStop(Reason::kFault);
    // A failed load only leaves the request, which the next line answers.
    if (fault != Fault::kLoadFailed) stopForFault();
}

void DebuggerSession::reportThrown(const char* text, std::span<const uint8_t> data) {
    Writer out(*this, Notice::kThrown);
    out->writeU32(0);
    out->writeCString(text);
    // Tells whether bytes follow, so that empty data can be told from data.
    out->writeU8(!data.empty());
    out->writeBytes(data);
}

// At once, in the middle of the line.
void DebuggerSession::stopForFault() {
    const Place place = runningPlace();
    // Without a known place the first machine is not the one at work, so the second gets the first
    // chance to stop.
    ork2::PlayerDebugger* const code = place.data ? nullptr : ork2::PlayerDebugger::of(player_);
    if (code && code->stopForFault()) return;
    if (!machine().runningFrame || !player_.scriptRun.scriptDepth) return;
    // False means that the player is ending, so the scripts must not run on.
    if (!stop(place)) player_.scriptRun.abortScripts = true;
}

void DebuggerSession::targetMissing(Timeline* base, const char* path) {
    constexpr size_t kMostClips = 256;
    std::vector<std::string> names;
    const DisplayObject* object = base ? base->displayObject.get() : nullptr;
    // Climbs from the inside out, so the names are gathered backwards and written in reverse. For
    // a clip b within a on level 0 they are b, a, and the text becomes "_level0.a.b".
    for (; object && names.size() < kMostClips; object = object->parent) {
        if (object->character && object->character->kind == kStageKind) break;
        const Ork1Atom name = object->name;
        names.push_back(name.isText() ? name.text()->utf8() : "?");
    }
    std::string place = base ? "" : "?";
    if (object && object->timeline) place = "_level" + std::to_string(object->timeline->movie->levelNumber);
    for (auto name = names.rbegin(); name != names.rend(); ++name) place += "." + *name;
    const std::string text = std::string("Target not found: Target=\"") + path + "\" Base=\"" + place + "\"";
    fault(Fault::kTargetMissing, text.c_str());
}

// True lets the long script go on, false ends it, and an empty answer leaves the decision to the
// caller.
std::optional<bool> DebuggerSession::mayGoOn() {
    if (isEvaluating()) return false;
    if (options_.noTimeLimit) return true;
    // The fault is reported first and may stop the script right there; after that it is allowed to
    // run on.
    if (isAttached()) return fault(Fault::kScriptTooLong, nullptr), true;
    if (options_.noTimeLimitDialog) return true;
    return {};
}

// --- Reports

const Ork1Function* functionOf(const Ork1ActionContext* context) {
    Ork1Object* function = context ? context->function.get() : nullptr;
    // A function with native code is left out, as the cast is only meant for functions made of
    // bytecode.
    return function && function->isFunction() && !function->ext->native
               ? static_cast<const Ork1Function*>(function)
               : nullptr;
}

namespace {

// "Owner::name(parameters)"; empty for code that is in no function with a name.
std::string describe(const Ork1ActionContext& context) {
    const Ork1Function* function = functionOf(&context);
    const Ork1Atom name = function ? function->functionName.get() : Ork1Atom();
    if (!name.isNonEmptyName()) return "";
    std::string text;
    if (const Ork1Atom owner = function->ownerName; owner.isNonEmptyName())
        text = std::string(owner.text()->utf8()) + "::";
    return text + name.text()->utf8() + "(" + function->parameterText.text() + ")";
}

}  // namespace

int32_t DebuggerSession::thisIdOf(const Ork1ActionContext& context) const {
    // The named value is preferred. A function that preloads it may have it in a register only,
    // which is the second source.
    if (context.activation) {
        if (const Ork1Property* record =
                context.activation->findRecordCaseSensitive(machine().names.thisName))
            return idOfValue(record->value);
    }
    const Ork1Function* function = functionOf(&context);
    constexpr uint32_t kThisRegister = 1;  // the first that is filled
    const bool isPreloaded = function && (function->preloadFlags & Ork1Function::kPreloadThis);
    if (isPreloaded && context.registerCount > kThisRegister)
        return idOfValue(context.registers[kThisRegister]);
    return debugger::kNoObject;
}

void DebuggerSession::sendStopReport(const Place& place) {
    const Ork1ActionContext* const innermost = player_.displayList.actions.currentContext;
    std::vector<StackLevel> levels;
    std::string stack;
    for (const Ork1ActionContext* context = innermost; context; context = context->previous) {
        const std::string text = describe(*context);
        if (!text.empty()) stack += text + "\n";
        // Before version 6 only the outermost context becomes a level; from 6 on, each that
        // belongs to a function does. The text in stack names the others as well.
        if (context->version < 6 ? !context->previous : !context->function) continue;
        // The first level gets the place of the stop itself, the outer ones the line of the call
        // they wait in.
        const uint32_t location = levels.empty() ? place.location() : placeOf(*context).location();
        levels.push_back({location, thisIdOf(*context), text});
    }
    if (!levels.empty() && levels.back().id == debugger::kNoObject) {
        const Movie* root = player_.rootMovie;
        levels.back().id = root->scriptObject ? idOf(root->scriptObject) : 1;
    }
    // Runs from the outermost level inwards, so that an id is handed on through several gaps: -1,
    // -1, 7 becomes 7, 7, 7.
    for (size_t i = levels.size(); i-- > 1;) {
        if (levels[i - 1].id == debugger::kNoObject) levels[i - 1].id = levels[i].id;
    }
    writeStopReport(place.location(), innermost ? thisIdOf(*innermost) : debugger::kNoObject, stack.c_str(),
                    levels);
}

void DebuggerSession::writeStopReport(uint32_t location, int32_t id, const char* stack,
                                      const std::vector<StackLevel>& levels) {
    {
        // The block ends this Writer before the one for the stack begins.
        Writer out(*this, Notice::kStop);
        out->writeU32(location);
        out->writeInt32(id);
        out->writeCString(stack);
    }
    Writer out(*this, Notice::kStack);
    out->writeU32(location);
    out->writeU32(uint32_t(levels.size()));
    for (const StackLevel& level : levels) {
        out->writeU32(level.location);
        out->writeInt32(level.id);
        out->writeCString(level.text.c_str());
    }
}

void DebuggerSession::sendStopState() {
    const Place place = runningPlace();
    // The neighbouring lines are given only while the running code is in the movie that the stop
    // was noted for, as offsets of another would mean nothing in its table.
    const bool isKnown = stoppedIn_ && stoppedIn_ == place.data;
    Writer out(*this, Notice::kStopState);
    out->writeU16(uint16_t(reason_));
    out->writeU16(uint16_t(indexOf(stoppedIn_)));
    out->writeU32(place.offset);
    // One less, so that a stop at the start of a line gives the line before: with starts at 10, 20
    // and 30 and a stop at 20, the answers are 10 and 30.
    out->writeU32(isKnown ? stoppedIn_->lineStartBefore(place.offset - 1) : debugger::kNone);
    out->writeU32(isKnown ? stoppedIn_->lineStartBehind(place.offset) : debugger::kNone);
}

// --- Watched values. An object is watched itself, other values where they are kept

// An old debugger has room for half a number: it means the one object that ends so and has such a member.
int32_t DebuggerSession::holderEndingWith(uint16_t half, const char* name) {
    // -2 cut to 16 bits is 0xFFFE, which stands for no address here but for "_global".
    if (half == uint16_t(debugger::kGlobalObject)) return debugger::kGlobalObject;
    if (ork2::PlayerDebugger* code = stoppedCode()) return int32_t(code->holderEndingWith(half, name));
    const Ork1Atom member = machine().makeName(name);
    struct {
        const uint16_t half;
        std::vector<Ork1Object*> found;
    } search{half, {}};
    heap_walk::eachObject(
        *player_.gc,
        [](ManagedObject& object, void* context) {
            auto& [half, found] = *static_cast<decltype(search)*>(context);
            auto* candidate =
                uint16_t(toWord(&object)) == half ? dynamic_cast<Ork1Object*>(&object) : nullptr;
            if (candidate && (candidate->flags & Ork1Object::kReported)) found.push_back(candidate);
        },
        &search);
    std::erase_if(search.found, [member](Ork1Object* object) { return !object->findProperty(member); });
    // Two objects that fit are as bad as none, since a guess could watch the wrong one.
    return search.found.size() == 1 ? idOf(search.found[0]) : 0;
}

void DebuggerSession::setWatch(int32_t number, const char* name, uint16_t flags, uint16_t extra,
                               Notice reply) {
    // Only the old form of the command has half a number to complete; the reply shows which form
    // it was.
    const int32_t id = reply == Notice::kWatch ? holderEndingWith(uint16_t(number), name) : number;
    ork2::PlayerDebugger* const code = stoppedCode();
    Ork1Object* holder = code ? nullptr : objectOf(id);
    const Ork1Property* record = holder ? holder->findPropertyByCString(name) : nullptr;
    bool isFound = record;
    Watch before{}, after{};
    if (code) {
        const auto change = code->setWatch(uint32_t(id), name, flags, extra);
        isFound = change.changed;
        before = {change.oldKind, change.oldTag};
        if (isFound && flags) after = {flags, extra};
    } else if (isFound) {
        const int32_t value = idOfValue(record->value);
        // If member "x" of object 40 holds a plain number, the key is 40 with "x". If it holds
        // object 52, the key is 52 with an empty name, and the watch follows that object wherever
        // it is kept.
        const auto key =
            value == debugger::kNoObject ? std::pair(id, std::string(name)) : std::pair(value, std::string());
        if (const auto known = watches_.find(key); known != watches_.end()) before = known->second;
        after = {flags, extra};
        // Flags of 0 end the watch. What held until then has been copied to before, for the reply.
        if (flags) {
            watches_[key] = after;
        } else {
            watches_.erase(key);
        }
        updateMachine(false);
    }
    Writer out(*this, reply);
    // Whether the member was found, then the old pair and the new one; if it was not found, these
    // are 0.
    for (uint16_t word : {uint16_t(isFound), before.flags, before.extra, after.flags, after.extra})
        out->writeU16(word);
    // The number goes back as it came and in the same width, not as the id that was found for it.
    reply == Notice::kWatch ? out->writeU16(uint16_t(number)) : out->writeInt32(number);
    out->writeCString(name);
}

void DebuggerSession::checkWatch(Ork1Object* holder, Ork1Atom name, Ork1Atom value, uint16_t access) {
    if (watches_.empty() || isEvaluating() || !name.isText()) return;
    const int32_t object = idOfValue(value), holderId = idOf(holder);
    const char* const text = name.text()->utf8();
    const bool isWatched = std::ranges::any_of(watches_, [&](const auto& watch) {
        const auto& [id, member] = watch.first;
        // A watch for writes, 2, lets a read, 1, pass, as they have no bit in common.
        if (!(watch.second.flags & access)) return false;
        // An empty name means that the value itself is the watched object. Otherwise the name has
        // to match, and the holder too if there is one; without a holder the name is enough.
        return member.empty() ? id == object : member == text && (!holder || id == holderId);
    });
    // Merely requested, so the access itself is completed and the script stops at a line it
    // reaches afterwards.
    if (isWatched) requestStop(Reason::kWatchpoint);
}
