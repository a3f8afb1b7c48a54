#pragma once

#include <array>

#include "peer/base/address.h"
#include "peer/base/timers.h"
#include "peer/base/wire.h"
#include "peer/crypto/session_keys.h"

// A datagram is the receiver's session id, scrambled with the eight bytes after it, and one encrypted packet.
// A packet is a byte of flags, a timestamp and an echo if the flags say so, and chunks: a type, a length of
// 16 bits, a body.
namespace peer {

enum class ChunkType : uint8_t {
    kPing = 0x01,
    kCloseRequest = 0x0c,
    kForwardedIHello = 0x0f,
    kUserData = 0x10,
    kNextUserData = 0x11,
    kBufferProbe = 0x18,
    kIHello = 0x30,
    kIIKeying = 0x38,
    kPingReply = 0x41,
    kCloseAck = 0x4c,
    kBitmapAck = 0x50,
    kRangeAck = 0x51,
    kFlowException = 0x5e,
    kRHello = 0x70,
    kRedirect = 0x71,
    kRIKeying = 0x78,
    kCookieChange = 0x79,
};

using SessionId = uint32_t;
constexpr SessionId kHandshakeSessionId = 0;
constexpr size_t kSessionIdSize = 4;
constexpr size_t kPacketBufferSize = 8192;

SessionId sessionIdOf(ByteView datagram);

using InterfaceId = uint32_t;  // from 1

// Where a datagram comes from or goes to.
struct Path {
    PeerAddress address;
    InterfaceId interface = 0;
    bool operator==(const Path&) const = default;
};

struct PacketHeader {
    enum class Mode : uint8_t { kInvalid, kFromInitiator, kFromResponder, kStartup };

    static constexpr Milliseconds kTick = 4;  // of timestamps
    static uint16_t timestampAt(Milliseconds time) { return uint16_t(time / kTick); }

    Mode mode = Mode::kStartup;
    bool timeCritical = false;
    bool timeCriticalReverse = false;  // its sender receives time-critical data from somebody else
    std::optional<uint16_t> timestamp = {}, echo = {};
};

struct Chunk {
    ChunkType type;
    ByteView body;
};

// A decrypted packet, read in place.
class ReceivedPacket {
  public:
    static std::optional<ReceivedPacket> parse(ByteView plain);

    std::optional<Chunk> readChunk();  // nothing at the end, and from a chunk that runs past it
    bool isMeaningful() const;         // its first chunk is one: a checksum alone may fit by chance

    PacketHeader header;

  private:
    explicit ReceivedPacket(ByteView plain) : reader_(plain) {}

    WireReader reader_;
};

// The packet being built. It allocates nothing, and its header goes in front of the chunks when they are
// done.
class PeerPacket {
  public:
    static constexpr size_t kChunkHeaderSize = 3;
    static constexpr size_t kMaxCapacity = 5000;

    void begin(size_t capacity);
    bool addChunk(ChunkType type, std::initializer_list<ByteView> pieces);  // whole, or not at all
    size_t room() const { return capacity_ - size_; }
    bool isEmpty() const { return size_ == 0; }

    ByteView seal(SessionKeys& keys, SessionId receiver);  // the datagram; good until the next one

    PacketHeader header;

  private:
    static constexpr size_t kMaxHeaderSize = 5;

    size_t capacity_ = 0, size_ = 0;
    std::array<char, kMaxHeaderSize + kMaxCapacity> plain_;
    std::array<char, kPacketBufferSize> datagram_;
};

}  // namespace peer
