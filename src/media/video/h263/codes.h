#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "media/prefix_code.h"

// The macroblock and block layers of ITU-T H.263, as far as decoder and encoder must agree on them. Each
// table of code words stands in the order of its symbols.

namespace h263 {

enum class MacroblockType { kInter = 0, kInterQ = 1, kInter4v = 2, kIntra = 3, kIntraQ = 4 };

constexpr bool isIntra(MacroblockType type) {
    return type >= MacroblockType::kIntra;
}
constexpr bool changesQuantiser(MacroblockType type) {
    return type == MacroblockType::kInterQ || type == MacroblockType::kIntraQ;
}

// A coded block pattern is the four bits of CBPY above the two of MCBPC.
constexpr int patternBit(int block) {
    return 32 >> block;
}
constexpr int kChromaPatternBits = 2, kChromaPatterns = 4;
constexpr int kAllLumaBlocks = 15;  // inter macroblocks code the complement of their CBPY

// MCBPC is kChromaPatterns * type + the chroma pattern; intra pictures count their types from kIntra.
constexpr int kIntraStuffing = 8, kInterStuffing = 20;
extern const PrefixCode::Word kIntraMcbpcWords[kIntraStuffing + 1], kInterMcbpcWords[kInterStuffing + 1];
extern const PrefixCode::Word kCbpyWords[kAllLumaBlocks + 1];

constexpr int kFinestQuantiser = 1, kCoarsestQuantiser = 31;
inline constexpr int kQuantiserChanges[4] = {-1, -2, 1, 2};

// Vectors and their differences run from -kVectorReach to kVectorReach - 1 half pixels, and wrap around.
constexpr int kVectorReach = 32;
extern const PrefixCode::Word kMvdWords[2 * kVectorReach];

constexpr int wrappedVector(int component) {
    return ((component + kVectorReach) & (2 * kVectorReach - 1)) - kVectorReach;
}

// The mean of an intra block has 8 bits, of which 128 is written as 255. Its coefficient is 8 times that.
constexpr int kIntraDcBits = 8, kMiddleDc = 128, kMiddleDcCode = 255, kIntraDcScale = 8;

// `run` zeros and a level. The word of an event is followed by the level's sign.
struct Event {
    bool last;
    uint8_t run;
    int16_t level;
};
constexpr int kEscape = 102;
extern const Event kEvents[kEscape];
extern const PrefixCode::Word kEventWords[kEscape + 1];

// An escape spells its event out. Version 0 has one width of level; in version 1 a bit chooses between two.
constexpr int kEscapeRunBits = 6, kOldLevelBits = 8, kShortLevelBits = 7, kLongLevelBits = 11;

inline int16_t dequantised(int level, int quantiser) {
    const int size = quantiser * (2 * std::abs(level) + 1) - (~quantiser & 1);
    return int16_t(level > 0 ? std::min(size, 2047) : level < 0 ? std::max(-size, -2048) : 0);
}

}  // namespace h263
