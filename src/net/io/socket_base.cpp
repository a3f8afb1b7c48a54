/*
 * Runs one TCP connection from the player's polling: each poll() moves a connect forward, sends
 * what is buffered, looks for a lost connection and then reads. send() appends to the ring buffer
 * and flushes at once only when connected, so bytes given while connecting wait for the poll that
 * finds the connection standing. close() is the common end, whoever asks for it. A silent one
 * after something was sent keeps the descriptor and clears `done`, which turns poll() over to
 * finishSending().
 */
#include "net/io/socket_base.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "platform/host/net.h"
#include "player/core/player.h"

// 268,435,456 bytes. The size is compared before a piece is appended, so the last piece may carry
// the buffer past it.
static constexpr size_t kMostUnsent = 256 << 20;

// Must be asked right after the failed call, since another call may change errno. An interrupted
// call counts as waiting, too: the next poll tries again.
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
    // The state changes before any handler runs, so a handler that calls close() again finds
    // kClosed, and nothing is told twice.
    const State before = std::exchange(state_, kClosed);
    attempt_.reset();
    if (before == kConnected && silent && hasSent_ && !isOverfull_) {
        lastSent_ = Moment::now();
        done = false;
    } else {
        closeDescriptor();
    }
    if (before == kConnected && !silent) onClose();
    if (before == kConnecting) onConnect(true);
    closed = true;
}

// --- Connecting

void SocketBase::connect(const std::string& host, int32_t port) {
    connect(HostLookup::start(host, port), port);
}

void SocketBase::connect(std::shared_ptr<const HostLookup> lookup, int32_t port) {
    if (state_ != kClosed || closed) return;
    state_ = kConnecting;
    connectStart_ = Moment::now();
    attempt_ = std::make_unique<ConnectionAttempt>(std::move(lookup), port);
}

void SocketBase::pollConnect() {
    constexpr int32_t kLongestConnect = 15000;
    const ConnectionAttempt::State attempt = attempt_->poll();
    if (attempt == ConnectionAttempt::State::kStands) {
        descriptor_ = attempt_->takeSocket();
        attempt_.reset();
        sockaddr_storage peer;
        socklen_t size = sizeof peer;
        // A failure here means that the connection has broken already. The state is still
        // kConnecting, so close() reports a failed connect and not a lost connection.
        if (getpeername(descriptor_, reinterpret_cast<sockaddr*>(&peer), &size)) return close();
        address_.fromSocketAddress(reinterpret_cast<sockaddr*>(&peer));
        // Set before the handler is called, so that what it sends is flushed at once.
        state_ = kConnected;
        onConnect(false);
    } else if (attempt == ConnectionAttempt::State::kFailed ||
               millisecondsSince(connectStart_) > kLongestConnect) {
        close();
    }
}

bool SocketBase::isPeerThisMachine() const {
    // Compares both ends of the connection instead of looking for a loopback address, so it also
    // holds when the machine was reached by its address in the network.
    sockaddr_storage own;
    socklen_t size = sizeof own;
    IpAddress local;
    return getsockname(descriptor_, reinterpret_cast<sockaddr*>(&own), &size) == 0 &&
           local.fromSocketAddress(reinterpret_cast<sockaddr*>(&own)) && local == address_;
}

void SocketBase::poll() {
    if (!done) return finishSending();
    if (state_ == kConnecting) pollConnect();
    if (state_ == kConnected) flush();
    // An overfull buffer ends the connection here and not in send(), so send() never calls a
    // handler. The state is looked at again at each step, as onConnect() or the step before may
    // have closed.
    if (isOverfull_ || (state_ == kConnected && host::isConnectionLost(descriptor_))) return close();
    if (state_ == kConnected && hasRoom()) receive();
}

int SocketBase::quietDescriptor() const {
    const bool isQuiet = done && state_ == kConnected && !isOverfull_ && !sendBuffer_.size() && hasRoom();
    return isQuiet ? descriptor_ : -1;
}

// --- Bytes

void SocketBase::send(std::span<const uint8_t> bytes) {
    if (state_ == kClosed) return;
    hasSent_ = true;
    isOverfull_ |= sendBuffer_.size() > kMostUnsent || !sendBuffer_.append(bytes);
    if (state_ == kConnected) flush();
}

void SocketBase::flush() {
    if (!sendBuffer_.size()) return;
    // What waits may wrap around the end of the ring, hence two parts for one call. MSG_NOSIGNAL
    // keeps a broken connection from raising SIGPIPE in the process.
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

// What the peer's system has not got yet, whether it waits here or in this system.
size_t SocketBase::undelivered() const {
    int underway = 0;
    ioctl(descriptor_, SIOCOUTQ, &underway);
    return sendBuffer_.size() + size_t(underway);
}

// After close(), until the peer closes, too. What it still says is read and dropped: a peer whose answers
// find nobody gives up, and never reads what its system already holds for it.
void SocketBase::finishSending() {
    constexpr int32_t kLongestPause = 10000;
    flush();
    const size_t before = std::exchange(lastUndelivered_, undelivered());
    // The pause counts from the last change, not from close(): a slow peer that takes a little
    // every few seconds is given all the time it needs.
    if (before != lastUndelivered_) lastSent_ = Moment::now();
    // Only with an empty buffer, because nothing can be sent afterwards. Each later poll repeats
    // the call, which changes nothing.
    if (!sendBuffer_.size()) ::shutdown(descriptor_, SHUT_WR);
    uint8_t unread[65536];
    const ssize_t count = recv(descriptor_, unread, sizeof unread, 0);
    const bool hasEnded = count == 0 || (count < 0 && !wouldWait());
    if (hasEnded || millisecondsSince(lastSent_) > kLongestPause) shutdown();
}

void SocketBase::shutdown() {
    closeDescriptor();
    done = true;
}

// Old movies get small pieces, and their frames a turn between them.
void SocketBase::receive() {
    uint8_t bytes[65536];
    const bool isOld = owner->movieVersion() <= 8;
    const ssize_t count = recv(descriptor_, bytes, isOld ? 1024 : sizeof bytes, 0);
    // Up to version 8 a read takes 1024 bytes at most, so after any bytes more may be waiting
    // already.
    mayHaveMore_ = isOld && count > 0;
    if (count > 0) return onData({bytes, size_t(count)});
    if (count == 0 || !wouldWait()) close();
}
