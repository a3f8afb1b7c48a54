#include "security/navigation.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>
#include <string_view>

#include "foundation/host_name.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "player/core/messages.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "security/asker.h"
#include "security/security_manager.h"

using enum DomainRecord::SandboxType;

namespace {

bool hasMalformedScheme(const char* url) {
    const size_t end = std::strcspn(url, ";=#/ ?:");
    return url[end] == ':' && std::any_of(url, url + end, [](unsigned char c) {
               return !(c < 128 && std::isalnum(c)) && c != '[' && c != '-';
           });
}

// The browser would reach the network with these, though the player cannot.
bool hasOtherNetworkScheme(const char* url) {
    constexpr const char* kSchemes[] = {
        "telnet:", "news:", "gopher:", "imap:", "nntp:", "snews:", "wais:", "pop3:", "rtsp:"};
    return std::ranges::any_of(kSchemes, [&](const char* scheme) { return matchPrefixNoCase(url, scheme); });
}

// Of services that could take a request for commands of their own.
bool hasBlockedPort(const Url& url) {
    constexpr int32_t kPorts[] = {1,   7,   9,   11,  13,  15,  17,  19,  20,  21,  22,   23,   25,  37,  42,
                                  43,  53,  77,  79,  87,  95,  101, 102, 103, 104, 109,  110,  111, 113, 115,
                                  117, 119, 123, 135, 139, 143, 179, 389, 465, 512, 513,  514,  515, 526, 530,
                                  531, 532, 540, 556, 563, 587, 601, 636, 993, 995, 2049, 4045, 6000};
    if (url.scheme == Url::kFtp && (url.port == 20 || url.port == 21)) return false;
    const bool usesNetwork =
        url.scheme == Url::kWeb || url.scheme == Url::kFtp || url.scheme == Url::kStreaming;
    return usesNetwork && std::ranges::binary_search(kPorts, url.port);
}

// Of links to calls, chats and the like, as pages have them. The browser asks before it starts a program.
bool isForProgram(const char* url) {
    constexpr const char* kSchemes[] = {
        "mailto:", "tel:", "callto:", "skype:", "aim:", "irc:", "news:", "webcal:", "rtsp:", "mms:"};
    return std::ranges::any_of(kSchemes, [&](const char* scheme) { return matchPrefixNoCase(url, scheme); });
}

// Pages open no others either: behind other schemes lie files, the browser's own pages and programs of the
// user.
bool isForPages(const Url& target) {
    return target.scheme == Url::kWeb || target.scheme == Url::kFtp || target.scheme == Url::kBareAddress ||
           isForProgram(target.text.text());
}

// Some mail programs put files of the user's into the letter that they begin. Which signs separate the
// fields, and whether they may be escaped, depends on the program.
bool asksForFilesInMail(const Url& target) {
    constexpr std::string_view kSeparators = "?&;,'\" \t\r\n";
    constexpr const char* kFields[] = {"attach", "insert"};  // "attachment", too
    if (!matchPrefixNoCase(target.text.text(), "mailto:")) return false;
    const std::string text = decodeEscapes(target.text.text());
    for (size_t end = text.find('='); end != text.npos; end = text.find('=', end + 1)) {
        const size_t before = text.find_last_of(kSeparators, end);
        const char* const name = &text[before == text.npos ? 0 : before + 1];
        if (std::ranges::any_of(kFields, [&](const char* field) { return matchPrefixNoCase(name, field); }))
            return true;
    }
    return false;
}

}  // namespace

AccessStatus checkUrlNavigation(const char* url, SecurityContext& context, Player& player,
                                NavigationKind kind) {
    using enum AccessStatus;
    if (!url) return kNone;
    if (context.isForSeveral()) {
        const AccessStatus first = checkUrlNavigation(url, *context.owner, player, kind);
        return first == kAllowed ? checkUrlNavigation(url, *context.caller, player, kind) : first;
    }
    auto refuse = [&](AccessStatus status, Message reason = Message::kNone) {
        player.reportSandboxViolation(url, context.urlRecord().text.text(), reason);
        return status;
    };
    const DomainRecord::SandboxType sandbox = context.sandboxType();
    if (!context.isTrusted() && player.permissions.allowNetworkingMode == Permissions::kNoNetworking) {
        return refuse(kNetworkingDisabled, Message::kNetworkingOff);
    }
    if (hasMalformedScheme(url)) return refuse(kForbiddenProtocol);
    if (sandbox == kLocalWithFile && hasOtherNetworkScheme(url)) return refuse(kNetworkRefused);
    if (isCommandTarget(url) && kind != NavigationKind::kWindow)
        return refuse(kBrowserScripting, Message::kNoBrowserScripts);

    const Url target = player.resolveMovieUrl(url);
    const bool leadsNowhere = !target.hasText() || *target.text.text() == '#';
    if (leadsNowhere) return kAllowed;  // it fails as what is missing
    const bool isLocal = target.scheme == Url::kLocal;
    // Another program might find a host where we see none, or another one.
    if (!isLocal && target.host.isEmpty()) return refuse(kForbiddenProtocol);
    const bool isFile = isLocal && (target.isLoadable() || matchPrefixNoCase(target.text.text(), "file:"));
    const bool opensPage = kind == NavigationKind::kWindow && !isFile && !isCommandTarget(url);
    if (opensPage && isFromNetwork(&context) && !isForPages(target)) return refuse(kForbiddenProtocol);
    if (opensPage && sandbox != kLocalTrusted && asksForFilesInMail(target))
        return refuse(kForbiddenProtocol);
    if (!target.isLoadable() && !isFile) {
        // The player loads none of these, but a browser does: "view-source:http:", "data:". A mail waits for
        // the user.
        const bool mayLeave =
            sandbox != kLocalWithFile || kind != NavigationKind::kWindow || matchPrefixNoCase(url, "mailto:");
        return mayLeave ? kAllowed : refuse(kNetworkRefused);
    }
    if (sandbox == kLocalTrusted) return kAllowed;
    if (hasBlockedPort(target)) return refuse(kForbiddenPort);

    if (sandbox == kLocalWithFile) {
        if (isLocal) return kAllowed;
        player.securityManager->askLocalTrust(context.url().text.text(), target.host.text(), false,
                                              context.version, 0);
        return refuse(kNetworkRefused, Message::kNoNetworkForFiles);
    }
    if (!isLocal) return kAllowed;
    if (sandbox == kRemote) return refuse(kLocalTargetRefused, Message::kNoFilesForSites);
    if (kind == NavigationKind::kMovie || kind == NavigationKind::kMedia) return kAllowed;
    return kind == NavigationKind::kOther ? kNone : refuse(kLocalTargetRefused);
}

Page pageOf(const char* url) {
    return isForProgram(url) ? Page::kForProgram : Page::kShown;
}

bool checkScriptAccess(Player& player, SecurityContext* context) {
    if (!context) return false;
    if (context->isTrusted()) return true;
    if (player.permissions.allowNetworkingMode != Permissions::kAllNetworking ||
        !player.permissions.allowScriptAccess)
        return false;
    if (context->sandboxType() != kLocalWithFile) return true;
    // No page surrounds this player, so nobody can say where the call would lead.
    player.securityManager->askLocalTrust(context->url().text.text(), "<unknown>", false, context->version,
                                          0);
    return false;
}
