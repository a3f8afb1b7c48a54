#pragma once

#include "peer/flow/session_flows.h"
#include "peer/session/transmission.h"

// One encrypted association with one far endpoint, for any number of flows. It follows the far end to a new
// address once that has answered a probe, and closes when it is idle or gets no answers.
namespace peer {

class SessionAttempt;

class PeerSession : public PeerSender, public std::enable_shared_from_this<PeerSession> {
  public:
    enum class State {
        kNew,
        kOpening,  // an initiator says hello
        kKeying,   // and has been answered
        kOpen,
        kAbandoned,   // before it opened
        kClosing,     // repeats its close request
        kFarClosing,  // stays to answer the far end's
        kClosed,
    };

    static constexpr size_t kPacketCapacity = 1195;

    explicit PeerSession(PeerInstance& instance);
    ~PeerSession() override;

    // For the application.

    State state() const { return state_; }
    bool isOpen() const { return state_ == State::kOpen; }
    bool isInitiator() const { return initiator_; }
    const Path& path() const { return path_; }
    const std::optional<PeerCertificate>& farCertificate() const {
        return farCertificate_;
    }  // from kKeying on

    const SessionLimits& limits() const { return limits_; }
    void setLimits(const SessionLimits& limits);

    void probePath();
    void sendForwardedIHello(ByteView discriminator, ByteView tag, const PeerAddress& initiator);
    void close(CloseReason reason);

    // For the instance and the flows.

    PeerInstance& instance() const { return instance_; }
    SessionId id() const { return id_; }
    SessionId farId() const { return farId_; }
    void setId(SessionId id) { id_ = id; }
    SessionKeys& keys() { return keys_ ? *keys_ : instance_.defaultKeys(); }
    Transmission& transmission() { return transmission_; }
    SessionFlows& flows() { return flows_; }

    bool startAttempt(ByteView target);  // closes the session when it fails
    // An initiator's, until the far end has shown that it holds the keys.
    SessionAttempt* attempt() const { return attempt_.get(); }
    void acceptKeying(SessionId initiator, const PeerCertificate& certificate, ByteView component,
                      CryptoAdapter::Answer answer, const Path& path);
    bool absorbKeying(SessionId initiator, ByteView component);  // false when it asks for a new session
    Milliseconds openedAt() const { return openedAt_; }

    // Flows, and flows that wait for it. Without any it closes.
    void addUser();
    void releaseUser();

    void onPacket(ReceivedPacket& packet, const Path& from);

    void requestSend(Priority priority) {
        instance_.requestSend(shared_from_this(), priority, path_.interface);
    }
    Sent sendNext(InterfaceId interface, Priority priority) override;
    void queueChunk(ChunkType type, ByteView body) { queueChunk(type, body, path_); }
    void prepareHeader(PacketHeader& header) const;
    void noteSend() { lastSendTime_ = instance_.now(); }
    Milliseconds lastSendTime() const { return lastSendTime_; }

  private:
    friend class SessionAttempt;

    void open(std::shared_ptr<SessionKeys> keys, SessionId farId);
    void takePlace();
    void endAttempt();
    void leaveIndices();
    void finishClosing(State state);
    void queueChunk(ChunkType type, ByteView body, const Path& path);
    void sendRIKeying();
    void onKeepaliveTimer();

    // Each answers false to end the packet.
    bool dispatchChunk(const Chunk& chunk, const Path& from, PacketWalk& walk);
    bool onClose(ChunkType type, const Path& from);
    bool onForwardedIHello(WireReader& body);
    bool onPingReply(ByteView body, const Path& from);

    void probeNewPath(const Path& path);
    bool acceptProbeReply(ByteView body, const PeerAddress& from);
    void moveTo(const Path& path);

    PeerInstance& instance_;
    State state_ = State::kNew;
    bool initiator_ = false;
    bool isProven_ = false;  // the far end has used the keys
    SessionId id_ = 0, farId_ = 0;
    Path path_;
    SessionLimits limits_;
    int userCount_ = 0;
    Milliseconds lastSendTime_, openedAt_ = 0;

    std::optional<PeerCertificate> farCertificate_;
    std::shared_ptr<SessionKeys> keys_;
    std::shared_ptr<SessionAttempt> attempt_;
    Bytes initiatorComponent_, keyingAnswer_;  // a responder's, for an IIKeying that comes again

    uint32_t lastProbeSecond_ = 0;
    uint8_t probeCounter_ = 0, acceptedProbeCounter_ = 0;

    Transmission transmission_{*this};
    SessionFlows flows_{*this};
    PeerTimer idleTimer_, keepaliveTimer_, closeRequestTimer_, closeWaitTimer_;
};

}  // namespace peer
