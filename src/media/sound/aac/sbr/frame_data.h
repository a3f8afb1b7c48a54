#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>

#include "media/sound/aac/sbr/bands.h"

// What the SBR data of one frame say, as they are coded. Time is divided into envelopes, each with a level
// for every band, and into one or two noise floors.

namespace aac {

constexpr int kMostEnvelopes = 5, kMostNoiseFloors = 2;

struct SbrGrid {
    int noiseFloorCount() const { return count > 1 ? 2 : 1; }
    int noiseFloorOf(int envelope) const { return count > 1 && envelope >= secondNoiseFloor; }

    int count = 1;
    std::array<int, kMostEnvelopes + 1> borders = {};  // in slots; the first is 0 to 6, the last 32 to 38
    std::array<bool, kMostEnvelopes> highResolution = {};
    int secondNoiseFloor = 0;  // the envelope with which it begins
    int transient = -1;        // the envelope that begins with one; `count` is the next frame's first
    bool coarseLevels = false;
};

struct CodedLevels {
    // Differences to the levels before; else the first value, and differences to the band below.
    bool inTime = false;
    std::array<int8_t, SbrBands::kMostBands> values = {};
};

struct SbrChannelData {
    SbrGrid grid;
    std::array<CodedLevels, kMostEnvelopes> envelopes;
    std::array<CodedLevels, kMostNoiseFloors> noiseFloors;
    std::array<uint8_t, SbrBands::kMostNoiseBands> inverseFiltering = {};  // from 0, off, to 3
    std::bitset<SbrBands::kMostBands> sinusoids;                           // by band of the high resolution
};

struct SbrFrameData {
    // To stand in for a damaged frame: the last levels, 3 dB softer, from where the last frame ended.
    void conceal();

    std::array<SbrChannelData, 2> channels;
    bool coupled = false;  // the first channel has the level of both, the second their balance
};

// `parametricStereo` is set to those data, if the frame has any. False for a frame that is not valid.
bool readSbrFrame(CodecBitReader& bits, const SbrHeader& header, const SbrBands& bands, int channelCount,
                  SbrFrameData& frame, std::optional<CodecBitReader>& parametricStereo);

}  // namespace aac
