#pragma once

#include <cstdint>

#include "media/video/vp6/header.h"

// The probabilities with which macroblocks are coded. They last from frame to frame: a key frame starts from
// the defaults, and every frame may replace some of them right behind its header.

namespace vp6 {

struct ModeModel {
    struct Odds {
        uint8_t differs;  // from the mode before
        uint8_t tree[kModes - 1];
    };

    void reset();
    void update(BoolDecoder& bools);

    ModeCounts counts[kModeContexts][kModes] = {};
    Odds odds[kModeContexts][kModes] = {};  // by the mode before; made of the counts
};

struct VectorModel {
    struct Component {
        uint8_t isShort, isPositive;
        uint8_t shortTree[kShortVectorNodes], longBits[kLongVectorBits];
    };

    void reset();
    void update(BoolDecoder& bools);

    Component components[2] = {};
};

// The order in which a frame codes the coefficients of a block.
struct ScanOrder {
    void build(int version);

    uint8_t reorder[64] = {};  // for each place of the zigzag scan, in which of 16 rounds it comes
    // By index in the scan: where the coefficient stands in a block, which is stored column by column...
    uint8_t places[64] = {};
    // ...and, of a block that ends there, for how many places of the zigzag scan its transform is made.
    uint8_t selectors[64] = {};
};

struct TokenModel {
    void update(BoolDecoder& bools, const FrameHeader& header);

    uint8_t dc[kPlaneGroups][kTokenNodes] = {};
    // Made from `dc`, by how many of the blocks above and to the left have a DC.
    uint8_t dcInContext[kPlaneGroups][kDcContexts][kTokenNodes] = {};
    uint8_t ac[kPlaneGroups][kBands][kTokenClasses][kTokenNodes] = {};
    uint8_t runs[kRunClasses][kRunNodes] = {};
    ScanOrder scan;
};

struct Models {
    void update(BoolDecoder& bools, const FrameHeader& header);

    ModeModel modes;
    VectorModel vectors;
    TokenModel tokens;
};

}  // namespace vp6
