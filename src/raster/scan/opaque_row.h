#pragma once

#include <cstdint>
#include <vector>

#include "raster/kernels/span_kernels.h"
#include "raster/scan/fill_samples.h"

class BandPainter;

// A pixel row in which only single opaque colours lie. From the nearest fill to the furthest, each takes the
// samples that it covers and that no nearer one has taken. So it does not matter how the edges of different
// fills lie to each other, and what is hidden costs next to nothing.
class OpaqueRow {
  public:
    explicit OpaqueRow(BandPainter& painter) : painter_(painter) {}

    void beginPaint(const FillSamples& samples);
    void begin(int32_t row);
    void paintFill(FillSamples* samples, ColorQuad color);
    bool finish();  // false: some of the row was left as it is

  private:
    static constexpr int kWordPixels = FillSamples::kWordPixels;
    using Word = FillSamples::Word;
    using WordSet = std::vector<uint64_t>;

    void takeBetween(int begin, int end, const Word& covered);
    void fill(int begin, int end);
    void paintMixed(int word);

    BandPainter& painter_;
    const SpanKernels& kernels_ = spanKernels();

    // What no fill has taken yet: whole words, and samples of others.
    WordSet whole_, partial_, wholeAtFirst_, partialAtFirst_;
    std::vector<Word> free_, freeAtFirst_;

    std::vector<ColorQuad> sums_;  // of the samples of a pixel that others have taken
    SharedRow row_;                // all this, for the kernels
};
