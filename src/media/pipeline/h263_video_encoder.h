#pragma once

#include <optional>

#include "media/pipeline/frame_rate_history.h"
#include "media/video/h263/h263.h"
#include "net/rtmp/media_message.h"

// Turns a camera's frames into video messages. With a bandwidth alone the quality gives way; with both,
// frames are dropped while the stream is above its bandwidth.
class H263VideoEncoder {
  public:
    struct Settings {
        int32_t keyFrameInterval = 15;  // at least 1
        int32_t bandwidth = 0;          // bytes a second
        int32_t quality = 0;            // 1 to 100; 0: what the bandwidth allows
        float framesPerSecond = 15;
    };
    struct Frame {
        int32_t width, height;
        const uint8_t* pixels;  // blue, green, red; rows from the bottom, without gaps
    };

    std::optional<MediaMessage> encodeFrame(const Frame& frame,
                                            const Settings& settings);  // or it is dropped
    int32_t activity() const { return activity_; }  // as H263CodedFrame has it, of the last frame coded

  private:
    void resize(int32_t width, int32_t height);
    bool exceedsBandwidth(uint32_t frameSize, const Settings& settings);

    std::unique_ptr<H263EncoderHandle> encoder_;
    int32_t width_ = -1, height_ = -1;
    std::vector<uint8_t> output_;
    int32_t sinceKeyFrame_ = 0, activity_ = 0;
    FrameRateHistory history_;
};
