/*
 * Connects to a host by racing its addresses, driven entirely by repeated calls of poll(). Once
 * the lookup has ended, each call first has hasAnswer() sort out the sockets under way, then lets
 * beginNext() start another when none is left or the latest has had its head start. A socket
 * belongs either to sockets_ or to standing_, and the destructor closes both. After kStands the
 * caller takes the socket and polls no more.
 */
#include "net/io/connection_attempt.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/host/net.h"

using namespace std::chrono_literals;

ConnectionAttempt::ConnectionAttempt(const std::string& host, int32_t port)
    : ConnectionAttempt(HostLookup::start(host, port), port) {}

ConnectionAttempt::ConnectionAttempt(std::shared_ptr<const HostLookup> lookup, int32_t port)
    : lookup_(std::move(lookup)), port_(port) {}

ConnectionAttempt::~ConnectionAttempt() {
    for (const pollfd& each : sockets_) close(each.fd);
    if (standing_ >= 0) close(standing_);
}

int ConnectionAttempt::takeSocket() {
    // Leaving -1 behind keeps the destructor from closing what the caller now owns.
    return std::exchange(standing_, -1);
}

ConnectionAttempt::State ConnectionAttempt::poll() {
    constexpr auto kHeadStart = 250ms, kLongestSilence = 15000ms;
    if (!lookup_->hasEnded()) return State::kUnderWay;
    do {
        if (hasAnswer()) return State::kStands;
    } while ((sockets_.empty() || Clock::now() - lastBegin_ >= kHeadStart) && beginNext());
    // Silence counts from the latest beginning: if three addresses begin at 0, 250 and 500 ms and
    // none answers, the attempt fails after 15500 ms. No sockets here means that no address is
    // left either.
    const bool isHopeless = sockets_.empty() || Clock::now() - lastBegin_ > kLongestSilence;
    return isHopeless ? State::kFailed : State::kUnderWay;
}

// False: there is no other address.
bool ConnectionAttempt::beginNext() {
    while (const addrinfo* const address = latest_ ? latest_->ai_next : lookup_->first()) {
        latest_ = address;
        const int descriptor = socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        if (descriptor < 0) continue;
        sockaddr_storage place{};
        // The port goes into a copy, since the lookup is const and may serve other ports.
        std::memcpy(&place, address->ai_addr, address->ai_addrlen);
        // Addresses of version 6 have it at the same place.
        reinterpret_cast<sockaddr_in&>(place).sin_port = htons(uint16_t(port_));
        if (connect(descriptor, reinterpret_cast<sockaddr*>(&place), address->ai_addrlen) == 0 ||
            errno == EINPROGRESS) {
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
        // A refused connection also raises events, so only an error of zero means that it stands.
        // Either way the entry leaves sockets_, so nothing is closed twice.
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
