/*
 * Classifies the sides of a box by marking, for each pixel along a side, where outlines run
 * relative to it. Vertical parts come directly from edges; level parts are rebuilt from edge ends,
 * which are collected, sorted and cleared within one call. So each call must get all edges of one
 * object. The marks build up over the calls, and the questions at the end only count them.
 */
#include "bitmap/cache/box_sides.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>

namespace {

constexpr int32_t kRounding = 1;  // sub-pixels by which an outline may miss the side that it runs on
// Marks: an outline runs on the side, inside the box close to it, or outside.
constexpr uint8_t kOnSide = 1, kInside = 2, kOutside = 4;

}  // namespace

BoxSides::BoxSides(const Rect& box, int32_t pixel)
    : sides_{box.xmin, box.xmax, box.ymin, box.ymax}, pixels_(pixelsAround(box, pixel)), pixel_(pixel) {
    for (int side = 0; side < kCount; ++side)
        marks_[side].resize((side < kTop ? pixels_.height() : pixels_.width()) / pixel);
    outermost_.fill(-kRounding);
}

// Each side moves outward by the rounding first, then to a pixel border; the mask needs a power of
// two. With pixel 4, a lower side at 8 becomes 7 & -4 = 4, and an upper side at 8 becomes 12.
Rect BoxSides::pixelsAround(const Rect& box, int32_t pixel) {
    const auto down = [=](int32_t side) { return (side - kRounding) & -pixel; };
    return {down(box.xmin), -down(-box.xmax), down(box.ymin), -down(-box.ymax)};
}

bool BoxSides::isNear(Side side, int32_t at) const {
    return std::abs(at - sides_[side]) <= kWidestFrame * pixel_;
}

void BoxSides::mark(Side side, int32_t at, int32_t from, int32_t to) {
    if (!isNear(side, at)) return;
    std::vector<uint8_t>& marks = marks_[side];
    const int32_t outward = isLower(side) ? sides_[side] - at : at - sides_[side];
    const uint8_t mark = outward > kRounding ? kOutside : outward < -kRounding ? kInside : kOnSide;
    const int32_t start = side < kTop ? pixels_.ymin : pixels_.xmin;
    // Rounds to the nearest pixel border, so a pixel counts if its center is covered: with pixel 4
    // and start 0, 1 to 6 marks pixels 0 and 1.
    const auto pixelAt = [&](int32_t place) {
        return std::clamp((place - start + pixel_ / 2) / pixel_, 0, int32_t(marks.size()));
    };
    const int32_t first = pixelAt(from), end = pixelAt(to);
    if (first < end && mark == kOnSide) outermost_[side] = std::max(outermost_[side], outward);
    for (int32_t i = first; i < end; ++i) marks[i] |= mark;
}

void BoxSides::add(const RasterEdge* edges) {
    for (const RasterEdge* edge = edges; edge; edge = edge->next) {
        // A straight edge has no control point to respect, so x0 stands in for it.
        const auto [left, right] = std::minmax({edge->x0, edge->x1, edge->straight ? edge->x0 : edge->cx});
        if (right - left <= kRounding) {
            mark(kLeft, left, edge->y0, edge->y1);
            mark(kRight, right, edge->y0, edge->y1);
        }
        addEnd(*edge, edge->x0, edge->y0);
        addEnd(*edge, edge->x1, edge->y1);
    }
    markLevelParts();
}

void BoxSides::add(const Rect& box, const Kinds& sides) {
    const auto isStraight = [&](Side side) { return sides[side] == Kind::kStraight; };
    if (isStraight(kLeft)) mark(kLeft, box.xmin, box.ymin, box.ymax);
    if (isStraight(kRight)) mark(kRight, box.xmax, box.ymin, box.ymax);
    if (isStraight(kTop)) mark(kTop, box.ymin, box.xmin, box.xmax);
    if (isStraight(kBottom)) mark(kBottom, box.ymax, box.xmin, box.xmax);
}

void BoxSides::addEnd(const RasterEdge& edge, int32_t x, int32_t y) {
    if (!isNear(kTop, y) && !isNear(kBottom, y)) return;
    // The two ends of an edge count with opposite signs, so an edge that ends where the next
    // begins adds nothing to the row.
    const int direction = y == edge.y0 ? edge.direction : -edge.direction;
    const End end{edge.fill0, y, x, edge.rule == kWinding ? direction : 0};
    ends_.push_back(end);
    if (edge.rule != kToggleBoth || !edge.fill1) return;
    ends_.push_back(end);
    ends_.back().fill = edge.fill1;
}

void BoxSides::markLevelParts() {
    // Sorting brings the ends of one fill and row together, from left to right, as the running
    // winding needs.
    std::ranges::sort(ends_, {}, [](const End& end) { return std::tuple(end.fill, end.y, end.x); });
    int winding = 0;
    for (size_t i = 0; i + 1 < ends_.size(); ++i) {
        const End &end = ends_[i], &next = ends_[i + 1];
        // Ends at x 10 and 50 with windings 1 and -1 give 1, then 0: only 10 to 50 is filled on
        // one side of the row and gets marked.
        winding = end.winding ? winding + end.winding : !winding;
        if (!end.isInRowOf(next)) {
            winding = 0;
        } else if (winding) {
            mark(kTop, end.y, end.x, next.x);
            mark(kBottom, end.y, end.x, next.x);
        }
    }
    ends_.clear();
}

BoxSides::Kind BoxSides::kindOf(Side side) const {
    constexpr int32_t kLeastPart = 4;
    const std::vector<uint8_t>& marks = marks_[side];
    const auto count = [&](uint8_t wanted) {
        return std::ranges::count_if(marks, [=](uint8_t mark) { return (mark & wanted) == wanted; });
    };
    const std::ptrdiff_t outlines = count(kOnSide), frames = count(kOnSide | kInside);
    // One pixel with an outline outside rules the side out. Of 40 pixels, at least 11 must have an
    // outline on the side; with 11, 6 that also have one inside make a thin frame.
    if (outlines * kLeastPart <= std::ssize(marks) || count(kOutside)) return Kind::kOther;
    return frames * 2 > outlines ? Kind::kThinFrame : Kind::kStraight;
}

int32_t BoxSides::outermostAt(Side side) const {
    return isLower(side) ? sides_[side] - outermost_[side] : sides_[side] + outermost_[side];
}
