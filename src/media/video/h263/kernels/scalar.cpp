/*
 * Works on samples one at a time: transforms, half-pixel prediction and sums of differences. Both
 * directions of the transform run one line routine twice, over rows and over columns, and differ
 * in the order of the passes and in how the weights are indexed. The functions keep no state
 * between calls.
 */
#include "media/video/common/lines_scalar.inc"
#include "media/video/h263/kernels/kernels.h"

namespace h263 {
namespace {

int weight(int frequency, int sample) {
    if (sample < 4) return kBasis[frequency][sample];
    return frequency & 1 ? -kBasis[frequency][7 - sample] : kBasis[frequency][7 - sample];
}

// Transforms every line of a block. `step` leads along a line: 1 for rows, 8 for columns.
template <bool kInverse>
void transformLines(int16_t* block, int step, int shift) {
    for (int line = 0; line < 8; line++) {
        int16_t* const values = block + line * (8 / step);
        // The line is transformed in place, so all its sums must be complete before the first
        // value is written.
        int sums[8] = {};
        for (int to = 0; to < 8; to++) {
            for (int from = 0; from < 8; from++) {
                sums[to] += values[from * step] * (kInverse ? weight(from, to) : weight(to, from));
            }
        }
        for (int to = 0; to < 8; to++) {
            // Half the divisor is added to round to nearest. A flat difference of 5 becomes 160
            // and then a first coefficient of 40; the inverse leads back through 160 to 5.
            values[to * step] =
                int16_t(std::clamp((sums[to] + (1 << (shift - 1))) >> shift, INT16_MIN, INT16_MAX));
        }
    }
}

template <bool kAdd>
void inverse(uint8_t* to, ptrdiff_t stride, int16_t* coefficients) {
    transformLines<true>(coefficients, 8, kFirstPassShift);
    transformLines<true>(coefficients, 1, kSecondPassShift);
    for (int y = 0; y < 8; y++, to += stride) {
        for (int x = 0; x < 8; x++) to[x] = clampToByte(coefficients[8 * y + x] + (kAdd ? to[x] : 0));
    }
    // The decoder writes only coded coefficients and relies on zeros elsewhere.
    std::fill_n(coefficients, 64, 0);
}

void forward(int16_t* coefficients, const uint8_t* source, ptrdiff_t sourceStride, const uint8_t* prediction,
             ptrdiff_t predictionStride) {
    for (int y = 0; y < 8; y++, source += sourceStride, prediction += predictionStride) {
        for (int x = 0; x < 8; x++) coefficients[8 * y + x] = int16_t(source[x] - prediction[x]);
    }
    transformLines<false>(coefficients, 1, kFirstPassShift);
    transformLines<false>(coefficients, 8, kSecondPassShift);
}

template <int kSide, int kRight, int kDown>
void predict(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride) {
    for (int y = 0; y < kSide; y++, to += toStride, from += fromStride) {
        const uint8_t* below = from + kDown * fromStride;
        for (int x = 0; x < kSide; x++) {
            // Without a half step one sample counts four times and stays as it is; with one, 10
            // and 13 give (46 + 2) >> 2 = 12.
            to[x] = uint8_t((from[x] + from[x + kRight] + below[x] + below[x + kRight] + 2) >> 2);
        }
    }
}

template <int kSide>
int sumOfDifferences(const uint8_t* a, ptrdiff_t aStride, const uint8_t* b, ptrdiff_t bStride) {
    int sum = 0;
    for (int y = 0; y < kSide; y++, a += aStride, b += bStride) {
        for (int x = 0; x < kSide; x++) sum += std::abs(a[x] - b[x]);
    }
    return sum;
}

}  // namespace
}  // namespace h263

#include "media/video/h263/kernels/slots.inc"

constinit const h263::Kernels h263::kScalarKernels = kKernels;

const h263::Kernels& h263::kernels() {
    return chosenKernels(kScalarKernels, kSse2Kernels, kAvx2Kernels);
}
