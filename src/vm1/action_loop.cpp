/*
 * Runs queued lists of script actions, record by record, until the contexts it began with have
 * ended. `runActions` makes sure there is a current context, and an `ActionRun` then looks up
 * action codes in a table and calls the functions found there with one shared frame. A script call
 * made through the frame does not recurse: it pushes a context and sets a flag, the list notes
 * where it stopped, and the loop runs the new context before it comes back. Results pass between
 * the two on the machine's operand stack.
 */
#include <iterator>

#include "display/display_list.h"
#include "foundation/clock.h"
#include "memory/script_thread.h"
#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/movie_thread.h"
#include "security/scoped_context.h"
#include "vm1/action_codes.h"
#include "vm1/action_frame.h"

namespace {

using Action = void (*)(ActionFrame& frame);

// By action code; null: the code is passed over.
constexpr auto kActions = [] {
    // The array sits in a struct because a function cannot return a bare array.
    struct {
        Action byCode[256] = {};
    } table;
#define ACTION(code, name, operands) table.byCode[code] = actions::name;
#include "vm1/actions.def"
    return table;
}();

// The name that was looked up last belongs to a message about what is done with its value.
constexpr bool passesNameOn(uint8_t code) {
    return code == action_code::GetMember || code == action_code::Push || code == action_code::GetVariable;
}

constexpr int32_t kFirstBroadcastEvent = 19;  // text fields tell their listeners
constexpr uint32_t kTicksPerMarkStep = 1024;

// Makes a movie the running one: its rules hold for names and texts.
class CurrentMovieScope {
  public:
    CurrentMovieScope(Player& player, MovieThread* movie, const ActionEntry& entry)
        : player_(player), movie_(player.currentMovie), codeMovie_(player.codeMovie) {
        // Must come before `currentMovie` changes: `ownerOf` first asks the movie that was running
        // until now.
        player.codeMovie = ownerOf(movie, entry);
        player.currentMovie = movie;
    }
    ~CurrentMovieScope() {
        player_.currentMovie = movie_;
        player_.codeMovie = codeMovie_;
    }

  private:
    MovieThread* ownerOf(MovieThread* movie, const ActionEntry& entry) const {
        // Null stands for code that belongs to no movie. Otherwise the address of the code
        // decides, not the clip: a list may run on a clip of one movie with code that lies in
        // another.
        if (!entry.code || entry.fromClonedContext || player_.installingClassLibrary) return nullptr;
        if (player_.currentMovie && player_.currentMovie->containsAddress(entry.code)) {
            return player_.currentMovie;
        }
        if (movie && movie->containsAddress(entry.code)) return movie;
        for (MovieThread* loaded : player_.loadedMovies) {
            if (loaded->containsAddress(entry.code)) return loaded;
        }
        return nullptr;
    }

    Player& player_;
    MovieThread *movie_, *codeMovie_;
};

// One run of the loop, from its first context until that has ended.
class ActionRun {
  public:
    // Needs a current context. The one below it is the mark at which the run stops, so a nested
    // run leaves its callers' contexts alone. The frame is filled by position: machine, player and
    // stack must stay its first three members.
    explicit ActionRun(Ork1Machine& machine)
        : machine_(machine),
          player_(machine.player),
          list_(player_.displayList),
          frame_{machine, player_, machine.operandStack},
          entryContext_(list_.currentContext->previous) {
        for (Ork1Atom& value : localRegisters_) value = Ork1Atom::undefined();
    }

    void run() {
        // The current context is read anew in each round. After a call it is the function's, and
        // once that has been taken off it is the caller's again, whose list goes on.
        while (list_.currentContext != entryContext_) {
            player_.pushPendingActionContexts();
            const bool ended = runLists(*list_.currentContext);
            // The contexts stay where they are on an abort; the outermost `runActions` takes them
            // off.
            if (player_.abortScripts) return;
            if (ended) endContext(*list_.currentContext);
        }
    }

    void abort() {
        while (list_.currentContext != entryContext_) list_.popActionContext();
    }

  private:
    // True when the context has nothing more to run; false when another one comes first.
    bool runLists(Ork1ActionContext& context) {
        frame_.context = &context;
        // Code without a register file gets the four local registers. They are set to undefined
        // once for the run, so their values carry over from one such list to the next.
        frame_.registers = context.registerCount ? context.registers : localRegisters_;
        frame_.registerCount = context.registerCount ? context.registerCount : std::size(localRegisters_);
        frame_.listAborted = false;
        while (ActionEntry* entry = context.queue->head) {
            // The entry is still at the head of its queue here, so it is found again when the
            // contexts that came in between have ended.
            if (player_.abortScripts || player_.pushPendingActionContexts()) return false;
            GCKeep keep(entry);
            // A return ends the context even if its list has actions left. In the other cases the
            // context has to stay, as its list is not done.
            if (!runList(context, *entry)) return frame_.returned;
        }
        return true;
    }

    // True when the list has ended and the next one may run.
    bool runList(Ork1ActionContext& context, ActionEntry& entry) {
        TimelineThread* clip = entry.timeline;
        MovieThread* movie = clip ? clip->movie.get() : player_.rootMovie.get();
        frame_.entry = &entry;
        frame_.contextPushed = false;
        frame_.version = clip ? getMovieVersion(movie) : player_.movieVersion();
        context.version = uint8_t(frame_.version);
        context.legacyRules = frame_.version <= 4 && context.kind == Ork1ActionContext::kFrame;
        // Lasts until this method is left, also when that is for a call. When the list goes on,
        // the movies are set again.
        CurrentMovieScope current(player_, movie, entry);

        // An entry with an event calls a handler, one without code in the construct queue sets up
        // the clip's class, and one with code runs it. Whatever else there is does nothing and is
        // taken off the queue below.
        if (clip && entry.event != -1) {
            callHandler(*clip, entry.event);
        } else if (clip && !entry.code && context.queue == list_.actionQueues[DisplayList::kConstructQueue]) {
            machine_.initClipClass(clip);
        } else if (entry.code) {
            runCode(context, entry);
        }

        resumed_ = false;
        // A frame list has no caller that could take the value, so it is dropped and the return
        // just ends the list. Were the flag left set, the whole context would end, with the lists
        // behind this one.
        if (frame_.returned && context.kind == Ork1ActionContext::kFrame) {
            frame_.returned = false;
            machine_.operandStack.pop();
        }
        if (frame_.contextPushed || frame_.returned || frame_.listAborted || player_.abortScripts)
            return false;

        // The next list may belong to another clip; `prepareScope` would keep a chain that is
        // still there.
        context.scopeChain = nullptr;
        // The queue may have changed while the list ran, so the head is taken off just when it is
        // still this entry.
        if (context.queue->head == &entry) context.queue->popFront();
        if (context.kind == Ork1ActionContext::kFrame) {
            if (machine_.unwindState == Ork1Machine::kThrowing) machine_.reportUncaughtException();
            context.releaseFrameState();
        }
        return true;
    }

    void callHandler(TimelineThread& clip, int32_t event) {
        if (!clip.scriptObject) return;
        const Ork1Atom name = player_.eventName(event);
        if (event == kFirstBroadcastEvent || event == kFirstBroadcastEvent + 1) {
            const Ork1Atom self = machine_.objectAtom(clip.scriptObject);
            machine_.broadcastMessage(clip.scriptObject, name, &self, 1);
            return;
        }
        Ork1Machine::Call call;
        call.thisObject = clip.scriptObject;
        call.name = name;
        machine_.callFunctionAndRun(call);
        // The handler's result has no taker and would pile up on the operand stack.
        machine_.operandStack.pop();
    }

    // --- One list of actions

    void runCode(Ork1ActionContext& context, ActionEntry& entry) {
        SecurityContextScope rights(player_, entry.securityContext);
        prepareScope(context, entry.timeline);
        frame_.data = entry.code;
        // Zero progress or the place behind the last call: `runAction` stores it in the entry
        // before it leaves the list.
        frame_.position = entry.readOffset;
        frame_.end = entry.lengthLimit;
        // A list that goes on after a call keeps the target it had chosen before; a new one starts
        // with its own clip.
        if (!resumed_) {
            context.targetOverridden = false;
            context.targetOverride = nullptr;
        }
        frame_.target = context.targetOverridden ? context.targetOverride.get() : entry.timeline.get();
        frame_.skipCount = 0;
        frame_.previousCode = 0;
        while (runAction(context, entry)) {
        }
    }

    void prepareScope(Ork1ActionContext& context, TimelineThread* clip) {
        if (!context.activation && context.needsActivation && context.ensureActivation()) {
            if (clip) setThis(context, clip);
            context.target = clip;
        }
        // Functions bring their own chain, and a frame list that goes on after a call may have
        // blocks on its chain that must survive.
        if (context.kind != Ork1ActionContext::kFrame || context.scopeChain) return;
        Ork1ScopeNode* chain = nullptr;
        // From the outside in: the global object, then the clip, then the activation, each put in
        // front of those before it. Missing ones are left out.
        Ork1Object* const objects[] = {machine_.getGlobalObject(true),
                                       clip ? clip->scriptObject.get() : nullptr, context.activation};
        for (Ork1Object* object : objects) {
            if (object) chain = Ork1ScopeNode::create(object, chain);
        }
        context.scopeChain = chain;
    }

    void setThis(Ork1ActionContext& context, TimelineThread* clip) {
        context.activation->putMember(machine_.names.thisName, machine_.clipAtom(clip), kDontEnumerate);
    }

    // False when the list ends or waits.
    bool runAction(Ork1ActionContext& context, ActionEntry& entry) {
        if ((context.tryBlocks || machine_.unwindState) && !machine_.unwind(frame_)) return false;
        const bool inBlock = context.scopeChain && context.scopeChain->hasRange();
        if (inBlock) {
            context.scopeChain = Ork1ScopeNode::popExpired(context.scopeChain, frame_.address());
        }
        // The fast path may pass several actions at once, without the checks made here for each.
        // It is therefore closed while blocks may end at some position, while exceptions could be
        // caught, and while actions are to be skipped.
        if (!inBlock && !context.tryBlocks && !frame_.skipCount) {
            const uint32_t before = frame_.position;
            runSimpleActions(frame_);
            if (frame_.position != before)
                frame_.previousCode = action_code::Push;  // it saw to the name itself
        }
        // Checked after the fast path, which may have moved the position or reached the end. It
        // also guarantees that the code byte lies inside the list.
        if (player_.abortScripts || frame_.position >= frame_.end) return false;
        const uint8_t code = frame_.data[frame_.position];
        if (!code) return false;

        TimelineThread* clip = entry.timeline;
        // The lists of a frame context share one activation, so `this` has to follow the clip from
        // list to list.
        if (clip && clip != context.target && context.kind == Ork1ActionContext::kFrame &&
            context.activation) {
            setThis(context, clip);
            context.target = clip;
        }
        frame_.target = context.targetOverridden ? context.targetOverride.get() : clip;
        if (!readRecord(code)) return false;
        if (frame_.target && !passesNameOn(frame_.previousCode)) {
            frame_.target->lastLookupName = Ork1Atom::undefined();
        }

        // Skipping counts records, not bytes. That is why the record is read first: its length
        // gives the next position even if the action is not carried out.
        if (frame_.skipCount) {
            --frame_.skipCount;
        } else {
            frame_.code = code;
            if (Action action = kActions.byCode[code]) action(frame_);
            frame_.previousCode = code;
        }
        // The time is checked when the counter wraps round to zero, which keeps the cost per
        // action small.
        if (++machine_.actionTicks == 0) player_.checkScriptTimeout();
        // Marking goes on when new pages are asked for, and code that lives on freed blocks asks for none;
        // until it ends every store pays for it.
        if (GC::marking() && machine_.actionTicks % kTicksPerMarkStep == 0) player_.gc->step();
        if (frame_.contextPushed) {
            // The list will go on behind the call. With a one-byte action at 10 the entry stores
            // 11; without this the call would be made again.
            entry.advance(frame_.next);
            return false;
        }
        if (frame_.returned || frame_.listAborted) return false;
        frame_.position = frame_.next;
        return true;
    }

    // The operands must lie in the list's data; an open list ends with the movie's.
    bool readRecord(uint8_t code) {
        // Codes below 0x80 are a single byte; the others have a two-byte length behind them, low
        // byte first. A code of 0x80 or more at 10, followed by 05 00, has its operands at 13 and
        // the next action at 18.
        const uint32_t body = frame_.position + (code < 0x80 ? 1 : 3);
        frame_.operands = frame_.data + body;
        frame_.operandLength = 0;
        if (code >= 0x80) {
            // Must come before the length is read. It also keeps the unsigned `end - body` below
            // from wrapping round to a huge number.
            if (body > frame_.end) return frame_.damaged(), false;
            frame_.operandLength = frame_.data[body - 2] | frame_.data[body - 1] << 8;
            if (frame_.operandLength > frame_.end - body) return frame_.damaged(), false;
        }
        frame_.next = body + frame_.operandLength;
        return true;
    }

    // --- The end of a context: what its caller finds on the stack

    void endContext(Ork1ActionContext& context) {
        const bool throws = machine_.unwindState != Ork1Machine::kNothing;
        // A caller expects one value from a call. A return has left it on the stack already; a
        // function that ran to its end gets undefined.
        if (context.kind == Ork1ActionContext::kCall && !throws && !frame_.returned) {
            machine_.operandStack.push(Ork1Atom::undefined());
        }
        // What a constructor returns is dropped. While an exception is on its way the stack is
        // left alone in both cases.
        if (context.kind == Ork1ActionContext::kConstruct && !throws && frame_.returned) {
            machine_.operandStack.pop();
        }
        // The counterpart of the increment in `ActionFrame::call`.
        if (context.countsAsFrame) --player_.debugFrameDepth;
        // No context is left below that could catch the exception.
        if (!context.previous && machine_.unwindState == Ork1Machine::kThrowing && player_.scriptDepth <= 1) {
            machine_.reportUncaughtException();
        }
        if (context.kind == Ork1ActionContext::kFrame) {
            list_.popActionContext();
        } else {
            machine_.endCall(context);
        }
        resumed_ = true;
        // The flag belonged to the context that ended; the caller's list would otherwise seem to
        // have returned too.
        frame_.returned = false;
    }

    Ork1Machine& machine_;
    Player& player_;
    DisplayList& list_;
    ActionFrame frame_;
    Ork1ActionContext* const entryContext_;  // that is current when the run has ended
    Ork1Atom localRegisters_[4];             // of code without a register file
    bool resumed_ = false;                   // the list that goes on had called a function
};

}  // namespace

void Ork1Machine::runActions(bool nested) {
    if (player.breakRequested && player.worker.isCurrentThread() &&
        !(playerHooks.runsScriptsAtOnce && playerHooks.runsScriptsAtOnce(player))) {
        const bool goesOn = player.suspendForDebugger();
        player.breakRequested = false;
        if (!goesOn) return;
    }
    DisplayList& list = player.displayList;
    auto waits = [&list](DisplayList::Queue queue) { return !list.actionQueues[queue]->isEmpty(); };
    if (!list.currentContext && !waits(DisplayList::kMainQueue) && !waits(DisplayList::kInitQueue) &&
        !waits(DisplayList::kConstructQueue)) {
        return;
    }
    if (!player.actionsEnabled || player.abortScripts) return;
    const int32_t depth = player.scriptDepth;
    // The outermost run sets the start time, so nested ones do not extend it. A call that is not
    // nested leaves the work to the run under way.
    if (depth == 0) {
        player.scriptStartTime = getMilliseconds();
    } else if (!nested) {
        return;
    }
    player.setScriptDepth(depth + 1);
    if (script_thread::stackExhausted()) player.abortOnRecursionLimit();
    ++player.debugFrameDepth;
    if (!list.currentContext) {
        auto* context =
            gcNew<Ork1ActionContext>(player.gc, 0, &player, list.actionQueues[DisplayList::kMainQueue].get());
        if (!context) return;
        list.pushActionContext(context);
    }

    ActionRun run(*this);
    run.run();

    // Clips and movie data may still be in use by outer runs, so cleaning up waits for the
    // outermost.
    if (depth == 0) {
        if (player.abortScripts) {
            run.abort();
            for (ActionQueue* queue : list.actionQueues) {
                queue->clear();
                queue->closed = true;
            }
            operandStack.clear();
        }
        // A nested caller may still want its result from the operand stack, even at depth 0.
        if (!nested) {
            operandStack.clear();
            thrownValues.clear();
        }
        if (ork1Hooks.updateBoundTextFields) ork1Hooks.updateBoundTextFields(player);
        list.processDeferredRemovals();
        player.freeDeferredMovieData();
    }
    player.scriptDepth = depth;
    --player.debugFrameDepth;
}

// --- What actions ask of their frame

void ActionFrame::damaged() {
    player.reportDamagedContent();
}

void ActionFrame::setRegister(uint32_t number, Ork1Atom value) {
    // A number without a register is ignored.
    if (Ork1Atom* slot = registerAt(number)) storeAtom(slot, value);
}

void ActionFrame::call(const Ork1Machine::Call& call) {
    // True means that a context was pushed, which the loop runs once the action is back. The
    // values set here therefore go to the new context, not to the caller's.
    if (machine.callFunction(call)) {
        contextPushed = true;
        ++player.debugFrameDepth;
        player.displayList.currentContext->countsAsFrame = true;
    } else if (!entry->code) {
        // The frame's `data` still points to the old code, so the loop must not read on from
        // there.
        listAborted = true;
    }
}
