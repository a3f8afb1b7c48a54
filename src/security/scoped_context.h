#pragma once

#include "memory/unwind_scope.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "security/context.h"

// Settings of the player that hold for one operation; the old ones come back at the end of the scope.

// Makes the rights of `context` the player's, as for a call of code that belongs to it. The caller saves and
// restores the player's two contexts.
//
// Loaded media never take the place of a running movie. Built-in classes work with the caller's rights, also
// those of another domain: what one of its movies allows does not open the others. In the caller's own domain
// that is up to version 6 only as far as Rights::currentGlobalContext() goes.
inline void enterSecurityContext(Player& player, SecurityContext* context) {
    SecurityContext* const current = player.rights.securityContext;
    if (context == current || !context) return;
    SecurityContext* caller = nullptr;
    if (current) {
        if (context->isClone && !player.scriptRun.settingUpGlobals) {
            if (current->version > 6 || context->domainRecord() != current->domainRecord()) return;
            caller = current;
        } else if (context->dataOnly) {
            return;
        }
    }
    player.rights.securityContext = context;
    player.rights.secondarySecurityContext = caller;
}

// Runs native work with exactly these rights, whatever code asked for it. Null: with all rights; where that
// is meant, AllRights says so.
class ExactRights : private UnwindScope {
  public:
    ExactRights(Player& player, SecurityContext* context) : ExactRights(player, Unchanged()) {
        player.rights.securityContext = context;
        player.rights.secondarySecurityContext = nullptr;
    }
    ~ExactRights() override {
        player_.rights.securityContext = saved_;
        player_.rights.secondarySecurityContext = savedSecond_;
    }

  protected:
    struct Unchanged {};
    ExactRights(Player& player, Unchanged)
        : player_(player),
          saved_(player.rights.securityContext),
          savedSecond_(player.rights.secondarySecurityContext) {}

  private:
    Player& player_;
    SecurityContext *saved_, *savedSecond_;
};

// Runs the player's own work, which may do everything.
class AllRights final : private ExactRights {
  public:
    explicit AllRights(Player& player) : ExactRights(player, nullptr) {}
};

// Around every call into a script: enters the callee's rights as enterSecurityContext() rules, which may
// leave the caller's. Null changes nothing.
class CalleeRights final : private ExactRights {
  public:
    CalleeRights(Player& player, SecurityContext* context) : ExactRights(player, Unchanged()) {
        enterSecurityContext(player, context);
    }
};

class ScopedFlag : private UnwindScope {
  public:
    ScopedFlag(bool& flag, bool value) : flag_(flag), saved_(flag) { flag = value; }
    ~ScopedFlag() override { flag_ = saved_; }

  private:
    bool& flag_;
    const bool saved_;
};

// Off while several places are tried: whether refusals are logged, and whether the user is told of them.
struct ScopedSecurityWarnings final : ScopedFlag {
    ScopedSecurityWarnings(Player& player, bool value)
        : ScopedFlag(player.permissions.reportSandboxViolations, value) {}
};
struct ScopedSecurityTrace final : ScopedFlag {
    ScopedSecurityTrace(Player& player, bool value)
        : ScopedFlag(player.permissions.allowTrustPrompt, value) {}
};
