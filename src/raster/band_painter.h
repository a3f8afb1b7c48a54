#pragma once

#include <cstdint>

#include "raster/fill_color_record.h"
#include "raster/raster.h"

// Paints the rows of one band on one thread. Fill procedures find the row they work on here.
class BandPainter {
  public:
    const Raster& raster;
    int workerIndex = -1;        // of the thread; -1: the one that draws
    int32_t destY = 0;           // the pixel row
    uint8_t* destRow = nullptr;  // its first pixel in the target

    // Stores colours into the row; `opaque`: with alpha 255 whatever they say.
    void storeSpan(int x0, int x1, const ColorQuad* colors, bool opaque) const {
        storeProc(*this, x0, x1, colors, opaque);
    }
    void fetchBackground(int x0, int x1, ColorQuad* colors) const { fetchProc(*this, x0, x1, colors); }

    StoreSpanProc storeProc = nullptr;
    FetchSpanProc fetchProc = nullptr;
};
