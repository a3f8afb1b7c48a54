/*
 * Moves packets between the platform and the sessions, flows and handshake of one endpoint. A
 * datagram enters at receivePacket, is matched to a session by its id, decrypted, and handed to
 * that session or to the handshake. On the way out, requestSend queues a sender on an interface,
 * and each packet is built in one shared buffer between beginPacket and sendPacket. Work that has
 * to wait until the current call has unwound goes to the deferred list. Closing is over when no
 * session is left and the handshake is idle.
 */
#include "peer/core/instance.h"

#include "peer/core/handshake.h"
#include "peer/flow/send_flow.h"
#include "peer/session/attempt.h"

namespace peer {
namespace {

constexpr Milliseconds kDefaultKeepaliveInterval = 3'600'000, kKeepaliveRetry = 5000;

}  // namespace

std::unique_ptr<PeerInstance> PeerInstance::create(PeerPlatform& platform, PeerInstanceListener& listener,
                                                   const CryptoAdapter& crypto) {
    const auto random = crypto.randomBytes(PeerHandshakeEndpoint::kRandomSize);
    if (!random) return nullptr;
    std::unique_ptr<PeerInstance> instance(new PeerInstance(platform, listener, crypto));
    instance->handshake_ = std::make_shared<PeerHandshakeEndpoint>(*instance, *random);
    return instance;
}

// Members are initialised in the order of their declaration, and this list depends on it: now()
// reads platform_, and lastSendTime_ copies createdAt_.
PeerInstance::PeerInstance(PeerPlatform& platform, PeerInstanceListener& listener,
                           const CryptoAdapter& crypto)
    : platform_(platform),
      listener_(listener),
      crypto_(crypto),
      createdAt_(now()),
      timers_(platform),
      defaultKeys_(crypto.defaultKeys()),
      lastSendTime_(createdAt_) {
    setKeepaliveInterval(0);
}

PeerInstance::~PeerInstance() {
    close();
}

// Ids count from 1 in the order of the calls. The two containers must grow together, as both are
// indexed by id - 1.
InterfaceId PeerInstance::addInterface(uint32_t hellosToSkip) {
    interfaces_.emplace_back(interfaceCount() + 1);
    hellosToSkip_.push_back(hellosToSkip);
    return interfaceCount();
}

void PeerInstance::receivePacket(ByteView datagram, const Path& from) {
    dispatchPacket(datagram, from);
    runDeferred();
}

void PeerInstance::dispatchPacket(ByteView datagram, const Path& from) {
    if (datagram.size() < kSessionIdSize) return;
    const SessionId id = sessionIdOf(datagram);
    PeerSession* session = sessions_.byId.find(id);
    if (!session && id != kHandshakeSessionId) return;

    // Of an attempt the keys are still in doubt, even if it has begun to use some.
    SessionAttempt* const attempt = session ? session->attempt() : nullptr;
    std::array<char, kPacketBufferSize> buffer;
    // Only a session without an attempt is read with its own keys. While there is an attempt the
    // default keys are tried, and a datagram they do not open goes to the attempt whole, id
    // included, and no further here.
    const auto plain = (session && !attempt ? session->keys() : defaultKeys_)
                           .decrypt(datagram.substr(kSessionIdSize), buffer);
    if (!plain && attempt) attempt->onSessionDatagram(datagram);
    auto packet = plain ? ReceivedPacket::parse(*plain) : std::nullopt;
    if (!packet) return;
    if (session) {
        session->onPacket(*packet, from);
    } else {
        handshake_->onPacket(*packet, from);
    }
}

void PeerInstance::requestSend(std::shared_ptr<PeerSender> sender, Priority priority, InterfaceId interface) {
    if (interface < 1 || interface > interfaceCount()) return;
    interfaces_[interface - 1].enqueue(std::move(sender), priority);
    platform_.requestWrite(interface);
}

bool PeerInstance::onInterfaceWritable(InterfaceId interface) {
    return interface >= 1 && interface <= interfaceCount() &&
           interfaces_[interface - 1].sendNext() == Sent::kMore;
}

// There is one buffer for the whole instance. Beginning a packet discards one that was not sent,
// so nothing else may begin another before sendPacket.
PeerPacket& PeerInstance::beginPacket(size_t capacity) {
    packet_.begin(capacity);
    return packet_;
}

void PeerInstance::sendPacket(SessionKeys& keys, SessionId receiver, const Path& path) {
    lastSendTime_ = now();
    packet_.header.timestamp = PacketHeader::timestampAt(lastSendTime_);
    platform_.sendTo(packet_.seal(keys, receiver), path);
}

void PeerInstance::runTimers() {
    do runDeferred();
    while (timers_.fireNextDue());
}

void PeerInstance::runDeferred() {
    while (!deferred_.empty()) {
        // Taken out of the list before it runs, because the call may post others; those still run
        // in this loop. A call from keepUntilIdle does nothing, but its destruction here releases
        // the object it held.
        const std::function<void()> call = std::move(deferred_.front());
        deferred_.pop_front();
        call();
    }
}

std::shared_ptr<SendFlow> PeerInstance::openFlow(const std::optional<EndpointDiscriminator>& target,
                                                 const FlowSettings& flowSettings) {
    if (closing_) return nullptr;
    return pendingFlows_.emplace_back(
        std::make_shared<SendFlow>(*this, target ? target->encode() : Bytes(), flowSettings));
}

std::shared_ptr<SendFlow> PeerInstance::openFlowToPeer(const EndpointDiscriminator& target,
                                                       std::span<const PeerAddress> addresses,
                                                       const FlowSettings& flowSettings,
                                                       Milliseconds delayStep) {
    const auto flow = openFlow(target, flowSettings);
    return flow && flow->connect(addresses, 0, delayStep) ? flow : nullptr;
}

std::shared_ptr<SendFlow> PeerInstance::openFlowInSession(PeerSession& session,
                                                          const FlowSettings& flowSettings) {
    if (closing_ || &session.instance() != this || !session.isOpen()) return nullptr;
    const auto flow = std::make_shared<SendFlow>(*this, Bytes(), flowSettings);
    flow->bindSession(session);
    return flow;
}

void PeerInstance::offerSessionToPendingFlows(PeerSession& session, PeerSession* alternative) {
    // The loop goes over a copy, because a flow may leave pendingFlows_ through removePendingFlow
    // meanwhile. The copy also keeps each flow alive until the loop ends.
    for (const auto& flow : std::vector(pendingFlows_)) flow->offerSession(session, alternative);
}

void PeerInstance::dropSessionFromPendingFlows(PeerSession& session) {
    for (const auto& flow : std::vector(pendingFlows_)) flow->dropSession(session);
}

void PeerInstance::removePendingFlow(SendFlow& flow) {
    // The list may hold the last reference, so one is taken before erasing. A flow that is not in
    // the list is left alone.
    const std::shared_ptr<SendFlow> kept = flow.shared_from_this();
    if (std::erase(pendingFlows_, kept)) keepUntilIdle(kept);
}

void PeerInstance::forwardIHello(ByteView discriminator, ByteView tag, const PeerAddress& initiator) {
    for (auto [entry, end] = sessions_.openByPeerId.entries().equal_range(Bytes(discriminator)); entry != end;
         ++entry) {
        entry->second->sendForwardedIHello(discriminator, tag, initiator);
    }
}

void PeerInstance::sendRedirect(ByteView tag, const Path& to,
                                std::span<const std::pair<PeerAddress, PeerAddress::Origin>> addresses) {
    Bytes body = field(tag);
    for (const auto& [address, origin] : addresses) {
        // The list ends at the first address without a family: of A, none, B only A is written.
        if (address.family() == PeerAddress::Family::kNone) break;
        body += address.encode(origin);
    }
    handshake_->queueChunk({ChunkType::kRedirect, body, to});
}

void PeerInstance::pingOpenSessions() {
    for (const auto& entry : sessions_.openByAddress.entries()) entry.second->probePath();
}

void PeerInstance::setKeepaliveInterval(Milliseconds interval) {
    keepaliveInterval_ = interval ? interval : kDefaultKeepaliveInterval;
    keepaliveTimer_.schedule(keepaliveInterval_, kKeepaliveRetry);
}

void PeerInstance::onKeepaliveTimer() {
    const Milliseconds due = lastSendTime_ + keepaliveInterval_;
    // Sending does not touch the timer, so it may fire early. With an interval of 60'000 and a
    // last packet at 10'000, firing at 60'000 only moves it to 70'000.
    if (now() < due) return keepaliveTimer_.setDue(due);
    PeerSession* quietest = nullptr;
    for (const auto& [address, session] : sessions_.openByAddress.entries()) {
        if (session->transmission().awaitsAnswer()) continue;
        if (!quietest || session->lastSendTime() < quietest->lastSendTime()) quietest = session;
    }
    if (quietest) quietest->probePath();
}

PeerSession& PeerInstance::createSession() {
    const auto session = std::make_shared<PeerSession>(*this);
    session->setId(sessions_.byId.add(session));
    return *session;
}

void PeerInstance::unregisterSession(PeerSession& session) {
    // Kept first, since removal from the table may drop the last other reference while the
    // session's own methods are still running.
    keepUntilIdle(session.shared_from_this());
    sessions_.byId.remove(session.id());
    checkCloseComplete();
}

void PeerInstance::close(CloseReason reason) {
    // Set first, so that a listener called while sessions and flows close cannot open new flows.
    closing_ = true;
    for (const auto& session : sessions_.byId.all()) session->close(reason);
    for (const auto& flow : std::vector(pendingFlows_)) flow->reportClosed(0);
    checkCloseComplete();
}

void PeerInstance::checkCloseComplete() {
    if (!closing_ || closeComplete_ || sessions_.byId.size() || !handshake_->isIdle()) return;
    closeComplete_ = true;
    // Posted, not called, because this may be reached from within a session that is just being
    // unregistered. closeComplete_ keeps it to one call.
    post([this] { platform_.shutdownComplete(); });
}

}  // namespace peer
