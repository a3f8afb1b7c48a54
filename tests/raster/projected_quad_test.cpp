/*
 * Checks how a flat picture placed in space is clipped, projected and painted, and how a screen
 * point is traced back to it. Clipping cuts polygons at a limit on one axis; mapParallelogram
 * gives linear functions of the screen position whose quotients are texel positions. The drawing
 * test runs the whole path: a stage supplies the perspective, project fixes the quad's place, draw
 * hands it to the raster, and flush makes the pixels. Rectangles are written xmin, xmax, ymin,
 * ymax.
 */
#include "raster/projected_quad.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/raster/canvas.h"

namespace {

void expectNear(const Polygon3D& polygon, const std::vector<Point>& expected) {
    // Stops the helper on a size mismatch, so that the loop cannot read past the end of the
    // polygon.
    ASSERT_EQ(polygon.size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i) {
        EXPECT_NEAR(polygon[i].x, expected[i].x, 1e-4) << i;
        EXPECT_NEAR(polygon[i].y, expected[i].y, 1e-4) << i;
    }
}

TEST(ProjectedQuad, ClipsPolygonsAtAPlane) {
    const Polygon3D square = {{0, 0, 0, 1}, {10, 0, 0, 1}, {10, 10, 0, 1}, {0, 10, 0, 1}};
    // The second argument picks the axis, 0 for x and 1 for y. Corner order is kept, starting with
    // the cut at (5, 0) on the first side.
    expectNear(clipPolygonMin(5, 0, square), {{5, 0}, {10, 0}, {10, 10}, {5, 10}});
    expectNear(clipPolygonMax(4, 1, square), {{0, 0}, {10, 0}, {10, 4}, {0, 4}});
    EXPECT_TRUE(clipPolygonMin(11, 0, square).empty());
    EXPECT_TRUE(clipPolygonMax(5, 0, {}).empty());
    // The sides entering and leaving at x = 10 add a cut point each, on top of the two corners
    // already there.
    EXPECT_EQ(clipPolygonMin(10, 0, square).size(), 4u) << "corners on the plane count twice";
}

TEST(ProjectedQuad, BothPartsOfACutPolygonMeet) {
    const Polygon3D triangle = {{0.1f, 0.3f, 1.7f, 1}, {9.7f, 3.9f, 2.3f, 1}, {1.3f, 8.9f, 7.1f, 1}};
    // The limits lie between the corners at x = 1.3 and 9.7, so each one cuts exactly two sides.
    for (float limit = 1.5f; limit < 9; limit += 0.37f) {
        std::vector<Vector4> ends[2];
        for (const Vector4& p : clipPolygonMin(limit, 0, triangle))
            if (p.x == limit) ends[0].push_back(p);
        for (const Vector4& p : clipPolygonMax(limit, 0, triangle))
            if (p.x == limit) ends[1].push_back(p);
        ASSERT_EQ(ends[0].size(), 2u);
        // Compared without tolerance: cut points that differed in the last bit would leave a gap
        // or an overlap between the parts. The two parts may list them in different order.
        EXPECT_TRUE(std::is_permutation(ends[0].begin(), ends[0].end(), ends[1].begin(), ends[1].end()))
            << limit;
    }
}

TEST(ProjectedQuad, MapsTheScreenBackToTheBitmap) {
    const float plain[4] = {1, 0, 1, 0};
    const TextureMapping m = mapParallelogram({0, 0, 1, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}, 1, 3, 3, plain);
    // u / t is the texel in 16.16 fixed point. Three texels span 0 to 2, so the middle is texel 1,
    // or 65536, and the far end 131072.
    EXPECT_NEAR(m.u.at(0.5f, 0.5f) / m.t.at(0.5f, 0.5f), 65536, 1);
    EXPECT_NEAR(m.v.at(0.5f, 1) / m.t.at(0.5f, 1), 131072, 1);

    // Any point of a tilted parallelogram, seen from the origin.
    const Vector4 o{3, -2, 10, 0}, u{5, 1, 2, 0}, v{-1, 4, 3, 0};
    const TextureMapping tilted = mapParallelogram(o, u, v, 1, 100, 50, plain);
    for (float a : {0.0f, 0.25f, 1.0f}) {
        for (float b : {0.0f, 0.5f, 0.75f}) {
            const float x = o.x + a * u.x + b * v.x, y = o.y + a * u.y + b * v.y, z = o.z + a * u.z + b * v.z;
            const float t = tilted.t.at(x / z, y / z);
            // 500 of 65536 is less than a hundredth of a texel.
            EXPECT_NEAR(tilted.u.at(x / z, y / z) / t, a * 99 * 65536, 500);
            EXPECT_NEAR(tilted.v.at(x / z, y / z) / t, b * 49 * 65536, 500);
        }
    }
    // To the last bit, as every texel depends on it.
    const float screen[4] = {0.31f, -17, 0.29f, -11};
    const TextureMapping exact = mapParallelogram(o, u, v, 1, 100, 50, screen);
    // Reordering the float arithmetic in mapParallelogram can change these results, even where the
    // formula stays equivalent.
    EXPECT_EQ(exact.u.perX, 122542.773f);
    EXPECT_EQ(exact.u.origin, -2690011.5f);
    EXPECT_EQ(exact.v.perY, 54272.4844f);

    // Both sides run the same way, so the parallelogram has no area and nothing to sample.
    const TextureMapping flat = mapParallelogram(o, u, u, 1, 100, 50, plain);
    EXPECT_EQ(flat.width.limit, 0);
}

// A stage of 100 by 100 pixels, 90 degrees wide; the eye is 50 pixels away.
Perspective stage(int scale) {
    Perspective p;
    const float half = 50.0f * scale;
    p.focalLength = static_cast<float>(p.projection.perspective(half, half, std::acos(-1.0) / 2));
    Matrix4 screen;
    // After the division by w the projection yields -1 to 1; this takes it to 0 to 100 * scale. It
    // must be appended, as it works on projected coordinates.
    screen.m[0] = screen.m[5] = half;
    screen.m[12] = screen.m[13] = half;
    p.projection.append(screen);
    p.scale = static_cast<float>(scale);
    return p;
}

TEST(ProjectedQuad, BoundsOnTheScreen) {
    Perspective p = stage(4);
    ProjectedQuad quad;
    quad.matrix.appendTranslation(0, 0, p.focalLength);
    Rect bounds;
    // At the focal length sizes are unchanged around the centre 200: x runs from 161 to 242,
    // widened outwards to multiples of 4, giving 160 and 244.
    EXPECT_TRUE(quad.projectBounds(&p, {-39, 42, -40, 40}, &bounds));
    EXPECT_EQ(bounds, (Rect{160, 244, 160, 240})) << "whole pixels";
    EXPECT_EQ(p.farthestZ, p.focalLength);
    EXPECT_FALSE(quad.projectBounds(&p, {5, 5, 0, 10}, &bounds));
    EXPECT_TRUE(bounds.isEmpty());
    EXPECT_FALSE(quad.projectBounds(nullptr, {0, 10, 0, 10}, &bounds));
    // Huge extents are cut down before they reach the bounds.
    EXPECT_TRUE(quad.projectBounds(&p, {0, 100000000, 0, 10}, &bounds));
    EXPECT_LT(bounds.xmax, 140000);
    quad.matrix.appendTranslation(0, 0, -2 * p.focalLength);  // behind the eye
    EXPECT_FALSE(quad.projectBounds(&p, {0, 10, 0, 10}, &bounds));
    EXPECT_EQ(bounds, (Rect{0, 0, 0, 0}));
}

TEST(ProjectedQuad, DrawsThePictureWhereItIsSeen) {
    SoftwareSurface picture(40, 40, kPixels32Alpha);
    ASSERT_TRUE(picture.allocate());
    picture.fillRect({0, 20, 0, 40}, 0xFFFF0000);
    picture.fillRect({20, 40, 0, 30}, 0xFF0000FF);  // below it stays clear
    for (int scale : {1, 4}) {
        Canvas canvas(100, 100, scale);
        canvas.raster.setBackground(255, 255, 255);
        Perspective p = stage(scale);
        ProjectedQuad quad;
        // 40 by 40 pixels around the middle, at twice the distance: 20 by 20 on the screen.
        quad.matrix.appendTranslation(-20.0f * scale, -20.0f * scale, 2 * p.focalLength);
        Rect bounds;
        // Must come before draw, which uses the place found here.
        ASSERT_TRUE(quad.project(&p, {0, 40 * scale, 0, 40 * scale}, 40, 40, &bounds));
        // Moves in subpixels after projection; the two cancel out, so the picture must appear as
        // if never moved.
        quad.translate(10 * scale, 0);
        quad.translate(-10 * scale, 0);
        quad.draw(&canvas.raster, &picture, nullptr, nullptr, nullptr);
        canvas.raster.flush();
        EXPECT_EQ(canvas.at(45, 50), 0xFFFF0000u);
        EXPECT_EQ(canvas.at(55, 50), 0xFF0000FFu);
        // Screen row 58 is 18 below the top at 40, and at half size that is picture row 36,
        // beneath the blue part ending at 30.
        EXPECT_EQ(canvas.at(55, 58), 0xFFFFFFFFu) << "transparent";
        EXPECT_EQ(canvas.at(38, 50), 0xFFFFFFFFu);
        EXPECT_EQ(canvas.at(61, 50), 0xFFFFFFFFu);
    }
}

TEST(ProjectedQuad, FindsThePlaceBehindAPoint) {
    Matrix4 m;
    m.axisRotation(1, 0.7);
    m.appendTranslation(30, 40, 500);
    const Vector4 seen = m.transformPoint(100, 60, 0);
    // Scaled so that z is 1; the direction alone has to lead back to (100, 60) in the plane.
    const Vector4 ray{seen.x / seen.z, seen.y / seen.z, 1, 1};
    const std::optional<FloatPoint> local = projectToPlane(m, ray);
    ASSERT_TRUE(local);
    EXPECT_NEAR(local->x, 100, 0.02);
    EXPECT_NEAR(local->y, 60, 0.02);
    // Flattening y leaves the plane without area, so no single local point belongs to the ray.
    m.prependScale(1, 0, 1);
    EXPECT_FALSE(projectToPlane(m, ray));
}

}  // namespace
