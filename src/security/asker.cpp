#include "security/asker.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "foundation/strings/byte_text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

bool isFromNetwork(const SecurityContext* asker) {
    return asker && !asker->isTrusted() && asker->sandboxType() == DomainRecord::kRemote;
}

bool mayActNow(const SecurityContext* asker, const UserAction& action) {
    return !isFromNetwork(asker) || action.isFor(asker);
}

bool mayHearKeys(const Player& player, SecurityContext* asker) {
    SecurityContext* const typedInto = player.input.lastKeyContext;
    return !typedInto || (asker && asker->canAccess(typedInto));
}

// How deep the movies of a site lie in others: 0 in the window itself.
static int depthOf(const Player& player, const SecurityContext& ofSite) {
    int least = INT_MAX;  // it has none, any more
    for (const MovieThread* movie : player.loadedMovies) {
        const SecurityContext* const context = movie->securityContext;
        if (!context || context->dataOnly || context->exactRecord != ofSite.exactRecord) continue;
        int depth = 0;
        for (; movie->parentMovie; movie = movie->parentMovie) ++depth;
        least = std::min(least, depth + !movie->isRoot());
    }
    return least;
}

SecurityContext* guestServed(const Player& player, const SecurityContext& caller,
                             const SecurityContext& builtIn) {
    if (caller.exactRecord == builtIn.exactRecord) return nullptr;
    SecurityContext* const movie = player.securityManager->movieOf(*builtIn.exactRecord);
    return movie && depthOf(player, caller) <= depthOf(player, builtIn) ? movie : nullptr;
}

void askForGuest(Player& player, const SecurityContext& builtIn) {
    if (SecurityContext* const guest = guestServed(player, *player.rights.askingContext(), builtIn))
        player.rights.guestContext = guest;
}

SecurityContext* askerForPage(const Player& player) {
    SecurityContext *const caller = player.rights.currentGlobalContext(), *const guest =
                                                                              player.rights.guestContext;
    return guest && depthOf(player, *caller) < depthOf(player, *guest) ? guest : caller;
}

bool takePage(Player& player, const SecurityContext* asker, Page page) {
    const bool needsAction =
        isFromNetwork(asker) || (asker && asker->sandboxType() == DomainRecord::kLocalWithFile);
    if (!needsAction) return true;
    const bool isFirst = page == Page::kShown && asker == player.securityContextOfRoot() &&
                         std::exchange(player.permissions.allowFirstPage, false);
    return takePageOfAction(player, *asker) || isFirst;
}

bool mayCommand(const Player& player, SecurityContext* asker, const char* command) {
    constexpr const char* kOfWindow[] = {"quit", "fullscreen", "allowscale", "showmenu"};
    if (!asker) return true;
    SecurityContext* const window = player.securityContextOfRoot();
    if (!window || !asker->isTrustedBy(*window)) return false;
    return !isFromNetwork(window) ||
           std::ranges::any_of(kOfWindow, [&](const char* known) { return equalsNoCase(known, command); });
}
