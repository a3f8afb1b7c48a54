#include "platform/host/http.h"

#include <curl/curl.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "foundation/strings/url_text.h"
#include "platform/host/http_news.h"
#include "platform/linux/http_connections.h"
#include "platform/linux/packed_body.h"
#include "platform/linux/proxy_settings.h"

namespace host {

using Clock = std::chrono::steady_clock;

struct HttpTransfer {
    ~HttpTransfer() {
        curl_easy_cleanup(easy);
        curl_slist_free_all(fields);
    }

    CURL* easy = curl_easy_init();
    curl_slist* fields = nullptr;
    std::string site, page;  // "http://host:port"; the address without its query
    HttpState state = HttpState::kRunning;
    HttpFailure failure = HttpFailure::kNone;
    bool isFtp = false, isWaiting = true, paused = false, waitsForBody = false;
    bool changesSomething = false, wasAsked = false;
    long askedAfter = 0;                     // bytes that had gone out before the request did
    Clock::time_point heard = Clock::now();  // since then its server has been silent, or it waits
    bool* news = nullptr;
    int status = 0;
    std::string headers, body;
    std::optional<PackedBody> packed;
    size_t bodyRead = 0;
    HttpBody* sent = nullptr;
    std::function<bool(const std::string&)> mayReach;
    int port = 0;
    bool hasProxy = false;  // by the desktop's settings; the environment's is libcurl's matter
    int64_t sentTo = 0, delivered = 0, deliveredAtLastLook = 0;
    uint32_t round = 0;  // the last one that was seen
    const std::thread::id starter = std::this_thread::get_id();
};

namespace {

constexpr size_t kKeptBytes = 65536;
constexpr auto kLongestSilence = std::chrono::minutes(5);

struct Transfers {
    HttpConnections connections;
    std::map<std::string, std::vector<HttpTransfer*>> sites;  // those that have not ended, oldest first
    int underWay = 0;
    bool hasRoom = false;  // since the last look at those that wait
    uint32_t round = 0;    // each moves all of them on
    Clock::time_point nextLook;
};

// libcurl takes long to load, so it waits for the first transfer.
thread_local bool hadTransfers = false;

Transfers& transfersOfThread() {
    hadTransfers = true;
    [[maybe_unused]] static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    thread_local Transfers transfers;
    return transfers;
}

void dropField(std::string& headers, std::string_view name) {
    for (size_t line = 0; line < headers.size();) {
        const size_t next = headers.find('\n', line) + 1;
        if (curl_strnequal(&headers[line], name.data(), name.size())) {
            headers.erase(line, next - line);
        } else {
            line = next;
        }
    }
}

// Some servers pack what nobody has asked them to. The fields that tell of it do not hold for what is read.
void lookForPacking(HttpTransfer& transfer) {
    curl_header* field;
    if (curl_easy_header(transfer.easy, "Content-Encoding", 0, CURLH_HEADER, -1, &field)) return;
    const auto isNamed = [=](const char* name) { return curl_strequal(field->value, name); };
    if (!isNamed("gzip") && !isNamed("x-gzip") && !isNamed("deflate")) return;
    transfer.packed.emplace();
    dropField(transfer.headers, "Content-Encoding:");
    dropField(transfer.headers, "Content-Length:");
}

void tell(HttpTransfer* transfer) {
    if (transfer->news) *transfer->news = true;
}

size_t onHeader(char* data, size_t, size_t count, HttpTransfer* transfer) {
    transfer->heard = Clock::now();
    if (transfer->status || transfer->isFtp) return count;
    std::string_view line(data, count);
    line = line.substr(0, line.find_last_not_of("\r\n") + 1);
    if (!line.empty()) {
        transfer->headers.append(line).push_back('\n');
        return transfer->headers.size() <= kKeptBytes ? count : 0;
    }
    long status = 0;
    curl_easy_getinfo(transfer->easy, CURLINFO_RESPONSE_CODE, &status);
    if (status >= 200) {
        tell(transfer);
        transfer->status = int(status);
        lookForPacking(*transfer);
    } else {
        transfer->headers.clear();  // the real one follows
    }
    return count;
}

size_t onBody(char* data, size_t, size_t count, HttpTransfer* transfer) {
    transfer->heard = Clock::now();
    tell(transfer);
    if (transfer->isFtp) transfer->status = 200;
    transfer->body.erase(0, std::exchange(transfer->bodyRead, 0));
    transfer->paused = transfer->body.size() >= kKeptBytes;
    if (transfer->paused) {
        transfersOfThread().hasRoom = true;
        return CURL_WRITEFUNC_PAUSE;
    }
    if (transfer->packed) return transfer->packed->unpack({data, count}, transfer->body) ? count : 0;
    transfer->body.append(data, count);
    return count;
}

size_t readBody(char* buffer, size_t, size_t size, HttpTransfer* transfer) {
    const int count = transfer->sent->read(transfer->sentTo, buffer, int(size));
    if (count < 0) return CURL_READFUNC_ABORT;
    transfer->waitsForBody = count == 0;
    if (transfer->waitsForBody) return CURL_READFUNC_PAUSE;
    transfer->sentTo += count;
    return size_t(count);
}

// A connection that was kept open may turn out to be closed. Then libcurl asks again on another; but what
// changes something at the server must not reach it twice.
int beforeAsking(void* data, char* address, char*, int port, int) {
    auto* const transfer = static_cast<HttpTransfer*>(data);
    const bool isProxy = transfer->hasProxy || port != transfer->port;
    if (transfer->mayReach && !isProxy && !transfer->mayReach(address)) return CURL_PREREQFUNC_ABORT;
    long sent = 0;
    curl_easy_getinfo(transfer->easy, CURLINFO_REQUEST_SIZE, &sent);
    if (!std::exchange(transfer->wasAsked, true)) transfer->askedAfter = sent;
    const bool mayHaveArrived = sent > transfer->askedAfter;
    return transfer->changesSomething && mayHaveArrived ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

std::string partOf(const std::string& url, CURLUPart part) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
    char* text = nullptr;
    if (curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) ||
        curl_url_get(parts.get(), part, &text, CURLU_DEFAULT_PORT))
        return "";
    const std::unique_ptr<char, decltype(&curl_free)> owned(text, curl_free);
    return text;
}

// libcurl itself follows the environment; what the user has set for the desktop comes first.
void setProxy(HttpTransfer& transfer, const std::string& url) {
    CURL* const easy = transfer.easy;
    const std::string name = partOf(url, CURLUPART_HOST);
    if (name.empty()) return;
    const std::optional<Proxy> proxy =
        desktopProxyFor(name.c_str(), curl_strnequal(url.c_str(), "https:", 6));
    if (!proxy) return;
    transfer.hasProxy = !proxy->host.empty();
    curl_easy_setopt(easy, CURLOPT_PROXY, proxy->host.c_str());
    curl_easy_setopt(easy, CURLOPT_PROXYPORT, long{proxy->port});
    curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
    if (proxy->isSocks) curl_easy_setopt(easy, CURLOPT_PROXYTYPE, long{CURLPROXY_SOCKS5_HOSTNAME});
    if (proxy->user.empty()) return;
    curl_easy_setopt(easy, CURLOPT_PROXYUSERNAME, proxy->user.c_str());
    curl_easy_setopt(easy, CURLOPT_PROXYPASSWORD, proxy->password.c_str());
}

// Of a transfer that has found no server to talk to.
HttpFailure whyUnreached(const HttpTransfer& transfer, CURLcode result) {
    long systemError = 0;
    curl_easy_getinfo(transfer.easy, CURLINFO_OS_ERRNO, &systemError);
    const bool isUnknown = result != CURLE_COULDNT_CONNECT;
    if ((isUnknown || systemError == ENETUNREACH) && isOffline()) return HttpFailure::kOffline;
    const bool isSecure = transfer.site.starts_with("https:");
    if (result == CURLE_COULDNT_RESOLVE_PROXY ||
        !proxyFor(partOf(transfer.site, CURLUPART_HOST), isSecure).host.empty())
        return HttpFailure::kNoProxy;
    return isUnknown ? HttpFailure::kUnknownHost : HttpFailure::kRefused;
}

// Of one whose SOCKS proxy has not led it to its server.
HttpFailure whyNotLed(const HttpTransfer& transfer) {
    long reason = 0;
    curl_easy_getinfo(transfer.easy, CURLINFO_PROXY_ERROR, &reason);
    switch (reason) {
        case CURLPX_REPLY_HOST_UNREACHABLE:
            return HttpFailure::kUnknownHost;
        case CURLPX_REPLY_CONNECTION_REFUSED:
            return HttpFailure::kRefused;
        case CURLPX_NO_AUTH:
        case CURLPX_USER_REJECTED:
            return HttpFailure::kProxyWantsLogin;
        default:
            return HttpFailure::kProxyRefuses;
    }
}

HttpFailure failureOf(const HttpTransfer& transfer, CURLcode result) {
    constexpr long kWantsLogin = 407, kFirstError = 400;
    long proxyStatus = 0;  // of one that was asked to lead to a server
    curl_easy_getinfo(transfer.easy, CURLINFO_HTTP_CONNECTCODE, &proxyStatus);
    if (proxyStatus == kWantsLogin) return HttpFailure::kProxyWantsLogin;
    if (proxyStatus >= kFirstError) return HttpFailure::kProxyRefuses;
    switch (result) {
        case CURLE_PROXY:
            return whyNotLed(transfer);
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_CONNECT:
            return whyUnreached(transfer, result);
        case CURLE_OPERATION_TIMEDOUT:
            return HttpFailure::kSilent;
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CONNECT_ERROR:
            return HttpFailure::kUntrusted;
        default:
            return HttpFailure::kBroken;
    }
}

// --- Who goes and who waits

void leaveSite(Transfers& all, HttpTransfer* transfer) {
    const auto site = all.sites.find(transfer->site);
    if (site == all.sites.end() || !std::erase(site->second, transfer)) return;
    if (!transfer->isWaiting) --all.underWay;
    all.hasRoom = true;
    if (site->second.empty()) all.sites.erase(site);
}

void end(Transfers& all, HttpTransfer* transfer, HttpFailure failure) {
    transfer->state = failure == HttpFailure::kNone ? HttpState::kEnded : HttpState::kFailed;
    transfer->failure = failure;
    tell(transfer);
    all.connections.remove(transfer->easy);
    leaveSite(all, transfer);
}

// A page that answers will come to the other requests, too. From one that does not, those that have waited
// for long go with the one that has failed: else they would pile up.
void tellThoseBehind(Transfers& all, const HttpTransfer& ended) {
    const auto site = all.sites.find(ended.site);
    if (site == all.sites.end()) return;
    const Clock::time_point now = Clock::now();
    for (HttpTransfer* transfer : std::vector(site->second)) {
        if (!transfer->isWaiting || transfer->page != ended.page) continue;
        if (ended.state == HttpState::kEnded) {
            transfer->heard = now;
        } else if (now - transfer->heard >= kLongestSilence) {
            end(all, transfer, ended.failure);
        }
    }
}

// As in browsers, a server gets a few connections at a time, and other requests wait in their order. A page
// that hangs in all of them leaves room for its neighbours. What nobody reads, as while a dialog is open,
// takes no place.
void letIn(Transfers& all) {
    constexpr size_t kMostOfSite = 6, kMoreForNeighbours = 2;
    constexpr int kMostInAll = 256;
    for (const auto& [name, transfers] : all.sites) {
        std::vector<std::string_view> busy;  // their pages
        std::string_view holder;             // of all places
        const auto take = [&](std::string_view page) {
            busy.push_back(page);
            if (std::ranges::count(busy, page) == long{kMostOfSite}) holder = page;
        };
        for (const HttpTransfer* transfer : transfers) {
            if (!transfer->isWaiting && !transfer->paused) take(transfer->page);
        }
        for (HttpTransfer* transfer : transfers) {
            const size_t places = kMostOfSite + (holder.empty() ? 0 : kMoreForNeighbours);
            if (busy.size() >= places || all.underWay >= kMostInAll) break;
            if (!transfer->isWaiting || transfer->page == holder) continue;
            transfer->isWaiting = false;
            transfer->heard = Clock::now();
            ++all.underWay;
            take(transfer->page);
            all.connections.add(transfer->easy);
        }
    }
}

// Bytes of an upload that are confirmed are a sign of life, too.
bool isSilent(HttpTransfer* transfer, Clock::time_point now) {
    if (transfer->paused) transfer->heard = now;
    if (now - transfer->heard < kLongestSilence) return false;
    const int64_t delivered = httpBytesDelivered(transfer);
    if (std::exchange(transfer->deliveredAtLastLook, delivered) == delivered) return true;
    transfer->heard = now;
    return false;
}

// A server that is there may think for a while, but a request does not hold its place for ever.
void endSilent(Transfers& all) {
    const Clock::time_point now = Clock::now();
    std::vector<HttpTransfer*> silent;
    for (const auto& [name, transfers] : all.sites) {
        std::ranges::copy_if(transfers, std::back_inserter(silent), [=](HttpTransfer* transfer) {
            return !transfer->isWaiting && isSilent(transfer, now);
        });
    }
    for (HttpTransfer* transfer : silent) {
        end(all, transfer, HttpFailure::kSilent);
        tellThoseBehind(all, *transfer);
    }
}

void takeEnded(Transfers& all) {
    int count;
    while (const CURLMsg* message = curl_multi_info_read(all.connections.multi, &count)) {
        HttpTransfer* ended;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &ended);
        const CURLcode result = message->data.result;
        if (result == CURLE_OK && ended->isFtp) ended->status = 200;
        const bool isWhole =
            result == CURLE_OK && ended->status && (!ended->packed || ended->packed->isWhole());
        end(all, ended, isWhole ? HttpFailure::kNone : failureOf(*ended, result));
        tellThoseBehind(all, *ended);
    }
}

void moveOn(Transfers& all) {
    constexpr auto kBetweenLooks = std::chrono::seconds(1);
    constexpr int kMostTurns = 8;  // in which a place that gets free is taken at once
    if (const auto now = Clock::now(); now >= all.nextLook) {
        all.nextLook = now + kBetweenLooks;
        all.connections.endLost();
        endSilent(all);
    }
    const bool hasFtp =
        std::ranges::any_of(all.sites, [](const auto& site) { return site.second.front()->isFtp; });
    if (hasFtp) all.connections.workWithoutEvents();
    bool hasMoved = true;
    for (int turn = 0; hasMoved && turn < kMostTurns; ++turn) {
        if (std::exchange(all.hasRoom, false)) letIn(all);
        hasMoved = all.connections.work();
        takeEnded(all);
    }
}

}  // namespace

HttpTransfer* startHttp(const HttpRequest& request) {
    Transfers& all = transfersOfThread();
    auto transfer = std::make_unique<HttpTransfer>();
    CURL* const easy = transfer->easy;
    if (!all.connections.multi || !easy) return nullptr;
    transfer->round = all.round;
    transfer->isFtp = curl_strnequal(request.url.c_str(), "ftp:", 4);
    for (const std::string& field : request.headers) {
        transfer->fields = curl_slist_append(transfer->fields, field.c_str());
        // The server may do so without a word, just when the next request is under way.
        if (curl_strequal(field.c_str(), "Connection: close"))
            curl_easy_setopt(easy, CURLOPT_FORBID_REUSE, 1L);
    }
    transfer->fields = curl_slist_append(transfer->fields, "Expect:");

    const std::string url = escapedAddress(request.url);
    transfer->page = url.substr(0, url.find('?'));
    transfer->site = url.substr(0, url.find_first_of("/?", url.find("://") + 3));
    curl_easy_setopt(easy, CURLOPT_URL, url.c_str());
    setProxy(*transfer, url);
    all.connections.watch(easy);
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https,ftp");
    curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, transfer->fields);
    static curl_slist* const radioAnswers = curl_slist_append(nullptr, "ICY 200 OK");  // of many stations
    curl_easy_setopt(easy, CURLOPT_HTTP200ALIASES, radioAnswers);
    curl_easy_setopt(easy, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    // Without a limit, a reply of a length that is no number would be complete wherever it ends.
    curl_easy_setopt(easy, CURLOPT_MAXFILESIZE_LARGE, std::numeric_limits<curl_off_t>::max());
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // closing does not wait for a slow name server
    curl_easy_setopt(easy, CURLOPT_PRIVATE, transfer.get());
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, onHeader);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, transfer.get());
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, onBody);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, transfer.get());
    if (const char* authorities = std::getenv("SSL_CERT_FILE"))
        curl_easy_setopt(easy, CURLOPT_CAINFO, authorities);
    transfer->changesSomething = request.longBody || request.post;
    if (transfer->changesSomething) {
        // Servers close what was idle for some seconds, perhaps just when a request is under way.
        constexpr long kLongestIdle = 3;
        curl_easy_setopt(easy, CURLOPT_MAXAGE_CONN, kLongestIdle);
    }
    transfer->mayReach = request.mayReach;
    transfer->port = std::atoi(partOf(url, CURLUPART_PORT).c_str());
    curl_easy_setopt(easy, CURLOPT_PREREQFUNCTION, beforeAsking);
    curl_easy_setopt(easy, CURLOPT_PREREQDATA, transfer.get());
    if (request.longBody) {
        constexpr long kPiece = 512 * 1024;
        transfer->sent = request.longBody;
        curl_easy_setopt(easy, CURLOPT_POST, 1L);
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.longBody->size()));
        curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, kPiece);
        curl_easy_setopt(easy, CURLOPT_READFUNCTION, readBody);
        curl_easy_setopt(easy, CURLOPT_READDATA, transfer.get());
    } else if (request.post) {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
        curl_easy_setopt(easy, CURLOPT_COPYPOSTFIELDS, request.body.data());
    }
    all.sites[transfer->site].push_back(transfer.get());
    all.hasRoom = true;
    return transfer.release();
}

void closeHttp(HttpTransfer* transfer) {
    assert(!transfer || transfer->starter == std::this_thread::get_id());
    Transfers& all = transfersOfThread();
    all.connections.remove(transfer->easy);
    leaveSite(all, transfer);
    delete transfer;
}

HttpState pollHttp(HttpTransfer* transfer) {
    assert(!transfer || transfer->starter == std::this_thread::get_id());
    if (transfer->state != HttpState::kRunning) return transfer->state;
    Transfers& all = transfersOfThread();
    const bool goesOn = transfer->paused && transfer->bodyRead == transfer->body.size();
    if (goesOn) {
        transfer->paused = false;
        transfer->heard = Clock::now();
        curl_easy_pause(transfer->easy, CURLPAUSE_CONT);
    }
    if (transfer->waitsForBody) {
        transfer->heard = Clock::now();
        curl_easy_pause(transfer->easy, transfer->paused ? CURLPAUSE_RECV : CURLPAUSE_CONT);
    }
    // What another transfer's round has brought is looked at first: hundreds may wait for their servers.
    const bool hasNews = std::exchange(transfer->round, all.round) != all.round;
    if (hasNews && !goesOn) return transfer->state;
    transfer->round = ++all.round;
    moveOn(all);
    return transfer->state;
}

void moveHttp() {
    if (!hadTransfers) return;
    Transfers& all = transfersOfThread();
    if (all.sites.empty()) return;
    ++all.round;
    moveOn(all);
}

void watchHttp(HttpTransfer* transfer, bool* news) {
    transfer->news = news;
}

HttpFailure httpFailure(HttpTransfer* transfer) {
    return transfer->failure;
}

int httpStatus(HttpTransfer* transfer) {
    return transfer->status;
}

std::string httpHeaders(HttpTransfer* transfer) {
    return transfer->status ? transfer->headers : "";
}

int readHttp(HttpTransfer* transfer, void* buffer, int size) {
    const size_t count = transfer->body.copy(static_cast<char*>(buffer), size_t(size), transfer->bodyRead);
    transfer->bodyRead += count;
    return int(count);
}

int64_t httpBytesSent(HttpTransfer* transfer) {
    curl_off_t count = 0;
    curl_easy_getinfo(transfer->easy, CURLINFO_SIZE_UPLOAD_T, &count);
    return count;
}

int64_t httpBytesDelivered(HttpTransfer* transfer) {
    const bool isRunning = transfer->state == HttpState::kRunning;
    const int underWay = isRunning ? transfersOfThread().connections.bytesUnderWay(transfer->easy) : 0;
    // What TLS adds is under way, too.
    return transfer->delivered = std::max(transfer->delivered, httpBytesSent(transfer) - underWay);
}

}  // namespace host
