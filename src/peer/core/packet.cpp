/*
 * Turns packets into datagrams and back: a scrambled session id, then an encrypted header and
 * chunks. For incoming data sessionIdOf recovers the id, parse reads the header of the decrypted
 * rest, and readChunk takes one chunk at a time. An outgoing packet goes through begin, addChunk
 * and seal, in that order, and gets its header only in seal.
 */
#include "peer/core/packet.h"

#include <algorithm>

namespace peer {
namespace {

enum HeaderFlag : uint8_t {
    kTimeCritical = 0x80,
    kTimeCriticalReverse = 0x40,
    kHasTimestamp = 0x08,
    kHasEcho = 0x04,
    kModeMask = 0x03,
};

constexpr size_t kScrambledSize = 12;

void putU16(char* at, size_t value) {
    at[0] = char(value >> 8);
    at[1] = char(value);
}

}  // namespace

SessionId sessionIdOf(ByteView datagram) {
    SessionId id = 0;
    for (size_t i = 0; i < std::min(datagram.size(), kScrambledSize); ++i) {
        // The first 12 bytes are folded together as little-endian words: with an id of 4 bytes,
        // byte 5 is shifted by 8 * (5 % 4) = 8 bits.
        id ^= SessionId(uint8_t(datagram[i])) << 8 * (i % kSessionIdSize);
    }
    return id;
}

std::optional<ReceivedPacket> ReceivedPacket::parse(ByteView plain) {
    ReceivedPacket packet(plain);
    const uint8_t flags = packet.reader_.readU8();
    packet.header = {PacketHeader::Mode(flags & kModeMask), bool(flags & kTimeCritical),
                     bool(flags & kTimeCriticalReverse)};
    if (flags & kHasTimestamp) packet.header.timestamp = packet.reader_.readU16();
    if (flags & kHasEcho) packet.header.echo = packet.reader_.readU16();
    if (packet.reader_.failed()) return std::nullopt;
    return packet;
}

std::optional<Chunk> ReceivedPacket::readChunk() {
    const auto type = ChunkType(reader_.readU8());
    const ByteView body = reader_.read(reader_.readU16());
    if (reader_.failed()) return std::nullopt;
    return Chunk{type, body};
}

bool ReceivedPacket::isMeaningful() const {
    using enum ChunkType;
    constexpr ChunkType kOfSessions[] = {kPing,        kCloseRequest, kForwardedIHello, kUserData,
                                         kBufferProbe, kPingReply,    kCloseAck,        kBitmapAck,
                                         kRangeAck,    kFlowException};
    // Reads from a copy, so the caller's position does not move. Only the first chunk counts.
    const std::optional<Chunk> first = ReceivedPacket(*this).readChunk();
    return first && std::ranges::count(kOfSessions, first->type);
}

void PeerPacket::begin(size_t capacity) {
    header = {};
    capacity_ = std::min(capacity, kMaxCapacity);
    size_ = 0;
}

bool PeerPacket::addChunk(ChunkType type, std::initializer_list<ByteView> pieces) {
    size_t length = 0;
    for (const ByteView piece : pieces) length += piece.size();
    // Tested before anything is written, so a chunk that does not fit leaves the packet as it was.
    if (kChunkHeaderSize + length > room()) return false;
    char* at = &plain_[kMaxHeaderSize + size_];
    *at = char(type);
    putU16(at + 1, length);
    at += kChunkHeaderSize;
    for (const ByteView piece : pieces) at += piece.copy(at, piece.size());
    size_ += kChunkHeaderSize + length;
    return true;
}

ByteView PeerPacket::seal(SessionKeys& keys, SessionId receiver) {
    char* start = &plain_[kMaxHeaderSize];
    const char* end = start + size_;
    // The header is written backwards from the chunks into the space kept before them, hence the
    // reverse of the order in parse. With both fields it takes 5 bytes, with neither 1.
    if (header.echo) putU16(start -= 2, *header.echo);
    if (header.timestamp) putU16(start -= 2, *header.timestamp);
    *--start = char(uint8_t(header.mode) | (header.timeCritical ? kTimeCritical : 0) |
                    (header.timeCriticalReverse ? kTimeCriticalReverse : 0) |
                    (header.timestamp ? kHasTimestamp : 0) | (header.echo ? kHasEcho : 0));

    const ByteView encrypted = keys.encrypt({start, end}, std::span(datagram_).subspan(kSessionIdSize));
    // The id is folded with the first 8 encrypted bytes. sessionIdOf, folding all 12 on arrival,
    // cancels them out and is left with the id.
    const SessionId scrambled = receiver ^ sessionIdOf(encrypted.substr(0, kScrambledSize - kSessionIdSize));
    littleEndian32(scrambled).copy(datagram_.data(), kSessionIdSize);
    return {datagram_.data(), kSessionIdSize + encrypted.size()};
}

}  // namespace peer
