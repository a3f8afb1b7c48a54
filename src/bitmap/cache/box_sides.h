#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "foundation/geometry/rect.h"
#include "raster/scan/raster_edge.h"

// Finds what the sides of a box look like. Straight ones have an outline along more than a quarter of their
// length, so they may end in round corners, but circles have none. Where another outline runs beside that,
// the side is the outer one of a thin frame.
//
// In sub-pixels. Give it all outlines that reach the sides, object by object.
class BoxSides {
  public:
    enum Side { kLeft, kRight, kTop, kBottom, kCount };
    enum class Kind : uint8_t { kOther, kThinFrame, kStraight };
    using Kinds = std::array<Kind, kCount>;
    static constexpr int32_t kFrame = 3;  // pixels: as wide as a thin frame is at most

    BoxSides(const Rect& box, int32_t pixel);
    static Rect pixelsAround(const Rect& box, int32_t pixel);  // that a side may lie in

    void add(const RasterEdge* edges);
    void add(const Rect& box, const Kinds& sides);  // another one
    Kind kindOf(Side side) const;
    int32_t outermostAt(Side side) const;  // the outline that runs there; it may be rounded otherwise

  private:
    // A level part of an outline lies between two ends of edges in one row. Where one edge goes on for
    // another there is none.
    struct End {
        const FillColorRecord* fill;
        int32_t y, x;
        int winding;  // 0: it toggles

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
    std::array<std::vector<uint8_t>, kCount> marks_;  // for each of the pixels along a side, what runs there
    std::array<int32_t, kCount> outermost_;           // of the outlines there, how far beyond the side
    std::vector<End> ends_;
};
