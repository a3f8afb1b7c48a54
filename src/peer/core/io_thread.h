#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "peer/core/datagram_port.h"
#include "peer/core/turn_client.h"

// An instance with real sockets and a real clock. Its owner's thread calls run(), once, and from then on is
// the only one to touch the instance; other threads hand it functions. Each pass of the loop does a little of
// everything, so that neither sending nor receiving starves the other.
namespace peer {

// All of these are called on the loop's thread.
class NetworkIoListener : public PeerInstanceListener {
  public:
    virtual void onWake() {}     // another thread has something to write
    virtual void onClosing() {}  // the sessions are about to be closed
    virtual void onRelayAllocated(const PeerAddress& /*relayed*/) {}
    virtual bool onRelayFailed() { return true; }  // true to try the server's next address
};

class NetworkIoThread final : private PeerPlatform, private TurnClientListener {
  public:
    enum Interface : InterfaceId { kIpv4 = 1, kIpv6, kRelay };

    // Null without a socket or without random bytes. A machine without IPv6 does without.
    static std::unique_ptr<NetworkIoThread> create(NetworkIoListener& listener, const CryptoAdapter& crypto);
    ~NetworkIoThread() override;

    // Before run(), or on its thread.

    PeerInstance& instance() { return *instance_; }  // until run() returns
    uint16_t localPort(Interface interface) const {
        return ports_[interface - 1].socket.localAddress().port();
    }
    void useRelay(std::vector<PeerAddress> serverAddresses, ByteView software = {});  // once
    void restartRelay();  // after the local addresses have changed
    bool run();           // false when waiting has failed

    // On any thread. Who waits here must hold no lock that the listener takes.

    void wake();
    void post(std::function<void()> job);  // dropped once the loop closes
    bool call(std::function<void()> job);  // waits; false when the job was dropped
    void detach();                         // asks the loop to close
    void detachAndWait();                  // for tests; not on the loop's thread

  private:
    enum class State { kRunning, kClosing, kClosed };
    struct Port {
        DatagramPort socket;
        bool mayRead = false, wantsWrite = false;
    };

    explicit NetworkIoThread(NetworkIoListener& listener);

    Milliseconds now() const override { return now_; }
    void requestWrite(InterfaceId interface) override { ports_[interface - 1].wantsWrite = true; }
    void sendTo(ByteView datagram, const Path& path) override;
    void shutdownComplete() override;

    void onAllocated() override { listener_.onRelayAllocated(*relay_->relayedAddress()); }
    void onAllocationFailed() override;
    void onRelayedData(ByteView datagram, const PeerAddress& from) override {
        instance_->receivePacket(datagram, {from, kRelay});
    }
    void sendToServer(ByteView message, const PeerAddress& server) override {
        ports_[kRelay - 1].socket.send(message, server);
    }

    bool wait();
    bool isBusy() const;
    void runPass();
    void receive(InterfaceId interface);
    void runJobs();
    void beginClosing();
    void signal() const;

    NetworkIoListener& listener_;
    State state_ = State::kRunning;
    Milliseconds now_;  // as the pass began
    std::array<Port, kRelay> ports_;
    std::unique_ptr<PeerInstance> instance_;
    std::optional<TurnClient> relay_;
    std::vector<PeerAddress> relayServers_;  // the one in use first

    const int event_;  // ends the wait
    bool signalled_ = false;
    std::atomic<std::thread::id> thread_;
    std::atomic<bool> wakeWanted_ = false, detachWanted_ = false;

    std::mutex mutex_;  // for what follows
    std::deque<std::function<void()>> jobs_;
    bool takesJobs_ = true, ended_ = false;
    std::condition_variable progress_;
};

}  // namespace peer
