#pragma once

#include <cstdint>

#include "media/sound/lanes.h"
#include "media/sound/mp3/granule.h"

// From the lines of one channel to its samples. Both banks remember the granule before; a new one is silent.
namespace mp3 {

// A row for each subband, with its 18 samples and two more so that rows are whole vectors.
constexpr int kSubbandRow = 20;
using SubbandSamples = float[kSubbands][kSubbandRow];

// The inverse MDCT with its windows and overlap. The lanes of a vector are four neighbouring subbands.
class HybridFilterBank {
  public:
    // The lowest `normalSubbands` are normal blocks whatever the type.
    void run(const Spectrum& spectrum, int blockType, int normalSubbands, SubbandSamples& out);

  private:
    Float4 overlap_[kSubbands / 4][kSubbandLines] = {};
};

// The polyphase filter bank. In the matrixing the lanes are four moments, in the window four output samples.
class SynthesisFilterBank {
  public:
    void run(const SubbandSamples& subbands, int16_t (&out)[kLines]);

  private:
    static constexpr int kRemembered = 15;

    alignas(16) float history_[kRemembered + kSubbandRow][64] = {};  // oldest first
};

}  // namespace mp3
