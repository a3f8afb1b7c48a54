/*
 * Wraps one non-blocking datagram socket. open sets the descriptor and the family, which sendTo
 * checks before it sends, and close clears both, so that open can be called again on the same
 * object. Nothing is queued here: a datagram goes to the system at once or is dropped without a
 * report.
 */
#include "peer/base/udp_socket.h"

#include <netinet/in.h>
#include <unistd.h>

namespace peer {

bool UdpSocket::open(const PeerAddress& local) {
    close();
    descriptor_ = socket(int(local.family()), SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (descriptor_ < 0) return false;
    family_ = local.family();
    const int yes = 1;
    // Keeps IPv4 traffic out of an IPv6 socket, so that a second socket can hold the same port for
    // IPv4.
    if (family_ == PeerAddress::Family::kIpv6)
        setsockopt(descriptor_, IPPROTO_IPV6, IPV6_V6ONLY, &yes, sizeof yes);
    sockaddr_storage address;
    const socklen_t size = local.copyOut(address);
    if (bind(descriptor_, reinterpret_cast<sockaddr*>(&address), size) == 0) return true;
    close();
    return false;
}

void UdpSocket::close() {
    if (descriptor_ >= 0) ::close(descriptor_);
    descriptor_ = -1;
    family_ = PeerAddress::Family::kNone;
}

bool UdpSocket::allowBroadcast() {
    const int yes = 1;
    return setsockopt(descriptor_, SOL_SOCKET, SO_BROADCAST, &yes, sizeof yes) == 0;
}

PeerAddress UdpSocket::localAddress() const {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    getsockname(descriptor_, reinterpret_cast<sockaddr*>(&address), &size);
    return PeerAddress::fromSocketAddress(reinterpret_cast<sockaddr&>(address));
}

void UdpSocket::sendTo(ByteView datagram, const PeerAddress& to) const {
    if (descriptor_ < 0 || to.family() != family_) return;
    sockaddr_storage address;
    const socklen_t size = to.copyOut(address);
    sendto(descriptor_, datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&address), size);
}

std::optional<ByteView> UdpSocket::receiveFrom(std::span<char> buffer, PeerAddress& from) const {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    const ssize_t count =
        recvfrom(descriptor_, buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&address), &size);
    // Nothing waiting and a failure look alike here and leave `from` as it was. An empty datagram
    // has count 0 and comes back as an empty view.
    if (count < 0) return std::nullopt;
    from = PeerAddress::fromSocketAddress(reinterpret_cast<sockaddr&>(address));
    return ByteView(buffer.data(), size_t(count));
}

}  // namespace peer
