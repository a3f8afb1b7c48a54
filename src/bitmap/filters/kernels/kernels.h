#pragma once

#include <cstddef>
#include <cstdint>

struct Box;
enum DisplacementMode : int32_t;

// The inner loops of the filters. They are written once, for vectors of 32 bytes, and compiled for older and
// for newer processors with equal results. Rows of pictures are read and written exactly; buffers said to
// have room need kKernelOverrun more elements at their end.

constexpr int kKernelOverrun = 16;

// --- Blur

constexpr int kBoxStep = 16;  // bytes side by side in each step of a line

// A line to blur, and the part of it that is wanted.
struct BoxLine {
    struct alignas(32) Step {
        uint16_t values[kBoxStep];
    };
    static constexpr int32_t kMargin = 128 + kBoxStep;  // steps at each end: half of the largest box
    static constexpr size_t stepsFor(int32_t length) { return 2 * size_t(length + 2 * kMargin); }

    const Box& box;
    int32_t length, first, count;
    Step* steps;  // to work in
};

// --- Shadows

struct MaskWeights {  // 256 together
    uint16_t topLeft, topRight, bottomLeft, bottomRight;
};

// --- Colour matrix

struct FixedColorMatrix {   // red, green, blue, alpha
    int16_t weights[4][4];  // [result][source], in 2048ths
    int32_t offsets[4];     // in quarters
};

// --- Convolution

constexpr int32_t kMostTaps = 15 * 15;

// A matrix of small whole numbers. Two of its values are summed at a time; the sums of a group of such pairs
// fit 16 bits.
struct WholeTaps {
    static constexpr int32_t kMostWeight = 128;  // in a group, of all with the same sign

    struct Place {
        uint8_t row, column;
    };
    struct Pair {
        Place places[2];
        int8_t weights[2];
    };
    Pair pairs[kMostTaps];
    int32_t groupEnds[kMostTaps];
    int32_t pairCount = 0, groupCount = 0;
    float unit = 1;  // what a weight of 1 stands for
};

struct Convolution {
    int32_t columns, rows;
    const float* matrix;
    const WholeTaps* whole;  // the same matrix; null if it is another kind
    int32_t channelStride;   // then each line is followed by its four channels as numbers, so far apart
    float divisor, bias;
    bool preserveAlpha, opaque;
};

// --- Displacement

struct DisplacementAxis {
    int channelShift;
    int32_t scale;  // 65536ths of a pixel for one step of the channel
    int32_t size;   // of the source
};

struct Displacement {
    const uint32_t* source;
    int32_t rowPixels;
    DisplacementAxis x, y;
    DisplacementMode mode;
    uint32_t color;  // premultiplied
};

struct FilterKernels {
    void (*makeOpaque)(uint32_t* pixels, int32_t count);
    void (*premultiply)(const uint32_t* pixels, uint32_t* out, int32_t count);
    void (*unmultiply)(const uint32_t* pixels, uint32_t* out, int32_t count);
    void (*scaleBy256ths)(const uint32_t* pixels, uint16_t factor, uint32_t* out, int32_t count);

    // 4 or 16 rows, whose length is rounded up to as many values. The result goes into strips of that width.
    using RowBlur = void (*)(const BoxLine& line, const uint8_t* rows, ptrdiff_t rowBytes, uint8_t* strips,
                             size_t stripBytes);
    RowBlur blurPixelRows, blurAlphaRows;
    void (*blurStrip)(const BoxLine& line, const uint8_t* strip, uint8_t* out, ptrdiff_t outRowBytes);

    // `flip`: 0, or 255 for what is missing from an alpha.
    void (*extractAlpha)(const uint32_t* pixels, uint8_t flip, uint8_t* out, int32_t count);
    // The rows of the mask and the levels have room.
    void (*sampleMask)(const uint8_t* top, const uint8_t* bottom, const MaskWeights& weights, int sign,
                       int16_t* levels, int32_t count);
    void (*lookUpColors)(const int16_t* levels, const uint32_t* colors, uint32_t* out, int32_t count);
    void (*scaleByAlpha)(uint32_t* effect, const uint32_t* shape, uint8_t flip, int32_t count);
    void (*effectOver)(uint32_t* effect, const uint32_t* source, int32_t count);
    // Over the source's colours, with the alpha of `shape`.
    void (*effectInside)(uint32_t* effect, const uint32_t* source, const uint32_t* shape, int32_t count);

    void (*mapColors)(const FixedColorMatrix& matrix, const uint32_t* pixels, uint32_t ofNothing, bool opaque,
                      uint32_t* out, int32_t count);
    // With a matrix as ColorMatrixFilter has it.
    void (*mapColorsExactly)(const float* matrix, const uint32_t* pixels, uint32_t ofNothing, bool opaque,
                             uint32_t* out, int32_t count);

    // Writes the channels of `count` pixels behind their line.
    void (*splitChannels)(uint32_t* line, int32_t stride, int32_t count);
    // Pixels `first` to `end` - 1 of a row. `lines` have room, and hold straight colours from the matrix's
    // left column at pixel 0 on.
    using Convolve = void (*)(const Convolution& convolution, const uint32_t* const* lines, int32_t first,
                              int32_t end, uint32_t* out);
    Convolve convolveGeneral;
    Convolve convolve3x3;  // whole taps, rounded down

    // The pixels from (x, y) of the source on.
    void (*displace)(const Displacement& displacement, const uint32_t* map, int32_t x, int32_t y,
                     uint32_t* out, int32_t count);
};

extern const FilterKernels sse2FilterKernels, avx2FilterKernels;

// The fastest that this processor runs, unless a test has chosen.
extern const FilterKernels* chosenFilterKernels;
inline const FilterKernels& filterKernels() {
    return *chosenFilterKernels;
}
