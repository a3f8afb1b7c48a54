#pragma once

#include <cstdint>
#include <vector>

#include "raster/kernels/span_kernels.h"
#include "raster/scan/fill_samples.h"

class BandPainter;

// A pixel row of single colours, some of them translucent, over an opaque one that lies below them
// everywhere.
//
// From the nearest fill to the furthest it is noted where each can be seen; what lies in a mask waits until
// that comes. Then the colours are put onto each other from below: one for a pixel that each layer covers
// wholly or not at all, else one for each sample.
class LayeredRow {
  public:
    explicit LayeredRow(BandPainter& painter) : painter_(painter) {}

    void beginPaint(const FillSamples& samples);
    void begin(int32_t row);
    // `mask`: the number of the one that the fill lies in, or kNone.
    static constexpr uint32_t kNone = ~uint32_t{0};
    void addFill(FillSamples* samples, uint32_t fill, ColorQuad color, uint32_t mask);
    void addMask(FillSamples* samples, uint32_t fill, uint32_t endOfMasked, uint32_t mask);
    void paint();

  private:
    static constexpr int kWordPixels = FillSamples::kWordPixels, kSamples = 16;
    using Word = FillSamples::Word;

    struct Layer {
        int begin, end;  // words
        Word samples;    // in each of them
        ColorQuad color;
    };
    struct MaskedLayer {
        Layer layer;
        uint32_t fill, mask;
    };
    // How many translucent layers show in each sample, in binary digits, of which each stands in a word.
    static constexpr int kDigits = 5;
    struct Depths {
        __m128i digits[kDigits][2];
    };

    void show(int word, const Word& covered, ColorQuad color);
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
    std::vector<MaskedLayer> masked_, stillMasked_;  // whose masks have not come yet
    std::vector<Word> mask_;

    std::vector<ColorQuad> colors_;   // of pixels
    std::vector<uint64_t> cut_;       // by word: the pixels that have samples instead, with four bits each
    std::vector<ColorQuad> samples_;  // of these
};
