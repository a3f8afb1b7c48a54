#pragma once

#include <array>

#include "media/sound/aac/sbr/frame_data.h"
#include "media/sound/aac/sbr/qmf.h"

namespace aac {

// The low band of a frame, with two slots before it and those ahead.
constexpr int kSlotsBefore = 2;
using CoreFrame = CoreSlot[kSlotsBefore + kSlots + kSlotsAhead];

// Makes the raw high band of one channel: it copies subbands of the low band up, and takes as much of their
// tones out as the encoder asks, by a linear predictor of each subband.
class HighBandGenerator {
  public:
    // Within the frame's envelopes; what lies outside the patches is 0.
    void generate(const CoreFrame& low, const SbrChannelData& data, const SbrBands& bands, QmfFrame& high);

  private:
    void updateChirps(const SbrChannelData& data, int noiseBands);

    std::array<uint8_t, SbrBands::kMostNoiseBands> lastFiltering_ = {};
    // 0 leaves the tones, 1 would take them out wholly.
    std::array<float, SbrBands::kMostNoiseBands> chirps_ = {};
};

}  // namespace aac
