#include "net/io/socket_base.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <thread>
#include <utility>
#include <vector>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"

// Shared with the thread that asks for the name, so that nobody need wait for that.
struct SocketBase::Lookup {
    ~Lookup() {
        if (addresses) freeaddrinfo(addresses);
    }
    void run(const std::string& host, int32_t port) {
        addrinfo hints{};
        hints.ai_socktype = SOCK_STREAM;
        hints.ai_flags = AI_NUMERICSERV;
        const bool bracketed = host.starts_with('[') && host.ends_with(']');
        const std::string name = bracketed ? host.substr(1, host.size() - 2) : host;
        if (getaddrinfo(name.c_str(), std::to_string(port).c_str(), &hints, &addresses) == 0)
            next = addresses;
        ended = true;
    }

    addrinfo* addresses = nullptr;
    const addrinfo* next = nullptr;  // to try
    std::atomic<bool> ended = false;
};

static bool wouldWait() {
    return errno == EAGAIN || errno == EINTR;
}

SocketBase::SocketBase(Player& player) : RegisteredStream(player.globals->streams, &player) {}

SocketBase::~SocketBase() {
    closeDescriptor();
}

void SocketBase::closeDescriptor() {
    if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
}

void SocketBase::close(bool silent) {
    const State before = std::exchange(state_, kClosed);
    closeDescriptor();
    lookup_.reset();
    if (before == kConnected && !silent) onClose();
    if (before == kResolving || before == kConnecting) onConnect(true);
    closed = true;
}

// --- Connecting

void SocketBase::connect(const std::string& host, int32_t port) {
    if (state_ != kClosed || closed) return;
    state_ = kResolving;
    connectStart_ = getMilliseconds();
    lookup_ = std::make_shared<Lookup>();
    if (IpAddress().parse(host, true)) return lookup_->run(host, port);
    std::thread([lookup = lookup_, host, port] { lookup->run(host, port); }).detach();
}

void SocketBase::connectToNext() {
    state_ = kConnecting;
    while (const addrinfo* at = lookup_->next) {
        lookup_->next = at->ai_next;
        closeDescriptor();
        descriptor_ = socket(at->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        address_.fromSocketAddress(at->ai_addr);
        if (descriptor_ < 0) continue;
        if (::connect(descriptor_, at->ai_addr, at->ai_addrlen) == 0 || errno == EINPROGRESS) return;
    }
    close();
}

void SocketBase::pollConnect() {
    pollfd wait{descriptor_, POLLOUT, 0};
    if (::poll(&wait, 1, 0) <= 0) return;
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error) return connectToNext();
    const int on = 1;
    setsockopt(descriptor_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    lookup_.reset();
    state_ = kConnected;
    onConnect(false);
}

bool SocketBase::isPeerThisMachine() const {
    sockaddr_storage own;
    socklen_t size = sizeof own;
    IpAddress local;
    return getsockname(descriptor_, reinterpret_cast<sockaddr*>(&own), &size) == 0 &&
           local.fromSocketAddress(reinterpret_cast<sockaddr*>(&own)) && local == address_;
}

void SocketBase::poll() {
    constexpr int32_t kLongestConnect = 15000;
    if (state_ == kResolving && lookup_->ended) connectToNext();
    if (state_ == kConnecting) pollConnect();
    if (state_ == kConnected) flush();
    if (state_ == kConnected) return receive();
    if (state_ != kClosed && ((getMilliseconds() - connectStart_) & 0x7FFFFFFF) > kLongestConnect) close();
}

// --- Bytes

void SocketBase::send(std::span<const uint8_t> bytes) {
    if (state_ != kClosed) sendBuffer_.append(bytes);
}

void SocketBase::flush() {
    if (!sendBuffer_.size()) return;
    const auto [first, second] = sendBuffer_.readableSpans();
    iovec parts[] = {{const_cast<uint8_t*>(first.data()), first.size()},
                     {const_cast<uint8_t*>(second.data()), second.size()}};
    msghdr message{};
    message.msg_iov = parts;
    message.msg_iovlen = std::size(parts);
    // A connection that has broken shows when it is read.
    if (const ssize_t sent = sendmsg(descriptor_, &message, MSG_NOSIGNAL); sent > 0)
        sendBuffer_.consume(size_t(sent));
}

void SocketBase::receive() {
    uint8_t bytes[65536];
    const size_t room = owner->movieVersion() > 8 ? sizeof bytes : 1024;
    const ssize_t count = recv(descriptor_, bytes, room, 0);
    if (count > 0) return onData({bytes, size_t(count)});
    if (count == 0 || !wouldWait()) close();
}
