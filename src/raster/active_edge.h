#pragma once

#include <cstdint>

#include "raster/raster_edge.h"

// An edge while the rows it crosses are painted. Its x is advanced from row to row in integers: lines by a
// constant, curves by forward differences, two steps a row.
class ActiveEdge {
  public:
    // Where the edge crosses the top of a row, in whole sub-pixels. `exact`: without antialiasing, curves are
    // followed to the row's border; else to the first step beyond it, which several rows a pixel even out.
    int32_t start(const RasterEdge& edge, int32_t row, bool exact);
    int32_t step();  // to the next row
    bool isUpright() const { return motion_ == kStraight && dx_ == 0; }

    uint32_t fill0, fill1;  // numbers in the edge table
    int32_t endRow;         // the first row that the edge does not cross
    int8_t direction;
    FillRule rule;

  private:
    enum Motion : uint8_t { kStraight, kCurved, kCurvedExactly };

    void startCurve(const RasterEdge& edge);
    void stepCurve();
    int32_t followCurve();
    int32_t column() const { return int32_t((x_ + 0x8000) >> 16); }

    Motion motion_;
    int64_t x_, dx_;  // x in 16.16; its change by row, in 16.16, or of curves by step, in 2^-24

    // Curves only. Rows are counted from the top of the edge.
    int64_t ddx_;
    int32_t y_, dy_, ddy_, rowTop_;
    int32_t stepsLeft_;
};

inline int32_t ActiveEdge::step() {
    if (motion_ != kStraight) return followCurve();
    x_ += dx_;
    return column();
}
