#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "media/sound/mp3/frame_header.h"

// What the stages of the Layer III decoder hand to each other.
namespace mp3 {

constexpr int kLines = 576, kSubbands = 32, kSubbandLines = 18;

// High bits first. Nothing is checked: whoever makes one has room behind the data for all that can be read.
struct BitReader {
    uint64_t peek() const {  // the next 57 bits or more, at the top
        uint64_t word;
        std::memcpy(&word, data + position / 8, sizeof word);
        return __builtin_bswap64(word) << position % 8;
    }
    int read(int count) {
        const int bits = int(peek() >> 1 >> (63 - count));
        position += size_t(count);
        return bits;
    }

    const uint8_t* data;
    size_t position = 0;
};

// The side information of one channel in one granule.
struct Granule {
    enum BlockType { kNormal, kStart, kShort, kStop };

    int bitCount = 0;  // of scale factors and lines
    int bigValues = 0;
    int globalGain = 0;
    int scalefacCompress = 0;
    int blockType = kNormal;
    bool mixed = false;  // the lowest subbands are normal blocks
    int tableSelect[3] = {};
    int subblockGain[3] = {};
    int regionStart[2] = {};  // lines at which the second and the third table take over
    bool preflag = false;
    int scalefacScale = 0;
    int count1Table = 0;
    int sharedGroups = 0;  // of scale factors that stay as they were, the first in bit 3
};

// Lines that share a scale factor. A short band comes three times in a row, once for each window.
struct Band {
    static constexpr int kLong = 3;  // in place of a window

    uint16_t start, width;
    uint8_t number, window;
};

// One channel of one granule on its way from bits to samples.
struct Spectrum {
    static constexpr int kMaxBands = 39;
    static constexpr uint8_t kNoMarker = 255;

    std::span<const Band> usedBands() const { return {bands, size_t(bandCount)}; }

    Band bands[kMaxBands];
    int bandCount = 0;
    uint8_t scaleFactors[kMaxBands] = {};
    uint8_t markers[kMaxBands] = {};  // from this scale factor on a band has no intensity position
    int lineCount = 0;                // all others are 0
    alignas(16) float lines[kLines + 4] = {};
};

// --- side_info.cpp
size_t sideInfoEnd(const Mp3FrameHeader& header);  // bytes of a frame that come before its main data
// False: the CRC is wrong. `reach`: how many bytes before the frame's own its main data begin.
bool readSideInfo(const Mp3FrameHeader& header, const uint8_t* frame, size_t* reach, Granule (&out)[2][2]);
void layOutBands(const Mp3FrameHeader& header, const Granule& granule, Spectrum& spectrum);
void readScaleFactors(const Mp3FrameHeader& header, int channel, BitReader& bits, Granule& granule,
                      Spectrum& spectrum);

// --- huffman.cpp: the lines as sign(n) * |n|^(4/3). `end`: the bit behind the granule's last
void decodeLines(const Granule& granule, BitReader bits, size_t end, Spectrum& spectrum);

// --- spectrum.cpp, in the order of their use
uint64_t findIntensityBands(const Spectrum& right);  // a bit for each band above the last lines
void requantize(const Granule& granule, Spectrum& spectrum);
void joinStereo(const Mp3FrameHeader& header, uint64_t intensityBands, int intensityScale, Spectrum& left,
                Spectrum& right);
void reorderShortBands(Spectrum& spectrum);
void reduceAliasing(Spectrum& spectrum, int subbands);  // between so many of the lowest

}  // namespace mp3
