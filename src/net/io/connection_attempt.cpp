#include "net/io/connection_attempt.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "platform/host/net.h"

using namespace std::chrono_literals;

ConnectionAttempt::ConnectionAttempt(const std::string& host, int32_t port)
    : lookup_(HostLookup::start(host, port)) {}

ConnectionAttempt::~ConnectionAttempt() {
    for (const pollfd& each : sockets_) close(each.fd);
    if (standing_ >= 0) close(standing_);
}

int ConnectionAttempt::takeSocket() {
    return std::exchange(standing_, -1);
}

ConnectionAttempt::State ConnectionAttempt::poll() {
    constexpr auto kHeadStart = 250ms, kLongestSilence = 15000ms;
    if (!lookup_->hasEnded()) return State::kUnderWay;
    do {
        if (hasAnswer()) return State::kStands;
    } while ((sockets_.empty() || Clock::now() - lastBegin_ >= kHeadStart) && beginNext());
    const bool isHopeless = sockets_.empty() || Clock::now() - lastBegin_ > kLongestSilence;
    return isHopeless ? State::kFailed : State::kUnderWay;
}

// False: there is no other address.
bool ConnectionAttempt::beginNext() {
    while (const addrinfo* const address = lookup_->next()) {
        const int descriptor = socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        if (descriptor < 0) continue;
        if (connect(descriptor, address->ai_addr, address->ai_addrlen) == 0 || errno == EINPROGRESS) {
            sockets_.push_back({descriptor, POLLOUT, 0});
            lastBegin_ = Clock::now();
            return true;
        }
        close(descriptor);
    }
    return false;
}

// Those that have failed go.
bool ConnectionAttempt::hasAnswer() {
    if (::poll(sockets_.data(), sockets_.size(), 0) <= 0) return false;
    std::erase_if(sockets_, [this](const pollfd& each) {
        if (!each.revents || standing_ >= 0) return false;
        int error = 0;
        socklen_t size = sizeof error;
        if (getsockopt(each.fd, SOL_SOCKET, SO_ERROR, &error, &size) || error) {
            close(each.fd);
        } else {
            standing_ = each.fd;
        }
        return true;
    });
    if (standing_ < 0) return false;
    const int on = 1;
    setsockopt(standing_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    host::watchConnection(standing_);
    return true;
}
