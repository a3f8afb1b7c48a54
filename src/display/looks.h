#pragma once

#include <cstdint>

#include "display/bitmap_cache.h"
#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "raster/color_transform.h"
#include "raster/matrix4.h"

class DisplayObject;

// How an object is drawn, apart from what it shows. Whoever sets something of that takes its looks before and
// marks what has changed after: most of what movies set in every frame is there already, and to draw that
// anew, with its cache and its filters, costs as much as a change.
class Looks {
  public:
    explicit Looks(const DisplayObject& object);  // as they are now

    void markChanges(DisplayObject& object) const;  // since then

  private:
    struct Style {
        ColorTransform colors;
        uint8_t blendMode = 0;
        uint16_t ratio = 0;
        Rect scale9Grid;
        BitmapCache::State cache;
        uint32_t filterChanges = 0;

        bool operator==(const Style&) const = default;
    };

    Matrix matrix_;
    Matrix4 inSpace_;
    Style style_;
};
