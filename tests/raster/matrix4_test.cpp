/*
 * Checks 4 by 4 matrix arithmetic against values worked out by hand and by undoing one operation
 * with another. Points are multiplied from the left, so an appended step acts after what the
 * matrix already does and a prepended one before it; row 3 holds the move. The helpers build
 * inputs from a fresh identity and compare element by element within a tolerance. The
 * decomposition tests put the parts together again in a fixed order and expect the input back.
 * Where invert and pointAt refuse, the matrix must stay unchanged.
 */
#include "raster/matrix4.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "foundation/geometry/matrix.h"

namespace {

constexpr double kPi = 3.14159265358979323846;

void expectNear(const Matrix4& a, const Matrix4& b, float tolerance = 1e-4f) {
    for (int i = 0; i < 16; ++i) EXPECT_NEAR(a.m[i], b.m[i], tolerance) << "element " << i;
}

void expectNear(const Vector4& a, const Vector4& b, float tolerance = 1e-4f) {
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
    EXPECT_NEAR(a.w, b.w, tolerance);
}

Matrix4 diagonal(float x, float y, float z) {
    Matrix4 m;
    m.appendScale(x, y, z);
    return m;
}

// Turned, scaled and moved.
Matrix4 sample() {
    // Rotations and moves keep the determinant, so it stays 2 * 3 * 0.5 = 3, as the determinant
    // test expects. The scale comes first, which lets decompose give back these three factors.
    Matrix4 m = diagonal(2, 3, 0.5f);
    m.axisRotation(2, 0.4);
    m.axisRotation(0, -0.7);
    m.appendTranslation(10, 20, 30);
    return m;
}

TEST(Matrix4, PointsAreRowVectors) {
    Matrix4 m;
    m.axisRotation(2, kPi / 2);
    m.appendTranslation(100, 0, 0);
    // (1, 0, 0) turns to (0, 1, 0) and then moves to (100, 1, 0).
    expectNear(m.transformPoint(1, 0, 0), {100, 1, 0, 1});
    Matrix4 prepended = m;
    prepended.prependAxisRotation(2, kPi / 2);
    // The prepended turn acts first: (1, 0, 0) becomes (0, 1, 0), the older turn makes that (-1,
    // 0, 0), and the move gives 99.
    expectNear(prepended.transformPoint(1, 0, 0), {99, 0, 0, 1});
    const Matrix4 before = m;
    // Axes are numbered 0 to 2; 3 names none and must change nothing.
    m.axisRotation(3, 1);
    EXPECT_EQ(m, before);

    Matrix4 axisAngle;
    axisAngle.axisAngleRotation(0.8, {0, 1, 0, 0});
    Matrix4 axis;
    axis.axisRotation(1, 0.8);
    expectNear(axisAngle, axis);
    expectNear(sample().transformVector({1, 2, 3, 1}), sample().transformPoint(1, 2, 3));
}

TEST(Matrix4, TakesOverPlaneMatrices) {
    Matrix plane;
    // Integer plane matrices hold 16.16 fixed point: 0x18000 is 1.5 and -0x8000 is -0.5.
    plane.a = 0x18000;
    plane.c = -0x8000;
    plane.tx = 7;
    Matrix4 m;
    // The second argument becomes the z scale in element 10.
    m.fromMatrix2D(plane, 5);
    Matrix4 expected;
    expected.setRow(0, {1.5f, 0, 0, 0});
    expected.setRow(1, {-0.5f, 1, 0, 0});
    expected.setRow(2, {0, 0, 5, 0});
    expected.setRow(3, {7, 0, 0, 1});
    expectNear(m, expected, 1e-6f);
    plane.toFloat();
    // m still has the z scale 5, so old content must be overwritten. The values are exact in
    // float, hence tolerance 0.
    m.fromMatrix2DUnitZ(plane);
    expected.m[10] = 1;
    expectNear(m, expected, 0);
}

TEST(Matrix4, DeterminantAndInverse) {
    EXPECT_EQ(Matrix4().determinant(), 1);
    EXPECT_NEAR(sample().determinant(), 3, 1e-4);
    Matrix4 perspective = sample();
    // Elements 3, 7 and 11 feed w, so inverting just the linear part and the move would not be
    // enough here.
    perspective.m[3] = 0.01f;
    perspective.m[7] = -0.02f;
    perspective.m[11] = 0.5f;
    Matrix4 inverse = perspective;
    ASSERT_TRUE(inverse.invert());
    EXPECT_NEAR(inverse.determinant() * perspective.determinant(), 1, 1e-4);
    inverse.append(perspective);
    expectNear(inverse, Matrix4());

    Matrix4 swapped;  // needs other pivots than the diagonal
    swapped.setRow(0, {0, 1, 0, 0});
    swapped.setRow(1, {1, 0, 0, 0});
    Matrix4 back = swapped;
    ASSERT_TRUE(back.invert());
    // Swapping x and y twice restores them, so the matrix is its own inverse.
    EXPECT_EQ(back, swapped);
    EXPECT_EQ(swapped.determinant(), -1);

    Matrix4 flat = diagonal(1, 0, 1);
    const Matrix4 before = flat;
    EXPECT_FALSE(flat.invert());
    EXPECT_EQ(flat, before);
    EXPECT_EQ(flat.determinant(), 0);
}

TEST(Matrix4, ProjectsToWholeUnits) {
    Matrix4 lens;
    // Half the angle is 45 degrees with tangent 1, so the focal length equals the width. Element 5
    // is 200 / 100 = 2 to make up for the lower height.
    EXPECT_NEAR(lens.perspective(200, 100, kPi / 2), 200, 1e-9);
    EXPECT_NEAR(lens.m[0], 1, 1e-6);
    EXPECT_NEAR(lens.m[5], 2, 1e-6);
    // Together these make w the depth z, so that dividing by w shrinks what is far away.
    EXPECT_EQ(lens.m[11], 1);
    EXPECT_EQ(lens.m[15], 0);
    Matrix4 away;
    away.appendTranslation(0, 0, 4);
    const int32_t in[2] = {100, 50};
    int32_t out[2];
    away.projectPoint2D(in, out, lens);
    // x is 100 / 4 and y is 50 * 2 / 4; the next point has x = 50 / 4 = 12.5.
    EXPECT_EQ(out[0], 25);
    EXPECT_EQ(out[1], 25);
    const int32_t corner[2] = {50, 50};
    away.projectPoint2D(corner, out, lens);
    EXPECT_EQ(out[0], 12) << "halves go to the even number";
    Matrix4().projectPoint2D(in, out, lens);  // w is 0: no division
    EXPECT_EQ(out[1], 100);
    // x is 8 / 2 and y is 8 * 2 / 2, while w comes back as the divisor 2.
    expectNear(lens.transformPointDivide(8, 8, 2), {4, 8, 2, 2});
}

TEST(Matrix4, DecomposesIntoPlaceRotationAndScale) {
    Vector4 place, scale;
    Matrix4 rotation;
    ASSERT_TRUE(sample().decompose(&place, &rotation, &scale));
    expectNear(place, {10, 20, 30, 0});
    expectNear(scale, {2, 3, 0.5f, 0});
    Matrix4 again = rotation;
    // The scale has to act before the rotation; appended after it, it would stretch along the
    // wrong axes.
    again.prependScale(scale.x, scale.y, scale.z);
    again.appendTranslation(place.x, place.y, place.z);
    expectNear(again, sample());

    ASSERT_TRUE(diagonal(1.0005f, 2, 3).decompose(&place, &rotation, &scale));
    EXPECT_EQ(scale.x, 1) << "snapped";
    // A rotation cannot mirror, so the minus sign must come out in the scale.
    ASSERT_TRUE(diagonal(2, 2, -2).decompose(&place, &rotation, &scale));
    EXPECT_EQ(scale, (Vector4{2, 2, -2, 0})) << "mirrored";
    EXPECT_FALSE(diagonal(1, 1, 0).decompose(&place, &rotation, &scale));

    Vector4 euler;
    Matrix4 turned;
    // The angles come back as given because decomposeEuler assumes this same order: x, then y,
    // then z.
    turned.axisRotation(0, 0.1);
    turned.axisRotation(1, 0.2);
    turned.axisRotation(2, 0.3);
    ASSERT_TRUE(turned.decomposeEuler(&place, &euler, &scale));
    expectNear(euler, {0.1f, 0.2f, 0.3f, 0});
}

TEST(Matrix4, ShearsAndAllElseRebuildTheMatrix) {
    // A fixed seed repeats the same matrices in each run. Their last column is 0, 0, 0, 1, which
    // leaves out perspective.
    std::mt19937 random(3);
    std::uniform_real_distribution<float> any(-2, 2);
    for (int round = 0; round < 50; ++round) {
        Matrix4 m;
        for (int i = 0; i < 4; ++i)
            m.setRow(i, {any(random), any(random), any(random), i == 3 ? 1.0f : 0.0f});
        // Nearly flat matrices would magnify rounding errors beyond the tolerance below.
        if (std::fabs(m.determinant()) < 0.3f) continue;
        Vector4 place, scale;
        Matrix4 shearA, shearB, rotation;
        ASSERT_TRUE(m.decomposeShear(&place, &shearA, &shearB, &rotation, &scale));
        // The parts fit together in this order only: scale, rotation, shearB, shearA, move.
        Matrix4 again = diagonal(scale.x, scale.y, scale.z);
        again.append(rotation);
        again.append(shearB);
        again.append(shearA);
        again.appendTranslation(place.x, place.y, place.z);
        expectNear(again, m, 0.005f);
    }
    Vector4 place, scale;
    Matrix4 shearA, shearB, rotation;
    ASSERT_TRUE(diagonal(2, 3, 4).decomposeShear(&place, &shearA, &shearB, &rotation, &scale));
    EXPECT_EQ(shearA, Matrix4());
    EXPECT_EQ(shearB, Matrix4());
}

TEST(Matrix4, RefusesScalesThatCannotBeUndone) {
    EXPECT_FALSE(diagonal(2, 3, 4).canScale(1, 1e-6f, 1));
    EXPECT_TRUE(diagonal(2, 3, 4).canScale(0.5f, 1, -1));
    // x has no extent left, so shrinking it is refused, while the factor 1.5 below passes.
    EXPECT_FALSE(diagonal(0, 1, 1).canScale(0.5f, 2, 2));
    EXPECT_TRUE(diagonal(0, 1, 1).canScale(1.5f, 2, 2)) << "growing is never refused";
}

TEST(Matrix4, QuaternionsAndMatricesAgree) {
    EXPECT_EQ(Matrix4().toQuaternion(), (Quaternion{0, 0, 0, 1}));
    const Vector4 axes[] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0.6f, 0, 0.8f, 0}};
    for (const Vector4& axis : axes) {
        for (double angle : {0.3, 2.0, 3.1}) {  // the last ones have a negative trace
            Matrix4 turned, again;
            turned.axisAngleRotation(angle, axis);
            // At 3.1 the w part, the cosine of half the angle, is only about 0.02, so deriving the
            // other parts by dividing by it would be inaccurate.
            const Quaternion q = turned.toQuaternion();
            again.fromQuaternion(q, true);
            expectNear(again, turned);
            Vector4 axisBack;
            double angleBack;
            quaternionToAxisAngle(q, &axisBack, &angleBack);
            EXPECT_NEAR(angleBack, angle, 1e-3);
            expectNear(axisBack, {axis.x, axis.y, axis.z, 1}, 1e-3f);
        }
    }
    // Close to each other: straight between the two; else along the arc, the short way round.
    const float c = 0.995f, s = std::sqrt(1 - c * c);
    // The straight midpoint is not brought back to length 1: its w is 0.9975, where the arc would
    // give about 0.9987.
    expectNear(quaternionSlerp({0, 0, 0, 1}, {s, 0, 0, c}, 0.5f), {s / 2, 0, 0, (1 + c) / 2}, 1e-6f);
    expectNear(quaternionSlerp({0, 0, 0, 1}, {-1, 0, 0, 0}, 0.5f), {-std::sqrt(0.5f), 0, 0, std::sqrt(0.5f)},
               1e-6f);

    Matrix4 from, to;
    to.axisRotation(2, 1.0);
    to.appendTranslation(10, 0, 0);
    from.interpolate(to, 0.5f);
    Matrix4 half;
    half.axisRotation(2, 0.5);
    half.appendTranslation(5, 0, 0);
    expectNear(from, half);
}

TEST(Matrix4, TurnsToFaceATarget) {
    Matrix4 m = diagonal(2, 2, 2);
    m.appendTranslation(0, 0, 10);
    const Matrix4 original = m;
    // The z row points away from the target: seen from (0, 0, 10) the origin lies towards -z, and
    // the row stays (0, 0, 2). Scale and place are kept.
    ASSERT_TRUE(m.pointAt({0, 0, 0, 0}, {0, 1, 0, 0}));
    expectNear(m.row(2), {0, 0, 2, 0});
    expectNear(m.row(3), {0, 0, 10, 1});

    m = original;
    ASSERT_TRUE(m.pointAt({-10, 0, 10, 0}, {0, 1, 0, 0}));
    expectNear(m.row(2), {2, 0, 0, 0});

    m = original;
    EXPECT_FALSE(m.pointAt({0, 0, 10, 0}, {0, 1, 0, 0})) << "it is there already";
    EXPECT_FALSE(m.pointAt({0, 10, 10, 0}, {0, 1, 0, 0})) << "up lies in the direction";
    EXPECT_EQ(m, original);
    Matrix4 flat = diagonal(1, 0, 1);
    EXPECT_FALSE(flat.pointAt({1, 2, 3, 0}, {0, 1, 0, 0}));
}

}  // namespace
