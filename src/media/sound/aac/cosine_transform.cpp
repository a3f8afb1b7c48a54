/*
 * Computes the transform of kSize real values as a complex Fourier transform of half that length,
 * held in kSize / 8 vectors. cosineTransform packs the input into `values`, fourier goes from
 * there into `byLane` for all four lanes at once, and the joined result lands in `values` again.
 * The output is written only after the last input has been read, so one array can serve for both.
 * The angles for a size are worked out at its first call and kept.
 */
#include "media/sound/aac/cosine_transform.h"

#include <numbers>

#include "media/sound/aac/complex_lanes.h"

// The input is packed into half as many complex numbers, which are turned, Fourier transformed and turned
// again. Each lane of the vectors first transforms every fourth number by itself; a last step joins the four
// lanes.

namespace aac {
namespace {

template <int kSize>
struct Turns {
    static constexpr int kVectors = kSize / 8;

    // Packed number n sits in lane n % 4 of vector n / 4, hence 4 * i + lane. The step in `roots`
    // is -2 * pi / kVectors, which suits the numbers of one lane; `joining` makes up for each lane
    // starting `lane` numbers later.
    Turns() {
        constexpr double kStep = -std::numbers::pi / kSize;
        for (int i = 0; i < kVectors; i++) {
            for (int lane = 0; lane < 4; lane++) {
                before[i].setLane(lane, 1, kStep * (4 * i + lane + 0.25));
                roots[i].setLane(lane, 1, kStep * 16 * i);
                joining[i].setLane(lane, 1, kStep * 4 * i * lane);
                behind[i].setLane(lane, 1, kStep * (4 * i + lane));
            }
        }
    }

    Complex4 before[kVectors], roots[kVectors], joining[kVectors], behind[kVectors];
};

[[gnu::always_inline]] inline void butterfly(Complex4* to, int stride, Complex4 a, Complex4 b, Complex4 c,
                                             Complex4 d) {
    const Complex4 evenSum = a + c, evenDifference = a - c, oddSum = b + d;
    // This is b - d times -i, got by swapping the parts. The four inputs are copies, so the
    // outputs may go where they came from.
    const Complex4 oddTurned = {b.im - d.im, d.re - b.re};
    to[0] = evenSum + oddSum;
    to[stride] = evenDifference + oddTurned;
    to[2 * stride] = evenSum - oddSum;
    to[3 * stride] = evenDifference - oddTurned;
}

// Of every kStride-th input; `roots` has kCount * kStride roots of unity.
template <int kCount, int kStride>
inline void fourier(Complex4* __restrict to, const Complex4* __restrict from,
                    const Complex4* __restrict roots) {
    if constexpr (kCount == 1) {
        to[0] = from[0];
    } else if constexpr (kCount == 2) {
        to[0] = from[0] + from[kStride];
        to[1] = from[0] - from[kStride];
    } else {
        constexpr int kQuarter = kCount / 4;
        for (int i = 0; i < 4; i++)
            fourier<kQuarter, 4 * kStride>(to + i * kQuarter, from + i * kStride, roots);
        butterfly(to, kQuarter, to[0], to[kQuarter], to[2 * kQuarter], to[3 * kQuarter]);
        // The roots for k = 0 are all 1, so that butterfly needed no turning.
        for (int k = 1; k < kQuarter; k++) {
            const auto turned = [&](int i) { return to[k + i * kQuarter] * roots[i * k * kStride]; };
            butterfly(to + k, kQuarter, to[k], turned(1), turned(2), turned(3));
        }
    }
}

}  // namespace

template <int kSize>
[[gnu::flatten]] void cosineTransform(const float* input, float* output) {
    constexpr int kVectors = Turns<kSize>::kVectors;
    static const Turns<kSize> turns;
    Complex4 values[kVectors], byLane[kVectors];

    for (int i = 0; i < kVectors; i++) {  // the even inputs upwards, the odd ones downwards
        // Number n becomes input[2n] + i * input[kSize - 1 - 2n]: for kSize 32, number 5 takes
        // inputs 10 and 21.
        const float *const low = input + 8 * i, *const high = input + kSize - 8 - 8 * i;
        const Complex4 packed = {_mm_shuffle_ps(load4(low), load4(low + 4), _MM_SHUFFLE(2, 0, 2, 0)),
                                 _mm_shuffle_ps(load4(high + 4), load4(high), _MM_SHUFFLE(1, 3, 1, 3))};
        values[i] = packed * turns.before[i];
    }

    fourier<kVectors, 1>(byLane, values, turns.roots);
    // Four vectors go at a time, so kSize can't be below 32. The transposition puts four
    // neighbouring results of one lane into one vector, ready for a butterfly across the lanes.
    for (int i = 0; i < kVectors; i += 4) {
        Complex4 four[4];
        for (int j = 0; j < 4; j++) four[j] = byLane[i + j] * turns.joining[i + j];
        _MM_TRANSPOSE4_PS(four[0].re, four[1].re, four[2].re, four[3].re);
        _MM_TRANSPOSE4_PS(four[0].im, four[1].im, four[2].im, four[3].im);
        butterfly(values + i / 4, kVectors / 4, four[0], four[1], four[2], four[3]);
    }

    const auto unpack = [output](int i, Float4 even, Float4 oddDownwards) {
        const Float4 odd = -reversed(oddDownwards);
        store4(output + 8 * i, _mm_unpacklo_ps(even, odd));
        store4(output + 8 * i + 4, _mm_unpackhi_ps(even, odd));
    };
    // Output 2k is the real part of number k, and output 2k + 1 the negated imaginary part of
    // number kSize / 2 - 1 - k, so each step needs a vector from either end.
    for (int i = 0, mirror = kVectors - 1; i < mirror; i++, mirror--) {
        const Complex4 low = values[i] * turns.behind[i], high = values[mirror] * turns.behind[mirror];
        unpack(i, low.re, high.im);
        unpack(mirror, high.re, low.im);
    }
}

template void cosineTransform<32>(const float*, float*);
template void cosineTransform<64>(const float*, float*);
template void cosineTransform<128>(const float*, float*);
template void cosineTransform<1024>(const float*, float*);

}  // namespace aac
