#pragma once

#include <deque>
#include <vector>

#include "media/h264/h264.h"
#include "media/pipeline/video_decoder.h"

// H.264 in video messages: a configuration with the parameter sets, then units that each stand behind their
// length. A unit may go on in the next message.
//
// Pictures stay in the decoder's own buffers as long as it allows, and are copied before it would take these
// back; so what is shown survives a seek, a new configuration and any number of frames that are not shown.
class AvcVideoDecoder final : public YuvVideoDecoder {
  public:
    bool handles(VideoCodec codec) const override { return codec == VideoCodec::kAvc; }
    bool decodeMessage(const MediaMessage& message) override;
    void showDecoded() override;

    std::optional<int32_t> nextPictureTime() const override;
    void takePicture() override;
    std::optional<int32_t> keptBackTime() const override;
    void bringForward() override;
    void drain() override;
    void flushPictures() override;
    void freeBuffers() override;
    size_t bufferTargetFrames() const override { return startupDelay_.value_or(kUnknownDelay); }

  private:
    static constexpr size_t kUnknownDelay = 64;

    struct Picture {
        void adopt(std::vector<uint8_t> buffer);  // as its planes, for its size

        int32_t timestamp = 0;
        CodecHandle view;
        std::vector<uint8_t> ownPlanes;  // empty while they are the decoder's
        int64_t number = 0;
    };

    void configure(std::span<const uint8_t> record);
    bool prime();
    bool feedParameterSets(BigEndianReader& record, int count, uint8_t leastLevel);
    void decodeUnits(std::span<const uint8_t> bytes, int32_t timestamp);
    void feed(std::span<const uint8_t> bytes);
    void collect();
    void copyPicturesBefore(int64_t number);

    H264Decoder decoder_;
    std::vector<uint8_t> record_;  // the configuration; empty while none has been accepted
    bool isPrimed_ = false;        // the decoder has it, and has not been emptied since
    uint32_t seenStatus_ = 0;

    uint32_t lengthSize_ = 4, lengthBytesRead_ = 0;
    uint32_t unitLeft_ = 0;  // bytes; until the length is whole, what has been read of it

    // Behind the first picture may come some that are shown before it. They build on others that the decoder
    // has not seen, and are dropped. What follows an IDR picture is whole, whatever its times say.
    bool isAtStart_ = true;         // until the first frame has gone in
    std::optional<int32_t> start_;  // timestamp of the first one, until a later one has come out

    size_t framesSincePicture_ = 0;
    std::optional<size_t> startupDelay_;  // the most that have gone in for one picture to come out

    std::vector<int32_t> keptBack_;  // timestamps of frames that have gone in and not come out
    int64_t picturesDecoded_ = 0;
    std::deque<Picture> waiting_;  // by their timestamps
    Picture taken_, shown_;
    std::vector<uint8_t> spareBuffer_;
};
