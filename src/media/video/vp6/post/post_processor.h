#pragma once

#include <memory>
#include <vector>

#include "media/video/vp6/kernels/kernels.h"
#include "media/video/vp6/post/level_choice.h"
#include "media/video/vp6/post/noise.h"

namespace vp6 {

// Makes of a decoded frame the one to show, in a frame of its own: none of this comes back into prediction.
// The filters go down the planes in bands of eight rows.
class PostProcessor {
  public:
    struct Request {
        PostLevel level;  // not kNone
        int quantiser, planeCount;
        bool addsNoise = true;
    };

    // The same frame every time, while the size stays. Null when memory is short.
    std::shared_ptr<const FrameBuffer> process(const FrameBuffer& decoded, const Request& request);

  private:
    void deblockPlane(const Plane& from, const Plane& to) const;
    void filterInBands(const FrameBuffer& decoded, const Request& request);
    void smoothBand(const Plane& from, const Plane& to, int band);
    void smoothVerticalEdges(const Plane& from, const Plane& to, int band, const SmoothingLimits& limits);
    void deringBand(const Plane& plane, bool isLuma, int band, PostLevel level) const;

    std::shared_ptr<FrameBuffer> output_;
    int quantiser_ = 0;
    // For each block of a plane, how busy it is at its horizontal edges. The planes add up in the same
    // counters.
    std::vector<int> activity_;
    std::vector<uint8_t> turned_;  // bands with their columns as rows
    Noise noise_;
};

}  // namespace vp6
