#pragma once

#include "media/sound/aac/sbr/adjuster.h"
#include "media/sound/aac/sbr/generator.h"

namespace aac {

// The subbands of one channel, frame by frame: begin() splits the core's samples, replicate() may add the
// high band, and finish() gives both together. They lie kSlotsAhead slots behind the core.
class SbrChannel {
  public:
    void begin(const float* samples);
    void replicate(const SbrHeader& header, const SbrBands& bands, const SbrChannelData& data,
                   const SbrLevels& levels);
    QmfFrame& finish();  // the caller may change the slots of the frame itself, not those ahead
    void restart();      // for other bands

  private:
    QmfAnalysis analysis_;
    HighBandGenerator generator_;
    HighBandAdjuster adjuster_;
    CoreFrame low_ = {};
    QmfFrame whole_ = {};
    int lastCrossover_ = kCoreSubbands;
    // Of each slot, the first subband of its high band; 0 without one.
    int crossovers_[kSlots + kSlotsAhead] = {};
};

}  // namespace aac
