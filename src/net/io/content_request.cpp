/*
 * Decides whether a request goes out at once or first waits for a permission check. The waiting
 * kinds own their request and hand it to checkLoadRequest(), which resolves them through
 * onResolved(). PolicyWait then submits whatever the answer, PageWait only if allowed.
 */
#include "net/io/content_request.h"

#include "net/io/request_headers.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "security/load_request.h"

namespace {

// The load goes on whatever the policy file says: it counts when a script wants to read it.
class PolicyWait final : public LoadRequest {
  public:
    // The base is initialized before request_, so it can still read the asker and the address from
    // the argument.
    PolicyWait(Player& player, std::unique_ptr<UrlRequest> request)
        : LoadRequest(player, *request->asker, request->url.text()), request_(std::move(request)) {
        domainMode = kExactDomain;
    }
    void onResolved(bool) override { player.submitRequest(request_.release()); }

  private:
    std::unique_ptr<UrlRequest> request_;
};

class PageWait final : public LoadRequest {
  public:
    PageWait(Player& player, std::unique_ptr<UrlRequest> request)
        : LoadRequest(player, *request->asker, request->url.text()), request_(std::move(request)) {
        askForWhatIsSent(*this, *request_);
    }
    void onResolved(bool allowed) override {
        if (allowed) player.submitRequest(request_.release());
    }

  private:
    std::unique_ptr<UrlRequest> request_;
};

}  // namespace

void submitContentRequest(Player& player, std::unique_ptr<UrlRequest> request, bool checkPolicyFile) {
    // Without an asker there is nobody to check for, and PolicyWait dereferences it.
    if (checkPolicyFile && request->asker) {
        checkLoadRequest(std::make_unique<PolicyWait>(player, std::move(request)));
    } else {
        player.submitRequest(request.release());
    }
}

bool submitPageRequest(Player& player, std::unique_ptr<UrlRequest> request) {
    if (request->loadTarget || !request->asker || !needsServersPermission(*request))
        return player.submitRequest(request.release());
    checkLoadRequest(std::make_unique<PageWait>(player, std::move(request)));
    // True only says that the request is waiting; a later refusal does not reach the caller.
    return true;
}
