// The packets of a session, coming and going, and the probes by which it follows the far end.
#include "peer/core/handshake.h"
#include "peer/session/attempt.h"

namespace peer {
namespace {

using Mode = PacketHeader::Mode;

// A probe is a ping: this mark, a counter, the seconds, and what the instance vouches for those and the
// address.
constexpr uint8_t kProbeMark = 0;
// One byte of mark, one of counter and four of seconds; what the instance vouches follows them.
constexpr size_t kProbeTextSize = 6;
constexpr uint32_t kProbeLifeSeconds = 133;

}  // namespace

// Startup packets go to the attempt, if there is one. Others must carry the mode of the opposite
// role, so an initiator accepts only kFromResponder and a session never takes in a packet of its
// own kind.
void PeerSession::onPacket(ReceivedPacket& packet, const Path& from) {
    if (packet.header.mode == Mode::kStartup) {
        if (attempt_) attempt_->onStartupPacket(packet, from);
        return;
    }
    // Until there are keys, anybody could have made the packet.
    if (!keys_ || packet.header.mode != (initiator_ ? Mode::kFromResponder : Mode::kFromInitiator)) return;
    // The first meaningful packet under the new keys shows that the far end holds them.
    // takePlace() may close this session; the chunks are still walked then, and the check after
    // the loop stops the rest.
    if (isOpen() && !isProven_) {
        if (!packet.isMeaningful()) return;
        takePlace();
    }
    transmission_.updateFromHeader(packet.header);

    // Taken before the chunks are read, since acknowledgements among them shrink the number and
    // the window needs it from before and after.
    const size_t inFlightBefore = transmission_.bytesInFlight();
    PacketWalk walk;
    bool sound = true;
    while (const auto chunk = sound ? packet.readChunk() : std::nullopt)
        sound = dispatchChunk(*chunk, from, walk);
    // A chunk may have closed the session and stopped its transmission. Going on would arm the
    // retransmission timer again.
    if (!isOpen()) return;
    if (sound && from != path_) probeNewPath(from);
    if (walk.hadUserData) transmission_.afterUserData();
    if (walk.hadAcknowledgement)
        transmission_.afterAcknowledgements(inFlightBefore, walk.highestPacketNumber);
}

bool PeerSession::dispatchChunk(const Chunk& chunk, const Path& from, PacketWalk& walk) {
    WireReader body(chunk.body);
    // A kNextUserData chunk continues the data chunk just before it in the same packet, so any
    // other type in between breaks the chain.
    if (chunk.type != ChunkType::kNextUserData) walk.previous.reset();
    switch (chunk.type) {
        case ChunkType::kPing:
            // The body goes back unchanged, which is how a probe's text returns to the end that
            // made it.
            if (isOpen()) queueChunk(ChunkType::kPingReply, chunk.body);
            return isOpen();
        case ChunkType::kPingReply:
            return onPingReply(chunk.body, from);
        case ChunkType::kCloseRequest:
        case ChunkType::kCloseAck:
            return onClose(chunk.type, from);
        case ChunkType::kForwardedIHello:
            // While the session is closing this chunk is skipped, not treated as an error, so that
            // a close chunk behind it is still reached.
            return !isOpen() || onForwardedIHello(body);
        case ChunkType::kUserData:
            return isOpen() && flows_.onUserData(body, walk);
        case ChunkType::kNextUserData:
            return isOpen() && flows_.onNextUserData(body, walk);
        case ChunkType::kBufferProbe:
            return isOpen() && flows_.onBufferProbe(body);
        case ChunkType::kBitmapAck:
        case ChunkType::kRangeAck:
            return isOpen() && flows_.onAck(chunk.type, body, walk);
        case ChunkType::kFlowException:
            return isOpen() && flows_.onFlowException(body);
        default:
            return true;
    }
}

bool PeerSession::onClose(ChunkType type, const Path& from) {
    if (from != path_) return false;
    // Every request is acknowledged, also a repeated one, for which close() then does nothing.
    // When both ends ask at once, this one goes on waiting for its own acknowledgement.
    if (type == ChunkType::kCloseRequest) queueChunk(ChunkType::kCloseAck, {});
    close(type == ChunkType::kCloseRequest ? CloseReason::kFarRequest : CloseReason::kAcknowledged);
    return true;
}

bool PeerSession::onForwardedIHello(WireReader& body) {
    // The order is that of sendForwardedIHello(): discriminator, address, and the tag as all that
    // remains.
    const ByteView discriminator = body.readField();
    const PeerAddress initiator = PeerAddress::read(body);
    return !body.failed() &&
           instance_.handshake().answerForwardedIHello(discriminator, body.rest(), initiator);
}

void PeerSession::sendForwardedIHello(ByteView discriminator, ByteView tag, const PeerAddress& initiator) {
    if (!isOpen() || initiator.family() == PeerAddress::Family::kNone) return;
    queueChunk(ChunkType::kForwardedIHello,
               join({field(discriminator), initiator.encode(PeerAddress::Origin::kObserved), tag}));
}

void PeerSession::probeNewPath(const Path& path) {
    const uint32_t seconds = instance_.seconds();
    // At most one probe leaves per second, however many packets come from the new address.
    if (seconds <= lastProbeSecond_) return;
    lastProbeSecond_ = seconds;
    const Bytes text = join({bigEndian(kProbeMark, 1), bigEndian(++probeCounter_, 1), bigEndian(seconds, 4)});
    queueChunk(ChunkType::kPing, join({text, instance_.handshake().vouchFor(text, path.address)}), path);
}

bool PeerSession::onPingReply(ByteView body, const Path& from) {
    if (!isOpen()) return false;
    // Any reply counts as an answer, also the empty one to a keepalive, which then fails as a
    // probe reply and moves nothing.
    transmission_.noteAnswer();
    if (acceptProbeReply(body, from.address)) moveTo(from);
    return true;
}

bool PeerSession::acceptProbeReply(ByteView body, const PeerAddress& from) {
    WireReader reader(body);
    const uint8_t mark = reader.readU8(), counter = reader.readU8();
    // Unsigned on purpose: at second 1000, a text from 900 has age 100 and passes, one from 867
    // has 133 and fails, and one from 1001 wraps to 4294967295 and fails too.
    const uint32_t age = instance_.seconds() - reader.readU32();
    if (reader.failed() || mark != kProbeMark || counter == acceptedProbeCounter_ || age >= kProbeLifeSeconds)
        return false;
    // Computed anew with the address the reply came from, so no list of open probes is kept, and a
    // reply from an address other than the probed one does not match.
    if (!equalInConstantTime(reader.rest(),
                             instance_.handshake().vouchFor(body.substr(0, kProbeTextSize), from)))
        return false;
    acceptedProbeCounter_ = counter;
    return true;
}

// The index is keyed by address, so the entry goes while path_ still holds the old one and returns
// under the new.
void PeerSession::moveTo(const Path& path) {
    if (path != path_) transmission_.onPathChanged();
    instance_.sessions().openByAddress.remove(path_.address, *this);
    path_ = path;
    instance_.sessions().openByAddress.add(path_.address, *this);
    // Requests carry the interface of the path, and sendNext() refuses any other, so those made
    // before the move may come to nothing.
    for (const Priority priority : kPrioritiesDownward) requestSend(priority);
    // Posted, so that listeners run outside the handling of this packet; the captured share keeps
    // the session alive until then.
    instance_.post([self = shared_from_this()] { self->flows_.reportPathChanged(); });
}

void PeerSession::queueChunk(ChunkType type, ByteView body, const Path& path) {
    // These chunks leave through the handshake's queue and not through sendNext(), so they can go
    // out when the session is no longer open, as its close requests must.
    instance_.handshake().queueChunk({type, Bytes(body), path, farId_, shared_from_this()});
}

void PeerSession::prepareHeader(PacketHeader& header) const {
    header.mode = initiator_ ? Mode::kFromInitiator : Mode::kFromResponder;
    transmission_.prepareHeader(header);
}

Sent PeerSession::sendNext(InterfaceId interface, Priority priority) {
    if (!isOpen() || interface != path_.interface) return Sent::kNothing;
    PeerPacket& packet = instance_.beginPacket(kPacketCapacity);
    transmission_.fillPacket(packet, priority);
    if (packet.isEmpty()) return Sent::kNothing;
    // Comes after filling, and adds to whatever the flows have already marked in the header.
    prepareHeader(packet.header);
    noteSend();
    instance_.sendPacket(*keys_, farId_, path_);
    return Sent::kMore;
}

}  // namespace peer
