/*
 * Computes prediction, weighting, residuals and edge filtering one sample at a time and gathers
 * the functions in constant tables. A predicted luma sample comes from `quarterSample`, which
 * averages results of `halfSample`, which in turn filters with `sixTap`. Edges and transforms are
 * left to the shared templates, with strides and strengths prepared here. Only the residual
 * functions are also built for 16-bit samples.
 */
#include <utility>

#include "media/h264/kernels/edge_filter.h"
#include "media/h264/kernels/residual.h"
#include "media/h264/kernels/tables.h"

// The kernels sample by sample: what the vector sets are compared with.

namespace {

uint8_t clip8(int value) {
    return h264Clip<uint8_t>(value, 255);
}

// The half sample behind position 0 of a line, times 32.
template <class Line>
int sixTap(Line at) {
    // The weights add up to 32, so a flat line of 100 gives 3200. Samples from two before to three
    // behind the position are read.
    return at(-2) + at(3) - 5 * (at(-1) + at(2)) + 20 * (at(0) + at(1));
}

// The sample at (x, y) in halves of samples from `from`.
int halfSample(const uint8_t* from, ptrdiff_t stride, int x, int y) {
    from += y / 2 * stride + x / 2;
    auto across = [&](int row) { return sixTap([&](int i) { return from[row * stride + i]; }); };
    // In the centre the sums of six rows are filtered again without rounding in between. The
    // factor is then 32 * 32 = 1024, hence the shift by 10.
    if (x % 2 && y % 2) return clip8((sixTap(across) + 512) >> 10);
    if (x % 2) return clip8((across(0) + 16) >> 5);
    if (y % 2) return clip8((sixTap([&](int i) { return from[i * stride]; }) + 16) >> 5);
    return *from;
}

// Quarter samples are the mean of the two nearest whole or half samples; on the diagonals, of the two nearest
// that are half samples in one direction only.
int quarterSample(const uint8_t* from, ptrdiff_t stride, int x, int y) {
    auto at = [&](int halvesX, int halvesY) { return halfSample(from, stride, halvesX, halvesY); };
    // For x = 3, y = 1 these are the half sample between columns in row 0 and the one between rows
    // in column 1.
    if (x % 2 && y % 2) return (at(1, y - 1) + at(x - 1, 1) + 1) >> 1;
    // For x = 1, y = 2 the two are (0, 1) and (1, 1) in halves: the half sample below the origin
    // and the centre.
    if (x % 2 || y % 2) return (at(x / 2, y / 2) + at((x + 1) / 2, (y + 1) / 2) + 1) >> 1;
    return at(x / 2, y / 2);
}

template <int kWidth, int kX, int kY>
void luma(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride, int height) {
    for (; height--; to += toStride, from += fromStride) {
        for (int x = 0; x < kWidth; x++) to[x] = uint8_t(quarterSample(from + x, fromStride, kX, kY));
    }
}

template <int kWidth>
void chroma(H264ChromaPair<uint8_t> to, ptrdiff_t toStride, H264ChromaPair<const uint8_t> from,
            ptrdiff_t fromStride, int height, int x, int y) {
    auto sample = [&](const uint8_t* at) {
        // x and y count eighths, and the four weights add up to 64. The right and lower neighbours
        // are read even when their weight is 0, so they must exist.
        int upper = (8 - x) * at[0] + x * at[1], lower = (8 - x) * at[fromStride] + x * at[fromStride + 1];
        return uint8_t(((8 - y) * upper + y * lower + 32) >> 6);
    };
    for (int row = 0; row < height; row++) {
        for (int i = 0; i < kWidth; i++) {
            to.cb[row * toStride + i] = sample(from.cb + row * fromStride + i);
            to.cr[row * toStride + i] = sample(from.cr + row * fromStride + i);
        }
    }
}

template <int kWidth>
void weight(uint8_t* to, ptrdiff_t toStride, int height, int shift, int weight, int offset) {
    // Shifting 1 up and then down by one gives half of the divisor, and 0 for a shift of 0, where
    // shifting by `shift - 1` would be undefined.
    for (; height--; to += toStride) {
        for (int x = 0; x < kWidth; x++)
            to[x] = clip8(((to[x] * weight + (1 << shift >> 1)) >> shift) + offset);
    }
}

template <int kWidth>
void biWeight(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride, int height,
              int shift, int weight0, int weight1, int offset) {
    // The shift is one more than given because two predictions are summed: weights of 32 and 32
    // with shift 5 give (32a + 32b + 32) >> 6, the rounded mean.
    for (; height--; to += toStride, from += fromStride) {
        for (int x = 0; x < kWidth; x++)
            to[x] = clip8(((to[x] * weight0 + from[x] * weight1 + (1 << shift)) >> (shift + 1)) + offset);
    }
}

template <int kWidth>
void blend(uint8_t* to, ptrdiff_t toStride, const uint8_t* from, ptrdiff_t fromStride, int height,
           int share) {
    // `share` is the part of `from` in 64ths; `to` gets the rest.
    biWeight<kWidth>(to, toStride, from, fromStride, height, 5, 64 - share, share, 0);
}

#include "media/h264/kernels/inter_slots.inc"

template <class Sample, int kSize>
void addBlock(Sample* to, ptrdiff_t stride, int32_t* c, int most) {
    // All rows must be done before the columns, since each column takes a value from every row.
    for (int y = 0; y < kSize; y++) h264Transform<kSize>(c + y * kSize, 1);
    for (int x = 0; x < kSize; x++) h264Transform<kSize>(c + x, kSize);
    for (int y = 0; y < kSize; y++) {
        for (int x = 0; x < kSize; x++) {
            Sample& sample = to[y * stride + x];
            // Each coefficient is set to 0 as it is read, so the block is left empty. `most` is
            // the largest sample, which depends on the bit depth.
            sample = h264Clip<Sample>(sample + ((std::exchange(c[y * kSize + x], 0) + 32) >> 6), most);
        }
    }
}

template <class Sample>
void addPair(Sample* to, ptrdiff_t stride, int32_t* c, int most) {
    addBlock<Sample, 4>(to, stride, c, most);
    // The second block lies four samples to the right, and its 16 coefficients follow those of the
    // first.
    addBlock<Sample, 4>(to + 4, stride, c + 16, most);
}

template <class Sample>
constexpr H264ResidualKernels<Sample> kResidual = {addBlock<Sample, 4>, addPair<Sample>, addBlock<Sample, 8>,
                                                   addPair<Sample>};

template <bool kIsHorizontal>
void lumaEdge(uint8_t* q, ptrdiff_t stride, uint32_t strengths, const H264EdgeThresholds& limits) {
    ptrdiff_t across = kIsHorizontal ? stride : 1, along = kIsHorizontal ? 1 : stride;
    for (; strengths; strengths >>= 8, q += 4 * along) {
        if (strengths & 255) h264FilterLuma(q, across, along, 4, strengths & 255, limits);
    }
}

template <bool kIsHorizontal>
void chromaEdge(H264ChromaPair<uint8_t> q, ptrdiff_t stride, uint32_t strengths, const H264EdgeThresholds& cb,
                const H264EdgeThresholds& cr) {
    ptrdiff_t across = kIsHorizontal ? stride : 1, along = kIsHorizontal ? 1 : stride;
    // One strength covers two chroma lines, and the same offset serves both planes.
    for (ptrdiff_t at = 0; strengths; strengths >>= 8, at += 2 * along) {
        if (!(strengths & 255)) continue;
        h264FilterChroma(q.cb + at, across, along, 2, strengths & 255, cb);
        h264FilterChroma(q.cr + at, across, along, 2, strengths & 255, cr);
    }
}

}  // namespace

// In each pair of edge filters the first works across a vertical edge, with neighbours one sample
// apart, and the second across a horizontal one, with neighbours one stride apart.
constinit const H264Kernels h264KernelsScalar = {
    interSlots(),
    kResidual<uint8_t>,
    {{lumaEdge<false>, lumaEdge<true>}, {chromaEdge<false>, chromaEdge<true>}}};

// One table serves all depths above 8 bits, because the largest sample is passed with each call.
constinit const H264ResidualKernels<uint16_t> h264DeepResidualKernels = kResidual<uint16_t>;
