#pragma once

#include <cstdint>
#include <utility>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"

// A quadratic curve from (x0, y0) to (x1, y1) with the control point (cx, cy), or a straight line, which has
// its control point at the middle. Every output may be the curve itself.
struct QuadCurve {
    int32_t x0 = 0, y0 = 0, cx = 0, cy = 0, x1 = 0, y1 = 0;
    uint8_t isLine = 0;

    bool operator==(const QuadCurve&) const = default;

    Point start() const { return {x0, y0}; }
    Point control() const { return {cx, cy}; }
    Point end() const { return {x1, y1}; }

    void set(Point p0, Point c, Point p1) { *this = {p0.x, p0.y, c.x, c.y, p1.x, p1.y, 0}; }
    void setLine(Point p0, Point p1) {
        set(p0, middle(p0, p1), p1);
        isLine = 1;
    }
    void setFromFloats(FloatPoint p0, FloatPoint c, FloatPoint p1);  // rounded
    void setLineFromFloats(FloatPoint p0, FloatPoint p1);

    void reverse() {
        std::swap(x0, x1);
        std::swap(y0, y1);
    }
    void splitHalf(QuadCurve* first, QuadCurve* second) const { splitAt(0x8000, first, second); }
    void splitAt(int32_t t, QuadCurve* first, QuadCurve* second) const;  // t: 0 to 1 in 16.16

    void getExtents(Rect* out) const;      // of the three points
    void getTightBounds(Rect* out) const;  // of the curve itself

    // How often the ray from the point toward larger x meets the curve. The row of the curve's upper end
    // belongs to it, that of its lower end does not, so joined curves count a shared end once.
    int crossingCount(Point p) const;

    // Distance of the control point from the chord's middle; 0 for a line.
    int32_t flatness() const { return isLine ? 0 : approxDistance(middle(start(), end()), control()); }
    bool isStronglyCurved() const;

    // Becomes a curve from p0 to p1 shaped like the given one: the offset side of a stroke.
    void follow(const QuadCurve& curve, Point p0, Point p1);

    void toCubic(Point out[4]) const;  // the same curve as a cubic: start, two control points, end
};

// Inline: a curve that has just been written in parts keeps a reader of the whole waiting.
inline void QuadCurve::splitAt(int32_t t, QuadCurve* first, QuadCurve* second) const {
    const Point from = start(), bend = control(), to = end();
    if (isLine) {
        const Point cut = between(from, to, t);
        first->setLine(from, cut);
        second->setLine(cut, to);
        return;
    }
    const Point before = between(from, bend, t), behind = between(bend, to, t);
    const Point cut = between(before, behind, t);
    first->set(from, before, cut);
    second->set(cut, behind, to);
}
