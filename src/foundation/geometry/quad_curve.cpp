#include "foundation/geometry/quad_curve.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/fixed_math.h"

namespace {

Point rounded(FloatPoint p) {
    return {roundToInt(p.x), roundToInt(p.y)};
}

// Widens [low, high], the range of the end points, by the curve's extremum on one axis.
void includeExtremum(int32_t v0, int32_t control, int32_t v1, int32_t* low, int32_t* high) {
    if (control >= *low && control <= *high) return;
    double back = double(v0) - control;
    int32_t extremum = roundToInt(v0 - back * back / (back + (double(v1) - control)));
    *low = std::min(*low, extremum);
    *high = std::max(*high, extremum);
}

// A quadratic polynomial through v0 and v1 with the control value c: v0 + linear * t + square * t * t.
struct Polynomial {
    double constant, linear, square;

    Polynomial(double v0, double c, double v1)
        : constant(v0), linear(2 * (c - v0)), square(v0 - 2 * c + v1) {}

    double at(double t) const { return constant + (linear + square * t) * t; }

    // The t where the polynomial passes `level`, rising or falling. Its slope there is the root of the
    // discriminant; of the two ways to write the solution the one is taken that subtracts nothing.
    double crossing(double level, bool rising) const {
        double above = constant - level;
        double slope = std::sqrt(std::max(0.0, linear * linear - 4 * square * above));
        if (!rising) slope = -slope;
        if (linear * slope < 0) return (slope - linear) / (2 * square);
        double divisor = -linear - slope;
        return divisor == 0 ? 0 : 2 * above / divisor;
    }
};

}  // namespace

void QuadCurve::setFromFloats(FloatPoint p0, FloatPoint c, FloatPoint p1) {
    set(rounded(p0), rounded(c), rounded(p1));
}

void QuadCurve::setLineFromFloats(FloatPoint p0, FloatPoint p1) {
    setLine(rounded(p0), rounded(p1));
}

void QuadCurve::getExtents(Rect* out) const {
    *out = {std::min({x0, cx, x1}), std::max({x0, cx, x1}), std::min({y0, cy, y1}), std::max({y0, cy, y1})};
}

void QuadCurve::getTightBounds(Rect* out) const {
    Rect::fromPoints(x0, y0, x1, y1, out);
    if (isLine) return;
    includeExtremum(x0, cx, x1, &out->xmin, &out->xmax);
    includeExtremum(y0, cy, y1, &out->ymin, &out->ymax);
}

int QuadCurve::crossingCount(Point p) const {
    if (p.x >= std::max({x0, cx, x1}) || p.y < std::min({y0, cy, y1}) || p.y >= std::max({y0, cy, y1}))
        return 0;
    Polynomial x(x0, isLine ? (double(x0) + x1) / 2 : cx, x1);
    Polynomial y(y0, isLine ? (double(y0) + y1) / 2 : cy, y1);
    auto toTheRight = [&](bool rising) { return x.at(y.crossing(p.y, rising)) > p.x ? 1 : 0; };

    // Where the curve leaves the row or the rows above it for those below, or comes back, it crosses the
    // ray's line.
    bool startsBelow = y0 > p.y, endsBelow = y1 > p.y;
    if (startsBelow != endsBelow) return toTheRight(endsBelow);
    bool turns = y.square != 0 && -y.linear / (2 * y.square) > 0 && -y.linear / (2 * y.square) < 1;
    if (!turns || (y.at(-y.linear / (2 * y.square)) > p.y) == startsBelow) return 0;
    return toTheRight(true) + toTheRight(false);
}

bool QuadCurve::isStronglyCurved() const {
    int32_t bulge = flatness();
    return bulge >= 7 && approxDistance(start(), end()) < int64_t(bulge) * 2;
}

void QuadCurve::follow(const QuadCurve& curve, Point p0, Point p1) {
    int32_t chord = Point{curve.x1 - curve.x0, curve.y1 - curve.y0}.length();
    int32_t ratio = chord ? fixedDiv(Point{p1.x - p0.x, p1.y - p0.y}.length(), chord) : 0x10000;
    // The control point is the mean of two: the given one's vectors from either end, scaled and put at p0 and
    // p1.
    auto place = [ratio](int32_t from, int32_t control, int32_t to, int32_t newFrom, int32_t newTo) {
        int64_t vectors = 2 * int64_t(control) - from - to;
        return int32_t((((int64_t(newFrom) + newTo) << 16) + vectors * ratio + 0x10000) >> 17);
    };
    Point c = {place(curve.x0, curve.cx, curve.x1, p0.x, p1.x),
               place(curve.y0, curve.cy, curve.y1, p0.y, p1.y)};
    uint8_t line = curve.isLine;
    set(p0, c, p1);
    isLine = line;
}

void QuadCurve::toCubic(Point out[4]) const {
    constexpr int32_t kTwoThirds = 43690;
    out[0] = start();
    out[1] = between(start(), control(), kTwoThirds);
    out[2] = between(end(), control(), kTwoThirds);
    out[3] = end();
}
