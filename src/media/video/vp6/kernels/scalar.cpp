/*
 * The kernels for one sample at a time. Transforms, prediction filters and block helpers stand
 * here, while formulas shared with the vector sets are included and work on the Line type. The
 * table at the end gathers them, and kernels() picks one of the three sets.
 */
#include <cstring>

#include "media/video/common/lines_scalar.inc"
#include "media/video/vp6/kernels/kernels.h"

namespace vp6 {
namespace {

template <int kIndex>
Line timesCosine(Line line) {
    // Cutting the line to 16 bits keeps the product within 32. With index 4, 100 becomes 100 *
    // 46341 >> 16 = 70.
    return int16_t(line) * kCosines[kIndex] >> 16;
}

#include "media/video/vp6/kernels/decoding_formulas.inc"

template <bool kAdd>
void inverse(uint8_t* to, ptrdiff_t stride, int16_t* coefficients) {
    Line columns[8][8];
    for (int y = 0; y < 8; y++) {
        Line row[8];
        // The coefficients stand column by column, so this gathers row y. The rows are transformed
        // first, then the columns.
        for (int x = 0; x < 8; x++) row[x] = coefficients[8 * x + y];
        inversePass(row);
        for (int x = 0; x < 8; x++) columns[x][y] = row[x];
    }
    for (int x = 0; x < 8; x++) {
        inversePass(columns[x]);
        for (int y = 0; y < 8; y++) {
            uint8_t& sample = to[y * stride + x];
            sample = clampToByte((kAdd ? sample : 128) + (int16_t(columns[x][y] + 8) >> 4));
        }
    }
    // The token readers store only values that are not zero, so old coefficients would otherwise
    // leak into a later block.
    std::fill_n(coefficients, 64, 0);
}

void bicubic(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride, const int16_t* xTaps,
             const int16_t* yTaps) {
    const auto filtered = [](const uint8_t* at, ptrdiff_t step, const int16_t* taps) {
        if (!taps) return *at;
        int sum = 64;
        for (int i = 0; i < 4; i++) sum += taps[i] * at[(i - 1) * step];
        return clampToByte(sum >> 7);
    };
    // The taps reach one sample back and two ahead, so the pass down needs eleven rows: one above
    // the block and two below it. They are read even when yTaps is null.
    uint8_t across[11 * 8];
    for (int i = 0; i < 11 * 8; i++) across[i] = filtered(from + (i / 8 - 1) * fromStride + i % 8, 1, xTaps);
    for (int i = 0; i < 64; i++) to[i / 8 * toStride + i % 8] = filtered(across + 8 + i, 8, yTaps);
}

void bilinear(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride, int xEighths,
              int yEighths) {
    // The weights add up to 128: 3 eighths give 80 and 48. At 0 eighths the pass returns the
    // sample unchanged.
    const int16_t xTaps[] = {0, int16_t(128 - 16 * xEighths), int16_t(16 * xEighths), 0};
    const int16_t yTaps[] = {0, int16_t(128 - 16 * yEighths), int16_t(16 * yEighths), 0};
    bicubic(to, toStride, from, fromStride, xTaps, yTaps);
}

unsigned variance(const uint8_t* block, ptrdiff_t stride) {
    unsigned sum = 0, squares = 0;
    for (int y = 0; y < 8; y += 2) {
        for (int x = 0; x < 8; x += 2) {
            const unsigned sample = block[y * stride + x];
            sum += sample;
            squares += sample * sample;
        }
    }
    // For 16 samples this is the variance, rounded down: eight of 0 and eight of 4 give (16 * 128
    // - 32 * 32) >> 8 = 4.
    return (16 * squares - sum * sum) >> 8;
}

void transposeBlock(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride) {
    // The two blocks must not overlap, as samples would be overwritten before they are read.
    for (int i = 0; i < 64; i++) to[i / 8 * toStride + i % 8] = from[i % 8 * fromStride + i / 8];
}

void addNoise(uint8_t* row, const int8_t* noise, int count) {
    for (int x = 0; x < count; x++) row[x] = clampToByte(row[x] + noise[x]);
}

#include "media/video/vp6/kernels/post_formulas.inc"

}  // namespace

constinit const Kernels kScalarKernels = kKernels;

const Kernels& kernels() {
    return chosenKernels(kScalarKernels, kSse2Kernels, kAvx2Kernels);
}

}  // namespace vp6
