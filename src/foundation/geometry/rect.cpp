/*
 * Moves, grows, joins, cuts and blends rectangles while respecting the mark of the empty one.
 * Operations that shift sides test for emptiness first, since moving the marked xmin would turn
 * nothing into an ordinary rectangle. Results are built as a whole before they are assigned, so an
 * output may also be an input.
 */
#include "foundation/geometry/rect.h"

#include <algorithm>
#include <cstdlib>

namespace {

// The sum is formed in 64 bits and then saturated, so a side far out does not wrap round.
int32_t moved(int32_t side, int64_t distance) {
    return saturateToInt32(side + distance);
}

}  // namespace

void Rect::setHuge() {
    *this = {-0x7FFFFFE, 0x7FFFFFE, -0x7FFFFFE, 0x7FFFFFE};
}

void Rect::normalize() {
    if (xmin > xmax || ymin > ymax) setEmpty();
}

void Rect::inset(int32_t d) {
    if (isEmpty()) return;
    *this = {moved(xmin, d), moved(xmax, -int64_t(d)), moved(ymin, d), moved(ymax, -int64_t(d))};
    // Sides at 0 and 10 inset by 6 become 6 and 4, which normalize turns into the empty rectangle.
    normalize();
}

void Rect::offset(int32_t dx, int32_t dy) {
    if (!isEmpty()) *this = {moved(xmin, dx), moved(xmax, dx), moved(ymin, dy), moved(ymax, dy)};
}

void Rect::includePoint(Point p) {
    // With kEmpty as xmax the maximum below would stay kEmpty, so the first point sets all four
    // sides.
    if (isEmpty()) {
        *this = {p.x, p.x, p.y, p.y};
        return;
    }
    *this = {std::min(xmin, p.x), std::max(xmax, p.x), std::min(ymin, p.y), std::max(ymax, p.y)};
}

bool Rect::containsPoint(Point p) const {
    return !isEmpty() && p.x >= xmin && p.x <= xmax && p.y >= ymin && p.y <= ymax;
}

bool Rect::contains(const Rect& b) const {
    return !isEmpty() && !b.isEmpty() && b.xmin >= xmin && b.xmax <= xmax && b.ymin >= ymin && b.ymax <= ymax;
}

bool Rect::intersects(const Rect& b) const {
    return !isEmpty() && !b.isEmpty() && xmin < b.xmax && b.xmin < xmax && ymin < b.ymax && b.ymin < ymax;
}

void Rect::intersect(const Rect& b, Rect* out) const {
    if (!intersects(b)) return out->setEmpty();
    *out = {std::max(xmin, b.xmin), std::min(xmax, b.xmax), std::max(ymin, b.ymin), std::min(ymax, b.ymax)};
}

void Rect::unionWith(const Rect& b, Rect* out) const {
    if (isEmpty() || b.isEmpty()) {
        *out = isEmpty() ? b : *this;
        return;
    }
    *out = {std::min(xmin, b.xmin), std::max(xmax, b.xmax), std::min(ymin, b.ymin), std::max(ymax, b.ymax)};
}

Point Rect::getCorner(int i) const {
    return {i == 1 || i == 2 ? xmax : xmin, i >= 2 ? ymax : ymin};
}

bool Rect::nearlyEqualRaw(const int32_t* a, const int32_t* b, int32_t tolerance, int count) {
    for (int i = 0; i < count; i++) {
        if (std::llabs(int64_t(a[i]) - b[i]) > tolerance) return false;
    }
    return true;
}

void Rect::interpolate(const Rect& from, const Rect& to, int32_t ratio, Rect* out) {
    if (from.isEmpty() || to.isEmpty()) return from.unionWith(to, out);
    // 0x8000 is one half in 16.16 and rounds to the nearest: halfway from 0 to 5 gives 3, not 2.
    auto side = [ratio](int32_t p, int32_t q) {
        return int32_t(p + (((int64_t(q) - p) * ratio + 0x8000) >> 16));
    };
    *out = {side(from.xmin, to.xmin), side(from.xmax, to.xmax), side(from.ymin, to.ymin),
            side(from.ymax, to.ymax)};
}

void Rect::fromPoints(int32_t x1, int32_t y1, int32_t x2, int32_t y2, Rect* out) {
    *out = {std::min(x1, x2), std::max(x1, x2), std::min(y1, y2), std::max(y1, y2)};
}
