/*
 * Splits samples into complex subbands and builds samples from such subbands, with pairs of real
 * transforms doing the work. Each slot takes kCoreSubbands samples in the analysis and gives
 * kSubbands in the synthesis. Both keep history between calls, the one its latest input and the
 * other a ring of waves, so an object serves one continuous signal whose frames come in order.
 */
#include "media/sound/aac/sbr/qmf.h"

#include <algorithm>
#include <numbers>

#include "media/sound/aac/cosine_transform.h"

// Subband k of the analysis is the prototype's even taps on exp(i * pi / 64 * (k + 1/2) * (2t - 1/2)), and of
// the synthesis all its taps on exp(i * pi / 64 * (k + 1/2) * (t - 127.5)). Folded, each is a cosine and a
// sine transform; the latter is a cosine transform of the mirrored input with every other output negated.

namespace aac {
namespace {

constexpr Float4 kAlternating = {1, -1, 1, -1};

struct QmfTables {
    QmfTables() {
        for (int t = 0; t < kQmfTaps; t++) {
            // The prototype is symmetric, so its later taps are read mirrored from the first half.
            const double tap = double(kQmfPrototype[std::min(t, kQmfTaps - t)]) / kQmfPrototypeScale;
            // A shift by 2 * kSubbands taps turns each subband's exponential by an odd multiple of
            // pi. With that sign put into the taps, folding becomes a plain sum.
            const double folded = t / (2 * kSubbands) % 2 ? -tap : tap;
            synthesis[t] = float(folded / kSubbands);
            if (t % 2 == 0) analysis[(kQmfTaps - t) / 2 - 1] = float(folded);
        }
        for (int k = 0; k < kCoreSubbands; k++)
            turns[k / 4].setLane(k % 4, 2, -0.75 * std::numbers::pi / kCoreSubbands * (k + 0.5));
    }

    alignas(16) float synthesis[kQmfTaps], analysis[kQmfTaps / 2];  // the second for the oldest sample first
    Complex4 turns[kCoreSubbands / 4];
};

const QmfTables& qmfTables() {
    static const QmfTables tables;
    return tables;
}

void analyseSlot(const float* samples, const QmfTables& tables, CoreSlot& slot) {
    constexpr int kPeriod = 2 * kCoreSubbands;
    const auto windowed = [&](int i) {
        Float4 sum = load4(samples + i) * load4(tables.analysis + i);
        for (int t = i + kPeriod; t < kQmfTaps / 2; t += kPeriod)
            sum += load4(samples + t) * load4(tables.analysis + t);
        return sum;
    };
    for (int i = 0; i < kCoreSubbands; i += 4) {
        // The front of the folded period meets its mirrored end: for i = 0, values 0 to 3 are
        // paired with kPeriod - 1 down to kPeriod - 4.
        const Float4 older = windowed(i), newer = reversed(windowed(kPeriod - 4 - i));
        store4(slot.re + i, newer - older);
        store4(slot.im + kCoreSubbands - 4 - i, reversed(newer + older));
    }
    cosineTransform<kCoreSubbands>(slot.re, slot.re);
    cosineTransform<kCoreSubbands>(slot.im, slot.im);
    for (int k = 0; k < kCoreSubbands; k += 4) {
        slot.set(k, Complex4{load4(slot.re + k), load4(slot.im + k) * kAlternating} * tables.turns[k / 4]);
    }
}

void makeWave(const QmfSlot& slot, float* wave) {
    alignas(16) float cosines[kSubbands], sines[kSubbands];
    for (int k = 0; k < kSubbands; k += 4) store4(sines + k, reversed(load4(slot.im + kSubbands - 4 - k)));
    cosineTransform<kSubbands>(slot.re, cosines);
    cosineTransform<kSubbands>(sines, sines);
    for (int t = 0; t < kSubbands; t += 4) {
        const Float4 cosine = load4(cosines + t), sine = load4(sines + t) * kAlternating;
        // By symmetry the same kSubbands cosines and sines give both halves of the wave, the
        // second one back to front.
        store4(wave + t, sine - cosine);
        store4(wave + 2 * kSubbands - 4 - t, reversed(sine + cosine));
    }
}

}  // namespace

void QmfAnalysis::analyse(const float* samples, CoreSlot* slots) {
    const QmfTables& tables = qmfTables();
    // The tail of the last frame must move to the front before new samples overwrite it, as the
    // first windows reach back into it.
    std::copy_n(std::end(samples_) - kKept, kKept, samples_);
    std::copy_n(samples, kSlots * kCoreSubbands, samples_ + kKept);
    for (int slot = 0; slot < kSlots; slot++)
        analyseSlot(samples_ + slot * kCoreSubbands, tables, slots[slot]);
}

void QmfSynthesis::synthesise(const QmfSlot* slots, float* samples) {
    constexpr int kRun = 8;  // sums that are kept in registers
    const float* const window = qmfTables().synthesis;
    for (int slot = 0; slot < kSlots; slot++, samples += kSubbands) {
        // Stepping backwards makes rising indices older. Adding kParts - 1 in place of subtracting
        // 1 keeps the remainder from being negative.
        newest_ = (newest_ + kParts - 1) % kParts;
        makeWave(slots[slot], waves_[newest_]);
        for (int first = 0; first < kSubbands; first += 4 * kRun) {
            Float4 sums[kRun] = {};
            for (int part = 0, index = newest_; part < kParts;
                 part++, index = index + 1 < kParts ? index + 1 : 0) {
                // Even parts use the first half of a wave and odd ones the second: part 3 takes
                // the second half of the wave from three slots ago.
                const float* const wave = waves_[index] + part % 2 * kSubbands + first;
                const float* const taps = window + part * kSubbands + first;
                // The aligned load holds because the table is aligned to 16 bytes and the offsets
                // are multiples of four floats.
                for (int i = 0; i < kRun; i++) sums[i] += load4(wave + 4 * i) * _mm_load_ps(taps + 4 * i);
            }
            for (int i = 0; i < kRun; i++) store4(samples + first + 4 * i, sums[i]);
        }
    }
}

}  // namespace aac
