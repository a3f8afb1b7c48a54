#pragma once

#include "net/io/host_lookup.h"
#include "net/io/network_interfaces.h"
#include "net/rtmp/rtmp_channel.h"
#include "peer/core/io_thread.h"
#include "peer/glue/stream_flows.h"

// A connection to a server that speaks the peer protocol, and through it to the players that it knows.
//
// The channel's one thread runs the protocol's loop, and only that thread touches flows. Streams have
// numbers: those below kFirstOwnStream come from the server, as on any other connection; the rest are this
// side's own, for its *players* of a peer's stream, its *publishers* to peers, and one for each *subscriber*,
// which is a peer that plays. A publisher has no flows: its messages are copied for its subscribers. The
// server hears nothing of all this, it only introduces peers to each other.
class PeerConnection final : public RtmpChannel, private peer::NetworkIoListener {
  public:
    static constexpr const char* kScheme = "rtmfp";
    static constexpr uint32_t kFirstOwnStream = 0x800000;

    struct Settings {
        std::string handshakeKey, relayHost;  // without a relay: empty
    };
    static std::shared_ptr<PeerConnection> connect(Request request, const Settings& settings);
    PeerConnection(Request request, const Settings& settings);

    // --- The script thread, which never waits here

    uint32_t addPlayer(std::string_view peerId);  // of the stream of the peer with that id
    uint32_t addPublisher();
    bool publish(uint32_t publisher, std::string_view name);  // false: another one has the name
    void unpublish(uint32_t publisher);
    void removeStream(uint32_t id);  // the server's too

    bool hasCallers() const { return callerCount_ > 0; }  // peers that want to play
    void admitCallers(uint32_t mostSubscribers);

    // A player's peer has gone, or a publisher has got or lost a subscriber.
    struct Event {
        enum Kind { kConnected, kClosed } kind;
        uint32_t stream;
    };
    std::vector<Event> takeEvents();

    std::string nearId() const { return crypto_ ? crypto_->ownPeerIdText() : ""; }
    PeerFigures figures(uint32_t stream = 0) const;  // as the loop last told them

    bool hasNewAddresses();  // the server should hear of them; to be asked now and then
    std::vector<std::string> addresses() const;

  private:
    struct Subscriber {
        uint32_t publisher = 0;  // the last one that it has played
        bool isPlaying = false;
        peer::Milliseconds since;
        std::deque<Unsent> waiting = {};
        bool needsKeyFrame = false;
    };

    void run() override;
    void wakeWriter() override;
    void hangUp() override;
    void answer(MediaMessage::Type type, std::vector<uint8_t> payload) override;

    void onWake() override { pump(); }
    void onClosing() override;
    void onIncomingFlow(peer::RecvFlow& flow) override;
    void onFlowMessage(peer::RecvFlow& flow, peer::ByteView message) override;
    void onRecvFlowClosed(peer::RecvFlow& flow, Ending ending) override;
    bool onSendFlowReady(peer::SendFlow& flow) override;
    void onSendFlowClosed(peer::SendFlow& flow, uint64_t exceptionCode) override;
    void onRelayAllocated(const peer::PeerAddress& relayed) override;
    bool onRelayFailed() override;

    bool openControlFlow();
    peer::StreamFlows* findFlows(uint32_t id);
    peer::StreamFlows& addFlows(uint32_t id, peer::StreamFlows::OpenFlow openFlow);
    peer::StreamFlows* flowsFor(uint32_t id);
    std::shared_ptr<peer::SendFlow> openToPeer(const std::string& id, const peer::FlowSettings& settings);
    std::shared_ptr<peer::SendFlow> openAnswer(const peer::StreamFlows& flows,
                                               const peer::FlowSettings& settings);
    void forget(const peer::Flow& flow);
    void checkFinished(uint32_t id);
    void dropStream(uint32_t id);

    void pump();
    void sendWaiting(std::deque<Unsent>& waiting);
    void checkFarewell(bool hasMore);
    void onTick();
    void publishFigures();
    void noteAddressChange();

    // subscribers.cpp
    void admit(peer::RecvFlow& caller);
    void obeySubscriber(uint32_t id, Subscriber& subscriber, const MediaMessage& message);
    bool copyForSubscribers(const Unsent& published);
    static void enqueue(Subscriber& subscriber, Unsent copy);
    void tellStatus(Subscriber& subscriber, uint32_t id, const char* code);
    void sayThatItEnds(uint32_t publisher);
    void closeIdleSubscribers();
    uint32_t findPublisher(std::string_view name) const;  // 0: none
    void postEvent(Event event);

    const std::unique_ptr<peer::CryptoAdapter> crypto_;  // null: without random bytes there are no keys
    const std::unique_ptr<peer::NetworkIoThread> loop_;
    const std::string relayHost_;
    uint16_t ipv4Port_ = 0, ipv6Port_ = 0;  // 0: no socket
    std::atomic<uint32_t> nextStream_ = kFirstOwnStream;
    std::atomic<uint32_t> callerCount_ = 0;
    std::atomic<bool> hasNewAddresses_ = false;
    NetworkInterfaceMonitor monitor_;  // of the script thread

    // Of the loop's thread
    std::map<uint32_t, peer::StreamFlows> streams_;
    std::map<uint32_t, Subscriber> subscribers_;
    std::vector<std::shared_ptr<peer::RecvFlow>> callers_;
    std::deque<Unsent> first_;  // does not wait for the server's answer
    uint32_t lastEvent_ = 0;
    std::shared_ptr<HostLookup> relayLookup_;
    std::optional<peer::PeerTimer> tick_, addressTimer_;

    mutable std::mutex peersLock_;                // for all below
    std::map<uint32_t, std::string> players_;     // the peers' ids
    std::map<uint32_t, std::string> publishers_;  // the names; empty while one does not publish
    std::vector<Event> events_;
    std::map<uint32_t, PeerFigures> figures_;
    std::optional<peer::PeerAddress> relayed_;
};
