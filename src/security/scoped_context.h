#pragma once

#include "memory/unwind_scope.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "security/context.h"

// Settings of the player that hold for one operation; the old ones come back at the end of the scope.

// For a built-in function that is of the site of `owner`, or in an object of it.
void enterForeignLibrary(Player& player, SecurityContext& owner);

// Makes the rights of `context` the player's, as for a call of code that belongs to it. The caller saves and
// restores the player's.
//
// Loaded media never take the place of a running movie. Built-in classes work for their caller: up to version
// 6 only as far as Rights::currentGlobalContext() goes, and where they are another site's, with the rights of
// both (SecurityManager::contextForWork). What the player's own content calls has none of its rights.
inline void enterSecurityContext(Player& player, SecurityContext* context) {
    Rights& rights = player.rights;
    SecurityContext* const current = rights.asker;
    if (!context || context == current) return;
    SecurityContext* caller = nullptr;
    if (current) {
        if (context->isClone && !player.scriptRun.settingUpGlobals) {
            caller = rights.currentGlobalContext();
            if (context->domainRecord() != current->domainRecord())
                return enterForeignLibrary(player, *context);
            if (current->version > 6) return;
        } else if (context->dataOnly) {
            return;
        }
    }
    rights = {context, caller};
}

// Runs native work with exactly these rights, whatever code asked for it. Null: with all rights; where that
// is meant, AllRights says so.
class ExactRights : private UnwindScope {
  public:
    ExactRights(Player& player, SecurityContext* context) : ExactRights(player, Unchanged()) {
        player.rights = {context};
    }
    ~ExactRights() override { giveBack(); }

  protected:
    struct Unchanged {};
    ExactRights(Player& player, Unchanged) : player_(player), saved_(player.rights) {}
    bool areNew() const { return player_.rights.asker != saved_.asker; }
    void giveBack() { player_.rights = saved_; }

  private:
    Player& player_;
    const Rights saved_;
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
    using ExactRights::areNew;
    using ExactRights::giveBack;  // it works for its caller all the same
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
