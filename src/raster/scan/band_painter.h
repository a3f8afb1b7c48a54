#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "raster/fills/fill_color_record.h"
#include "raster/raster.h"
#include "raster/scan/active_edge.h"
#include "raster/scan/destination.h"
#include "raster/scan/edge_queue.h"
#include "raster/scan/fill_samples.h"
#include "raster/scan/layer_stack.h"
#include "raster/scan/layer_tree.h"
#include "raster/scan/layered_row.h"
#include "raster/scan/opaque_row.h"
#include "raster/scan/pixel_row.h"

// Paints bands of rows on one thread. Fill procedures find the row they work on here.
//
// Row by row it follows the edges from left to right, keeps track of the fills that are on between them, and
// finds what can be seen there: the topmost fills down to the first opaque one. Without antialiasing that is
// painted at once. With it a pixel row consists of 2 or 4 such rows, which PixelRow puts together.
//
// Most pixel rows of most movies hold only areas of one colour each. With 4 x 4 samples these are painted
// fill by fill (OpaqueRow, LayeredRow), which gives the same pixels several times as fast where there are
// many or translucent ones.
class BandPainter {
  public:
    explicit BandPainter(const Raster& raster);
    ~BandPainter();

    const Raster& raster;
    int32_t destY = 0;           // the pixel row
    uint8_t* destRow = nullptr;  // its first pixel in the target

    // Stores colours into the row; `opaque`: with alpha 255 whatever they say.
    void storeSpan(int x0, int x1, const ColorQuad* colors, bool opaque) const {
        destination_.store(*this, x0, x1, colors, opaque);
    }
    // What lies below the lowest layer.
    void fetchBackground(int x0, int x1, ColorQuad* colors) const {
        destination_.fetch(*this, x0, x1, colors);
    }

    // A paint: begin(), any bands, end(). Not `alone`: other threads paint the same fills. Only the thread
    // that draws has a `workHook`.
    void begin(bool alone, GCWorkHook* workHook);
    bool hasBegun() const { return hasBegun_; }
    void paintBand(int32_t fromRow, int32_t toRow);  // sub-pixel rows, of whole pixels
    void end();

    void beginPixelRow(int32_t row);
    void copyLastRow(int32_t row);  // begins a row, of 32-bit pixels, that looks like the one before
    const std::vector<ListedFill>& fills() const;
    const ColorQuad* plainColors() const;    // of the kPlain ones among them
    FillColorRecord& fill(uint32_t number);  // as this thread may use it
    // The same for layers, the topmost first, without those that an opaque colour hides in their blend group.
    // Returns how many are left.
    int seenFills(const uint32_t* layers, size_t count, FillColorRecord** seen);

  private:
    bool isTooSlow();
    int32_t paintRows(int32_t row);
    int32_t paintPixelRows(int32_t row);
    bool paintByFills(int32_t row, RowKind kind);
    int32_t unchangedUntil(int32_t row) const;
    ColorQuad colorInRow(uint32_t fill);
    void activateEdges(int32_t row, int32_t endRow);
    void scanRow(int32_t row);
    void switchThin(int32_t fill, bool on);
    void showSpan(int32_t x0, int32_t x1, int32_t cover);
    void paintPlainSpan(int32_t x0, int32_t x1, int32_t fill);
    void gatherLayers(int32_t cover);
    void paintSpan(int32_t x0, int32_t x1);

    DestinationProcs destination_;
    GCWorkHook* workHook_ = nullptr;
    bool hasBegun_ = false, alone_ = true;
    int32_t toRow_ = 0;
    uint32_t rows_ = 0;  // painted so far, whenever

    EdgeQueue waiting_;
    ActiveEdges edges_;
    std::vector<uint8_t> traits_;    // FillTrait bits of the fills
    std::vector<int32_t> windings_;  // sums of directions, of the kWound ones
    LayerStack covers_;              // where the scan has arrived: the fills that are on and cover
    LayerTree thin_;                 // and the others
    std::vector<uint32_t> layers_;   // what can be seen, the topmost first
    PixelRow pixelRow_;
    FillSamples samples_;  // for the rows of the other two kinds
    OpaqueRow opaqueRow_;
    LayeredRow layeredRow_;
    int32_t repeatingPixels_ =
        0;  // without antialiasing: how many of this row do not depend on where it lies

    std::vector<std::unique_ptr<FillColorRecord>> copies_;  // by number, made when they are needed
};
