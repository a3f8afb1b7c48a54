/*
 * Answers the startup packets of strangers and sends chunks that each leave in a packet of their
 * own. onPacket passes chunks to handlers: a hello gets a cookie tied to its sender's address,
 * replies and redirects go to the attempt that their tag names, and a keying becomes a session
 * only after its cookie, its certificate, the existing sessions and the limits have been checked.
 * What goes out waits in queues_, one queue for each interface, until the instance calls sendNext,
 * which takes one chunk at a time.
 */
#include "peer/core/handshake.h"

#include <algorithm>
#include <functional>

#include "peer/session/attempt.h"

namespace peer {
namespace {

// A cookie is good in the period it was made in and in the next one, so for 75 to 150 seconds: one
// from second 70 passes until second 149.
constexpr uint32_t kCookiePeriodSeconds = 75;

// What strangers can make an instance hold. Beyond it their packets are as good as lost.
constexpr size_t kMaxQueuedChunks = 1024;  // for one interface
constexpr size_t kMaxSessions = 4096;
constexpr size_t kMaxUnprovenSessions = 8;  // of one address

}  // namespace

void PeerHandshakeEndpoint::onPacket(ReceivedPacket& packet, const Path& from) {
    using Handler = bool (PeerHandshakeEndpoint::*)(WireReader&, const Path&);
    static constexpr std::pair<ChunkType, Handler> kHandlers[] = {
        {ChunkType::kIHello, &PeerHandshakeEndpoint::onIHello},
        {ChunkType::kRHello, &PeerHandshakeEndpoint::onRHello},
        {ChunkType::kIIKeying, &PeerHandshakeEndpoint::onIIKeying},
        {ChunkType::kRedirect, &PeerHandshakeEndpoint::onRedirect},
    };
    if (packet.header.mode != PacketHeader::Mode::kStartup) return;
    while (const auto chunk = packet.readChunk()) {
        WireReader body(chunk->body);
        for (const auto& [type, handler] : kHandlers) {
            if (type == chunk->type && !(this->*handler)(body, from)) return;
        }
    }
}

bool PeerHandshakeEndpoint::onIHello(WireReader& body, const Path& from) {
    const ByteView discriminator = body.readField(), tag = body.rest();
    if (body.failed() || instance_.isClosing()) return false;
    if (discriminatorMatches(discriminator, instance_.crypto().ownCertificate())) {
        sendRHello(tag, from);
    } else {
        instance_.listener().onHelloForAnother(discriminator, tag, from);
    }
    return true;
}

// False only while closing: a hello for somebody else counts as dealt with, and so does one that
// the settings leave unanswered.
bool PeerHandshakeEndpoint::answerForwardedIHello(ByteView discriminator, ByteView tag,
                                                  const PeerAddress& initiator) {
    if (instance_.isClosing()) return false;
    if (!discriminatorMatches(discriminator, instance_.crypto().ownCertificate())) return true;
    const Path to = {initiator, QueuedChunk::kAllInterfaces};
    const auto mode = instance_.settings.forwardedHellos;
    if (mode == PeerInstance::ForwardedHellos::kAnswer) sendRHello(tag, to);
    if (mode == PeerInstance::ForwardedHellos::kRedirect) instance_.sendRedirect(tag, to, {});
    return true;
}

void PeerHandshakeEndpoint::sendRHello(ByteView tag, const Path& to) {
    const Bytes& certificate = instance_.crypto().ownCertificate().bytes;
    queueChunk({ChunkType::kRHello, join({field(tag), field(makeCookie(to.address, 0)), certificate}), to});
}

bool PeerHandshakeEndpoint::onRHello(WireReader& body, const Path& from) {
    const ByteView tag = body.readField(), cookie = body.readField(), certificate = body.rest();
    PeerSession* session = instance_.sessions().attemptsByTag.find(Bytes(tag));
    return !body.failed() && session && session->attempt()->onRHello(cookie, certificate, from);
}

bool PeerHandshakeEndpoint::onRedirect(WireReader& body, const Path& from) {
    const ByteView tag = body.readField();
    std::vector<PeerAddress> addresses;
    while (body.remaining()) addresses.push_back(PeerAddress::read(body));
    if (body.failed()) return false;
    // A redirect that names no address points at its own sender.
    if (addresses.empty()) addresses.push_back(from.address);
    PeerSession* session = instance_.sessions().attemptsByTag.find(Bytes(tag));
    return !session || !instance_.settings.acceptRedirects || session->attempt()->onRedirect(addresses);
}

// The secret keeps others from computing the digest. The port goes in too, so a value made for one
// port does not hold for another.
Digest PeerHandshakeEndpoint::vouchFor(ByteView text, const PeerAddress& address) const {
    return Sha256::digest(join({text, address.addressBytes(), littleEndian32(address.port()), secret_}));
}

// The nonce after the digest is the same in every cookie of this instance, which lets checkCookie
// recognise its own when the digest no longer fits.
Bytes PeerHandshakeEndpoint::makeCookie(const PeerAddress& address, uint32_t periodsBack) const {
    return join({vouchFor(littleEndian32(instance_.seconds() / kCookiePeriodSeconds - periodsBack), address),
                 nonce_});
}

bool PeerHandshakeEndpoint::checkCookie(ByteView cookie, SessionId initiator, const Path& from) {
    const Bytes current = makeCookie(from.address, 0);
    if (equalInConstantTime(cookie, current) || equalInConstantTime(cookie, makeCookie(from.address, 1)))
        return true;
    // An own cookie that is too old or was made for another address is exchanged for a fresh one,
    // with which the keying has to come again. Anything else gets no answer. The length is
    // compared first so that substr stays inside the cookie.
    const bool isOwn =
        cookie.size() == current.size() && equalInConstantTime(cookie.substr(Digest::kSize), nonce_);
    if (isOwn) queueChunk({ChunkType::kCookieChange, field(cookie) + current, from, initiator});
    return false;
}

bool PeerHandshakeEndpoint::onIIKeying(WireReader& body, const Path& from) {
    const SessionId initiator = body.readLittleEndian32();
    const ByteView cookie = body.readField(), certificateBytes = body.readField(),
                   component = body.readField();
    if (body.failed() || initiator == kHandshakeSessionId || instance_.isClosing()) return false;
    // The cookie comes first because it costs a few hashes, while what follows parses a
    // certificate and may compute a key agreement.
    if (!checkCookie(cookie, initiator, from)) return false;
    const auto certificate = PeerCertificate::parse(certificateBytes);
    if (!certificate || certificate->fingerprint == instance_.crypto().ownCertificate().fingerprint)
        return false;

    const SessionDirectory& sessions = instance_.sessions();
    // An open session at this address blocks a newcomer with another certificate. A keying that it
    // absorbs opens no second session; otherwise the unproven ones are asked before a new one is
    // made.
    if (PeerSession* existing = sessions.openByAddress.find(from.address)) {
        if (existing->farCertificate()->fingerprint != certificate->fingerprint) return false;
        if (existing->absorbKeying(initiator, component)) return true;
    }
    for (PeerSession* unproven : sessions.unprovenByAddress.all(from.address)) {
        if (unproven->absorbKeying(initiator, component)) return true;
    }
    openAsResponder(initiator, *certificate, component, from);
    return false;  // one key agreement is work enough for a datagram
}

void PeerHandshakeEndpoint::openAsResponder(SessionId initiator, const PeerCertificate& certificate,
                                            ByteView component, const Path& from) {
    // When both ends call each other at once, the one with the greater certificate responds.
    if (findAttemptTo(from.address) && instance_.crypto().ownCertificate().bytes < certificate.bytes) return;
    // Comes before makeRoomFor, so that a component that yields no keys does not cost another
    // session its place.
    auto answer = instance_.crypto().answerKeyAgreement(certificate, component);
    if (!answer || !makeRoomFor(from.address)) return;
    instance_.createSession().acceptKeying(initiator, certificate, component, std::move(*answer), from);
}

// The oldest session that nobody has used yet goes: an honest initiator uses its own at once.
bool PeerHandshakeEndpoint::makeRoomFor(const PeerAddress& address) {
    const SessionDirectory& sessions = instance_.sessions();
    // With 8 unproven sessions at this address one of those has to go, even if the table has room.
    // Below that, only a table of 4096 sessions forces a choice, then among the unproven ones of
    // all addresses.
    std::vector<PeerSession*> candidates = sessions.unprovenByAddress.all(address);
    if (candidates.size() < kMaxUnprovenSessions) {
        if (sessions.byId.size() < kMaxSessions) return true;
        candidates.clear();
        for (const auto& [from, session] : sessions.unprovenByAddress.entries())
            candidates.push_back(session);
    }
    // Sessions opened from this side are spared: with 8 candidates, 3 of them ours, the oldest of
    // the other 5 is closed. If none is left, the newcomer is turned away.
    std::erase_if(candidates, std::mem_fn(&PeerSession::isInitiator));
    if (candidates.empty()) return false;
    (*std::ranges::min_element(candidates, {}, &PeerSession::openedAt))->close(CloseReason::kAbort);
    return true;
}

PeerSession* PeerHandshakeEndpoint::findAttemptTo(const PeerAddress& address) const {
    for (const auto& [tag, session] : instance_.sessions().attemptsByTag.entries()) {
        if (session->attempt()->matchesAddress(address)) return session;
    }
    return nullptr;
}

// A chunk for all interfaces is copied into each queue with the real interface in its path. A full
// queue loses only its own copy.
void PeerHandshakeEndpoint::queueChunk(QueuedChunk chunk) {
    const InterfaceId wanted = chunk.path.interface;
    for (InterfaceId interface = 1; interface <= instance_.interfaceCount(); ++interface) {
        if (wanted != interface && wanted != QueuedChunk::kAllInterfaces) continue;
        if (queues_[interface].size() >= kMaxQueuedChunks) continue;
        chunk.path.interface = interface;
        queues_[interface].push_back(chunk);
        instance_.requestSend(shared_from_this(), kNormalPriority, interface);
    }
}

Sent PeerHandshakeEndpoint::sendNext(InterfaceId interface, Priority) {
    std::deque<QueuedChunk>& queue = queues_[interface];
    if (queue.empty()) return Sent::kNothing;
    // Leaves the queue before it is sent, so one that does not fit into a packet is dropped and
    // not tried again. The local copy keeps its session and keys alive until the call ends.
    const QueuedChunk chunk = std::move(queue.front());
    queue.pop_front();

    PeerPacket& packet = instance_.beginPacket(PeerPacket::kMaxCapacity);
    if (packet.addChunk(chunk.type, {chunk.body})) {
        if (chunk.session) chunk.session->prepareHeader(packet.header);
        // A forwarded hello is no sign of life that was meant for the far end: keepalives go on.
        if (chunk.session && chunk.type != ChunkType::kForwardedIHello) chunk.session->noteSend();
        SessionKeys& keys = chunk.keys      ? *chunk.keys
                            : chunk.session ? chunk.session->keys()
                                            : instance_.defaultKeys();
        instance_.sendPacket(keys, chunk.receiver, chunk.path);
    }
    instance_.checkCloseComplete();
    return queue.empty() ? Sent::kLast : Sent::kMore;
}

bool PeerHandshakeEndpoint::isIdle() const {
    // Drained queues stay in the map, so their contents count and not their number.
    return std::ranges::all_of(queues_, [](const auto& entry) { return entry.second.empty(); });
}

}  // namespace peer
