#pragma once

#include "security/scoped_context.h"

// Around questions for rights of whose answer nobody has to be told.
struct QuietCheck {
    explicit QuietCheck(Player& player) : warnings(player, false), prompts(player, false) {}
    const ScopedSecurityWarnings warnings;
    const ScopedTrustPrompts prompts;
};
