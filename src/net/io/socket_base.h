#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "foundation/clock.h"
#include "foundation/host_name.h"
#include "foundation/stream_registry.h"
#include "net/io/byte_ring_buffer.h"
#include "net/io/connection_attempt.h"

// One TCP connection of a player. Derive from it, make it with `new`, and connect once.
//
// Nothing blocks: the player polls it, and the handlers are called from there, or from close(). Only the
// lookup of a name has a thread. Once it is closed the registry deletes it, so keep its id, not its address.
class SocketBase : public RegisteredStream {
  public:
    enum State { kClosed, kConnecting, kConnected };

    explicit SocketBase(Player& player);
    ~SocketBase() override;

    void connect(const std::string& host, int32_t port);  // a name or an address
    void connect(std::shared_ptr<const HostLookup> lookup, int32_t port);
    // Goes out at once as far as the peer takes it. A peer that leaves too much waiting loses the connection.
    void send(std::span<const uint8_t> bytes);
    // `silent`: without onClose(), and what was sent still arrives. A connect that is under way fails.
    void close(bool silent = false);

    State state() const { return state_; }
    size_t unsent() const { return sendBuffer_.size(); }
    const IpAddress& address() const { return address_; }  // of the peer, once connected
    bool isPeerThisMachine() const;
    bool mayHaveMore() const { return state_ == kConnected && mayHaveMore_; }  // than the last poll took

    SocketBase* asSocket() override { return this; }
    void poll() override;
    int quietDescriptor() const;  // on which the next news comes, if only the peer can have some; else -1
    void shutdown() override;
    void abandon() override { close(); }

  protected:
    virtual void onConnect(bool failed) = 0;
    virtual void onData(std::span<const uint8_t> bytes) = 0;
    virtual bool hasRoom() const { return true; }  // else nothing is read, and the sender waits
    virtual void onClose() = 0;                    // of a connection that stood

  private:
    void pollConnect();
    void flush();
    void receive();
    size_t undelivered() const;
    void finishSending();
    void closeDescriptor();

    State state_ = kClosed;
    int descriptor_ = -1;
    Moment connectStart_, lastSent_;
    std::unique_ptr<ConnectionAttempt> attempt_;
    IpAddress address_;
    ByteRingBuffer sendBuffer_;
    size_t lastUndelivered_ = 0;
    bool hasSent_ = false, isOverfull_ = false, mayHaveMore_ = false;
};
