/*
 * Takes a movie's wish for a companion program from the queue of panel requests to the installed
 * files. The panel's movie drives it through its answers: an object with "start" begins two
 * downloads, the archive and its digest, other objects are filled with the progress, and "finish"
 * hands both files to the product. Any answer that is no object ends the request and gives the
 * movie its status. One flag in the player's storage state keeps a second request out until this
 * one has ended or is destroyed.
 */
#include "security/storage/product_request.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "player/core/url_request.h"
#include "security/storage/storage_state.h"
#include "vm1/ork1_machine.h"

namespace {

constexpr const char* kDownloadScript = "https://www.zindo.invalid/bin/zindodownload.cgi";
constexpr const char* kSecureFolder = "https://download.zindo.invalid/get/";
constexpr const char* kPlainFolder = "http://download.zindo.invalid/get/";
constexpr const char* kPanelDomain = "www.zindo.invalid";

// Another address of the administrator's must still be one of the maker's.
bool isMakersAddress(std::string_view text) {
    constexpr std::string_view kDomain = ".zindo.invalid/";
    constexpr size_t kLongestLabel = 32;
    for (const std::string_view scheme : {"http://", "https://"}) {
        if (!text.starts_with(scheme)) continue;
        const std::string_view host = text.substr(scheme.size());
        const size_t end = host.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-");
        return end <= kLongestLabel && host.substr(end).starts_with(kDomain);
    }
    return false;
}

}  // namespace

// Shared by the request and the target that fills it: either may go first, and a request that
// drops its files does not pull the buffer from under a running download.
struct ProductRequest::Download {
    std::vector<uint8_t> data;
    int64_t total = -1;  // not known
    bool isDone = false, hasFailed = false;
};

class ProductRequest::DownloadTarget final : public LoadTarget {
  public:
    DownloadTarget(Player& player, std::shared_ptr<Download> download)
        : LoadTarget(player.gc, NavigationKind::kData, false), download_(std::move(download)) {}

    void onContentLength(int64_t length) override { download_->total = length; }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr size_t kMost = 1 << 30;
        // Checked before the bytes are appended, so the buffer never grows beyond the limit. The
        // download is marked as failed here, which the panel sees when it next asks for the
        // progress.
        if (download_->data.size() + count > kMost) {
            onEnd(false);
            return false;
        }
        download_->data.insert(download_->data.end(), data, data + count);
        return true;
    }
    void onEnd(bool success) override {
        // What has arrived replaces the announced length, so that the progress can reach its end
        // even where the server has told no length.
        download_->total = int64_t(download_->data.size());
        download_->isDone = success;
        download_->hasFailed = !success;
    }

  private:
    const std::shared_ptr<Download> download_;
};

ProductRequest::~ProductRequest() {
    end();
}

void ProductRequest::end() {
    // Runs from both the last answer and the destructor. The exchange lets it release the flag
    // once, and a request that was never added leaves another's flag alone.
    if (std::exchange(isAdded_, false) && player.storage) player.storage->hasProductRequest = false;
}

bool ProductRequest::setPath(std::string path) {
    const auto isAllowed = [](char c) {
        const char lower = lowerAscii(c);
        return (lower >= 'a' && lower <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '_' || c == '/';
    };
    // With no dot, colon or "?" among the allowed characters, the path can neither climb out of
    // the server's folder nor name another host. A refused path leaves the earlier one in place.
    if (path.empty() || path.find("//") != path.npos || !std::ranges::all_of(path, isAllowed)) return false;
    path_ = std::move(path);
    return true;
}

bool ProductRequest::add(std::unique_ptr<ProductRequest> request) {
    StorageState& state = StorageState::of(request->player);
    // The question about refusals comes last because it has an effect: when it says yes, it
    // forgets the refusal. A request that fails for another reason must not use that up.
    if (request->player.globals->config.disableProductDownload || state.hasProductRequest ||
        !state.settings.mayAskAbout(request->topic, *request->context))
        return false;
    state.hasProductRequest = request->isAdded_ = true;
    state.settings.add(std::move(request), true);
    return true;
}

// --- What the panel says

void ProductRequest::describe(Ork1Object& input) {
    input.setStringMemberByName("name", product_.name().c_str());
    input.setStringMemberByName("url", address(File::kDescription).c_str());
    input.setStringMemberByName("domain", kPanelDomain);
    input.setStringMemberByName("param", parameter_.c_str());
    input.setBooleanMemberByName("useCGI", !path_);
}

// A number ends it. An object has "start" or "finish", or else gets how far the download is.
bool ProductRequest::answer(Ork1Atom value) {
    // The flag is released before the movie hears the status, so that its script can add another
    // request right then.
    if (!value.isObject()) {
        end();
        onStatus(value.isUndefined() ? int(kNoPanel) : player.ork1->toInt32(value));
        return true;
    }
    Ork1Object& state = *value.object();
    Ork1Atom member;
    if (player.ork1->getMemberByName(&state, "start", &member)) {
        start(state);
    } else if (player.ork1->getMemberByName(&state, "finish", &member)) {
        state.setNumberMemberByName("error", install());
        // Both files go, whatever the result: another "finish" without a new "start" reports
        // kNoData.
        archive_ = digest_ = nullptr;
    } else {
        showProgress(state);
    }
    return false;
}

bool ProductRequest::isRefusal(Ork1Atom value) {
    return !value.isObject() && player.ork1->toInt32(value) != kInstalled;
}

void ProductRequest::start(Ork1Object& state) {
    archive_ = load(File::kArchive);
    digest_ = load(File::kDigest);
    // One file is of no use without the other, so both are dropped if either could not be
    // requested.
    if (archive_ && digest_) return;
    archive_ = digest_ = nullptr;
    state.setNumberMemberByName("error", kNoData);
}

void ProductRequest::showProgress(Ork1Object& state) const {
    if (!archive_ || !digest_ || archive_->hasFailed || digest_->hasFailed) {
        state.setNumberMemberByName("error", kNoData);
        return;
    }
    // With 1500 of 3000 bytes of the archive and all 200 of the digest, it shows 1700 of 3200.
    // Until both lengths are known, both numbers are -1.
    const bool isKnown = archive_->total >= 0 && digest_->total >= 0;
    const bool isEmpty = !archive_->total || !digest_->total;
    const auto total = double(archive_->total + digest_->total);
    const auto received = double(archive_->data.size() + digest_->data.size());
    state.setNumberMemberByName("position", !isKnown ? -1 : isEmpty ? 0 : received);
    state.setNumberMemberByName("length", !isKnown ? -1 : isEmpty ? 0 : total);
}

ProductRequest::Result ProductRequest::install() const {
    if (!archive_ || !digest_ || !archive_->isDone || !digest_->isDone) return kNoData;
    switch (product_.install(*player.globals, archive_->data, digest_->data)) {
        case Product::Installed::kYes:
            return kInstalled;
        case Product::Installed::kNotSigned:
            return kInvalid;
        case Product::Installed::kNotWritten:
            return kDiskError;
    }
    return kNoData;
}

// --- The server

std::string ProductRequest::address(File file) const {
    std::string base = !path_ ? kDownloadScript : file == File::kDescription ? kSecureFolder : kPlainFolder;
    const OwnedText other = player.globals->getProductDownloadBaseUrl(product_.name().c_str());
    if (other && isMakersAddress(other.get())) base = other.get();
    if (!path_) {
        const char* const what = file == File::kArchive  ? "&what=appl"
                                 : file == File::kDigest ? "&what=digest"
                                                         : "";
        // An administrator's address may have a query already; then the product is joined to it
        // with "&".
        return base + (base.find('?') == base.npos ? "?" : "&") + "product=" + product_.name() +
               "&signed=true&" + what;
    }
    if (file != File::kDescription) return base + *path_ + (file == File::kArchive ? ".z" : ".xml");
    std::string folder = *path_;  // without its last two parts
    // The first round cuts the last part with its slash, the second keeps the slash:
    // "pub/app/1/win" becomes "pub/app/1", then "pub/app/". A path with fewer than three parts
    // leaves nothing, and the description is sought directly under the base.
    for (const size_t kept : {0, 1})
        folder.resize(folder.rfind('/') == folder.npos ? 0 : folder.rfind('/') + kept);
    return base + folder + "description.xml";
}

std::shared_ptr<ProductRequest::Download> ProductRequest::load(File file) {
    auto download = std::make_shared<Download>();
    auto request = std::make_unique<UrlRequest>(player, nullptr);
    request->url.assign(address(file).c_str());
    request->loadTarget = std::make_unique<DownloadTarget>(player, download);
    return player.submitRequest(request.release()) ? download : nullptr;
}
