#pragma once

#include <array>

#include "media/sound/aac/sbr/frame_data.h"
#include "media/sound/aac/sbr/qmf.h"

namespace aac {

// A value for each subband, with room to take four from any of them on.
using SubbandValues = std::array<float, kSubbands + 4>;

// What the high band of one channel should be like in one frame.
struct SbrLevels {
    std::array<SubbandValues, kMostEnvelopes> energies;
    std::array<SubbandValues, kMostNoiseFloors> noiseShares;  // of noise to what is copied
};

// Undoes the differences in which the levels of an element are coded.
class LevelDecoder {
  public:
    void decode(const SbrFrameData& frame, const SbrBands& bands, int channelCount,
                std::array<SbrLevels, 2>& levels);

  private:
    // The quantised levels last decoded. By subband, so that the next ones may have another resolution.
    using Steps = std::array<uint8_t, kSubbands>;

    static void decodeRow(const CodedLevels& coded, const BandEdges& edges, bool isBalance, Steps& steps);

    std::array<Steps, 2> envelope_ = {}, noiseFloor_ = {};
};

}  // namespace aac
