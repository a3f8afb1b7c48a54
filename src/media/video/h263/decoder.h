#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "media/video/h263/h263.h"
#include "media/video/h263/motion.h"
#include "media/video/h263/picture_header.h"

namespace h263 {

// The pictures of one stream. A picture is built where neither the reference nor the picture on show lies, so
// a damaged one harms neither of them.
class Decoder {
  public:
    Decoder(int width, int height);
    bool hasMemory() const;  // nothing else may be called without

    void setPostFilter(H263PostFilter mode) { postFilter_ = mode; }
    H263Result decodePicture(std::span<const uint8_t> data);
    const FrameBuffer& shown() const { return *shown_; }

  private:
    FrameBuffer& pictureOtherThan(const FrameBuffer* first, const FrameBuffer* second);
    H263Result decodeMacroblocks(const CodecBitReader& bits, const PictureHeader& header,
                                 FrameBuffer& picture);
    FrameBuffer& postFiltered(FrameBuffer& picture);

    const int width_, height_, columns_, rows_;
    std::array<std::unique_ptr<FrameBuffer>, 3> pictures_;
    FrameBuffer *reference_, *shown_;
    MotionField motion_;
    std::vector<uint8_t> quantisers_;  // with which each macroblock was last coded
    H263PostFilter postFilter_ = H263PostFilter::kByHeader;
};

}  // namespace h263
