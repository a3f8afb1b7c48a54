/*
 * Checks how curves become the edges the renderer follows, and that their shape survives it. A
 * curve handed to EdgeBuilder ends up as a list of RasterEdge pieces that run downward, or only
 * widens the bounds of fills, depending on boundsFlags. The first tests call the builder directly
 * and read the list or the bounds; the last one paints a disc and measures its area.
 */
#include "raster/scan/edge_builder.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/raster/canvas.h"

namespace {

QuadCurve line(int x0, int y0, int x1, int y1) {
    QuadCurve c;
    c.setLine({x0, y0}, {x1, y1});
    return c;
}

// Edges as "x0,y0 cx,cy x1,y1 direction", from the top down.
std::string edgesOf(const QuadCurve& curve, int version) {
    Canvas canvas(8, 8, 4, kPixels32, version);
    RasterEdge* edges = nullptr;
    EdgeBuilder builder(&canvas, &edges);
    // The fill is set before addCurve, so that the edges have something to bound.
    builder.fill0 = canvas.newFill();
    builder.addCurve(curve);
    std::vector<const RasterEdge*> sorted;
    for (const RasterEdge* e = edges; e; e = e->next) sorted.push_back(e);
    // The order within the list is not part of the test. Edges with equal y0 could come out either
    // way, so no case may have two that start at the same height.
    std::sort(sorted.begin(), sorted.end(), [](auto* a, auto* b) { return a->y0 < b->y0; });
    std::string text;
    for (const RasterEdge* e : sorted) {
        for (int v : {e->x0, e->y0}) text += std::to_string(v) + " ";
        if (!e->straight) text += "(" + std::to_string(e->cx) + " " + std::to_string(e->cy) + ") ";
        // All edges are stored from the top down, and direction remembers which way the curve ran.
        text += std::to_string(e->x1) + " " + std::to_string(e->y1) + (e->direction < 0 ? " up; " : "; ");
    }
    return text;
}

}  // namespace

TEST(EdgeBuilder, MakesDownwardPieces) {
    // Level curves give nothing, and others are split where they turn: for 0,0 30,100 60,50 that
    // is at t = 2/3, the point 40,67. Wide or tall curves are cut into more pieces, in some cases
    // depending on the version. Points far to the side are pulled in to about 131000, while what
    // lies far above is dropped.
    struct {
        QuadCurve curve;
        int version;
        const char* edges;
    } cases[] = {
        {line(0, 10, 40, 10), 8, ""},
        {{0, 10, 20, 10, 40, 10, 0}, 8, ""},
        {line(5, 30, 9, 10), 8, "9 10 5 30 up; "},
        {line(0, 0, 400, 2000), 8, "0 0 400 2000; "},
        {{0, 0, 9, 9, 20, 18, 0}, 8, "0 0 20 18; "},            // nearly straight
        {{0, 0, 30, 52, 60, 50, 0}, 8, "0 0 (30 50) 60 50; "},  // bends over by a trifle
        {{0, 0, 30, 100, 60, 50, 0}, 8, "0 0 (20 67) 40 67; 60 50 (50 67) 40 67 up; "},
        {{60, 50, 30, 100, 0, 0, 0}, 8, "0 0 (20 67) 40 67 up; 60 50 (50 67) 40 67; "},
        {{0, 0, 100, 0, 400, 100, 0}, 7, "0 0 (100 0) 400 100; "},
        {{0, 0, 100, 0, 400, 100, 0}, 8, "0 0 (50 0) 150 25; 150 25 (250 50) 400 100; "},  // wide
        {{0, 600, 300, 300, 0, 0, 0},
         7,
         "0 0 (75 75) 113 150 up; 113 150 (150 225) 150 300 up; 150 300 (150 375) 113 450 up; "
         "113 450 (75 525) 0 600 up; "},  // tall
        {line(-500000, 10, -400000, 20), 8,
         "-131008 10 -131008 20; "},  // still switches what lies right of it
        {{500000, 900, 600000, 500, 500000, 0, 0}, 8, "131007 0 131007 900 up; "},
        {line(0, -500000, 5, -400000), 8, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(edgesOf(c.curve, c.version), c.edges);
}

// Adds one arc in several modes and follows which of the two fills, and which of its two bounds,
// receives it.
TEST(EdgeBuilder, CollectsBounds) {
    Canvas canvas(8, 8, 4);
    RasterEdge* edges = nullptr;
    EdgeBuilder builder(&canvas, &edges);
    FillColorRecord *solid = builder.fill0 = canvas.newFill(),
                    *gradient = builder.fill1 = canvas.newFill(kGradientFill);
    // The arc climbs to half the height of its control point, so exact bounds end at 50 and not at
    // 100.
    const QuadCurve arc{0, 0, 50, 100, 100, 0, 0};
    builder.boundsFlags = EdgeBuilder::kOnlyBounds | EdgeBuilder::kSampledFirst;
    builder.addCurve(arc);
    builder.boundsFlags = EdgeBuilder::kOnlyBounds | EdgeBuilder::kSampledSecond;
    // The matrix moves the second bounds by 1000. It stays in force for the last call, too.
    builder.hasBoundsMatrix = true;
    builder.boundsMatrix.tx = 1000;
    builder.addCurve(arc);
    // With kOnlyBounds no edges may be made at all.
    EXPECT_EQ(edges, nullptr);
    EXPECT_EQ(gradient->clipBounds()[0], (Rect{0, 100, 0, 50}));
    EXPECT_EQ(gradient->clipBounds()[1], (Rect{1000, 1100, 0, 50}));
    // The sampled flags reach the gradient but not the solid fill; only kEveryFirst below includes
    // that one.
    EXPECT_TRUE(solid->clipBounds()[0].isEmpty());
    builder.boundsFlags = EdgeBuilder::kOnlyBounds | EdgeBuilder::kEveryFirst;
    builder.addCurve(arc);
    EXPECT_EQ(solid->clipBounds()[0], (Rect{1000, 1100, 0, 50}));
}

// A disc of curves covers the area of a disc, at each quality and size.
TEST(EdgeBuilder, CurvesKeepTheirShape) {
    for (int scale : {1, 2, 4}) {
        for (double radius : {8.0, 20.0, 90.0}) {
            Canvas c(200, 200, scale);
            std::vector<double> points;
            for (int i = 0; i < 16; ++i) {
                // Even points lie on the circle, 45 degrees apart, and odd ones are the control
                // points where the tangents meet: for radius 8 that is 8 / cos(22.5 degrees),
                // about 8.66.
                const double r = i % 2 ? radius / std::cos(M_PI / 8) : radius, angle = i * M_PI / 8;
                points.insert(points.end(), {100 + r * std::cos(angle), 100 + r * std::sin(angle)});
            }
            c.raster.setBackground(0, 0, 0);
            c.add(points, c.solid(0xFFFFFFFF), kWinding, true);
            c.raster.flush();
            double area = 0;
            // White on black makes each channel the coverage of its pixel, so the sum is the area
            // in pixels.
            for (int y = 0; y < 200; ++y)
                for (int x = 0; x < 200; ++x) area += (c.at(x, y) & 255) / 255.0;
            // The error allowed shrinks as the outline gets finer: 0.08 for radius 8 at scale 1,
            // under 0.007 for radius 90 at scale 4.
            EXPECT_NEAR(area / (M_PI * radius * radius), 1, 0.6 / (radius * scale) + 0.005)
                << scale << " " << radius;
        }
    }
}
