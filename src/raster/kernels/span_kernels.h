#pragma once

#include <cstdint>

#include "raster/color_transform.h"

enum GradientSpread { kPadSpread = 0, kReflectSpread = 1, kRepeatSpread = 2 };

// Along a row of a round gradient. A pixel's place, in entries of the ramp, is the root of `square` plus
// `linear`.
struct RoundRun {
    float square, growth, growthStep;
    float linear, linearStep;
    bool exact;  // else the processor's estimate of the root does, good to about 11 bits
};

// Some of the samples of 16 pixels, of which each has 4 x 4. They stand in four rows, four for a pixel, the
// leftmost lowest.
struct PixelSamples {
    uint64_t rows[4];

    // Always inline: what is compiled for newer processors must not end up serving others.
    [[gnu::always_inline]] uint64_t any() const { return rows[0] | rows[1] | rows[2] | rows[3]; }
    [[gnu::always_inline]] uint64_t all() const { return rows[0] & rows[1] & rows[2] & rows[3]; }
};

// Where an edge crosses the rows of samples in a row of pixels.
struct EdgeCrossing {
    int32_t columns[4];  // where it does not, one that lies near
    int32_t places[4];   // tells the order of edges in one column
    int64_t falls;       // -1: it lowers the winding, 0: it raises it
    uint32_t rows;       // a bit for each that it crosses
    uint32_t toggles;    // or it switches the fill on or off, as do all edges of the fill
};

// 16 pixels with some samples in an outline; `word` counts them from the left.
struct CoveredWord {
    PixelSamples samples;
    int32_t word;
};

// A pixel row that single opaque colours share, by words of 16 pixels. From the nearest fill to the furthest,
// each takes the samples that it covers and that no nearer one has taken.
struct SharedRow {
    uint64_t *whole, *partial;  // sets of words of which all samples are free yet, or some
    PixelSamples* free;
    const uint64_t* inside;  // words that the clip does not cut: they are painted once nothing is free there
    ColorQuad* sums;         // by pixel: the colours of the samples that are taken, until it is painted
    uint32_t* pixels;        // of the target
    ColorQuad color;         // that takes samples now
};

// One colour over 16 pixels, or over some of their samples.
struct PixelLayer {
    ColorQuad color;
    uint32_t samples : 28;  // their place, or kAll
    uint32_t mode : 4;      // 0, or that of its blend group, one of the modes below
    uint32_t above;         // the place of the next layer, which lies nearer to the viewer, or kNone
    uint32_t group;  // neighbours of one group are put together before they are mixed with what lies below

    static constexpr uint32_t kAll = (1 << 28) - 1, kNone = ~uint32_t{0};
};

// The inner loops of fills and compositing, in three forms with equal results: plain, and with the vector
// instructions of older and newer processors. "Over": s + ((256 - alpha of s) * d >> 8) in every lane.
struct SpanKernels {
    void (*fill)(ColorQuad color, ColorQuad* colors, int count);
    void (*over)(const ColorQuad* source, ColorQuad* colors, int count);
    // Several colours over the same run, the lowest first.
    void (*colorsOver)(const ColorQuad* sources, int sourceCount, ColorQuad* colors, int count);

    // Modes from kBlendLayer to kBlendHardlight, by number; `single`: one source pixel for the whole run.
    void (*blend[16])(const ColorQuad* source, bool single, ColorQuad* colors, int count);

    // By GradientSpread: at most kSpanPixels colours from a ramp of 257. An entry is 1 << 15 wide in `u`,
    // which is 0 in the middle and with kPadSpread must stay on the ramp.
    void (*linearGradient[3])(const ColorQuad* ramp, int64_t u, int64_t step, ColorQuad* colors, int count);
    void (*roundGradient[3])(const ColorQuad* ramp, RoundRun run, ColorQuad* colors, int count);

    // Pixels 0xAARRGGBB; `opaque`: with alpha 255 whatever they are.
    void (*pack)(const ColorQuad* colors, uint32_t* pixels, int count, bool opaque);
    void (*unpack)(const uint32_t* pixels, ColorQuad* colors, int count, bool opaque);

    // Finds what an outline covers in each word that its edges cross, from left to right. Returns the number
    // of words, or -1 when they lie too far apart. Columns count as if they lay between `left` and `right`.
    // With a `row`, an outline that lies in one word or two takes them at once, and none are returned.
    static constexpr int kMostCrossings = 15;
    int (*coverWords)(const EdgeCrossing* crossings, int count, int32_t left, int32_t right,
                      CoveredWord* words, const SharedRow* row);
    void (*takeSamples)(const SharedRow& row, int word, const PixelSamples& covered);
    // 16 pixels under several layers. Opaque ones together cover all samples, and the lowest is one of them.
    void (*paintLayers)(const PixelLayer* layers, const PixelSamples* samples, uint32_t lowest,
                        uint32_t* pixels);
    // The same for any layers over what the target shows; pixels without samples stay as they are. In a pixel
    // that is cut the layers are put together first: those in `cut` (the first of its four bits), and all
    // that some layer covers in part. Where one has a mode of its own they need what lies below from the
    // start.
    void (*paintLayersOver)(const PixelLayer* layers, const PixelSamples* samples, uint32_t lowest,
                            uint64_t cut, const ColorQuad* below, uint32_t* pixels);
};

extern const SpanKernels plainKernels, sse2Kernels, avx2Kernels;

// The fastest that this processor runs.
const SpanKernels& spanKernels();
