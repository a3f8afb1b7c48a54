#include "display/display_object.h"
#include "foundation/byte_text.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/core/url_request.h"
#include "player/movie/movie_thread.h"
#include "security/scoped_context.h"

static constexpr const char* kCommand = "FSCommand:";

bool isCommandTarget(const char* url) {
    for (const char* prefix : {kCommand, "javascript:", "vbscript:"}) {
        if (matchPrefixNoCase(url, prefix)) return true;
    }
    return false;
}

UrlRequest::UrlRequest(Player* player) : GCRootRegion(player->gc) {}

Url Player::resolveMovieUrl(const char* text) const {
    Url base = url;
    if (!baseUrl.isEmpty() && !baseUrl.equals(".")) base.set(baseUrl.text(), &url);
    Url resolved;
    resolved.set(text, &base);
    return resolved;
}

bool Player::openUrlInWindow(const char* address, const char* window) {
    auto* request = new UrlRequest(this);
    request->url.assign(address);
    request->target.assign(window && *window ? window : "_self");
    request->flags = UrlRequest::kGet;
    request->securityContext = securityContext;
    return submitRequest(request);
}

bool Player::submitRequest(UrlRequest* request) {
    constexpr uint32_t kLongestUrl = 8191;
    if (closing || request->url.length() > kLongestUrl) {
        delete request;
        return false;
    }
    requests_.push_back(request);
    return true;
}

void Player::processLoadRequests() {
    // Those that come in meanwhile wait for the next frame.
    std::vector<UrlRequest*> requests;
    requests.swap(requests_);
    for (UrlRequest* request : requests) {
        if (closing || badContent) {
            delete request;
        } else {
            startRequest(request);
        }
    }
}

void Player::startRequest(UrlRequest* request) {
    std::unique_ptr<UrlRequest> owned(request);
    ScopedSecurityContext rights(*this, request->securityContext);
    const char* url = request->url.text();
    if (matchPrefixNoCase(url, "Print:") || matchPrefixNoCase(url, "PrintAsBitmap:")) {
        if (playerHooks.printClip) playerHooks.printClip(*this, *request);
    } else if (matchPrefixNoCase(url, kCommand)) {
        handleFSCommand(url, request->target.text());
    } else if (isCommandTarget(url)) {
        // There is no page around this player whose scripts could run.
    } else if (!playerHooks.mayNavigate || playerHooks.mayNavigate(*this, *request)) {
        const bool intoPlayer = request->flags & UrlRequest::kIntoPlayer;
        if (!intoPlayer && levelNumber(request->target.text(), true) < 0) {
            openUrlInBrowser(*request);
        } else if (playerHooks.load) {
            playerHooks.load(*this, owned.release());
        }
    }
}
