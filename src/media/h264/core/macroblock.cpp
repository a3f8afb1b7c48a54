#include <algorithm>

#include "media/h264/core/slice_context.h"

namespace {

void linkMacroblocks(H264SliceContext& context) {
    context.left[0] = context.left[1] = context.top = context.topRight = context.topLeft = nullptr;
    const H264MacroblockRecord* records = context.macroblocks;
    bool hasLeft = context.mbX > 0, hasRight = context.mbX + 1 < context.widthInMbs;
    auto available = [&](const H264MacroblockRecord* record) {
        return record->slice == context.sliceNumber ? record : nullptr;
    };

    // Pairs: `available` holds for both macroblocks of a pair or for none.
    bool bottom = context.mbAddress & 1, field = context.mb->flags & kMbField;
    const H264MacroblockRecord* pair = records + (context.mbAddress & ~1);
    const H264MacroblockRecord* above = pair - 2 * context.widthInMbs;
    if (hasLeft && available(pair - 2)) {
        const H264MacroblockRecord* left = pair - 2;
        bool leftField = left->flags & kMbField;
        context.left[0] = left + (field == leftField && bottom);
        context.left[1] = left + (field != leftField || bottom);
    }
    // The line above a top field macroblock is the last but one of the pair above; a field pair's top
    // macroblock holds it.
    auto lastOf = [&](const H264MacroblockRecord* other) -> const H264MacroblockRecord* {
        if (!available(other)) return nullptr;
        bool topOfFieldPair = field && !bottom && other->flags & kMbField;
        return other + !topOfFieldPair;
    };
    if (!field && bottom) {
        context.top = pair;
        // The line above belongs to the left pair's upper frame macroblock or to its bottom field.
        if (context.left[0]) context.topLeft = pair - 2 + bool(pair[-2].flags & kMbField);
        return;
    }
    if (context.mbY < 2) return;
    context.top = lastOf(above);
    if (hasLeft) context.topLeft = lastOf(above - 2);
    if (hasRight) context.topRight = lastOf(above + 2);
}

void linkRows(H264SliceContext& context) {
    H264NeighbourCache& cache = context.cache;
    const H264MacroblockRecord* left = context.left[0];
    cache.leftAbove[0] = {context.topLeft, 3};
    bool field = context.mb->flags & kMbField, bottom = context.mbAddress & 1;
    if (!left || field == bool(left->flags & kMbField)) {
        for (uint8_t y = 0; y < 4; y++) cache.left[y] = {left, y};
        for (uint8_t y = 1; y < 4; y++) cache.leftAbove[y] = {left, uint8_t(y - 1)};
        return;
    }
    const H264MacroblockRecord* pair = context.mb - bottom - 2;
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

}  // namespace

void h264LinkNeighboursOfPair(H264SliceContext& context) {
    linkMacroblocks(context);
    linkRows(context);
}

void h264SetQp(H264SliceContext& context, int qp) {
    static constexpr uint8_t kChromaQp[22] = {29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36,
                                              36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
    int lumaOffset = 6 * int(context.sps->bitDepthLuma - 8),
        chromaOffset = 6 * int(context.sps->bitDepthChroma - 8);
    context.qp = qp;
    context.qpPrime[0] = qp + lumaOffset;
    context.transformBypass = context.sps->transformBypass && !context.qpPrime[0];
    context.filterQp[0] = int8_t(qp);
    for (int plane = 0; plane < 2; plane++) {
        int chroma = std::clamp(qp + context.pps->chromaQpIndexOffset[plane], -chromaOffset, 51);
        if (chroma >= 30) chroma = kChromaQp[chroma - 30];
        context.qpPrime[1 + plane] = chroma + chromaOffset;
        context.filterQp[1 + plane] = int8_t(chroma);
    }
}
