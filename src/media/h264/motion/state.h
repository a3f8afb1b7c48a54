#pragma once

#include <cstdint>
#include <cstring>

#include "media/h264/core/records.h"

// What motion prediction keeps: the neighbours of the current macroblock, and what follows from the slice's
// reference lists.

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
    Beside leftAbove[4];  // beside the line above that one; outside MBAFF frames only the first is set

    // Motion around and in the macroblock, in units of the current one (frame or field). `at` gives the place
    // of a block from column -1 to 4 and row -1 to 3. kCornerColumn holds what `leftAbove` of the next row
    // says.
    static constexpr int kStride = 8, kCornerColumn = -2;
    static constexpr int at(int x, int y) { return (y + 1) * kStride + x + 4; }
    alignas(16) H264MotionVector mv[2][5 * kStride + 4];
    int8_t refIdx[2][5 * kStride + 4];

    template <int kWidth, int kHeight>
    void fill(int list, int x, int y, int index) {
        for (int i = 0; i < kHeight; i++) memset(&refIdx[list][at(x, y + i)], index, kWidth);
    }
    template <int kWidth, int kHeight>
    void fill(int list, int x, int y, H264MotionVector vector) {
        for (int i = 0; i < kHeight; i++) h264FillVectors<kWidth>(&mv[list][at(x, y + i)], vector);
    }
    template <int kWidth, int kHeight>
    void fill(int list, int x, int y, H264Motion motion) {
        fill<kWidth, kHeight>(list, x, y, motion.refIdx);
        fill<kWidth, kHeight>(list, x, y, motion.vector);
    }
};

constexpr int kH264MostReferences = 32;  // fields of a list; frames at most 16

// A picture to predict from.
struct H264InterSource {
    const H264PictureRecord* picture;
    const uint8_t* planes[3];
    int finalLines = 0;          // as far as this thread knows
    int8_t chromaOffset = 0;     // in eighths of a line: 4:2:0 fields of different parity lie apart
    uint8_t weightedPlanes = 0;  // a bit for each plane whose explicit weight changes anything
    H264Weight weight{};

    void waitForLine(int line) {
        if (line >= finalLines) finalLines = h264WaitForLine(*picture, line);
    }
};

// By list and reference index.
struct H264ReferenceSet {
    H264InterSource sources[2][kH264MostReferences];
    uint8_t ids[2][1 + kH264MostReferences];  // H264PictureRecord::id by index + 1
    int16_t scales[kH264MostReferences];      // DistScaleFactor of temporal direct prediction, by refIdxL0
    // Of 64 parts, what the second prediction has without explicit weights; by refIdxL0, refIdxL1.
    int16_t shares[kH264MostReferences][kH264MostReferences];
};

struct H264DirectState {
    int8_t refIdxL0[256];    // lowest index in list 0 by H264PictureRecord::id; 0 when it is not there
    bool nearerBottomField;  // of RefPicList1[0]
    bool isAlike;            // each macroblock's co-located one has the same address and lines
};
