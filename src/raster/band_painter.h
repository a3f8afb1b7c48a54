#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "raster/active_edge.h"
#include "raster/destination.h"
#include "raster/edge_table.h"
#include "raster/fill_color_record.h"
#include "raster/number_set.h"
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
    FillColorRecord& fill(uint32_t number);  // as this thread may use it

  private:
    struct Crossing {  // of an edge with the row
        int32_t x;
        uint32_t edge;
    };

    static bool isLeft(const Crossing& a, const Crossing& b);
    void activateEdges(int32_t row, int32_t fromRow);
    void sortInNewCrossings();
    int32_t paintPixelRows(int32_t row);
    int32_t unchangedUntil(int32_t row) const;
    void scanRow(int32_t row);
    void wind(int32_t fill, int32_t direction, int32_t x);
    void toggle(int32_t fill, int32_t x);
    int32_t highestCover(int32_t from) const;
    void closeSpan(int32_t x);
    void gatherLayers();
    bool isVisible(const ListedFill& fill) const;
    void paintSpan(int32_t x0, int32_t x1);

    DestinationProcs destination_;
    int32_t firstRow_ = 0, fromRow_ = 0, toRow_ = 0;

    std::vector<ActiveEdge> edges_;  // in no order, with unused places
    std::vector<uint32_t> unusedEdges_;
    std::vector<Crossing> crossings_;  // from left to right, new ones at the end
    std::vector<Crossing> newCrossings_;
    size_t sortedCrossings_ = 0;
    int slantedEdges_ = 0;

    const uint8_t* traits_ = nullptr;  // of the fills
    // The fills that are on where the scan has arrived.
    NumberSet fillsOn_;
    int32_t cover_ = NumberSet::kNone;  // the highest of them that hides all below
    std::vector<int32_t> windings_;     // sums of directions, by fill
    int32_t spanStart_ = 0;
    std::vector<uint32_t> layers_;  // what can be seen, the topmost first
    PixelRow pixelRow_;

    std::vector<std::unique_ptr<FillColorRecord>> copies_;  // of the fills, unless this thread paints alone
};
