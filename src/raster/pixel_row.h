#pragma once

#include <cstdint>
#include <vector>

#include "raster/color_transform.h"

class BandPainter;

// A pixel row while it is painted with antialiasing: 2 or 4 rows of 2 or 4 columns a pixel.
//
// First each of its rows says what can be seen where. Then the row is cut into runs within which none of that
// changes. A run that all rows fill alike is painted by the fill itself, whole pixels at a time; all else is
// put together from the colours of the covered sub-pixels.
class PixelRow {
  public:
    explicit PixelRow(BandPainter& painter) : painter_(painter) {}

    void beginSubRow(int subRow) { current_ = &spans_[subRow]; }
    // From left to right; the numbers of the fills to be seen there, the topmost first.
    void addSpan(int32_t x0, int32_t x1, const uint32_t* layers, uint32_t count);
    void paint(int32_t row);  // and begins anew

  private:
    static constexpr int kMaxSubRows = 4;

    struct Span {
        int32_t x0, x1;
        uint32_t layers;  // place in layers_
        uint32_t count;
    };
    struct Slot {
        const uint32_t* layers;
        uint32_t count;
    };
    struct Run {
        int32_t x0, x1;
        int slotCount;  // rows that show anything there
        Slot slots[kMaxSubRows];
        bool differs;          // the rows do not all show the same
        bool varies;           // there are colours that change from pixel to pixel
        bool layered;          // there are translucent fills
        bool needsBackground;  // some of them look at what lies below
    };

    void describe(Run* run) const;
    void paintRun(const Run& run);
    void paintCommonPixels(const Run& run, int x0, int x1);
    void paintMixedPixels(const Run& run, int x0, int x1);
    ColorQuad sumAt(const Run& run, int x);  // of the colours of a sub-pixel column
    ColorQuad slotColor(const Run& run, const Slot& slot, int x);
    ColorQuad layerColor(uint32_t fill, int x);

    void addToPixel(int x, ColorQuad color, int weight);
    void finishPixel();

    BandPainter& painter_;
    std::vector<Span> spans_[kMaxSubRows];
    std::vector<Span>* current_ = &spans_[0];
    std::vector<uint32_t> layers_;

    // The pixel that two or more runs share.
    int pixelX_ = 0;
    ColorQuad pixelSum_{};
};
