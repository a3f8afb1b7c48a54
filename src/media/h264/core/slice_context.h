#pragma once

#include "media/h264/bits.h"
#include "media/h264/core/records.h"
#include "media/h264/entropy/state.h"
#include "media/h264/kernels/tables.h"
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
    const H264Kernels* kernels;
    H264MacroblockRecord* macroblocks;  // of the picture, by address; they lie in `ownMacroblocks`
    int chromaFormat;                   // chroma_format_idc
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

    // Where the macroblock's samples go, Y, Cb, Cr: set by the slice loop. Field
    // macroblocks of MBAFF frames take every second line of their pair. Strides are in bytes.
    uint8_t* target[3];
    ptrdiff_t targetStrides[3];

    // Parsed by entropy decoding for this macroblock.
    uint8_t intra16x16Mode;  // as in the standard: 0 vertical, 1 horizontal, 2 DC, 3 plane
    uint8_t subMbShapes[4];  // of quarters: 0 8x8, 1 8x4, 2 4x8, 3 4x4 (direct: 3, or 0 with 8x8 inference)
    int qp;                  // QPY; runs on from macroblock to macroblock
    int qpPrime[3];          // qP'Y, qP'Cb, qP'Cr: with the bit depth offset
    int8_t filterQp[3];      // for H264MacroblockRecord::qp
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
    // One for frame macroblocks and field pictures, one for top and one for bottom field macroblocks.
    H264ReferenceSet references[3];
    std::vector<H264MacroblockRecord> ownMacroblocks;  // kept from picture to picture
};

// QPY, and what follows from it: qpPrime, filterQp, transformBypass.
void h264SetQp(H264SliceContext&, int qp);

// Sets the neighbours, and the cache's `left` and `leftAbove`.
void h264LinkNeighboursOfPair(H264SliceContext&);

inline void h264LinkNeighbours(H264SliceContext& context) {
    if (context.mbaff) return h264LinkNeighboursOfPair(context);
    bool hasLeft = context.mbX > 0, hasTop = context.mbY > 0, hasRight = context.mbX + 1 < context.widthInMbs;
    auto neighbour = [here = context.mb, slice = context.sliceNumber](bool exists, int distance) {
        return exists && here[-distance].slice == slice ? here - distance : nullptr;
    };
    const H264MacroblockRecord *left = neighbour(hasLeft, 1),
                               *topLeft = neighbour(hasTop && hasLeft, context.widthInMbs + 1);
    context.top = neighbour(hasTop, context.widthInMbs);
    context.topRight = neighbour(hasTop && hasRight, context.widthInMbs - 1);
    context.topLeft = topLeft;
    context.left[0] = context.left[1] = left;
    context.cache.leftAbove[0] = {topLeft, 3};
    for (uint8_t y = 0; y < 4; y++) context.cache.left[y] = {left, y};
}

inline H264ReferenceSet& h264References(H264SliceContext& context) {  // of the current macroblock
    return context.references[context.mb->flags & kMbField ? 1 + (context.mbAddress & 1) : 0];
}
