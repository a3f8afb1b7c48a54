#pragma once

#include <cstdint>

#include "media/h264/core/records.h"

// What motion prediction keeps: the neighbours of the current macroblock, and the slice's direct prediction
// and implicit weights.

// Reference indices besides those of the records: a neighbour that is not available.
constexpr int8_t kH264RefUnavailable = -2;

struct H264NeighbourCache {
    // The 4x4 block that touches a place on the left border: its macroblock (null: not available) and its row
    // there. In MBAFF frames each row of blocks may have another macroblock beside it.
    struct Beside {
        const H264MacroblockRecord* mb;
        uint8_t row;
    };
    Beside left[4];       // beside the first line of each row of 4x4 blocks
    Beside leftAbove[4];  // beside the line above that one

    // Motion around and in the macroblock, in units of the current one (frame or field). A grid of 6 columns:
    // left neighbour, four blocks, right; and 5 rows: above, four blocks. `at` gives a block's place.
    static constexpr int kStride = 6;
    static constexpr int at(int x, int y) { return (y + 1) * kStride + x + 1; }
    int8_t refIdx[2][5 * kStride];
    H264MotionVector mv[2][5 * kStride];
    uint8_t mvd[2][5 * kStride][2];  // CABAC
    int8_t aboveLeftRef[2][4];       // above and to the left of the blocks in the first column
    H264MotionVector aboveLeftMv[2][4];
};

constexpr int kH264MostReferences = 32;  // fields of a list; frames at most 16

struct H264DirectState {
    // One set for frame macroblocks and field pictures, one for top and one for bottom field macroblocks.
    struct Set {
        int16_t scale[kH264MostReferences];  // DistScaleFactor by refIdxL0
        bool unscaled[kH264MostReferences];  // long-term or no distance: vectors are taken as they are
        int16_t implicitWeight[kH264MostReferences]
                              [kH264MostReferences];  // w1 by refIdxL0, refIdxL1; w0 = 64 - w1
    };
    Set sets[3];
    int8_t refIdxL0[256];    // lowest index in list 0 by H264PictureRecord::id; -1: not there
    bool nearerBottomField;  // of RefPicList1[0]
};
