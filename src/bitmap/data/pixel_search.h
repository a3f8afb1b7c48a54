#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "raster/raster_target.h"

// Operations that look for pixels. They compare stored words.

// Fills all pixels that have the seed's value and join it by their sides; `color` is premultiplied. Gives
// their bounds, or none.
Rect floodFill(RasterTarget& target, Point seed, uint32_t color);

// The bounds of the pixels for which (pixel & mask) == color equals `findColor`; all 0 without any. `color`
// is a straight one. Alpha does not count in an opaque target, nor where the mask leaves it out.
Rect getColorBoundsRect(const RasterTarget& target, uint32_t mask, uint32_t color, bool findColor);

// A bitmap placed for a hit test: an opaque one is hit anywhere, another where its alpha is high enough.
struct HitShape {
    const RasterTarget& target;
    uint32_t alphaThreshold;  // 0 to 255
    Point position;
};
// The right and bottom sides count as inside, and black of just the threshold's alpha is not hit.
bool hitTestPoint(const HitShape& shape, Point point);
bool hitTestRect(const HitShape& shape, const Rect& rect);
bool hitTestBitmap(const HitShape& first, const HitShape& second);
