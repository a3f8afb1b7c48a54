#include "platform/linux/http_connections.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <span>

namespace host {

HttpConnections::HttpConnections() : ready_(epoll_create1(EPOLL_CLOEXEC)) {
    constexpr long kMostKept = 64;
    curl_multi_setopt(multi, CURLMOPT_MAXCONNECTS, kMostKept);
    curl_multi_setopt(multi, CURLMOPT_SOCKETFUNCTION, onInterest);
    curl_multi_setopt(multi, CURLMOPT_SOCKETDATA, this);
    curl_multi_setopt(multi, CURLMOPT_TIMERFUNCTION, onTimer);
    curl_multi_setopt(multi, CURLMOPT_TIMERDATA, this);
}

HttpConnections::~HttpConnections() {
    curl_multi_cleanup(multi);
    close(ready_);
}

int HttpConnections::onInterest(CURL*, curl_socket_t socket, int interest, void* all, void*) {
    const int ready = static_cast<HttpConnections*>(all)->ready_;
    if (interest == CURL_POLL_REMOVE) {
        epoll_ctl(ready, EPOLL_CTL_DEL, socket, nullptr);
        return 0;
    }
    epoll_event event = {};
    if (interest & CURL_POLL_IN) event.events |= EPOLLIN;
    if (interest & CURL_POLL_OUT) event.events |= EPOLLOUT;
    event.data.fd = socket;
    if (epoll_ctl(ready, EPOLL_CTL_MOD, socket, &event)) epoll_ctl(ready, EPOLL_CTL_ADD, socket, &event);
    return 0;
}

int HttpConnections::onTimer(CURLM*, long milliseconds, void* all) {
    std::optional<Clock::time_point>& due = static_cast<HttpConnections*>(all)->due_;
    due.reset();
    if (milliseconds >= 0) due = Clock::now() + std::chrono::milliseconds(milliseconds);
    return 0;
}

bool HttpConnections::work() {
    constexpr int kAtOnce = 64;
    epoll_event events[kAtOnce];
    const int count = epoll_wait(ready_, events, kAtOnce, 0);
    int running;
    for (const epoll_event& event : std::span(events, size_t(std::max(count, 0)))) {
        int what = 0;
        if (event.events & EPOLLIN) what |= CURL_CSELECT_IN;
        if (event.events & EPOLLOUT) what |= CURL_CSELECT_OUT;
        if (event.events & (EPOLLERR | EPOLLHUP)) what |= CURL_CSELECT_ERR;
        curl_multi_socket_action(multi, event.data.fd, what, &running);
    }
    if (!due_ || Clock::now() < *due_) return count > 0;
    due_.reset();
    curl_multi_socket_action(multi, CURL_SOCKET_TIMEOUT, 0, &running);
    return true;
}

// A server may be silent for a while: its system confirms that it is there. One that is gone without a word
// is given up within two minutes, though libcurl may try a new connection first.
void HttpConnections::watch(CURL* easy) {
    constexpr long kConnecting = 55, kIdle = 20, kProbing = 4;  // seconds; nine probes
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT, kConnecting);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPIDLE, kIdle);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPINTVL, kProbing);
    const curl_sockopt_callback onOpen = [](void* all, curl_socket_t socket, curlsocktype) {
        static_cast<HttpConnections*>(all)->sockets_.push_back(socket);
        return int{CURL_SOCKOPT_OK};
    };
    const curl_closesocket_callback onClose = [](void* all, curl_socket_t socket) {
        std::erase(static_cast<HttpConnections*>(all)->sockets_, socket);
        return close(socket);
    };
    curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, onOpen);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTDATA, this);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETFUNCTION, onClose);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETDATA, this);
}

// No probes go out while something that was sent is not confirmed, and the system tries that for a quarter of
// an hour.
void HttpConnections::endLost() const {
    constexpr uint32_t kLongestSilence = 57'000;  // milliseconds; probes keep it shorter
    for (const curl_socket_t socket : sockets_) {
        tcp_info info = {};
        socklen_t size = sizeof info;
        const bool isKnown = !getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
        if (isKnown && info.tcpi_state == TCP_ESTABLISHED && info.tcpi_unacked &&
            info.tcpi_last_ack_recv > kLongestSilence)
            shutdown(socket, SHUT_RDWR);
    }
}

int HttpConnections::bytesUnderWay(CURL* easy) const {
    long port = 0;
    curl_easy_getinfo(easy, CURLINFO_LOCAL_PORT, &port);
    for (const curl_socket_t socket : sockets_) {
        sockaddr_in6 address = {};  // the port of an older one lies in the same place
        socklen_t size = sizeof address;
        int count = 0;
        if (!getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) &&
            ntohs(address.sin6_port) == port && !ioctl(socket, SIOCOUTQ, &count))
            return count;
    }
    return 0;
}

}  // namespace host
