#pragma once

#include <memory>
#include <span>

#include "media/video/h263/encoder/motion_search.h"
#include "media/video/h263/encoder/rate_control.h"
#include "media/video/h263/picture_header.h"

namespace h263 {

// Codes the pictures of one stream. It keeps the reference that a decoder has, sample for sample; a picture
// that is dropped or does not fit leaves it as it was.
class Encoder {
  public:
    Encoder(int width, int height);
    bool hasMemory() const {
        return source_ && picture_ && reference_;
    }  // nothing else may be called without

    void setParams(const H263EncoderParams& params);

    bool takeSource(const SourcePicture& picture);  // false for another size or an unknown format
    H263Result encodeFrame(const H263FrameRequest& request, std::span<uint8_t> output, H263CodedFrame& coded);

    // What a decoder makes of the picture just coded.
    const FrameBuffer& reconstruction() const {
        return header_.type == H263PictureType::kDisposable ? *picture_ : *reference_;
    }

  private:
    H263PictureType nextType(bool isKeyFrame);
    MacroblockType chooseInterType(int column, int row);
    void encodeMacroblocks(BitWriter& bits);

    const int columns_, rows_;
    H263EncoderParams params_;
    PictureHeader header_;
    std::unique_ptr<FrameBuffer> source_, picture_, reference_;
    MotionField motion_;
    IntraRefresh refresh_;
    RateControl rate_;
    int disposableRun_ = 0;  // since the last reference picture
    bool hasReference_ = false;
};

}  // namespace h263
