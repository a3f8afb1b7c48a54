/*
 * Reads the coefficients of one macroblock from the arithmetic decoder. The odds for each DC
 * depend on whether the blocks above and to the left had one. Those for the AC values depend on
 * the plane group, the band and the class of the token before. The decoder is worked on as a local
 * copy and written back at the end, so that the next macroblock goes on where this one stopped.
 */
#include <algorithm>

#include "media/video/vp6/tokens.h"

namespace vp6 {
namespace {

// The nodes of the token tree, by what a 1 says.
enum Node {
    // These index the odds. Two more nodes, 9 and 10, have no names and are reached as
    // kFromCategory4 + 1 + upper.
    kIsValue,
    kIsRun,
    kAboveOne,
    kAboveFour,
    kAboveTwo,
    kIsFour,
    kFromCategory2,
    kCategory1,
    kFromCategory4
};

constexpr uint8_t kCategoryBitOdds[][11] = {{159},
                                            {165, 145},
                                            {173, 148, 140},
                                            {176, 155, 140, 135},
                                            {180, 157, 141, 134, 130},
                                            {254, 254, 243, 230, 196, 177, 153, 140, 133, 130, 129}};

[[gnu::always_inline]] inline int readSizeAboveOne(BoolDecoder& bools, const uint8_t* odds) {
    if (!bools.read(odds[kAboveFour])) return bools.read(odds[kAboveTwo]) ? 3 + bools.read(odds[kIsFour]) : 2;
    int category;
    if (bools.read(odds[kFromCategory2])) {
        const int upper = bools.read(odds[kFromCategory4]);
        // Two bits pick one of categories 2 to 5: 1 and then 1 give 2 + 2 + 1 = 5, the last row of
        // kCategoryBitOdds.
        category = 2 + 2 * upper + bools.read(odds[kFromCategory4 + 1 + upper]);
    } else {
        category = bools.read(odds[kCategory1]);
    }
    int excess = 0;
    for (int i = 0; i < kCategories[category].bits; i++)
        excess = 2 * excess + bools.read(kCategoryBitOdds[category][i]);
    return kCategories[category].base + excess;
}

// Not zero. Sets the class of the next token.
[[gnu::always_inline]] inline int readValue(BoolDecoder& bools, const uint8_t* odds, int& tokenClass) {
    int size = tokenClass = 1;
    if (bools.read(odds[kAboveOne])) {
        tokenClass = 2;
        size = readSizeAboveOne(bools, odds);
    }
    const int sign = -int(bools.readEven());
    return (size ^ sign) - sign;
}

// Unlike the excess of a value, that of a long run comes lowest bit first.
[[gnu::always_inline]] inline int readRun(BoolDecoder& bools, const uint8_t* odds) {
    if (!bools.read(odds[0])) return bools.read(odds[1]) ? 3 + bools.read(odds[3]) : 1 + bools.read(odds[2]);
    if (!bools.read(odds[4])) return bools.read(odds[5]) ? 7 + bools.read(odds[7]) : 5 + bools.read(odds[6]);
    int excess = 0;
    for (int bit = 0; bit < kLongRunBits; bit++) excess |= bools.read(odds[kLongestShortRun + bit]) << bit;
    return kLongestShortRun + 1 + excess;
}

}  // namespace

void readBoolTokens(BoolDecoder& shared, const TokenModel& model, int acFactor, Blocks& blocks) {
    BoolDecoder bools = shared;
    for (int i = 0; i < kMacroblockBlocks; i++) {
        Block& block = blocks[i];
        const int group = i >= kLumaBlocks;
        int tokenClass = 0;

        const uint8_t* odds = model.dcInContext[group][block.above->codesDc + block.left->codesDc];
        block.dc = int16_t(bools.read(odds[kIsValue]) ? readValue(bools, odds, tokenClass) : 0);
        // Both neighbours' contexts are overwritten, for the blocks to the right and below. A zero
        // DC leaves the class at 0.
        block.above->codesDc = block.left->codesDc = tokenClass != 0;

        int index = 1;
        for (; index < 64; index++) {
            odds = model.ac[group][kBandAt[index]][tokenClass];
            if (!bools.read(odds[kIsValue])) {
                if (!bools.read(odds[kIsRun])) break;
                // The run counts the present place too: at index 5 a run of 3 leaves 5, 6 and 7
                // zero, and the value goes to 8.
                index += readRun(bools, model.runs[runClassAt(index)]);
                // A run may lead past the block, so this must come before the tables are indexed
                // again.
                if (index >= 64) break;
                odds = model.ac[group][kBandAt[index]][0];  // only a value can follow a run
            }
            block.coefficients[model.scan.places[index]] =
                int16_t(readValue(bools, odds, tokenClass) * acFactor);
        }
        block.end = std::min(index, 63);
    }
    shared = bools;
}

}  // namespace vp6
