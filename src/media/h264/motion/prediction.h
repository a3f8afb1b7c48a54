#pragma once

#include <algorithm>

#include "media/h264/core/slice_context.h"

// Motion vectors: neighbours, predictors, skipped and direct macroblocks. A macroblock that moves as a whole
// goes straight from its neighbours' motion blocks to its own. Partitions are put together in the context's
// neighbour cache, and `h264StoreMotion` fills the motion block from that. Places and sizes count 4x4 blocks.

// The neighbours of a partition: left, above, and above right or, where that is not available, above left.
struct H264Surroundings {
    H264Motion a, b, c;

    H264MotionVector predict(int refIdx) const {
        auto median = [](int16_t x, int16_t y, int16_t z) {
            return std::max(std::min(x, y), std::min(std::max(x, y), z));
        };
        bool isA = a.refIdx == refIdx, isB = b.refIdx == refIdx, isC = c.refIdx == refIdx;
        if (isA + isB + isC == 1) return isA ? a.vector : isB ? b.vector : c.vector;
        if (b.refIdx == kH264RefUnavailable && c.refIdx == kH264RefUnavailable) return a.vector;
        return {median(a.vector.x, b.vector.x, c.vector.x), median(a.vector.y, b.vector.y, c.vector.y)};
    }
};

// What a block of a neighbouring macroblock (null: not available) says, in the units of the current one:
// vectors and indices of field macroblocks count lines and fields.
inline H264Motion h264NeighbourMotion(const H264SliceContext& context, const H264MacroblockRecord* mb,
                                      int block, int list) {
    if (!mb) return {kH264RefUnavailable, {}};
    const H264MotionBlock& motion = context.picture->motion[mb - context.macroblocks];
    H264Motion result{motion.refIdx[list][block / 8 * 2 + block % 4 / 2], motion.mv[list][block]};
    if (!context.mbaff || !((mb->flags ^ context.mb->flags) & kMbField) || result.refIdx < 0) return result;
    if (mb->flags & kMbField) return {result.refIdx >> 1, {result.vector.x, int16_t(result.vector.y * 2)}};
    return {result.refIdx * 2, {result.vector.x, int16_t(result.vector.y / 2)}};
}

[[gnu::always_inline]] inline H264Surroundings h264SurroundingsOfMacroblock(const H264SliceContext& context,
                                                                            int list) {
    const auto &left = context.cache.left[0], &corner = context.cache.leftAbove[0];
    return {h264NeighbourMotion(context, left.mb, left.row * 4 + 3, list),
            h264NeighbourMotion(context, context.top, 12, list),
            context.topRight ? h264NeighbourMotion(context, context.topRight, 12, list)
                             : h264NeighbourMotion(context, corner.mb, corner.row * 4 + 3, list)};
}

// One motion in each list for the whole macroblock.
[[gnu::always_inline]] inline void h264StoreWholeMotion(H264SliceContext& context, H264Motion first,
                                                        H264Motion second) {
    const H264ReferenceSet& references = h264References(context);
    uint8_t pictures[2] = {references.ids[0][first.refIdx + 1], references.ids[1][second.refIdx + 1]};
    H264MotionBlock& motion = *context.motion;
    motion.isField = context.mb->flags & kMbField;
    motion.grain = H264Grain::kWhole;
    motion.setWhole(0, first, pictures[0]);
    motion.setWhole(1, second, pictures[1]);
}

void h264PredictSkip(H264SliceContext&);    // P_Skip: predicts and stores
void h264PredictDirect(H264SliceContext&);  // B_Skip, B_Direct_16x16: predicts and stores

// Fills the cache's borders; before the first partition.
void h264LoadMotion(H264SliceContext&);

// The predictor of the partition at (x, y). Rows and columns prefer the neighbour on their side.
H264MotionVector h264PredictVector(const H264NeighbourCache&, int list, int x, int y, int width, H264Grain);

// Direct prediction of the 8x8 blocks in the mask `blocks` into the cache; sets their subMbShapes.
void h264PredictDirectBlocks(H264SliceContext&, unsigned blocks);

void h264StoreMotion(H264SliceContext&, H264Grain);  // from the cache
