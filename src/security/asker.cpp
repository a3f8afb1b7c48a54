#include "security/asker.h"

#include <algorithm>
#include <utility>

#include "foundation/strings/byte_text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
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

SecurityContext* guestServed(const Player& player, const SecurityContext& caller,
                             const SecurityContext& builtIn) {
    if (caller.exactRecord == builtIn.exactRecord) return nullptr;
    SecurityContext* const movie = player.securityManager->movieOf(*builtIn.exactRecord);
    return movie && player.securityManager->depthOf(caller) <= player.securityManager->depthOf(builtIn)
               ? movie
               : nullptr;
}

void askForGuest(Player& player, const SecurityContext& builtIn) {
    if (SecurityContext* const guest = guestServed(player, *player.rights.askingContext(), builtIn))
        player.rights.guestContext = guest;
}

SecurityContext* askerForPage(const Player& player) {
    SecurityContext *const caller = player.rights.currentGlobalContext(), *const guest =
                                                                              player.rights.guestContext;
    return guest && player.securityManager->depthOf(*caller) < player.securityManager->depthOf(*guest)
               ? guest
               : caller;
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
