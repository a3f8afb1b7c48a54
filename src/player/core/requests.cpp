#include <algorithm>
#include <cassert>
#include <cstring>
#include <filesystem>
#include <initializer_list>
#include <vector>

#include "display/display_object.h"
#include "foundation/patience.h"
#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "memory/script_thread.h"
#include "memory/work_scope.h"
#include "net/io/socket_base.h"
#include "net/io/url_load.h"
#include "platform/host/http_news.h"
#include "player/calls/load.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/core/devices.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/movie_targets.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "security/asker.h"
#include "security/navigation.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"

static constexpr const char* kCommand = "FSCommand:";

static bool beginsWithOneOf(const char* url, std::initializer_list<const char*> prefixes) {
    return std::ranges::any_of(prefixes,
                               [url](const char* prefix) { return matchPrefixNoCase(url, prefix); });
}

bool isCommandTarget(const char* url) {
    return beginsWithOneOf(url, {kCommand, "javascript:", "vbscript:"});
}

bool asksToPrint(const char* url) {
    return beginsWithOneOf(url, {"Print:", "PrintAsBitmap:"});
}

UrlRequest::UrlRequest(Player& player, SecurityContext* asker)
    : GCRootRegion(player.gc), userAction(player.devices.recentAction()), asker(asker) {}

Url Player::resolveMovieUrl(const char* text) const {
    Url base = url;
    if (!baseUrl.isEmpty() && !baseUrl.equals(".")) base.set(baseUrl.text(), &url);
    Url resolved;
    resolved.set(text, &base);
    return resolved;
}

bool Player::openUrlInWindow(const char* address, const char* window) {
    auto* request = new UrlRequest(*this, rights.asker);
    request->url.assign(address);
    request->target.assign(window && *window ? window : "_self");
    return submitRequest(request);
}

namespace {

// When the requests of a frame are carried out that also asks for another main movie, or for the end. Such a
// movie, or none, ends all that the old one has under way, but nothing that was asked for beside it.
enum class Turn { kInMovie, kUnload, kMainMovie, kLevel, kQuit };

Turn turnOf(const UrlRequest& request) {
    const char* const url = request.url.text();
    if (!request.loadTarget) {
        const char* const command = matchPrefixNoCase(url, kCommand);
        return command && equalsNoCase(command, "quit") ? Turn::kQuit : Turn::kInMovie;
    }
    switch (request.loadTarget->place()) {
        case LoadTarget::Place::kInMovie:
            return Turn::kInMovie;
        case LoadTarget::Place::kMainMovie:
            return *url ? Turn::kMainMovie : Turn::kUnload;
        case LoadTarget::Place::kLevel:
            return Turn::kLevel;
    }
    return Turn::kInMovie;
}

bool endsMovie(const UrlRequest* request) {
    const Turn turn = turnOf(*request);
    return turn == Turn::kUnload || turn == Turn::kMainMovie || turn == Turn::kQuit;
}

// Takes the first ones out: a reset drops the others.
std::vector<std::unique_ptr<UrlRequest>> takeInTurns(const Player& player, std::deque<UrlRequest*>& requests,
                                                     size_t count) {
    const auto end = requests.begin() + ptrdiff_t(count);
    std::vector<std::unique_ptr<UrlRequest>> taken(requests.begin(), end);
    requests.erase(requests.begin(), end);
    const auto turn = [](const auto& request) { return turnOf(*request); };
    std::ranges::stable_sort(taken, {}, turn);
    // Of several main movies the last one stays.
    const auto mainMovies = std::ranges::equal_range(taken, Turn::kMainMovie, {}, turn);
    if (!mainMovies.empty()) taken.erase(mainMovies.begin(), mainMovies.end() - 1);
    // An address counts from the movie that asks.
    for (const auto& request : taken) {
        const bool isForNext = turn(request) == Turn::kMainMovie || turn(request) == Turn::kLevel;
        if (isForNext && request->url.length())
            request->url = player.resolveMovieUrl(request->url.text()).text;
    }
    return taken;
}

}  // namespace

bool Player::submitRequest(UrlRequest* request) {
    assert(script_thread::isCurrent());
    constexpr uint32_t kLongestUrl = 8191;
    if (lifetime.closing || request->url.length() > kLongestUrl) {
        delete request;
        return false;
    }
    requests_.push_back(request);
    playback.awaitsMainMovie |= turnOf(*request) == Turn::kMainMovie;
    return true;
}

void Player::processLoadRequests() {
    // Those that come in meanwhile wait for the next frame, and so do those beyond any sane number: a script
    // may answer each load with two more.
    constexpr size_t kMostInOneFrame = 200;
    size_t left = std::min(requests_.size(), kMostInOneFrame);
    playback.awaitsMainMovie = false;
    const auto start = [this](std::unique_ptr<UrlRequest> request) {
        if (!lifetime.closing && !playback.badContent) startRequest(std::move(request));
    };
    if (std::any_of(requests_.begin(), requests_.begin() + ptrdiff_t(left), endsMovie)) {
        for (auto& request : takeInTurns(*this, requests_, left)) start(std::move(request));
        return;
    }
    for (; left && !requests_.empty(); --left) {
        std::unique_ptr<UrlRequest> request(requests_.front());
        requests_.pop_front();
        start(std::move(request));
    }
}

bool claimPage(Player& player, UrlRequest& request) {
    SecurityContext* const context = request.asker;
    const char* const url = request.url.text();
    if (request.hasPage || !context) return true;
    if (checkUrlNavigation(url, *context, player, NavigationKind::kWindow) != AccessStatus::kAllowed)
        return false;
    request.hasPage = takePage(player, context, pageOf(url));
    if (!request.hasPage) player.reportSandboxViolation(url, context->urlRecord().text.text());
    return request.hasPage;
}

// A page on the disk can use the network. Its address must not tell it what a movie has read from files:
// neither by a query nor by one of many ways to the same page, as links make them. False: there is no such
// page.
static bool dropMessage(const SecurityContext* sender, const Url& page, CharBuffer& address) {
    if (!sender || sender->sandboxType() != DomainRecord::kLocalWithFile || page.scheme != Url::kLocal)
        return true;
    PlatformPath path;
    if (!Url::fileUrlToPath(addressInUtf8(address.text(), sender).get(), path)) return !page.isLoadable();
    std::error_code error;
    const std::filesystem::path real = std::filesystem::canonical(path.native(), error);
    address = fileUrl(real.c_str());
    return !error;
}

void Player::startRequest(std::unique_ptr<UrlRequest> request) {
    const char* url = request->url.text();
    SecurityContext* const context = request->asker;
    LoadTarget* const target = request->loadTarget.get();
    if (!target && (asksToPrint(url) || isCommandTarget(url))) {
        ExactRights rights(*this, context);
        if (asksToPrint(url)) ork1_calls::printClip(*this, *request);
        if (const char* const name = matchPrefixNoCase(url, kCommand)) {
            if (!mayCommand(*this, context, name))
                return reportSandboxViolation(url, context->urlRecord().text.text(), Message::kNone);
            // The screen is not filled while the player asks the user something. The last wish waits for it.
            if (equalsNoCase(name, "fullscreen") && !isFullScreen() && storage_calls::isPanelShown(*this)) {
                const auto isNewer = [url, context](const UrlRequest* each) {
                    return each->asker == context && equalsNoCase(each->url.text(), url);
                };
                if (std::ranges::none_of(requests_, isNewer)) submitRequest(request.release());
                return;
            }
            const UserAction latest = std::exchange(devices.userAction, request->userAction);
            devices.userAction.heard = Moment::now();  // it counts as it did then
            handleFSCommand(url, request->target.text());
            devices.userAction = latest;
        }
        return;  // there is no page around this player whose scripts could run
    }
    if (target && !*url && target->unload()) return;

    if (!target) {
        if (!claimPage(*this, *request)) return;
        const Url page = resolveMovieUrl(url);
        request->url = page.text;
        if (dropMessage(context, page, request->url)) return openUrlInBrowser(*request);
        logMessage(kError, Message::kLoadFailed, page.text.text(), ": there is no such file");
    } else if (context && checkUrlNavigation(url, *context, *this, target->kind) != AccessStatus::kAllowed) {
        target->onRefused(LoadTarget::kBySandbox);
    } else {
        load_calls::start(*this, std::move(request));
    }
}

// Moves them on, or only sockets that may have more. Gives the number of those that still may.
static int pollStreamsOf(const Player& player, bool onlyWithMore) {
    const auto hasMore = [](RegisteredStream& stream) {
        return stream.asSocket() && stream.asSocket()->mayHaveMore();
    };
    int busy = 0;
    player.globals->streams.forEach([&](RegisteredStream& stream) {
        if (stream.owner != &player || stream.isFinished() || (onlyWithMore && !hasMore(stream))) return;
        stream.poll();
        busy += hasMore(stream);
    });
    return busy;
}

void Player::pollStreams() {
    assert(script_thread::isCurrent());
    // The sender waits meanwhile.
    if (playback.modalCount > 0 || playback.suspensionCount > 0 || scriptRun.scriptDepth > 0 ||
        lifetime.inPlayStep || isHeld())
        return;
    const WorkScope work(gc, "[io]");
    patience::renew();  // first frames run as they arrive
    host::moveHttp();
    const Moment start = Moment::now();
    int busy = pollStreamsOf(*this, false);
    // A busy movie is seldom here, and falls behind if it hears each server only once. So they go on in
    // turns: one for as long as it has waited, several for twice that, however many they are. One that has
    // stood still for long, as behind a dialog, draws and hears its user while it catches up.
    constexpr int kMostTurns = 64;
    constexpr int64_t kLongestWait = 500;  // milliseconds
    const int64_t limit = std::min(start - lifetime.streamsPolled, kLongestWait) * std::min(busy, 2);
    for (int turn = 1; busy && turn < kMostTurns && millisecondsSince(start) < limit; ++turn)
        busy = pollStreamsOf(*this, true);
    lifetime.streamsPolled = Moment::now();
}

// They are the administrator's helpers, and lie below the player's own levels.
void Player::loadPreloadMovies() {
    int32_t level = kLastMovieLevel;
    for (const std::string& entry : globals->config.preloadMovies) {
        const CharBuffer address =
            entry.starts_with('/') ? fileUrl(entry.c_str()) : CharBuffer::fromCString(entry.c_str());
        if (!securityManager->isUrlTrusted(address.text())) continue;
        auto* request = new UrlRequest(*this, nullptr);
        request->url = address;
        request->loadTarget = std::make_unique<MovieTarget>(*this, level--, nullptr);
        submitRequest(request);
    }
}
