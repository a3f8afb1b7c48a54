/*
 * Supplies the edge filters in plain C++ and picks the set of kernels for the processor. The
 * thresholds made here from two indexes and the bit depth are what the kernels get as their
 * limits. A kernel covers one edge in four segments, each with its own strength, and leaves a
 * segment of strength 0 untouched.
 */
#include "media/h264/deblock/edge_filter.h"

#include "media/video/common/kernels.h"

namespace {

constexpr uint8_t kAlpha[52] = {0,  0,  0,  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,
                                0,  0,  0,  4,   4,   5,   6,   7,   8,   9,   10,  12,  13,
                                15, 17, 20, 22,  25,  28,  32,  36,  40,  45,  50,  56,  63,
                                71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};

constexpr uint8_t kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0, 2,  2,
                               2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9, 10, 10,
                               11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};

// By index and strength 1 to 3; all 0 below 17.
constexpr uint8_t kClipping[35][3] = {
    {0, 0, 1},  {0, 0, 1},   {0, 0, 1},   {0, 0, 1},   {0, 1, 1},    {0, 1, 1},    {1, 1, 1},
    {1, 1, 1},  {1, 1, 1},   {1, 1, 1},   {1, 1, 2},   {1, 1, 2},    {1, 1, 2},    {1, 1, 2},
    {1, 2, 3},  {1, 2, 3},   {2, 2, 3},   {2, 2, 4},   {2, 3, 4},    {2, 3, 4},    {3, 3, 5},
    {3, 4, 6},  {3, 4, 6},   {4, 5, 7},   {4, 5, 8},   {4, 6, 9},    {5, 7, 10},   {6, 8, 11},
    {6, 8, 13}, {7, 10, 14}, {8, 11, 16}, {9, 12, 18}, {10, 13, 20}, {11, 15, 23}, {13, 17, 25}};

// `across` steps over the edge and `along` follows it, so one body serves both directions: a
// horizontal edge has its neighbours a stride apart, a vertical one 1 apart. Each strength covers
// 4 samples here and 2 in `chroma`.
template <bool kIsHorizontal>
void luma(uint8_t* q, ptrdiff_t stride, const uint8_t strengths[4], const H264EdgeThresholds& limits) {
    ptrdiff_t across = kIsHorizontal ? stride : 1, along = kIsHorizontal ? 1 : stride;
    for (int i = 0; i < 4; i++) {
        if (strengths[i]) h264FilterLuma(q + i * 4 * along, across, along, 4, strengths[i], limits);
    }
}

template <bool kIsHorizontal>
void chroma(uint8_t* q, ptrdiff_t stride, const uint8_t strengths[4], const H264EdgeThresholds& limits) {
    ptrdiff_t across = kIsHorizontal ? stride : 1, along = kIsHorizontal ? 1 : stride;
    for (int i = 0; i < 4; i++) {
        if (strengths[i]) h264FilterChroma(q + i * 2 * along, across, along, 2, strengths[i], limits);
    }
}

}  // namespace

constinit const H264EdgeKernels h264EdgeKernelsScalar = {{luma<false>, luma<true>},
                                                         {chroma<false>, chroma<true>}};

const H264EdgeKernels& h264EdgeKernels() {
    switch (kernelSet()) {
        case KernelSet::Scalar:
            return h264EdgeKernelsScalar;
        case KernelSet::Sse2:
            return h264EdgeKernelsSse2;
        case KernelSet::Avx2:
            return h264EdgeKernelsAvx2;
    }
    __builtin_unreachable();
}

// The tables are for 8 bits and grow with the depth, which must be at least 8. With both indexes
// 30 and 10 bits the factor is 4: alpha 25 * 4 = 100, beta 8 * 4 = 32, clipping 4, 4, 8, and the
// largest sample is 1023.
H264EdgeThresholds h264EdgeThresholds(int indexA, int indexB, unsigned bitDepth) {
    indexA = std::clamp(indexA, 0, 51);
    indexB = std::clamp(indexB, 0, 51);
    int factor = 1 << (bitDepth - 8);
    H264EdgeThresholds limits{kAlpha[indexA] * factor, kBeta[indexB] * factor, {}, (1 << bitDepth) - 1};
    // Entry 0 stays 0, as do all entries when indexA is below 17, where kClipping has no row.
    for (int strength = 1; strength < 4 && indexA >= 17; strength++)
        limits.clipping[strength] = kClipping[indexA - 17][strength - 1] * factor;
    return limits;
}
