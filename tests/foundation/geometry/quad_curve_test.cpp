#include "foundation/geometry/quad_curve.h"

#include <gtest/gtest.h>

#include <random>

namespace {

FloatPoint pointAt(const QuadCurve& c, double t) {
    double p = (1 - t) * (1 - t), q = 2 * t * (1 - t), r = t * t;
    return {float(p * c.x0 + q * c.cx + r * c.x1), float(p * c.y0 + q * c.cy + r * c.y1)};
}

// Counts crossings by walking the curve in small straight steps.
int crossingsByWalking(const QuadCurve& c, Point p) {
    int count = 0;
    FloatPoint from = pointAt(c, 0);
    for (int i = 1; i <= 4096; i++) {
        FloatPoint to = pointAt(c, i / 4096.0);
        if ((from.y > p.y) != (to.y > p.y)) count += (from.x + to.x) / 2 > p.x;
        from = to;
    }
    return count;
}

class RandomCurves {
  public:
    explicit RandomCurves(int range) : place(-range, range) {}
    Point point() { return {place(random), place(random)}; }
    QuadCurve curve() {
        QuadCurve c;
        Point p = point(), q = point();
        c.set(p, q, point());
        return c;
    }

  private:
    std::mt19937 random{3};
    std::uniform_int_distribution<int32_t> place;
};

}  // namespace

TEST(QuadCurve, SplitsLieOnTheCurve) {
    RandomCurves any(20000);
    for (int i = 0; i < 500; i++) {
        QuadCurve whole = any.curve(), second, first = whole;
        int32_t t = (i * 131) & 0xFFFF;
        first.splitAt(t, &first, &second);
        ASSERT_EQ(first.start(), whole.start());
        ASSERT_EQ(first.end(), second.start());
        ASSERT_EQ(second.end(), whole.end());
        FloatPoint cut = pointAt(whole, t / 65536.0), inFirst = pointAt(whole, t / 131072.0);
        EXPECT_NEAR(first.x1, cut.x, 1.1);
        EXPECT_NEAR(first.y1, cut.y, 1.1);
        EXPECT_NEAR(pointAt(first, 0.5).x, inFirst.x, 1.1);
    }
    QuadCurve line, half;
    line.setLine({0, 0}, {10, 21});
    line.splitHalf(&line, &half);
    EXPECT_TRUE(line.isLine && half.isLine);
    EXPECT_EQ(line.end(), half.start());
}

TEST(QuadCurve, TightBoundsTouchTheCurve) {
    RandomCurves any(3000);
    for (int i = 0; i < 300; i++) {
        QuadCurve c = any.curve();
        Rect bounds, extents;
        c.getTightBounds(&bounds);
        c.getExtents(&extents);
        double xmin = c.x0, xmax = c.x0, ymin = c.y0, ymax = c.y0;
        for (int step = 1; step <= 1024; step++) {
            FloatPoint p = pointAt(c, step / 1024.0);
            xmin = std::min<double>(xmin, p.x), xmax = std::max<double>(xmax, p.x);
            ymin = std::min<double>(ymin, p.y), ymax = std::max<double>(ymax, p.y);
        }
        EXPECT_NEAR(bounds.xmin, xmin, 0.6);
        EXPECT_NEAR(bounds.xmax, xmax, 0.6);
        EXPECT_NEAR(bounds.ymin, ymin, 0.6);
        EXPECT_NEAR(bounds.ymax, ymax, 0.6);
        EXPECT_TRUE(extents.contains(bounds));
    }
}

TEST(QuadCurve, CountsCrossingsOfTheRay) {
    RandomCurves any(100);
    for (int i = 0; i < 3000; i++) {
        QuadCurve c = any.curve();
        Point p = any.point();
        EXPECT_EQ(c.crossingCount(p), crossingsByWalking(c, p)) << i;
    }
    // The rows of a closed outline: each shared end counts once, whichever way its two lines run.
    const Point corners[] = {{0, 0}, {20, 10}, {0, 20}, {-20, 10}};
    for (int32_t y = -1; y <= 20; y++) {
        int inside = 0;
        for (int i = 0; i < 4; i++) {
            QuadCurve side;
            side.setLine(corners[i], corners[(i + 1) & 3]);
            inside += side.crossingCount({0, y});
        }
        EXPECT_EQ(inside & 1, y > 0 && y < 20) << y;
    }
}

TEST(QuadCurve, FlatnessAndOffsetSides) {
    QuadCurve arc, side, line;
    arc.set({0, 0}, {50, 40}, {100, 0});
    line.setLine({0, 0}, {10, 10});
    EXPECT_EQ(arc.flatness(), 40);
    EXPECT_FALSE(arc.isStronglyCurved());
    EXPECT_EQ(line.flatness(), 0);
    arc.cy = 60;
    EXPECT_TRUE(arc.isStronglyCurved());
    side.follow(arc, {-10, 5}, {110, 5});
    EXPECT_EQ(side.control(), (Point{50, 5 + 72}));

    Point cubic[4];
    arc.toCubic(cubic);
    EXPECT_EQ(cubic[1], (Point{33, 40}));
    EXPECT_EQ(cubic[2], (Point{67, 40}));
}
