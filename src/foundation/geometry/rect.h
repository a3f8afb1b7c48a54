#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/numbers.h"

// An axis-aligned rectangle, in twips unless a caller says pixels.
//
// The empty rectangle is marked by xmin == kEmpty (all four sides hold it). It is neutral in unions, stays
// empty under every operation, and overlaps nothing, so callers need not test for it first. Sides and sizes
// saturate: a rectangle that content made too large never turns inside out.
struct Rect {
    static constexpr int32_t kEmpty = 0x7FFFFFF;

    int32_t xmin = kEmpty, xmax = kEmpty, ymin = kEmpty, ymax = kEmpty;

    bool operator==(const Rect&) const = default;

    bool isEmpty() const { return xmin == kEmpty; }
    int32_t width() const { return isEmpty() ? 0 : saturateToInt32(int64_t(xmax) - xmin); }
    int32_t height() const { return isEmpty() ? 0 : saturateToInt32(int64_t(ymax) - ymin); }

    void setEmpty() { *this = Rect(); }
    void setHuge();         // larger than everything that can be drawn
    void normalize();       // an inside-out rectangle becomes empty
    void inset(int32_t d);  // d < 0 grows; one that turns inside out becomes empty
    void outset(int32_t d) { inset(-d); }
    void offset(int32_t dx, int32_t dy);
    void includePoint(Point p);

    bool containsPoint(Point p) const;  // all four sides included
    bool contains(const Rect& b) const;
    bool intersects(const Rect& b) const;            // sharing only a side is no overlap
    void intersect(const Rect& b, Rect* out) const;  // out may be either input, also below
    void unionWith(const Rect& b, Rect* out) const;

    Point getCorner(int i) const;  // 0 to 3: clockwise from (xmin, ymin)

    // Compares `count` consecutive words, as they are: the sides of two rectangles, or the fields of two
    // matrices in fixed form.
    static bool nearlyEqualRaw(const int32_t* a, const int32_t* b, int32_t tolerance, int count);

    // Between two rectangles in proportion: ratio 0 to 1 in 16.16. An empty one does not count.
    static void interpolate(const Rect& from, const Rect& to, int32_t ratio, Rect* out);

    static void fromPoints(int32_t x1, int32_t y1, int32_t x2, int32_t y2, Rect* out);
};
