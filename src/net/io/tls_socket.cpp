/*
 * Lets threads wait on one connection and still be woken by another thread. close() raises an
 * eventfd that nobody reads, so it stays raised for every later wait. After connect() and an
 * optional handshake(), receive() and send() loop over a try, readNow() or writeNow(), and wait in
 * the direction that its result asks for. With `tls_` set the tries go through TLS under a mutex,
 * which is not held during a wait, so that a waiting receiver does not stop the sender.
 */
#include "net/io/tls_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "net/io/connection_attempt.h"
#include "platform/host/net.h"

static constexpr int kMostWaiting = 8 << 10;  // bytes that the line has not taken yet

// 0: as much as the system likes.
static void limitWaiting(int descriptor, int bytes) {
    setsockopt(descriptor, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &bytes, sizeof bytes);
}

TlsSocket::TlsSocket() : closing_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

TlsSocket::~TlsSocket() {
    if (tls_) host::closeTls(tls_);
    if (descriptor_ >= 0) ::close(descriptor_);
    ::close(closing_);
}

void TlsSocket::close() {
    // The flag comes before the event, so a thread that the event wakes finds it set. The
    // descriptors stay open until the destructor: a thread still inside could otherwise use a
    // number that the system has given to another file.
    closed_ = true;
    eventfd_write(closing_, 1);
}

void TlsSocket::handOver() {
    limitWaiting(descriptor_, 0);
}

void TlsSocket::endSending() {
    if (tls_) {
        std::lock_guard guard(lock_);
        host::endTls(tls_);
    }
    ::shutdown(descriptor_, SHUT_WR);
}

// False: it is closing, or the peer is gone.
bool TlsSocket::waitFor(int16_t events) {
    constexpr int kBetweenLooks = 5000;  // milliseconds
    pollfd waits[] = {{closing_, POLLIN, 0}, {descriptor_, events, 0}};
    int ready;
    do {
        // An interrupted wait starts again. A wait that ran out looks whether the connection is
        // lost, and if not goes on: a peer that is merely silent is waited for without limit.
        ready = poll(waits, std::size(waits), kBetweenLooks);
    } while (ready < 0 ? errno == EINTR : !ready && !host::isConnectionLost(descriptor_));
    // Closing wins when both are ready. An error on the socket counts as ready as well, and shows
    // in the read or write that follows.
    return ready > 0 && !waits[0].revents;
}

// --- Connecting

bool TlsSocket::connect(const std::string& host, int32_t port) {
    constexpr int kStep = 5;  // milliseconds
    if (descriptor_ >= 0) return false;
    ConnectionAttempt attempt(host, port);
    // Nothing signals progress of the attempt, so it is polled every 5 milliseconds. The pause
    // waits on the closing event, and close() cuts it short.
    while (attempt.poll() == ConnectionAttempt::State::kUnderWay && !closed_) {
        pollfd wait{closing_, POLLIN, 0};
        poll(&wait, 1, kStep);
    }
    descriptor_ = attempt.takeSocket();
    limitWaiting(descriptor_, kMostWaiting);
    return descriptor_ >= 0 && !closed_;
}

TlsSocket::Result TlsSocket::handshake(const std::string& host) {
    using host::TlsHandshake;
    if (tls_) return kSecured;
    if (descriptor_ < 0) return kNotConnected;
    // An IPv6 address in a URL stands in brackets, which are no part of the name to secure:
    // "[::1]" becomes "::1".
    const bool bracketed = host.starts_with('[') && host.ends_with(']');
    host::Tls* const tls = host::startTls(descriptor_, bracketed ? host.substr(1, host.size() - 2) : host);
    if (!tls) return kUnavailable;
    while (true) {
        const TlsHandshake state = host::continueTls(tls);
        if (state == TlsHandshake::kNeedsRead || state == TlsHandshake::kNeedsWrite) {
            if (waitFor(state == TlsHandshake::kNeedsRead ? POLLIN : POLLOUT)) continue;
            host::closeTls(tls);
            return kNotConnected;
        }
        if (state == TlsHandshake::kSecured) {
            // Set only after success, since readNow() and writeNow() take it as the sign to use
            // TLS.
            tls_ = tls;
            return kSecured;
        }
        host::closeTls(tls);
        // After a refused handshake the connection must not go on in the clear: from here
        // receive() gives -1, and send() false for any bytes.
        close();
        switch (state) {
            case TlsHandshake::kExpired:
                return kExpired;
            case TlsHandshake::kOtherHost:
                return kOtherHost;
            case TlsHandshake::kUnknownSigner:
                return kUnknownSigner;
            case TlsHandshake::kRevoked:
                return kRevoked;
            case TlsHandshake::kBadCertificate:
                return kBadCertificate;
            default:
                return kFailed;
        }
    }
}

// --- Bytes. These two answer as host::readTls() and host::writeTls() do.

int TlsSocket::readNow(std::span<uint8_t> buffer) {
    if (tls_) {
        std::lock_guard guard(lock_);
        return host::readTls(tls_, buffer.data(), buffer.size());
    }
    const ssize_t count = recv(descriptor_, buffer.data(), buffer.size(), 0);
    if (count >= 0) return int(count);
    return errno == EAGAIN || errno == EINTR ? host::kTlsNeedsRead : host::kTlsFailed;
}

int TlsSocket::writeNow(std::span<const uint8_t> bytes) {
    if (tls_) {
        std::lock_guard guard(lock_);
        return host::writeTls(tls_, bytes.data(), bytes.size());
    }
    const ssize_t count = ::send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count >= 0) return int(count);
    return errno == EAGAIN || errno == EINTR ? host::kTlsNeedsWrite : host::kTlsFailed;
}

// True: the call is worth another try.
bool TlsSocket::waitAfter(int result) {
    // The direction comes from the result and not from the call, as TLS may have to write before
    // it can read, and the reverse.
    if (result == host::kTlsNeedsRead) return waitFor(POLLIN);
    return result == host::kTlsNeedsWrite && waitFor(POLLOUT);
}

int32_t TlsSocket::receive(std::span<uint8_t> buffer) {
    while (!closed_) {
        const int count = readNow(buffer);
        if (count > 0) return count;
        if (!waitAfter(count)) break;
    }
    return -1;
}

// The system keeps to its limit only where it is asked before each piece.
bool TlsSocket::send(std::span<const uint8_t> bytes) {
    // With 20,000 bytes the pieces are 8192, 8192 and 3616 if each is taken whole; after a partial
    // write the next piece starts where it stopped. No bytes at all count as sent, without a look
    // at the connection.
    while (!bytes.empty() && !closed_ && waitFor(POLLOUT)) {
        const int count = writeNow(bytes.first(std::min(bytes.size(), size_t(kMostWaiting))));
        if (count > 0) {
            bytes = bytes.subspan(size_t(count));
        } else if (!waitAfter(count)) {
            return false;
        }
    }
    return bytes.empty();
}
