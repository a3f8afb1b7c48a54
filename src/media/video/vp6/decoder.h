#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "media/video/common/frame_buffer.h"
#include "media/video/vp6/models.h"

namespace vp6 {

// A frame of the size and with the borders that decoding and post-processing need. Null when memory is short.
std::shared_ptr<FrameBuffer> createFrame(int columns, int rows);

// The frames of one stream, and what its headers and models have said so far. Frames are shared, so that one
// that is on show outlives a change of size.
class Decoder {
  public:
    // These two are false for an unusable header, for an inter frame without a frame of its size before it,
    // and when memory is short. The next frame is then read as if this one had not been there.
    bool readHeader(std::span<const uint8_t> frame) { return beginFrame(frame).has_value(); }
    // Damage behind the header is no failure: what could not be decoded stays as it was two frames before.
    bool decodeFrame(std::span<const uint8_t> frame);

    void decodeOnlyLuma() { planeCount_ = 1; }
    int planeCount() const { return planeCount_; }

    const FrameHeader& header() const { return header_; }
    std::shared_ptr<const FrameBuffer> lastFrame() const { return hasDecoded_ ? previous_ : nullptr; }
    int averageQuantiser() const { return averageQuantiser_; }

  private:
    std::optional<BoolDecoder> beginFrame(std::span<const uint8_t> frame);
    bool fitFrames(int columns, int rows);

    FrameHeader header_;
    Models models_;
    std::shared_ptr<FrameBuffer> current_, previous_, golden_;  // all or none
    bool hasDecoded_ = false;                                   // a frame of this size
    int planeCount_ = FrameBuffer::kPlanes;
    int averageQuantiser_ = 0;
};

}  // namespace vp6
