#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <vector>

#include "raster/color_transform.h"

class BandPainter;

// A pixel row while it is painted with antialiasing: 2 or 4 rows of 2 or 4 columns a pixel.
//
// First each of its rows says what can be seen where. Then the row is cut into runs within which none of that
// changes. A run that all rows fill alike is painted by the fill itself, whole pixels at a time; all else is
// put together from the colours of the covered samples. Where only opaque colours can be seen, their changes
// from left to right are added up instead, which gives the same pixels.
class PixelRow {
  public:
    explicit PixelRow(BandPainter& painter) : painter_(painter) {}

    void beginPaint();
    void begin();  // a new row

    // Part of a row of samples between two changes, with what can be seen there.
    struct Span {
        int32_t x0, x1;
        uint32_t layers;  // place in layers_; of a single layer the fill's number
        uint32_t count;
    };
    // Spans are put down from left to right. Whoever has reserved room may write those of single opaque
    // colours there himself, and says with setEnd() how far he got.
    void beginSubRow(int subRow) { current_ = &spans_[subRow]; }
    Span* reserve(size_t count);
    void setEnd(Span* end) { current_->end = end; }
    void addSpan(int32_t x0, int32_t x1, const uint32_t* layers, uint32_t count);  // the topmost first
    void paint(int32_t row);
    void paintAgain(int32_t row);  // one that shows the same as the last

  private:
    static constexpr int kMaxSubRows = 4;

    struct SubRow {
        std::vector<Span> memory;
        Span* end = nullptr;

        const Span* begin() const { return memory.data(); }
    };
    struct Slot {
        const uint32_t* layers;
        uint32_t count;
        int subRow;
    };
    struct Run {
        int32_t x0, x1;
        int slotCount;  // rows that show anything there
        Slot slots[kMaxSubRows];
        bool differs;  // the rows do not all show the same
        bool allSolid;
        bool layered;          // there are translucent fills
        bool repeatsByRow;     // opaque colours in the end, the same in any other row
        bool needsBackground;  // some of them look at what lies below
    };

    void paintPlainRow();
    void collectChanges();
    void paintColor(int x0, int x1, ColorQuad color);

    void findRuns();
    void paintRuns();
    static bool showsSame(const Slot& a, const Slot& b);
    void describe(Run* run) const;
    void paintRun(const Run& run);
    bool isOpaque(const Run& run, int x);
    void paintCommonPixels(const Run& run, int x0, int x1);
    void paintMixedPixels(const Run& run, int x0, int x1);
    bool addOpaquePixels(const Run& run, int x0, int x1, ColorQuad* sums);
    ColorQuad sumAt(const Run& run, int x);                // of the colours of a column of samples
    ColorQuad keptColor(const Run& run, int slot, int x);  // of layers
    ColorQuad slotColor(const Run& run, const Slot& slot, int x);
    void addToPixel(const Run& run, int x, int weight);
    void finishPixel();

    BandPainter& painter_;
    int scale_ = 4, shift_ = 2;
    SubRow spans_[kMaxSubRows];
    SubRow* current_ = &spans_[0];
    std::vector<uint32_t> layers_;
    std::vector<Run> runs_;  // of the last row that is not plain
    bool isPlain_ = true;
    bool isCopyable_ = false;  // the row was painted whole, in colours that do not depend on where it lies

    // Of plain rows, by pixel: how much its sum of samples differs from that of the pixel to its left. The
    // bits tell where it does, counted from the lowest bit of the first byte.
    std::vector<ColorQuad> changes_;
    std::vector<uint8_t> changed_;

    // Of other rows: the pixel that two or more runs share.
    int pixelX_ = 0;
    ColorQuad pixelSum_{};
    int pixelCover_ = 0;  // how much of it needs nothing from below, summed up as alpha is

    // What the layers of a span looked like in the last pixel, by row of samples: an edge that crosses a
    // pixel cuts it into several runs, in most rows of which the same span goes on.
    struct LayeredColor {
        const uint32_t* layers = nullptr;
        int x = 0;
        bool hasBackground = false;  // it is among them
        ColorQuad color{};
    };
    LayeredColor kept_[kMaxSubRows];
};
