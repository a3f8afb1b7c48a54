#pragma once

#include <array>

#include "media/sound/aac/ps/hybrid.h"
#include "media/sound/aac/ps/parameters.h"

namespace aac {

// Makes a second signal that sounds like the first but is not like it: a short reverberation by all-pass
// filters in the low bands, and a delay in the high ones. Behind a transient it is turned down, or the attack
// would smear.
class Decorrelator {
  public:
    static constexpr int kLongestDelay = 14;

    explicit Decorrelator(const HybridLayout& layout);

    // Slot by slot. The kLongestDelay slots before `input` are the ones before it in time.
    void decorrelate(const HybridSlot* input, HybridSlot& output);

  private:
    static constexpr int kLinks = 3, kLinkMemory = 8, kMostReverberatedBands = 52;

    // Of four bands.
    struct AllPass {
        Complex4 inputTurn, linkTurns[kLinks];
        Float4 feedbacks[kLinks];
        Complex4 memory[kLinks][kLinkMemory];
    };
    // Of four stereo bands.
    struct TransientDetector {
        Float4 gain(Float4 energy);

        Float4 peak, meanEnergy, meanFall;
    };

    void turnDownTransients(const HybridSlot& input, HybridSlot& output);

    const HybridLayout& layout_;
    int reverberatedBands_, longDelayedBands_;  // the bands up to there
    std::array<AllPass, kMostReverberatedBands / 4> allPasses_ = {};
    std::array<TransientDetector, (kManyStereoBands + 3) / 4> detectors_ = {};
    unsigned time_ = 0;
};

}  // namespace aac
