/*
 * Decides on wishes that depend on who asks: each check weighs the asker's sandbox, the user's
 * latest action or the movie in the window. Most only answer, but takePage() also uses up what it
 * grants.
 */
#include "security/asker.h"

#include <algorithm>
#include <utility>

#include "foundation/strings/byte_text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "security/context.h"

bool isFromNetwork(const SecurityContext* asker) {
    return asker && !asker->isTrusted() && asker->sandboxType() == DomainRecord::kRemote;
}

bool mayActNow(const SecurityContext* asker, const UserAction& action) {
    return !isFromNetwork(asker) || action.isFor(asker);
}

bool mayHearKeys(const Player& player, SecurityContext* asker) {
    SecurityContext* const typedInto = player.input.lastKeyContext;
    // Without a context that was typed into there is nothing to protect, so even a null asker
    // hears the keys.
    return !typedInto || (asker && asker->canAccess(typedInto));
}

bool takePage(Player& player, const SecurityContext* asker, Page page) {
    const bool needsAction =
        isFromNetwork(asker) || (asker && asker->sandboxType() == DomainRecord::kLocalWithFile);
    if (!needsAction) return true;
    const bool isFirst = page == Page::kShown && asker == player.securityContextOfRoot() &&
                         std::exchange(player.permissions.allowFirstPage, false);
    // Both leaves are spent together: `isFirst` has been worked out before, so a first page opened
    // during a click uses up its exemption as well.
    return takePageOfAction(player, *asker) || isFirst;
}

bool mayCommand(const Player& player, SecurityContext* asker, const char* command) {
    constexpr const char* kOfWindow[] = {"quit", "fullscreen", "allowscale", "showmenu"};
    if (!asker) return true;
    SecurityContext* const window = player.securityContextOfRoot();
    if (!window || !asker->isTrustedBy(*window)) return false;
    // The sandbox of the window's movie counts here, not the asker's. If it is from the network,
    // "quit" passes and "exec" does not.
    return !isFromNetwork(window) ||
           std::ranges::any_of(kOfWindow, [&](const char* known) { return equalsNoCase(known, command); });
}
