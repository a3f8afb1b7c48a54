#pragma once

#include <span>

#include "peer/base/address.h"

namespace peer {

// A socket of one family that never blocks. What cannot be sent is lost, as on the way.
class UdpSocket {
  public:
    UdpSocket() = default;
    UdpSocket(const UdpSocket&) = delete;
    ~UdpSocket() { close(); }

    bool open(const PeerAddress& local);  // port 0: the system chooses
    void close();
    bool allowBroadcast();  // datagrams may go to all machines of the local network

    int descriptor() const { return descriptor_; }  // -1 while closed
    PeerAddress::Family family() const { return family_; }
    PeerAddress localAddress() const;

    void sendTo(ByteView datagram, const PeerAddress& to) const;
    std::optional<ByteView> receiveFrom(std::span<char> buffer, PeerAddress& from) const;

  private:
    int descriptor_ = -1;
    PeerAddress::Family family_ = PeerAddress::Family::kNone;
};

}  // namespace peer
