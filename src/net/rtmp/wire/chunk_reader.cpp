/*
 * Turns a stream of bytes, cut anywhere, back into messages. read() alternates between two states:
 * without a lane_ it gathers a header byte by byte, with one it copies data until chunkLeft_ is 0.
 * endChunk() then delivers the message if it is whole, after obey() has applied what concerns the
 * chunks. Lanes keep their last header, since later ones may leave out what repeats.
 */
#include "net/rtmp/wire/chunk_reader.h"

#include <algorithm>
#include <utility>

bool ChunkReader::read(std::span<const uint8_t> bytes, const Sink& sink) {
    constexpr size_t kMostUnfinished = 32 << 20;
    while (!bytes.empty()) {
        if (!lane_) {
            if (!readHeader(bytes.front(), sink)) return false;
            bytes = bytes.subspan(1);
            continue;
        }
        const std::span piece = bytes.first(std::min<size_t>(bytes.size(), chunkLeft_));
        std::vector<uint8_t>& payload = lane_->message.payload;
        payload.insert(payload.end(), piece.begin(), piece.end());
        unfinishedBytes_ += piece.size();
        // The sum over all lanes, so many half-sent messages cannot add up to more.
        if (unfinishedBytes_ > kMostUnfinished) return false;
        chunkLeft_ -= uint32_t(piece.size());
        bytes = bytes.subspan(piece.size());
        if (!chunkLeft_ && !endChunk(sink)) return false;
    }
    return true;
}

// A header has at most 18 bytes, so it is looked at anew with each of them.
bool ChunkReader::readHeader(uint8_t byte, const Sink& sink) {
    constexpr size_t kFieldSizes[] = {11, 7, 3, 0}, kLongTimeSize = 4;
    header_.push_back(byte);
    const uint8_t form = header_[0] >> 6, shortLane = header_[0] & 63;
    // `start` is where the fields begin. A first byte of 0x43 has form 1 and lane 3: start is 1
    // and end 8.
    const size_t start = shortLane == 0 ? 2 : shortLane == 1 ? 3 : 1, end = start + kFieldSizes[form];
    if (header_.size() < end) return true;

    uint32_t number = shortLane;
    if (start > 1) number = 64 + header_[1] + (start > 2 ? header_[2] * 256u : 0);
    const auto found = lanes_.find(number);
    // Forms 2 and 3 borrow the length and type of an earlier header, so a new lane cannot begin
    // with them.
    if (found == lanes_.end() && form > 1) return false;
    Lane& lane = found == lanes_.end() ? lanes_[number] : found->second;
    // An unfinished message can only go on with form 3.
    if (lane.isOpen && form < 3) return false;

    BigEndianReader fields{std::span(header_).subspan(start)};
    const uint32_t time = form < 3 ? fields.readU24() : lane.time;
    const bool isLong = form < 3 ? time == kLongTime : lane.isLong;
    // The whole header is read again with the next byte, so no field of the lane may change above
    // this line.
    if (isLong && header_.size() < end + kLongTimeSize) return true;

    if (form < 2) {
        lane.length = fields.readU24();
        lane.message.type = MediaMessage::Type(fields.readU8());
    }
    if (form == 0) {
        lane.message.streamId = 0;
        for (int shift = 0; shift < 32; shift += 8)
            lane.message.streamId |= uint32_t(fields.readU8()) << shift;
    }
    if (form < 3) lane.time = isLong ? fields.readU32() : time;
    lane.isLong = isLong;
    if (!lane.isOpen) {
        // Form 0 gives the time itself, others a step: 1000, then form 2 with 40, then form 3 give
        // 1000, 1040 and 1080.
        const uint32_t before = form == 0 ? 0 : uint32_t(lane.message.timestamp);
        lane.message.timestamp = int32_t(before + lane.time);
        lane.isOpen = true;
    }
    header_.clear();
    // The pointer stays good when lanes_ grows, as an unordered_map does not move its elements.
    lane_ = &lane;
    // A message of 300 bytes in chunks of 128 comes as 128, 128 and 44. An empty one has no data
    // to wait for and ends right here.
    chunkLeft_ = std::min(chunkSize_, lane.length - uint32_t(lane.message.payload.size()));
    return chunkLeft_ || endChunk(sink);
}

bool ChunkReader::endChunk(const Sink& sink) {
    Lane& lane = *std::exchange(lane_, nullptr);
    if (lane.message.payload.size() < lane.length) return true;
    lane.isOpen = false;
    unfinishedBytes_ -= lane.length;
    MediaMessage message{lane.message.type, lane.message.timestamp, lane.message.streamId,
                         std::exchange(lane.message.payload, {})};
    // Before the next header is read, because a new chunk size already applies to it.
    if (!obey(message)) return false;
    sink(std::move(message));
    return true;
}

// False: it is too short, or asks for what cannot be.
bool ChunkReader::obey(const MediaMessage& message) {
    constexpr uint32_t kLargestChunk = 0xFFFFFF;
    if (message.type < MediaMessage::kChunkSize || message.type > MediaMessage::kBandwidth) return true;
    BigEndianReader values(message.payload);
    if (message.type == MediaMessage::kStreamEvent) values.skip(2);
    const uint32_t value = values.readU32();
    if (message.type == MediaMessage::kBandwidth) values.skip(1);
    if (values.failed()) return false;
    if (message.type == MediaMessage::kChunkSize) {
        chunkSize_ = value;
        return value && value <= kLargestChunk;
    }
    if (const auto lane = lanes_.find(value); message.type == MediaMessage::kAbort && lane != lanes_.end()) {
        unfinishedBytes_ -= lane->second.message.payload.size();
        // Unlike clear(), this also frees the memory. The lane keeps its header for forms 1 to 3.
        std::exchange(lane->second.message.payload, {});
        lane->second.isOpen = false;
    }
    return true;
}
