#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "media/video/common/frame_buffer.h"

namespace vp6 {

// A faint Gaussian grain over luma, stronger for coarser quantisers, which hides what the filters have
// flattened. One row of it is drawn for each frame, and every row of the frame takes it from a random start.
class Noise {
  public:
    using Distribution = std::array<int8_t, 256>;  // each value as often as it is likely
    static Distribution distribution(int quantiser);

    void prepare(int width, int quantiser);
    void addTo(const Plane& plane, int firstRow, int rowCount);

  private:
    // The minimal standard generator of Park and Miller; its low byte.
    class Random {
      public:
        uint8_t next() { return uint8_t(state_ = uint32_t(uint64_t(state_) * 16807 % INT32_MAX)); }

      private:
        uint32_t state_ = 6636643;
    };

    std::vector<int8_t> row_;
    Random values_, starts_;
};

}  // namespace vp6
