/*
 * Gives each site a name in an exact and a shorter form, and compares records by the form that
 * suits them. On that rest the allow lists and the matching of addresses. A record also holds back
 * loads while a question about its site is open, and decide() lets them all go on with one answer.
 */
#include "security/domain_record.h"

#include <utility>

#include "foundation/host_name.h"
#include "foundation/strings/byte_text.h"
#include "player/core/messages.h"
#include "security/load_request.h"
#include "security/security_manager.h"

bool isHttps(const char* url) {
    return matchPrefixNoCase(url, "https:");
}

DomainName DomainName::ofUrl(const Url& url) {
    // An address without a host, or with a scheme that has no origin, gets an empty name, which
    // matches() never accepts.
    if (url.host.isEmpty() || !(hasOriginScheme(url.text.text()) || url.scheme == Url::kBareAddress))
        return {};
    std::string host = url.host.text();
    lowercaseAscii(host.data());
    return {domainOfHost(host, true), domainOfHost(host, false)};
}

DomainRecord::DomainRecord(SecurityManager* manager, const Url& url, SandboxType sandboxType, bool exact)
    : sandboxType(sandboxType),
      url(url),
      name(DomainName::ofUrl(url)),
      exact(exact),
      secure(isHttps(url.text.text())),
      manager(manager),
      legacyExactSettings(exact) {}

DomainRecord::~DomainRecord() {
    if (manager) manager->unregisterRecord(this);
}

bool DomainRecord::matches(const DomainName& other) const {
    // Testing for the empty name keeps two addresses without a site from passing as the same one.
    return !other.exact.empty() &&
           (exact ? name.exact == other.exact : name.superdomain == other.superdomain);
}

bool DomainRecord::matchesUrl(const Url& other) const {
    if (trusted) return false;
    // Local addresses have no site to compare, so a local record matches every local one.
    return url.scheme == Url::kLocal ? other.scheme == Url::kLocal : matches(DomainName::ofUrl(other));
}

bool DomainRecord::isAllowedBy(const DomainRecord& target,
                               std::initializer_list<const AllowList*> lists) const {
    if (this == &target || trusted) return true;
    if (!target.trusted) {
        // What came by a secure way may use the rest of its site, but not the other way round.
        if (exact && secure && matches(target.name)) return true;
        const bool needsInsecure = exact && target.secure && !secure;
        for (const AllowList* list : lists) {
            for (const AllowListEntry& entry : *list) {
                // If an http page asks for an https site, even a wildcard counts only when its
                // entry has `insecure` set. This holds for exact records only.
                if (needsInsecure && !entry.insecure) continue;
                // A named domain lets in only content from the network; a local movie needs the
                // wildcard.
                if (entry.wildcard || (sandboxType == kRemote && matches(entry.domain))) return true;
            }
        }
    }
    return false;
}

void DomainRecord::queueRequest(std::unique_ptr<LoadRequest> request) {
    pendingRequests.push_back(std::move(request));
    legacyMatchingAnswer = kAsking;
}

void DomainRecord::decide(bool allowed) {
    legacyMatchingAnswer = allowed ? kAllowed : kRefused;
    // The queue is emptied before the first request goes on, so one that is queued meanwhile does
    // not disturb the loop and waits for the next answer.
    for (auto& request : std::exchange(pendingRequests, {})) finishCheck(std::move(request), allowed);
}
