#pragma once

#include <memory>
#include <span>
#include <vector>

#include "media/sound/aac/filter_bank.h"
#include "media/sound/aac/prediction.h"
#include "media/sound/aac/spectral_tools.h"

namespace aac {

// From the lines of a frame to 1024 samples for each channel. It keeps what lasts from frame to frame.
class CoreDecoder {
  public:
    // Adds the channels to `output`, in their order. They hold until the next call.
    void decode(std::span<const ChannelElement> elements, const StreamFormat& format,
                std::vector<const float*>& output);
    void silence();

  private:
    struct Channel {
        FilterBank filterBank;
        std::unique_ptr<Predictors> predictors;  // from the first frame of the Main type
        alignas(16) float samples[kFrameLength];
    };

    Channel& channelAt(size_t index);

    std::vector<std::unique_ptr<Channel>> channels_;
    NoiseSubstitution noise_;
};

}  // namespace aac
