/*
 * Codes frames as H.263 and wraps each in a video message, whose first byte tells the format.
 * encodeFrame() makes a new encoder when the size changes, and asks exceedsBandwidth() only after
 * coding, since the history needs the frame's size.
 */
#include "media/pipeline/h263_video_encoder.h"

#include "foundation/clock.h"
#include "foundation/numbers.h"
#include "media/video/video_format.h"

void H263VideoEncoder::resize(int32_t width, int32_t height) {
    constexpr size_t kSlack = 1024;
    width_ = width;
    height_ = height;
    // A new encoder has no earlier picture to build on, so it starts with a key frame.
    sinceKeyFrame_ = 0;
    encoder_ = h263EncoderCreate(width, height);
    if (!encoder_) return;
    h263EncoderSetParams(*encoder_, {.disposableCount = 1, .fastMode = true});
    // Sides are rounded up to whole blocks of 16: 160 by 120 counts as 160 by 128 and gets 81920
    // bytes and the slack.
    output_.resize(size_t((width + 15) & ~15) * ((height + 15) & ~15) * 4 + kSlack);
}

bool H263VideoEncoder::exceedsBandwidth(uint32_t frameSize, const Settings& settings) {
    if (settings.bandwidth < 1 || settings.quality < 1) {
        history_.clear();
        return false;
    }
    // The rate is that of the frames before this one. A dropped frame enters as 0 bytes, so the
    // rate falls until frames pass again.
    const bool exceeds = history_.rates().bytesPerSecond > settings.bandwidth;
    history_.add(exceeds ? 0 : frameSize, settings.framesPerSecond);
    return exceeds;
}

std::optional<MediaMessage> H263VideoEncoder::encodeFrame(const Frame& frame, const Settings& settings) {
    if (frame.width != width_ || frame.height != height_) resize(frame.width, frame.height);
    if (!encoder_) return std::nullopt;
    // 30000 bytes a second at 15 frames leave 2000 for each.
    const int32_t budget = doubleToInt32(float(settings.bandwidth) / settings.framesPerSecond);
    const H263FrameRequest request{.isKeyFrame = !sinceKeyFrame_,
                                   .bytesPerFrame = settings.quality < 1 ? budget : 0,
                                   .quality = std::max(settings.quality, 0),
                                   .frameRate = settings.framesPerSecond};
    // An interval of 15 gives one key frame and 14 others; 0 would divide by zero.
    sinceKeyFrame_ = (sinceKeyFrame_ + 1) % settings.keyFrameInterval;
    const SourcePicture picture{SourceFormat::kBgr24, width_, height_, true, width_ * 3, frame.pixels};
    H263CodedFrame coded{.activity = activity_};
    if (h263EncoderEncode(*encoder_, picture, request, output_, coded) != H263Result::kOk) coded.size = 0;
    if (coded.size) activity_ = coded.activity;
    if (exceedsBandwidth(uint32_t(coded.size), settings)) {
        sinceKeyFrame_ = 0;  // the next would build on this one
        return std::nullopt;
    }

    // Where nothing was coded, a message of the format byte alone still goes out. Otherwise the
    // message's frame type is one above the encoder's.
    const auto type = coded.size ? VideoFormat::FrameType(int(coded.type) + 1) : VideoFormat::kNoFrame;
    BigEndianWriter payload;
    payload.writeU8(VideoFormat::of(type, VideoCodec::kH263).word);
    payload.writeBytes(std::span(output_).first(coded.size));
    return MediaMessage{.type = MediaMessage::kVideo,
                        .timestamp = Moment::now().timestamp(),
                        .payload = std::move(payload.bytes)};
}
