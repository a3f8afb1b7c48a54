/*
 * Turns the spectrum of one channel into 576 samples in two steps, four values at a time. The
 * hybrid bank transforms the 18 lines of each subband to 36 windowed samples, adds the first half
 * to what the last granule left and keeps the second half for the next. The synthesis bank then
 * takes one sample of all 32 subbands at each of 18 moments and makes 32 output samples of them.
 * Both keep state between calls, so granules of a channel must come in order and each channel
 * needs its own banks.
 */
#include "media/sound/mp3/filter_banks.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "media/sound/mp3/tables.h"

namespace mp3 {
namespace {

using std::numbers::pi;

Float4 fourOf(double value) {
    return _mm_set1_ps(float(value));
}

// The long half is a sine over 36 samples. A start block then holds 1 for samples 18 to 23, falls
// along a short sine from 24 to 29 and ends in zeros, so that it overlaps rightly with a short
// block. A stop block is its mirror image: sample 5 takes the value of start sample 30, which is
// 0.
double blockWindow(int blockType, int i) {
    if (blockType == Granule::kStop) return blockWindow(Granule::kStart, 35 - i);
    if (blockType == Granule::kNormal || i < 18) return std::sin(pi / 36 * (i + 0.5));
    return i < 24 ? 1 : i < 30 ? std::sin(pi / 12 * (i - 18 + 0.5)) : 0;
}

// The factors stand ready in all four lanes, from the first sound on.
struct BankTables {
    static const BankTables& get() {
        static const BankTables tables;
        return tables;
    }

    BankTables() {
        for (int k = 0; k < 9; ++k) {
            for (int n = 0; n < 4; ++n) nine[k][n] = fourOf(std::cos(pi / 18 * (2 * n + 1) * k));
            turnCos[k] = fourOf(std::cos(pi / 72 * (2 * k + 1)));
            turnSin[k] = fourOf(std::sin(pi / 72 * (2 * k + 1)));
        }
        // Short blocks get no row here, as shortBlock already contains their window.
        for (int type : {Granule::kNormal, Granule::kStart, Granule::kStop}) {
            for (int i = 0; i < 36; ++i) windows[type][i] = fourOf(blockWindow(type, i));
        }
        for (int i = 0; i < 12; ++i) {
            for (int k = 0; k < 6; ++k) {
                shortBlock[i][k] =
                    fourOf(std::sin(pi / 12 * (i + 0.5)) * std::cos(pi / 24 * (2 * i + 7) * (2 * k + 1)));
            }
        }
        // Each size has its own stretch: 16 to 31 serve the transform of 32 points, 8 to 15 that
        // of 16, down to slot 1 for 2 points.
        for (int half = 1; half < 32; half *= 2) {
            for (int k = 0; k < half; ++k)
                secants[half + k] = fourOf(0.5 / std::cos(pi * (2 * k + 1) / (4 * half)));
        }
        // The table holds only the first half of the window and its middle. The rest is mirrored
        // with its sign turned, except at multiples of 64: 300 is minus entry 212, but 320 is plus
        // entry 192.
        for (int i = 0; i < 512; ++i) {
            const int32_t value =
                i <= 256 ? kSynthesisWindow[i] : kSynthesisWindow[512 - i] * (i % 64 ? -1 : 1);
            synthesis[i / 32][i % 32] = float(value) / 65536;
        }
    }

    Float4 nine[9][4];
    Float4 turnCos[9], turnSin[9];
    Float4 windows[4][36];
    Float4 shortBlock[12][6];  // transform and window in one
    Float4 secants[32];        // for a DCT of N points from N / 2 on
    alignas(16) float synthesis[16][32];
};

// out[n] = sum of in[k] * cos(pi * (2n + 1) * k / 18). Outputs n and 8 - n differ in the sign of the odd k.
inline void transformNine(const BankTables& tables, const Float4* in, Float4* out) {
    for (int n = 0; n < 4; ++n) {
        Float4 even = in[0], odd = in[1] * tables.nine[1][n];
        for (int k = 2; k < 9; ++k) (k % 2 ? odd : even) += in[k] * tables.nine[k][n];
        out[n] = even + odd;
        out[8 - n] = even - odd;
    }
    // For n = 4 the cosines are those of multiples of a quarter turn: 0 for odd k, and 1 and -1 by
    // turns for even k.
    out[4] = in[0] - in[2] + in[4] - in[6] + in[8];
}

// The 36 samples are a DCT-IV of the 18 lines, unfolded. That comes of two 9-point transforms, of the sums
// and of the differences of neighbouring lines, and a rotation of each pair of their results.
void transformLong(const BankTables& tables, const Float4* lines, int blockType, Float4* out) {
    Float4 sums[9] = {lines[0]}, differences[9] = {lines[17]};
    for (int k = 1; k < 9; ++k) {
        sums[k] = lines[2 * k] + lines[2 * k - 1];
        differences[9 - k] = lines[2 * k - 1] - lines[2 * k];
    }
    Float4 cosines[9], sines[9];
    transformNine(tables, sums, cosines);
    transformNine(tables, differences, sines);
    const Float4* window = tables.windows[blockType];
    // Each n gives two of the 18 values, and each value lands in two mirrored places: high in the
    // first half with opposite signs, low in the second with equal ones. For n = 0 these are 8 and
    // 9, then 26 and 27.
    for (int n = 0; n < 9; ++n) {
        const Float4 sine = n % 2 ? -sines[n] : sines[n];
        const Float4 low = cosines[n] * tables.turnCos[n] + sine * tables.turnSin[n];
        const Float4 high = cosines[n] * tables.turnSin[n] - sine * tables.turnCos[n];
        out[8 - n] = high * window[8 - n];
        out[9 + n] = -high * window[9 + n];
        out[26 - n] = -low * window[26 - n];
        out[27 + n] = -low * window[27 + n];
    }
}

void transformShort(const BankTables& tables, const Float4* lines, Float4* out) {
    std::fill_n(out, 36, Float4{});
    for (int window = 0; window < 3; ++window) {
        for (int i = 0; i < 12; ++i) {
            Float4& sample = out[6 + 6 * window + i];
            for (int k = 0; k < 6; ++k) sample += lines[3 * k + window] * tables.shortBlock[i][k];
        }
    }
}

void transform(const BankTables& tables, const Float4* lines, int blockType, Float4* out) {
    return blockType == Granule::kShort ? transformShort(tables, lines, out)
                                        : transformLong(tables, lines, blockType, out);
}

// x[n] becomes the sum of x[k] * cos(pi * (2k + 1) * n / 2N), by Lee's halving.
template <int N>
[[gnu::always_inline]] inline void cosineTransform(const BankTables& tables, Float4* x) {
    if constexpr (N > 1) {
        Float4 even[N / 2], odd[N / 2];
#pragma GCC unroll 16
        for (int k = 0; k < N / 2; ++k) {
            even[k] = x[k] + x[N - 1 - k];
            odd[k] = (x[k] - x[N - 1 - k]) * tables.secants[N / 2 + k];
        }
        cosineTransform<N / 2>(tables, even);
        cosineTransform<N / 2>(tables, odd);
#pragma GCC unroll 16
        for (int k = 0; k < N / 2; ++k) {
            x[2 * k] = even[k];
            // An odd output is the sum of two neighbours, since the secant has divided out 2 cos
            // of the angle between them. The last has no second neighbour: that term would be a
            // cosine of odd quarter turns, which is 0.
            x[2 * k + 1] = k + 1 < N / 2 ? odd[k] + odd[k + 1] : odd[k];
        }
    }
}

// Value i of the 64 that the matrixing gives, out of the 32 of the cosine transform.
[[gnu::always_inline]] inline Float4 unfold(const Float4* x, int i) {
    // Value i is the cosine sum at frequency 16 + i. From 32 on the cosines repeat with their sign
    // turned: i = 20 asks for 36, which is minus 64 - 36 = 28. At 32 itself they are all 0.
    return i < 16 ? x[16 + i] : i == 16 ? Float4{} : i <= 48 ? -x[48 - i] : -x[i - 48];
}

__m128i truncated(Float4 samples) {
    // Limited before the conversion, because a float beyond the range of int32 would become the
    // most negative number and a loud peak would flip its sign.
    return _mm_cvttps_epi32(_mm_max_ps(_mm_min_ps(samples, fourOf(32767)), fourOf(-32767)));
}

}  // namespace

void HybridFilterBank::run(const Spectrum& spectrum, int blockType, int normalSubbands, SubbandSamples& out) {
    const BankTables& tables = BankTables::get();
    for (int subband = 0; subband < kSubbands; subband += 4) {
        Float4 block[36];
        if (subband * kSubbandLines < spectrum.lineCount) {
            // One vector for each line, its lanes four subbands. Rows are read in fours, so two
            // vectors more than the 18 are filled; for the last subband this reads into the spare
            // floats behind the lines.
            Float4 lines[kSubbandRow];
            for (int k = 0; k < kSubbandRow; k += 4) {
                transpose4(reinterpret_cast<float*>(lines + k), 4,
                           spectrum.lines + subband * kSubbandLines + k, kSubbandLines);
            }
            transform(tables, lines, subband + 4 <= normalSubbands ? Granule::kNormal : blockType, block);
            // The limit falls inside this vector, so both transforms are needed. 0xE4 takes lanes
            // 0 and 1 from the normal one and 2 and 3 from the other: with a limit of 2, subbands
            // 0 and 1 are normal.
            if (subband + 2 == normalSubbands) {
                Float4 normal[36];
                transform(tables, lines, Granule::kNormal, normal);
                for (int i = 0; i < 36; ++i) block[i] = _mm_shuffle_ps(normal[i], block[i], 0xE4);
            }
        } else {
            // Even without lines the subbands must go through the overlap below, or the tail of
            // the last granule would be lost.
            std::fill_n(block, 36, Float4{});
        }

        // Every other sample of every other subband changes its sign.
        constexpr Float4 kInversion = {1, -1, 1, -1};
        Float4* const overlap = overlap_[subband / 4];
        for (int i = 0; i < kSubbandLines; i += 2) {
            block[i] += overlap[i];
            block[i + 1] = (block[i + 1] + overlap[i + 1]) * kInversion;
        }
        // Only now, as the loop above still needed the old overlap.
        std::copy_n(block + kSubbandLines, kSubbandLines, overlap);
        for (int i = 0; i < kSubbandRow; i += 4) {
            storeTransposed(&out[subband][i], kSubbandRow, block[i], block[i + 1], block[i + 2],
                            block[i + 3]);
        }
    }
}

void SynthesisFilterBank::run(const SubbandSamples& subbands, int16_t (&out)[kLines]) {
    const BankTables& tables = BankTables::get();
    // The last 15 of the 18 real rows move to the front. Rows 33 and 34 come from the padding of
    // the subband rows and are left behind, to be overwritten.
    std::memcpy(history_, history_ + kSubbandLines, kRemembered * sizeof history_[0]);
    for (int time = 0; time < kSubbandRow; time += 4) {
        Float4 x[kSubbands];
        for (int k = 0; k < kSubbands; ++k) x[k] = load4(&subbands[k][time]);
        cosineTransform<kSubbands>(tables, x);
#pragma GCC unroll 16
        for (int i = 0; i < 64; i += 4) {
            storeTransposed(&history_[kRemembered + time][i], 64, unfold(x, i), unfold(x, i + 1),
                            unfold(x, i + 2), unfold(x, i + 3));
        }
    }
    for (int time = 0; time < kSubbandLines; ++time) {
        Float4 sums[8] = {};
        for (int age = 0; age <= kRemembered; ++age) {
            // Each output sums 16 moments, age 0 being the newest. Odd ages use the upper 32 of
            // their 64 values, even ages the lower. The oldest row for time 0 is history_[0],
            // which is why 15 are remembered.
            const float* values = history_[kRemembered + time - age] + age % 2 * 32;
#pragma GCC unroll 8
            for (int j = 0; j < 8; ++j) {
                sums[j] += _mm_load_ps(values + 4 * j) * _mm_load_ps(tables.synthesis[age] + 4 * j);
            }
        }
#pragma GCC unroll 4
        for (int j = 0; j < 8; j += 2) {
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 32 * time + 4 * j),
                             _mm_packs_epi32(truncated(sums[j]), truncated(sums[j + 1])));
        }
    }
}

}  // namespace mp3
