#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "foundation/geometry/rect.h"
#include "raster/scan/raster_edge.h"

// Tells what the four sides of a box look like, from the outlines of what is drawn in it. A side is straight
// if an outline runs along more than a quarter of it: so boxes may have round corners, but a circle has no
// straight side. It belongs to a thin frame if a second outline runs close to that one, inside the box.
//
// Create it for a box, add the outlines of each object that reaches a side, then ask. All lengths are in
// sub-pixels, and `pixel` is the length of a pixel.
class BoxSides {
  public:
    enum Side { kLeft, kRight, kTop, kBottom, kCount };
    enum class Kind : uint8_t { kOther, kThinFrame, kStraight };
    using Kinds = std::array<Kind, kCount>;
    static constexpr int32_t kWidestFrame = 3;  // pixels: no thin frame is wider

    BoxSides(const Rect& box, int32_t pixel);
    // The box, grown to whole pixels. Outlines are rounded, so a side on the border of two pixels may be
    // drawn in either, and both count.
    static Rect pixelsAround(const Rect& box, int32_t pixel);

    void add(const RasterEdge* edges);              // the outlines of one object
    void add(const Rect& box, const Kinds& sides);  // another box, of which only the straight sides count
    Kind kindOf(Side side) const;
    // Where the outermost outline along a side runs. Rounding may have moved it away from the side.
    int32_t outermostAt(Side side) const;

  private:
    // Edges have a height, so the level parts of an outline are not among them. They are found from the ends
    // of the edges above and below: such a part lies between two ends in one row. Where an edge only goes on
    // in the next one, their two ends cancel each other out.
    struct End {
        const FillColorRecord* fill;
        int32_t y, x;
        int winding;  // what it adds to the winding number; 0: each end turns the fill on or off

        bool isInRowOf(const End& other) const { return fill == other.fill && y == other.y; }
    };

    static bool isLower(Side side) { return side == kLeft || side == kTop; }
    bool isNear(Side side, int32_t at) const;
    void mark(Side side, int32_t at, int32_t from, int32_t to);
    void addEnd(const RasterEdge& edge, int32_t x, int32_t y);
    void markLevelParts();

    const std::array<int32_t, kCount> sides_;
    const Rect pixels_;
    const int32_t pixel_;
    std::array<std::vector<uint8_t>, kCount> marks_;  // for each pixel along a side: which outlines run there
    std::array<int32_t, kCount> outermost_;           // how far beyond each side its outermost outline runs
    std::vector<End> ends_;
};
