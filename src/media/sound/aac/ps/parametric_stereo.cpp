/*
 * Turns one channel of subband slots into two. The signal is split into hybrid bands behind the
 * tail of the frame before, and for each envelope the indexes become a target set of four weights
 * per stereo band. The weights then move in a straight line to that target while the signal and
 * its decorrelated copy are mixed into left and right. The image, the delayed slots and the
 * decorrelator carry over from frame to frame and are converted or cleared when the band layout
 * changes.
 */
#include "media/sound/aac/ps/parametric_stereo.h"

#include <algorithm>
#include <numbers>

namespace aac {
namespace {

using std::numbers::sqrt2;

constexpr int kCoarseDecibels[kCoarseIidReach + 1] = {0, 2, 4, 7, 10, 14, 18, 25};
constexpr int kFineDecibels[kFineIidReach + 1] = {0, 2, 4, 6, 8, 10, 13, 16, 19, 22, 25, 30, 35, 40, 45, 50};
constexpr double kCoherences[kIccSteps] = {1, 0.937, 0.84118, 0.60092, 0.36764, 0, -0.589, -1};

Float4 toWeights(double a, double b, double c, double d) {
    return Float4{float(a), float(b), float(c), float(d)};
}

// The standard's procedure A. `ratio` is left to right.
Float4 weightsByAngle(double ratio, double coherence) {
    // The squares of the two levels add up to 2, so a ratio of 1 gives 1 on both sides.
    const double right = sqrt2 / std::sqrt(1 + ratio * ratio), left = ratio * right;
    // The copy enters with opposite signs on the two sides when the levels are equal. At ratio 1
    // and coherence 1 the spread is 0 and no copy is mixed in; at coherence 0 it is an eighth of a
    // turn, and signal and copy weigh the same.
    const double spread = std::acos(coherence) / 2, lean = spread * (right - left) / sqrt2;
    return toWeights(left * std::cos(lean + spread), right * std::cos(lean - spread),
                     left * std::sin(lean + spread), right * std::sin(lean - spread));
}

// Its procedure B: the signal and the copy are the two principal components.
Float4 weightsByComponents(double ratio, double coherence) {
    // The table also has zero and negative coherences. The floor keeps the first argument of atan2
    // above zero, so the direction stays within the first quarter turn.
    coherence = std::max(coherence, 0.05);
    const double direction = std::atan2(2 * ratio * coherence, ratio * ratio - 1) / 2;
    const double sum = ratio + 1 / ratio,
                 contrast = std::sqrt(1 + (4 * coherence * coherence - 4) / (sum * sum));
    // The squares of both lengths add up to 2. With ratio 1 and coherence 1 the contrast is 1: the
    // first is the root of 2, the second 0, and at an eighth of a turn both sides get the signal
    // with weight 1.
    const double first = std::sqrt(1 + contrast), second = std::sqrt(1 - contrast);
    return toWeights(first * std::cos(direction), first * std::sin(direction), -second * std::sin(direction),
                     second * std::cos(direction));
}

struct WeightTable {
    WeightTable(bool fine, bool byComponents) {
        for (int iid = -kFineIidReach; iid <= kFineIidReach; iid++) {
            // The coarse scale ends at 7, so rows further out repeat its last value. That gives
            // both scales one table shape and one offset. Index 5 is 14 dB on the coarse scale, an
            // amplitude ratio of about 5.
            const int decibels = fine ? kFineDecibels[std::abs(iid)]
                                      : kCoarseDecibels[std::min(std::abs(iid), kCoarseIidReach)];
            const double ratio = std::pow(10, (iid < 0 ? -decibels : decibels) / 20.0);
            for (int icc = 0; icc < kIccSteps; icc++) {
                weights[kFineIidReach + iid][icc] =
                    (byComponents ? weightsByComponents : weightsByAngle)(ratio, kCoherences[icc]);
            }
        }
    }

    Float4 weights[2 * kFineIidReach + 1][kIccSteps];
};

}  // namespace

const QmfSlot* ParametricStereo::split(QmfFrame& frame) {
    useLayout(HybridLayout::of(parameters_.hasManyBands()));
    // The last kLongestDelay slots of the previous frame move to the front, where the decorrelator
    // finds them as the past of the new slots.
    std::copy(hybrid_ + kSlots, std::end(hybrid_), hybrid_);
    // The whole frame has to be analysed before the first glide, which overwrites its slots with
    // the left channel.
    analysis_.analyse(*layout_, frame, hybrid_ + Decorrelator::kLongestDelay);
    for (int i = 0, firstSlot = 0; i < parameters_.envelopeCount(); i++) {
        const StereoParameters::Envelope envelope = parameters_.envelope(i);
        glide(imageOf(envelope), firstSlot, envelope.lastSlot + 1, frame);
        firstSlot = envelope.lastSlot + 1;
    }
    // If no parameters are read for the next frame, it has a single envelope that keeps the last
    // indexes.
    parameters_.endFrame();
    return right_;
}

// With other bands the delays start empty, and the image is carried over as well as it goes.
void ParametricStereo::useLayout(const HybridLayout& layout) {
    // Layouts are told apart by address.
    if (layout_ == &layout) return;
    layout_ = &layout;
    decorrelator_.emplace(layout);
    std::ranges::fill(hybrid_, HybridSlot{});

    Image sums = {};
    std::array<float, kManyStereoBands> counts = {};
    const bool toMany = layout.stereoBands == kManyStereoBands;
    for (int many = 0; many < kManyStereoBands; many++) {
        // The same table serves both ways. Towards 34 bands, each is the mean of its two
        // neighbours. Towards 20, a band is the mean of those that refer to it, weighted by how
        // often: band 1 gets band 1 of the 34 once and band 2 twice, divided by 3.
        for (const int few : kFewBandsOfMany[many]) {
            sums[toMany ? many : few] += image_[toMany ? few : many];
            counts[toMany ? many : few]++;
        }
    }
    for (int band = 0; band < layout.stereoBands; band++) image_[band] = sums[band] / counts[band];
}

ParametricStereo::Image ParametricStereo::imageOf(const StereoParameters::Envelope& envelope) const {
    static const WeightTable tables[2][2] = {{{false, false}, {false, true}}, {{true, false}, {true, true}}};
    const WeightTable& table = tables[parameters_.hasFineIid()][parameters_.rotatesByComponents()];
    Image image = {};
    for (int band = 0; band < layout_->stereoBands; band++)
        image[band] = table.weights[kFineIidReach + envelope.iid[band]][envelope.icc[band]];
    return image;
}

void ParametricStereo::glide(const Image& target, int firstSlot, int endSlot, QmfFrame& left) {
    // By kind of weight, then by hybrid band.
    alignas(16) float weights[4][kMostHybridBands] = {}, steps[4][kMostHybridBands] = {};
    const int bandCount = int(layout_->bands.size());
    // An envelope without slots skips this loop, which would divide by zero, and the image jumps
    // to its target.
    for (int band = 0; band < bandCount && firstSlot < endSlot; band++) {
        const int stereoBand = layout_->bands[band].stereoBand;
        const Weights step = (target[stereoBand] - image_[stereoBand]) / float(endSlot - firstSlot);
        for (int i = 0; i < 4; i++) {
            weights[i][band] = image_[stereoBand][i];
            steps[i][band] = step[i];
        }
    }
    image_ = target;

    for (int slot = firstSlot; slot < endSlot; slot++) {
        const HybridSlot& signal = hybrid_[Decorrelator::kLongestDelay + slot];
        HybridSlot copy, sides[2];
        decorrelator_->decorrelate(&signal, copy);
        // Counting from 1 makes the last slot land on the target: over four slots the weights have
        // gone 1/4, 2/4, 3/4 and 4/4 of the way.
        const float elapsed = float(slot - firstSlot + 1);
        // Four bands are mixed at once. Where the last group reaches past bandCount, the weights
        // are the zeros set above.
        for (int band = 0; band < bandCount; band += 4) {
            const auto weight = [&](int i) {
                return load4(weights[i] + band) + load4(steps[i] + band) * elapsed;
            };
            for (int side = 0; side < 2; side++)
                sides[side].set(band, signal.at(band) * weight(side) + copy.at(band) * weight(2 + side));
        }
        joinHybridBands(*layout_, sides[0], left[slot]);
        joinHybridBands(*layout_, sides[1], right_[slot]);
    }
}

}  // namespace aac
