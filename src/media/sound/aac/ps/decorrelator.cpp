/*
 * Derives the second signal slot by slot in three ranges of bands: all-pass filters at the bottom,
 * then a long delay, then a short one. The constructor works out the ranges and the filters'
 * constants from the layout. decorrelate fills the output from low to high and finally scales it
 * by gains from the undelayed input. The filter memories and detectors advance with each call, so
 * every slot must come once and in order.
 */
#include "media/sound/aac/ps/decorrelator.h"

#include <algorithm>
#include <numbers>

namespace aac {
namespace {

constexpr int kInputDelay = 2, kShortDelay = 1;
constexpr double kInputFraction = 0.39;  // of a slot, by which each delay is longer
constexpr struct {
    unsigned delay;
    double fraction, feedback;
} kLinkShapes[] = {{3, 0.43, 0.65143905753106}, {4, 0.75, 0.56471812200776}, {5, 0.347, 0.48954165955695}};

// The reverberation dies away over so many bands above the split ones.
constexpr int kFadingBands = 20;
constexpr int kFirstShortDelayedSubband = 35;

void copyBands(const HybridSlot& from, int first, int end, HybridSlot& to) {
    std::copy(from.re + first, from.re + end, to.re + first);
    std::copy(from.im + first, from.im + end, to.im + first);
}

}  // namespace

Decorrelator::Decorrelator(const HybridLayout& layout) : layout_(layout) {
    constexpr int kFirstDelayedSubband = 23;
    // An unsplit subband k is hybrid band k plus this: 10 - 3 = 7 for 20 stereo bands, which ends
    // the reverberation at band 30 and the long delay at 42. For 34 it is 32 - 5 = 27, giving 50
    // and 62.
    const int bandOfSubbandZero = layout.splitBands - int(layout.splits.size());
    reverberatedBands_ = bandOfSubbandZero + kFirstDelayedSubband;
    longDelayedBands_ = bandOfSubbandZero + kFirstShortDelayedSubband;
    for (int band = 0; band < reverberatedBands_; band++) {
        AllPass& filter = allPasses_[band / 4];
        // A delay by part of a slot is made by turning the phase as far as that delay would at the
        // middle of the band.
        const double turn = -std::numbers::pi * layout.bands[band].centre;
        // Split bands keep the full strength. Above them it falls by a twentieth a band: with 10
        // split bands, band 29 has 0.05 left.
        const double strength = std::min(1 - double(band - layout.splitBands) / kFadingBands, 1.0);
        filter.inputTurn.setLane(band % 4, 1, turn * kInputFraction);
        for (int link = 0; link < kLinks; link++) {
            filter.linkTurns[link].setLane(band % 4, 1, turn * kLinkShapes[link].fraction);
            filter.feedbacks[link][band % 4] = float(strength * kLinkShapes[link].feedback);
        }
    }
}

void Decorrelator::decorrelate(const HybridSlot* input, HybridSlot& output) {
    // The counter may wrap, and now - delay may do so in the first slots: kLinkMemory is a power
    // of two, so the remainders still run on evenly.
    const unsigned now = time_++;
    for (int band = 0; band < reverberatedBands_; band += 4) {
        AllPass& filter = allPasses_[band / 4];
        Complex4 signal = input[-kInputDelay].at(band) * filter.inputTurn;
        for (int link = 0; link < kLinks; link++) {
            const Complex4 delayed = filter.memory[link][(now - kLinkShapes[link].delay) % kLinkMemory];
            // The same factor feeds the signal forward with a minus and back with a plus, so a
            // link changes phases but not levels.
            const Complex4 passed = delayed * filter.linkTurns[link] - signal * filter.feedbacks[link];
            filter.memory[link][now % kLinkMemory] = signal + passed * filter.feedbacks[link];
            signal = passed;
        }
        output.set(band, signal);
    }
    // Must follow the filters, whose last group of four can run past the reverberated bands: with
    // 30 of them it also writes 30 and 31.
    copyBands(input[-kLongestDelay], reverberatedBands_, longDelayedBands_, output);
    copyBands(input[-kShortDelay], longDelayedBands_, kMostHybridBands, output);
    turnDownTransients(*input, output);
}

// Energies are summed over each stereo band, so that all hybrid bands in it get the same gain.
void Decorrelator::turnDownTransients(const HybridSlot& input, HybridSlot& output) {
    const int bandCount = int(layout_.bands.size());
    const HybridLayout::Band* const bands = layout_.bands.data();
    float ofBand[kMostHybridBands], ofStereoBand[kManyStereoBands + 3] = {};
    for (int band = 0; band < bandCount; band += 4) store4(ofBand + band, input.at(band).energy());
    for (int band = 0; band < bandCount; band++) ofStereoBand[bands[band].stereoBand] += ofBand[band];
    for (int i = 0; i < layout_.stereoBands; i += 4)
        store4(ofStereoBand + i, detectors_[i / 4].gain(load4(ofStereoBand + i)));
    for (int band = 0; band < bandCount; band++) ofBand[band] = ofStereoBand[bands[band].stereoBand];
    for (int band = 0; band < bandCount; band += 4) output.set(band, output.at(band) * load4(ofBand + band));
}

// By how far the energy has fallen below its last peak.
inline Float4 Decorrelator::TransientDetector::gain(Float4 energy) {
    constexpr float kPeakDecay = 0.76592833836465f, kSmoothing = 0.25f, kImpact = 1.5f;
    peak = _mm_max_ps(peak * kPeakDecay, energy);
    meanEnergy += kSmoothing * (energy - meanEnergy);
    meanFall += kSmoothing * (peak - energy - meanFall);
    // With a mean energy of 3 and a mean fall of 4, 1.5 * 4 = 6 is above 3 and the gain is 0.5. A
    // steady signal stays at its peak, so its fall dies away and the gain is 1; silence gives 1
    // too, as 0 isn't above 0.
    return kImpact * meanFall > meanEnergy ? meanEnergy / (kImpact * meanFall) : Float4{1, 1, 1, 1};
}

}  // namespace aac
