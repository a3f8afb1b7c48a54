/*
 * Answers whether one context may use another, by sandbox types, allow lists and versions. A
 * context with a caller stands for two: as the asker, both its owner and its caller must pass,
 * while as the target of canAccessOther() one of them is enough. The relaxed check and those for
 * the stage owner fall back on canAccess(), and checkAccess() gives a status instead of a yes or
 * no and treats media apart.
 */
#include <algorithm>
#include <iterator>

#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "security/kept_apart.h"
#include "security/load_request.h"
#include "security/quiet_check.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

// Whose scripts may use whose objects.

using enum DomainRecord::SandboxType;

// Returns false in any case, so that a check can report and answer in one statement.
bool SecurityContext::refuse(Message reason, const SecurityContext& target) const {
    if (manager) manager->reportViolation(reason, url(), target.url());
    return false;
}

// Old movies compare superdomains among themselves.
const DomainRecord& SecurityContext::recordBeside(const SecurityContext& other) const {
    // The condition is the same from both sides, so two contexts that ask each other get records
    // of the same kind.
    return usesExactDomain() || other.usesExactDomain() ? *exactRecord : *record_;
}

bool SecurityContext::canAccessOneOf(SecurityContext& several) {
    if (manager) {
        // A refusal by the owner is not final, so it is asked for within a QuietCheck, whose scope
        // ends before the caller's turn.
        const QuietCheck quiet(manager->player);
        if (canAccess(several.owner)) return true;
    }
    return canAccess(several.caller);
}

bool SecurityContext::canAccessOther(SecurityContext* target) {
    if (!target) return false;
    // The asker is split up before the target, so both halves of the asker choose for themselves
    // which half of the target they can use.
    if (caller) return owner->canAccess(target) && caller->canAccess(target);
    if (target->caller) return canAccessOneOf(*target);
    if (target->forcedAccess != AccessStatus::kNone) return target->forcedAccess == AccessStatus::kAllowed;
    const DomainRecord &own = recordBeside(*target), &other = target->recordBeside(*this);
    // The user may want to trust the local one of the two.
    auto refuseLocal = [](SecurityContext& local, SecurityContext& second) {
        local.refuse(Message::kMovieNotAllowed, second);
        if (local.manager) local.manager->offerLocalTrust(local, second);
        return false;
    };

    if (&own == &other || isTrusted()) return true;
    if (target->isTrusted()) return refuse(Message::kInternalContent, *target);
    if (target->dataOnly || own.sandboxType == kLocalTrusted) return true;

    const auto from = own.sandboxType, to = other.sandboxType;
    if (from == kLocalWithFile && to == kRemote) return refuseLocal(*this, *target);
    if (areKeptApart(from, to) && from != kRemote) return refuse(Message::kMovieNotAllowed, *target);
    // The classes made for an image have its loader's version, but the rights of its site.
    const bool isOldMovie = target->version <= 5 && !(target->isClone && target->origin->dataOnly);
    // Two movies of versions up to 5 need no list. A target of version 8 or later is opened only
    // by its own list; up to 7 the list of its domain record counts as well.
    const bool allowed =
        (version >= 1 && version <= 5 && isOldMovie) ||
        (target->version > 7 ? own.isAllowedBy(other, {&target->allowList})
                             : own.isAllowedBy(other, {&target->allowList, &other.allowList}));
    if (!allowed) refuse(Message::kMovieNotAllowed, *target);
    // A remote asker gets this far even if the sandboxes are kept apart. Should the lists allow
    // it, the answer is still no, and the target is then passed as the local side.
    return allowed && areKeptApart(from, to) ? refuseLocal(*target, *this) : allowed;
}

bool SecurityContext::canAccessRelaxed(SecurityContext* target) {
    if (caller) return owner->canAccessRelaxed(target) && caller->canAccessRelaxed(target);
    // Without a target this is false before any of its fields are read, and canAccess() gives the
    // answer.
    const bool bothOld = target && !usesOrk2 && !target->usesOrk2 && version < 9 && target->version < 9;
    return (bothOld && !areKeptApart(*this, *target)) || canAccess(target);
}

bool SecurityContext::canAccessStageOwner() {
    return manager && canAccessRelaxed(manager->player.securityContextOfRoot());
}

bool SecurityContext::canAccessStageOwnerStrict() {
    if (caller) return owner->canAccessStageOwnerStrict() && caller->canAccessStageOwnerStrict();
    // This is the context of the root and hides the member of the same name.
    const SecurityContext* owner = manager ? manager->player.securityContextOfRoot() : nullptr;
    return !(owner && owner->usesOrk2 && !usesOrk2) && canAccessStageOwner();
}

// Where two movies play, one sees what the other does, by its size alone. An address can hand over a text.
bool SecurityContext::mayStart(const SecurityContext& loaded) const {
    if (caller) return owner->mayStart(loaded) && caller->mayStart(loaded);
    return !areKeptApart(*this, loaded) || refuse(Message::kMovieNotAllowed, loaded);
}

// Whoever lets in "*", or is as old as the asker, has named nobody.
bool SecurityContext::isTrustedBy(const SecurityContext& other) const {
    if (caller) return owner->isTrustedBy(other) && caller->isTrustedBy(other);
    if (other.caller) return isTrustedBy(*other.owner) && isTrustedBy(*other.caller);
    const DomainRecord &own = recordBeside(other), &its = other.recordBeside(*this);
    if (&own == &its || isTrusted() || own.sandboxType == kLocalTrusted) return true;
    AllowList named;
    for (const AllowList* list : {&other.allowList, &its.allowList})
        std::ranges::remove_copy_if(*list, std::back_inserter(named), &AllowListEntry::wildcard);
    // Sandboxes that are kept apart rule out trust even if a list names the asker.
    return !areKeptApart(own.sandboxType, its.sandboxType) && own.isAllowedBy(its, {&named});
}

AccessStatus SecurityContext::checkAccess(SecurityContext* target) {
    using enum AccessStatus;
    if (!target) return kDomainNotAllowed;
    if (caller) {
        const AccessStatus first = owner->checkAccess(target);
        // A refusal of the owner is handed on as it is; the caller is asked only after a yes.
        return first == kAllowed ? caller->checkAccess(target) : first;
    }
    AccessStatus status = target->forcedAccess;
    if (status == kNone) {
        // canAccessOther() can say yes to a target that is only data, so such a target has to pass
        // checkMediaAccess() here instead.
        if (!target->dataOnly) return canAccess(target) ? kAllowed : kDomainNotAllowed;
        if (!manager) return kPolicyRefuses;
        const ScopedSecurityWarnings once(manager->player, false);
        status = checkMediaAccess(manager->player, *this, target->url_.text.text());
    }
    // Only a forced status or one for media gets here; the answers of canAccess() have been
    // returned above.
    if (status != kAllowed && manager)
        manager->player.reportSandboxViolation(target->url().text.text(), url().text.text());
    return status;
}
