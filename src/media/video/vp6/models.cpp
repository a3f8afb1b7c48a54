/*
 * Keeps the probabilities of a stream up to date by reading each frame's changes from the bool
 * decoder. A key frame sets mode counts and vector odds to their defaults without reading anything
 * for them, while other frames read changes to both; token changes are read in either case. The
 * order of the calls and loops is the order of the stream, so moving one makes all later reads go
 * wrong. Some tables are made from others: mode odds from counts, DC contexts from dc, and places
 * and selectors from reorder.
 */
#include "media/video/vp6/models.h"

#include <algorithm>
#include <cstring>

#include "media/video/common/frame_buffer.h"
#include "media/video/common/kernels.h"

namespace vp6 {
namespace {

// Returns whether the stream gave a new value. Its seven bits are doubled, so 64 becomes 128, and
// 0 becomes 1, so that no probability read here is 0.
bool updateProbability(BoolDecoder& bools, uint8_t odds, uint8_t& probability) {
    if (!bools.read(odds)) return false;
    probability = uint8_t(std::max(2 * bools.readBits(7), 1));
    return true;
}

void updateAll(BoolDecoder& bools, const uint8_t* odds, std::span<uint8_t> probabilities) {
    for (uint8_t& probability : probabilities) updateProbability(bools, *odds++, probability);
}

// In fours. The numbers are the standard's probabilities of the branches.
int readCountChange(BoolDecoder& bools) {
    if (!bools.read(171)) return bools.read(83) ? 1 : 2;
    if (bools.read(199)) return bools.readBits(7);
    return bools.read(140) ? 3 : bools.read(125) ? 4 : bools.read(104) ? 5 : 6;
}

void updateCount(BoolDecoder& bools, uint8_t& count) {
    constexpr uint8_t kStays = 205;
    if (!bools.read(kStays)) return;
    // The sign stands before the size in the stream, so it is read in a statement of its own. A
    // count of 8 lowered by three fours would be -4, which is why the sum is clamped.
    const int step = bools.readEven() ? -4 : 4;
    count = clampToByte(count + step * readCountChange(bools));
}

// The tree is the one that modes.cpp reads; the mode before has no weight in it.
ModeModel::Odds modeOdds(const ModeCounts (&counts)[kModes], int before) {
    const auto weight = [&](std::initializer_list<int> modes) {
        int sum = 0;
        for (const int mode : modes) sum += mode == before ? 0 : 100 * counts[mode].chosen;
        return sum;
    };
    const auto node = [&](std::initializer_list<int> zero, std::initializer_list<int> one) {
        // This is the probability of a 0 bit, from 1 to 255. Weights of 300 and 100 give 1 + 76500
        // / 401 = 191, and two empty sides give 1. The 1 in the divisor keeps it from being zero.
        return uint8_t(1 + 255 * weight(zero) / (1 + weight(zero) + weight(one)));
    };
    const ModeCounts own = counts[before];
    // With 10 kept and 4 chosen, the first value is 255 - 2550 / 15 = 85. The nodes must stay in
    // the order in which ModeReader::readMode numbers them.
    return {uint8_t(255 - 255 * own.kept / (1 + own.kept + own.chosen)),
            {node({0, 2, 3, 4}, {1, 5, 6, 7, 8, 9}), node({0, 2}, {3, 4}), node({1, 7}, {5, 6, 8, 9}),
             node({0}, {2}), node({3}, {4}), node({1}, {7}), node({5, 6}, {8, 9}), node({5}, {6}),
             node({8}, {9})}};
}

// In a key frame, a token probability that is not given is the one last given for the same node.
class TokenUpdater {
  public:
    TokenUpdater(BoolDecoder& bools, bool isKeyFrame) : bools_(bools), isKeyFrame_(isKeyFrame) {
        std::ranges::fill(lastGiven_, 128);
    }

    void update(const uint8_t (&odds)[kTokenNodes], uint8_t (&probabilities)[kTokenNodes]) {
        for (int node = 0; node < kTokenNodes; node++) {
            // The update has to stand first in the condition, since its bit is in the stream for
            // key frames too.
            if (updateProbability(bools_, odds[node], lastGiven_[node]) || isKeyFrame_) {
                probabilities[node] = lastGiven_[node];
            }
        }
    }

  private:
    BoolDecoder& bools_;
    bool isKeyFrame_;
    uint8_t lastGiven_[kTokenNodes];
};

void updateScanOrder(BoolDecoder& bools, const FrameHeader& header, ScanOrder& scan) {
    if (header.isKeyFrame) std::ranges::copy(kDefaultReorder, scan.reorder);
    const bool changes = bools.read(128);
    // Place 0 is never sent. Four bits give a round from 0 to 15, just the range that
    // ScanOrder::build goes through.
    for (int place = 1; changes && place < 64; place++) {
        if (bools.read(kReorderUpdates[place])) scan.reorder[place] = uint8_t(bools.readBits(4));
    }
    if (changes || header.isKeyFrame) scan.build(header.version);
}

void deriveDcContexts(TokenModel& model) {
    for (int group = 0; group < kPlaneGroups; group++) {
        for (int context = 0; context < kDcContexts; context++) {
            uint8_t* const derived = model.dcInContext[group][context];
            // Each context starts afresh from dc, so changes do not pile up over the frames. Nodes
            // from kDcContextNodes on stay plain copies.
            std::ranges::copy(model.dc[group], derived);
            for (int node = 0; node < kDcContextNodes; node++) {
                const LinearMap map = kDcContextMaps[context][node];
                derived[node] =
                    uint8_t(std::clamp(((derived[node] * map.factor + 128) >> 8) + map.offset, 1, 255));
            }
        }
    }
}

}  // namespace

void ModeModel::reset() {
    memcpy(counts, kDefaultModeCounts, sizeof counts);
}

void ModeModel::update(BoolDecoder& bools) {
    constexpr uint8_t kNoSet = 174, kNoChanges = 254;
    for (int context = 0; context < kModeContexts; context++) {
        if (bools.read(kNoSet))
            std::ranges::copy(kModeCountSets[bools.readBits(4)][context], counts[context]);
        if (bools.read(kNoChanges)) {
            for (ModeCounts& mode : counts[context]) {
                updateCount(bools, mode.kept);
                updateCount(bools, mode.chosen);
            }
        }
        // The odds are rebuilt even if no count was read, because reset replaces the counts in a
        // key frame and leaves the odds as they were.
        for (int before = 0; before < kModes; before++)
            odds[context][before] = modeOdds(counts[context], before);
    }
}

void VectorModel::reset() {
    constexpr uint8_t kDefaultIsShort[2] = {162, 164};
    for (int i = 0; i < 2; i++) {
        components[i].isShort = kDefaultIsShort[i];
        components[i].isPositive = 128;
        std::ranges::copy(kDefaultShortVectorTree[i], components[i].shortTree);
        std::ranges::copy(kDefaultLongVectorBits[i], components[i].longBits);
    }
}

void VectorModel::update(BoolDecoder& bools) {
    for (int i = 0; i < 2; i++) {
        updateProbability(bools, kVectorUpdates[i][0], components[i].isShort);
        updateProbability(bools, kVectorUpdates[i][1], components[i].isPositive);
    }
    // The short trees of both components come before the long bits of either, so these two loops
    // cannot be merged.
    for (int i = 0; i < 2; i++) updateAll(bools, kVectorUpdates[i] + 2, components[i].shortTree);
    for (int i = 0; i < 2; i++)
        updateAll(bools, kVectorUpdates[i] + 2 + kShortVectorNodes, components[i].longBits);
}

void ScanOrder::build(int version) {
    constexpr int kRounds = 16, kFirstCountingVersion = 7;  // earlier ones name the last place, not the count
    const int toCount = version >= kFirstCountingVersion;
    int index = 0, furthest = 0;
    for (int round = 0; round < kRounds; round++) {
        // Going through all places once for each round keeps those of the same round in zigzag
        // order.
        for (int place = 0; place < 64; place++) {
            if (reorder[place] != round) continue;
            furthest = std::max(furthest, place);
            // Row and column change places: position 1, in row 0 and column 1, becomes 8.
            places[index] = uint8_t(kZigzag[place] % 8 * 8 + kZigzag[place] / 8);
            // If the scan begins with places 0, 5 and 1, the furthest so far are 0, 5 and 5. The
            // selectors are then 0, 5, 5, or 1, 6, 6 from version 7 on.
            selectors[index++] = uint8_t(furthest + toCount);
        }
    }
}

void TokenModel::update(BoolDecoder& bools, const FrameHeader& header) {
    TokenUpdater updater(bools, header.isKeyFrame);
    for (int group = 0; group < kPlaneGroups; group++) updater.update(kDcUpdates[group], dc[group]);
    deriveDcContexts(*this);

    updateScanOrder(bools, header, scan);

    if (header.isKeyFrame) memcpy(runs, kDefaultRuns, sizeof runs);
    for (int i = 0; i < kRunClasses; i++) updateAll(bools, kRunUpdates[i], runs[i]);

    // The stream goes by class, then group, then band, unlike the array. The updater still holds
    // what dc was given, so in a key frame this order also decides the values.
    for (int before = 0; before < kTokenClasses; before++) {
        for (int group = 0; group < kPlaneGroups; group++) {
            for (int band = 0; band < kBands; band++)
                updater.update(kAcUpdates[before][group][band], ac[group][band][before]);
        }
    }
}

void Models::update(BoolDecoder& bools, const FrameHeader& header) {
    if (header.isKeyFrame) {
        modes.reset();
        vectors.reset();
    } else {
        modes.update(bools);
        vectors.update(bools);
    }
    tokens.update(bools, header);
}

}  // namespace vp6
