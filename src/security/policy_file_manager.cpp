/*
 * Decides whether a movie's request to another site is granted, and adds policy files as requests
 * need them. A request enters at checkRequest and goes on to decide, where it is granted, refused
 * or left in the waitingRequests of one pending file; checkWaiting later sends it down the same
 * path again. All steps share policies_, where failed files stay for a while so that a recheck
 * does not load them anew. Addresses are compared as text, so they must have gone through
 * splitPolicyUrl.
 */
#include "security/policy_file_manager.h"

#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "security/navigation.h"
#include "security/security_manager.h"

namespace {

bool isSocket(const UrlParts& url) {
    return url.scheme == "xmlsocket";
}

// To some a "%2F" or a backslash is a "/" like others, so that "..%2Fsecret" leads out of a folder.
std::string asServersReadIt(const std::string& path) {
    // Decoding comes first, as "%5C" yields a backslash, and dot segments are resolved last:
    // "/data/..%2Fsecret" becomes "/data/../secret" and then "/secret".
    std::string plain = decodeEscapes(path);
    std::ranges::replace(plain, '\\', '/');
    return resolveDotSegments(plain);
}

bool covers(const PolicyFile& file, const LoadRequest& request, const UrlParts& target) {
    if (isSocket(target) != (file.schemeKind() == PolicyFile::kSocket)) return false;
    if (isSocket(target)) {
        // Ports are not compared here; grantsAccess tests the wanted one against each grant.
        return file.host == target.host &&
               (file.address.kind == IpAddress::kNone || file.address == request.targetAddress);
    }
    // A pending file without an address may still turn out to come from the request's machine, so
    // it is worth waiting for.
    const bool mayComeFromThere = file.isPending() && file.address.kind == IpAddress::kNone;
    if (request.targetAddress.kind != IpAddress::kNone && file.address != request.targetAddress &&
        !mayComeFromThere)
        return false;
    UrlParts place = target, folder;
    if (!splitUrl(policyDirectoryOf(file.finalUrl).c_str(), folder)) return false;
    place.query.clear();
    place.path += '/';
    const auto isInside = [&] { return matchPrefixNoCase(place.joined().c_str(), folder.joined().c_str()); };
    if (!isInside()) return false;
    // The target must lie inside in both readings. The folder is converted too, or escapes in its
    // own name would no longer match.
    for (UrlParts* const each : {&place, &folder}) each->path = asServersReadIt(each->path);
    return isInside();
}

PolicyFile::AskingSite askingSiteOf(const LoadRequest& request) {
    const char* source = request.sourceUrl.text();
    const bool isLocal = request.context.sandboxType() == DomainRecord::kLocalWithNetwork;
    // As an asker's domain "*" is matched by no pattern but "*", so a grant to a named domain does
    // not admit a local movie.
    return {isLocal ? "*" : domainOfUrl(source, true), !isHttps(source)};
}

void log(const LoadRequest& request, Player::MessageKind kind, Message message, const char* file = nullptr) {
    request.player.logPolicyFile(kind, message, request.targetText.text(), request.sourceText.text(), file);
}

}  // namespace

// --- Addresses

bool splitPolicyUrl(const char* url, UrlParts& parts) {
    if (!splitUrl(url, parts)) return false;
    parts.user.clear();
    parts.fragment.clear();
    lowercaseAscii(parts.host.data());
    if ((parts.scheme == "http" && parts.port == 80) || (parts.scheme == "https" && parts.port == 443))
        parts.port = -1;
    return true;
}

std::string masterPolicyUrl(UrlParts url) {
    url.path = "/crossdomain.xml";
    url.query.clear();
    return url.joined();
}

std::string policyDirectoryOf(const std::string& url) {
    return url.substr(0, url.rfind('/', url.find('?')) + 1);
}

// --- The files

PolicyFileManager::File PolicyFileManager::add(DomainRecord& record, const std::string& url, bool named) {
    File file(new PolicyFile(player_, record, url));
    UrlParts parts;
    file->isMaster = splitUrl(url.c_str(), parts) && url == masterPolicyUrl(parts);
    file->fromLoadPolicyFile = named;
    // Placed in front, so that findByUrl meets the newest file of an address first. The load
    // starts in serviceAll.
    policies_.insert(policies_.begin(), file);
    return file;
}

PolicyFileManager::File PolicyFileManager::findByUrl(const std::string& url) const {
    for (const File& file : policies_) {
        if (file->url == url || file->finalUrl == url) return file;
    }
    return nullptr;
}

void PolicyFileManager::addPolicyFileUrl(const char* url, SecurityContext& context) {
    UrlParts parts;
    if (parseXmlSocketUrl(url, parts) && splitPolicyUrl(url, parts)) {
        auto sameHost = [&](const UrlParts& known) { return known.host == parts.host; };
        if (std::ranges::none_of(socketPolicyUrls_, sameHost)) socketPolicyUrls_.push_back(parts);
        return;
    }
    if (!hasOriginScheme(url) || !splitPolicyUrl(url, parts) || findByUrl(parts.joined())) return;
    if (checkUrlNavigation(url, context, player_, NavigationKind::kData) != AccessStatus::kAllowed) return;
    if (DomainRecord* record = player_.securityManager->domainRecordForHost(url))
        add(*record, parts.joined(), true);
}

void PolicyFileManager::serviceAll() {
    // A copy is walked because a step may change policies_; its shares also keep the files alive
    // until the loop ends.
    for (const File& file : std::vector(policies_)) {
        if (player_.lifetime.closing) return;
        if (file->schemeKind() == PolicyFile::kSocket) {
            serviceSocketFile(file);
        } else if (file->state == PolicyFile::kNew) {
            startHttpLoad(file);
        }
    }
}

void PolicyFileManager::clear() {
    policies_.clear();
    httpMetaPolicies.clear();
    socketPolicyUrls_.clear();
}

// --- Requests

void PolicyFileManager::checkWaiting(File file) {
    // A request may come to wait at this same file again, so the list is emptied before the loop.
    // The share held by value keeps the file alive if a check drops it from policies_.
    for (Request& request : std::exchange(file->waitingRequests, {})) checkRequest(std::move(request));
}

void PolicyFileManager::checkRequest(Request request) {
    constexpr int32_t kFailureKept = 9999;  // milliseconds
    const bool first = std::exchange(request->firstCheck, false);
    if (first && !request->quiet && request->needsDataAccess)
        log(*request, Player::kInformation, Message::kPolicyWantsData);
    if (first && !request->quiet && request->sendsHeaders)
        log(*request, Player::kInformation, Message::kPolicyWantsHeaders);
    // A fresh failure must survive this: the requests that waited for it are checked again now,
    // and without it decide would order the same file anew. After about ten seconds it is dropped,
    // and a new request may try again.
    std::erase_if(policies_, [](const File& file) {
        return file->state == PolicyFile::kFailed && millisecondsSince(file->since) > kFailureKept;
    });

    UrlParts target;
    DomainRecord* record = nullptr;
    if (splitPolicyUrl(request->targetUrl.text(), target)) {
        const std::string site = isSocket(target) ? "http://" + target.host : target.joined();
        record = player_.securityManager->domainRecordForHost(site.c_str());
    }
    // An empty header list would pass the header test of any grant, so a request that sends
    // headers but names none is refused at once.
    if (!record || (request->sendsHeaders && request->headers.empty()))
        return finishCheck(std::move(request), false);
    // Done at the first check only. At a recheck it could drop the file just waited for and load
    // it over and over.
    if (!isSocket(target) && first && !request->synchronous) forgetOtherPlaces(*request, *record, target);
    if (isSocket(target)) {
        const File master = prepareSocketFiles(*request, *record, target.host, first);
        if (master->isPending()) {
            // A synchronous request cannot wait, and is dropped here without finishCheck.
            if (!request->synchronous) master->waitingRequests.push_back(std::move(request));
            return;
        }
    }
    decide(std::move(request), *record, target);
}

// What a host has said from another address is nothing about the machine that answers to its name now.
void PolicyFileManager::forgetOtherPlaces(const LoadRequest& request, const DomainRecord& record,
                                          const UrlParts& target) {
    if (request.targetAddress.kind == IpAddress::kNone) return;
    const auto isOther = [&](const File& file) {
        // Pending files stay, because requests may be waiting in them.
        return &file->record == &record && file->schemeKind() != PolicyFile::kSocket && !file->isPending() &&
               file->address != request.targetAddress;
    };
    // The meta-policy learned from the other machine goes with its files, so that the next file
    // sets it afresh.
    if (std::erase_if(policies_, isOther)) httpMetaPolicies.erase(masterPolicyUrl(target));
}

// One file may grant the data and another the headers.
void PolicyFileManager::decide(Request request, DomainRecord& record, const UrlParts& target) {
    const PolicyFile::AskingSite asker = askingSiteOf(*request);
    const bool socket = isSocket(target);
    bool needsAccess = socket || request->needsDataAccess, needsHeaders = !socket && request->sendsHeaders;
    bool loadedFileRefused = false;
    File pending;
    for (const File& file : policies_) {
        if (!covers(*file, *request, target)) continue;
        if (file->isPending()) pending = file;
        if (file->state != PolicyFile::kAccepted) continue;
        if (file->grantsAccess(PolicyFile::kAccess, asker, {}, socket ? target.port : 0)) needsAccess = false;
        if (file->grantsAccess(PolicyFile::kHeaders, asker, request->headers, 0)) needsHeaders = false;
        if (!needsAccess && !needsHeaders) {
            if (!socket) request->targetAddress = file->address;
            if (!request->quiet)
                log(*request, Player::kInformation, Message::kPolicyGranted, file->finalUrl.c_str());
            // The answer may run scripts that change policies_, so the loop must not go on after
            // it.
            return finishCheck(std::move(request), true);
        }
        loadedFileRefused = true;
    }

    // A file in any state counts, even a failed one: it shows that this address has been tried
    // already.
    const File lookedFor = socket ? findSocketFile(target.host, target.port, request->targetAddress)
                                  : findByUrl(masterPolicyUrl(target));
    if (request->synchronous) {
        if (!pending && lookedFor) refuse(std::move(request), target, true);
        return;
    }
    // A socket's own port is asked only if the host's meta-policy is kAll, while over HTTP only
    // kNoFile rules out the master file.
    const bool mayLoad = socket ? record.socketMetaPolicy.value == MetaPolicy::kAll
                                : httpMetaPolicies[masterPolicyUrl(target)].value != MetaPolicy::kNoFile;
    if (!pending && !lookedFor && mayLoad) {
        pending = socket ? addSocketFile(record, target.host, target.port, request->targetAddress, false)
                         : add(record, masterPolicyUrl(target), false);
    }
    if (!pending) return refuse(std::move(request), target, loadedFileRefused);
    pending->waitingRequests.push_back(std::move(request));
}

void PolicyFileManager::refuse(Request request, const UrlParts& target, bool byLoadedFile) {
    if (isSocket(target) && request->targetAddress.kind == IpAddress::kNone) {
        log(*request, Player::kError, Message::kPolicyUnreachable);
    } else if (isSocket(target) && target.port > 1023 && askingSiteOf(*request).domain == target.host) {
        log(*request, Player::kError, Message::kPolicyOwnHostNeedsPolicy);
    } else if (byLoadedFile) {
        log(*request, Player::kError, Message::kPolicyNotGranted);
    } else {
        // Both texts are copied because the request is given away on the next line, and the
        // message after it still needs them.
        const CharBuffer targetText = request->targetText, sourceText = request->sourceText;
        if (checkLegacyDomainMatch(std::move(request))) return;
        return player_.logPolicyFile(Player::kError, Message::kPolicyNotGranted, targetText.text(),
                                     sourceText.text());
    }
    finishCheck(std::move(request), false);
}
