#pragma once

#include <cstdint>
#include <vector>

#include "raster/kernels/span_kernels.h"
#include "raster/scan/fill_samples.h"

class BandPainter;

// A pixel row of single colours, some of them translucent, over an opaque one that lies below them
// everywhere.
//
// From the nearest fill to the furthest it is noted where each can be seen. Then the colours are put onto
// each other from below: one for a pixel that each layer covers wholly or not at all, else one for each
// sample.
class LayeredRow {
  public:
    explicit LayeredRow(BandPainter& painter) : painter_(painter) {}

    void beginPaint(const FillSamples& samples);
    void begin(int32_t row);
    void addFill(FillSamples* samples, ColorQuad color);
    void paint();

  private:
    static constexpr int kWordPixels = FillSamples::kWordPixels, kSamples = 16;
    using Word = FillSamples::Word;

    struct Layer {
        int begin, end;  // words
        Word samples;    // in each of them
        ColorQuad color;
    };
    // How many translucent layers show in each sample, in binary digits, of which each stands in a word.
    static constexpr int kDigits = 5;
    struct Depths {
        __m128i digits[kDigits][2];
    };

    void countLayer(int word, Word* samples);
    void paintLayer(const Layer& layer);
    void paintPixels(int word, const Layer& layer);
    void paintOver(ColorQuad color, int pixel, int count);
    void paintSamples(ColorQuad* samples, const Layer& layer, int shift);

    BandPainter& painter_;
    const SpanKernels& kernels_ = spanKernels();
    std::vector<Word> free_, freeAtFirst_;  // no opaque layer is there yet
    std::vector<Depths> depths_;
    std::vector<Layer> layers_;

    std::vector<ColorQuad> colors_;   // of pixels
    std::vector<uint64_t> cut_;       // by word: the pixels that have samples instead, with four bits each
    std::vector<ColorQuad> samples_;  // of these
};
