#pragma once

#include "media/pipeline/video_decoder.h"
#include "media/video/h263/h263.h"
#include "media/video/screen/screen_video_codec.h"
#include "media/video/vp6/vp6.h"

// The codecs that give one picture for each frame, at once.

class H263VideoDecoder final : public YuvVideoDecoder {
  public:
    bool handles(VideoCodec codec) const override { return codec == VideoCodec::kH263; }
    bool decodeMessage(const MediaMessage& message) override;
    bool decodeFrameData(const VideoCharacter&, std::span<const uint8_t> data) override;
    bool isKeyFrame(const VideoCharacter&, std::span<const uint8_t> data) const override;

  private:
    bool decodeFrame(std::span<const uint8_t> data);

    std::unique_ptr<H263DecoderHandle> handle_;  // for the size of the last picture
};

// With alpha a frame is two: a length of three bytes, that much of colour, and the rest for alpha.
class Vp6VideoDecoder final : public YuvVideoDecoder {
  public:
    bool handles(VideoCodec codec) const override {
        return codec == VideoCodec::kVp6 || codec == VideoCodec::kVp6Alpha;
    }
    bool decodeMessage(const MediaMessage& message) override;
    void showDecoded() override;
    bool decodeFrameData(const VideoCharacter& video, std::span<const uint8_t> data) override;
    bool isKeyFrame(const VideoCharacter& video, std::span<const uint8_t> data) const override;

  private:
    struct Frame;
    bool decodeFrame(const Frame& frame);
    bool handOver(Vp6DecoderHandle& handle);

    std::unique_ptr<Vp6DecoderHandle> color_ = vp6DecoderCreate(), alpha_;
    int32_t width_ = 0, height_ = 0;  // of what is shown of the frames
    std::shared_ptr<const FrameBuffer> shown_, shownAlpha_;
};

class ScreenVideoDecoder final : public VideoDecoder {
  public:
    bool handles(VideoCodec codec) const override {
        return codec == VideoCodec::kScreen || codec == VideoCodec::kScreen2;
    }
    bool decodeMessage(const MediaMessage& message) override { return codec_.decode(message.payload); }
    bool decodeFrameData(const VideoCharacter&, std::span<const uint8_t> data) override {
        return codec_.decode(data);
    }
    bool isKeyFrame(const VideoCharacter&, std::span<const uint8_t> data) const override;

    int width() const override { return codec_.width(); }
    int height() const override { return codec_.height(); }
    void fetchRow(int x, int y, int count, uint32_t* pixels) override;

  private:
    ScreenVideoCodec codec_;
};
