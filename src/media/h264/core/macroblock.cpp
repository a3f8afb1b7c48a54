#include <algorithm>

#include "media/h264/core/slice_context.h"

void h264LinkNeighbours(H264SliceContext& context) {
    context.left[0] = context.left[1] = context.top = context.topRight = context.topLeft = nullptr;
    const H264MacroblockRecord* records = context.picture->macroblocks;
    bool hasLeft = context.mbX > 0, hasRight = context.mbX + 1 < context.widthInMbs;
    auto available = [&](const H264MacroblockRecord* record) {
        return record->slice == context.sliceNumber ? record : nullptr;
    };

    if (!context.mbaff) {
        const H264MacroblockRecord* here = records + context.mbAddress;
        const H264MacroblockRecord* above = here - context.widthInMbs;
        if (hasLeft) context.left[0] = context.left[1] = available(here - 1);
        if (!context.mbY) return;
        context.top = available(above);
        if (hasLeft) context.topLeft = available(above - 1);
        if (hasRight) context.topRight = available(above + 1);
        return;
    }

    // Pairs: `available` holds for both macroblocks of a pair or for none.
    bool bottom = context.mbAddress & 1, field = context.mb->flags & MbField;
    const H264MacroblockRecord* pair = records + (context.mbAddress & ~1);
    const H264MacroblockRecord* above = pair - 2 * context.widthInMbs;
    if (hasLeft && available(pair - 2)) {
        const H264MacroblockRecord* left = pair - 2;
        bool leftField = left->flags & MbField;
        context.left[0] = left + (field == leftField && bottom);
        context.left[1] = left + (field != leftField || bottom);
    }
    // The line above a top field macroblock is the last but one of the pair above; a field pair's top
    // macroblock holds it.
    auto lastOf = [&](const H264MacroblockRecord* other) -> const H264MacroblockRecord* {
        if (!available(other)) return nullptr;
        bool topOfFieldPair = field && !bottom && other->flags & MbField;
        return other + !topOfFieldPair;
    };
    if (!field && bottom) {
        context.top = pair;
        // The line above belongs to the left pair's upper frame macroblock or to its bottom field.
        if (context.left[0]) context.topLeft = pair - 2 + bool(pair[-2].flags & MbField);
        return;
    }
    if (context.mbY < 2) return;
    context.top = lastOf(above);
    if (hasLeft) context.topLeft = lastOf(above - 2);
    if (hasRight) context.topRight = lastOf(above + 2);
}

void h264SetQp(H264SliceContext& context, int qp) {
    static constexpr uint8_t kChromaQp[22] = {29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36,
                                              36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
    int lumaOffset = 6 * int(context.sps->bitDepthLuma - 8),
        chromaOffset = 6 * int(context.sps->bitDepthChroma - 8);
    context.qp = qp;
    context.qpPrime[0] = qp + lumaOffset;
    context.transformBypass = context.sps->transformBypass && !context.qpPrime[0];
    context.mb->qp[0] = int8_t(qp);
    for (int plane = 0; plane < 2; plane++) {
        int chroma = std::clamp(qp + context.pps->chromaQpIndexOffset[plane], -chromaOffset, 51);
        if (chroma >= 30) chroma = kChromaQp[chroma - 30];
        context.qpPrime[1 + plane] = chroma + chromaOffset;
        context.mb->qp[1 + plane] = int8_t(chroma);
    }
}

const H264PictureRecord& h264ReferencePicture(const H264SliceContext& context, int list, int refIdx) {
    if (!context.mbaff || !(context.mb->flags & MbField))
        return *context.slice->references[list][refIdx].picture;
    // Fields take turns, the current parity first.
    H264FrameStore* store = context.slice->references[list][refIdx >> 1].picture->store;
    bool bottom = (context.mbAddress ^ refIdx) & 1;
    return store->pictures[bottom ? H264BottomField : H264TopField];
}
