#pragma once

#include "peer/session/session.h"

// The initiator's side of the handshake (core/handshake.h): it says hello at every address it learns, begins
// with the first fitting answer, and repeats its keying. Whatever arrives here may be forged, so nothing is
// kept of a chunk that fails. The session opens with the first answer to the keying, but others are tried as
// well: it settles on the keys of the first packet from the far end.
namespace peer {

class SessionAttempt {
  public:
    static constexpr size_t kTagSize = 16;

    SessionAttempt(PeerSession& session, ByteView target, ByteView tag);  // the target may be empty
    void stop();

    void probeAddress(const PeerAddress& address, Milliseconds delay);
    bool matchesAddress(const PeerAddress& address) const;

    bool onRedirect(std::span<const PeerAddress> addresses);
    bool onRHello(ByteView cookie, ByteView certificate, const Path& from);
    void onStartupPacket(ReceivedPacket& packet, const Path& from);
    void onSessionDatagram(ByteView datagram);  // which may have overtaken the responder's keying

  private:
    // Sends again and again, each pause longer than the one before.
    class Repeater {
      public:
        Repeater(PeerTimerList& timers, Milliseconds delay, std::function<void(uint32_t sentBefore)> send);

      private:
        uint32_t count_ = 0;
        PeerTimer timer_;
    };

    struct Answer {
        SessionId responder;
        Bytes component;
        std::shared_ptr<SessionKeys> keys;
    };

    void sendHello(const PeerAddress& address, uint32_t sentBefore);
    PeerSession* takePeerId(Bytes peerId);
    bool tryInstead(ByteView cookie, const PeerCertificate& certificate, const Path& from);
    void startKeying(ByteView cookie);
    bool onCookieChange(WireReader& body);
    bool onRIKeying(WireReader& body);
    const Answer* findAnswer(SessionId responder, ByteView component);
    static bool isFor(const Answer& answer, ByteView datagram);
    void settleOn(const Answer& answer);

    PeerSession& session_;
    PeerInstance& instance_;
    const Bytes target_, tag_;
    Bytes peerId_;  // under which the directory has it: the target, until a certificate tells better
    PeerTimer timeout_;

    std::map<PeerAddress, Repeater> hellos_;
    std::optional<CryptoAdapter::Initiation> initiation_;
    std::optional<Repeater> keying_;
    Milliseconds keyingSince_ = 0;
    Bytes cookie_;
    bool mayChangeCookie_ = true;
    std::deque<Answer> answers_;
    std::deque<Bytes> earlyDatagrams_;
};

}  // namespace peer
