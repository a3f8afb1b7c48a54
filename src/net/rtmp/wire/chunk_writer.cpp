/*
 * Writes each message as one full header and its data, cut to the chunk size with a single byte
 * before every further piece. At 128, a payload of 300 bytes takes 12 + 128, 1 + 128 and 1 + 44
 * bytes.
 */
#include "net/rtmp/wire/chunk_writer.h"

#include <algorithm>

#include "net/rtmp/wire/chunk_reader.h"

bool ChunkWriter::write(const MediaMessage& message, std::vector<uint8_t>& out) {
    constexpr uint8_t kControlLane = 2, kOtherLane = 3, kNextPiece = 3 << 6;
    if (message.payload.size() > kLongestMessage) return false;
    const uint8_t lane = message.type <= MediaMessage::kBandwidth ? kControlLane : kOtherLane;
    const auto time = uint32_t(message.timestamp);
    const bool isLong = time >= kLongTime;

    BigEndianWriter chunks;
    // Borrows the caller's buffer, so the chunks are appended without a copy.
    chunks.bytes.swap(out);
    chunks.writeU8(lane);
    chunks.writeU24(isLong ? kLongTime : time);
    chunks.writeU24(uint32_t(message.payload.size()));
    chunks.writeU8(message.type);
    for (int shift = 0; shift < 32; shift += 8) chunks.writeU8(uint8_t(message.streamId >> shift));
    std::span<const uint8_t> left = message.payload;
    // Runs at least once, as an empty message needs its header too.
    for (bool isFirst = true; isFirst || !left.empty(); isFirst = false) {
        if (!isFirst) chunks.writeU8(kNextPiece | lane);
        if (isLong) chunks.writeU32(time);
        const std::span piece = left.first(std::min<size_t>(left.size(), chunkSize_));
        chunks.writeBytes(piece);
        left = left.subspan(piece.size());
    }
    chunks.bytes.swap(out);
    // Only now: the announcement itself is still cut to the old size.
    if (message.type == MediaMessage::kChunkSize) chunkSize_ = BigEndianReader(message.payload).readU32();
    return true;
}
