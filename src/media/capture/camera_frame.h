#pragma once

#include <vector>

#include "media/capture/camera_mode.h"
#include "media/pipeline/h263_video_encoder.h"
#include "media/pipeline/video_decoder.h"
#include "platform/host/types.h"

// One picture of a camera, as video objects show it and encoders take it. It never changes, so that whoever
// may no longer see the camera keeps the last one that he was given.
class CameraFrame final : public VideoDecoder {
  public:
    // The picture covers a rectangle of the mode's size; the frame is the middle of that.
    CameraFrame(const host::Pixels& picture, const CameraMode& mode, const CameraFrameSize& size);

    H263VideoEncoder::Frame forEncoder() const { return {size_.width, size_.height, pixels_.data()}; }

    int width() const override { return size_.width; }
    int height() const override { return size_.height; }
    void fetchRow(int x, int y, int count, uint32_t* pixels) override;

    // Nothing is decoded.
    bool handles(VideoCodec) const override { return false; }
    bool decodeMessage(const MediaMessage&) override { return false; }

  private:
    const CameraFrameSize size_;
    std::vector<uint8_t> pixels_;  // blue, green, red; rows from the bottom
};
