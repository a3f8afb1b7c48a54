#pragma once

#include "media/h264/bits.h"
#include "media/h264/core/records.h"
#include "media/h264/entropy/state.h"
#include "media/h264/motion/state.h"

// One thread's view of the slice it decodes. The slice loop fills "slice" and "position", entropy decoding
// fills the rest of the macroblock, then inter prediction and reconstruction read it, macroblock by
// macroblock.

struct H264SliceContext {
    // Slice: constant while its macroblocks are decoded.
    const H264SeqParamSet* sps;
    const H264PicParamSet* pps;
    const H264SliceRecord* slice;
    const H264PictureRecord* picture;
    uint16_t sliceNumber;
    int widthInMbs, heightInMbs, macroblockCount;  // of the picture (a field has half the rows)
    bool mbaff;                                    // MbaffFrameFlag
    bool fieldPicture;
    const uint8_t* sliceGroups;  // slice group of each macroblock address; null with one group

    // Dequantisation: LevelScale << (qP / 6) by list, qP (0 to 87) and position in the block. A level times
    // its entry, + 8, >> 4 is the coefficient of a 4x4 block (8x8 block: + 32, >> 6); with transformBypass it
    // is the level itself. Lists: intra Y, Cb, Cr, inter Y, Cb, Cr; for 8x8 blocks intra Y, inter Y.
    const int32_t (*scale4x4)[88][16];
    const int32_t (*scale8x8)[88][64];

    // Position. In an MBAFF frame mbY counts macroblock rows as if both macroblocks were frame macroblocks.
    int mbAddress, mbX, mbY;
    H264MacroblockRecord* mb;  // cleared, with `slice` set, before parsing
    H264MotionBlock* motion;

    // Neighbours, null when not available (outside the picture or in another slice). h264LinkNeighbours sets
    // them for the current value of MbField in mb->flags; in MBAFF frames call it again when that changes.
    // `left` holds the macroblocks beside the upper and the lower half of this one; a frame macroblock beside
    // a field pair has rows of both in each half.
    const H264MacroblockRecord* left[2];
    const H264MacroblockRecord* top;
    const H264MacroblockRecord* topRight;
    const H264MacroblockRecord* topLeft;

    // Where the macroblock's samples go, Y, Cb, Cr: set by the slice loop once it is parsed. Field
    // macroblocks of MBAFF frames take every second line of their pair. Strides are in bytes.
    uint8_t* target[3];
    ptrdiff_t targetStrides[3];

    // Parsed by entropy decoding for this macroblock.
    uint8_t intra16x16Mode;  // as in the standard: 0 vertical, 1 horizontal, 2 DC, 3 plane
    uint8_t subMbShapes[4];  // Mb8x8: 0 8x8, 1 8x4, 2 4x8, 3 4x4 (direct blocks: 3, or 0 with 8x8 inference)
    int qp;                  // QPY; runs on from macroblock to macroblock
    int qpPrime[3];          // qP'Y, qP'Cb, qP'Cr: with the bit depth offset
    bool transformBypass;    // lossless macroblock: coefficients are levels as read

    // Y, Cb, Cr. Dequantised coefficients, row by row within a block. 4x4 block n (numbered as in the
    // records) starts at n * 16; 8x8 block n at n * 64. Reconstruction clears what it reads: all are 0 before
    // parsing. I_PCM: samples row by row instead, 16 (chroma 8) to a row.
    alignas(64) int32_t coefficients[3][256];
    // mb->codedLuma and these tell which 4x4 blocks have coefficients besides those of a DC block.
    uint16_t codedChroma[2];
    // Levels of the DC blocks, not scaled: luma of Intra16x16 as a 4x4 matrix row by row, chroma c[y][x] row
    // by row (2 columns). Read and cleared by reconstruction where mb->dcCoded has the plane's bit.
    int32_t dcLevels[3][16];

    H264EntropyState entropy;
    H264NeighbourCache cache;
    H264DirectState direct;
};

// The slice loop's part; entropy decoding calls the second one.
void h264LinkNeighbours(H264SliceContext&);
void h264SetQp(H264SliceContext&, int qp);  // QPY, and what follows from it: qpPrime, transformBypass, mb->qp

// The picture an index of the current macroblock refers to: in field macroblocks of MBAFF frames, a field.
const H264PictureRecord& h264ReferencePicture(const H264SliceContext&, int list, int refIdx);
