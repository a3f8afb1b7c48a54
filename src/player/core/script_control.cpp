/*
 * Decides when scripts of the first machine run and what ends them. runActions() runs them on the
 * spot or posts them to the worker, and pushPendingActionContexts() puts waiting queues on top of
 * the current context. The depth check and the time check both end a run by setting
 * scriptRun.abortScripts, after which no further contexts are pushed here. The debugger's part
 * works through two flags, breakRequested and workerBusy, which runActions() reads as well.
 */
#include <cassert>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/clock.h"
#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "memory/gc_observer.h"
#include "memory/script_thread.h"
#include "platform/host/closing.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/calls/ork1.h"
#include "player/core/debugging.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_scope.h"

// --- Runs

void Player::runActions(bool nested) {
    assert(script_thread::isCurrent());
    // Without a running worker, or already on its thread, there is nobody to hand the run to. The
    // class library's installation and a debugger's evaluation also need their scripts done when
    // this returns.
    const bool atOnce = !worker.isRunning() || worker.isCurrentThread() || scriptRun.installingClassLibrary ||
                        (debugging.breakRequested && ork2) || debug_calls::isEvaluating(*this);
    if (atOnce) return ork1_calls::runActions(*this, nested);
    // While the worker is busy or the player is held, nothing is posted and nothing is remembered
    // here: the queues keep their entries for a later call.
    if (!debugging.workerBusy && !isHeld()) worker.postRun(nested);
}

// Set-up code of new clips comes before the entries of the main queue, and init actions before both; never
// into the middle of a function or of another frame's code.
bool Player::pushPendingActionContexts() {
    if (scriptRun.abortScripts) return false;
    bool pushed = false;
    auto drains = [&](Ork1Actions::Queue queue) {
        return displayList.actions.currentContext->queue == displayList.actions.actionQueues[queue];
    };
    auto push = [&](Ork1Actions::Queue queue) {
        ActionQueue* waiting = displayList.actions.actionQueues[queue];
        if (waiting->isEmpty()) return;
        // If no context can be allocated, the queue stays as it is and `pushed` stays false for
        // it.
        auto* context = gcNew<Ork1ActionContext>(gc, 0, this, waiting);
        if (!context) return;
        displayList.actions.pushActionContext(context);
        pushed = true;
    };
    // The context pushed last runs first, so the construct queue goes on before the init queue.
    // With the main queue running and both others filled, the stack becomes main, construct, init,
    // and is worked off from init down. The second test looks at the current context anew, hence
    // it also accepts the construct context that was just pushed.
    if (!displayList.actions.currentContext || drains(Ork1Actions::kMainQueue))
        push(Ork1Actions::kConstructQueue);
    if (!displayList.actions.currentContext || drains(Ork1Actions::kMainQueue) ||
        drains(Ork1Actions::kConstructQueue)) {
        push(Ork1Actions::kInitQueue);
    }
    return pushed;
}

// --- Limits

void Player::setScriptDepth(int32_t depth) {
    // Reaching the limit is already too deep: with a maximum of 256, 255 is the last depth that is
    // stored. On an abort the old depth stays.
    if (depth >= scriptRun.maxScriptDepth) return abortOnRecursionLimit();
    scriptRun.scriptDepth = depth;
}

void Player::abortOnRecursionLimit() {
    debug_calls::fault(*this, debug_calls::Fault::kRecursionLimit);
    logMessage(kError, Message::kRecursionLimit);
    scriptRun.abortScripts = true;
}

static int32_t scriptLimit(const Player& player) {  // milliseconds
    // A configured limit of 0 or less counts as none, and the movie's own scriptTimeout applies.
    const int32_t configured = player.globals->config.scriptStuckTimeout;
    return configured > 0 ? configured : player.scriptRun.scriptTimeout;
}

void startScriptTime(Player& player) {
    player.scriptRun.scriptStartTime = Moment::now();
    // One millisecond more than scripts get, so that their own check comes due first: 15000
    // becomes 15001000. The cast comes before the addition, as the largest int32_t limit would
    // overflow otherwise.
    patience::renew((uint64_t(scriptLimit(player)) + 1) * 1000);
}

void Player::checkScriptTimeout() {
    if (gc->workHook) gc->workHook->tick();
    // Closing asks neither the debugger nor the user, and doesn't wait for the limit.
    if (host::isCloseAsked()) {
        scriptRun.abortScripts = true;
        return markBadContent();
    }
    if (millisecondsSince(scriptRun.scriptStartTime) <= scriptLimit(*this)) return;
    // An empty answer means that the debugger leaves the choice to the user. Mind the opposite
    // senses: mayGoOn() says true to continue, askAbortScript() true to stop.
    const std::optional<bool> goesOn = debug_calls::mayGoOn(*this);
    if (!(goesOn ? *goesOn : !askAbortScript())) scriptRun.abortScripts = true;
    // Counts anew after the answer, so that the time spent waiting for it isn't charged to the
    // script, and the next question is a full limit away.
    startScriptTime(*this);
}

// --- Names of clip events

static constexpr const char* kEventNames[] = {
    "onLoad",           "onEnterFrame", "onUnload",   "onMouseMove",  "onMouseDown",    "onMouseUp",
    "onKeyDown",        "onKeyUp",      "onData",     "onInitialize", "onPress",        "onRelease",
    "onReleaseOutside", "onRollOver",   "onRollOut",  "onDragOver",   "onDragOut",      "",
    "onConstruct",      "onChanged",    "onScroller", "onLoadStart",  "onLoadComplete", "onLoadError",
    "onLoadProgress",   "onLoadInit"};

Ork1Atom Player::eventName(int32_t event) {
    static_assert(sizeof eventNames_ / sizeof *eventNames_ == std::size(kEventNames));
    if (event < 0 || event >= int32_t{std::size(kEventNames)}) return Ork1Atom::undefined();
    AtomMember1& name = eventNames_[event];
    // Names are made at first use; a zero word marks one that hasn't been made.
    if (name.get().word() == 0) name = ork1_calls::makeName(*this, kEventNames[event], 10);
    return name;
}

int32_t Player::eventHandlerIndex(const Ork1Atom& name) {
    for (int32_t event = 0; event < int32_t{std::size(kEventNames)}; ++event) {
        if (eventName(event) == name) return event;
    }
    return -1;
}

// --- Scripts that a debugger stops

void Player::setWorkerBusy(bool busy) {
    // Only a change gets through, so that the watchdog isn't paused or resumed twice in a row.
    if (debugging.workerBusy == busy) return;
    debugging.workerBusy = busy;
    patience::renew();
    api_calls::pauseWatchdog(*this, busy);
}

void Player::requestDebuggerBreak() {
    debugging.breakRequested = true;
}

int32_t Player::suspendForDebugger() {
    if (worker.isRunning()) redrawDirtyRects();
    return worker.callAndWait(0);
}

void Player::resumeFromDebugger(bool abort) {
    debugging.breakRequested = false;
    // The worker gets 0 to abort and 1 to go on. Unless it is busy, nobody waits for the message,
    // and only the request is cleared.
    if (debugging.workerBusy) worker.post(abort ? 0 : 1, 0);
}
