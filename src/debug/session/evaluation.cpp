/*
 * Lets scripts run for the debugger in the middle of another run and then puts the player back.
 * The constructor records the unwinding state, depths, start time and limit before it sets its
 * own; the destructor drops leftover contexts and thrown values and restores the rest. Nested
 * evaluations must therefore end in reverse order, as scopes do.
 */
#include "debug/session/evaluation.h"

#include <algorithm>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/clock.h"
#include "player/core/playback.h"
#include "player/core/script_run.h"

DebuggerSession::Evaluation::Evaluation(DebuggerSession& session, int32_t limit, bool allRights)
    : session_(session),
      player_(session.player_),
      machine_(session.machine()),
      rights_(player_, allRights ? nullptr : player_.securityContextOfRoot()),
      context_(player_.displayList.actions.currentContext),
      unwindState_(machine_.unwindState),
      thrown_(machine_.thrownValues.count()),
      depth_(player_.scriptRun.scriptDepth),
      nativeDepth_(player_.scriptRun.nativeDepth),
      frameDepth_(player_.scriptRun.debugFrameDepth),
      start_(player_.scriptRun.scriptStartTime),
      limit_(player_.scriptRun.scriptTimeout),
      aborted_(player_.scriptRun.abortScripts) {
    ++session_.evaluating_;
    player_.scriptRun.scriptDepth = std::max(depth_, 1);  // the end of an outermost run would clean up
    machine_.unwindState = Ork1Machine::kNothing;
    player_.scriptRun.scriptStartTime = Moment::now();
    // A nested evaluation can shorten the limit but not extend it: 5000 inside 1500 stays 1500.
    player_.scriptRun.scriptTimeout = std::min(limit, limit_);
}

DebuggerSession::Evaluation::~Evaluation() {
    DisplayList& list = player_.displayList;
    while (list.actions.currentContext &&
           list.actions.currentContext != context_) {  // of scripts that took too long
        // The registers go back before the pop, while the context that points to them is still
        // current.
        if (Ork1Atom* registers = list.actions.currentContext->registers)
            machine_.registerStack.giveBack(registers);
        list.popActionContext();
    }
    player_.scriptRun.scriptDepth = depth_;
    player_.scriptRun.nativeDepth = nativeDepth_;
    player_.scriptRun.debugFrameDepth = frameDepth_;
    player_.scriptRun.scriptStartTime = start_;
    player_.scriptRun.scriptTimeout = limit_;
    // An abort by the time limit in here is forgotten, but bad content keeps scripts aborted.
    player_.scriptRun.abortScripts = aborted_ || player_.playback.badContent;
    machine_.unwindState = unwindState_;
    machine_.thrownValues.truncate(thrown_);
    --session_.evaluating_;
}
