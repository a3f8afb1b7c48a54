/*
 * Compares who can get at two movies: the guests of `movie` are its site, its allow list and, up
 * to version 7, the lists of its records, and each guest must find an entry among what `other` has
 * open. A special context, or a difference in sandbox or in security, gives false at once.
 */
#include "security/as_closed.h"

#include <algorithm>
#include <iterator>

#include "security/context.h"

// The older a movie is, the more others may use it unasked, and up to version 7 the movies of a site let
// others in together.
bool isAsClosedAs(const SecurityContext& movie, const SecurityContext& other) {
    const DomainRecord &own = *movie.exactRecord, &its = *other.exactRecord;
    const bool isPlainMovie = !movie.isClone && !movie.dataOnly && !movie.isForSeveral() &&
                              !other.isForSeveral() && movie.forcedAccess == AccessStatus::kNone;
    if (!isPlainMovie || own.sandboxType != its.sandboxType || own.secure != its.secure) return false;

    AllowList open = other.allowList;
    open.push_back({.domain = its.name});
    const AllowList& forOldOnes = other.domainRecord()->allowList;
    if (other.version <= 7) {
        // At version 7 both lists are of one record and all entries pass; below that, an entry
        // must stand in the legacy record's list too, if there is one.
        std::ranges::copy_if(its.allowList, std::back_inserter(open), [&](const AllowListEntry& each) {
            return std::ranges::find(forOldOnes, each) != forOldOnes.end();
        });
    }
    const auto letsIn = [&](const AllowListEntry& guest) {
        return std::ranges::any_of(open, [&](const AllowListEntry& each) {
            const bool isMeant = each.wildcard || (!guest.wildcard && each.domain == guest.domain);
            return isMeant && (each.insecure || !guest.insecure || !its.secure);
        });
    };
    const auto letsAllIn = [&](const AllowList& guests) { return std::ranges::all_of(guests, letsIn); };
    const bool isNoOlder = movie.usesExactDomain() || movie.version >= other.version;
    // Unless trusted, a version 6 movie passes against a version 8 one only if that has a
    // wildcard, an insecure one if its site is secure.
    return (isNoOlder || letsIn({.wildcard = true, .domain = {}, .insecure = its.secure})) &&
           letsIn({.domain = own.name}) && letsAllIn(movie.allowList) &&
           (movie.version > 7 || (letsAllIn(own.allowList) && letsAllIn(movie.domainRecord()->allowList)));
}
