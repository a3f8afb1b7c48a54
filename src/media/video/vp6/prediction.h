#pragma once

#include "media/video/common/frame_buffer.h"
#include "media/video/vp6/header.h"
#include "media/video/vp6/kernels/kernels.h"
#include "media/video/vp6/modes.h"

namespace vp6 {

// Builds the blocks of one frame from a reference frame, with the filters that the header asks for.
class Predictor {
  public:
    explicit Predictor(const FrameHeader& header);

    // `from` is the block's own place in the reference.
    void predict(BlockPlace to, BlockPlace from, MotionVector vector, bool isLuma);

  private:
    bool wantsBicubic(BlockPlace from, MotionVector vector) const;

    const Kernels& kernels_ = kernels();
    FilterChoice filter_;
    int edgeLimit_;  // 0: the reference is not smoothed
    FetchArea fetched_;
};

}  // namespace vp6
