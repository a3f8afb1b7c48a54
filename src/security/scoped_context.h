#pragma once

#include "memory/unwind_scope.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "security/context.h"

// Settings of the player that hold for one operation; the old ones come back at the end of the scope.

// From now on the running code also works for that movie (SecurityManager::everybody). Null or an image adds
// nobody.
void askAlso(Player& player, SecurityContext* other);

// Makes the rights of `context` the player's, as for a call of code that belongs to it. The caller saves and
// restores the player's.
//
// Loaded media never take the place of a running movie. Built-in classes work for their caller: where they
// are another site's, with the rights of both. What the player's own content calls has none of its rights.
inline void enterSecurityContext(Player& player, SecurityContext* context) {
    Rights& rights = player.rights;
    SecurityContext* const current = rights.asker;
    if (!context || context == current) return;
    if (current && context->dataOnly) return;
    if (current && context->isClone && !player.scriptRun.settingUpGlobals) return askAlso(player, context);
    rights = {context};
}

// Changes no rights, but gives back those that were there: what askAlso() adds holds until then.
class SavedRights : private UnwindScope {
  public:
    explicit SavedRights(Player& player) : player_(player), saved_(player.rights) {}
    ~SavedRights() override { player_.rights = saved_; }

  private:
    Player& player_;
    const Rights saved_;
};

// Runs native work with exactly these rights, whatever code asked for it. Null: with all rights; where that
// is meant, AllRights says so.
class ExactRights : private SavedRights {
  public:
    ExactRights(Player& player, SecurityContext* context) : SavedRights(player) { player.rights = {context}; }
};

// Runs the player's own work, which may do everything.
class AllRights final : private ExactRights {
  public:
    explicit AllRights(Player& player) : ExactRights(player, nullptr) {}
};

// Around every call into a script: enters the callee's rights as enterSecurityContext() rules, which may
// leave the caller's. Null changes nothing.
class CalleeRights final : private SavedRights {
  public:
    CalleeRights(Player& player, SecurityContext* context) : SavedRights(player) {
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
struct ScopedTrustPrompts final : ScopedFlag {
    ScopedTrustPrompts(Player& player, bool value) : ScopedFlag(player.permissions.allowTrustPrompt, value) {}
};
