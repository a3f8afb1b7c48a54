/*
 * Turns one channel's lines into samples by windows that overlap by half. synthesise picks the
 * slopes from the frame's sequence and the shape of the frame before, and transformWindow adds the
 * first half to `overlap_` and leaves the second there. Short frames first gather their windows in
 * a buffer two frames long. Since `overlap_` and `lastShape_` carry over, a channel needs its own
 * FilterBank and its frames in order.
 */
#include "media/sound/aac/filter_bank.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "media/sound/aac/cosine_transform.h"
#include "media/sound/bessel.h"
#include "media/sound/lanes.h"

namespace aac {
namespace {

constexpr int kShortStart = (kFrameLength - kShortLength) / 2;  // of the first short window in a frame

// For both shapes the squares of slope[i] and slope[kLength - 1 - i] add up to 1, so a falling
// half and the rising half over it restore the level. The Kaiser-Bessel sums have one term more
// than the slope for this: the terms are symmetric, so sums[i] + sums[kLength - 1 - i] is the
// total.
template <size_t kLength>
std::array<float, kLength> risingSlope(WindowShape shape) {
    constexpr double kAlpha = kLength == kFrameLength ? 4 : 6;
    std::array<double, kLength + 1> sums;
    double total = 0;
    for (size_t i = 0; i <= kLength; i++) {
        const double x = 2.0 * double(i) / kLength - 1;
        sums[i] = total += bessel(std::numbers::pi * kAlpha * std::sqrt(1 - x * x));
    }
    std::array<float, kLength> slope;
    for (size_t i = 0; i < kLength; i++) {
        slope[i] =
            float(shape == WindowShape::kSine ? std::sin(std::numbers::pi * (double(i) + 0.5) / (2 * kLength))
                                              : std::sqrt(sums[i] / total));
    }
    return slope;
}

// The rising halves of the windows of one shape, with the transform's factor in them. Falling ones are their
// mirrors.
struct Slopes {
    explicit Slopes(WindowShape shape)
        : ofLong(risingSlope<kFrameLength>(shape)), ofShort(risingSlope<kShortLength>(shape)) {
        // Gives 448 zeros, the 128 values of the short slope, then 448 ones. It has to come before
        // the divisions, or the short slope would be scaled twice in here.
        std::fill(std::ranges::copy(ofShort, besideShort.begin() + kShortStart).out, besideShort.end(), 1.0f);
        for (float& weight : ofLong) weight /= kFrameLength;
        for (float& weight : besideShort) weight /= kFrameLength;
        for (float& weight : ofShort) weight /= kShortLength;
    }

    std::array<float, kFrameLength> ofLong;
    std::array<float, kShortLength> ofShort;
    std::array<float, kFrameLength> besideShort = {};  // of a long window that meets short ones
};

const Slopes& slopesOf(WindowShape shape) {
    // The order must be that of the values of WindowShape, which index the array.
    static const Slopes slopes[] = {Slopes(WindowShape::kSine), Slopes(WindowShape::kKaiserBessel)};
    return slopes[int(shape)];
}

// The first half of the window goes onto `before`, giving `first`; the second into `second`, which may be
// `before`.
template <int kLength>
void transformWindow(const float* lines, const float* rising, const float* falling, const float* before,
                     float* first, float* second) {
    constexpr int kHalf = kLength / 2;
    alignas(16) float folded[kLength];  // each value stands for two samples
    cosineTransform<kLength>(lines, folded);
    // The kLength values unfold to twice as many samples: the first half is the upper part of
    // `folded` followed by its negated mirror image, the second the negated lower part, mirrored
    // and then straight.
    for (int low = 0, high = kLength - 4; low < high; low += 4, high -= 4) {
        const Float4 early = load4(folded + kHalf + low), late = -load4(folded + high - kHalf);
        // Both loads of `before` in a round come ahead of the stores to `second`, which may
        // overwrite the same places.
        store4(first + low, load4(before + low) + early * load4(rising + low));
        store4(first + high, load4(before + high) - reversed(early) * load4(rising + high));
        store4(second + low, reversed(late * load4(falling + high)));
        store4(second + high, late * reversed(load4(falling + low)));
    }
}

}  // namespace

void FilterBank::synthesise(const ChannelStream& stream, float* samples) {
    const IcsInfo& info = stream.info;
    // The rising half must match the falling half that the last frame left, so it takes that
    // frame's shape. The very first frame has only its own to go by.
    const WindowShape firstShape = lastShape_.value_or(info.shape);
    lastShape_ = info.shape;
    if (info.isShort()) return synthesiseShort(stream, firstShape, samples);
    const Slopes &before = slopesOf(firstShape), &own = slopesOf(info.shape);
    const auto& rising = info.sequence == WindowSequence::kLongStop ? before.besideShort : before.ofLong;
    const auto& falling = info.sequence == WindowSequence::kLongStart ? own.besideShort : own.ofLong;
    transformWindow<kFrameLength>(stream.lines, rising.data(), falling.data(), overlap_, samples, overlap_);
}

void FilterBank::synthesiseShort(const ChannelStream& stream, WindowShape firstShape, float* samples) {
    // Window w starts at 448 + 128 * w and is 256 long, so the eight fill 448 to 1599. The zeros
    // matter: the first window is added onto them, and they remain on both sides.
    alignas(16) float both[2 * kFrameLength] = {};
    const float* const slope = slopesOf(stream.info.shape).ofShort.data();
    for (int window = 0; window < kShortWindows; window++) {
        float* const place = both + kShortStart + window * kShortLength;
        const float* const rising = window ? slope : slopesOf(firstShape).ofShort.data();
        transformWindow<kShortLength>(stream.lines + window * kShortLength, rising, slope, place, place,
                                      place + kShortLength);
    }
    for (int i = 0; i < kFrameLength; i += 4) store4(samples + i, load4(overlap_ + i) + load4(both + i));
    std::copy_n(both + kFrameLength, kFrameLength, overlap_);
}

// Only the samples left over are cleared; the last shape stays for the next frame's rising half.
void FilterBank::silence() {
    std::ranges::fill(overlap_, 0.0f);
}

}  // namespace aac
