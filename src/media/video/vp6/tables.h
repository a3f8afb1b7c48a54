#pragma once

#include <cstdint>

// The constants of the VP6 standard. A probability is that of a 0, in 256ths; an "update" table has, for each
// probability of a model, the probability that a frame leaves it alone.

namespace vp6 {

constexpr int kQuantisers = 64;
extern const uint8_t kDcFactors[kQuantisers], kAcFactors[kQuantisers];

// For the samples at -1, 0, 1 and 2; their sum is 128. By selection and by quarter of a pixel.
using Taps = int16_t[4];
constexpr int kFilterSelections = 17, kDefaultFilterSelection = 16;
extern const Taps kBicubicTaps[kFilterSelections][4];

// ---- Modes and vectors; the first index of vector tables is x or y

constexpr int kModes = 10, kModeContexts = 3;
struct ModeCounts {
    uint8_t kept, chosen;  // how often a mode follows itself, and another one
};
extern const ModeCounts kDefaultModeCounts[kModeContexts][kModes], kModeCountSets[16][kModeContexts][kModes];

constexpr int kShortVectorNodes = 7, kLongVectorBits = 8;
extern const uint8_t kDefaultShortVectorTree[2][kShortVectorNodes],
    kDefaultLongVectorBits[2][kLongVectorBits];
extern const uint8_t kVectorUpdates[2][2 + kShortVectorNodes + kLongVectorBits];  // first: is long, sign

// ---- Coefficients

constexpr int kPlaneGroups = 2;   // luma, chroma
constexpr int kTokenClasses = 3;  // the coefficient before was 0, 1 or larger
constexpr int kBands = 6, kTokenNodes = 11;
extern const uint8_t kDcUpdates[kPlaneGroups][kTokenNodes];
extern const uint8_t kAcUpdates[kTokenClasses][kPlaneGroups][kBands][kTokenNodes];

constexpr int kRunClasses = 2, kRunNodes = 14;
extern const uint8_t kDefaultRuns[kRunClasses][kRunNodes], kRunUpdates[kRunClasses][kRunNodes];

extern const uint8_t kDefaultReorder[64], kReorderUpdates[64];  // by place in the zigzag scan, from 1

constexpr int kDcContexts = 3, kDcContextNodes = 5;
struct LinearMap {
    int16_t factor, offset;  // the factor in 256ths
};
extern const LinearMap kDcContextMaps[kDcContexts][kDcContextNodes];

}  // namespace vp6
