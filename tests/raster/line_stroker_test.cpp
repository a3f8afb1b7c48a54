/*
 * Strokes lines and curves and checks the resulting edges, either by their extent and number or by
 * painting them and reading pixels. Each stroke follows the same order: set the width and fill,
 * add connected segments, finish, and only then look at the edges or give them to the raster. Some
 * tests use fixed shapes with known numbers. Others draw random paths from a constant seed and
 * check rules that hold for any path, such as how far ink may reach; their failures name the
 * round, which comes out the same on each run.
 */
#include "raster/line_stroker.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <random>

#include "tests/raster/canvas.h"

namespace {

// The join takes two bits from bit 4. The cap goes in twice, from bit 6 and from bit 8. Further
// flags such as hinting are simply added by the caller.
constexpr uint16_t style(LineJoin join, LineCap cap, int more = 0) {
    return static_cast<uint16_t>(join << 4 | cap << 6 | cap << 8 | more);
}

struct Stroke {
    // The miter limit is a fixed-point number with eight fractional bits: 0x400 is 4 half widths,
    // 0x140 is 1.25. The width isn't handed over here but with setWidth.
    explicit Stroke(Canvas* canvas, int width, uint16_t flags, uint16_t miterLimit = 0x400)
        : fill(canvas->solid(0xFF000000)),
          stroker(canvas, canvas->raster.scale(), &edges, flags, miterLimit),
          width(width) {}

    // Points in sub-pixels.
    void path(const std::vector<Point>& points) {
        // The width has to be set before the first segment, and finish must follow the last one to
        // complete the outline. A list of fewer than two points adds no segment.
        stroker.setWidth(width, fill);
        for (size_t i = 1; i < points.size(); ++i) {
            QuadCurve line;
            line.setLine(points[i - 1], points[i]);
            stroker.addSegment(line);
        }
        stroker.finish();
    }
    // Measures only the ends of the edges, not the control points of curved ones, so a curve may
    // bulge a little beyond the result. Without edges it is a default Rect.
    Rect extent() const {
        Rect r;
        for (const RasterEdge* e = edges; e; e = e->next) {
            r.includePoint({e->x0, e->y0});
            r.includePoint({e->x1, e->y1});
        }
        return r;
    }
    // With straight input only round caps and round joins make curved edges, so this number tells
    // them from the other kinds.
    int curveCount() const {
        int count = 0;
        for (const RasterEdge* e = edges; e; e = e->next) count += !e->straight;
        return count;
    }

    // Declared before the stroker, which gets its address: members are built in this order, so the
    // list is already empty by then.
    RasterEdge* edges = nullptr;
    FillColorRecord* fill;
    LineStroker stroker;
    int width;
};

TEST(LineStroker, WidthsAndSnappingOfUprightLines) {
    struct Case {
        const char* what;
        int scale, width;
        bool hinted;
        int x, length, left, right;
    };
    // At scale 4 a pixel is 4 sub-pixels. A line of width 4 at x 37 would span 35 to 39; snapped,
    // it fills the pixel from 36 to 40, but one only 12 long stays put. Width 8 moves from 33..41
    // to 32..40. Width 10 is no whole number of pixels and stays at 32..42, unless hinting cuts it
    // to 8. The thin bands keep their exact width: 3 at x 10 runs from 8 to 11.
    const Case cases[] = {
        {"at least a pixel wide", 4, 1, false, 38, 100, 36, 40},
        {"one pixel: centred on a pixel", 4, 4, false, 37, 100, 36, 40},
        {"two pixels: on a border", 4, 8, false, 37, 100, 32, 40},
        {"three pixels", 4, 12, false, 37, 100, 32, 44},
        {"too short to snap", 4, 4, false, 37, 12, 35, 39},
        {"no whole pixels", 4, 10, false, 37, 100, 32, 42},
        {"hinting cuts the width to whole pixels", 4, 10, true, 37, 100, 32, 40},
        {"hinted, an odd number of pixels", 4, 12, true, 37, 100, 32, 44},
        {"two sub-pixels a pixel", 2, 6, false, 36, 100, 34, 40},
        {"the same on a border", 2, 4, false, 37, 100, 36, 40},
        {"thin band", 1, 1, false, 10, 20, 10, 11},
        {"thin band of two", 1, 2, false, 10, 20, 9, 11},
        {"thin band of three", 2, 3, false, 10, 20, 8, 11},
    };
    for (const Case& c : cases) {
        Canvas canvas(50, 50, c.scale);
        Stroke s(&canvas, c.width, style(kRoundJoin, kNoCap, c.hinted ? kPixelHinting : 0));
        s.path({{c.x, 20}, {c.x, 20 + c.length}});
        EXPECT_EQ(s.extent().xmin, c.left) << c.what;
        EXPECT_EQ(s.extent().xmax, c.right) << c.what;
    }
}

TEST(LineStroker, CapsAndDots) {
    struct Case {
        LineCap cap;
        int left;
    };
    // Half of 40 is 20, so a cap moves the left end from 100 to 80. A single straight line has no
    // join, so curved edges can only come from a round cap.
    for (const Case& c : {Case{kNoCap, 100}, Case{kSquareCap, 80}, Case{kRoundCap, 80}}) {
        Canvas canvas(100, 100, 4);
        Stroke s(&canvas, 40, style(kRoundJoin, c.cap));
        s.path({{100, 200}, {300, 200}});
        EXPECT_NEAR(s.extent().xmin, c.left, 1) << "cap " << c.cap;
        EXPECT_EQ(s.curveCount() > 0, c.cap == kRoundCap);
    }
    // A hinted line that shrinks to a point.
    for (LineCap cap : {kRoundCap, kSquareCap, kNoCap}) {
        Canvas canvas(20, 20, 4);
        canvas.raster.setBackground(255, 255, 255);
        Stroke s(&canvas, 16, style(kRoundJoin, cap, kPixelHinting));
        s.path({{40, 40}, {41, 40}});
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();
        EXPECT_EQ(canvas.at(10, 10), 0xFF000000u) << "cap " << cap;
        // The dot is 16 sub-pixels or 4 pixels wide and centred on 10, so it spans pixels 8 to 11.
        // Its corner pixel is inked unless the cap is round: even without a cap the dot is a
        // square.
        EXPECT_EQ(canvas.at(8, 8) == 0xFF000000u, cap != kRoundCap) << "cap " << cap;
    }
}

TEST(LineStroker, JoinsAtACorner) {
    struct Case {
        const char* what;
        LineJoin join;
        uint16_t miterLimit;
        double reach;  // along the diagonal, in half widths
    };
    // The line runs right and then down, so the outside of the corner at (240, 100) points up and
    // to the right. With a half width of 40 a full miter ends at (280, 60), which is 80 / √2 / 40
    // = √2 half widths out. A bevel joins (240, 60) and (280, 100), at √(1/2).
    const Case cases[] = {
        {"miter", kMiterJoin, 0x400, std::sqrt(2)},
        {"miter cut at its limit", kMiterJoin, 0x140, 1.25},
        {"bevel", kBevelJoin, 0, std::sqrt(0.5)},
        {"round", kRoundJoin, 0, 1},
    };
    for (const Case& c : cases) {
        Canvas canvas(100, 100, 4);
        Stroke s(&canvas, 80, style(c.join, kNoCap), c.miterLimit);
        s.path({{100, 100}, {240, 100}, {240, 240}});
        double reach = 0;
        for (const RasterEdge* e = s.edges; e; e = e->next) {
            // Only edge ends are measured. The round join's reach of 1 is found because its arc is
            // made of two curves that meet near the diagonal.
            for (Point p : {Point{e->x0, e->y0}, Point{e->x1, e->y1}})
                reach = std::max(reach, (p.x - 240 + 100 - p.y) / std::sqrt(2) / 40);
        }
        EXPECT_NEAR(reach, c.reach, 0.05) << c.what;
        EXPECT_EQ(s.curveCount(), c.join == kRoundJoin ? 2 : 0) << c.what;
    }
}

// Such as mouths, drawn there and back. Their true miters are endless; cut off at the limit they would make
// the line longer by twice its width.
TEST(LineStroker, LinesThatTurnBackInShortCurvesGetNoSpurs) {
    struct Case {
        int bend;
        Point control, end;
    };
    // The line turns at x 200. The default limit of 4 half widths would let a cut miter go on to
    // 200 + 80, while the test allows half the width, 20, and one pixel of 4.
    for (const Case& c : {Case{202, {200, 195}, {174, 200}}, Case{202, {194, 201}, {142, 201}},
                          Case{198, {197, 202}, {115, 197}}, Case{202, {200, 198}, {153, 197}}}) {
        Canvas canvas(100, 100, 4);
        Stroke s(&canvas, 40, style(kMiterJoin, kNoCap));
        QuadCurve there, back;
        there.set({100, 200}, {150, c.bend}, {200, 200});
        back.set({200, 200}, c.control, c.end);
        s.stroker.setWidth(s.width, s.fill);
        s.stroker.addSegment(there);
        s.stroker.addSegment(back);
        s.stroker.finish();
        EXPECT_LE(s.extent().xmax, 200 + 20 + 4) << c.control.x << ", " << c.control.y;
    }
}

TEST(LineStroker, ClosesPathsThatEndWhereTheyBegan) {
    // The last point repeats the first; that is what makes the path closed.
    const std::vector<Point> square = {{100, 100}, {200, 100}, {200, 200}, {100, 200}, {100, 100}};
    for (bool closes : {true, false}) {
        Canvas canvas(100, 100, 4);
        Stroke s(&canvas, 40, style(kMiterJoin, kNoCap, closes ? 0 : kNeverClose));
        s.path(square);
        canvas.raster.setBackground(255, 255, 255);
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();
        // The stroke's outer corner is at sub-pixel 80, pixel 20. Without the join, the first side
        // starts at x 100 and the last ends at y 100, so neither covers pixel (21, 21). The hole
        // reaches from pixel 30 to 45 in both cases.
        EXPECT_EQ(canvas.at(21, 21) == 0xFF000000u, closes) << "the outer corner of the join";
        EXPECT_EQ(canvas.at(37, 37), 0xFFFFFFFFu) << "the hole";
    }
}

// Whatever the path: the line itself is covered, and nothing far from it.
TEST(LineStroker, CoversItsPathAndNothingElse) {
    std::mt19937 random(4);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 150; ++round) {
        // Widths go from a single sub-pixel to 12 pixels, at 1, 2 or 4 sub-pixels a pixel.
        const int scale = 1 << pick(0, 2), width = pick(1, 12 * scale);
        Canvas canvas(120, 120, scale, kPixels32, pick(7, 10));
        canvas.raster.setBackground(255, 255, 255);
        Stroke s(&canvas, width, static_cast<uint16_t>(pick(0, 0x7FF) & ~8), 0x180);
        s.stroker.setWidth(width, s.fill);
        // Ends are kept 30 pixels away from the border, so the ink around them fits on the canvas.
        auto point = [&] { return Point{pick(30 * scale, 90 * scale), pick(30 * scale, 90 * scale)}; };
        std::vector<QuadCurve> curves(pick(1, 4));
        Point at = point();
        for (QuadCurve& c : curves) {
            // One segment in four ends straight above or below its start, on a whole pixel, where
            // snapping of upright lines applies.
            Point end = pick(0, 3) ? point() : Point{at.x, pick(30, 90) * scale};
            if (pick(0, 3) == 0) end = {at.x + pick(-3, 3), at.y + pick(-3, 3)};  // a hook
            if (pick(0, 1)) {
                c.setLine(at, end);
            } else {
                // The divisor of 1 to 64 gives anything from deep bends to curves that are almost
                // straight. The 2 added lets a curve bend even if its ends coincide.
                const int bend = approxDistance(at, end) / (1 << pick(0, 6)) + 2;
                const Point middle{(at.x + end.x) / 2, (at.y + end.y) / 2};
                c.set(at, {middle.x + pick(-bend, bend), middle.y + pick(-bend, bend)}, end);
            }
            s.stroker.addSegment(c);
            at = end;
        }
        s.stroker.finish();
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();

        // Half the width, stretched by square caps, miters and snapping.
        const double reach = std::max(1.0, width / 2.0 / scale) * 1.6 + 3;
        // The first list samples all segments and limits where ink may be; at the full width of 12
        // pixels that is 6 * 1.6 + 3 = 12.6 pixels around a sample. The second holds only the
        // middle part of long, wide straight lines, where ink must be.
        std::vector<Point> middle, inner;
        for (const QuadCurve& c : curves) {
            for (int i = 0; i <= 64; ++i) {
                const double t = i / 64.0, u = 1 - t;
                const double x = u * u * c.x0 + 2 * u * t * c.cx + t * t * c.x1;
                const double y = u * u * c.y0 + 2 * u * t * c.cy + t * t * c.y1;
                middle.push_back({int(x / scale), int(y / scale)});
                // Near its ends, and where it is shorter than wide, joins and hinting may leave a gap.
                const bool isLong = c.isLine && approxDistance(c.start(), c.end()) > 4 * width;
                if (isLong && i > 16 && i < 48 && width > 5 * scale) inner.push_back(middle.back());
            }
        }
        for (int y = 0; y < 120; ++y) {
            for (int x = 0; x < 120; ++x) {
                if (canvas.at(x, y) == 0xFFFFFFFF) continue;
                // The distance is taken to samples, not to the curve itself. Straight segments are
                // at most about 85 pixels long, so their 65 samples lie less than 1.5 pixels
                // apart, well within the slack.
                const bool isNear = std::any_of(middle.begin(), middle.end(), [&](Point p) {
                    return std::hypot(p.x - x, p.y - y) <= reach;
                });
                ASSERT_TRUE(isNear) << "round " << round << " at " << x << ", " << y;
            }
        }
        for (Point p : inner)
            ASSERT_NE(canvas.at(p.x, p.y), 0xFFFFFFFFu) << "round " << round << " at " << p.x << ", " << p.y;
    }
}

TEST(LineStroker, HooksAtTheEndKeepTheLinesShape) {
    struct Case {
        const char* what;
        Point control, end;  // of the curve behind a line straight down
    };
    // All these curves end within a pixel of where they begin or of their control point, so their
    // direction there says little. Taken at face value it could throw a join far to the side.
    const Case cases[] = {
        {"back within a pixel", {200, 204}, {200, 201}},
        {"to the side within a pixel", {199, 203}, {202, 202}},
        {"an arm of a sub-pixel", {200, 260}, {201, 260}},
        {"the same, backward", {200, 260}, {200, 259}},
    };
    for (const Case& c : cases) {
        for (const LineJoin join : {kRoundJoin, kBevelJoin, kMiterJoin}) {
            Canvas canvas(100, 100, 4);
            Stroke s(&canvas, 40, style(join, kNoCap));
            QuadCurve line, hook;
            line.setLine({200, 80}, {200, 200});
            hook.set({200, 200}, c.control, c.end);
            s.stroker.setWidth(40, s.fill);
            s.stroker.addSegment(line);
            s.stroker.addSegment(hook);
            s.stroker.finish();
            const Rect extent = s.extent();
            // The upright line at x 200 is 40 wide, so whatever the hook does, the sides have to
            // stay at 180 and 220. Downward the ink may go as far as the control point or half a
            // width past the line's end, whichever is lower.
            EXPECT_NEAR(extent.xmin, 180, 2) << c.what << ", join " << join;
            EXPECT_NEAR(extent.xmax, 220, 2) << c.what << ", join " << join;
            EXPECT_LE(extent.ymax, std::max(c.control.y, 200 + 20) + 4) << c.what << ", join " << join;
        }
    }
}

TEST(LineStroker, SharpBendsAreRoundWhateverTheJoin) {
    QuadCurve bend;
    // One curve that almost doubles back. It has no neighbour, so the join style could only matter
    // inside the bend, where it must not.
    bend.set({60, 154}, {202, 130}, {154, 146});
    auto picture = [&](LineJoin join) {
        auto canvas = std::make_unique<Canvas>(80, 80, 4);
        canvas->raster.setBackground(255, 255, 255);
        Stroke s(canvas.get(), 56, style(join, kNoCap));
        s.stroker.setWidth(s.width, s.fill);
        s.stroker.addSegment(bend);
        s.stroker.finish();
        canvas->raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas->raster.flush();
        return canvas;
    };
    const auto round = picture(kRoundJoin);
    for (const LineJoin join : {kBevelJoin, kMiterJoin, kNoJoin}) {
        const auto other = picture(join);
        int different = 0;
        // Counts the pixels that differ over the whole picture, row by row.
        for (int i = 0; i < 80 * 80; ++i) different += round->at(i % 80, i / 80) != other->at(i % 80, i / 80);
        EXPECT_EQ(different, 0) << "join " << join;
    }
}

TEST(LineStroker, BendsAreWhole) {
    std::mt19937 random(5);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 300; ++round) {
        Canvas canvas(150, 100, 4);
        canvas.raster.setBackground(255, 255, 255);
        // The first round uses the fixed wide bend below, with width 68; the others are random.
        // The canvas is wider than it is high because that bend reaches x 514, beyond pixel 128.
        Stroke s(&canvas, round ? pick(20, 80) : 68, style(LineJoin(pick(0, 2)), kRoundCap));
        auto point = [&] { return Point{pick(100, 300), pick(100, 300)}; };
        QuadCurve bend;
        bend.set(point(), point(), point());
        if (!round) bend.set({100, 200}, {478, 133}, {514, 338});  // wide, by hardly more than a right angle
        s.stroker.setWidth(s.width, s.fill);
        s.stroker.addSegment(bend);
        s.stroker.finish();
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();
        // Half the width in pixels is width / 8 at 4 sub-pixels a pixel. Taking off 1.5 keeps the
        // test points clear of the rounded border: for width 68 they lie 7 pixels from the curve.
        const double reach = s.width / 8.0 - 1.5;
        for (int i = 0; i <= 64; ++i) {
            const double t = i / 64.0, u = 1 - t;
            const double x = (u * u * bend.x0 + 2 * u * t * bend.cx + t * t * bend.x1) / 4;
            const double y = (u * u * bend.y0 + 2 * u * t * bend.cy + t * t * bend.y1) / 4;
            // The angles are in radians, so eight steps of about 57 degrees go once around. All
            // these points have to be inked, at the ends too, because the caps are round.
            for (int angle = 0; angle < 8; ++angle) {
                // Subtracting 0.5 before rounding finds the pixel whose centre is nearest to the
                // point.
                const int px = std::lround(x + reach * std::cos(angle) - 0.5);
                const int py = std::lround(y + reach * std::sin(angle) - 0.5);
                ASSERT_NE(canvas.at(px, py), 0xFFFFFFFFu) << "round " << round << " at " << px << ", " << py;
            }
        }
    }
}

// As scripts draw rings that tell how far something is: degree by degree, each step shorter than a pixel.
TEST(LineStroker, RingsInShortStepsAreRound) {
    constexpr double kDegree = std::numbers::pi / 180, kCentre = 60, kTolerance = 0.8;  // pixels
    constexpr int kScale = 4;
    for (int radius : {20, 30, 45}) {
        // An integer division: radii 20, 30 and 45 give half widths of 5, 7 and 11 pixels.
        const double half = radius / 4;
        Canvas canvas(120, 120, kScale);
        canvas.raster.setBackground(255, 255, 255);
        Stroke s(&canvas, int(2 * half * kScale), style(kRoundJoin, kRoundCap));
        std::vector<Point> points;
        for (int i = 0; i <= 360; ++i) {
            // Rounding to sub-pixels makes the steps uneven. At radius 20 a degree is about 1.4
            // sub-pixels, so single steps point in quite different directions than the circle
            // does, and the outline mustn't follow them.
            points.push_back({int(std::lround((kCentre + radius * std::cos(i * kDegree)) * kScale)),
                              int(std::lround((kCentre + radius * std::sin(i * kDegree)) * kScale))});
        }
        s.path(points);
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();
        int wrong = 0;
        for (int y = 0; y < 120; ++y) {
            for (int x = 0; x < 120; ++x) {
                // Distance of the pixel's centre from the ring's middle line, negative towards the
                // centre. What is left of the half width is then positive inside the stroke and
                // negative outside.
                const double away = std::hypot(x + 0.5 - kCentre, y + 0.5 - kCentre) - radius;
                const double inside = half - std::fabs(away);
                const uint32_t seen = canvas.at(x, y);
                // Pixels deeper inside than the tolerance must be pure ink and those further
                // outside pure paper. The narrow strip between them isn't judged.
                wrong +=
                    inside > kTolerance ? seen != 0xFF000000 : inside < -kTolerance && seen != 0xFFFFFFFF;
            }
        }
        EXPECT_EQ(wrong, 0) << "radius " << radius;
    }
}

// There and back the same way: the pen is round at both ends, whichever way that is.
TEST(LineStroker, ShortWaysThereAndBackAreRound) {
    constexpr int kWidth = 48, kScale = 4;
    for (const Point way : {Point{1, 1}, Point{1, -1}, Point{-1, 2}, Point{2, 1}, Point{3, -1}}) {
        Canvas canvas(20, 20, kScale);
        canvas.raster.setBackground(255, 255, 255);
        Stroke s(&canvas, kWidth, style(kRoundJoin, kRoundCap));
        s.path({{40, 40}, {40 + way.x, 40 + way.y}, {40, 40}});
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();
        // The pen has a radius of 6 pixels around (10, 10). These pixels have their centres 2.5
        // away in both directions, about 3.5 in all, so one is tested in each quarter, and a
        // missing half of the pen shows up.
        for (const Point p : {Point{7, 7}, Point{12, 7}, Point{7, 12}, Point{12, 12}})
            EXPECT_EQ(canvas.at(p.x, p.y), 0xFF000000u) << way.x << ", " << way.y;
    }
}

// What is repainted where a line moves: half its width around its path, and what its tips add.
TEST(LineStroker, ReachesNoFurtherThanItsTips) {
    std::mt19937 random(7);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    // One small canvas serves all rounds, since nothing is painted: only the extent of the edges
    // counts.
    Canvas canvas(10, 10, 4);
    for (int round = 0; round < 20000; ++round) {
        // Paths span from 10 to 40960 sub-pixels and widths from 4 to 1024, so lines much wider
        // than long occur as well. Miter limits run from 1 to 5.
        const int size = 10 << pick(0, 12), width = pick(4, 4 << pick(0, 8)), miterLimit = pick(0x100, 0x500);
        const LineJoin join = LineJoin(pick(0, 3));
        Stroke s(&canvas, width, style(join, LineCap(pick(0, 2))), static_cast<uint16_t>(miterLimit));
        LineTips tips;
        // The tips must be told the line's style and then each of its curves, with the same values
        // the stroker works with; their reach is asked for only after that.
        tips.includeLine(width, s.stroker.styleFlags, s.stroker.miterLimit);
        s.stroker.setWidth(width, s.fill);
        Rect path;
        auto point = [&] { return Point{pick(0, size), pick(0, size)}; };
        Point at = point();
        for (int pieces = pick(1, 4); pieces > 0; --pieces) {
            QuadCurve piece;
            const Point end = pick(0, 4) ? point() : Point{at.x + pick(-3, 3), at.y + pick(-3, 3)};
            pick(0, 3) ? piece.set(at, point(), end) : piece.setLine(at, end);
            Rect bounds;
            piece.getTightBounds(&bounds);
            for (Point p : {at, end}) bounds.includePoint(p);
            path.unionWith(bounds, &path);
            tips.includeCurve(piece);
            s.stroker.addSegment(piece);
            at = end;
        }
        s.stroker.finish();
        // Half an odd width is rounded up, so 5 counts as 3 on each side.
        const int half = (width + 1) / 2, rounding = 4;
        path.outset(std::max(half, tips.miterReach(half)) + tips.reach(half, 1) + rounding);
        const Rect extent = s.extent();
        Rect all;
        path.unionWith(extent, &all);
        // The union equals the path's rectangle only if the edges lie wholly within it.
        ASSERT_EQ(all, path) << "round " << round << ", width " << width << ", join " << join;
        // Hands the edges back to the canvas they came from, so that the rounds don't pile them
        // up.
        if (s.edges) canvas.edgeRecords().giveList(s.edges);
    }
}

// A map that lies mostly beside its window: what is left out there changes no pixel.
TEST(LineStroker, WhatLiesBesideThePictureMayBeLeftOut) {
    std::mt19937 random(8);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    int leftOut = 0;
    for (int round = 0; round < 3000; ++round) {
        constexpr int kSize = 40;
        // One line in three may be up to 60 pixels wide, more than the window, so a path that
        // passes outside can still colour it. Points lie up to 1 to 16 window sizes beyond the
        // border.
        const int scale = 1 << pick(0, 2), width = pick(1, (pick(0, 2) ? 8 : 60) * scale),
                  far = kSize * scale << pick(0, 4);
        const auto flags = static_cast<uint16_t>(pick(0, 0x7FF) & ~8);
        const auto miterLimit = static_cast<uint16_t>(pick(0x100, 0x800));
        std::vector<std::vector<QuadCurve>> paths(pick(1, 4));
        for (auto& path : paths) {
            auto point = [&] {
                return Point{pick(-far, kSize * scale + far), pick(-far, kSize * scale + far)};
            };
            const Point first = point();
            Point at = first;
            for (int pieces = pick(1, 8); pieces > 0; --pieces) {
                Point end = pick(0, 5) ? point() : Point{at.x + pick(-3, 3), at.y + pick(-3, 3)};
                // Half of the paths return to their start, so that closing joins are tried too,
                // including those that lie outside.
                if (pieces == 1 && pick(0, 1)) end = first;
                QuadCurve& piece = path.emplace_back();
                pick(0, 1) ? piece.set(at, point(), end) : piece.setLine(at, end);
                at = end;
            }
        }
        const int version = pick(7, 10);
        // Paints the same paths once in full and once with the window made known to the stroker.
        // Everything random is drawn beforehand, so the two pictures differ in nothing else.
        const auto paint = [&](bool whole) {
            auto canvas = std::make_unique<Canvas>(kSize, kSize, scale, kPixels32, version);
            canvas->raster.setBackground(255, 255, 255);
            Stroke s(canvas.get(), width, flags, miterLimit);
            if (!whole) s.stroker.setShown({0, kSize * scale, 0, kSize * scale});
            for (const auto& path : paths) {
                s.stroker.setWidth(width, s.fill);
                for (const QuadCurve& piece : path) s.stroker.addSegment(piece);
                s.stroker.finish();
            }
            leftOut += s.stroker.hasLeftOut();
            canvas->raster.addEdges(s.edges, s.fill, nullptr, nullptr);
            canvas->raster.flush();
            return canvas;
        };
        const auto all = paint(true), shown = paint(false);
        for (int i = 0; i < kSize * kSize; ++i)
            ASSERT_EQ(all->at(i % kSize, i / kSize), shown->at(i % kSize, i / kSize))
                << "round " << round << " at " << i % kSize << ", " << i / kSize;
    }
    // Equal pictures alone would also come from a stroker that never leaves anything out; this
    // makes sure that it often did.
    EXPECT_GT(leftOut, 1000);
}

TEST(LineStroker, EndlessCoordinates) {
    // The difference of two of these can exceed 32 bits: INT32_MAX - INT32_MIN is almost 2^32.
    // Ordinary values are mixed in, so that segments also run from the window to the far ends.
    const int32_t far[] = {INT32_MIN, INT32_MAX, -100000000, 0, 400, 100000000};
    std::mt19937 random(6);
    for (int round = 0; round < 2000; ++round) {
        Canvas canvas(20, 20, 1 << random() % 3);
        // One stroke in three has the greatest possible width, and the miter limit takes any
        // 16-bit value, zero included.
        Stroke s(&canvas, random() % 3 ? 40 : INT32_MAX, static_cast<uint16_t>(random() & 0x7F7),
                 random() % 65536);
        auto any = [&] { return Point{far[random() % 6], far[random() % 6]}; };
        s.stroker.setWidth(s.width, s.fill);
        for (int i = 0; i < 3; ++i) {
            QuadCurve c;
            c.set(any(), any(), any());
            s.stroker.addSegment(c);
        }
        // No pixel is compared: the test passes if stroking and painting come to an end for all of
        // these paths.
        s.stroker.finish();
        canvas.raster.addEdges(s.edges, s.fill, nullptr, nullptr);
        canvas.raster.flush();
    }
}

}  // namespace
