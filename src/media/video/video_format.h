#pragma once

#include <cstdint>

enum class VideoCodec : uint8_t {
    kH263 = 2,
    kScreen = 3,
    kVp6 = 4,
    kVp6Alpha = 5,
    kScreen2 = 6,
    kAvc = 7,
};

// The first byte of a video message.
struct VideoFormat {
    enum FrameType : uint8_t {
        kNoFrame = 0,
        kKeyFrame = 1,
        kInterFrame = 2,
        kCommandFrame = 5,  // no picture: the next byte begins (0) or ends (1) a run that is not to be shown
    };

    static constexpr VideoFormat of(FrameType type, VideoCodec codec) {
        return {uint8_t(type << 4 | uint8_t(codec))};
    }
    constexpr FrameType frameType() const { return FrameType(word >> 4); }
    constexpr VideoCodec codec() const { return VideoCodec(word & 15); }

    uint8_t word = 0;
};

// The second byte of a message of H.264 or AAC. For H.264 three bytes follow: by how many milliseconds the
// picture is shown later than it is decoded.
enum class Mpeg4Packet : uint8_t { kConfiguration = 0, kFrame = 1, kEndOfSequence = 2 };
