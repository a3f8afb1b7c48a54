#pragma once

#include <vector>

#include "media/sound/aac/sbr/qmf.h"

// Hearing is finer at low frequencies than the 64 subbands are, so the lowest few are split again. Their
// parts and the other subbands together are the "hybrid" bands, 71 for 20 stereo bands and 91 for 34.

namespace aac {

constexpr int kMostHybridBands = 92;  // in whole fours
using HybridSlot = ComplexRow<kMostHybridBands>;

struct HybridLayout {
    static constexpr int kTaps = 13, kMostParts = 12;

    struct Split {
        int parts;
        ComplexRow<kMostParts> taps[kTaps];  // for the oldest slot first
    };
    struct Band {
        int stereoBand;
        double centre;  // in subbands
    };

    static const HybridLayout& of(bool manyBands);

    std::vector<Split> splits;  // of the subbands from 0 on
    int splitBands = 0;         // that come of them
    std::vector<Band> bands;
    int stereoBands = 0;
};

class HybridAnalysis {
  public:
    // The filters look kSlotsAhead slots to either side, so nothing is delayed.
    void analyse(const HybridLayout& layout, const QmfFrame& frame, HybridSlot* slots);

  private:
    static constexpr int kMostSplits = 5;

    ComplexRow<kSlotsAhead + kSlots + kSlotsAhead> subbands_[kMostSplits] = {};  // along time
};

void joinHybridBands(const HybridLayout& layout, const HybridSlot& hybrid, QmfSlot& slot);

}  // namespace aac
