#pragma once

#include "peer/core/instance.h"

// A relay on a TURN server (RFC 5766), for peers that cannot reach each other. Only what an open relay needs:
// no passwords, channels or permissions. Errors are not told apart: a relay that does not succeed in time
// fails.
namespace peer {

class TurnClientListener {
  public:
    virtual ~TurnClientListener() = default;

    virtual void onAllocated() = 0;
    virtual void onAllocationFailed() = 0;
    virtual void onRelayedData(ByteView datagram, const PeerAddress& from) = 0;
    virtual void sendToServer(ByteView message, const PeerAddress& server) = 0;
};

class TurnClient {
  public:
    TurnClient(PeerInstance& instance, TurnClientListener& listener);

    bool setSoftware(ByteView text);  // false, leaving none, for one that is too long
    bool start(const PeerAddress& server, PeerAddress::Family relayedFamily = PeerAddress::Family::kIpv4);
    void close();

    const std::optional<PeerAddress>& relayedAddress() const { return relayed_; }  // while allocated

    bool sendData(ByteView datagram, const PeerAddress& peer);
    void onDatagram(ByteView datagram, const PeerAddress& from);

  private:
    Bytes takeTransactionId();
    bool isOwnTransaction(ByteView id) const;
    void send(uint16_t type, ByteView transactionId, ByteView attributes);
    void sendRequest();
    void reset();
    void giveUp();

    PeerInstance& instance_;
    TurnClientListener& listener_;
    PeerAddress server_;
    PeerAddress::Family relayedFamily_ = PeerAddress::Family::kIpv4;
    std::optional<PeerAddress> relayed_;
    Bytes software_;
    uint64_t firstTransaction_ = 0, nextTransaction_ = 0;
    bool closed_ = false;
    PeerTimer requestTimer_, giveUpTimer_;
};

}  // namespace peer
