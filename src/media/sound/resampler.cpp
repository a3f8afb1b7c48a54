/*
 * Changes the sample rate by weighting the input frames around each output moment with a row of a
 * windowed sinc table. push() and pull() take turns: pull() uses up what push() brought. phase_ is
 * the place between them, where an input frame counts outRate_ units and an output frame inRate_.
 * history_ keeps the last kTaps frames from one push() to the next.
 */
#include "media/sound/resampler.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstring>
#include <numbers>

#include "media/sound/bessel.h"
#include "media/sound/lanes.h"

void Resampler::setRates(int outRate, int inRate) {
    if (outRate == outRate_ && inRate == inRate_) return;
    outRate_ = outRate;
    inRate_ = inRate;
    table_.clear();
    // An empty table stands for equal rates; pull() then copies the samples.
    if (outRate != inRate) makeTable();
}

void Resampler::makeTable() {
    // When the rate falls, the filter must also remove what the new rate cannot hold: from 44100
    // to 22050 the cutoff is 0.5.
    const double cutoff = std::min(1.0, double(outRate_) / inRate_);
    // The extra row, a whole frame further on, lets pull() round up without a special case.
    for (int phase = 0; phase <= kPhases; ++phase) {
        double row[kTaps], sum = 0;
        for (int tap = 0; tap < kTaps; ++tap) {
            const double distance = tap - 15 - double(phase) / kPhases;
            const double x = cutoff * distance * std::numbers::pi, t = distance / 16;
            sum += row[tap] = (x == 0 ? 1 : std::sin(x) / x) * bessel(16 * std::sqrt(1 - t * t));
        }
        // With a sum of 1 in each row, a constant input keeps its level.
        for (double weight : row) table_.push_back(float(weight / sum));
    }
}

void Resampler::clear() {
    phase_ = 0;
    next_ = end_ = kTaps;
    for (float* channel : history_) std::fill_n(channel, kTaps, 0.f);
}

// Keeps back enough frames to fill the whole window anew, so nothing from before the gap is heard
// after it.
int64_t Resampler::needlessInput() const {
    return std::max<int64_t>(phase_ / outRate_ - kTaps, 0);
}

void Resampler::dropInput(int64_t frames) {
    phase_ -= frames * outRate_;
}

void Resampler::push(const int16_t* samples, int frames, int channels) {
    assert(frames <= kMaxInput && next_ == end_);
    for (int c = 0; c < 2; ++c) {
        std::memmove(history_[c], history_[c] + end_ - kTaps, kTaps * sizeof(float));
        const int16_t* from = samples + c % channels;
        for (int i = 0; i < frames; ++i) history_[c][kTaps + i] = from[i * channels];
    }
    next_ = kTaps;
    end_ = kTaps + frames;
}

int Resampler::pull(int16_t* output, int frames, int channels) {
    const double rowsPerUnit = double(kPhases) / outRate_;
    for (int done = 0; done < frames; ++done) {
        for (; phase_ >= 0; phase_ -= outRate_, ++next_) {
            // phase_ stays as it is, so after the next push() the same output frame is taken up
            // again.
            if (next_ == end_) return done;
        }
        Float4 left = {}, right = {};
        if (table_.empty()) {
            left[0] = history_[0][next_ - 1];
            right[0] = history_[1][next_ - 1];
        } else {
            // From 22050 to 44100, phase_ + outRate_ alternates between 0 and 22050, which is half
            // of outRate_, so row 0 and the middle row take turns.
            const int row = std::max(int(double(phase_ + outRate_) * rowsPerUnit + 0.5), 0);
#pragma GCC unroll 8
            for (int tap = 0; tap < kTaps; tap += 4) {
                const Float4 weights = load4(&table_[row * kTaps + tap]);
                left += weights * load4(&history_[0][next_ - kTaps + tap]);
                right += weights * load4(&history_[1][next_ - kTaps + tap]);
            }
        }
        // Adds up the lanes of both sides at once: the left sum ends in lane 0, the right in lane
        // 1. The packing then limits them to 16 bits, so 40000 becomes 32767.
        const Float4 halves = _mm_unpacklo_ps(left, right) + _mm_unpackhi_ps(left, right);
        const __m128i rounded = _mm_cvtps_epi32(halves + _mm_movehl_ps(halves, halves));
        const int32_t both = _mm_cvtsi128_si32(_mm_packs_epi32(rounded, rounded));
        *output++ = int16_t(both);
        if (channels == 2) *output++ = int16_t(both >> 16);
        phase_ += inRate_;
    }
    return frames;
}
