#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/strings/byte_text.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/url_request.h"
#include "security/policy_file_manager.h"
#include "security/security_manager.h"

// Policy files that come by http, https and ftp.

class PolicyFileManager::HttpLoad final : public LoadTarget {
  public:
    HttpLoad(PolicyFileManager& manager, const File& file)
        : LoadTarget(manager.player_.gc, NavigationKind::kData, false), manager_(manager), file_(file) {}

    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr size_t kLongest = 1 << 20;
        body_.append(reinterpret_cast<const char*>(data), count);
        if (body_.size() <= kLongest) return true;
        body_.clear();  // which is no policy
        onEnd(true);
        return false;
    }
    void onEnd(bool success) override {
        if (const File file = file_.lock())
            manager_.onHttpPolicyLoaded(file, *this, success ? &body_ : nullptr);
    }

  private:
    PolicyFileManager& manager_;
    std::weak_ptr<PolicyFile> file_;
    std::string body_;
};

void PolicyFileManager::startHttpLoad(const File& file) {
    file->state = PolicyFile::kLoading;
    auto* request = new UrlRequest(player_, player_.securityManager->builtinContext());
    request->url.assign(file->url.c_str());
    request->loadTarget = std::make_unique<HttpLoad>(*this, file);
    if (!player_.submitRequest(request)) HttpLoad(*this, file).onEnd(false);
}

// An old server cannot say what its files are.
void PolicyFileManager::acceptWithoutHeaders(PolicyFile& file) {
    if (!std::exchange(hasWarnedOfHeaders_, true)) file.log(Player::kWarning, Message::kPolicyNoHeaders);
    MetaPolicy& policy = file.metaPolicy();
    if (policy.value == MetaPolicy::kUnset) policy.value = MetaPolicy::kAll;
}

PolicyFile::State PolicyFileManager::judgeResponse(PolicyFile& file, const LoadTarget& load,
                                                   const std::string& body) {
    auto refuse = [&](Message message, const std::string& detail = "") {
        file.log(Player::kError, message, detail);
        return PolicyFile::kRefused;
    };
    UrlParts final;
    // What another host says is nothing about this one.
    if (!splitPolicyUrl(load.url.text.text(), final) ||
        !sameDomain(load.url.text.text(), file.url.c_str(), true)) {
        return refuse(Message::kPolicyOtherHost, load.url.text.text());
    }
    const std::string finalUrl = final.joined();
    if (!equalsNoCase(policyDirectoryOf(finalUrl).c_str(), policyDirectoryOf(file.url).c_str())) {
        file.log(Player::kWarning, Message::kPolicyOtherFolder, finalUrl);
    }
    file.finalUrl = finalUrl;
    file.isMaster = finalUrl == masterPolicyUrl(final);
    const bool hasHeaders = load.headers.lines().size() > 1;  // besides the status; by FTP there are none
    if (!hasHeaders && file.schemeKind() != PolicyFile::kFtp) acceptWithoutHeaders(file);
    const bool declines = hasHeaders && !file.applyResponseHeaders(load.headers);

    for (const File& other : policies_) {
        if (other.get() == &file || other->state == PolicyFile::kSuperseded) continue;
        for (const std::string& url : {other->url, other->finalUrl}) {
            if (url == file.url || url == finalUrl) return PolicyFile::kSuperseded;
        }
    }
    if (declines) return refuse(Message::kPolicyResponseDeclines);
    if (hasHeaders && !file.hasAcceptableType()) {
        return refuse(
            file.contentType.empty() ? Message::kPolicyNoContentType : Message::kPolicyWrongContentType,
            file.contentType);
    }
    return file.parse(body.c_str()) ? PolicyFile::kAccepted : refuse(Message::kPolicyInvalidDocument);
}

void PolicyFileManager::onHttpPolicyLoaded(const File& file, const LoadTarget& load,
                                           const std::string* body) {
    if (player_.lifetime.closing) return;
    const bool wasMaster = file->isMaster;
    if (body) {
        file->address = load.peerAddress;
        file->state = judgeResponse(*file, load, *body);
    } else {
        if (!file->waitingRequests.empty())
            file->log(file->fromLoadPolicyFile ? Player::kError : Player::kWarning,
                      Message::kPolicyLoadFailed);
        file->state = PolicyFile::kFailed;
        file->since = Moment::now();
    }

    // Whether another file counts is for the master file to say.
    UrlParts place;
    if (file->state == PolicyFile::kAccepted && !file->isMaster && !wasMaster &&
        file->metaPolicy().value == MetaPolicy::kUnset && splitUrl(file->finalUrl.c_str(), place)) {
        File master = findByUrl(masterPolicyUrl(place));
        if (!master) master = add(file->record, masterPolicyUrl(place), false);
        if (master->isPending()) {
            file->state = PolicyFile::kLoading;
            return master->dependentFiles.push_back(file);
        }
    }
    finishPolicyFile(file);
}

void PolicyFileManager::finishPolicyFile(const File& file) {
    if (file->state == PolicyFile::kAccepted && !file->judgeByMetaPolicy())
        file->state = PolicyFile::kRefused;
    if (file->state == PolicyFile::kAccepted) file->log(Player::kInformation, Message::kPolicyFileCounts);
    checkWaiting(file);
    for (const auto& waiting : std::exchange(file->dependentFiles, {})) {
        const File dependent = waiting.lock();
        if (!dependent) continue;
        dependent->state = PolicyFile::kAccepted;
        finishPolicyFile(dependent);
    }
}
