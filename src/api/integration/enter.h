// The one way from the player into scripts.
#pragma once

#include "api/integration/code_context.h"
#include "api/integration/core.h"
#include "vm2/exec/call_stack.h"
#include "vm2/exec/exception.h"

class Ork1ActionContext;

namespace ork2 {

void startScriptTimer(PlayerVmCore& core);  // for enterScripts

// What is done in the second machine is not done for code of the first that has led there.
class FirstMachineWaits final : UnwindScope {
  public:
    explicit FirstMachineWaits(Player& player);
    ~FirstMachineWaits() override;

  private:
    Player& player_;
    const Ork1ActionContext* const before_;
};

// Runs `body`, which may call scripts, under the time limit. An error ends here: it is reported, the answer
// is false, and the player goes on. `label` ("[mouseEvent]") shows in samples and may be null. `context` is
// the movie for which natives act until one of a movie's methods runs; null keeps that of the code around.
template <class Body>
bool enterScripts(PlayerVmCore& core, const char* label, PlayerCodeContext* context, Body&& body) {
    if (!core.canRunScripts()) return false;
    if (!core.isRunning()) startScriptTimer(core);
    const PseudoFrame frame(core, label, context);
    const FirstMachineWaits caller(core.player);
    Exception* error = tryScript(core, Catch::kReport, body);
    if (error) core.reportUncaughtError(error);
    return !error;
}

}  // namespace ork2
