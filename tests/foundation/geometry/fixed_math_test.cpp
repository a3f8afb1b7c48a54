#include "foundation/geometry/fixed_math.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(FixedMath, QuotientsRoundAndSaturate) {
    struct Case {
        int32_t a, b, quotient;
    };
    const Case cases[] = {
        {-100, -150, 43691},    {1, 2, 0x8000},     {0, 0, 0},
        {3, 0, INT32_MAX},      {-3, 0, INT32_MIN}, {40000, 1, INT32_MAX},
        {-40000, 1, INT32_MIN}, {-4, 2, -0x20000},
    };
    for (const Case& t : cases) EXPECT_EQ(fixedDiv(t.a, t.b), t.quotient) << t.a << "/" << t.b;
}

TEST(FixedMath, CosineAndSineFollowTheCircle) {
    for (int32_t angle = -800 * 65536; angle < 800 * 65536; angle += 40503) {
        double radians = angle / 65536.0 * M_PI / 180;
        ASSERT_NEAR(fixedCos(angle), std::cos(radians) * 65536, 2.5) << angle;
        ASSERT_NEAR(fixedSin(angle), std::sin(radians) * 65536, 2.5) << angle;
    }
    // Steps of the table are exact, so that quarter turns are clean.
    const int32_t quarters[] = {65536, 0, -65536, 0};
    for (int i = -8; i <= 8; i++) {
        EXPECT_EQ(fixedCos(i * 90 << 16), quarters[i & 3]) << i;
        EXPECT_EQ(fixedSin(i * 90 << 16), quarters[(i - 1) & 3]) << i;
    }
}

TEST(FixedMath, ArcTangentByQuadrant) {
    struct Case {
        int32_t y, x, degrees;
    };
    const Case cases[] = {{0, 0, 90}, {5, 0, 90},   {-5, 0, -90},   {0, 5, 0},   {0, -5, 180},
                          {7, 7, 45}, {7, -7, 135}, {-7, -7, -135}, {-7, 7, -45}};
    for (const Case& t : cases) EXPECT_EQ(fixedAtan2(t.y, t.x), t.degrees * 65536) << t.y << " " << t.x;
    EXPECT_EQ(pointAngle({INT32_MIN, 0}, {INT32_MAX, 0}), 180 << 16);
    EXPECT_EQ(pointOnCircle(100, 90 << 16, {10, 20}), (Point{10, 120}));
}

TEST(Point, LengthAndNormalizing) {
    EXPECT_EQ((Point{3, -4}.length()), 5);
    EXPECT_EQ((Point{INT32_MIN, INT32_MIN}.length()), INT32_MAX);
    Point p{30, -40}, none;
    p.normalize(10);
    none.normalize(10);
    EXPECT_EQ(p, (Point{6, -8}));
    EXPECT_EQ(none, Point());
    EXPECT_EQ(approxDistance({0, 0}, {-5, 3}), 7);
    EXPECT_EQ(approxDistance({INT32_MIN, 0}, {INT32_MAX, 0}), INT32_MAX);
}
