#pragma once

#include <array>
#include <bitset>

#include "media/sound/aac/sbr/levels.h"

namespace aac {

// Brings the raw high band of one channel to the coded levels, envelope by envelope, and adds noise and
// sinusoids where the original had more of them.
class HighBandAdjuster {
  public:
    // In place, within the frame's envelopes.
    void adjust(const SbrHeader& header, const SbrBands& bands, const SbrChannelData& data,
                const SbrLevels& levels, QmfFrame& high);
    void restart();  // for other bands

    // Amplitudes by subband; 0 outside the high band.
    struct Gains {
        SubbandValues copied = {}, noise = {}, sinusoid = {};
    };

  private:
    static constexpr int kSmoothedSlots = 4;

    std::bitset<kSubbands> placeSinusoids(const SbrChannelData& data, const SbrBands& bands,
                                          int envelope) const;
    Gains smoothed(const Gains& gains, int slotsSince) const;
    void applyGains(const Gains& gains, bool withNoise, const SbrBands& bands, QmfSlot& slot);
    void remember(const Gains& gains, int slotCount);

    std::bitset<kSubbands> lastSinusoids_;
    bool startsWithTransient_ = false;
    std::array<Gains, kSmoothedSlots> recent_;  // of the slots before this envelope, the latest first
    bool hasRecent_ = false;
    int noiseIndex_ = 0, sinusoidPhase_ = 0;
};

}  // namespace aac
