/*
 * Answers whether a movie may read what lies at a URL. checkLoadRequest() splits a request made
 * for several contexts into one check after another, settles what the sandbox, the scheme or the
 * movie's own site decides, and hands the rest to the PolicyFileManager. finishCheck() reports a
 * refusal before it calls onResolved(). checkMediaAccess() needs its result at once and so makes a
 * synchronous request, while checkLegacyDomainMatch() may leave the decision to the settings or
 * the user.
 */
#include "security/load_request.h"

#include <algorithm>
#include <cstring>

#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "security/policy_file_manager.h"
#include "security/security_manager.h"
#include "security/settings.h"

using enum DomainRecord::SandboxType;

namespace {

using Request = std::unique_ptr<LoadRequest>;

// Writes its answer into a local variable of checkMediaAccess(), so it must not outlive that call:
// being synchronous, it is dropped where another request would wait.
class MediaRequest final : public LoadRequest {
  public:
    MediaRequest(Player& player, SecurityContext& context, const char* url, AccessStatus& result)
        : LoadRequest(player, context, url), result_(result) {
        domainMode = kExactDomain;
        synchronous = true;
        targetAddress =
            player.securityManager->sites.nearbyAddressOf(player.resolveMovieUrl(url).host.text());
    }
    void onResolved(bool allowed) override {
        result_ = allowed ? AccessStatus::kAllowed : AccessStatus::kPolicyRefuses;
    }

  private:
    AccessStatus& result_;
};

using Askers = std::vector<SecurityContext*>;  // the request names who keeps them

// Of a request that is made for several.
class OneAsker final : public LoadRequest {
  public:
    static void ask(Request whole, Askers askers) {
        checkLoadRequest(std::make_unique<OneAsker>(std::move(whole), std::move(askers)));
    }
    // The base class is built before the members, so it still reads the whole request and the last
    // asker before the moves empty them.
    OneAsker(Request whole, Askers askers)
        : LoadRequest(whole->player, *askers.back(), whole->targetText.text()),
          whole_(std::move(whole)),
          askers_(std::move(askers)) {
        // Replaces the mode that the base chose for this asker, and the other defaults, by the
        // question as the whole request puts it.
        static_cast<LoadQuestion&>(*this) = *whole_;
    }
    // Works from the back of the list: of an owner and a caller, the caller is asked for first,
    // and the first refusal ends it. The whole request is then answered directly and not through
    // finishCheck(), which has already reported the refusal for this asker.
    void onResolved(bool allowed) override {
        static_cast<LoadQuestion&>(*whole_) = *this;  // with the address that has answered
        askers_.pop_back();
        if (allowed && !askers_.empty()) return ask(std::move(whole_), std::move(askers_));
        whole_->onResolved(allowed);
    }

  private:
    Request whole_;
    Askers askers_;
};

// Flattens nested contexts, owners before callers. One with a URL of its own counts as a single
// asker, even if it is for several.
void addAskers(SecurityContext& context, Askers& askers) {
    if (!context.isForSeveral() || context.url().hasText()) return askers.push_back(&context);
    addAskers(*context.owner, askers);
    addAskers(*context.caller, askers);
}

std::string hostOf(const CharBuffer& url) {
    UrlParts parts;
    return splitUrl(url.text(), parts) ? parts.host : "";
}

// Except under kSuperdomain, an "http:" movie is no site of its own for an "https:" target, even
// on the same host. A matching name is not enough either: the target's address must fit what is
// known of where that host lies.
bool isOwnSite(const LoadRequest& request) {
    const char *source = request.sourceUrl.text(), *target = request.targetUrl.text();
    const bool exact = request.domainMode != LoadRequest::kSuperdomain;
    return !(exact && isHttps(target) && !isHttps(source)) && sameDomain(source, target, exact) &&
           request.player.securityManager->sites.isAt(hostOf(request.targetUrl), request.targetAddress);
}

void askPolicyFiles(Request request) {
    PolicyFileManager& manager = *request->player.policyFileManager;
    manager.checkRequest(std::move(request));
}

}  // namespace

bool hasOriginScheme(const char* url) {
    constexpr const char* kSchemes[] = {"http://", "https://", "ftp://", "rtmp://"};
    return std::ranges::any_of(kSchemes, [&](const char* scheme) { return matchPrefixNoCase(url, scheme); });
}

bool parseXmlSocketUrl(const char* url, UrlParts& parts) {
    const char* rest = matchPrefixNoCase(url, "xmlsocket://");
    if (!rest || std::strpbrk(rest, "/?#@") || !splitUrl(url, parts)) return false;
    return parts.port >= 1 && parts.port <= 65535 &&
           (isValidHostName(parts.host) || IpAddress().parse(parts.host, true));
}

LoadRequest::LoadRequest(Player& player, SecurityContext& context, const char* target)
    : GCRootRegion(player.gc),
      player(player),
      context(context),
      sourceText(context.url().text),
      targetText(CharBuffer::fromCString(target)) {
    domainMode = context.usesExactDomain() ? kExactDomain : kExactOrAsk;
    Url::stripDefaultPort(context.urlRecord().text.text(), sourceUrl);
    Url::stripDefaultPort(target, targetUrl);
}

void finishCheck(Request request, bool allowed) {
    Player& player = request->player;
    // While the player closes, the request is destroyed here without an answer.
    if (player.lifetime.closing) return;
    if (!allowed) player.reportSandboxViolation(request->targetText.text(), request->sourceText.text());
    request->onResolved(allowed);
}

void checkLoadRequest(Request request) {
    UrlParts socket;
    if (const SecurityContext& several = request->context; several.isForSeveral()) {
        Askers askers;
        addAskers(request->context, askers);
        // What a movie reads is open to all whom it lets in, but it lets only some speak in its name.
        if (parseXmlSocketUrl(request->targetUrl.text(), socket) &&
            !several.caller->isTrustedBy(*several.owner)) {
            request->sourceText = askers.back()->url().text;
            return finishCheck(std::move(request), false);
        }
        // Each OneAsker comes back to this function with one context of the list. That context
        // gives a list of one, which goes on below, and so the recursion ends.
        if (askers.size() > 1) return OneAsker::ask(std::move(request), std::move(askers));
    }
    const DomainRecord::SandboxType sandbox = request->context.sandboxType();
    // Where such movies may not go, checkUrlNavigation() has stopped them.
    if (request->context.isTrusted() || sandbox == kLocalWithFile || sandbox == kLocalTrusted) {
        return finishCheck(std::move(request), true);
    }
    // As the transfer will resolve it: a ":" in a query makes no scheme, and "//host" is another site.
    const Url target = request->player.resolveMovieUrl(request->targetUrl.text());
    Url::stripDefaultPort(target.text.text(), request->targetUrl);
    canonicalHost(request->targetUrl);
    const char* url = request->targetUrl.text();
    if (parseXmlSocketUrl(url, socket)) return askPolicyFiles(std::move(request));
    if (!hasOriginScheme(url)) {
        // Worked out before the move, since url points into the request. An address without a
        // scheme passes; one with any other scheme is refused, unless a kLocalWithNetwork movie
        // asks for a local target.
        const bool allowed =
            !hasSchemeColon(url) || (sandbox == kLocalWithNetwork && target.scheme == Url::kLocal);
        return finishCheck(std::move(request), allowed);
    }
    // Only kRemote movies can skip the policy files for their own site; a kLocalWithNetwork movie
    // that gets this far needs them for every host.
    if (sandbox == kRemote && isOwnSite(*request)) return finishCheck(std::move(request), true);
    askPolicyFiles(std::move(request));
}

AccessStatus checkMediaAccess(Player& player, SecurityContext& context, const char* url) {
    if (context.isForSeveral()) {
        const AccessStatus first = checkMediaAccess(player, *context.owner, url);
        return first == AccessStatus::kAllowed ? checkMediaAccess(player, *context.caller, url) : first;
    }
    // Such a movie may show and play what lies on the disk, but not read it.
    const bool isLocal = player.resolveMovieUrl(url).scheme == Url::kLocal;
    if (isLocal && context.sandboxType() == kLocalWithNetwork) return AccessStatus::kLocalTargetRefused;
    // This value stands when the request is dropped unanswered, so the caller can tell a policy
    // that is not there yet from one that refuses.
    AccessStatus result = AccessStatus::kPolicyNotLoaded;
    checkLoadRequest(std::make_unique<MediaRequest>(player, context, url, result));
    return result;
}

bool checkLegacyDomainMatch(Request request) {
    Player& player = request->player;
    SecurityContext& context = request->context;
    DomainRecord& record = *context.domainRecord();
    const char *source = request->sourceUrl.text(), *target = request->targetUrl.text();
    // Moves the request away, so source and target, which point into it, must not be used after a
    // call.
    auto finish = [&](bool allowed) {
        finishCheck(std::move(request), allowed);
        return allowed;
    };
    const KnownSites& sites = player.securityManager->sites;
    const bool leadsInside = isNearby(request->targetAddress) &&
                             sites.nearbyAddressOf(hostOf(request->sourceUrl)).kind == IpAddress::kNone;
    if (player.lifetime.closing || leadsInside || context.sandboxType() == kLocalWithNetwork ||
        request->domainMode != LoadRequest::kExactOrAsk || !sameDomain(source, target, false)) {
        return finish(false);
    }
    const Configuration::Answer ruled = player.globals->config.legacyDomainMatching;
    if (ruled != Configuration::kAsk) return finish(ruled == Configuration::kAllow);
    // kRefused is 2 and kAllowed is 3, so this catches both final answers and lets kNotAsked and
    // kAsking through.
    if (record.legacyMatchingAnswer >= DomainRecord::kRefused) {
        return finish(record.legacyMatchingAnswer == DomainRecord::kAllowed);
    }
    if (record.legacyMatchingAnswer == DomainRecord::kAsking) {
        record.queueRequest(std::move(request));
        return true;
    }

    // Where only the scheme differs, the user must see it.
    std::string shownSource = domainOfUrl(source, true), shownTarget = domainOfUrl(target, true);
    if (isHttps(target) && !isHttps(source)) {
        shownSource.insert(0, source, std::strcspn(source, ":") + 1);
        shownTarget.insert(0, "https:");
    }
    player.logMessage(Player::kNotice, Message::kAskingUser, request->targetText.text(),
                      request->sourceText.text());
    // Queued before the question is put, because the answer may be there by the time
    // askLegacyDomainMatch() returns. The return value then tells a refusal from both consent and
    // a question still open.
    record.queueRequest(std::move(request));
    askLegacyDomainMatch(player, context, shownSource.c_str(), shownTarget.c_str());
    return record.legacyMatchingAnswer != DomainRecord::kRefused;
}
