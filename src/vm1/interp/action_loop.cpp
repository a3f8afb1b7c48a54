#include <cassert>
#include <iterator>
#include <optional>
#include <utility>

#include "display/action_queue.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "memory/script_thread.h"
#include "memory/work_scope.h"
#include "player/calls/debug.h"
#include "player/calls/ork1.h"
#include "player/calls/text.h"
#include "player/core/debugging.h"
#include "player/core/player.h"
#include "player/core/printing.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "security/quiet_check.h"
#include "vm1/guest_listeners.h"
#include "vm1/interp/action_codes.h"
#include "vm1/interp/action_frame.h"
#include "vm1/interp/action_records.h"
#include "vm1/interp/plain_members.h"
#include "vm1/load_targets.h"
#include "vm1/object/code_cache.h"

namespace {

constexpr int32_t kFirstBroadcastEvent = 19;  // text fields tell their listeners

// With whose rights the code of a context runs. Null: it has none now.
SecurityContext* rightsIn(const Ork1ActionContext& context) {
    if (context.function) return context.body.securityContext;
    const ActionEntry* const list = context.queue ? context.queue->head.get() : nullptr;
    return list ? list->securityContext.get() : nullptr;
}

// Does the context interrupt code that shares nothing with its own? Only sites that may use each other do.
// Lists of a queue may be of several ones.
bool isApart(const Ork1ActionContext& context) {
    const Ork1ActionContext* below = context.previous;
    if (!context.function) return below;
    while (below && !rightsIn(*below)) below = below->previous;
    SecurityContext *const own = rightsIn(context), *const other = below ? rightsIn(*below) : nullptr;
    if (!own || !other || own->exactRecord == other->exactRecord) return false;
    const QuietCheck quiet(*context.player);
    return !own->sharesWith(*other);
}

// Around a run of code that is apart. Nothing but its result gets out, and what it throws ends here. What its
// caller throws already passes by.
class ApartRun {
  public:
    explicit ApartRun(Ork1Machine& machine)
        : machine_(machine),
          rights_(rightsIn(context())),
          answers_(context().kind == Ork1ActionContext::kCall),
          passesBy_(machine.unwindState == Ork1Machine::kThrowing),
          floor_(std::in_place, machine.operandStack) {
        context().stackDepth = 0;
    }
    ~ApartRun() {
        if (machine_.unwindState == Ork1Machine::kThrowing && !passesBy_) {
            const ExactRights rights(machine_.player, rights_);
            machine_.reportUncaughtException();
        }
        const Ork1Atom result = machine_.operandStack.pop();
        floor_.reset();
        if (answers_) machine_.operandStack.push(result);
    }

  private:
    Ork1ActionContext& context() const { return *machine_.player.displayList.actions.currentContext; }

    Ork1Machine& machine_;
    SecurityContext* const rights_;
    const bool answers_, passesBy_;
    std::optional<Ork1ActionStack::Floor> floor_;
};

// One run of the loop, from its first context until that has ended.
//
// A context is either the call of a function, which runs one body, or it drains a queue of lists. A call from
// an action pushes a context and suspends the caller's list, so scripts nest without native recursion. Only
// code that is apart has a run of its own, and with it registers and a stack.
class ActionRun {
  public:
    explicit ActionRun(Ork1Machine& machine)
        : machine_(machine),
          player_(machine.player),
          list_(player_.displayList),
          frame_(machine),
          first_(list_.actions.currentContext),
          entryContext_(first_->previous),
          outerMovie_(player_.currentMovie),
          outerRights_(player_.rights),
          outerCodeMovie_(player_.scriptRun.codeMovie),
          outerNative_(std::exchange(machine.nativeCall, nullptr)) {}

    [[gnu::flatten]] void run() {
        if (player_.scriptRun.scriptDepth > 1) frame_.outer = machine_.runningFrame;
        machine_.runningFrame = &frame_;
        while (list_.actions.currentContext != entryContext_ && !player_.scriptRun.abortScripts) {
            Ork1ActionContext& context = *list_.actions.currentContext;
            frame_.context = &context;
            frame_.returned = false;
            if (machine_.domainsDiffer && isNew(context) && isApart(context)) {
                frame_.contextPushed = false;
                leaveList();
                ork1_calls::runActions(player_, true);
            } else if (context.function) {
                runBody(context);
            } else if (!player_.pushPendingActionContexts()) {
                runNextList(context);
            }
        }
        machine_.runningFrame = frame_.outer;
        machine_.nativeCall = outerNative_;
        leaveList();
    }

    void abort() {
        while (list_.actions.currentContext != entryContext_) list_.popActionContext();
    }

  private:
    // --- Contexts

    bool isNew(const Ork1ActionContext& context) const {
        return context.function ? frame_.contextPushed : &context != first_;
    }

    void runBody(Ork1ActionContext& context) {
        enterList(context, context.body);
        if (!context.body.readOffset && isOutsideBlocks(context)) {
            context.body.resumeAt = function(context).startFor(codeForm());
        }
        enterRights(context.body);
        if (context.body.code) runCode(context, context.body);
        if (frame_.contextPushed || player_.scriptRun.abortScripts) return;
        if (!frame_.returned) dropRemains(context, context.body);
        leaveResult(context);
        machine_.endCall(context);
    }

    [[gnu::noinline]] void runNextList(Ork1ActionContext& context) {
        leaveList();
        ActionEntry* entry = context.queue->head;
        if (entry) runList(context, *entry);
        if (entry && (!frame_.returned || player_.scriptRun.abortScripts)) return;
        leaveList();
        leaveResult(context);
        list_.popActionContext();
    }

    // Code that has lost its clip ends in the middle of an expression. What that has pushed is nobody's.
    void dropRemains(const Ork1ActionContext& context, const ActionEntry& entry) {
        if (!entry.code && entry.decoded) machine_.operandStack.truncate(context.stackDepth);
    }

    // What the caller of a context that has ended finds on the stack.
    void leaveResult(Ork1ActionContext& context) {
        const bool throws = machine_.unwindState != Ork1Machine::kNothing;
        if (context.kind == Ork1ActionContext::kCall && !throws && !frame_.returned) {
            machine_.operandStack.push(Ork1Atom::undefined());
        }
        if (context.kind == Ork1ActionContext::kConstruct && !throws && frame_.returned) {
            machine_.operandStack.pop();
        }
        if (context.countsAsFrame) --player_.scriptRun.debugFrameDepth;
        if (!context.previous && machine_.unwindState == Ork1Machine::kThrowing &&
            player_.scriptRun.scriptDepth <= 1) {
            leaveList();
            machine_.reportUncaughtException();
        }
    }

    // --- Lists

    // Makes the list's movie the running one: its rules hold for names and texts.
    void enterList(Ork1ActionContext& context, ActionEntry& entry) {
        Timeline* clip = entry.timeline;
        Movie* movie = clip ? clip->movie.get()
                            : Ork1ScopeNode::movieAround(context.scopeChain);  // it has lost its clip
        frame_.entry = &entry;
        frame_.contextPushed = frame_.listAborted = false;
        frame_.version = movie ? getMovieVersion(movie) : player_.movieVersion();
        if (!movie) movie = outerMovie_;  // a built-in class's code: for whom the player has called it
        context.version = uint8_t(frame_.version);
        context.legacyRules = frame_.version <= 4 && context.kind == Ork1ActionContext::kFrame;
        player_.currentMovie = movie;
        const bool isForeign = entry.fromClonedContext && !context.function;
        player_.scriptRun.codeMovie = entry.codeMovie ? entry.codeMovie.get()
                                      : isForeign     ? nullptr
                                                      : ownerOf(entry.code);
    }

    void leaveList() {
        player_.currentMovie = outerMovie_;
        player_.scriptRun.codeMovie = outerCodeMovie_;
        leaveRights();
    }

    // Seen from who began the run, whatever has run since. Functions of the class library work for whoever
    // has called them.
    void enterRights(const ActionEntry& entry) {
        leaveRights();
        if (entry.callersRights) {
            player_.rights = {entry.securityContext};
        } else {
            enterSecurityContext(player_, entry.securityContext);
        }
    }

    void leaveRights() { player_.rights = outerRights_; }

    // By the code's address: a function that named its movie would keep it, with all that is in it, for as
    // long as anything names the function.
    Movie* ownerOf(const uint8_t* code) const {
        Movie* const current = player_.currentMovie;
        return current && current->containsAddress(code) ? current : findOwner(code);
    }

    [[gnu::noinline]] Movie* findOwner(const uint8_t* code) const {
        if (!code || player_.scriptRun.installingClassLibrary) return nullptr;
        for (Movie* loaded : player_.loadedMovies) {
            if (loaded->containsAddress(code)) return loaded;
        }
        return nullptr;
    }

    // The list stays in its queue while it waits for a call, and when it ends its whole context.
    void runList(Ork1ActionContext& context, ActionEntry& entry) {
        GCKeep keep(&entry);
        Timeline* clip = entry.timeline;
        // What waits to see itself go is a clip for its own code, though the next one may have its name. The
        // code of a frame that a script calls is a part of that script.
        const bool isCalled = context.previous;
        if (clip && (clip->state & Timeline::kUnloadSent) && clip->displayObject)
            takeBackReferences(*clip->displayObject, !entry.readOffset && !isCalled);
        enterList(context, entry);
        if (machine_.domainsDiffer && !entry.readOffset) dropOfOthers(context, *entry.securityContext);
        if (clip && entry.event != -1) {
            callHandler(*clip, entry.event);
        } else if (clip && !entry.code &&
                   context.queue == list_.actions.actionQueues[Ork1Actions::kConstructQueue]) {
            machine_.initClipClass(clip);
        } else if (entry.code) {
            enterRights(entry);
            prepareList(context, entry);
            if (clip && machine_.debugging.reportsObjects) debug_calls::listStarted(player_, *clip);
            runCode(context, entry);
            leaveRights();
        }

        if (frame_.returned && context.kind == Ork1ActionContext::kFrame) {
            frame_.returned = false;
            machine_.operandStack.pop();
        }
        if (frame_.contextPushed || frame_.returned || frame_.listAborted || player_.scriptRun.abortScripts)
            return;

        dropRemains(context, entry);
        context.scopeChain = nullptr;
        context.tryBlocks = nullptr;  // a list that loses its clip ends inside them
        if (context.queue->head == &entry) context.queue->popFront();
        if (clip && (clip->state & Timeline::kUnloadSent) && clip->displayObject &&
            !(isCalled && seesItselfGo(*clip->displayObject)))
            returnReferences(*clip->displayObject);
        if (context.kind == Ork1ActionContext::kFrame) {
            if (machine_.unwindState == Ork1Machine::kThrowing) machine_.reportUncaughtException();
            context.releaseFrameState();
        }
    }

    // What lists of other sites have left.
    void dropOfOthers(Ork1ActionContext& context, const SecurityContext& own) {
        if (std::exchange(site_, own.exactRecord) == own.exactRecord) return;
        machine_.operandStack.truncate(0);
        std::ranges::fill(localRegisters_, Ork1Atom::undefined());
        context.constantPool = nullptr;
    }

    void callHandler(Timeline& clip, int32_t event) {
        if (!clip.scriptObject) return;
        // With the rights of its movie: a guest could make anybody a listener of its field, and inherit from
        // any object.
        const ExactRights rights(player_, clip.scriptObject->securityContext);
        const Ork1Atom name = player_.eventName(event);
        if (event == kFirstBroadcastEvent || event == kFirstBroadcastEvent + 1) {
            const Ork1Atom self = machine_.objectAtom(clip.scriptObject);
            machine_.broadcastMessage(clip.scriptObject, name, &self, 1);
            return;
        }
        Ork1Machine::Call call;
        call.thisObject = clip.scriptObject;
        call.clip = &clip;
        call.name = name;
        call.by = Ork1Machine::CalledBy::kEvent;
        machine_.callFunctionAndRun(call);
        machine_.operandStack.pop();
    }

    // What a function is given when it is called, a list of a queue gets here.
    void prepareList(Ork1ActionContext& context, ActionEntry& entry) {
        if (!entry.readOffset) {
            context.targetOverridden = false;
            context.targetOverride = nullptr;
            context.stackDepth = machine_.operandStack.count();
        }
        if (!entry.decoded) entry.decoded = cacheOf(player_.scriptRun.codeMovie);
        context.ensureActivation();
        frame_.followTarget();
        if (context.kind != Ork1ActionContext::kFrame || context.scopeChain) return;
        Ork1ScopeNode* scope = machine_.scopeOfClip(entry.timeline);
        context.scopeChain = context.activation ? Ork1ScopeNode::create(context.activation, scope) : scope;
    }

    Ork1CodeCache* cacheOf(Movie* owner) {
        if (!owner) return gcNew<Ork1CodeCache>(player_.gc, 0);
        if (!owner->codeCache) owner->codeCache = gcNew<Ork1CodeCache>(player_.gc, 0);
        return owner->codeCache;
    }

    // --- Code

    // Until the list ends or waits.
    void runCode(Ork1ActionContext& context, ActionEntry& entry) {
        frame_.data = entry.code;
        frame_.position = entry.readOffset;
        frame_.end = entry.lengthLimit;
        frame_.registers = context.registerCount ? context.registers : localRegisters_;
        frame_.registerCount = context.registerCount ? context.registerCount : std::size(localRegisters_);
        frame_.obstaclesToReading = obstaclesToReading(frame_.version);

        Ork1Instruction* at = std::exchange(entry.resumeAt, nullptr);
        if (!at || machine_.unwindState || isOutdated(at)) at = findInstruction(context, entry);
        for (; at; at = findInstruction(context, entry)) {
            frame_.followTarget();
            frame_.locals = plainLocals(context);
            interpret(frame_, at);
            if (frame_.contextPushed || frame_.returned || frame_.listAborted) return;
        }
    }

    // What instructions that were found earlier depend on.
    int32_t codeForm() const { return frame_.version | machine_.debugging.form << 8; }
    bool isOutdated(const Ork1Instruction* at) const {
        const uint16_t form = machine_.debugging.form;
        return form && static_cast<Ork1Stretch*>(GC::findContainer(at))->place.debugForm != form;
    }

    // The activation of a function, when it is the first that is asked for a variable.
    Ork1Object* plainLocals(const Ork1ActionContext& context) const {
        const bool isFirst = context.scopeChain && context.scopeChain == context.activationScope;
        return isFirst && machine_.needsNoAccessCheck(context.activation) ? context.activation.get()
                                                                          : nullptr;
    }

    // Leaves the blocks that are over, enters a catch or finally block if one is due, and answers where the
    // code goes on. Null: it ends.
    [[gnu::noinline]] Ork1Instruction* findInstruction(Ork1ActionContext& context, ActionEntry& entry) {
        if (player_.scriptRun.abortScripts || !entry.decoded) return nullptr;
        if (frame_.position > frame_.end) widenList(context, entry);
        if ((context.tryBlocks || machine_.unwindState) && !machine_.unwind(frame_)) return nullptr;
        if (frame_.position > frame_.end) widenList(context, entry);
        context.scopeChain = Ork1ScopeNode::popExpired(context.scopeChain, frame_.address());
        ActionRecord record;
        record.read(frame_.data, frame_.position, frame_.end);
        if (record.next > frame_.end) {
            widenList(context, entry);
            record.read(frame_.data, frame_.position, frame_.end);
        }
        if (!record.code) return nullptr;

        Ork1StretchStart place = currentPlace(context);
        if (record.code == action_code::ConstantPool) place.pool = nullptr;  // the one before does not matter
        Ork1Instruction* found = entry.decoded->instructionsAt(machine_, place);
        if (context.function && frame_.address() == function(context).body && !place.position &&
            isOutsideBlocks(context) && context.constantPool == function(context).constantPool) {
            function(context).setStart(found, codeForm());
        }
        return found;
    }

    // The code leaves its list, so from now on all that it can reach is the list. A function still ends where
    // its body does.
    [[gnu::cold, gnu::noinline]] void widenList(Ork1ActionContext& context, ActionEntry& entry) {
        const std::span<const uint8_t> all = frame_.surroundings();
        const uint32_t start = uint32_t(frame_.data - all.data());
        frame_.data = all.data();
        frame_.end = context.function ? frame_.end + start : uint32_t(all.size());
        frame_.position = std::min(frame_.position + start, frame_.end);
        if (!entry.code) return;  // it has lost its clip
        entry.code = frame_.data;
        entry.startFileOffset -= start;
        entry.lengthLimit = frame_.end;
    }

    static bool isOutsideBlocks(const Ork1ActionContext& context) {
        return !context.tryBlocks && !(context.scopeChain && context.scopeChain->rangeStart());
    }

    static Ork1Function& function(const Ork1ActionContext& context) {
        return *static_cast<Ork1Function*>(context.function.get());
    }

    Ork1StretchStart currentPlace(const Ork1ActionContext& context) const {
        Ork1StretchStart place{.data = frame_.data,
                               .pool = context.constantPool,
                               .end = frame_.end,
                               .position = frame_.position,
                               .blockEnd = frame_.end,
                               .version = uint8_t(frame_.version),
                               .registerCount = uint8_t(frame_.registerCount),
                               .debugForm = machine_.debugging.form};
        auto stayIn = [&](const uint8_t* start, const uint8_t* end) {
            auto positionOf = [&](const uint8_t* at) {
                return uint32_t(std::clamp(at, frame_.data, frame_.data + frame_.end) - frame_.data);
            };
            place.blockStart = std::max(place.blockStart, positionOf(start));
            place.blockEnd = std::min(place.blockEnd, positionOf(end));
        };
        if (const Ork1TryBlock* block = context.tryBlocks) {
            block->inFinally ? stayIn(block->finallyStart, block->finallyEnd)
                             : stayIn(block->tryStart, block->tryEnd);
        }
        if (const Ork1ScopeNode* scope = context.scopeChain; scope && scope->rangeStart()) {
            stayIn(scope->rangeStart(), scope->rangeEnd());
        }
        return place;
    }

    Ork1Machine& machine_;
    Player& player_;
    DisplayList& list_;
    ActionFrame frame_;
    Ork1ActionContext* const first_;
    Ork1ActionContext* const entryContext_;  // that is current when the run has ended
    // The pairs lie apart, or the compiler reads each in one piece, which waits for both of its stores.
    Movie* const outerMovie_;
    const Rights outerRights_;
    Movie* const outerCodeMovie_;
    const Ork1NativeCall* const outerNative_;
    Ork1Atom localRegisters_[4];          // of code without a register file
    const DomainRecord* site_ = nullptr;  // of the latest list
};

}  // namespace

void ork1_calls::runActions(Player& player, bool nested) {
    assert(!player.gc->sweeping() && "finalizers run no script");
    assert(script_thread::isCurrent());
    const WorkScope work(player.gc, "[ork1]");
    if (!nested) tellOfBrokenLoads(player);
    // An event that comes before the first frame finds no code to stop at.
    const bool hasBegun = player.rootMovie && player.rootMovie->currentFrame >= 0;
    if (player.debugging.breakRequested && hasBegun && player.worker.isCurrentThread() &&
        !debug_calls::isEvaluating(player)) {
        const bool goesOn = player.suspendForDebugger();
        player.debugging.breakRequested = false;
        if (!goesOn) return;
    }
    Ork1Machine& machine = *player.ork1;
    DisplayList& list = player.displayList;
    auto waits = [&list](Ork1Actions::Queue queue) { return !list.actions.actionQueues[queue]->isEmpty(); };
    if (!list.actions.currentContext && !waits(Ork1Actions::kMainQueue) && !waits(Ork1Actions::kInitQueue) &&
        !waits(Ork1Actions::kConstructQueue)) {
        return;
    }
    if (player.scriptRun.abortScripts) return;
    const int32_t depth = player.scriptRun.scriptDepth;
    if (depth > 0 && !nested) return;
    if (depth == 0 && !player.scriptRun.nativeDepth) {
        startScriptTime(player);
        machine.performedActions = 0;
    }
    if (depth == 0) machine.guestListeners->runsFor(player.currentMovie);
    player.setScriptDepth(depth + 1);
    if (script_thread::stackExhausted()) player.abortOnRecursionLimit();
    ++player.scriptRun.debugFrameDepth;
    if (!list.actions.currentContext) {
        auto* context = gcNew<Ork1ActionContext>(player.gc, 0, &player,
                                                 list.actions.actionQueues[Ork1Actions::kMainQueue].get());
        if (!context) return;
        list.actions.pushActionContext(context);
    }

    ActionRun run(machine);
    std::optional<ApartRun> apart;
    if (nested && machine.domainsDiffer && isApart(*list.actions.currentContext)) apart.emplace(machine);
    run.run();
    apart.reset();

    if (depth == 0) {
        if (player.scriptRun.abortScripts) {
            run.abort();
            for (ActionQueue* queue : list.actions.actionQueues) {
                queue->clear();
                queue->closed = true;
            }
            machine.operandStack.clear();
        }
        if (!list.actions.currentContext) machine.registerStack.clear();
        if (!nested) {
            machine.operandStack.clear();
            machine.thrownValues.clear();
        }
        machine.guestListeners->runsFor(nullptr);
        text_calls::updateBoundFields(player);
        print_jobs::runEnded(player);
        list.processDeferredRemovals();
        player.freeDeferredMovieData();
    }
    player.scriptRun.scriptDepth = depth;
    --player.scriptRun.debugFrameDepth;
}

// --- What actions ask of their frame

std::span<const uint8_t> ActionFrame::surroundings() const {
    if (context->function) return static_cast<Ork1Function&>(*context->function).reach;
    for (const Movie* movie : player.loadedMovies) {
        if (movie->containsAddress(data)) return reachOfCode(*movie);
    }
    return {data, end};
}

void ActionFrame::branch(int32_t offset) {
    next += uint32_t(offset);
    if (next <= end) return;
    const std::span<const uint8_t> all = surroundings();
    const int64_t target = data - all.data() + int64_t{int32_t(next)};
    if (target >= 0 && target <= int64_t(all.size())) return;
    next = end;
    damaged();
}

uint32_t ActionFrame::blockSize(uint32_t length) const {
    if (next <= end && length <= end - next) return length;
    const std::span<const uint8_t> all = surroundings();
    const int64_t available = all.data() + all.size() - (data + next);
    return uint32_t(std::clamp<int64_t>(available, 0, length));
}

void ActionFrame::damaged() {
    Movie& movie = player.scriptRun.codeMovie ? *player.scriptRun.codeMovie : *player.currentMovie;
    const bool isKnown = movie.containsAddress(address());
    reportDamage(movie, "the actions", isKnown ? uint32_t(address() - movie.bytes->data()) : position);
}

void ActionFrame::setThis(Timeline* clip) {
    context->activation->putMember(machine.names.thisName, machine.clipAtom(clip), kDontEnumerate);
    context->target = clip;
}
