#pragma once

#include <cstdint>
#include <vector>

#include "raster/kernels/span_kernels.h"
#include "raster/scan/fill_samples.h"

class BandPainter;

// A pixel row of single colours, some of them translucent, over an opaque one that lies below them everywhere
// or over what the target shows.
//
// From the nearest fill to the furthest it is noted where each can be seen; what lies in a mask waits until
// that comes. Then, word by word, the colours are put onto each other from below. In a blend group opaque
// ones hide the others of the group, but not what lies below that.
class LayeredRow {
  public:
    explicit LayeredRow(BandPainter& painter) : painter_(painter) {}

    void beginPaint(const FillSamples& samples, bool hasBackground);
    void begin(int32_t row);
    // For the next fill; mode 0: it is in none. Masks may lie between those of a group. `hides`: it is opaque
    // there, whatever the group makes of its colour.
    void enterGroup(uint32_t group, uint8_t mode, bool hides);
    // `mask`: the number of the one that the fill lies in, or kNone.
    static constexpr uint32_t kNone = ~uint32_t{0};
    void addFill(FillSamples* samples, uint32_t fill, ColorQuad color, uint32_t mask);
    void addMask(FillSamples* samples, uint32_t fill, uint32_t endOfMasked, uint32_t mask);
    void paint();

  private:
    static constexpr int kWordPixels = FillSamples::kWordPixels;
    using Word = FillSamples::Word;

    struct MaskedLayer {
        int begin, end;  // words
        Word samples;    // in each of them
        ColorQuad color;
        uint32_t fill, mask;
    };
    struct HiddenByGroup {
        int word;
        Word free;  // before
    };
    // What can be seen in a word.
    struct Layers {
        uint32_t lowest = PixelLayer::kNone;  // in layers_
        uint32_t count = 0;                   // that came; in no sample are there more
    };
    // How many layers show in each sample, in binary digits, of which each stands in a word.
    static constexpr int kDigits = 5;
    struct Depths {
        __m128i digits[kDigits][2];
    };

    void cutPixels(int begin, int end, const Word& covered);
    void showWhole(int begin, int end, ColorQuad color);
    void show(int word, const Word& covered, ColorQuad color);
    void addLayer(Layers* layers, ColorQuad color, uint32_t samples);
    void hide(int word, const Word& samples);
    void makeRoom(int word, const Word& samples);
    void stopSharing(int word);
    Word fullSamples(int word, const Word& samples) const;
    void takeFromLowest(int word, Word samples);
    void paintOverTarget(int word, int begin, int end);
    void countLayer(int word, const Word& samples);

    BandPainter& painter_;
    const SpanKernels& kernels_ = spanKernels();
    std::vector<Word> free_, freeAtFirst_;  // no opaque layer is there yet
    uint32_t group_ = 0;
    uint8_t mode_ = 0;
    bool hidesInGroup_ = false;
    std::vector<HiddenByGroup> hiddenByGroup_;  // what is free again below the group
    std::vector<PixelLayer> layers_;
    std::vector<PixelSamples> samples_;  // that they cover
    std::vector<Layers> words_;
    bool hasBackground_ = false;  // the opaque colour below all
    // Over what the target shows: pixels that edges cross although no layer tells, by their first samples.
    std::vector<uint64_t> cut_;
    uint32_t depth_ = 0;                             // the most layers that a sample shows
    std::vector<Depths> depths_;                     // only of words with more
    std::vector<MaskedLayer> masked_, stillMasked_;  // whose masks have not come yet
    std::vector<Word> mask_;
};
