#pragma once

#include <cstdint>

#include "foundation/geometry/rect.h"

// Up to four rectangles that stand for an area to paint. Fewer, larger rectangles paint faster than many
// small ones, so rectangles merge where that wastes least.
struct DirtyRegion {
    static constexpr int kMaxRects = 4;

    int count = 0;
    int32_t areas[kMaxRects] = {};
    Rect rects[kMaxRects];

    void append(const Rect& rect);  // there must be room
    // Merges the pair whose union wastes least; without `force` only when that saves area.
    bool mergeCheapest(bool force);
    void normalize();  // merges while it pays, then no two rectangles overlap
    static void splitOverlap(Rect* a, Rect* b);
};
