#include "foundation/geometry/matrix.h"

#include <gtest/gtest.h>

#include <random>

#include "foundation/geometry/fixed_math.h"

namespace {

Matrix make(double a, double b, double c, double d, double tx, double ty, bool floatForm) {
    Matrix m;
    m.set(a, b, c, d, tx, ty, floatForm);
    return m;
}

Point map(const Matrix& m, Point p) {
    m.transformPoint(p, &p);
    return p;
}

}  // namespace

TEST(Matrix, MapsPointsInBothForms) {
    struct Case {
        double a, b, c, d;
        Point in, out;
    };
    const Case cases[] = {
        {1, 0, 0, 1, {5, 7}, {105, -43}},
        {0, 1, -1, 0, {5, 7}, {93, -45}},
        {0.5, 0, 0, 0.25, {-2, -4}, {99, -51}},
        {0.05, 0, 0, 0.05, {10, -10}, {101, -51}},  // both forms go the same way at half a pixel
        {2000, 0, 0, 2000, {2000000, -2000000}, {INT32_MAX, INT32_MIN}},  // never comes back on the other
                                                                          // side
    };
    for (const Case& t : cases) {
        for (bool floatForm : {false, true}) {
            Matrix m = make(t.a, t.b, t.c, t.d, 100, -50, floatForm);
            EXPECT_EQ(map(m, t.in), t.out) << t.a << " " << floatForm;
        }
    }
}

TEST(Matrix, ConcatAppliesTheFirstThenTheSecond) {
    for (int forms = 0; forms < 4; forms++) {
        for (int output = 0; output < 3; output++) {
            Matrix turn = make(0, 1, -1, 0, 10, 20, forms & 1), grow = make(2, 0, 0, 3, -5, 5, forms & 2),
                   other;
            Matrix* out = output == 0 ? &turn : output == 1 ? &grow : &other;
            turn.concat(grow, out);
            EXPECT_EQ(map(*out, {1, 2}), (Point{(10 - 2) * 2 - 5, (20 + 1) * 3 + 5})) << forms << output;
            EXPECT_EQ(out->isFloat, forms != 0);
            EXPECT_EQ(turn.isFloat && grow.isFloat, forms != 0) << "a float input converts the other one too";
        }
    }
}

TEST(Matrix, ConcatFloatLeavesItsInputs) {
    Matrix fixed = make(1.5, 0, 0, 1, 3, 0, false), real = make(2, 0, 0, 1, 0, 0, true), out;
    fixed.concatFloat(real, &out, false);
    EXPECT_FALSE(fixed.isFloat || out.isFloat);
    EXPECT_EQ(out.a, 3 * 65536);
    EXPECT_EQ(out.tx, 6);
}

TEST(Matrix, InverseTakesPointsBack) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> factor(-4, 4);
    std::uniform_int_distribution<int32_t> place(-20000, 20000);
    for (int i = 0; i < 2000; i++) {
        Matrix m = make(factor(random), factor(random), factor(random), factor(random), place(random),
                        place(random), i & 1);
        if (std::abs(m.getA() * m.getD() - m.getB() * m.getC()) < 1) continue;
        Matrix back;
        ASSERT_TRUE(m.invert(&back));
        EXPECT_EQ(back.isFloat, m.isFloat);
        EXPECT_EQ(map(back, map(m, {0, 0})), (Point{0, 0}));
        Point p = {place(random), place(random)}, q = map(back, map(m, p));
        EXPECT_LE(approxDistance(p, q), 8) << i;
    }
}

TEST(Matrix, SingularMatrixHasNoInverse) {
    for (bool floatForm : {false, true}) {
        Matrix flat = make(2, 4, 1, 2, 7, 7, floatForm), identity;
        identity.setIdentity(floatForm);
        EXPECT_FALSE(flat.invert(&flat));
        EXPECT_TRUE(flat.nearlyEqualFloat(identity, 0));
        EXPECT_EQ(flat.isFloat, floatForm);
    }
}

TEST(Matrix, RectangleBoundsAreThoseOfTheCorners) {
    std::mt19937 random(2);
    std::uniform_real_distribution<double> factor(-3, 3);
    std::uniform_int_distribution<int32_t> place(-5000, 5000);
    for (int i = 0; i < 500; i++) {
        Matrix m = make(factor(random), factor(random), factor(random), factor(random), 5, 6, i & 1);
        Rect box, expected, out;
        Rect::fromPoints(place(random), place(random), place(random), place(random), &box);
        for (int corner = 0; corner < 4; corner++) expected.includePoint(map(m, box.getCorner(corner)));
        m.transformRect(box, &out);
        ASSERT_EQ(out, expected) << i;
    }
    Rect empty;
    make(2, 0, 0, 2, 10, 10, true).transformRect(empty, &empty);
    EXPECT_TRUE(empty.isEmpty());
}

TEST(Matrix, RectangleOntoRectangle) {
    for (bool floatForm : {false, true}) {
        Matrix m;
        Rect from{100, 300, -50, 50}, to{0, 50, 10, 410}, out;
        Matrix::mapRectToRect(from, to, &m, floatForm);
        m.transformRect(from, &out);
        EXPECT_EQ(out, to);
        Matrix::mapRectToRect({7, 7, 0, 10}, to, &m, floatForm);  // no width to divide by
        EXPECT_EQ(map(m, {7, 0}), (Point{0, 10}));
    }
}

TEST(Matrix, Kinds) {
    struct Case {
        double a, b, c, d;
        bool notAligned, scaleOnly;
    };
    const Case cases[] = {
        {1, 0, 0, 1, false, true},
        {1 + 1 / 4096.0, 1 / 4096.0, -1 / 4096.0, 1, true, true},
        {1, 17 / 65536.0, 0, 1, true, false},
        {5, 0, 0, 0.5, false, true},
        {-1, 0, 0, 1, false, false},
        {0, 1, -1, 0, false, false},  // a quarter turn keeps rectangles upright
    };
    for (const Case& t : cases) {
        for (bool floatForm : {false, true}) {
            Matrix m = make(t.a, t.b, t.c, t.d, 99, 99, floatForm);
            EXPECT_EQ(m.isNotAxisAligned(), t.notAligned) << t.a << t.b;
            EXPECT_EQ(m.isPositiveScaleOnly(), t.scaleOnly) << t.a << t.b;
        }
    }
}

TEST(Matrix, Decomposes) {
    Matrix turned = make(std::sqrt(0.75), 0.5, -0.5, std::sqrt(0.75), 0, 0, false), wide;
    wide.setScale(2 << 16, 3 << 16);
    wide.concat(turned, &turned);
    Matrix::Parts parts = turned.decompose();
    EXPECT_NEAR(parts.xScale / 65536.0, 2, 0.001);
    EXPECT_NEAR(parts.yScale / 65536.0, 3, 0.001);
    EXPECT_NEAR(parts.rotation / 65536.0, 30, 0.01);
    EXPECT_FALSE(parts.skewed);

    EXPECT_LT(make(-1, 0, 0, 1, 0, 0, true).decompose().yScale, 0);
    EXPECT_FALSE(make(-1, 0, 0, 1, 0, 0, true).decompose().skewed);
    EXPECT_TRUE(make(1, 0, 0.2, 1, 0, 0, true).decompose().skewed);
}

TEST(Matrix, DistanceScalesWithTheMatrix) {
    EXPECT_EQ(make(0.6, 0.8, -0.8, 0.6, 0, 0, true).transformDistance(1000), 1000);
    EXPECT_EQ(make(0, -3, 3, 0, 50, 0, false).transformDistance(7), 21);
}
