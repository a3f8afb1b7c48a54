/*
 * Decides how a macroblock is coded by comparing sums of absolute differences. chooseMacroblock
 * starts from the zero vector, lets Search look for a better one for the whole macroblock and then
 * for its four blocks, and finally weighs the winner against intraCost. Vectors count half pixels,
 * while windows count whole ones. measureActivity uses the same cost without motion to rate a
 * whole picture, and IntraRefresh keeps its ages between pictures.
 */
#include "media/video/h263/encoder/motion_search.h"

#include <algorithm>
#include <climits>

namespace h263 {
namespace {

// By how much a choice must be better than the simpler one.
constexpr int kMotionPenalty = 100, kFourVectorPenalty = 100, kIntraPenalty = 500;

struct Window {
    bool holds(int offset) const { return offset >= first && offset <= last; }

    int first, last;  // whole pixels, in both directions
};
constexpr Window kMacroblockWindow = {-4, 3}, kBlockWindow = {-1, 0};

struct Match {
    MotionVector vector;
    int cost = INT_MAX;
};

// Looks for one block, or with `whole` for a macroblock, in the reference.
class Search {
  public:
    Search(bool whole, BlockPlace source, BlockPlace reference)
        : whole_(whole), source_(source), reference_(reference) {}

    int cost(MotionVector vector) const {
        alignas(16) uint8_t between[kMacroblockSide * kMacroblockSide];
        BlockPlace candidate = {between, kMacroblockSide};
        // An odd component lies between pixels and has to be interpolated first. Even ones are
        // compared in place in the reference, and there the division by 2 is exact.
        if ((vector.x | vector.y) & 1) {
            predictSamples(kernels_, whole_, candidate, reference_, vector);
        } else {
            candidate = {reference_.samples + vector.y / 2 * reference_.stride + vector.x / 2,
                         reference_.stride};
        }
        return kernels_.sumOfDifferences[whole_](source_.samples, source_.stride, candidate.samples,
                                                 candidate.stride);
    }

    // Whole pixels first, then the half pixels around the best. Of equal ones the earlier stays.
    Match improve(Match best, Window window) const {
        const auto consider = [&](int x, int y) {
            const MotionVector vector = {int16_t(x), int16_t(y)};
            if (const int found = cost(vector); found < best.cost) best = {vector, found};
        };
        for (int y = window.first; y <= window.last; y++) {
            for (int x = window.first; x <= window.last; x++) consider(2 * x, 2 * y);
        }
        // Fixed before the half pixels are tried, as best may move during the loop. The whole
        // pixel beyond a half one must lie in the window too: from 3 pixels to the right, a vector
        // of 6, the loop tries 5 but not 7, because 4 is outside.
        const MotionVector centre = best.vector;
        for (int y = -1; y <= 1; y++) {
            for (int x = -1; x <= 1; x++) {
                const bool inside = window.holds(centre.x / 2 + x) && window.holds(centre.y / 2 + y);
                if (inside && (x || y)) consider(centre.x + x, centre.y + y);
            }
        }
        return best;
    }

  private:
    const Kernels& kernels_ = kernels();
    bool whole_;
    BlockPlace source_, reference_;
};

// How far the samples of the four luma blocks lie from their means.
int intraCost(const FrameBuffer& source, int column, int row) {
    const Kernels::Difference difference = kernels().sumOfDifferences[0];
    int cost = 0;
    for (int block = 0; block < kLumaBlocks; block++) {
        const BlockPlace place = source.block(column, row, block);
        uint8_t flatRow[kBlockSide] = {};
        // The difference from a row of zeros is the sum of the 64 samples, so adding 32 and
        // shifting by 6 gives the rounded mean. Half the samples at 100 and half at 110 have the
        // mean 105 and cost 64 * 5 = 320. A stride of 0 repeats the one row.
        std::ranges::fill(flatRow, (difference(place.samples, place.stride, flatRow, 0) + 32) >> 6);
        cost += difference(place.samples, place.stride, flatRow, 0);
    }
    return cost;
}

}  // namespace

MacroblockChoice chooseMacroblock(const FrameBuffer& source, const FrameBuffer& reference, int column,
                                  int row, bool fast) {
    const auto search = [&](bool whole, int block) {
        return Search(whole, source.block(column, row, block), reference.block(column, row, block));
    };
    MacroblockChoice choice = {MacroblockType::kInter, {}};
    // Each penalty favours the simpler choice. If the zero vector costs 900, it counts as 800, and
    // a vector at 750 replaces it. Four vectors must then cost less than 650; at 640 they win, and
    // intra must stay below 140. A zero vector that costs 100 or less ends the matter without a
    // search.
    Match best = {{}, search(true, 0).cost({}) - kMotionPenalty};
    if (!fast && best.cost > 0) {
        best = search(true, 0).improve(best, kMacroblockWindow);
        // All four blocks get the vector, so that the field reads the same way whether a
        // macroblock has one vector or four.
        choice.motion.fill(best.vector);

        MacroblockMotion four;
        int fourCost = 0;
        for (int block = 0; block < kLumaBlocks; block++) {
            const Match match = search(false, block).improve({}, kBlockWindow);
            four[block] = match.vector;
            fourCost += match.cost;
        }
        if (fourCost < best.cost - kFourVectorPenalty) {
            choice = {MacroblockType::kInter4v, four};
            best.cost = fourCost;
        }
    }
    const int limit = best.cost - kIntraPenalty;
    return limit > 0 && intraCost(source, column, row) < limit ? MacroblockChoice() : choice;
}

int measureActivity(const FrameBuffer& source, const FrameBuffer& earlier, bool isKeyFrame, float frameRate) {
    constexpr float kFullRange = 256 * 255, kVideoRange = 256 * 219;
    constexpr float kSlowestRate = 10, kUsualRate = 30;
    // Of the change, at the usual rate; slow cameras see more between pictures.
    constexpr float kAllowance = 0.14f;
    int largest = 0;
    for (int row = 0; row < source.rows(); row++) {
        for (int column = 0; column < source.columns(); column++) {
            const Search search(true, source.block(column, row, 0), earlier.block(column, row, 0));
            largest = std::max(largest, search.cost({}));
        }
    }
    // In an inter picture a largest difference of 28032 is half of the range and gives a likeness
    // of 50. At 15 pictures a second the allowance adds 50 * 30 * 0.14 / 15 = 14, which makes 64.
    // Rates of 10 and below, zero included, count as 10, so the result cannot pass 100.
    const int likeness =
        int(std::max(0.0f, (1 - float(largest) / (isKeyFrame ? kFullRange : kVideoRange)) * 100));
    const float rate = frameRate > kSlowestRate ? frameRate : kSlowestRate;
    return likeness + int(float(100 - likeness) * kUsualRate * kAllowance / rate);
}

void IntraRefresh::spread() {
    constexpr unsigned kMultiplier = 32837;
    for (uint8_t& age : ages_) {
        if (age) continue;
        random_ = uint16_t((random_ + 1u) * kMultiplier);
        // The first step takes random_ from 13381 to 5854, which gives the age 12 and so a refresh
        // at the 120th inter picture from then, unless intra coding comes sooner. Rounding can
        // reach kPeriod itself, which the remainder turns into 0.
        age = uint8_t(int(random_ / double(UINT16_MAX) * kPeriod + 0.5) % kPeriod);
    }
}

}  // namespace h263
