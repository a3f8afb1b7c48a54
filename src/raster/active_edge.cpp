/*
 * Finds where an edge crosses successive rows. start() sets up a line or a curve and brings it to
 * the first wanted row, and step() then moves it down row by row, for curves through
 * followCurve().
 */
#include "raster/active_edge.h"

#include <array>

#include "foundation/fixed_math.h"

namespace {

// 1 / n in 2^-24.
constexpr auto reciprocals = [] {
    std::array<int32_t, 2 * RasterEdge::kMaxCurveRows + 1> table{};
    // Entry 0 stays 0 and is not meant for use. Entry 4 is 0x400000, a quarter.
    for (int32_t n = 1; n < int32_t(table.size()); ++n) table[n] = 0x1000000 / n;
    return table;
}();

}  // namespace

int32_t ActiveEdge::start(const RasterEdge& edge, int32_t row, bool exact) {
    endRow = edge.y1;
    direction = edge.direction;
    rule = edge.rule;
    x_ = int64_t(edge.x0) << 16;
    // A curve too tall for the table is drawn as the line between its ends. The edge must span at
    // least one row, or the division fails.
    if (edge.straight || edge.y1 - edge.y0 > RasterEdge::kMaxCurveRows) {
        dx_ = (int64_t(edge.x1 - edge.x0) << 16) / (edge.y1 - edge.y0);
        motion_ = kStraight;
        // From x 10 to 20 over 4 rows dx_ is 2.5, so row 1 gives 12.5, rounded to 13.
        x_ += (row - edge.y0) * dx_;
        return column();
    }
    motion_ = exact ? kCurvedExactly : kCurved;
    startCurve(edge);
    int32_t x = edge.x0;
    // Curves cannot jump ahead; they are stepped down from their top.
    for (int32_t r = edge.y0; r < row; ++r) x = step();
    return x;
}

void ActiveEdge::startCurve(const RasterEdge& edge) {
    stepsLeft_ = 2 * (edge.y1 - edge.y0);
    // Two rows make 4 steps: r is 1/4 and r2 is 1/16, or 0x100000.
    const int64_t r = reciprocals[stepsLeft_], r2 = (r * r + 0x800000) >> 24;
    dx_ = 2 * (int64_t(edge.cx) - edge.x0) * r;
    dy_ = int32_t(2 * (int64_t(edge.cy) - edge.y0) * r);
    ddx_ = 2 * (int64_t(edge.x0) - 2 * int64_t(edge.cx) + edge.x1) * r2;
    ddy_ = int32_t(2 * (int64_t(edge.y0) - 2 * int64_t(edge.cy) + edge.y1) * r2);
    y_ = rowTop_ = 0;
}

inline void ActiveEdge::stepCurve() {
    // Positions take the old differences before these change; the shift turns 2^-24 into 16.16.
    y_ += dy_ >> 8;
    dy_ += ddy_;
    x_ += dx_ >> 8;
    dx_ += ddx_;
    --stepsLeft_;
}

int32_t ActiveEdge::followCurve() {
    rowTop_ += 0x10000;
    if (motion_ == kCurved) {
        while (stepsLeft_ >= 0 && y_ < rowTop_) stepCurve();
        return column();
    }
    const int64_t lastX = x_;
    const int32_t lastY = y_;
    while (stepsLeft_ >= 0 && y_ < rowTop_) stepCurve();
    // No height was gained, so there is no chord to divide by.
    if (y_ == lastY) return column();
    // Back along the chord to the row's border.
    const int64_t back = ((rowTop_ - y_) * (x_ - lastX) + 0x8000) >> 16;
    // If y went from 0 to 1.25 and x from 0 to 10, the border at 1 gives 10 - 2 = 8. x_ itself
    // stays on the curve for the next row.
    return int32_t((x_ + fixedDiv(saturateToInt32(back), y_ - lastY) + 0x8000) >> 16);
}
