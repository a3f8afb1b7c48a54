#pragma once

#include "security/context.h"

// A movie from the disk reads the user's files or uses the network. If the two kinds met, every file could
// leave: so whatever they allow, neither loads the other, reaches it or hears from it.

// Of two sandbox types.
constexpr bool areKeptApart(int a, int b) {
    using enum DomainRecord::SandboxType;
    return a != kLocalTrusted && b != kLocalTrusted && (a == kLocalWithFile) != (b == kLocalWithFile);
}

// Loaded media and the player's own content are kept from nobody.
inline bool areKeptApart(const SecurityContext& a, const SecurityContext& b) {
    if (b.isForSeveral()) return areKeptApart(a, *b.owner) || areKeptApart(a, *b.caller);
    if (a.isForSeveral()) return areKeptApart(b, a);
    const auto isMovie = [](const SecurityContext& each) { return !each.dataOnly && !each.isTrusted(); };
    return isMovie(a) && isMovie(b) && areKeptApart(a.sandboxType(), b.sandboxType());
}
