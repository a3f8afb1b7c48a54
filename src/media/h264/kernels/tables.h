#pragma once

#include <cstddef>
#include <cstdint>

// Sample kernels of inter prediction (8 bits). Strides are in bytes. Width slots: 0 is 16 (chroma 8), 1 is 8
// (4), 2 is 4 (2). Sources must be readable 2 samples before and 3 behind the block in both directions for
// luma, and one column and row behind it for chroma.

struct H264InterKernels {
    // luma[width][yFraction * 4 + xFraction], fractions in quarter samples.
    using Luma = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                          int height);
    Luma luma[3][16];
    // Fractions in eighth samples.
    using Chroma = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                            int height, int xFraction, int yFraction);
    Chroma chroma[3];

    // to = (to + from + 1) >> 1. Width slots of these three: 0 is 16, 1 is 8, 2 is 4, 3 is 2.
    using Average = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                             int height);
    Average average[4];
    // to = weighted `to`, one reference: ((to * weight + 2^(shift - 1)) >> shift) + offset; shift 0 does not
    // round.
    using Weight = void (*)(uint8_t* to, ptrdiff_t toStride, int height, int shift, int weight, int offset);
    Weight weight[4];
    // to = ((to * weight0 + from * weight1 + 2^shift) >> (shift + 1)) + offset, where offset = (o0 + o1 + 1)
    // >> 1.
    using BiWeight = void (*)(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride,
                              int height, int shift, int weight0, int weight1, int offset);
    BiWeight biWeight[4];
};

extern const H264InterKernels h264InterKernelsScalar, h264InterKernelsSse2, h264InterKernelsAvx2;
const H264InterKernels& h264InterKernels();  // by kernelSet()
