#pragma once

#include <cstdint>
#include <memory>

#include "bitmap/data/pixel.h"
#include "foundation/geometry/point.h"

// The pixels that an operation reads while it writes a rectangle of a destination. They never change under
// it: where it would read what it has written, it reads a copy.
class SourcePixels {
  public:
    // Both rectangles lie inside their targets. False: there is no memory for the copy.
    bool open(const RasterTarget& source, const Rect& area, const RasterTarget& destination,
              const Rect& written);
    const uint32_t* row(int32_t y) const { return pixelAddress(*target_, corner_.x, corner_.y + y); }

  private:
    const RasterTarget* target_ = nullptr;
    Point corner_;
    std::unique_ptr<RasterTarget> copy_;
};

// A rectangle of a source and its place in a destination, clipped to both.
class Transfer {
  public:
    Transfer(const RasterTarget& source, RasterTarget& destination, Rect sourceRect, Point destPoint);

    const Rect& area() const { return area_; }  // in the destination; empty: there is nothing to do
    const RasterTarget& destination() const { return destination_; }
    const uint32_t* sourceRow(int32_t y) const { return source_.row(y); }
    uint32_t* destRow(int32_t y) const { return pixelAddress(destination_, area_.xmin, area_.ymin + y); }

    // Each destination pixel becomes combine(source pixel, destination pixel), as stored.
    template <class Combine>
    void combine(Combine combine) const {
        const int32_t width = area_.width();
        for (int32_t y = 0; y < area_.height(); ++y) {
            const uint32_t* from = sourceRow(y);
            uint32_t* to = destRow(y);
            for (int32_t x = 0; x < width; ++x) to[x] = combine(from[x], to[x]);
        }
    }

  private:
    SourcePixels source_;
    RasterTarget& destination_;
    Rect area_;
};
