#pragma once

#include <functional>
#include <unordered_map>

#include "net/rtmp/media_message.h"

// Messages travel in chunks. Those of one *lane* come one after the other; chunks of several lanes may
// alternate.
//
//     first byte    form in the top two bits, lane in the low six. Lane 0: 64 + the next byte;
//                   lane 1: 64 + the next byte + 256 times the one after
//     form 0        timestamp (3 bytes), length (3), type (1), stream id (4, least significant byte first)
//     form 1        time since the lane's last message (3), length (3), type (1)
//     form 2        time since the lane's last message (3)
//     form 3        nothing: the next piece of a message, or one more like the last, as far after it again
//     long time     when the lane's last time was 0xFFFFFF: the true one (4), also after form 3
//     data          the sender's chunk size, or what the message still lacks
constexpr uint32_t kLongTime = 0xFFFFFF;
constexpr uint32_t kFirstChunkSize = 128;
constexpr uint32_t kLongestMessage = 0xFFFFFF;

// Puts messages together again. The bytes are anybody's: nothing is kept for a length that is only announced,
// and all unfinished messages together have a limit.
class ChunkReader {
  public:
    using Sink = std::function<void(MediaMessage message)>;

    // Bytes in any pieces. False: no sound sender writes this, and nothing more can be read. The messages
    // that concern the chunks themselves reach the sink too.
    bool read(std::span<const uint8_t> bytes, const Sink& sink);

  private:
    struct Lane {
        MediaMessage message;  // the last header, and what has come of the payload
        uint32_t length = 0, time = 0;
        bool isLong = false, isOpen = false;
    };

    bool readHeader(uint8_t byte, const Sink& sink);
    bool obey(const MediaMessage& message);
    bool endChunk(const Sink& sink);

    std::unordered_map<uint32_t, Lane> lanes_;
    std::vector<uint8_t> header_;  // of the chunk that begins
    Lane* lane_ = nullptr;         // of the chunk whose data come
    uint32_t chunkLeft_ = 0;
    uint32_t chunkSize_ = kFirstChunkSize;
    size_t unfinishedBytes_ = 0;
};
