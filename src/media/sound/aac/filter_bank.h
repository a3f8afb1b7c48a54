#pragma once

#include <optional>

#include "media/sound/aac/channel_stream.h"

namespace aac {

// Turns the lines of one channel into samples: the inverse modified cosine transform makes two frames' worth,
// which are windowed; the first half is added to what the frame before has left, and the second is left for
// the next.
class FilterBank {
  public:
    void synthesise(const ChannelStream& stream, float* samples);
    void silence();

  private:
    void synthesiseShort(const ChannelStream& stream, WindowShape firstShape, float* samples);

    alignas(16) float overlap_[kFrameLength] = {};
    std::optional<WindowShape> lastShape_;
};

}  // namespace aac
