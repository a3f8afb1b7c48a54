#pragma once

#include <cstdint>

struct FillColorRecord;

enum FillRule : uint8_t {
    kToggleBoth = 0,  // crossing the edge switches fill0 and fill1 on or off
    kToggleFirst = 1,
    kWinding = 2,  // non-zero winding of fill0, counted with `direction`
};

// A line or a quadratic curve between two fills, in sub-pixels, running downwards: y0 < y1 except in edges
// made for a printer. Whoever makes edges owns them; a raster only refers to them until its next reset.
struct RasterEdge {
    static constexpr int32_t kMaxCurveRows = 256;  // curves are stepped with differences made for that many

    RasterEdge* next = nullptr;  // in the list of the drawing that made it
    FillColorRecord* fill0 = nullptr;
    FillColorRecord* fill1 = nullptr;  // or none
    int32_t x0 = 0, y0 = 0;            // y0: the first row that the edge crosses
    int32_t cx = 0, cy = 0;
    int32_t x1 = 0, y1 = 0;  // y1: the first row below it
    bool straight = false;
    FillRule rule = kToggleBoth;
    int8_t direction = 1;      // -1: the outline ran upwards here
    uint16_t strokeWidth = 0;  // centre lines for a printer only
};
