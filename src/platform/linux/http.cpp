#include "platform/host/http.h"

#include <curl/curl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>
#include <cassert>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "platform/linux/packed_body.h"
#include "platform/linux/proxy_settings.h"

namespace host {

struct HttpTransfer {
    ~HttpTransfer() {
        curl_easy_cleanup(easy);
        curl_slist_free_all(fields);
    }

    CURL* easy = curl_easy_init();
    curl_slist* fields = nullptr;
    HttpState state = HttpState::kRunning;
    HttpFailure failure = HttpFailure::kNone;
    bool isFtp = false, paused = false;
    int status = 0;
    std::string headers, body;
    std::optional<PackedBody> packed;
    size_t bodyRead = 0;
    HttpBody* sent = nullptr;
    int64_t sentTo = 0, delivered = 0;
    uint32_t round = 0;  // the last one that was seen
    const std::thread::id starter = std::this_thread::get_id();
};

namespace {

constexpr size_t kKeptBytes = 65536;

struct Transfers {
    ~Transfers() { curl_multi_cleanup(multi); }

    CURLM* const multi = curl_multi_init();
    uint32_t round = 0;                  // each moves all of them on
    std::vector<curl_socket_t> sockets;  // also of connections that are kept for later
};

Transfers& transfersOfThread() {
    [[maybe_unused]] static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    thread_local Transfers transfers;
    return transfers;
}

// libcurl refuses what a URL should not hold, and movies do not mind.
std::string escaped(const std::string& url) {
    std::string text;
    for (unsigned char c : url) {
        if (c > ' ' && c < 0x7F && !std::strchr("\"<>\\^{}`|", c)) {
            text += char(c);
        } else {
            text += {'%', "0123456789ABCDEF"[c >> 4], "0123456789ABCDEF"[c & 15]};
        }
    }
    return text;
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

size_t onHeader(char* data, size_t, size_t count, HttpTransfer* transfer) {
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
        transfer->status = int(status);
        lookForPacking(*transfer);
    } else {
        transfer->headers.clear();  // the real one follows
    }
    return count;
}

size_t onBody(char* data, size_t, size_t count, HttpTransfer* transfer) {
    if (transfer->isFtp) transfer->status = 200;
    transfer->body.erase(0, std::exchange(transfer->bodyRead, 0));
    transfer->paused = transfer->body.size() >= kKeptBytes;
    if (transfer->paused) return CURL_WRITEFUNC_PAUSE;
    if (transfer->packed) return transfer->packed->unpack({data, count}, transfer->body) ? count : 0;
    transfer->body.append(data, count);
    return count;
}

size_t readBody(char* buffer, size_t, size_t size, HttpTransfer* transfer) {
    const int count = transfer->sent->read(transfer->sentTo, buffer, int(size));
    if (count < 0) return CURL_READFUNC_ABORT;
    transfer->sentTo += count;
    return size_t(count);
}

// A connection that was kept open may turn out to be closed: then all begins again on another.
int seekBody(HttpTransfer* transfer, curl_off_t offset, int origin) {
    if (origin != SEEK_SET) return CURL_SEEKFUNC_CANTSEEK;
    transfer->sentTo = offset;
    return CURL_SEEKFUNC_OK;
}

// libcurl itself follows the environment; what the user has set for the desktop comes first.
void setProxy(CURL* easy, const std::string& url) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
    char* name = nullptr;
    if (curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) ||
        curl_url_get(parts.get(), CURLUPART_HOST, &name, 0)) {
        return;
    }
    const std::optional<Proxy> proxy = desktopProxyFor(name, curl_strnequal(url.c_str(), "https:", 6));
    curl_free(name);
    if (!proxy) return;
    curl_easy_setopt(easy, CURLOPT_PROXY, proxy->host.c_str());
    curl_easy_setopt(easy, CURLOPT_PROXYPORT, long{proxy->port});
    curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
}

// A server may be silent for as long as it likes: its system confirms that it is there. One that is gone
// without a word is given up within two minutes, though libcurl may try a new connection first.
void watchConnection(CURL* easy, Transfers& all) {
    constexpr long kConnecting = 55, kIdle = 20, kProbing = 4;  // seconds; nine probes
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT, kConnecting);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPIDLE, kIdle);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPINTVL, kProbing);
    const curl_sockopt_callback onOpen = [](void* all, curl_socket_t socket, curlsocktype) {
        static_cast<Transfers*>(all)->sockets.push_back(socket);
        return int{CURL_SOCKOPT_OK};
    };
    const curl_closesocket_callback onClose = [](void* all, curl_socket_t socket) {
        std::erase(static_cast<Transfers*>(all)->sockets, socket);
        return close(socket);
    };
    curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, onOpen);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTDATA, &all);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETFUNCTION, onClose);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETDATA, &all);
}

// No probes go out while something that was sent is not confirmed, and the system tries that for a quarter of
// an hour.
void endLostConnections(const Transfers& all) {
    constexpr uint32_t kLongestSilence = 57'000;  // milliseconds; probes keep it shorter
    for (const curl_socket_t socket : all.sockets) {
        tcp_info info = {};
        socklen_t size = sizeof info;
        const bool isKnown = !getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
        if (isKnown && info.tcpi_state == TCP_ESTABLISHED && info.tcpi_unacked &&
            info.tcpi_last_ack_recv > kLongestSilence)
            shutdown(socket, SHUT_RDWR);
    }
}

// Bytes that were sent, or are to be, and that the other system has not confirmed.
int bytesUnderWay(const Transfers& all, CURL* easy) {
    long port = 0;
    curl_easy_getinfo(easy, CURLINFO_LOCAL_PORT, &port);
    for (const curl_socket_t socket : all.sockets) {
        sockaddr_in6 address = {};  // the port of an older one lies in the same place
        socklen_t size = sizeof address;
        int count = 0;
        if (!getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) &&
            ntohs(address.sin6_port) == port && !ioctl(socket, SIOCOUTQ, &count))
            return count;
    }
    return 0;
}

HttpFailure failureOf(CURLcode result) {
    switch (result) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return HttpFailure::kUnknownHost;
        case CURLE_COULDNT_CONNECT:
            return HttpFailure::kRefused;
        case CURLE_OPERATION_TIMEDOUT:
            return HttpFailure::kSilent;
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CONNECT_ERROR:
            return HttpFailure::kUntrusted;
        default:
            return HttpFailure::kBroken;
    }
}

}  // namespace

HttpTransfer* startHttp(const HttpRequest& request) {
    Transfers& all = transfersOfThread();
    auto transfer = std::make_unique<HttpTransfer>();
    CURL* const easy = transfer->easy;
    if (!all.multi || !easy) return nullptr;
    transfer->round = all.round;
    transfer->isFtp = curl_strnequal(request.url.c_str(), "ftp:", 4);
    for (const std::string& field : request.headers) {
        transfer->fields = curl_slist_append(transfer->fields, field.c_str());
    }
    transfer->fields = curl_slist_append(transfer->fields, "Expect:");

    const std::string url = escaped(request.url);
    curl_easy_setopt(easy, CURLOPT_URL, url.c_str());
    setProxy(easy, url);
    watchConnection(easy, all);
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https,ftp");
    curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, transfer->fields);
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
    if (request.longBody) {
        constexpr long kPiece = 512 * 1024;
        transfer->sent = request.longBody;
        curl_easy_setopt(easy, CURLOPT_POST, 1L);
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.longBody->size()));
        curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, kPiece);
        curl_easy_setopt(easy, CURLOPT_READFUNCTION, readBody);
        curl_easy_setopt(easy, CURLOPT_READDATA, transfer.get());
        curl_easy_setopt(easy, CURLOPT_SEEKFUNCTION, seekBody);
        curl_easy_setopt(easy, CURLOPT_SEEKDATA, transfer.get());
    } else if (request.post) {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
        curl_easy_setopt(easy, CURLOPT_COPYPOSTFIELDS, request.body.data());
    }
    return curl_multi_add_handle(all.multi, easy) == CURLM_OK ? transfer.release() : nullptr;
}

void closeHttp(HttpTransfer* transfer) {
    assert(!transfer || transfer->starter == std::this_thread::get_id());
    curl_multi_remove_handle(transfersOfThread().multi, transfer->easy);
    delete transfer;
}

HttpState pollHttp(HttpTransfer* transfer) {
    assert(!transfer || transfer->starter == std::this_thread::get_id());
    if (transfer->state != HttpState::kRunning) return transfer->state;
    Transfers& all = transfersOfThread();
    const bool goesOn = transfer->paused && transfer->bodyRead == transfer->body.size();
    if (goesOn) {
        transfer->paused = false;
        curl_easy_pause(transfer->easy, CURLPAUSE_CONT);
    }
    // What another transfer's round has brought is looked at first: hundreds may wait for their servers.
    const bool hasNews = std::exchange(transfer->round, all.round) != all.round;
    if (hasNews && !goesOn) return transfer->state;
    transfer->round = ++all.round;
    endLostConnections(all);
    int count;
    curl_multi_perform(all.multi, &count);
    while (const CURLMsg* message = curl_multi_info_read(all.multi, &count)) {
        HttpTransfer* ended;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &ended);
        if (message->data.result == CURLE_OK && ended->isFtp) ended->status = 200;
        const bool isWhole = message->data.result == CURLE_OK && (!ended->packed || ended->packed->isWhole());
        ended->state = isWhole && ended->status ? HttpState::kEnded : HttpState::kFailed;
        if (ended->state == HttpState::kFailed) ended->failure = failureOf(message->data.result);
    }
    return transfer->state;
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
    const int underWay = isRunning ? bytesUnderWay(transfersOfThread(), transfer->easy) : 0;
    // What TLS adds is under way, too.
    return transfer->delivered = std::max(transfer->delivered, httpBytesSent(transfer) - underWay);
}

}  // namespace host
