#pragma once

#include "peer/core/instance.h"

// Session 0 of an instance: where hellos and keyings arrive, and where packets of a single chunk leave.
//
//   initiator  IHello    discriminator, tag
//   responder  RHello    tag, cookie, certificate             (or Redirect: tag, addresses)
//   initiator  IIKeying  id, cookie, certificate, component
//   responder  RIKeying  id, component                        (or a cookie change: old cookie, new cookie)
//
// A responder keeps nothing and computes no key until its cookie has come back from the address it was made
// for. Nothing of this is signed: who can use the keys is the one whose certificate they were made for. Until
// that has shown, a session takes nobody's place. The initiator's side is in session/attempt.h.
namespace peer {

struct QueuedChunk {
    static constexpr InterfaceId kAllInterfaces = 0;

    ChunkType type;
    Bytes body;
    Path path;
    SessionId receiver = kHandshakeSessionId;
    std::shared_ptr<PeerSession> session = {};  // gives keys and header; none for a startup packet
    std::shared_ptr<SessionKeys> keys = {};     // in place of the session's, which it does not have yet
};

class PeerHandshakeEndpoint : public PeerSender, public std::enable_shared_from_this<PeerHandshakeEndpoint> {
  public:
    static constexpr size_t kSecretSize = 64, kNonceSize = 32, kRandomSize = kSecretSize + kNonceSize;

    PeerHandshakeEndpoint(PeerInstance& instance, ByteView random)
        : instance_(instance), secret_(random.substr(0, kSecretSize)), nonce_(random.substr(kSecretSize)) {}

    void onPacket(ReceivedPacket& packet, const Path& from);
    bool answerForwardedIHello(ByteView discriminator, ByteView tag, const PeerAddress& initiator);

    // A value that only this instance can make for this text and address.
    Digest vouchFor(ByteView text, const PeerAddress& address) const;

    PeerSession* findAttemptTo(const PeerAddress& address) const;

    void queueChunk(QueuedChunk chunk);
    Sent sendNext(InterfaceId interface, Priority priority) override;
    bool isIdle() const;

  private:
    // Each answers false to end the packet.
    bool onIHello(WireReader& body, const Path& from);
    bool onRHello(WireReader& body, const Path& from);
    bool onIIKeying(WireReader& body, const Path& from);
    bool onRedirect(WireReader& body, const Path& from);

    void sendRHello(ByteView tag, const Path& to);
    Bytes makeCookie(const PeerAddress& address, uint32_t periodsBack) const;
    bool checkCookie(ByteView cookie, SessionId initiator, const Path& from);
    void openAsResponder(SessionId initiator, const PeerCertificate& certificate, ByteView component,
                         const Path& from);
    bool makeRoomFor(const PeerAddress& address);

    PeerInstance& instance_;
    const Bytes secret_, nonce_;
    std::map<InterfaceId, std::deque<QueuedChunk>> queues_;
};

}  // namespace peer
