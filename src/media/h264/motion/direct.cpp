#include <algorithm>
#include <cstdlib>

#include "media/h264/motion/motion.h"
#include "media/h264/motion/prediction.h"

// Spatial and temporal direct prediction, and the weights that follow from picture distances.

using Cache = H264NeighbourCache;

namespace {

// What the co-located block says, and how its lines relate to the current macroblock's.
struct Colocated {
    enum Lines { Same, FrameToField, FieldToFrame } lines;
    int refIdx;  // -1: intra
    uint8_t refPicture;
    H264MotionVector vector;
};

const H264MotionBlock* colocatedMotion(const H264SliceContext& context, int& y, Colocated::Lines& lines) {
    const H264PictureRecord& reference = *context.slice->references[1][0].picture;
    const H264FrameStore& store = *reference.store;
    const H264PictureRecord& frame = store.pictures[H264Frame];
    int width = context.widthInMbs, address = context.mbAddress;
    bool bottomHalf = y >= 2;
    auto at = [&](const H264PictureRecord& picture, int address, int line) -> const H264MotionBlock* {
        if (!picture.motion || address >= picture.widthInMbs * picture.heightInMbs) return nullptr;
        h264WaitForLine(picture, std::min(line, picture.heightInMbs * 16 - 1));
        return picture.motion + address;
    };
    lines = Colocated::Same;

    if (context.fieldPicture) {
        if (store.codedAsFields) return at(reference, address, context.mbY * 16);
        int line = context.mbY * 32 + 16;
        if (!store.mbaff) {
            lines = Colocated::FrameToField;
            int row = context.mbY * 2 + bottomHalf;
            y = y * 2 % 4;
            return at(frame, row * width + context.mbX, line);
        }
        const H264MotionBlock* pair = at(frame, address * 2, line);
        if (!pair) return nullptr;
        if (frame.macroblocks[address * 2].flags & MbField) return pair + context.slice->header.bottomField;
        lines = Colocated::FrameToField;
        y = y * 2 % 4;
        return pair + bottomHalf;
    }

    bool fieldMacroblock = context.mb->flags & MbField;
    if (store.codedAsFields) {
        int pair = context.mbY / 2 * width + context.mbX, line = context.mbY / 2 * 16;
        if (fieldMacroblock) return at(store.pictures[H264TopField + (context.mbY & 1)], pair, line);
        lines = Colocated::FieldToFrame;
        y = context.mbY % 2 * 2 + bottomHalf;
        return at(store.pictures[H264TopField + context.direct.nearerBottomField], pair, line);
    }
    if (!context.mbaff) return at(frame, address, context.mbY * 16);

    const H264MotionBlock* pair = at(frame, address & ~1, (context.mbY | 1) * 16);
    if (!pair) return nullptr;
    bool colocatedField = frame.macroblocks[address & ~1].flags & MbField;
    if (colocatedField == fieldMacroblock) return pair + (address & 1);
    if (fieldMacroblock) {
        lines = Colocated::FrameToField;
        y = y * 2 % 4;
        return pair + bottomHalf;
    }
    lines = Colocated::FieldToFrame;
    y = context.mbY % 2 * 2 + bottomHalf;
    return pair + context.direct.nearerBottomField;
}

Colocated findColocated(const H264SliceContext& context, int x, int y) {
    Colocated result{Colocated::Same, -1, kH264NoPicture, {}};
    const H264MotionBlock* motion = colocatedMotion(context, y, result.lines);
    if (!motion) return result;
    int block = y / 2 * 2 + x / 2;
    int list = motion->refIdx[0][block] < 0;
    result.refIdx = motion->refIdx[list][block];
    if (result.refIdx < 0) return result;
    result.refPicture = motion->refPicture[list][block];
    result.vector = motion->mv[list][y * 4 + x];
    return result;
}

struct DirectMotion {
    int refIdx[2];
    H264MotionVector vector[2];
};

class Spatial {
  public:
    explicit Spatial(const H264SliceContext& context) : context(context) {
        for (int list = 0; list < 2; list++) {
            const Cache& cache = context.cache;
            int c = cache.refIdx[list][Cache::at(4, -1)];
            if (c == kH264RefUnavailable) c = cache.aboveLeftRef[list][0];
            // Negative indices compare as the largest.
            unsigned least = std::min({unsigned(cache.refIdx[list][Cache::at(-1, 0)]),
                                       unsigned(cache.refIdx[list][Cache::at(0, -1)]), unsigned(c)});
            motion.refIdx[list] = int(least) < 0 ? -1 : int(least);
            motion.vector[list] = {};
            if (motion.refIdx[list] >= 0)
                motion.vector[list] = h264PredictVector(context, list, 0, 0, 4, motion.refIdx[list], Mb16x16);
        }
        if (motion.refIdx[0] < 0 && motion.refIdx[1] < 0) {
            motion.refIdx[0] = motion.refIdx[1] = 0;
            still = true;
        }
    }

    DirectMotion of(int x, int y) const {
        DirectMotion result = motion;
        bool canBeStill = !still && (!motion.refIdx[0] || !motion.refIdx[1]);
        if (!canBeStill || !colocatedIsStill(x, y)) return result;
        for (int list = 0; list < 2; list++) {
            if (!result.refIdx[list]) result.vector[list] = {};
        }
        return result;
    }

  private:
    bool colocatedIsStill(int x, int y) const {
        if (context.slice->references[1][0].longTerm) return false;
        Colocated colocated = findColocated(context, x, y);
        return !colocated.refIdx && std::abs(colocated.vector.x) <= 1 && std::abs(colocated.vector.y) <= 1;
    }

    const H264SliceContext& context;
    DirectMotion motion;
    bool still = false;
};

// The lowest index in list 0 that means the picture the co-located block refers to.
int temporalReference(const H264SliceContext& context, const Colocated& colocated) {
    const int8_t* indices = context.direct.refIdxL0;
    int frame = colocated.refPicture & ~3, structure = colocated.refPicture & 3;
    if (context.fieldPicture) {
        if (colocated.lines == Colocated::FrameToField) structure = context.picture->structure;
        return std::max<int>(indices[frame | structure], 0);
    }
    int refIdx = std::max<int>(indices[frame], 0);
    if (!(context.mb->flags & MbField)) return refIdx;
    int parity = colocated.lines == Colocated::Same ? structure == H264BottomField : context.mbAddress & 1;
    return refIdx * 2 + (parity != (context.mbAddress & 1));
}

const H264DirectState::Set& currentSet(const H264SliceContext& context) {
    return context.direct.sets[context.mb->flags & MbField ? 1 + (context.mbAddress & 1) : 0];
}

DirectMotion temporal(const H264SliceContext& context, int x, int y) {
    Colocated colocated = findColocated(context, x, y);
    if (colocated.refIdx < 0) return {};
    H264MotionVector vector = colocated.vector;
    if (colocated.lines == Colocated::FrameToField) vector.y /= 2;
    if (colocated.lines == Colocated::FieldToFrame) vector.y = int16_t(vector.y * 2);
    int refIdx = std::min(temporalReference(context, colocated), kH264MostReferences - 1);
    const H264DirectState::Set& set = currentSet(context);
    if (set.unscaled[refIdx]) return {{refIdx, 0}, {vector, {}}};
    auto scaled = [&](int value) { return int16_t((set.scale[refIdx] * value + 128) >> 8); };
    H264MotionVector first{scaled(vector.x), scaled(vector.y)};
    return {{refIdx, 0}, {first, {int16_t(first.x - vector.x), int16_t(first.y - vector.y)}}};
}

void fillDistances(H264DirectState::Set& set, const H264SliceRecord& slice, int parity) {
    // Field macroblocks refer to the fields of each frame in turn, their own parity first.
    auto count = [&](int list) {
        return std::min<int>(int(slice.header.activeRefs[list]) << (parity >= 0), kH264MostReferences);
    };
    auto reference = [&](int list, int i) -> const H264Reference& {
        return slice.references[list][parity >= 0 ? i / 2 : i];
    };
    auto orderCount = [&](int list, int i) {
        const H264Reference& picture = reference(list, i);
        return parity >= 0 ? picture.fieldOrderCounts[parity ^ (i & 1)] : picture.orderCount;
    };
    int64_t current = parity >= 0 ? slice.fieldOrderCounts[parity] : slice.orderCount;
    for (int i = 0; i < count(0); i++) {
        for (int j = 0; j < count(1); j++) {
            int distance = int(std::clamp<int64_t>(int64_t(orderCount(1, j)) - orderCount(0, i), -128, 127));
            int before = int(std::clamp<int64_t>(current - orderCount(0, i), -128, 127));
            int scale = 0;
            if (distance) {
                int inverse = (16384 + std::abs(distance / 2)) / distance;
                scale = std::clamp((before * inverse + 32) >> 6, -1024, 1023);
            }
            bool longTerm = reference(0, i).longTerm;
            if (!j) {
                set.scale[i] = int16_t(scale);
                set.unscaled[i] = longTerm || !distance;
            }
            int weight = scale >> 2;
            bool even = !distance || longTerm || reference(1, j).longTerm || weight < -64 || weight > 128;
            set.implicitWeight[i][j] = int16_t(even ? 32 : weight);
        }
    }
}

}  // namespace

void h264BeginSliceMotion(H264SliceContext& context) {
    const H264SliceRecord& slice = *context.slice;
    if (slice.header.type != H264SliceB || !slice.header.activeRefs[0] || !slice.header.activeRefs[1]) return;
    H264DirectState& direct = context.direct;
    for (int set = 0; set < (context.mbaff ? 3 : 1); set++) fillDistances(direct.sets[set], slice, set - 1);
    std::fill_n(direct.refIdxL0, 256, int8_t(-1));
    for (int i = std::min<int>(int(slice.header.activeRefs[0]), kH264MostReferences) - 1; i >= 0; i--)
        direct.refIdxL0[slice.references[0][i].picture->id] = int8_t(i);
    const int32_t* fields = slice.references[1][0].fieldOrderCounts;
    auto distance = [&](int field) { return std::abs(int64_t(fields[field]) - slice.orderCount); };
    direct.nearerBottomField = distance(0) >= distance(1);
}

void h264PredictDirect(H264SliceContext& context, unsigned blocks) {
    bool bySubBlock = !context.sps->direct8x8Inference;
    auto store = [&](int x, int y, int size, const DirectMotion& motion) {
        for (int list = 0; list < 2; list++) {
            h264FillRefIdx(context, list, x, y, size, size, motion.refIdx[list]);
            h264FillVector(context, list, x, y, size, size, motion.vector[list]);
        }
    };
    auto predict = [&](auto&& motionOf) {
        for (int block = 0; block < 4; block++) {
            if (!(blocks >> block & 1)) continue;
            int x = block % 2, y = block / 2;
            context.subMbShapes[block] = bySubBlock ? 3 : 0;
            if (!bySubBlock) {  // the corner speaks for the whole 8x8 block
                store(x * 2, y * 2, 2, motionOf(x * 3, y * 3));
                continue;
            }
            for (int i = 0; i < 4; i++) {
                int subX = x * 2 + i % 2, subY = y * 2 + i / 2;
                store(subX, subY, 1, motionOf(subX, subY));
            }
        }
    };
    if (context.slice->header.directSpatial) {
        Spatial spatial(context);
        predict([&](int x, int y) { return spatial.of(x, y); });
    } else {
        predict([&](int x, int y) { return temporal(context, x, y); });
    }
}
