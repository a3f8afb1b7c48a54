/*
 * Carries one load from its request to the target's last callback. start() and askToSend() get the
 * permissions, open() lets the target prepare, and readFile() or send() makes the source. The
 * answer reaches the target through takeFileSize() or takeResponse(), then deliver() and finish().
 * Where a question must be answered first, askThen() leaves the two ways on in a Check, which
 * finds the load again by its id; redirects and addresses out of reach lead back to send() this
 * way. Callbacks of the target may end the load, so they run inside a Working, and `closed` is
 * looked at again after them.
 */
#include "net/io/url_load.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <string_view>

#include "foundation/big_endian.h"
#include "foundation/file_system.h"
#include "foundation/host_name.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "foundation/strings/utf.h"
#include "media/media_format.h"
#include "media/sound/mp3/frame_header.h"
#include "memory/script_thread.h"
#include "net/io/request_headers.h"
#include "net/io/url_sources.h"
#include "platform/host/http.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/content_kind.h"
#include "player/movie/movie.h"
#include "player/movie/movie_bytes.h"
#include "security/load_request.h"
#include "security/policy_file_manager.h"
#include "security/security_manager.h"

namespace {

// 300 and 304 to 306 are left out and pass as ordinary answers.
bool isRedirect(int status) {
    return (status >= 301 && status <= 303) || status == 307 || status == 308;
}

// Takes the login out of the address and returns it, so that it does not show where the address is
// logged or compared. A local address, or one that cannot be split, stays as it is and gives an
// empty text.
std::string takeUser(Url& url) {
    UrlParts parts;
    if (url.scheme == Url::kLocal || !splitUrl(url.text.text(), parts) || parts.user.empty()) return "";
    const std::string user = std::exchange(parts.user, "");
    url.set(parts.joined().c_str());
    return user;
}

// The key under which logins are kept. The host is in lower case and the port always written, so
// that differing spellings of one server meet.
std::string serverOf(const Url& url) {
    UrlParts parts;
    if (!splitUrl(url.text.text(), parts)) return "";
    lowercaseAscii(parts.host.data());
    return parts.scheme + "://" + parts.host + ':' + std::to_string(parts.port);
}

}  // namespace

// Around everything that calls the target. Its scripts may end this very load: the request stays until the
// stack has left it, and so does the stream.
class UrlLoad::Working {
  public:
    explicit Working(UrlLoad& stream) : stream_(stream) {
        // Counts, because callbacks nest: a target's handler may reach stop(), which makes a
        // Working of its own. Only the outermost one releases anything.
        ++stream.working_;
        stream.done = false;
    }
    ~Working() {
        if (--stream_.working_) return;
        if (stream_.closed) stream_.request_.reset();
        // Stays false only for a closed load that still has its source: abandon() left it to
        // finish a request alone, and shutdown() ends it.
        stream_.done = !stream_.closed || !stream_.source_;
    }

  private:
    UrlLoad& stream_;
};

// The stream may be gone when the answer comes.
class UrlLoad::Check final : public LoadRequest {
  public:
    explicit Check(UrlLoad& stream)
        : LoadRequest(*stream.owner, *stream.asker(), stream.target().url.text.text()), id_(stream.id) {}

    void onResolved(bool isAllowed) override {
        // Looked up by id, since the load may have been deleted while the question was open.
        RegisteredStream* found = player.globals->streams.find(id_);
        if (!found) return;
        UrlLoad& stream = *found->asUrlLoad();
        Working working(stream);
        stream.waiting_ = false;
        // reachable() lets this address pass from now on, even if it is nearby.
        stream.permitted_ = targetAddress;
        (stream.*(isAllowed ? allowed : refused))();
    }

    Step allowed = nullptr, refused = nullptr;

  private:
    const int32_t id_;
};

// --- Beginning and end

UrlLoad::UrlLoad(Player& player, std::unique_ptr<UrlRequest> request)
    : RegisteredStream(player.globals->streams, &player), request_(std::move(request)) {
    // The login leaves the address before `initialUrl` is copied from it, so neither holds it.
    target().url = player.resolveMovieUrl(request_->url.text());
    user_ = takeUser(target().url);
    target().initialUrl = target().url;
    setMovie(target().movie);
}

UrlLoad::~UrlLoad() = default;

void UrlLoad::start(Player& player, std::unique_ptr<UrlRequest> request) {
    // Nothing here deletes it: it belongs to the stream registry. The Working covers an answer
    // that comes before this call returns.
    auto& stream = *new UrlLoad(player, std::move(request));
    Working working(stream);
    // The first question is about reading the answer. It is left out when the target reads no data
    // or nobody asks, but askToSend() may still have one about what is sent.
    if (!stream.target().readsData || !stream.asker()) return stream.askToSend();
    stream.askThen(std::make_unique<Check>(stream), &UrlLoad::askToSend, &UrlLoad::refuse);
}

void UrlLoad::askToSend() {
    if (!asker() || !sendsMoreThanForms()) return open();
    auto check = std::make_unique<Check>(*this);
    askForWhatIsSent(*check, *request_);
    askThen(std::move(check), &UrlLoad::open, &UrlLoad::refuseHeaders);
}

void UrlLoad::askThen(std::unique_ptr<Check> check, Step allowed, Step refused) {
    // Both ways on must be set before the check is handed over, as the answer calls one of them.
    check->allowed = allowed;
    check->refused = refused;
    waiting_ = true;
    checkLoadRequest(std::move(check));
}

void UrlLoad::open() {
    // A load into level 0 resets the player, which ends all loads but this one and forgets who may log in.
    user_ = userHere();
    // While the target opens, stop() does nothing; whether to go on is decided by what onOpen()
    // returns.
    opening_ = true;
    const bool wanted = target().onOpen();
    opening_ = false;
    if (!wanted) return stop();
    // Set again after the constructor did it, as onOpen() may have given the target another movie.
    setMovie(target().movie);
    target().url.scheme == Url::kLocal ? readFile() : send();
}

void UrlLoad::stop() {
    if (opening_) return;
    Working working(*this);
    closed = true;
    source_.reset();
}

// A script may have sent its last words just before.
void UrlLoad::abandon() {
    if (closed) return;
    if (target().movie) target().onMovieGone();
    // Only a request that tells the server something may outlive its movie, and only if the source
    // can go on alone. `closed` is then set with the source kept, so nothing more reaches the
    // target.
    if (!source_ || !tellsServer() || !source_->goOnAlone()) return stop();
    Working working(*this);
    closed = true;
}

void UrlLoad::shutdown() {
    source_.reset();
    done = true;
}

void UrlLoad::refuse() {
    // The load is closed before the target hears of it. stop() would release the request if its
    // own Working were the outermost, and target() needs the request: so this must run inside
    // another one, as it does from onResolved(). The same holds for refuseHeaders() and finish().
    stop();
    target().onRefused(LoadTarget::kByPolicy);
}

void UrlLoad::refuseHeaders() {
    stop();
    target().onRefused(LoadTarget::kOfHeaders);
}

void UrlLoad::finish(bool success) {
    if (closed) return;
    const bool isOfPlayer = asker() == owner->securityManager->builtinContext();  // which expects it
    if (!success && !isOfPlayer) {
        // Fetched before stop(), which drops the source that knows it.
        const std::string problem = source_ ? source_->problem() : "";
        owner->logMessage(Player::kError, Message::kLoadFailed, target().url.text.text(), problem.c_str());
    }
    stop();
    target().onEnd(success);
}

void UrlLoad::poll() {
    // A callback still on the stack may let the player poll again; the load then waits until that
    // callback has returned.
    if (working_ || !source_) return;
    const Working working(*this);
    const std::shared_ptr<Source> source = source_;  // what it hands on may end the load
    source->poll();
}

// Nothing that still comes would change the movie. A server may never stop sending it.
static bool hasEnough(const LoadTarget& target) {
    const Movie* const movie = target.kind == NavigationKind::kMovie ? target.movie : nullptr;
    return movie && (movie->hasFailed() || movie->bytesReceived > MovieBytes::kMaxSize);
}

// False: the load is over.
bool UrlLoad::deliver(const uint8_t* data, uint32_t count) {
    // The target may run scripts from here, so no script may be running already.
    assert(script_thread::isCurrent() && !owner->scriptRun.scriptDepth);
    if (!closed && (owner->playback.badContent || !target().onProgress(data, count))) stop();
    // Such a movie ends as a success unless the server had answered with an error status. finish()
    // closes the load, so the caller gets false.
    if (!closed && hasEnough(target())) finish(target().statusCode < 400);
    return !closed;
}

// --- Files

OwnedText addressInUtf8(const char* address, const SecurityContext* asker) {
    // Movies before version 6 wrote "file:" addresses in the system's script encoding; everything
    // else is taken as UTF-8.
    const bool isOldFile = asker && asker->version < 6 && matchPrefixNoCase(address, "file:");
    return convertToUtf8(address, isOldFile ? kEncodingSystemScript : kEncodingUtf8);
}

// A movie that has the network must not find out what else lies on the user's disk, or how long it is.
static bool holdsContent(PlatformFileStream& file) {
    constexpr uint32_t kLongestStart = 1 << 16;  // pictures and junk may lie before a sound
    std::vector<uint8_t> start(kLongestStart);
    uint32_t count = 0;
    int64_t position;
    // The start is read on the very stream that the load will use, so it goes back to the
    // beginning, and a file that cannot do so is refused.
    if (!file.read(start.data(), kLongestStart, count) || !file.seek(0, PlatformFile::kFromStart, position))
        return false;
    start.resize(count);
    std::span<const uint8_t> sound = start;
    return contentKindOf(start.data(), std::min(count, 8u)) != Movie::kNothing ||
           mediaFormatOf(start) != MediaFormat::kUnknown || asText(start).starts_with("ID3") ||
           !Mp3FrameFinder().next(sound).empty();
}

std::function<std::unique_ptr<PlatformFileStream>()> localFileOpener(Player& player, const Url& url,
                                                                     SecurityContext* asker) {
    const OwnedText text = addressInUtf8(url.text.text(), asker);
    PlayerGlobals& globals = *player.globals;
    PlatformPath path;
    const bool mayRead = !globals.config.localFileReadDisable && !pathEscapesRoot(text.get(), true) &&
                         Url::fileUrlToPath(text.get(), path);
    // A forbidden address gives an opener that returns null, so it ends like a file that could not
    // be opened.
    if (!mayRead) return [] { return std::unique_ptr<PlatformFileStream>(); };
    const bool isCurious = asker && asker->sandboxType() == DomainRecord::kLocalWithNetwork;
    // Runs later, perhaps when the asker is gone: the path and the verdict about the asker are
    // copied, and only the file system is kept by reference.
    return [=, &files = globals.files()] {
        std::unique_ptr<PlatformFileStream> file(files.openForRead(path));
        // Null here too, so that a file with other content cannot be told from a missing one.
        return file && isCurious && !holdsContent(*file) ? nullptr : std::move(file);
    };
}

void UrlLoad::readFile() {
    FileJob::Open open = localFileOpener(*owner, target().url, asker());
    // A request that names a file of its own is read from that path, and the address is left
    // aside.
    if (!request_->file.empty()) {
        open = [&files = owner->globals->files(), path = PlatformPath(request_->file.c_str())] {
            return std::unique_ptr<PlatformFileStream>(files.openForRead(path));
        };
    }
    const auto file = std::make_shared<FileSource>(*this, std::move(open));
    // The source is in place before it begins, and the local pointer keeps it alive if its first
    // news ends the load.
    source_ = file;
    file->begin();
}

// False: the load is over.
bool UrlLoad::takeFileSize(int64_t size) {
    // Only the first call tells the target; later ones just let the load go on. A size of 0 is not
    // told as a length.
    if (std::exchange(hasResponse_, true)) return true;
    target().onResponse();
    if (!closed && size) target().onContentLength(size);
    return !closed;
}

// The movie stands still for one that it has asked for before.
bool UrlLoad::isBehindFile() const {
    return owner->lifetime.awaitedFiles.countBefore(id) > 0;
}

// --- The network

bool UrlLoad::hasBody() const {
    if (request_->longBody) return true;
    // An empty post counts only for a request that sends messages; otherwise it goes out as one
    // without a body.
    return request_->postData && (request_->postLength || request_->sendsMessages);
}

bool UrlLoad::sendsMoreThanForms() const {
    return hasBody() && needsServersPermission(*request_);
}

// What else is asked for is of no use once nobody waits for it; nor is a part of a long body.
bool UrlLoad::tellsServer() const {
    return !request_->longBody && (hasBody() || std::strchr(target().url.text.text(), '?'));
}

std::string UrlLoad::userHere() const {
    const char* const url = target().url.text.text();
    const bool isOwn = asker() && sameDomain(asker()->url().text.text(), url, true);
    // The load's own login comes first. One remembered for the server is used only if the asker is
    // from the same domain, so that other sites do not act under the user's name.
    return user_.empty() && isOwn ? owner->securityManager->sites.userAt(serverOf(target().url)) : user_;
}

void UrlLoad::send() {
    const Url& url = target().url;
    UrlParts parts;
    const bool isSplit = url.scheme == Url::kBareAddress ? splitBareAddress(url.text.text(), parts)
                                                         : splitUrl(url.text.text(), parts);
    if (!isSplit || url.scheme == Url::kStreaming) return fail();
    // The fragment is for the client and is never sent. The login goes back into the address here,
    // and only in this copy.
    parts.fragment.clear();
    parts.user = userHere();
    host::HttpRequest http;
    http.url = parts.joined();
    http.post = hasBody();
    http.longBody = request_->longBody.get();
    if (request_->postData)
        http.body.assign(reinterpret_cast<const char*>(request_->postData.get()), request_->postLength);
    http.headers = requestFields(*request_, http.url, http.post);
    http.mayReach = addressCheck();
    auto sent = std::make_shared<HttpSource>(*this, http);
    // The source is kept only once the request is on its way; until then a failure has nothing to
    // take back.
    if (!sent->isSent()) return fail();
    source_ = std::move(sent);
}

// For a site outside of the user's network.
bool UrlLoad::importsFromAfar() const {
    // Reads asker() unchecked; reachable() calls it only after it has found one that may not see
    // everything.
    const KnownSites& sites = owner->securityManager->sites;
    return target().isImport() && sites.nearbyAddressOf(asker()->url().host.text()).kind == IpAddress::kNone;
}

std::function<bool(const IpAddress&)> UrlLoad::reachable() const {
    const Url& url = target().url;
    // Three cases. Without an asker, or with a trusted one, every address passes. A load that
    // needs leave, because it reads, sends or imports from another domain, passes to addresses
    // outside the user's network. Any other must reach an address that is known for the site. An
    // address that a policy has permitted passes in each case.
    const bool maySeeAll =
        !asker() || asker()->isTrusted() || asker()->sandboxType() == DomainRecord::kLocalTrusted;
    const bool needsLeave = !maySeeAll && (target().readsData || sendsMoreThanForms() || importsFromAfar()) &&
                            !sameDomain(asker()->url().text.text(), url.text.text(), true);
    return [=, permitted = permitted_,
            site = owner->securityManager->sites.placeOf(url.host.text())](const IpAddress& address) {
        return maySeeAll || address == permitted ||
               (needsLeave ? !isNearby(address) : site.includes(address));
    };
}

// It also serves a request that goes on without its player, and so takes along what it needs to know.
std::function<bool(const std::string&)> UrlLoad::addressCheck() {
    return [this, isReachable = reachable()](const std::string& text) {
        IpAddress address;
        address.parse(text, false);
        // Kept for endAnswer(), which must tell a connection that was turned down here from one
        // that simply failed.
        isElsewhere_ = !isReachable(address);
        // A request that goes on alone may have lost its `request_`, and target() with it.
        if (request_) target().peerAddress = address;
        return !isElsewhere_;
    };
}

// Without one the name of a site may have led to a machine nearby, which has its own policy unless it is one
// of the site's.
void UrlLoad::endAnswer(bool isWhole) {
    if (hasResponse_) return finish(isWhole && target().statusCode < 400);
    if (!isElsewhere_) return fail();
    // While the site's addresses are still being looked up the verdict is not final, so the source
    // stays and nothing is told.
    if (owner->securityManager->sites.isLearning(target().url.host.text())) return;
    source_.reset();
    isElsewhere_ = false;
    // What is known of the site may have grown since the address was turned down; then the same
    // request simply goes out again.
    if (reachable()(target().peerAddress)) return send();
    // One question for each server on the way: if the name leads to a forbidden address again
    // after a permission, the load fails instead of going round.
    if (std::exchange(hasAskedAgain_, true)) return fail();
    auto check = std::make_unique<Check>(*this);
    if (sendsMoreThanForms()) askForWhatIsSent(*check, *request_);
    check->needsDataAccess = true;
    // If it is allowed, onResolved() puts this address into `permitted_`, and the second send()
    // gets through to it.
    check->targetAddress = target().peerAddress;
    // Where a redirect leads is not the movie's to know.
    const bool mayTell = target().kind == NavigationKind::kData && !redirects_;
    askThen(std::move(check), &UrlLoad::send, mayTell ? &UrlLoad::refuse : &UrlLoad::fail);
}

void UrlLoad::takeResponse(int status, HttpHeaderBlock headers) {
    // A long body is not sent a second time, so its redirect is taken as an ordinary answer.
    if (isRedirect(status) && !request_->longBody) return redirect(status, headers.getValue("Location"));
    // Kept here because the answer to the question below may come later. Without a redirect the
    // check in start() has covered this server already.
    response_ = {status, std::move(headers)};
    if (!redirects_ || !target().readsData || !asker()) return acceptResponse();
    auto check = std::make_unique<Check>(*this);
    check->quiet = true;
    if (isNearby(target().peerAddress)) check->targetAddress = target().peerAddress;
    askThen(std::move(check), &UrlLoad::acceptResponse, &UrlLoad::fail);
}

void UrlLoad::redirect(int status, const std::string& location) {
    constexpr int kMostRedirects = 20;
    source_.reset();
    Url next;
    // A relative location is resolved against the address that sent it, not against the first one.
    next.set(location.c_str(), &target().url);
    UrlParts parts;
    // The count rises before it is compared: 20 redirects are followed, and the 21st fails.
    if (location.empty() || ++redirects_ > kMostRedirects || next.scheme != Url::kWeb ||
        pathEscapesRoot(next.text.text(), true) || !splitUrl(next.text.text(), parts)) {
        return fail();
    }
    next.set(parts.joined().c_str());
    const std::string user = takeUser(next);
    // A login in the new address replaces the old one. Without one the old login stays for the
    // same server and is dropped for another, so it never travels to a server that it was not
    // meant for.
    if (!user.empty() || serverOf(next) != serverOf(target().url)) user_ = user;
    const char* url = next.text.text();
    if (asker() && checkUrlNavigation(url, *asker(), *owner, target().kind) != AccessStatus::kAllowed) {
        return fail();
    }
    target().url = next;
    // The permission was for a machine of the previous server, and so was the question that had
    // been asked.
    permitted_ = {};
    hasAskedAgain_ = false;
    // What was sent has had its effect; only these two ask for it again.
    if (status != 307 && status != 308) request_->postData.reset();

    // For the first domain the question was settled before the load was opened.
    if (!asker() || !sendsMoreThanForms() || sameDomain(url, target().initialUrl.text.text(), true))
        return send();
    auto check = std::make_unique<Check>(*this);
    check->quiet = true;
    askForWhatIsSent(*check, *request_);
    askThen(std::move(check), &UrlLoad::send, &UrlLoad::fail);
}

void UrlLoad::acceptResponse() {
    hasResponse_ = true;
    LoadTarget& target = this->target();
    target.statusCode = response_.status;
    if (target.kind == NavigationKind::kMovie || target.kind == NavigationKind::kMedia) {
        KnownSites& sites = owner->securityManager->sites;
        // Told whatever the status is, so that the site's known addresses include the one that
        // answered. The login is remembered only below 400, when the server has accepted it;
        // userHere() finds it again for later loads.
        sites.contentCame(target.url.host.text(), target.peerAddress);
        if (!user_.empty() && target.statusCode < 400) sites.letIn(serverOf(target.url), user_);
    }
    // Only newer movies get to see what a server says about an error.
    if (target.statusCode >= 400 && (!asker() || asker()->version < 10)) return fail();
    target.headers = std::move(response_.headers);
    target.onResponse();
    const std::string length = target.headers.getValue("Content-Length");
    // onResponse() may have ended the load. A length that is no number or is negative becomes 0,
    // while a missing one is not told at all.
    if (!length.empty() && !closed)
        target.onContentLength(std::max(std::strtoll(length.c_str(), nullptr, 10), 0LL));
}
