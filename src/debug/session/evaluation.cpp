#include "debug/session/evaluation.h"

#include <algorithm>

#include "display/display_list.h"
#include "foundation/clock.h"

DebuggerSession::Evaluation::Evaluation(DebuggerSession& session, int32_t limit, bool allRights)
    : session_(session),
      player_(session.player_),
      machine_(session.machine()),
      rights_(player_, allRights ? nullptr : player_.securityContextOfRoot()),
      context_(player_.displayList.currentContext),
      unwindState_(machine_.unwindState),
      thrown_(machine_.thrownValues.count()),
      depth_(player_.scriptDepth),
      nativeDepth_(player_.nativeDepth),
      frameDepth_(player_.debugFrameDepth),
      start_(player_.scriptStartTime),
      limit_(player_.scriptTimeout),
      aborted_(player_.abortScripts) {
    ++session_.evaluating_;
    player_.scriptDepth = std::max(depth_, 1);  // the end of an outermost run would clean up
    machine_.unwindState = Ork1Machine::kNothing;
    player_.scriptStartTime = Moment::now();
    player_.scriptTimeout = std::min(limit, limit_);
}

DebuggerSession::Evaluation::~Evaluation() {
    DisplayList& list = player_.displayList;
    while (list.currentContext && list.currentContext != context_) {  // of scripts that took too long
        if (Ork1Atom* registers = list.currentContext->registers) machine_.registerStack.giveBack(registers);
        list.popActionContext();
    }
    player_.scriptDepth = depth_;
    player_.nativeDepth = nativeDepth_;
    player_.debugFrameDepth = frameDepth_;
    player_.scriptStartTime = start_;
    player_.scriptTimeout = limit_;
    player_.abortScripts = aborted_ || player_.badContent;
    machine_.unwindState = unwindState_;
    machine_.thrownValues.truncate(thrown_);
    --session_.evaluating_;
}
