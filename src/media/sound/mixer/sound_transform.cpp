/*
 * Applies volume, panning and envelopes to 16-bit samples in place. A transform is a volume and a
 * two by two matrix in percent; `composeSoundTransforms` multiplies two of them, and
 * `applySoundTransform` runs the result over the samples, four frames at a time where the factors
 * allow it and one by one for the rest. An envelope is cut at its points into stretches, each of
 * which `ramp` scales for one channel in fixed point.
 */
#include "media/sound/mixer/sound_transform.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>

namespace {

// The limit comes before the conversion, which is undefined for values outside the type; fractions
// are cut towards zero.
int16_t clipped(double sample) {
    return int16_t(std::clamp(sample, -32768.0, 32767.0));
}

// Four sums of two products, each divided by 10000 and truncated. The factor is a hair too large, so that
// exact multiples do not come out just below.
__m128i mixFour(__m128i pairs, __m128i factors) {
    const __m128d scale = _mm_set1_pd(1.00000000001e-4);
    const __m128i sums = _mm_madd_epi16(pairs, factors);
    const __m128i low = _mm_cvttpd_epi32(_mm_cvtepi32_pd(sums) * scale);
    const __m128i high = _mm_cvttpd_epi32(_mm_cvtepi32_pd(_mm_srli_si128(sums, 8)) * scale);
    return _mm_unpacklo_epi64(low, high);
}

// Four frames at a time, when the factors fit into 16 bits; the count of samples done.
size_t transformQuickly(std::span<int16_t> stereo, const double (&factors)[4]) {
    // With factors up to 32767 the largest sum, 2 * 32768 * 32767, still fits into 32 bits. A
    // volume of 400 gives 40000 and leaves all the work to the caller's loop.
    if (std::ranges::any_of(factors, [](double factor) { return std::abs(factor) > 32767; })) return 0;
    const auto [a, b, c, d] = factors;
    const __m128i both = _mm_set1_epi64x(
        _mm_cvtsi128_si64(_mm_setr_epi16(int16_t(a), int16_t(b), int16_t(c), int16_t(d), 0, 0, 0, 0)));
    size_t done = 0;
    for (; done + 8 <= stereo.size(); done += 8) {
        auto* const at = reinterpret_cast<__m128i*>(&stereo[done]);
        const __m128i frames = _mm_loadu_si128(at);
        // Each frame is doubled to L R L R, so that the factors a b c d yield its left and its
        // right output. Packing clips them to 16 bits.
        _mm_storeu_si128(at, _mm_packs_epi32(mixFour(_mm_unpacklo_epi32(frames, frames), both),
                                             mixFour(_mm_unpackhi_epi32(frames, frames), both)));
    }
    return done;
}

// One channel of a stretch that begins `offset` frames behind a point, on the way to one `length` behind it.
void ramp(int16_t* samples, int64_t frames, int64_t from, int64_t to, int64_t offset, int64_t length) {
    // Levels have 15 more bits for their fraction, and 32768 leaves a sample unchanged. From 0 to
    // 32768 in 100 frames the slope is 10737418, which gives 16383 after 50 frames, about half.
    const int64_t slope = (to - from) * 32768 / length;
    int64_t level = from * 32768 + slope * offset;
    for (int64_t i = 0; i < frames; ++i, level += slope) {
        samples[2 * i] = int16_t(std::clamp<int64_t>(samples[2 * i] * (level >> 15) >> 15, -32768, 32767));
    }
}

}  // namespace

// Looks only at the two direct shares: 100 and 40 give -60, 30 and 100 give 70. In 64 bits even
// the lowest value has an absolute one.
int64_t SoundTransformRecord::pan() const {
    const int64_t left = leftToLeft, right = rightToRight;
    return left == 100 ? std::abs(right) - 100 : 100 - std::abs(left);
}

SoundTransformRecord SoundTransformRecord::withPan(int32_t pan) const {
    return {.volume = volume, .leftToLeft = 100 - std::max(pan, 0), .rightToRight = 100 + std::min(pan, 0)};
}

SoundTransformRecord composeSoundTransforms(const SoundTransformRecord& a, const SoundTransformRecord& b) {
    auto percent = [](double p, double q, double r = 0, double s = 0) {
        // The lower limit is one above `INT32_MIN`, so no result can be mistaken for `kNoVolume`.
        return int32_t(std::clamp<double>((p * q + r * s) / 100, -INT32_MAX, INT32_MAX));
    };
    return {.volume = percent(a.heardVolume(), b.heardVolume()),
            .leftToLeft = percent(a.leftToLeft, b.leftToLeft, a.leftToRight, b.rightToLeft),
            .rightToLeft = percent(a.rightToLeft, b.leftToLeft, a.rightToRight, b.rightToLeft),
            .leftToRight = percent(a.leftToLeft, b.leftToRight, a.leftToRight, b.rightToRight),
            .rightToRight = percent(a.rightToLeft, b.leftToRight, a.rightToRight, b.rightToRight)};
}

void applySoundTransform(std::span<int16_t> samples, int channels, const SoundTransformRecord& transform) {
    if (transform == SoundTransformRecord()) return;
    const double volume = transform.heardVolume();
    if (channels == 1) {
        for (int16_t& sample : samples) sample = clipped(volume * sample / 100);
        return;
    }
    const double factors[4] = {volume * transform.leftToLeft, volume * transform.rightToLeft,
                               volume * transform.leftToRight, volume * transform.rightToRight};
    // Goes on behind the samples already done, at most three frames when the factors were small
    // enough. Both inputs are read first because the outputs replace them.
    for (size_t i = transformQuickly(samples, factors); i < samples.size(); i += 2) {
        const double left = samples[i], right = samples[i + 1];
        samples[i] = clipped((factors[0] * left + factors[1] * right) / 10000);
        samples[i + 1] = clipped((factors[2] * left + factors[3] * right) / 10000);
    }
}

void applySoundEnvelope(std::span<int16_t> stereo, int64_t position44, SoundEnvelope envelope) {
    for (size_t next = 0; !envelope.empty() && !stereo.empty();) {
        while (next < envelope.size() && envelope[next].position44 <= position44) ++next;
        const auto& from = envelope[next ? next - 1 : 0];
        // Before the first point and behind the last, `from` and `to` are the same point. The
        // slope is then 0 and the level constant, whatever the offset.
        const auto& to = envelope[std::min(next, envelope.size() - 1)];
        int64_t frames = int64_t(stereo.size() / 2);
        // With points at 0 and 100, 200 frames from position 50 are split into 50 on the slope and
        // 150 at the last level.
        if (next < envelope.size()) frames = std::min(frames, to.position44 - position44);
        const int64_t offset = position44 - from.position44;
        // One at least, since `ramp` divides by it.
        const int64_t length = std::max<int64_t>(int64_t(to.position44) - from.position44, 1);
        ramp(&stereo[0], frames, from.left, to.left, offset, length);
        ramp(&stereo[1], frames, from.right, to.right, offset, length);
        stereo = stereo.subspan(size_t(2 * frames));
        position44 += frames;
    }
}
