#pragma once

#include <cstddef>
#include <cstdint>

// The work on samples, in three sets that give the same results: scalar.cpp has the formulas, sse2.cpp and
// avx2.cpp are both made of vector.inc. Blocks are 8 x 8 and coefficients stand in raster order.

namespace h263 {

// The transform is the Loeffler-Ligtenberg-Moschytz one with 13-bit constants, multiplied out: by frequency,
// the weights of the first four samples. The other four mirror them, negated for odd frequencies. Two extra
// bits stay between the passes, where values are held to 16 bits; no picture comes near that.
inline constexpr short kBasis[8][4] = {{8192, 8192, 8192, 8192},     {11363, 9633, 6437, 2260},
                                       {10703, 4433, -4433, -10703}, {9633, -2259, -11362, -6436},
                                       {8192, -8192, -8192, 8192},   {6437, -11362, 2261, 9633},
                                       {4433, -10704, 10704, -4433}, {2260, -6436, 9633, -11363}};
constexpr int kFirstPassShift = 11, kSecondPassShift = 18;

struct Kernels {
    // Columns first. The coefficients are left 0.
    using Inverse = void (*)(uint8_t* to, ptrdiff_t stride, int16_t* coefficients);
    Inverse putInverse, addInverse;
    void (*addToBlock)(uint8_t* to, ptrdiff_t stride, int value);
    // Of source less prediction; rows first.
    void (*forward)(int16_t* coefficients, const uint8_t* source, ptrdiff_t sourceStride,
                    const uint8_t* prediction, ptrdiff_t predictionStride);

    // The first index of these is 0 for a block and 1 for the luma of a macroblock.
    using Predict = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride);
    Predict predict[2][4];  // then by 2 * half a pixel down + half a pixel right
    using Difference = int (*)(const uint8_t* a, ptrdiff_t aStride, const uint8_t* b, ptrdiff_t bStride);
    Difference sumOfDifferences[2];

    // `q` is the first sample behind the edge; `length` is 8 or 16.
    using Deblock = void (*)(uint8_t* q, ptrdiff_t stride, int length, int strength);
    Deblock deblockHorizontalEdge, deblockVerticalEdge;
};

extern const Kernels kScalarKernels, kSse2Kernels, kAvx2Kernels;
const Kernels& kernels();  // by kernelSet()

}  // namespace h263
