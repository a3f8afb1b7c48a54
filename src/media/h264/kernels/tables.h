#pragma once

#include <cstddef>
#include <cstdint>

// The kernels that work on 8-bit samples, in three sets that give the same results: scalar.cpp has the
// standard's formulas, sse2.cpp and avx2.cpp are both made of the files *_vector.inc. Strides count samples.

// Kernels may read so many bytes behind the last sample that they need of a row.
constexpr int kH264RowSpare = 16;

// The same place in both chroma planes, which have one stride.
template <class Byte>
struct H264ChromaPair {
    Byte *cb, *cr;
};

// Width slots: 0 is 16, 1 is 8, 2 is 4, 3 is 2; of `chroma`, half of that. Heights are even.
struct H264InterKernels {
    // By width and yFraction * 4 + xFraction, in quarter samples. Reads 2 samples before and 3 behind the
    // block in both directions.
    using Luma = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                          int height);
    Luma luma[3][16];
    // Fractions in eighth samples. Reads one column and row behind the block.
    using Chroma = void (*)(H264ChromaPair<uint8_t> to, ptrdiff_t toStride,
                            H264ChromaPair<const uint8_t> from, ptrdiff_t fromStride, int height,
                            int xFraction, int yFraction);
    Chroma chroma[3];

    // to = (to * (64 - share) + from * share + 32) >> 6, with a share from -64 to 128.
    using Blend = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                           int height, int share);
    Blend blend[4];
    // to = ((to * weight + 2^(shift - 1)) >> shift) + offset; shift 0 does not round.
    using Weight = void (*)(uint8_t* to, ptrdiff_t toStride, int height, int shift, int weight, int offset);
    Weight weight[4];
    // to = ((to * weight0 + from * weight1 + 2^shift) >> (shift + 1)) + offset.
    using BiWeight = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                              int height, int shift, int weight0, int weight1, int offset);
    BiWeight biWeight[4];
};

// Inverse transforms that add their result to the prediction and clear the coefficients, which are aligned to
// 32 bytes. `most` is the largest sample value. A pair is two 4x4 blocks side by side.
template <class Sample>
struct H264ResidualKernels {
    using Add = void (*)(Sample* to, ptrdiff_t stride, int32_t* coefficients, int most);
    Add block4x4, pair4x4, block8x8;
    Add pairOfDcs;  // each block has only its first coefficient
};

struct H264EdgeThresholds {
    int16_t alpha, beta;
    int16_t clipping[4];  // tC0 by strength 1 to 3; -1 for strength 0
    int16_t most;         // largest sample value
};

// The filters of a whole edge; `q` is the first sample behind it. `strengths` has a byte for each quarter of
// the edge, the first one lowest: either all are 4, or none. The filters may read and write four samples on
// each side of the edge, of chroma two. Slots: the edge is vertical, horizontal.
struct H264EdgeKernels {
    using Luma = void (*)(uint8_t* q, ptrdiff_t stride, uint32_t strengths, const H264EdgeThresholds&);
    Luma luma[2];  // 16 lines
    using Chroma = void (*)(H264ChromaPair<uint8_t> q, ptrdiff_t stride, uint32_t strengths,
                            const H264EdgeThresholds& cb, const H264EdgeThresholds& cr);
    Chroma chroma[2];  // 8 lines
};

struct H264Kernels {
    H264InterKernels inter;
    H264ResidualKernels<uint8_t> residual;
    H264EdgeKernels edge;
};

extern const H264Kernels h264KernelsScalar, h264KernelsSse2, h264KernelsAvx2;
const H264Kernels& h264Kernels();  // by kernelSet()

extern const H264ResidualKernels<uint16_t> h264DeepResidualKernels;  // samples of more than 8 bits
