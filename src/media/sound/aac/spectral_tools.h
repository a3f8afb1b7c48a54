#pragma once

#include <cstdint>

#include "media/sound/aac/raw_block.h"

// What is done to the lines of an element between reading and the filter bank, in the order of its use. The
// Main type's prediction (prediction.h) comes between noise and intensity.

namespace aac {

void applyMidSide(const ChannelElement& pair);

// Fills the bands of which only the energy is coded.
class NoiseSubstitution {
  public:
    void apply(const ChannelElement& element);

  private:
    void fill(ChannelStream& stream, BandPlace place);

    uint32_t state_ = 0x3FE53259;  // a shift register in the mantissa of a float from 1 to 2
};

void applyIntensity(const ChannelElement& pair);
void applyTemporalNoiseShaping(ChannelStream& stream);

}  // namespace aac
