/*
 * Brings a session as initiator from the first hello to agreed keys. probeAddress() starts a
 * repeated hello for an address, onRHello() takes the first fitting reply and starts the keying,
 * and onRIKeying() derives keys from an answer and opens the session. settleOn() then fixes the
 * keys and far id, once a datagram decrypts with an answer's keys; datagrams that come before that
 * answer are held for it. The session's state decides which replies count, and stop() has to take
 * the attempt out of the directory's tables.
 */
#include "peer/session/attempt.h"

#include <algorithm>

#include "peer/core/handshake.h"

namespace peer {
namespace {

using State = PeerSession::State;

constexpr Milliseconds kOpeningTimeout = 95'000, kRepeatStep = 1500, kPatience = 1000;
constexpr size_t kMaxRedirectAddresses = 24, kMaxEarlyDatagrams = 12, kMaxAnswers = 32;

}  // namespace

SessionAttempt::Repeater::Repeater(PeerTimerList& timers, Milliseconds delay,
                                   std::function<void(uint32_t)> send)
    : timer_(timers, [this, send] {
          // Passes the number sent before, then waits 1500 ms for each one sent: with no delay the
          // sends fall at 0, 1500, 4500 and 9000 ms. The callback holds this object's address, so
          // a Repeater must be built in place and not be moved.
          send(count_++);
          timer_.schedule(count_ * kRepeatStep);
      }) {
    timer_.schedule(delay);
}

SessionAttempt::SessionAttempt(PeerSession& session, ByteView target, ByteView tag)
    : session_(session),
      instance_(session.instance()),
      target_(target),
      tag_(tag),
      peerId_(target),
      timeout_(instance_.timers(), [this] { session_.close(CloseReason::kAbort); }) {
    instance_.sessions().attemptsByTag.add(tag_, session);
    if (!peerId_.empty()) instance_.sessions().attemptsByPeerId.add(peerId_, session);
    timeout_.schedule(kOpeningTimeout);
}

void SessionAttempt::stop() {
    instance_.sessions().attemptsByTag.remove(tag_, session_);
    instance_.sessions().attemptsByPeerId.remove(peerId_, session_);
    timeout_.cancel();
    hellos_.clear();
    keying_.reset();
}

void SessionAttempt::probeAddress(const PeerAddress& address, Milliseconds delay) {
    // An address already known keeps its repeater and its count.
    hellos_.try_emplace(address, instance_.timers(), delay,
                        [this, address](uint32_t sentBefore) { sendHello(address, sentBefore); });
}

void SessionAttempt::sendHello(const PeerAddress& address, uint32_t sentBefore) {
    for (InterfaceId interface = 1; interface <= instance_.interfaceCount(); ++interface) {
        // An interface with 2 to skip stays out of the first two hellos and joins at the third.
        if (instance_.hellosToSkip(interface) > sentBefore) continue;
        instance_.handshake().queueChunk({ChunkType::kIHello, field(target_) + tag_, {address, interface}});
    }
}

bool SessionAttempt::matchesAddress(const PeerAddress& address) const {
    return session_.state() == State::kOpening ? hellos_.contains(address)
                                               : address == session_.path().address;
}

bool SessionAttempt::onRedirect(std::span<const PeerAddress> addresses) {
    for (const PeerAddress& address : addresses) {
        // Tested for each address: with 20 known, four new ones still fit.
        if (hellos_.size() < kMaxRedirectAddresses) probeAddress(address, 0);
    }
    return true;
}

bool SessionAttempt::onRHello(ByteView cookie, ByteView certificateBytes, const Path& from) {
    const auto certificate = PeerCertificate::parse(certificateBytes);
    if (!certificate || (!target_.empty() && !discriminatorMatches(target_, *certificate))) return false;
    // The hellos go on until stop(), so further replies can come during the keying.
    if (session_.state() != State::kOpening) return tryInstead(cookie, *certificate, from);
    initiation_ = instance_.crypto().startKeyAgreement(*certificate);
    if (!initiation_) return false;

    session_.path_ = from;
    session_.farCertificate_ = certificate;
    // Flows that move to another session with this peer leave this one without users, which ends it.
    instance_.offerSessionToPendingFlows(session_, takePeerId(certificate->discriminator()));
    // The offer may have closed this session; then no keying is to start.
    if (session_.state() != State::kOpening) return true;
    session_.state_ = State::kKeying;
    startKeying(cookie);
    return true;
}

// The first to answer may only have a copy of the certificate.
bool SessionAttempt::tryInstead(ByteView cookie, const PeerCertificate& certificate, const Path& from) {
    // If keying began at 5000 ms, a reply at 5999 is refused and one at 6000 may be taken,
    // provided it comes from another address with the same certificate.
    if (instance_.now() < keyingSince_ + kPatience || from.address == session_.path().address ||
        certificate.fingerprint != session_.farCertificate()->fingerprint)
        return false;
    // The table is keyed by address, so the entry moves while path() still gives the old one.
    if (session_.isOpen()) {
        instance_.sessions().unprovenByAddress.remove(session_.path().address, session_);
        instance_.sessions().unprovenByAddress.add(from.address, session_);
    }
    session_.path_ = from;
    mayChangeCookie_ = true;
    startKeying(cookie);
    return true;
}

// Answers with the session that has this id already.
PeerSession* SessionAttempt::takePeerId(Bytes peerId) {
    SessionDirectory& sessions = instance_.sessions();
    // Taken out before the search and put back after it, so that the session cannot find itself.
    sessions.attemptsByPeerId.remove(peerId_, session_);
    peerId_ = std::move(peerId);
    PeerSession* other = sessions.openByPeerId.find(peerId_);
    if (!other) other = sessions.attemptsByPeerId.find(peerId_);
    sessions.attemptsByPeerId.add(peerId_, session_);
    return other;
}

void SessionAttempt::startKeying(ByteView cookie) {
    cookie_ = cookie;
    keyingSince_ = instance_.now();
    const Bytes body =
        join({littleEndian32(session_.id()), field(cookie), field(instance_.crypto().ownCertificate().bytes),
              field(initiation_->component), CryptoAdapter::kSignature});
    // Replaces any repeater still running for an earlier cookie or path. The body is fixed here,
    // but the path is read at each sending.
    keying_.emplace(instance_.timers(), 0, [this, body](uint32_t) {
        instance_.handshake().queueChunk({ChunkType::kIIKeying, body, session_.path()});
    });
}

void SessionAttempt::onStartupPacket(ReceivedPacket& packet, const Path& from) {
    if (session_.state() == State::kOpening || from.address != session_.path().address) return;
    while (const auto chunk = session_.attempt() ? packet.readChunk() : std::nullopt) {
        WireReader body(chunk->body);
        if (chunk->type == ChunkType::kCookieChange && !onCookieChange(body)) return;
        if (chunk->type == ChunkType::kRIKeying && !onRIKeying(body)) return;
    }
}

bool SessionAttempt::onCookieChange(WireReader& body) {
    const ByteView old = body.readField();
    // The sender has to quote the cookie in use, and gets one change until tryInstead() picks a
    // new path.
    if (body.failed() || !mayChangeCookie_ || old != cookie_) return false;
    mayChangeCookie_ = false;
    startKeying(body.rest());
    return true;
}

bool SessionAttempt::onRIKeying(WireReader& body) {
    const SessionId responder = body.readLittleEndian32();
    const ByteView component = body.readField();
    const Answer* const answer = body.failed() ? nullptr : findAnswer(responder, component);
    if (!answer) return false;
    if (!session_.isOpen()) {
        session_.open(answer->keys, responder);
        instance_.offerSessionToPendingFlows(session_);
    }
    const auto isForIt = [&](const Bytes& datagram) { return isFor(*answer, datagram); };
    // A datagram may have come before its keys did; then there is proof already. Otherwise the
    // ping, under this answer's keys, gives the far end cause to reply.
    if (std::ranges::any_of(earlyDatagrams_, isForIt)) {
        settleOn(*answer);
    } else {
        instance_.handshake().queueChunk(
            {ChunkType::kPing, {}, session_.path(), responder, session_.shared_from_this(), answer->keys});
    }
    return true;
}

const SessionAttempt::Answer* SessionAttempt::findAnswer(SessionId responder, ByteView component) {
    // A repeated keying finds its earlier answer, and with it the same keys object that the
    // session may be using.
    for (const Answer& answer : answers_) {
        if (answer.responder == responder && answer.component == component) return &answer;
    }
    auto keys = instance_.crypto().finishKeyAgreement(*session_.farCertificate(), component, *initiation_);
    if (!keys) return nullptr;
    if (answers_.size() == kMaxAnswers) answers_.pop_front();
    answers_.push_back({responder, Bytes(component), std::make_shared<SessionKeys>(std::move(*keys))});
    return &answers_.back();
}

void SessionAttempt::onSessionDatagram(ByteView datagram) {
    if (earlyDatagrams_.size() == kMaxEarlyDatagrams) earlyDatagrams_.pop_front();
    earlyDatagrams_.emplace_back(datagram);
    // Only the new datagram needs trying: onRIKeying() tries the older ones against each answer as
    // it comes.
    const auto answer =
        std::ranges::find_if(answers_, [&](const Answer& each) { return isFor(each, datagram); });
    if (answer != answers_.end()) settleOn(*answer);
}

// The session will decrypt it once more: its keys must not have seen the number.
bool SessionAttempt::isFor(const Answer& answer, ByteView datagram) {
    std::array<char, kPacketBufferSize> buffer;
    const auto plain = SessionKeys(*answer.keys).decrypt(datagram.substr(kSessionIdSize), buffer);
    const auto packet = plain ? ReceivedPacket::parse(*plain) : std::nullopt;
    return packet && packet->header.mode == PacketHeader::Mode::kFromResponder && packet->isMeaningful();
}

void SessionAttempt::settleOn(const Answer& answer) {
    session_.keys_ = answer.keys;
    session_.farId_ = answer.responder;
    session_.takePlace();
    instance_.offerSessionToPendingFlows(session_);
    // Replayed last, when the session has the keys and far id to read them with.
    for (const Bytes& datagram : earlyDatagrams_) instance_.dispatchPacket(datagram, Path(session_.path()));
}

}  // namespace peer
