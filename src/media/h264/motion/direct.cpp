/*
 * Derives the motion of direct blocks, either from the neighbouring macroblocks or by scaling the
 * motion of the co-located block in the first picture of list 1. Both ways are classes that offer
 * `isUniform`, which tells whether one motion is enough for the macroblock, and `of`, which
 * answers for a single 4x4 block, so the templates take either. A uniform macroblock is stored at
 * once; otherwise the results go through the neighbour cache. Co-located motion is read only after
 * waiting for the lines it belongs to.
 */
#include <algorithm>
#include <cstdlib>

#include "media/h264/motion/prediction.h"

// Spatial and temporal direct prediction.

namespace {

// What the co-located block says, and how its lines relate to the current macroblock's.
struct Colocated {
    enum Lines { kSame, kFrameToField, kFieldToFrame } lines;
    int refIdx;  // -1: intra
    uint8_t refPicture;
    H264MotionVector vector;
};

// For pictures that are built alike, so that the current address also finds the co-located
// macroblock. The wait has to come before the motion is read.
const H264MotionBlock* sameMacroblock(H264SliceContext& context) {
    H264InterSource& source = context.references[0].sources[1][0];
    source.waitForLine(context.mbY * 16);
    return source.picture->motion + context.mbAddress;
}

// Where frames and fields meet; turns the row of blocks `y` into that of the co-located macroblock.
const H264MotionBlock* colocatedMotion(const H264SliceContext& context, int& y, Colocated::Lines& lines) {
    const H264FrameStore& store = *context.slice->references[1][0].picture->store;
    const H264PictureRecord& frame = store.pictures[kH264Frame];
    int width = context.widthInMbs, address = context.mbAddress;
    // Has to be taken before `y` is rewritten below.
    bool bottomHalf = y >= 2;
    auto at = [&](const H264PictureRecord& picture, int address, int line) {
        h264WaitForLine(picture, line);
        return picture.motion + address;
    };

    if (context.fieldPicture) {
        int line = context.mbY * 32 + 16;
        if (!store.mbaff) {
            lines = Colocated::kFrameToField;
            // With mbY 3 and y 3 this is row 7, and y becomes 2. Block rows 0 to 3 turn into 0, 2,
            // 0, 2, the first two of them in the upper macroblock.
            int row = context.mbY * 2 + bottomHalf;
            y = y * 2 % 4;
            return at(frame, row * width + context.mbX, line);
        }
        const H264MotionBlock* pair = at(frame, address * 2, line);
        if (pair->isField) return pair + context.slice->header.bottomField;
        lines = Colocated::kFrameToField;
        y = y * 2 % 4;
        return pair + bottomHalf;
    }

    bool fieldMacroblock = context.mb->flags & kMbField;
    if (store.codedAsFields) {
        // A field has half the macroblock rows of its frame, so rows 6 and 7 both lead to row 3.
        int pair = context.mbY / 2 * width + context.mbX, line = context.mbY / 2 * 16;
        if (fieldMacroblock) return at(store.pictures[kH264TopField + (context.mbY & 1)], pair, line);
        lines = Colocated::kFieldToFrame;
        // A frame macroblock covers half of a field macroblock: for an odd mbY the lower half,
        // where y 1 becomes 2 and y 3 stays 3.
        y = context.mbY % 2 * 2 + bottomHalf;
        return at(store.pictures[kH264TopField + context.direct.nearerBottomField], pair, line);
    }
    if (!context.mbaff || !store.mbaff) return at(frame, address, (context.mbY | 1) * 16);

    const H264MotionBlock* pair = at(frame, address & ~1, (context.mbY | 1) * 16);
    if (pair->isField == fieldMacroblock) return pair + (address & 1);
    if (fieldMacroblock) {
        lines = Colocated::kFrameToField;
        y = y * 2 % 4;
        return pair + bottomHalf;
    }
    lines = Colocated::kFieldToFrame;
    y = context.mbY % 2 * 2 + bottomHalf;
    return pair + context.direct.nearerBottomField;
}

[[gnu::always_inline]] inline Colocated findColocated(H264SliceContext& context, int x, int y) {
    Colocated::Lines lines = Colocated::kSame;
    const H264MotionBlock& motion =
        context.direct.isAlike ? *sameMacroblock(context) : *colocatedMotion(context, y, lines);
    // List 1 counts where list 0 has no reference; if it has none either, its negative index marks
    // the block as intra. Indices go by 8x8 block and vectors by 4x4 block: x 3, y 2 is block 3
    // and vector 11.
    int block = y / 2 * 2 + x / 2, list = motion.refIdx[0][block] < 0;
    return {lines, motion.refIdx[list][block], motion.refPictures[block][list], motion.mv[list][y * 4 + x]};
}

bool colocatedMovesAsWhole(H264SliceContext& context) {
    return context.direct.isAlike && sameMacroblock(context)->grain == H264Grain::kWhole;
}

struct DirectMotion {
    H264Motion lists[2];
};

class Spatial {
  public:
    explicit Spatial(H264SliceContext& context)
        : context_(context), motion_{{fromNeighbours(0), fromNeighbours(1)}} {
        if (motion_.lists[0].refIdx < 0 && motion_.lists[1].refIdx < 0) motion_ = {};
        // A still co-located block can change a list only if its index is 0 and its vector is not
        // zero yet. If neither list is like that, co-located motion is not even waited for.
        auto canStop = [](H264Motion list) { return !list.refIdx && list.vector != H264MotionVector{}; };
        asksColocated_ = (canStop(motion_.lists[0]) || canStop(motion_.lists[1])) &&
                         !context.slice->references[1][0].longTerm;
    }

    bool isUniform() const { return !asksColocated_ || colocatedMovesAsWhole(context_); }

    [[gnu::always_inline]] DirectMotion of(int x, int y) const {
        if (!asksColocated_) return motion_;
        Colocated colocated = findColocated(context_, x, y);
        // The vector is compared as stored, without the vertical conversion that `Temporal` makes
        // between frame and field lines. (1, -1) is still, (2, 0) is not.
        bool isStill =
            !colocated.refIdx & (std::abs(colocated.vector.x) <= 1) & (std::abs(colocated.vector.y) <= 1);
        auto stopped = [&](H264Motion list) { return isStill && !list.refIdx ? H264Motion{} : list; };
        return {{stopped(motion_.lists[0]), stopped(motion_.lists[1])}};
    }

  private:
    [[gnu::always_inline]] H264Motion fromNeighbours(int list) const {
        H264Surroundings around = h264SurroundingsOfMacroblock(context_, list);
        // Negative indices compare as the largest.
        int refIdx = int(std::min(std::min(unsigned(around.a.refIdx), unsigned(around.b.refIdx)),
                                  unsigned(around.c.refIdx)));
        // Indices 1, -1 and 0 give 0. If all three are negative, the unsigned minimum turns
        // negative again here and the list stays unused.
        return refIdx < 0 ? kH264NoMotion : H264Motion{refIdx, around.predict(refIdx)};
    }

    // Has to stay ahead of `motion_`, whose initialiser already uses it in `fromNeighbours`.
    H264SliceContext& context_;
    DirectMotion motion_;
    bool asksColocated_;
};

class Temporal {
  public:
    explicit Temporal(H264SliceContext& context) : context_(context) {}

    bool isUniform() const { return colocatedMovesAsWhole(context_); }

    DirectMotion of(int x, int y) const {
        Colocated colocated = findColocated(context_, x, y);
        if (colocated.refIdx < 0) return {};
        H264MotionVector vector = colocated.vector;
        // Lines of a field are twice as far apart as those of a frame. Halving rounds toward zero,
        // so -3 becomes -1.
        if (colocated.lines == Colocated::kFrameToField) vector.y /= 2;
        if (colocated.lines == Colocated::kFieldToFrame) vector.y = int16_t(vector.y * 2);
        int refIdx = reference(colocated), scale = h264References(context_).scales[refIdx];
        // The scale counts in 256ths. With 128, a component of 10 gives 5 for list 0 and 5 - 10 =
        // -5 for list 1; with 256, list 0 takes the whole vector and list 1 gets zero.
        auto scaled = [&](int value) { return int16_t((scale * value + 128) >> 8); };
        H264MotionVector first{scaled(vector.x), scaled(vector.y)};
        return {{{refIdx, first}, {0, {int16_t(first.x - vector.x), int16_t(first.y - vector.y)}}}};
    }

  private:
    // The lowest index in list 0 that means the picture the co-located block refers to.
    int reference(const Colocated& colocated) const {
        const int8_t* indices = context_.direct.refIdxL0;
        int frame = colocated.refPicture & ~3, structure = colocated.refPicture & 3;
        if (context_.fieldPicture) {
            if (colocated.lines == Colocated::kFrameToField) structure = context_.picture->structure;
            return indices[frame | structure];
        }
        if (!(context_.mb->flags & kMbField)) return indices[frame];
        // A field macroblock has two indices for each frame, its own parity first: frame index 2
        // becomes 4 or, for the other parity, 5. A co-located frame block names no field, so it
        // gets the macroblock's own parity.
        int parity =
            colocated.lines == Colocated::kSame ? structure == kH264BottomField : context_.mbAddress & 1;
        return indices[frame] * 2 + (parity != (context_.mbAddress & 1));
    }

    H264SliceContext& context_;
};

template <int kSize>
void fillCache(H264SliceContext& context, int x, int y, const DirectMotion& motion) {
    for (int list = 0; list < 2; list++) context.cache.fill<kSize, kSize>(list, x, y, motion.lists[list]);
}

template <class Mode>
void predictBlocks(H264SliceContext& context, const Mode& mode, unsigned blocks) {
    bool byCorners = context.sps->direct8x8Inference;  // the corner speaks for the whole 8x8 block
    for (; blocks; blocks &= blocks - 1) {
        int block = __builtin_ctz(blocks), x = block % 2, y = block / 2;
        context.subMbShapes[block] = byCorners ? 0 : 3;
        if (byCorners) {
            // Times 3 leads to the macroblock's corners: quarter 1 asks for (3, 0), quarter 2 for
            // (0, 3).
            fillCache<2>(context, x * 2, y * 2, mode.of(x * 3, y * 3));
            continue;
        }
        for (int i = 0; i < 4; i++) {
            int subX = x * 2 + i % 2, subY = y * 2 + i / 2;
            fillCache<1>(context, subX, subY, mode.of(subX, subY));
        }
    }
}

// The coarsest grain of four quarters in the cache: larger blocks are predicted and filtered faster.
H264Grain grainOfQuarters(const H264NeighbourCache& cache) {
    // One block of each quarter is enough to compare, as each quarter was filled with a single
    // motion. This does not hold without 8x8 inference.
    auto differs = [&](int x, int y, int otherX, int otherY) {
        int a = H264NeighbourCache::at(x, y), b = H264NeighbourCache::at(otherX, otherY);
        bool result = false;
        for (int list = 0; list < 2; list++)
            result |=
                (cache.refIdx[list][a] != cache.refIdx[list][b]) | (cache.mv[list][a] != cache.mv[list][b]);
        return result;
    };
    return (differs(0, 0, 0, 2) || differs(2, 0, 2, 2) ? H264Grain::kRows : H264Grain::kWhole) |
           (differs(0, 0, 2, 0) || differs(0, 2, 2, 2) ? H264Grain::kColumns : H264Grain::kWhole);
}

template <class Mode>
void predictMacroblock(H264SliceContext& context) {
    Mode mode(context);
    if (mode.isUniform()) {
        DirectMotion motion = mode.of(0, 0);
        return h264StoreWholeMotion(context, motion.lists[0], motion.lists[1]);
    }
    predictBlocks(context, mode, 15);
    h264StoreMotion(context,
                    context.sps->direct8x8Inference ? grainOfQuarters(context.cache) : H264Grain::kSmall);
}

}  // namespace

void h264PredictDirect(H264SliceContext& context) {
    context.slice->header.directSpatial ? predictMacroblock<Spatial>(context)
                                        : predictMacroblock<Temporal>(context);
}

void h264PredictDirectBlocks(H264SliceContext& context, unsigned blocks) {
    // Even for a single quarter, `Spatial` predicts from the neighbours of the whole macroblock.
    // The results stay in the cache; nothing is stored here.
    if (context.slice->header.directSpatial) return predictBlocks(context, Spatial(context), blocks);
    predictBlocks(context, Temporal(context), blocks);
}
