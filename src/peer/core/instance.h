#pragma once

#include "peer/core/directory.h"
#include "peer/core/interface.h"
#include "peer/crypto/crypto_adapter.h"
#include "peer/flow/metadata.h"

// One endpoint of the peer protocol. It has no thread, socket or clock: its platform feeds it datagrams, runs
// its timers and lets its interfaces send, all on one thread.
//
// Listeners are called in the middle of a packet and may close whatever they like. What leaves a table is
// therefore kept until the deferred calls have run, which they do after each packet and each timer.
// Sessions and flows may be released after their instance has gone, but not used.
namespace peer {

class PeerHandshakeEndpoint;
class RecvFlow;
class SendFlow;

class PeerPlatform : public PeerClock {
  public:
    virtual void requestWrite(InterfaceId interface) = 0;  // call onInterfaceWritable soon, not from in here
    virtual void sendTo(ByteView datagram, const Path& path) = 0;
    virtual void shutdownComplete() = 0;
};

class PeerInstanceListener {
  public:
    enum class Ending { kComplete, kAbnormal };

    virtual ~PeerInstanceListener() = default;

    virtual void onIncomingFlow(RecvFlow&) {}                       // rejected unless this accepts it
    virtual void onFlowMessage(RecvFlow&, ByteView /*message*/) {}  // good during the call
    virtual void onRecvFlowClosed(RecvFlow&, Ending) {}
    virtual void onRecvFlowPathChanged(RecvFlow&) {}

    // True after a write, to be called again whenever there is room.
    virtual bool onSendFlowReady(SendFlow&) { return false; }
    virtual void onSendFlowClosed(SendFlow&, uint64_t /*exceptionCode*/) {}
    virtual void onSendFlowPathChanged(SendFlow&) {}

    virtual void onHelloForAnother(ByteView /*discriminator*/, ByteView /*tag*/, const Path& /*from*/) {}
};

struct SessionLimits {
    Milliseconds retransmitLimit = 120'000;  // without an answer to what was sent
    Milliseconds idleLimit = 300'000;        // without flows
    Milliseconds closeWait = 90'000;
    Milliseconds keepaliveInterval = 3'600'000;
};

struct FlowSettings {
    std::optional<FlowMetadata> metadata = FlowMetadata{};
    size_t capacity = 128 * 1024;  // of bytes not yet acknowledged, above which the flow has no room
    Priority priority = kNormalPriority;
    void* context = nullptr;
};

enum class CloseReason {
    kGraceful,  // asks the far end until it answers
    kFarRequest,
    kAbort,  // tells the far end once
    kAcknowledged,
};

class PeerInstance {
  public:
    enum class ForwardedHellos { kIgnore, kAnswer, kRedirect };
    struct Settings {
        SessionLimits sessionDefaults;
        ForwardedHellos forwardedHellos = ForwardedHellos::kAnswer;
        bool acceptRedirects = true;
    };
    // How many sessions have lately carried time-critical data.
    struct TimeCriticalCounts {
        int receiving = 0, sending = 0;
    };

    static constexpr Milliseconds kLongestWait = 5000;

    // Null without random bytes. The three must outlive the instance.
    static std::unique_ptr<PeerInstance> create(PeerPlatform& platform, PeerInstanceListener& listener,
                                                const CryptoAdapter& crypto);
    ~PeerInstance();

    // For the platform.

    InterfaceId addInterface(uint32_t hellosToSkip = 0);  // a relay lets the direct ways try first
    void receivePacket(ByteView datagram, const Path& from);
    bool onInterfaceWritable(InterfaceId interface);  // sends at most one packet; true when there are more
    Milliseconds timeUntilNextTimer() const {
        return deferred_.empty() ? timers_.timeUntilNext(kLongestWait) : 0;
    }
    void runTimers();

    // For the application. No flow opens while the instance closes.

    // The flow waits for a session: see SendFlow::connect.
    std::shared_ptr<SendFlow> openFlow(const std::optional<EndpointDiscriminator>& target,
                                       const FlowSettings& settings);
    std::shared_ptr<SendFlow> openFlowToPeer(const EndpointDiscriminator& target,
                                             std::span<const PeerAddress> addresses,
                                             const FlowSettings& settings, Milliseconds delayStep = 0);
    std::shared_ptr<SendFlow> openFlowInSession(PeerSession& session, const FlowSettings& settings);

    // How a server introduces two peers: it passes the hello on, and tells its sender where to try. Only the
    // servers of the tests do so.
    void forwardIHello(ByteView discriminator, ByteView tag, const PeerAddress& initiator);
    void sendRedirect(ByteView tag, const Path& to,
                      std::span<const std::pair<PeerAddress, PeerAddress::Origin>> addresses);

    void pingOpenSessions();  // after the local addresses have changed
    void setKeepaliveInterval(
        Milliseconds interval);  // of silence on all sessions together; 0 is the default
    void close(CloseReason reason = CloseReason::kAbort);
    bool isClosing() const { return closing_; }

    Settings settings;

    // For sessions, flows and the handshake.

    Milliseconds now() const { return platform_.now(); }
    uint32_t seconds() const { return uint32_t((now() - createdAt_) / 1000); }
    PeerInstanceListener& listener() const { return listener_; }
    const CryptoAdapter& crypto() const { return crypto_; }
    SessionKeys& defaultKeys() { return defaultKeys_; }
    PeerTimerList& timers() { return timers_; }
    SessionDirectory& sessions() { return sessions_; }
    PeerHandshakeEndpoint& handshake() { return *handshake_; }
    TimeCriticalCounts& timeCritical() { return timeCritical_; }

    void post(std::function<void()> call) { deferred_.push_back(std::move(call)); }
    void keepUntilIdle(std::shared_ptr<void> object) {
        post([object] {});
    }

    void dispatchPacket(ByteView datagram, const Path& from);
    void requestSend(std::shared_ptr<PeerSender> sender, Priority priority, InterfaceId interface);
    PeerPacket& beginPacket(size_t capacity);
    void sendPacket(SessionKeys& keys, SessionId receiver, const Path& path);
    InterfaceId interfaceCount() const { return InterfaceId(interfaces_.size()); }
    uint32_t hellosToSkip(InterfaceId interface) const { return hellosToSkip_[interface - 1]; }

    PeerSession& createSession();
    void unregisterSession(PeerSession& session);
    void checkCloseComplete();

    void offerSessionToPendingFlows(PeerSession& session, PeerSession* alternative = nullptr);
    void dropSessionFromPendingFlows(PeerSession& session);
    void removePendingFlow(SendFlow& flow);

  private:
    PeerInstance(PeerPlatform& platform, PeerInstanceListener& listener, const CryptoAdapter& crypto);

    void runDeferred();
    void onKeepaliveTimer();

    PeerPlatform& platform_;
    PeerInstanceListener& listener_;
    const CryptoAdapter& crypto_;
    const Milliseconds createdAt_;
    PeerTimerList timers_;
    SessionKeys defaultKeys_;
    PeerPacket packet_;

    std::deque<PeerInterface> interfaces_;
    std::vector<uint32_t> hellosToSkip_;
    std::shared_ptr<PeerHandshakeEndpoint> handshake_;
    SessionDirectory sessions_;
    std::vector<std::shared_ptr<SendFlow>> pendingFlows_;
    std::deque<std::function<void()>> deferred_;
    TimeCriticalCounts timeCritical_;

    Milliseconds lastSendTime_, keepaliveInterval_ = 0;
    PeerTimer keepaliveTimer_{timers_, [this] { onKeepaliveTimer(); }};
    bool closing_ = false, closeComplete_ = false;
};

}  // namespace peer
