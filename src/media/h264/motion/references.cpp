/*
 * Turns a slice's reference lists into tables that motion code looks up by list and index.
 * `h264BeginSliceMotion` is the entry: it fills one `H264ReferenceSet` for macroblocks of the
 * picture's own structure and, in MBAFF frames, two more for the field macroblocks of either
 * parity. Within a set, sources and ids come first, then the distances between pairs from both
 * lists. B slices also get the state that direct prediction shares across the slice.
 */
#include <algorithm>
#include <cstdlib>

#include "media/h264/motion/motion.h"

// What a slice's reference lists mean for its macroblocks: pictures, weights and distances.

namespace {

class SetBuilder {
  public:
    // `parity` is that of the field macroblocks of an MBAFF frame, or -1. They refer to the fields of each
    // frame in turn, their own parity first.
    SetBuilder(const H264SliceContext& context, H264ReferenceSet& set, int parity)
        : context_(context), slice_(*context.slice), set_(set), parity_(parity), splits_(parity >= 0) {}

    void run() {
        for (int list = 0; list < 2; list++) {
            // Slot 0 answers for index -1, a list that is not used, because readers look up
            // `refIdx + 1`.
            set_.ids[list][0] = kH264NoPicture;
            for (int i = 0; i < count(list); i++) {
                set_.sources[list][i] = source(list, i);
                set_.ids[list][i + 1] = set_.sources[list][i].picture->id;
            }
        }
        for (int i = 0; i < count(0); i++) {
            for (int j = 0; j < count(1); j++) fillDistance(i, j);
        }
    }

  private:
    int count(int list) const { return int(slice_.header.activeRefs[list]) << splits_; }
    const H264Reference& reference(int list, int i) const { return slice_.references[list][i >> splits_]; }
    // Even indices keep the macroblock's parity, odd ones take the other: with parity 1, index 2
    // is field 1 of the second frame and index 3 its field 0.
    int parityOf(int i) const { return parity_ ^ (i & 1); }

    int64_t orderCount(int list, int i) const {
        return splits_ ? reference(list, i).fieldOrderCounts[parityOf(i)] : reference(list, i).orderCount;
    }

    H264InterSource source(int list, int i) const {
        const H264PictureRecord* picture = reference(list, i).picture;
        if (splits_) picture = &picture->store->pictures[kH264TopField + parityOf(i)];
        H264InterSource result{picture, {picture->planes[0], picture->planes[1], picture->planes[2]}};
        int current = splits_ ? kH264TopField + parity_ : context_.picture->structure;
        result.chromaOffset = int8_t(2 * (current - picture->structure));

        const H264SliceHeader& header = slice_.header;
        bool isExplicit =
            header.type == kH264SliceB ? context_.pps->weightedBipredIdc == 1 : context_.pps->weightedPred;
        if (!isExplicit || !header.explicitWeights) return result;
        result.weight = header.weights[list][i >> splits_];
        for (int plane = 0; plane < (context_.chromaFormat ? 3 : 1); plane++) {
            // With a denominator of 5, weight 32 and offset 0 leave samples as they are, so the
            // plane's bit stays clear.
            int even = 1 << header.weightDenominator[plane > 0];
            if (result.weight.weight[plane] != even || result.weight.offset[plane])
                result.weightedPlanes |= uint8_t(1 << plane);
        }
        return result;
    }

    void fillDistance(int i, int j) {
        int64_t current = splits_ ? slice_.fieldOrderCounts[parity_] : slice_.orderCount;
        int distance = int(std::clamp<int64_t>(orderCount(1, j) - orderCount(0, i), -128, 127));
        int before = int(std::clamp<int64_t>(current - orderCount(0, i), -128, 127));
        int scale = 0;
        // Guards the division. With order counts 0 and 8 in the lists and 2 for the current
        // picture, `inverse` is 2048, `scale` 64 and `share` 16, so the nearer first picture gets
        // 48 of 64 parts.
        if (distance) {
            int inverse = (16384 + std::abs(distance / 2)) / distance;
            scale = std::clamp((before * inverse + 32) >> 6, -1024, 1023);
        }
        bool unscaled = reference(0, i).longTerm || !distance;
        // Temporal direct prediction takes its second picture from index 0 of list 1, so one row
        // is enough; 256 leaves a vector at full length.
        if (!j) set_.scales[i] = int16_t(unscaled ? 256 : scale);
        int share = scale >> 2;
        bool isEven = context_.pps->weightedBipredIdc != 2 || unscaled || reference(1, j).longTerm ||
                      share < -64 || share > 128;
        set_.shares[i][j] = int16_t(isEven ? 32 : share);
    }

    const H264SliceContext& context_;
    const H264SliceRecord& slice_;
    H264ReferenceSet& set_;
    const int parity_;
    const bool splits_;
};

}  // namespace

void h264BeginSliceMotion(H264SliceContext& context) {
    for (int set = 0; set < (context.mbaff ? 3 : 1); set++)
        SetBuilder(context, context.references[set], set - 1).run();
    const H264SliceRecord& slice = *context.slice;
    // The rest reads entry 0 of list 1, which other slice types do not have.
    if (slice.header.type != kH264SliceB) return;
    H264DirectState& direct = context.direct;
    std::fill_n(direct.refIdxL0, 256, int8_t(0));
    // Runs downwards so that the lowest index is written last and wins when a picture is listed
    // twice.
    for (int i = int(slice.header.activeRefs[0]) - 1; i >= 0; i--)
        direct.refIdxL0[slice.references[0][i].picture->id] = int8_t(i);
    const int32_t* fields = slice.references[1][0].fieldOrderCounts;
    auto distance = [&](int field) { return std::abs(int64_t(fields[field]) - slice.orderCount); };
    direct.nearerBottomField = distance(0) >= distance(1);
    const H264FrameStore& store = *slice.references[1][0].picture->store;
    direct.isAlike = !store.mbaff && !context.mbaff && store.codedAsFields == context.fieldPicture;
}
