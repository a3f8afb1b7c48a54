/*
 * Predicts motion vectors from neighbouring blocks and keeps the motion of the current macroblock.
 * `h264LoadMotion` must come first: it puts the neighbours' motion around the 4x4 blocks in the
 * cache. Vectors are then predicted from the cache alone, and `h264StoreMotion` copies the
 * finished blocks into the macroblock's record, where later macroblocks and pictures find them.
 */
#include "media/h264/motion/prediction.h"

#include <cstring>

using Cache = H264NeighbourCache;

namespace {

// Whether the block at (x, y) comes after the one at (x2, y2) in decoding order.
bool isLater(int x, int y, int x2, int y2) {
    // Numbers the blocks quarter by quarter: (1, 1) is 3, (2, 0) is 4, (1, 2) is 9.
    auto order = [](int x, int y) { return (y & 2) << 2 | (x & 2) << 1 | (y & 1) << 1 | (x & 1); };
    return order(x, y) > order(x2, y2);
}

H264Motion cached(const Cache& cache, int list, int x, int y) {
    int at = Cache::at(x, y);
    return {cache.refIdx[list][at], cache.mv[list][at]};
}

// Above right of a partition or, where that is not available, above left.
H264Motion diagonal(const Cache& cache, int list, int x, int y, int width) {
    int right = x + width;
    // The row above belongs to other macroblocks, whose availability the cache tells. Inside, a
    // block that comes later may hold old motion: for (1, 1) with width 1, (2, 0) is not decoded
    // yet.
    bool decoded = y == 0 || (right < 4 && !isLater(right, y - 1, x, y));
    if (decoded && cache.refIdx[list][Cache::at(right, y - 1)] != kH264RefUnavailable)
        return cached(cache, list, right, y - 1);
    return cached(cache, list, x ? x - 1 : Cache::kCornerColumn, y - 1);
}

// The neighbours where none needs a conversion.
void loadUnconverted(H264SliceContext& context, int list) {
    // Stands in for missing neighbours, so that copying needs no special case.
    static constexpr H264MotionBlock kUnavailable = [] {
        H264MotionBlock none{};
        for (auto& refIdx : none.refIdx) std::fill_n(refIdx, 4, int8_t(kH264RefUnavailable));
        return none;
    }();
    const H264MotionBlock *here = context.motion, *above = here - context.widthInMbs;
    const H264MotionBlock &left = context.left[0] ? here[-1] : kUnavailable,
                          &top = context.top ? above[0] : kUnavailable,
                          &topLeft = context.topLeft ? above[-1] : kUnavailable,
                          &topRight = context.topRight ? above[1] : kUnavailable;
    auto copy = [&](int x, int y, const H264MotionBlock& from, int block) {
        context.cache.refIdx[list][Cache::at(x, y)] = from.refIdx[list][block / 8 * 2 + block % 4 / 2];
        context.cache.mv[list][Cache::at(x, y)] = from.mv[list][block];
    };
    for (int i = 0; i < 4; i++) {
        copy(i, -1, top, 12 + i);
        copy(-1, i, left, i * 4 + 3);
        // The corner column is the left neighbour's last column moved down by one: block 15 of the
        // macroblock above left, then 3, 7 and 11 of the left one.
        copy(Cache::kCornerColumn, i - 1, i ? left : topLeft, (i * 4 + 15) % 16);
    }
    copy(4, -1, topRight, 12);
}

// For pictures in which frame and field macroblocks may lie side by side.
void loadConverted(H264SliceContext& context, int list) {
    Cache& cache = context.cache;
    auto copy = [&](int x, int y, const H264MacroblockRecord* mb, int block) {
        cache.fill<1, 1>(list, x, y, h264NeighbourMotion(context, mb, block, list));
    };
    for (int i = 0; i < 4; i++) {
        copy(i, -1, context.top, 12 + i);
        copy(-1, i, cache.left[i].mb, cache.left[i].row * 4 + 3);
        copy(Cache::kCornerColumn, i - 1, cache.leftAbove[i].mb, cache.leftAbove[i].row * 4 + 3);
    }
    copy(4, -1, context.topRight, 12);
}

}  // namespace

void h264LoadMotion(H264SliceContext& context) {
    bool isB = context.slice->header.type == kH264SliceB;
    for (int list = 0; list <= isB; list++) (context.mbaff ? loadConverted : loadUnconverted)(context, list);
    // `h264StoreMotion` copies both lists, so list 1 must not keep motion from an earlier
    // macroblock.
    if (!isB) context.cache.fill<4, 4>(1, 0, 0, kH264NoMotion);
}

H264MotionVector h264PredictVector(const Cache& cache, int list, int x, int y, int width, H264Grain grain) {
    int refIdx = cache.refIdx[list][Cache::at(x, y)];
    H264Surroundings around{cached(cache, list, x - 1, y), cached(cache, list, x, y - 1),
                            diagonal(cache, list, x, y, width)};
    // The upper of two rows prefers the block above, the lower one the left; the left column
    // prefers the left block, the right one the diagonal. If that block has another reference, the
    // general prediction applies.
    if (grain == H264Grain::kRows || grain == H264Grain::kColumns) {
        H264Motion preferred = grain == H264Grain::kRows ? (y ? around.a : around.b)
                               : x                       ? around.c
                                                         : around.a;
        if (preferred.refIdx == refIdx) return preferred.vector;
    }
    return around.predict(refIdx);
}

void h264PredictSkip(H264SliceContext& context) {
    H264Surroundings around = h264SurroundingsOfMacroblock(context, 0);
    auto isStill = [](H264Motion other) {
        // An intra neighbour is available and has no index 0, so it does not force the vector to
        // zero.
        return other.refIdx == kH264RefUnavailable || other == H264Motion{};
    };
    H264MotionVector vector = isStill(around.a) || isStill(around.b) ? H264MotionVector{} : around.predict(0);
    h264StoreWholeMotion(context, {0, vector}, kH264NoMotion);
}

void h264StoreMotion(H264SliceContext& context, H264Grain grain) {
    const Cache& cache = context.cache;
    const H264ReferenceSet& references = h264References(context);
    H264MotionBlock& motion = *context.motion;
    motion.grain = grain;
    motion.isField = context.mb->flags & kMbField;
    for (int list = 0; list < 2; list++) {
        for (int y = 0; y < 4; y++)
            memcpy(&motion.mv[list][y * 4], &cache.mv[list][Cache::at(0, y)], 4 * sizeof(H264MotionVector));
        for (int block = 0; block < 4; block++) {
            // The four blocks of a quarter share one index, so its first block is enough.
            int8_t refIdx = cache.refIdx[list][Cache::at(block % 2 * 2, block / 2 * 2)];
            motion.refIdx[list][block] = refIdx;
            // Entry 0 of `ids` belongs to index -1, no reference, so the index may not be lower
            // than that here.
            motion.refPictures[block][list] = references.ids[list][refIdx + 1];
        }
    }
}
