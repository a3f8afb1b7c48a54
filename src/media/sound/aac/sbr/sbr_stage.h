#pragma once

#include <memory>
#include <span>
#include <vector>

#include "media/sound/aac/raw_block.h"

namespace aac {

class SbrDecoder;

// Spectral band replication: the core has coded the lower half of the spectrum at half the rate, and the
// upper half is made of it by a few side data. This is a decoder of that for each element of the frames.
class SbrStage {
  public:
    SbrStage(int32_t rate, size_t coreChannels);  // the rate of the output
    ~SbrStage();

    bool serves(int32_t rate, size_t coreChannels) const {
        return rate == rate_ && coreChannels == core_.size();
    }

    // Replaces the core's channels by ones of twice as many samples, which may be more or fewer.
    void apply(std::span<const ChannelElement> elements, std::vector<const float*>& channels);

  private:
    int32_t rate_;
    std::vector<const float*> core_;
    std::vector<std::unique_ptr<SbrDecoder>> decoders_;
};

}  // namespace aac
