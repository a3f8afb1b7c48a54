#include <algorithm>
#include <climits>

#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "security/quiet_check.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

// In whose name a function works that one movie has and another one calls.

int SecurityManager::depthOf(const SecurityContext& ofSite) const {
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

bool SecurityManager::liesNoHigher(const SecurityContext& owner, const SecurityContext& caller) const {
    return caller.isForSeveral() ? liesNoHigher(owner, *caller.owner) && liesNoHigher(owner, *caller.caller)
                                 : depthOf(caller) <= depthOf(owner);
}

// A movie that is open to its callers: what it reads is theirs anyway. One that the user trusts may read
// whatever its caller may, and does so in his name.
SecurityContext* SecurityManager::nameForWork(SecurityContext& owner, SecurityContext& caller) const {
    if (owner.sandboxType() == DomainRecord::kLocalTrusted && !caller.isForSeveral()) return &caller;
    if ((caller.isForSeveral() && !caller.url().hasText()) || !liesNoHigher(owner, caller)) return nullptr;
    const QuietCheck quiet(player);
    const auto found = std::ranges::find_if(player.loadedMovies, [&](const MovieThread* movie) {
        SecurityContext* const context = movie->securityContext;
        return context && !context->dataOnly && context->domainRecord() == owner.domainRecord() &&
               caller.canAccess(context);
    });
    return found == player.loadedMovies.end() ? nullptr : (*found)->securityContext.get();
}

SecurityContext* SecurityManager::contextForWork(SecurityContext& owner, SecurityContext& caller) {
    // A site's older movies share their classes with its neighbours, its newer ones are its own.
    if (caller.asks(*owner.domainRecord()) || caller.exactRecord == owner.domainRecord()) return &caller;
    if (caller.isTrusted()) return &owner;  // the player lends its rights to nobody
    if (latestWork_.owner == &owner && latestWork_.caller == &caller) return latestWork_.context;
    if (!movieOf(*owner.exactRecord)) return &caller;  // it has sent only images, which have no code

    SecurityContext *const name = nameForWork(owner, caller), *const first =
                                                                  name && name != &caller ? name : &owner;
    const auto known = std::ranges::find_if(contexts_, [&](const SecurityContext* context) {
        return context->owner == first && context->caller == &caller && context->url_.hasText() == !!name;
    });
    SecurityContext* context = known == contexts_.end() ? nullptr : *known;
    if (!context) {
        Url nowhere;
        nowhere.scheme = Url::kWeb;
        const Url& url = name ? name->url_ : nowhere;
        const auto sandbox = std::min(owner.sandboxType(), caller.sandboxType());
        DomainRecord* const record = gcNew<DomainRecord>(player.gc, 0, nullptr, url, sandbox, true);
        context = add(url, first->version, first->usesOrk2, record, nullptr);
        if (!context) return nullptr;
        context->owner = first;
        context->caller = &caller;
    }
    latestWork_ = {&owner, &caller, context};
    return context;
}

void enterForeignLibrary(Player& player, SecurityContext& builtIn) {
    SecurityContext* const caller = player.rights.currentGlobalContext();
    SecurityContext* const both = player.securityManager->contextForWork(builtIn, *caller);
    if (!both) player.scriptRun.abortScripts = true;
    if (both && both != caller) player.rights = {both};
}
