/*
 * Fills the high band of one channel from its low band. For each low subband a predictor from the
 * two samples before is fitted over the whole frame; each patch then adds the weighted prediction
 * to the samples it copies, with the chirp of the noise band it lands in as the weight. Chirps are
 * smoothed from frame to frame, so a generator belongs to one channel and has to run once per
 * frame, in order.
 */
#include "media/sound/aac/sbr/generator.h"

#include <algorithm>

namespace aac {
namespace {

// The factors of the last two samples that, added to a sample, leave the least.
struct Whitening {
    Complex4 last, beforeLast;
};

// Works lane by lane: a zero divisor, as from a silent subband, gives 0 and not infinity or NaN.
Complex4 quotientOrZero(Complex4 dividend, Float4 divisor) {
    return dividend * (divisor != 0 ? 1 / divisor : Float4{});
}

// By the covariance method, for four subbands.
Whitening whiteningOf(const CoreFrame& low, int k) {
    constexpr int kLast = std::size(CoreFrame{}) - 1;
    constexpr float kRelaxation = 1.000001f, kLargestEnergy = 16;
    const auto at = [&](int slot) { return low[slot].at(k); };
    // The sums for the different lags share all but their first and last terms.
    Float4 energy = {};
    Complex4 oneApart = {}, twoApart = at(2).timesConjugate(at(0));
    for (int slot = 1; slot < kLast - 1; slot++) {
        energy += at(slot).energy();
        oneApart = oneApart + at(slot + 1).timesConjugate(at(slot));
        twoApart = twoApart + at(slot + 2).timesConjugate(at(slot));
    }
    // The two energies cover windows one slot apart: slots 1 to kLast - 1 for the last sample, 0
    // to kLast - 2 for the one before it.
    const Float4 lastEnergy = energy + at(kLast - 1).energy(), beforeLastEnergy = energy + at(0).energy();
    const Complex4 withLast = oneApart + at(kLast).timesConjugate(at(kLast - 1));
    const Complex4 betweenBoth = oneApart + at(1).timesConjugate(at(0));

    // For a pure tone both products are nearly equal; dividing one by slightly more than 1 helps
    // to hold the difference off zero.
    const Float4 determinant = beforeLastEnergy * lastEnergy - betweenBoth.energy() / kRelaxation;
    const Complex4 beforeLast = quotientOrZero(withLast * betweenBoth - twoApart * lastEnergy, determinant);
    const Complex4 last = quotientOrZero(withLast + beforeLast.timesConjugate(betweenBoth), -lastEnergy);
    // The factors are solved together, so if either has a magnitude of 4 or more both are dropped,
    // and the subband is copied unfiltered. NaN fails the comparison too.
    const Int4 isStable = (last.energy() < kLargestEnergy) & (beforeLast.energy() < kLargestEnergy);
    const auto ifStable = [&](Complex4 factor) {
        return Complex4{Float4(Int4(factor.re) & isStable), Float4(Int4(factor.im) & isStable)};
    };
    return {ifStable(last), ifStable(beforeLast)};
}

}  // namespace

void HighBandGenerator::updateChirps(const SbrChannelData& data, int noiseBands) {
    constexpr float kChirps[] = {0, 0.75f, 0.9f, 0.98f}, kBetweenOffAndLow = 0.6f, kFaintest = 0.015625f;
    for (int band = 0; band < noiseBands; band++) {
        const int mode = data.inverseFiltering[band];
        // The sum is 1 only when the mode moves between 0 and 1, either way. From rest, mode 1
        // aims at 0.6 and gives 0.90625 * 0.6 = 0.54; in the next frame it aims at 0.75.
        const float wanted = mode + lastFiltering_[band] == 1 ? kBetweenOffAndLow : kChirps[mode];
        const float share = wanted < chirps_[band] ? 0.75f : 0.90625f;
        chirps_[band] = share * wanted + (1 - share) * chirps_[band];
        if (chirps_[band] < kFaintest) chirps_[band] = 0;
        lastFiltering_[band] = uint8_t(mode);
    }
}

void HighBandGenerator::generate(const CoreFrame& low, const SbrChannelData& data, const SbrBands& bands,
                                 QmfFrame& high) {
    updateChirps(data, bands.noise.count());
    float chirpOf[kSubbands + 4] = {};
    for (int band = 0; band < bands.noise.count(); band++) {
        std::fill(chirpOf + bands.noise[band], chirpOf + bands.noise[band + 1], chirps_[band]);
    }
    CoreSlot last = {}, beforeLast = {};
    for (int k = 0; k < bands.first(); k += 4) {
        const Whitening whitening = whiteningOf(low, k);
        last.set(k, whitening.last);
        beforeLast.set(k, whitening.beforeLast);
    }

    // A patch is made in fours and may overrun its end: the next one, or the zeros behind the last, cover
    // that.
    const int firstSlot = data.grid.borders[0], endSlot = data.grid.borders[data.grid.count];
    for (const SbrBands::Patch& patch : bands.patches) {
        for (int from = patch.source, to = patch.target; from < patch.source + patch.width;
             from += 4, to += 4) {
            const Float4 chirp = load4(chirpOf + to);
            // The chirp counts once per slot of delay, hence squared for the older sample.
            const Complex4 factors[] = {beforeLast.at(from) * (chirp * chirp), last.at(from) * chirp};
            for (int slot = firstSlot; slot < endSlot; slot++) {
                // The low band begins two slots early, so source[2] is the slot being made and the
                // others are the two before it.
                const CoreSlot* const source = low + slot;
                high[slot].set(to, source[0].at(from) * factors[0] + source[1].at(from) * factors[1] +
                                       source[2].at(from));
            }
        }
    }
    const int filled = bands.patches.back().target + bands.patches.back().width;
    for (int slot = firstSlot; slot < endSlot; slot++) high[slot].set(filled, Complex4());
}

}  // namespace aac
