/*
 * Reads the same tokens as the arithmetic form, but from plain bits with prefix codes. The
 * constructor derives a code for each context from the model's odds; read() then decodes a
 * macroblock at a time. Counts of coming blocks without DC or AC are kept for each plane group and
 * run on across macroblocks, so one reader must see all blocks of its partition in order.
 */
#include <algorithm>
#include <vector>

#include "media/video/vp6/tokens.h"

namespace vp6 {
namespace {

// Tokens 1 to 4 are their own values.
constexpr int kZero = 0, kFirstCategory = 5, kEndOfBlock = 11;
constexpr int kLongRun = kLongestShortRun;  // the other symbols are a run less 1

// The trees by which booleans code tokens and runs. Node k has probability k; its branches are later nodes,
// or the complements of symbols.
using Branches = int8_t[2];
// A bit of 0 takes the first branch. Complements are negative even for symbol 0, which keeps
// leaves apart from nodes.
constexpr Branches kTokenTree[] = {
    {1, 2},   {~kEndOfBlock, ~kZero}, {~1, 3}, {4, 6}, {~2, 5}, {~3, ~4}, {7, 8}, {~5, ~6}, {9, 10}, {~7, ~8},
    {~9, ~10}};
constexpr Branches kRunTree[] = {{1, 4},         {2, 3}, {~0, ~1}, {~2, ~3},
                                 {5, ~kLongRun}, {6, 7}, {~4, ~5}, {~6, ~7}};
constexpr int kMostSymbols = std::size(kTokenTree) + 1;

// How likely each symbol is, in 256ths.
std::array<int, kMostSymbols> symbolWeights(std::span<const Branches> tree, const uint8_t* odds) {
    // One pass is enough, since a node's weight is set before the node is reached. With odds of
    // 128 the root's 256 splits into 128 and 127.
    std::array<int, kMostSymbols> ofSymbol = {}, ofNode = {256};
    for (size_t node = 0; node < tree.size(); node++) {
        for (int bit = 0; bit < 2; bit++) {
            const int branch = tree[node][bit];
            (branch < 0 ? ofSymbol[~branch] : ofNode[branch]) =
                ofNode[node] * (bit ? 255 - odds[node] : odds[node]) >> 8;
        }
    }
    return ofSymbol;
}

// Joins the two lightest groups of symbols until one is left. Of equal ones the newest counts as the
// lightest.
PrefixCode huffmanCode(std::span<const Branches> tree, const uint8_t* odds) {
    struct Group {
        int weight;
        unsigned symbols;  // a bit for each
    };
    std::vector<Group> groups;  // the lightest last
    groups.reserve(kMostSymbols);
    const auto add = [&](Group group) {
        // The list falls in weight, and upper_bound puts a new group behind its equals, nearer the
        // end from which groups are taken. Another order among equals would give other codes than
        // the stream uses.
        groups.insert(std::ranges::upper_bound(groups, group.weight, std::greater(), &Group::weight), group);
    };

    const auto weights = symbolWeights(tree, odds);
    std::vector<PrefixCode::Word> words(tree.size() + 1);
    for (size_t symbol = 0; symbol < words.size(); symbol++) {
        words[symbol].symbol = int16_t(symbol);
        // Rounding down can leave a weight of 0, which is raised to 1 here.
        add({std::max(weights[symbol], 1), 1u << symbol});
    }
    while (groups.size() > 1) {
        // The lightest group gets the bit 0, the next one 1.
        const Group zero = groups.end()[-1], one = groups.end()[-2];
        groups.resize(groups.size() - 2);
        for (PrefixCode::Word& word : words) {
            // Codes grow from the leaf to the root, so each join puts its bit above the earlier
            // ones: 0 at the first join and 1 at the second make the code 10. The length must grow
            // only after it has served as the shift.
            word.bits |= (one.symbols >> word.symbol & 1) << word.length;
            word.length += (zero.symbols | one.symbols) >> word.symbol & 1;
        }
        add({zero.weight + one.weight, zero.symbols | one.symbols});
    }
    return PrefixCode(words);
}

}  // namespace

HuffmanTokenReader::HuffmanTokenReader(std::span<const uint8_t> partition, const TokenModel& model)
    : bits_(partition), scan_(model.scan) {
    for (int group = 0; group < kPlaneGroups; group++) {
        groups_[group].dc = huffmanCode(kTokenTree, model.dc[group]);
        for (int band = 0; band < kHuffmanBands; band++) {
            for (int before = 0; before < kTokenClasses; before++) {
                groups_[group].ac[band][before] = huffmanCode(kTokenTree, model.ac[group][band][before]);
            }
        }
    }
    for (int i = 0; i < kRunClasses; i++) runs_[i] = huffmanCode(kRunTree, model.runs[i]);
}

void HuffmanTokenReader::read(int acFactor, Blocks& blocks) {
    for (int i = 0; i < kMacroblockBlocks; i++) {
        blocks[i].end = std::min(readBlock(groups_[i >= kLumaBlocks], acFactor, blocks[i]), 63);
    }
}

// The index at which it ends.
int HuffmanTokenReader::readBlock(PlaneGroup& group, int acFactor, Block& block) {
    int token = kZero;
    block.dc = 0;
    if (group.blocksWithoutDc > 0) {
        // The token stays kZero here, so the first AC token is read in the context of a zero DC.
        group.blocksWithoutDc--;
    } else if (token = group.dc.read(bits_); token == kEndOfBlock) {
        // This end leaves blocksWithoutAc untouched, as the block never gets to its AC part.
        return 0;
    } else if (token == kZero) {
        group.blocksWithoutDc = readBlockCount();
    } else {
        block.dc = int16_t(readValue(token));
    }

    int index = 1;
    if (group.blocksWithoutAc > 0) {
        group.blocksWithoutAc--;
        return index;
    }
    while (index < 64) {
        // Bands from the last Huffman band on share its code, and so do the larger tokens in the
        // choice by class.
        const int band = std::min<int>(kBandAt[index], kHuffmanBands - 1);
        token = group.ac[band][std::min(token, kTokenClasses - 1)].read(bits_);
        if (token == kEndOfBlock) {
            // Only an end before any AC token is followed by a count of further blocks that have
            // none.
            if (index == 1) group.blocksWithoutAc = readBlockCount();
            break;
        }
        if (token == kZero) {
            const int symbol = runs_[runClassAt(index)].read(bits_);
            // Symbol 2 skips three places. The index may pass 64, which ends the loop and is cut
            // to 63 in read().
            index += symbol + 1 + (symbol == kLongRun ? int(bits_.read(kLongRunBits)) : 0);
        } else {
            block.coefficients[scan_.places[index++]] = int16_t(readValue(token) * acFactor);
        }
    }
    return index;
}

inline int HuffmanTokenReader::readValue(int token) {
    int size = token;
    if (token >= kFirstCategory) {
        const auto [base, bits] = kCategories[token - kFirstCategory];
        size = base + int(bits_.read(unsigned(bits)));
    }
    const int sign = -int(bits_.flag());
    return (size ^ sign) - sign;
}

// Small counts take fewer bits: 0 and 1 take two, 2 to 5 four, 6 to 9 five, and 10 to 73 nine. For
// example 3, then a flag of 0, then 1 give 7. The present block is not counted.
int HuffmanTokenReader::readBlockCount() {
    const uint32_t first = bits_.read(2);
    if (first < 2) return int(first);
    if (first == 2) return int(2 + bits_.read(2));
    return int(bits_.flag() ? 10 + bits_.read(6) : 6 + bits_.read(2));
}

}  // namespace vp6
