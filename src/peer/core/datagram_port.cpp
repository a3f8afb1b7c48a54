/*
 * Moves datagrams through a socket in batches of up to 16 per system call. send copies into sent_,
 * and flush hands over what waits there, which also happens as soon as the batch is full. receive
 * gives out the slots of received_ from next_ up to receivedCount_ one at a time, and fill
 * overwrites them only when all have been given out.
 */
#include "peer/core/datagram_port.h"

#include <sys/socket.h>

#include <algorithm>

namespace peer {
namespace {

// What one call of the system moves.
template <size_t kCount>
struct Batch {
    // The header points into parts and at the caller's memory, so a filled batch must stay where
    // it is until the system call returns.
    void set(size_t i, std::span<char> bytes, sockaddr_storage& address, socklen_t addressSize) {
        parts[i] = {bytes.data(), bytes.size()};
        msghdr& header = messages[i].msg_hdr;
        header.msg_name = &address;
        header.msg_namelen = addressSize;
        header.msg_iov = &parts[i];
        header.msg_iovlen = 1;
    }
    std::array<iovec, kCount> parts;
    std::array<mmsghdr, kCount> messages{};
};

}  // namespace

bool DatagramPort::open(const PeerAddress& local) {
    close();
    // Datagrams left over from the old socket are not given out as the new one's.
    next_ = receivedCount_ = 0;
    mayHoldMore_ = true;
    return socket_.open(local);
}

void DatagramPort::close() {
    // Comes first, while the descriptor is still there for what waits.
    flush();
    socket_.close();
}

void DatagramPort::send(ByteView datagram, const PeerAddress& to) {
    if (descriptor() < 0 || to.family() != socket_.family() || datagram.size() > kLongestDatagram) return;
    Datagram& waiting = sent_[sentCount_++];
    std::ranges::copy(datagram, waiting.bytes.begin());
    waiting.size = datagram.size();
    waiting.addressSize = to.copyOut(waiting.address);
    // Keeps sentCount_ below kBatch between calls, so the slot taken above exists.
    if (sentCount_ == kBatch) flush();
}

void DatagramPort::flush() {
    Batch<kBatch> batch;
    for (size_t i = 0; i < sentCount_; ++i) {
        Datagram& datagram = sent_[i];
        batch.set(i, std::span(datagram.bytes).first(datagram.size), datagram.address, datagram.addressSize);
    }
    for (size_t done = 0; done < sentCount_;) {
        const int count = sendmmsg(descriptor(), &batch.messages[done], unsigned(sentCount_ - done), 0);
        done += size_t(std::max(count, 1));  // one that cannot be sent is lost, the others are not
    }
    sentCount_ = 0;
}

void DatagramPort::fill() {
    Batch<kBatch> batch;
    for (size_t i = 0; i < kBatch; ++i)
        batch.set(i, received_[i].bytes, received_[i].address, sizeof received_[i].address);
    const int count = recvmmsg(descriptor(), batch.messages.data(), kBatch, 0, nullptr);
    next_ = 0;
    receivedCount_ = size_t(std::max(count, 0));
    // A batch that is not full is taken to have emptied the socket: after 5 of 16, the sixth
    // receive() returns nothing without a system call, and the seventh asks again.
    mayHoldMore_ = receivedCount_ == kBatch;
    for (size_t i = 0; i < receivedCount_; ++i) received_[i].size = batch.messages[i].msg_len;
}

std::optional<ByteView> DatagramPort::receive(PeerAddress& from) {
    if (next_ == receivedCount_) {
        if (mayHoldMore_) fill();
        if (next_ == receivedCount_) {
            mayHoldMore_ = true;  // by the next call there is something new
            return std::nullopt;
        }
    }
    const Datagram& datagram = received_[next_++];
    from = PeerAddress::fromSocketAddress(reinterpret_cast<const sockaddr&>(datagram.address));
    return ByteView(datagram.bytes.data(), datagram.size);
}

}  // namespace peer
