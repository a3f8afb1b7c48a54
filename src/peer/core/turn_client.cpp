/*
 * Keeps one relay address on a TURN server and carries datagrams through it. start() sets the
 * request timer going; each tick runs sendRequest(), which asks for an allocation while relayed_
 * is empty and refreshes it afterwards. onDatagram() takes what arrives: successes store the
 * address and postpone the next request, relayed data is unwrapped for the listener, and datagrams
 * that are not STUN are passed on as they came. The give-up timer runs from the first unanswered
 * request and ends in onAllocationFailed(). Everything sent leaves through the listener's
 * sendToServer().
 */
#include "peer/core/turn_client.h"

namespace peer {
namespace {

using Family = PeerAddress::Family;

// A method number combined with class bits: 0x0010 marks an indication, which gets no answer, and
// 0x0100 a success. So 0x0103 is the success of 0x0003.
enum MessageType : uint16_t {
    kAllocateRequest = 0x0003,
    kRefreshRequest = 0x0004,
    kSendIndication = 0x0016,
    kDataIndication = 0x0017,
    kAllocateSuccess = 0x0103,
    kRefreshSuccess = 0x0104,
};

enum AttributeType : uint16_t {
    kErrorCode = 0x0009,
    kLifetime = 0x000d,
    kXorPeerAddress = 0x0012,
    kData = 0x0013,
    kXorRelayedAddress = 0x0016,
    kRequestedAddressFamily = 0x0017,
    kRequestedTransport = 0x0019,
    kSoftware = 0x8022,
};

constexpr ByteView kMagicCookie = "\x21\x12\xa4\x42";
constexpr size_t kTransactionIdSize = 12, kAlignment = 4, kMaxSoftwareSize = 1024;
// STUN keeps the two highest bits of the type zero, so a larger value means some other protocol.
constexpr uint16_t kTypeLimit = 0x4000;
constexpr uint8_t kUdp = 17, kIpv4Code = 1, kIpv6Code = 2;
// With requests at 0, 5, ... 35 seconds, eight go unanswered before the client gives up at 39.
constexpr Milliseconds kRequestPeriod = 5000, kGiveUpAfter = 39'000;
constexpr uint32_t kLongestLifetimeSeconds = 3600;

size_t paddingAfter(size_t size) {
    // Negating an unsigned size wraps, and 4 divides the wrapped range, so the remainder is the
    // distance to the next multiple: 3 for a size of 5, 0 for 8.
    return -size % kAlignment;
}

Bytes attribute(AttributeType type, ByteView value) {
    // The length field counts the value without its padding; the reader has to work out the
    // padding again.
    return join(
        {bigEndian(type, 2), bigEndian(value.size(), 2), value, Bytes(paddingAfter(value.size()), 0)});
}

Bytes byteAttribute(AttributeType type, uint8_t value) {
    // Little endian puts the value in the first of four bytes and zeros in the rest: 17 becomes 11
    // 00 00 00.
    return attribute(type, littleEndian32(value));
}

// Its own inverse.
PeerAddress masked(const PeerAddress& address, ByteView transactionId) {
    // Cookie and transaction id make 16 bytes, enough for IPv6; an IPv4 address meets only the
    // cookie. The id must be that of the message that holds the address.
    const Bytes mask = join({kMagicCookie, transactionId});
    Bytes bytes(address.addressBytes());
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= mask[i];
    return {bytes, uint16_t(address.port() ^ WireReader(kMagicCookie).readU16())};
}

Bytes encodeAddress(const PeerAddress& address, ByteView transactionId) {
    const PeerAddress hidden = masked(address, transactionId);
    const uint8_t family = address.family() == Family::kIpv6 ? kIpv6Code : kIpv4Code;
    return join({bigEndian(family, 2), bigEndian(hidden.port(), 2), hidden.addressBytes()});
}

PeerAddress readAddress(WireReader& value, ByteView transactionId) {
    const uint8_t family = uint8_t(value.readU16());
    const uint16_t port = value.readU16();
    // Failing the reader makes parseAttributes() drop the whole message.
    if (family != kIpv4Code && family != kIpv6Code) value.fail();
    return masked({value.read(family == kIpv6Code ? 16 : 4), port}, transactionId);
}

struct Attributes {
    // Stays 0 if the server names no lifetime, and then the next request follows after one second.
    uint32_t lifetimeSeconds = 0;
    std::optional<PeerAddress> peer, relayed;
    std::optional<ByteView> data;
};

// Nothing for an error, and for a message that is broken.
std::optional<Attributes> parseAttributes(WireReader& reader, ByteView transactionId) {
    Attributes attributes;
    // An attribute starts with four bytes of type and length, so a shorter tail is ignored. If an
    // attribute is repeated, the last one counts.
    while (reader.remaining() >= kAlignment) {
        const uint16_t type = reader.readU16();
        const ByteView bytes = reader.read(reader.readU16());
        reader.readUpTo(paddingAfter(bytes.size()));
        WireReader value(bytes);
        if (type == kLifetime) attributes.lifetimeSeconds = value.readU32();
        if (type == kXorPeerAddress) attributes.peer = readAddress(value, transactionId);
        if (type == kXorRelayedAddress) attributes.relayed = readAddress(value, transactionId);
        if (type == kData) attributes.data = bytes;
        if (type == kErrorCode || reader.failed() || value.failed()) return std::nullopt;
    }
    return attributes;
}

}  // namespace

TurnClient::TurnClient(PeerInstance& instance, TurnClientListener& listener)
    : instance_(instance),
      listener_(listener),
      requestTimer_(instance.timers(), [this] { sendRequest(); }),
      giveUpTimer_(instance.timers(), [this] { giveUp(); }) {}

bool TurnClient::setSoftware(ByteView text) {
    software_ = text.size() <= kMaxSoftwareSize ? text : ByteView();
    // A rejected text is longer than the limit and so never equals the emptied software_.
    return software_ == text;
}

bool TurnClient::start(const PeerAddress& server, Family relayedFamily) {
    const auto random = instance_.crypto().randomBytes(sizeof nextTransaction_);
    // Checked before reset(), so a start that fails leaves a running relay alone.
    if (closed_ || relayedFamily == Family::kNone || !random) return false;
    // Must precede the assignment of server_, because the release of an old relay goes to the old
    // server.
    reset();
    server_ = server;
    relayedFamily_ = relayedFamily;
    firstTransaction_ = nextTransaction_ = WireReader(*random).readU64();
    requestTimer_.schedule(0, kRequestPeriod);
    return true;
}

void TurnClient::close() {
    reset();
    closed_ = true;
}

void TurnClient::reset() {
    requestTimer_.cancel();
    giveUpTimer_.cancel();
    // A lifetime of zero asks the server to drop the allocation now instead of letting it expire.
    if (relayed_) send(kRefreshRequest, takeTransactionId(), attribute(kLifetime, bigEndian(0, 4)));
    relayed_.reset();
}

void TurnClient::giveUp() {
    // Cleared first, so that reset() sends no release to a server that has stopped answering.
    relayed_.reset();
    reset();
    listener_.onAllocationFailed();
}

Bytes TurnClient::takeTransactionId() {
    const uint64_t number = nextTransaction_++;
    // Twelve bytes from a 64-bit counter: its upper half, then all of it. isOwnTransaction() reads
    // only the last eight.
    return bigEndian(number >> 32, 4) + bigEndian(number, 8);
}

bool TurnClient::isOwnTransaction(ByteView id) const {
    // Unsigned differences keep this right even when the counter wraps. With first 100 and next
    // 103, ids 100 to 102 give 0 to 2 and pass, while 99 wraps to a huge number and fails.
    return WireReader(id.substr(4)).readU64() - firstTransaction_ < nextTransaction_ - firstTransaction_;
}

void TurnClient::send(uint16_t type, ByteView transactionId, ByteView attributes) {
    listener_.sendToServer(
        join({bigEndian(type, 2), bigEndian(attributes.size(), 2), kMagicCookie, transactionId, attributes}),
        server_);
}

void TurnClient::sendRequest() {
    // Retries do not restart the timer, so the limit counts from the first request since the last
    // success.
    if (!giveUpTimer_.isRunning()) giveUpTimer_.schedule(kGiveUpAfter);
    if (relayed_) return send(kRefreshRequest, takeTransactionId(), {});
    Bytes attributes = byteAttribute(kRequestedTransport, kUdp);
    if (relayedFamily_ == Family::kIpv6) attributes += byteAttribute(kRequestedAddressFamily, kIpv6Code);
    if (!software_.empty()) attributes += attribute(kSoftware, software_);
    send(kAllocateRequest, takeTransactionId(), attributes);
}

bool TurnClient::sendData(ByteView datagram, const PeerAddress& peer) {
    if (!relayed_ || peer.family() == Family::kNone) return false;
    // Taken before encoding, since the peer's address is masked with the id of this very message.
    const Bytes id = takeTransactionId();
    const Bytes attributes = attribute(kXorPeerAddress, encodeAddress(peer, id)) + attribute(kData, datagram);
    // The message length has 16 bits. For an IPv4 peer the address takes 12 bytes and the data
    // header 4, so 65516 bytes of data still fit and 65517, padded, do not.
    if (attributes.size() > UINT16_MAX) return false;
    send(kSendIndication, id, attributes);
    return true;
}

void TurnClient::onDatagram(ByteView datagram, const PeerAddress& from) {
    WireReader reader(datagram);
    const uint16_t type = reader.readU16(), length = reader.readU16();
    const ByteView cookie = reader.read(kMagicCookie.size()), id = reader.read(kTransactionIdSize);
    if (reader.failed() || type >= kTypeLimit || length % kAlignment || cookie != kMagicCookie) {
        return listener_.onRelayedData(datagram, from);
    }
    // Only the server may say where the relay is, and whom data come from.
    if (!requestTimer_.isRunning() || from != server_) return;
    const auto attributes = parseAttributes(reader, id);
    if (!attributes) return;
    // The server picks the ids of its indications, so they are not held against this client's own.
    if (type == kDataIndication && attributes->peer && attributes->data) {
        return listener_.onRelayedData(*attributes->data, *attributes->peer);
    }

    // Only the first success allocates. A late answer to a repeated request counts as a refresh,
    // so onAllocated() is not called twice for one relay.
    const bool allocates = type == kAllocateSuccess && !relayed_ && attributes->relayed;
    const bool refreshes = (type == kAllocateSuccess || type == kRefreshSuccess) && relayed_;
    if (!(allocates || refreshes) || !isOwnTransaction(id)) return;
    // Refreshes after seven eighths of the lifetime: 600 seconds give 526. The cap also keeps the
    // multiplication by 7 within 32 bits.
    const Milliseconds refreshSeconds =
        std::min(attributes->lifetimeSeconds, kLongestLifetimeSeconds) * 7 / 8 + 1;
    requestTimer_.setDue(instance_.now() + refreshSeconds * 1000);
    giveUpTimer_.cancel();
    if (!allocates) return;
    // Set before the callback, so that the listener can already use relayedAddress() and
    // sendData() in it.
    relayed_ = attributes->relayed;
    listener_.onAllocated();
}

}  // namespace peer
