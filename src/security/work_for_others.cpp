#include <algorithm>
#include <climits>

#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/quiet_check.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

// In whose name a function of one movie works when another one calls it.

static int depthOf(const Movie* movie) {
    int depth = 0;
    for (; movie->parentMovie; movie = movie->parentMovie) ++depth;
    return depth + !movie->isRoot();
}

int SecurityManager::depthOf(const SecurityContext& ofSite) const {
    int least = INT_MAX;  // stays where the site has no movie any more
    for (const Movie* movie : player.loadedMovies) {
        const SecurityContext* const context = movie->securityContext;
        if (context && !context->dataOnly && context->exactRecord == ofSite.exactRecord)
            least = std::min(least, ::depthOf(movie));
    }
    return least;
}

bool SecurityManager::liesNoHigher(const SecurityContext& owner, const SecurityContext& caller) const {
    return caller.isForSeveral() ? liesNoHigher(owner, *caller.owner) && liesNoHigher(owner, *caller.caller)
                                 : depthOf(caller) <= depthOf(owner);
}

// A movie counts for as long as anything of it is left.
SecurityContext* SecurityManager::openMovieOf(const DomainRecord& site, SecurityContext& caller) const {
    const QuietCheck quiet(player);
    const auto found = std::ranges::find_if(contexts_, [&](SecurityContext* context) {
        return context->domainRecord() == &site && !context->dataOnly && !context->isClone &&
               caller.canAccess(context);
    });
    return found == contexts_.end() ? nullptr : *found;
}

SecurityContext* SecurityManager::contextForWork(SecurityContext& owner, SecurityContext& caller) {
    // The caller asks for that site already: for its older movies, which share their classes with its
    // neighbours, or for its newer ones.
    if (caller.asks(*owner.domainRecord()) || caller.asks(*owner.exactRecord)) return &caller;
    if (caller.isTrusted()) return &owner;  // the player lends its rights to nobody
    if (latestWork_.owner == &owner && latestWork_.caller == &caller) return latestWork_.context;
    if (!owner.domainRecord()->hasSentCode && !owner.isTrusted()) return &caller;  // a site of images only

    // A movie that is open to its callers asks alone: what it reads is theirs anyway. One that the user
    // trusts may read whatever its caller may, and does so in his name.
    SecurityContext *const open = openMovieOf(*owner.domainRecord(), caller), *const first =
                                                                                  open ? open : &owner;
    const bool isNamed = !caller.isForSeveral() || caller.url().hasText();
    const SecurityContext* name = isNamed && liesNoHigher(owner, caller) ? open : nullptr;
    if (owner.sandboxType() == DomainRecord::kLocalTrusted && !caller.isForSeveral()) name = &caller;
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

SecurityContext* SecurityManager::everybody(SecurityContext& owner, SecurityContext& caller) {
    if (!owner.isClone && owner.exactRecord == caller.exactRecord) return &caller;
    if (!owner.isForSeveral()) return contextForWork(owner, caller);
    SecurityContext* const first = everybody(*owner.caller, caller);
    return first ? everybody(*owner.owner, *first) : nullptr;
}

void askAlso(Player& player, SecurityContext* other) {
    SecurityContext* const caller = player.rights.asker;
    if (!caller || !other || other->dataOnly) return;
    SecurityContext* const both = player.securityManager->everybody(*other, *caller);
    if (!both) player.scriptRun.abortScripts = true;
    if (both && both != caller) player.rights = {both};
}
