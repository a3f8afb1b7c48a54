#pragma once

#include <array>
#include <cstdint>

#include "media/bit_reader.h"
#include "media/prefix_code.h"
#include "media/video/common/frame_buffer.h"
#include "media/video/vp6/models.h"
#include "media/video/vp6/modes.h"

// The coefficients of a block are coded as tokens: first the DC, then values and runs of zeros up to an end
// of block. A frame has them either in booleans or in Huffman codes that are made of the same probabilities.

namespace vp6 {

// What a block leaves for the one below it and the one to its right.
struct BlockContext {
    int16_t dc = 0;
    Reference reference = Reference::kNone;
    bool codesDc = false;
};

struct Block {
    // Column by column, dequantised; all 0 between macroblocks. The DC is apart until it has been predicted.
    alignas(16) int16_t coefficients[64] = {};
    int16_t dc = 0;
    int end = 0;  // the index in the scan at which the tokens ended, 63 at most
    BlockContext *above = nullptr, *left = nullptr;
};
using Blocks = std::array<Block, kMacroblockBlocks>;

// ---- What both forms share

// Values from 5 on fall into categories: a base, and so many further bits.
constexpr struct { int base, bits; } kCategories[] = {{5, 1}, {7, 2}, {11, 3}, {19, 4}, {35, 5}, {67, 11}};

constexpr int kLongestShortRun = 8, kLongRunBits = 6;

constexpr int runClassAt(int index) {
    return index >= 6;
}

inline constexpr std::array<uint8_t, 64> kBandAt = [] {
    std::array<uint8_t, 64> bands = {};
    for (const int first : {2, 5, 11, 22, 37}) {
        for (int index = first; index < 64; index++) bands[index]++;
    }
    return bands;
}();

// ---- The two forms. Each reads the six blocks of a macroblock, and cannot fail.

void readBoolTokens(BoolDecoder& bools, const TokenModel& model, int acFactor, Blocks& blocks);

class HuffmanTokenReader {
  public:
    HuffmanTokenReader(std::span<const uint8_t> partition, const TokenModel& model);

    void read(int acFactor, Blocks& blocks);

  private:
    static constexpr int kHuffmanBands = 4;  // the last one serves the higher bands too

    struct PlaneGroup {
        PrefixCode dc, ac[kHuffmanBands][kTokenClasses];
        int blocksWithoutDc = 0, blocksWithoutAc = 0;  // that follow and do not say so
    };

    int readBlock(PlaneGroup& group, int acFactor, Block& block);
    int readValue(int token);
    int readBlockCount();

    CodecBitReader bits_;
    const ScanOrder& scan_;
    PlaneGroup groups_[kPlaneGroups];
    PrefixCode runs_[kRunClasses];
};

}  // namespace vp6
