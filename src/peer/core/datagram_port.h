#pragma once

#include <array>
#include <vector>

#include "peer/base/udp_socket.h"

namespace peer {

// A UDP socket for many datagrams: a call of the system costs more than a datagram, so each call moves
// several. What is sent leaves with the next flush(), or earlier.
class DatagramPort {
  public:
    static constexpr size_t kLongestDatagram = 5000;

    bool open(const PeerAddress& local);  // in the place of the old one
    void close();                         // after a flush
    int descriptor() const { return socket_.descriptor(); }
    PeerAddress localAddress() const { return socket_.localAddress(); }

    void send(ByteView datagram, const PeerAddress& to);
    void flush();

    bool holdsReceived() const { return next_ < receivedCount_; }
    // Nothing: wait until the descriptor is readable. The bytes stay until the next call.
    std::optional<ByteView> receive(PeerAddress& from);

  private:
    static constexpr size_t kBatch = 16;

    struct Datagram {
        std::array<char, kLongestDatagram> bytes;
        size_t size;
        sockaddr_storage address;
        socklen_t addressSize;
    };

    void fill();

    UdpSocket socket_;
    std::vector<Datagram> sent_{kBatch}, received_{kBatch};
    size_t sentCount_ = 0;
    size_t next_ = 0, receivedCount_ = 0;
    bool mayHoldMore_ = true;  // the last call took as many datagrams as it could
};

}  // namespace peer
