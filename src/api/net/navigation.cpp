// Requests whose answers no script sees.

#include "api/net/navigation.natives.h"

#include "api/integration/toplevel.h"
#include "api/net/url_request.h"
#include "foundation/strings/byte_text.h"
#include "net/io/content_request.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "security/asker.h"
#include "security/navigation.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Takes in each piece of an answer and drops it, so the request can run to its end without a
// script hearing of it.
class IgnoredAnswer final : public LoadTarget {
  public:
    explicit IgnoredAnswer(GC* gc) : LoadTarget(gc, NavigationKind::kData, false) {}

    bool onProgress(const uint8_t*, uint32_t) override { return true; }
    void onEnd(bool) override {}
};

// Compares without regard to case, and no name at all counts as the page's own window: "" and
// "_TOP" match, "_blank" does not.
bool namesHostPage(const char* window) {
    return std::ranges::any_of(std::array{"", "_self", "_parent", "_top"},
                               [&](const char* own) { return equalsNoCase(window, own); });
}

// Looks at the text as the script gave it, before a request is made of it. A missing URL counts as
// empty text and passes here.
void refuseLinkFunction(PlayerToplevel& top, const URLRequestObject& request) {
    Unwound<std::string> url(request.url ? request.url->toUTF8() : "");
    if (matchPrefixNoCase(url->c_str(), "asfunction:"))
        top.throwSecurityError(ErrorId::kAsFunctionUrl, url->c_str());
}

void checkPageAccess(PlayerToplevel& top, const UrlRequest& request) {
    const char *url = request.url.text(), *window = request.target.text(), *caller = urlOf(*request.asker);
    const bool scripts = isCommandTarget(url);
    // Access is asked for in two cases: a script URL in any window, or any URL in the host page's
    // own windows. An ordinary address for "_blank" returns before `checkScriptAccess` is called.
    if ((!scripts && !namesHostPage(window)) || checkScriptAccess(top.player(), request.asker)) return;

    constexpr const char *kContainer = "<unknown>", *kAccess = "never";
    OrkCore& core = top.core();
    const ErrorId id = scripts ? ErrorId::kSandboxScriptUrl : ErrorId::kSandboxNavigateWindow;
    // The two messages differ in their values: the one about windows has the window's name in
    // second place, so the lists cannot be shared.
    String* message = scripts ? core.formatErrorMessage(id, {caller, kContainer, kAccess, url})
                              : core.formatErrorMessage(id, {caller, window, kContainer, kAccess, url});
    core.throwErrorMessage(top.builtinClass(CoreClass::kSecurityError), id, message);
}

}  // namespace

void NavigationNatives::navigateToURL(NativeCall& call, ScriptObject*, URLRequestObject* request,
                                      String* window) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Player& player = top.player();
    top.checkNullArgument(request, "request");
    // Stricter than the check for local connections: any mode but full networking is refused here.
    if (player.permissions.allowNetworkingMode != Permissions::kAllNetworking) {
        top.throwSecurityError(AccessStatus::kNetworkingDisabled, "navigateToURL",
                               urlOf(top.currentSecurityContext()), "");
    }
    request->refuseDigest();
    refuseLinkFunction(top, *request);

    Unwound<std::unique_ptr<UrlRequest>> made(
        request->makeRequest(NavigationKind::kWindow, "navigateToURL", &askerOf(call)));
    (*made)->target.assign(window ? window->toUTF8().c_str() : "_blank");
    // Reads the asker and the target from the request, so the target must be set before this.
    checkPageAccess(top, **made);
    const SecurityContext& caller = *(*made)->asker;
    const bool isPage = !isCommandTarget((*made)->url.text());
    // The order of the test matters: `takePage` is not asked for script URLs, which open no page.
    if (isPage && !takePage(player, &caller, pageOf((*made)->url.text())))
        top.throwSecurityError(AccessStatus::kNeedsUserAction, "navigateToURL", urlOf(caller), "");
    (*made)->hasPage = isPage;
    // The request is moved away here, so the error takes the URL from the script's object instead.
    if (!submitPageRequest(player, std::move(*made)))
        top.throwIOError(ErrorId::kNavigationFailed, request->url);
}

void NavigationNatives::sendToURL(NativeCall& call, ScriptObject*, URLRequestObject* request) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(request, "request");
    request->refuseDigest();
    std::unique_ptr<UrlRequest> made = request->makeRequest(NavigationKind::kData, "sendToURL");
    // The target is attached while the request is still owned here; the next line gives up the
    // pointer to the player.
    made->loadTarget = std::make_unique<IgnoredAnswer>(call.gc());
    top.player().submitRequest(made.release());
}

}  // namespace ork2
