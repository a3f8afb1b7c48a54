#include "platform/linux/http_connections.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "platform/host/net.h"

namespace host {
namespace {

// An older address has its port in the same place.
sockaddr_in6 ownAddress(curl_socket_t socket) {
    sockaddr_in6 address = {};
    socklen_t size = sizeof address;
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    return address;
}

int ownPort(curl_socket_t socket) {
    return ntohs(ownAddress(socket).sin6_port);
}

int portOf(CURL* easy) {
    long port = 0;
    curl_easy_getinfo(easy, CURLINFO_LOCAL_PORT, &port);
    return int(port);
}

// Only the system knows all addresses that are its own.
bool hasLostAddress(curl_socket_t connection) {
    sockaddr_in6 address = ownAddress(connection);
    address.sin6_port = 0;
    const int trial = socket(address.sin6_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isGone =
        bind(trial, reinterpret_cast<sockaddr*>(&address), sizeof address) && errno == EADDRNOTAVAIL;
    close(trial);
    return isGone;
}

// True: something was there, or the other end is closed.
bool takeWaiting(curl_socket_t socket) {
    char bytes[4096];
    ssize_t count = recv(socket, bytes, sizeof bytes, MSG_DONTWAIT);
    const bool hasNews = count >= 0;
    while (count > 0) count = recv(socket, bytes, sizeof bytes, MSG_DONTWAIT);
    return hasNews;
}

bool isFtp(CURL* easy) {
    const char* url = nullptr;
    curl_easy_getinfo(easy, CURLINFO_EFFECTIVE_URL, &url);
    return url && curl_strnequal(url, "ftp:", 4);
}

}  // namespace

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

int HttpConnections::onInterest(CURL*, curl_socket_t socket, int interest, void* connections, void*) {
    auto& all = *static_cast<HttpConnections*>(connections);
    const int ready = all.ready_;
    for (Connection& each : all.connections_) {
        if (each.socket == socket) each.isWatched = interest != CURL_POLL_REMOVE;
    }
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

// Over a kept connection libcurl 7.88 may read a server's answer together with its question, and then takes
// the next step only when it is called.
void HttpConnections::workWithoutEvents() {
    int running;
    curl_multi_perform(multi, &running);
}

// A server may be silent for a while: its system confirms that it is there. One that is gone without a word
// is given up within two minutes, though libcurl may try a new connection first.
void HttpConnections::watch(CURL* easy) {
    constexpr long kConnecting = 55;  // seconds
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT, kConnecting);
    const curl_sockopt_callback onOpen = [](void* all, curl_socket_t socket, curlsocktype) {
        watchConnection(socket);
        static_cast<HttpConnections*>(all)->connections_.push_back({socket});
        return int{CURL_SOCKOPT_OK};
    };
    const curl_closesocket_callback onClose = [](void* all, curl_socket_t socket) {
        std::erase_if(static_cast<HttpConnections*>(all)->connections_,
                      [=](const Connection& each) { return each.socket == socket; });
        return close(socket);
    };
    curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, onOpen);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTDATA, this);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETFUNCTION, onClose);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETDATA, this);
}

void HttpConnections::add(CURL* easy) {
    endLost();  // or libcurl would take one of them
    busy_.push_back(easy);
    curl_multi_add_handle(multi, easy);
}

void HttpConnections::remove(CURL* easy) {
    std::erase(busy_, easy);
    curl_multi_remove_handle(multi, easy);
}

// No transfer uses it. One by FTP has several, of which only one is known. libcurl 8 tells the port only when
// the connection is there with its TLS, and does not watch what stands still.
bool HttpConnections::isKept(const Connection& connection) const {
    if (connection.isWatched) return false;
    const int port = ownPort(connection.socket);
    return std::ranges::none_of(busy_, [=](CURL* easy) { return portOf(easy) == port || isFtp(easy); });
}

// A request on a connection whose own address is gone would wait for a minute. So what is kept ends at once
// if there is another network. What is under way, and all while there is none, goes on if the address is soon
// back, as after a moment without the radio.
bool HttpConnections::isStranded(const Connection& connection) const {
    constexpr auto kLongestGap = std::chrono::seconds(5);
    if (!connection.withoutAddressSince) return false;
    if (Clock::now() - *connection.withoutAddressSince > kLongestGap) return true;
    return !isOffline() && isKept(connection);
}

// What a server sends unasked is its goodbye. libcurl 7.88 takes that for a sign of life as long as it can be
// read, and loses a request to each such connection.
void HttpConnections::endLost() {
    for (Connection& each : connections_) {
        if (!hasLostAddress(each.socket)) {
            each.withoutAddressSince.reset();
        } else if (!each.withoutAddressSince) {
            each.withoutAddressSince = Clock::now();
        }
        if (isStranded(each) || isConnectionLost(each.socket) || (isKept(each) && takeWaiting(each.socket)))
            shutdown(each.socket, SHUT_RDWR);
    }
}

int HttpConnections::bytesUnderWay(CURL* easy) const {
    const int port = portOf(easy);
    int count = 0;
    for (const Connection& each : connections_) {
        if (ownPort(each.socket) == port && !ioctl(each.socket, SIOCOUTQ, &count)) break;
    }
    return count;
}

}  // namespace host
