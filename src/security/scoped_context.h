#pragma once

#include "memory/unwind_scope.h"
#include "player/core/player.h"
#include "security/context.h"

// Runs native work with other rights than those of the code that asked for it; null: with all rights. The old
// ones come back at the end of the scope.
class ScopedSecurityContext final : private UnwindScope {
  public:
    explicit ScopedSecurityContext(Player& player, SecurityContext* context = nullptr)
        : player_(player), saved_(player.securityContext), savedSecond_(player.secondarySecurityContext) {
        player.securityContext = context;
        player.secondarySecurityContext = nullptr;
    }
    ~ScopedSecurityContext() override {
        player_.securityContext = saved_;
        player_.secondarySecurityContext = savedSecond_;
    }

  private:
    Player& player_;
    SecurityContext *saved_, *savedSecond_;
};
