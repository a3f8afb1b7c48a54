#pragma once

#include "debug/session/debugger_session.h"
#include "foundation/clock.h"
#include "security/scoped_context.h"
#include "vm1/ork1_machine.h"

// Getters, setters and conversions that run for the debugger, in the middle of whatever runs: nothing stops
// them but their time limit, and the movie's scripts go on as if nothing had happened.
class DebuggerSession::Evaluation {
  public:
    static constexpr int32_t kGetterLimit = 1500, kSetterLimit = 5000;  // milliseconds

    explicit Evaluation(DebuggerSession& session, int32_t limit = kGetterLimit, bool allRights = true);
    ~Evaluation();
    Evaluation(const Evaluation&) = delete;
    Evaluation& operator=(const Evaluation&) = delete;

  private:
    DebuggerSession& session_;
    Player& player_;
    Ork1Machine& machine_;
    ExactRights rights_;
    Ork1ActionContext* const context_;
    const Ork1Machine::Unwind unwindState_;
    const uint32_t thrown_;
    const int32_t depth_, nativeDepth_, frameDepth_;
    const Moment start_;
    const int32_t limit_;
    const bool aborted_;
};
