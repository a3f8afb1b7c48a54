#include "media/h264/motion/prediction.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

using Cache = H264NeighbourCache;

namespace {

// Vectors and indices of field macroblocks count lines of a field.
struct Conversion {
    int shift;  // 1: a frame neighbour of a field macroblock; -1: the other way round

    Conversion(const H264SliceContext& context, const H264MacroblockRecord& neighbour)
        : shift(context.mbaff ? int(!!(context.mb->flags & MbField)) - int(!!(neighbour.flags & MbField))
                              : 0) {}

    int8_t refIdx(int8_t value) const {
        if (value < 0 || !shift) return value;
        return int8_t(shift > 0 ? value * 2 : value >> 1);
    }
    H264MotionVector vector(H264MotionVector value) const {
        if (shift > 0) value.y /= 2;
        if (shift < 0) value.y = int16_t(value.y * 2);
        return value;
    }
    uint8_t difference(uint8_t value) const {
        if (!shift) return value;
        return uint8_t(shift > 0 ? value / 2 : std::min(value * 2, 255));
    }
};

const H264MotionBlock& motionOf(const H264SliceContext& context, const H264MacroblockRecord* mb) {
    return context.picture->motion[mb - context.picture->macroblocks];
}

// Copies what block `block` of a neighbour says into one entry.
void load(const H264SliceContext& context, const H264MacroblockRecord* mb, int block, int list,
          int8_t& refIdx, H264MotionVector& vector) {
    if (!mb) {
        refIdx = kH264RefUnavailable;
        vector = {};
        return;
    }
    Conversion conversion(context, *mb);
    const H264MotionBlock& motion = motionOf(context, mb);
    refIdx = conversion.refIdx(motion.refIdx[list][block / 8 * 2 + block % 4 / 2]);
    vector = conversion.vector(motion.mv[list][block]);
}

// Loads all neighbours of a macroblock where none needs a conversion.
void loadUnconverted(H264SliceContext& context, int list) {
    static constexpr H264MotionBlock kUnavailable = [] {
        H264MotionBlock none{};
        for (auto& refIdx : none.refIdx) std::fill_n(refIdx, 4, int8_t(kH264RefUnavailable));
        return none;
    }();
    auto motion = [&](const H264MacroblockRecord* mb) -> const H264MotionBlock& {
        return mb ? motionOf(context, mb) : kUnavailable;
    };
    const H264MotionBlock &left = motion(context.left[0]), &top = motion(context.top);
    const H264MotionBlock &topLeft = motion(context.topLeft), &topRight = motion(context.topRight);
    Cache& cache = context.cache;
    int8_t* refIdx = cache.refIdx[list];
    H264MotionVector* mv = cache.mv[list];
    for (int i = 0; i < 4; i++) {
        refIdx[Cache::at(i, -1)] = top.refIdx[list][2 + i / 2];
        mv[Cache::at(i, -1)] = top.mv[list][12 + i];
        refIdx[Cache::at(-1, i)] = left.refIdx[list][i / 2 * 2 + 1];
        mv[Cache::at(-1, i)] = left.mv[list][i * 4 + 3];
        cache.aboveLeftRef[list][i] = i ? left.refIdx[list][(i - 1) / 2 * 2 + 1] : topLeft.refIdx[list][3];
        cache.aboveLeftMv[list][i] = i ? left.mv[list][i * 4 - 1] : topLeft.mv[list][15];
    }
    refIdx[Cache::at(4, -1)] = topRight.refIdx[list][2];
    mv[Cache::at(4, -1)] = topRight.mv[list][12];
}

// The same in pictures where frame and field macroblocks may lie side by side.
void loadConverted(H264SliceContext& context, int list) {
    Cache& cache = context.cache;
    auto to = [&](int x, int y, const H264MacroblockRecord* mb, int block) {
        int at = Cache::at(x, y);
        load(context, mb, block, list, cache.refIdx[list][at], cache.mv[list][at]);
    };
    for (int i = 0; i < 4; i++) {
        to(-1, i, cache.left[i].mb, cache.left[i].row * 4 + 3);
        to(i, -1, context.top, 12 + i);
        load(context, cache.leftAbove[i].mb, cache.leftAbove[i].row * 4 + 3, list,
             cache.aboveLeftRef[list][i], cache.aboveLeftMv[list][i]);
    }
    to(4, -1, context.topRight, 12);
}

bool hasDifferences(const H264SliceContext& context, int list) {
    return context.pps->entropyCodingMode && (!list || context.slice->header.type == H264SliceB);
}

// Whether the block at (x, y) comes after the one at (x2, y2) in decoding order.
bool isLater(int x, int y, int x2, int y2) {
    auto order = [](int x, int y) { return (y & 2) << 2 | (x & 2) << 1 | (y & 1) << 1 | (x & 1); };
    return order(x, y) > order(x2, y2);
}

int median(int a, int b, int c) {
    return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

struct Neighbour {
    int refIdx;
    H264MotionVector vector;
};

Neighbour cached(const Cache& cache, int list, int x, int y) {
    int at = Cache::at(x, y);
    return {cache.refIdx[list][at], cache.mv[list][at]};
}

// Above right of a partition or, where that is not available, above left.
Neighbour diagonal(const Cache& cache, int list, int x, int y, int width) {
    int right = x + width;
    bool decoded = y == 0 || (right < 4 && !isLater(right, y - 1, x, y));
    if (decoded && cache.refIdx[list][Cache::at(right, y - 1)] != kH264RefUnavailable)
        return cached(cache, list, right, y - 1);
    if (x == 0) return {cache.aboveLeftRef[list][y], cache.aboveLeftMv[list][y]};
    return cached(cache, list, x - 1, y - 1);
}

}  // namespace

void h264LocateNeighbours(H264SliceContext& context) {
    Cache& cache = context.cache;
    const H264MacroblockRecord* left = context.left[0];
    cache.leftAbove[0] = {context.topLeft, 3};
    bool field = context.mb->flags & MbField, bottom = context.mbAddress & 1;
    if (!context.mbaff || !left || field == bool(left->flags & MbField)) {
        for (uint8_t y = 0; y < 4; y++) cache.left[y] = {left, y};
        for (uint8_t y = 1; y < 4; y++) cache.leftAbove[y] = {left, uint8_t(y - 1)};
        return;
    }
    const H264MacroblockRecord* pair =
        context.picture->macroblocks + ((left - context.picture->macroblocks) & ~ptrdiff_t(1));
    if (field) {  // beside frame macroblocks: every second line of both
        for (int y = 0; y < 4; y++) {
            cache.left[y] = {pair + y / 2, uint8_t(y % 2 * 2)};
            int line = 8 * y - 2;
            if (y) cache.leftAbove[y] = {pair + line / 16, uint8_t(line % 16 / 4)};
        }
        return;
    }
    // A frame macroblock beside fields: their lines take turns, the top field's first.
    for (int y = 0; y < 4; y++) {
        int line = (16 * bottom + 4 * y) / 2;
        cache.left[y] = {pair, uint8_t(line / 4)};
        if (y || bottom) cache.leftAbove[y] = {pair + 1, uint8_t((line - 1) / 4)};
    }
}

void h264LoadMotion(H264SliceContext& context) {
    Cache& cache = context.cache;
    int lists = context.slice->header.type == H264SliceB ? 2 : 1;
    for (int list = 0; list < 2; list++) {
        if (list >= lists) {
            h264FillRefIdx(context, list, 0, 0, 4, 4, -1);
            h264FillVector(context, list, 0, 0, 4, 4, {});
            continue;
        }
        if (context.mbaff) {
            loadConverted(context, list);
        } else {
            loadUnconverted(context, list);
        }
        if (!hasDifferences(context, list)) continue;
        auto difference = [&](int x, int y, const H264MacroblockRecord* mb, int block) {
            uint8_t* entry = cache.mvd[list][Cache::at(x, y)];
            entry[0] = mb ? mb->mvd[list][block][0] : 0;
            entry[1] = mb ? Conversion(context, *mb).difference(mb->mvd[list][block][1]) : 0;
        };
        for (int i = 0; i < 4; i++) {
            difference(-1, i, cache.left[i].mb, cache.left[i].row * 4 + 3);
            difference(i, -1, context.top, 12 + i);
        }
        for (int y = 0; y < 4; y++) memset(cache.mvd[list][Cache::at(0, y)], 0, 4 * sizeof cache.mvd[0][0]);
    }
}

void h264FillRefIdx(H264SliceContext& context, int list, int x, int y, int width, int height, int refIdx) {
    for (int i = y; i < y + height; i++)
        memset(&context.cache.refIdx[list][Cache::at(x, i)], refIdx, size_t(width));
}

void h264FillVector(H264SliceContext& context, int list, int x, int y, int width, int height,
                    H264MotionVector vector) {
    for (int i = y; i < y + height; i++) std::fill_n(&context.cache.mv[list][Cache::at(x, i)], width, vector);
}

H264MotionVector h264PredictVector(const H264SliceContext& context, int list, int x, int y, int width,
                                   int refIdx, uint32_t shape) {
    const Cache& cache = context.cache;
    Neighbour a = cached(cache, list, x - 1, y), b = cached(cache, list, x, y - 1);
    if (shape == Mb16x8) {
        const Neighbour& preferred = y ? a : b;
        if (preferred.refIdx == refIdx) return preferred.vector;
    }
    if (shape == Mb8x16 && !x && a.refIdx == refIdx) return a.vector;
    Neighbour c = diagonal(cache, list, x, y, width);
    if (shape == Mb8x16 && x && c.refIdx == refIdx) return c.vector;

    bool onlyLeft =
        b.refIdx == kH264RefUnavailable && c.refIdx == kH264RefUnavailable && a.refIdx != kH264RefUnavailable;
    if (onlyLeft) return a.vector;
    int matches = (a.refIdx == refIdx) + (b.refIdx == refIdx) + (c.refIdx == refIdx);
    if (matches == 1) return a.refIdx == refIdx ? a.vector : b.refIdx == refIdx ? b.vector : c.vector;
    return {int16_t(median(a.vector.x, b.vector.x, c.vector.x)),
            int16_t(median(a.vector.y, b.vector.y, c.vector.y))};
}

void h264PredictSkip(H264SliceContext& context) {
    h264LoadMotion(context);
    Neighbour a = cached(context.cache, 0, -1, 0), b = cached(context.cache, 0, 0, -1);
    auto still = [](const Neighbour& n) {
        return n.refIdx == kH264RefUnavailable || (n.refIdx == 0 && n.vector == H264MotionVector{});
    };
    H264MotionVector vector{};
    if (!still(a) && !still(b)) vector = h264PredictVector(context, 0, 0, 0, 4, 0, Mb16x16);
    h264FillRefIdx(context, 0, 0, 0, 4, 4, 0);
    h264FillVector(context, 0, 0, 0, 4, 4, vector);
}

void h264StoreMotion(H264SliceContext& context) {
    const Cache& cache = context.cache;
    H264MotionBlock& motion = *context.motion;
    for (int list = 0; list < 2; list++) {
        for (int y = 0; y < 4; y++) {
            memcpy(&motion.mv[list][y * 4], &cache.mv[list][Cache::at(0, y)], 4 * sizeof(H264MotionVector));
            if (hasDifferences(context, list))
                memcpy(context.mb->mvd[list][y * 4], cache.mvd[list][Cache::at(0, y)],
                       4 * sizeof cache.mvd[0][0]);
        }
        for (int block = 0; block < 4; block++) {
            int refIdx = cache.refIdx[list][Cache::at(block % 2 * 2, block / 2 * 2)];
            motion.refIdx[list][block] = int8_t(refIdx);
            motion.refPicture[list][block] =
                refIdx < 0 ? kH264NoPicture : h264ReferencePicture(context, list, refIdx).id;
        }
    }
}

void h264StoreIntraMotion(H264SliceContext& context) {
    H264MotionBlock& motion = *context.motion;
    memset(motion.mv, 0, sizeof motion.mv);
    memset(motion.refIdx, -1, sizeof motion.refIdx);
    memset(motion.refPicture, kH264NoPicture, sizeof motion.refPicture);
}
