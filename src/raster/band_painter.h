#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "raster/active_edge.h"
#include "raster/destination.h"
#include "raster/edge_table.h"
#include "raster/fill_color_record.h"
#include "raster/layer_stack.h"
#include "raster/pixel_row.h"
#include "raster/raster.h"

// Paints the rows of one band on one thread. Fill procedures find the row they work on here.
//
// Row by row it follows the edges from left to right, keeps track of the fills that are on between them, and
// finds what can be seen there: the topmost fills down to the first opaque one. Without antialiasing that is
// painted at once. With it a pixel row consists of 2 or 4 such rows, which PixelRow puts together.
class BandPainter {
  public:
    BandPainter(const Raster& raster, int workerIndex);
    ~BandPainter();

    const Raster& raster;
    const int workerIndex;       // -1 for the thread that draws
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

    // Sub-pixel rows [fromRow, toRow) of a paint that began at firstRow. Not alone: other threads paint the
    // same fills.
    void setBand(int32_t firstRow, int32_t fromRow, int32_t toRow, bool alone);
    void paint();

    void beginPixelRow(int32_t row);
    const std::vector<ListedFill>& fills() const;
    const ColorQuad* plainColors() const;    // of the kPlain ones among them
    FillColorRecord& fill(uint32_t number);  // as this thread may use it

  private:
    int32_t paintPixelRows(int32_t row);
    int32_t unchangedUntil(int32_t row) const;
    void activateEdges(int32_t row, int32_t fromRow);
    void scanRow(int32_t row);
    void showSpan(int32_t x0, int32_t x1);
    void paintPlainSpan(int32_t x0, int32_t x1, int32_t fill) const;
    void gatherLayers();
    bool isVisible(const ListedFill& fill) const;
    void paintSpan(int32_t x0, int32_t x1);

    DestinationProcs destination_;
    GCWorkHook* workHook_ = nullptr;  // on the thread that draws
    int32_t firstRow_ = 0, fromRow_ = 0, toRow_ = 0;

    ActiveEdges edges_;
    std::vector<uint8_t> traits_;    // FillTrait bits of the fills
    std::vector<int32_t> windings_;  // sums of directions, by fill
    LayerStack fillsOn_;             // where the scan has arrived
    std::vector<uint32_t> layers_;   // what can be seen, the topmost first
    PixelRow pixelRow_;

    std::vector<std::unique_ptr<FillColorRecord>> copies_;  // of the fills, unless this thread paints alone
};
