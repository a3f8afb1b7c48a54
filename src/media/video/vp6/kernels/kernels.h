#pragma once

#include <cstddef>
#include <cstdint>

// The work on samples, in three sets that give the same results. The formulas that run along lines stand
// once, in the files *_formulas.inc; scalar.cpp applies them to single samples, and vector.inc, of which
// sse2.cpp and avx2.cpp are made, to eight at a time. Blocks are 8 x 8.

namespace vp6 {

// What prediction fetches when it smooths the reference: a block with two samples around it.
struct alignas(16) FetchArea {
    static constexpr int kMargin = 2, kUsedSide = 12, kStride = 16;

    uint8_t samples[kStride * kStride] = {};
};

// How much the four samples on each side of an edge differ among themselves, summed along the edge.
struct EdgeActivity {
    int before, behind;
};

struct SmoothingLimits {
    int activity, step;  // below both, an edge is smoothed over eight samples
    int weak;            // else over two, by at most this
};

struct RingingWeights {
    int threshold, most, sharpening;
    int doubling;  // 1: differences count twice
};

struct Kernels {
    // Of 64 coefficients that stand column by column and are left 0. `put` adds them to 128.
    using Inverse = void (*)(uint8_t* to, ptrdiff_t stride, int16_t* coefficients);
    Inverse putInverse, addInverse;
    void (*addToBlock)(uint8_t* to, ptrdiff_t stride, int value);

    // Across first, then down; each pass rounds to bytes. `from` is the sample at or before the true place.
    void (*bilinear)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride, int xEighths,
                     int yEighths);
    void (*bicubic)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                    const int16_t* xTaps, const int16_t* yTaps);   // null: no pass
    unsigned (*variance)(const uint8_t* block, ptrdiff_t stride);  // of its even rows and columns
    // `from` is the block. The edges lie so many samples into it; at 0 they are left alone.
    void (*fetchSmoothed)(FetchArea& to, const uint8_t* from, ptrdiff_t stride, int xEdge, int yEdge,
                          int limit);

    // ---- Post-processing. `q` is the first sample behind an edge, which is 8 long.

    using Deblock = void (*)(uint8_t* q, ptrdiff_t stride, int limit);
    Deblock deblockHorizontalEdge, deblockVerticalEdge;
    // A horizontal edge. Reads five rows on each side of `from` and writes four on each side of `q`; those
    // that it does not change come from `kept`. Any of the three may be the same.
    EdgeActivity (*smoothEdge)(uint8_t* q, const uint8_t* from, const uint8_t* kept, ptrdiff_t stride,
                               const SmoothingLimits& limits);
    void (*transposeBlock)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride);
    // Draws each sample towards those of its four neighbours that are like it.
    void (*dering)(uint8_t* block, ptrdiff_t stride, const RingingWeights& weights);
    void (*addNoise)(uint8_t* row, const int8_t* noise, int count);  // a multiple of 16
};

extern const Kernels kScalarKernels, kSse2Kernels, kAvx2Kernels;
const Kernels& kernels();  // by kernelSet()

// The cosines of k * pi / 16, times 65536.
constexpr int kCosines[8] = {65536, 64277, 60547, 54491, 46341, 36410, 25080, 12785};

// What the inverse transform makes of a DC alone, in every sample.
inline int inverseOfDc(int16_t dc) {
    return (((dc * kCosines[4] >> 16) * kCosines[4] >> 16) + 8) >> 4;
}

}  // namespace vp6
