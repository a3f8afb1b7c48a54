#pragma once

#include "memory/unwind_scope.h"
#include "player/core/player.h"
#include "security/context.h"

// Settings of the player that hold for one operation; the old ones come back at the end of the scope.

// Makes the rights of `context` the player's, as for a call of code that belongs to it. The caller saves and
// restores the player's two contexts.
//
// Loaded media never take the place of a running movie. The built-in classes of the caller's own domain work
// with the caller's rights; up to version 6 only as far as Player::currentGlobalContext() goes.
inline void enterSecurityContext(Player& player, SecurityContext* context) {
    SecurityContext* const current = player.securityContext;
    if (context == current || !context) return;
    SecurityContext* caller = nullptr;
    if (current) {
        if (context->isClone && context->domainRecord() == current->domainRecord() &&
            !player.settingUpGlobals) {
            if (current->version > 6) return;
            caller = current;
        } else if (context->dataOnly) {
            return;
        }
    }
    player.securityContext = context;
    player.secondarySecurityContext = caller;
}

// Runs native work with exactly these rights, whatever code asked for it; null: with all rights.
class ScopedSecurityContext : private UnwindScope {
  public:
    explicit ScopedSecurityContext(Player& player, SecurityContext* context = nullptr)
        : ScopedSecurityContext(player, Unchanged()) {
        player.securityContext = context;
        player.secondarySecurityContext = nullptr;
    }
    ~ScopedSecurityContext() override {
        player_.securityContext = saved_;
        player_.secondarySecurityContext = savedSecond_;
    }

  protected:
    struct Unchanged {};
    ScopedSecurityContext(Player& player, Unchanged)
        : player_(player), saved_(player.securityContext), savedSecond_(player.secondarySecurityContext) {}

  private:
    Player& player_;
    SecurityContext *saved_, *savedSecond_;
};

// Around every call into a script, with the callee's context. Null changes nothing.
class SecurityContextScope final : private ScopedSecurityContext {
  public:
    SecurityContextScope(Player& player, SecurityContext* context)
        : ScopedSecurityContext(player, Unchanged()) {
        enterSecurityContext(player, context);
    }
};

template <bool Player::*flag>
class ScopedPlayerFlag final : private UnwindScope {
  public:
    ScopedPlayerFlag(Player& player, bool value) : player_(player), saved_(player.*flag) {
        player.*flag = value;
    }
    ~ScopedPlayerFlag() override { player_.*flag = saved_; }

  private:
    Player& player_;
    bool saved_;
};

// Off while several places are tried: whether refusals are logged, and whether the user is told of them.
using ScopedSecurityWarnings = ScopedPlayerFlag<&Player::reportSandboxViolations>;
using ScopedSecurityTrace = ScopedPlayerFlag<&Player::allowTrustPrompt>;
