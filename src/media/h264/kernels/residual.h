#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

// The steps of the inverse transforms, lossless blocks, and the transforms of the DC blocks. Sample is
// uint8_t, or uint16_t above 8 bits; strides count samples.

template <class Sample>
inline Sample h264Clip(int value, int most) {
    return Sample(std::clamp(value, 0, most));
}

// One dimension of a transform, in place over `kSize` values `step` apart. Value is a number or a vector.
// Always inlined, so that the instruction sets do not share code.
template <int kSize, class Value>
requires(kSize == 4) [[gnu::always_inline]] inline void h264Transform(Value* d, int step) {
    Value d0 = d[0], d1 = d[step], d2 = d[2 * step], d3 = d[3 * step];
    Value e0 = d0 + d2, e1 = d0 - d2, e2 = (d1 >> 1) - d3, e3 = d1 + (d3 >> 1);
    d[0] = e0 + e3;
    d[step] = e1 + e2;
    d[2 * step] = e1 - e2;
    d[3 * step] = e0 - e3;
}

template <int kSize, class Value>
requires(kSize == 8) [[gnu::always_inline]] inline void h264Transform(Value* d, int step) {
    Value d0 = d[0], d1 = d[step], d2 = d[2 * step], d3 = d[3 * step];
    Value d4 = d[4 * step], d5 = d[5 * step], d6 = d[6 * step], d7 = d[7 * step];
    Value e0 = d0 + d4, e2 = d0 - d4, e4 = (d2 >> 1) - d6, e6 = d2 + (d6 >> 1);
    Value e1 = d5 - d3 - d7 - (d7 >> 1), e3 = d1 + d7 - d3 - (d3 >> 1);
    Value e5 = d7 - d1 + d5 + (d5 >> 1), e7 = d3 + d5 + d1 + (d1 >> 1);
    Value f0 = e0 + e6, f2 = e2 + e4, f4 = e2 - e4, f6 = e0 - e6;
    Value f1 = e1 + (e7 >> 2), f3 = e3 + (e5 >> 2), f5 = (e3 >> 2) - e5, f7 = e7 - (e1 >> 2);
    d[0] = f0 + f7;
    d[step] = f2 + f5;
    d[2 * step] = f4 + f3;
    d[3 * step] = f6 + f1;
    d[4 * step] = f6 - f1;
    d[5 * step] = f4 - f3;
    d[6 * step] = f2 - f5;
    d[7 * step] = f0 - f7;
}

// Lossless blocks: the levels are the residual. After horizontal or vertical prediction each adds to the one
// before it in that direction.
enum class H264Accumulate { kNone, kAcross, kDown };

template <class Sample>
void h264AddLossless(Sample* to, ptrdiff_t stride, int32_t* c, int size, H264Accumulate accumulate,
                     int most) {
    for (int y = 0; y < size; y++) {
        for (int x = 0; x < size; x++) {
            int32_t& level = c[y * size + x];
            if (accumulate == H264Accumulate::kAcross && x) level += c[y * size + x - 1];
            if (accumulate == H264Accumulate::kDown && y) level += c[(y - 1) * size + x];
            Sample& sample = to[y * stride + x];
            sample = h264Clip<Sample>(sample + level, most);
        }
    }
    memset(c, 0, size_t(size) * size * sizeof *c);
}

// The 4-point transform of DC blocks, in place over four values `step` apart.
inline void h264TransformDc(int32_t* d, int step) {
    int a = d[0] + d[step], b = d[0] - d[step], c = d[2 * step] + d[3 * step], e = d[2 * step] - d[3 * step];
    d[0] = a + c;
    d[step] = a - c;
    d[2 * step] = b - e;
    d[3 * step] = b + e;
}

// Levels become the first coefficients of their blocks; `scale` is LevelScale(0, 0) << (qP / 6).
void h264LumaDc(int32_t levels[16], int32_t scale);
void h264ChromaDc420(int32_t levels[4], int32_t scale);
void h264ChromaDc422(int32_t levels[8], int32_t scale);  // of qP + 3
