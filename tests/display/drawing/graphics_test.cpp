// Drawings by scripts: lines, areas, paths and triangles in an empty clip.
#include <cstring>
#include <random>

#include "display/display_list.h"
#include "display/drawing/outline_drawing.h"
#include "display/graphics.h"
#include "tests/display/drawing/picture_test.h"

namespace {

// The last one is half green over white, where 0 and 255 meet at 128, or 0x80.
const std::map<uint32_t, char> kLetters = {{0xFFFFFF, '.'}, {0xFF0000, 'R'}, {0x00FF00, 'G'},
                                           {0x0000FF, 'B'}, {0xFFFF00, 'Y'}, {0x80FF80, 'g'}};

class GraphicsTest : public PictureTest {
  protected:
    // The second clip is left empty for tests that copy a drawing. The result belongs to the movie
    // shown here, so a new start() needs a new reference.
    Graphics& start(int version = 10) {
        show("#movie " + std::to_string(version) +
             " 80x60 12\n#clip empty\n#end\n#place empty - 1\n#place empty - 2\n");
        return Graphics::of(*player->child(1));
    }
    std::vector<uint32_t> picture() const {
        std::vector<uint32_t> all;
        for (int i = 0; i < 80 * 60; ++i) all.push_back(at(i % 80, i / 80));
        return all;
    }
    static Point px(int x, int y) { return {x * 20, y * 20}; }
    // Leaves the outline open unless the last point repeats the first. At least one point is
    // needed.
    static void polygon(Graphics& g, std::initializer_list<Point> points) {
        g.moveTo(*points.begin());
        for (const Point* p = points.begin() + 1; p != points.end(); ++p) g.lineTo(*p);
    }
};

struct DrawingCase {
    const char* name;
    void (*draw)(Graphics& g);
    const char* picture;
};
class Drawings : public GraphicsTest, public testing::WithParamInterface<DrawingCase> {};
// The table below holds plain function pointers, so its lambdas cannot capture anything; a
// constant outside the class can be used in them all the same.
constexpr auto px = [](int x, int y) { return Point{x * 20, y * 20}; };

TEST_P(Drawings, LookAsExpected) {
    GetParam().draw(start());
    paint();
    EXPECT_EQ("\n" + cells(10, kLetters), GetParam().picture);
    // Another picture, and a copy, look the same.
    player->displayList.freeAllRenderCaches();
    // The copy has to be made before the original is cleared. What is painted then comes from the
    // second clip alone.
    Graphics::of(*player->child(2)).copyFrom(Graphics::of(*player->child(1)));
    Graphics::of(*player->child(1)).clear();
    paint();
    EXPECT_EQ("\n" + cells(10, kLetters), GetParam().picture);
}

// Draws three sides only and leaves the fourth to whatever closes the area. The script ends at the
// lower left corner.
void box(Graphics& g, int x, int y, int width, int height) {
    g.moveTo(px(x, y));
    g.lineTo(px(x + width, y));
    g.lineTo(px(x + width, y + height));
    g.lineTo(px(x, y + height));
}

INSTANTIATE_TEST_SUITE_P(
    Display, Drawings,
    testing::Values(
        // An area that stays open is closed by a line: at its end, by the next one, and by a new outline.
        DrawingCase{"areasCloseThemselves",
                    [](Graphics& g) {
                        g.beginFill(SolidPaint(0xFF0000, 100));
                        box(g, 0, 0, 20, 20);
                        box(g, 40, 0, 20, 20);
                        g.beginFill(SolidPaint(0x00FF00, 50));
                        box(g, 0, 30, 20, 20);
                        g.endFill();
                        g.lineTo(px(80, 60));  // nothing is set
                    },
                    R"(
RR..RR..
RR..RR..
........
gg......
gg......
........
)"},
        // The second area begins where the first has ended, not where the outline did.
        DrawingCase{"areaFromTheMiddleOfAnOutline",
                    [](Graphics& g) {
                        g.moveTo(px(0, 0));
                        g.lineTo(px(0, 40));
                        // The whole square is expected, so the area has to close at (0, 0), where
                        // moveTo() began the outline. Closed at (0, 40), where the fill was set,
                        // it would be only the triangle below the diagonal.
                        g.beginFill(SolidPaint(0x0000FF, 100));
                        g.lineTo(px(40, 40));
                        g.lineTo(px(40, 0));
                    },
                    R"(
BBBB....
BBBB....
BBBB....
BBBB....
........
........
)"},
        // The line that closes an area is seen, and the next one goes on from where the script was.
        DrawingCase{"linesAroundAreas",
                    [](Graphics& g) {
                        g.lineStyle(10, 0xFF0000, 100, 0x20, 1024);
                        g.beginFill(SolidPaint(0x00FF00, 100));
                        box(g, 15, 15, 30, 20);
                        g.endFill();
                        g.lineTo(px(15, 55));
                        g.endLines();
                        g.lineTo(px(80, 55));
                    },
                    R"(
........
.RRRR...
.RGGR...
.RRRR...
.R......
.R......
)"},
        DrawingCase{"paths",
                    [](Graphics& g) {
                        const int32_t commands[] = {1, 2, 2, 2, 1, 2, 2, 2};
                        const double data[] = {0, 0, 40, 0, 40, 30, 0, 30, 10, 10, 30, 10, 30, 20, 10, 20};
                        double moved[16];
                        for (int i = 0; i < 16; ++i) moved[i] = data[i] + (i % 2 ? 30 : 40);
                        g.beginFill(SolidPaint(0x0000FF, 100));
                        // Both rectangles of the path turn the same way, which makes the last
                        // argument visible: with false the inner one is a hole, with true it is
                        // filled.
                        g.drawPath(commands, 8, data, 16, false);
                        g.drawPath(commands, 8, moved, 16, true);
                        // One number is not a point, so this adds nothing, but the fill has to
                        // stay set for the box that follows.
                        g.drawPath(commands, 1, data, 1, true);  // too little
                        box(g, 10, 40, 10, 10);
                    },
                    R"(
BBBB....
B..B....
BBBB....
....BBBB
.B..BBBB
....BBBB
)"},
        // An airbrush leaves as many in half a minute.
        DrawingCase{"theNewestOfManyPaintsLiesOnTop",
                    [](Graphics& g) {
                        // More paints than 16 bits can count. They fall on 60 by 40 places, about
                        // 29 on each, and the yellow box still has to cover them.
                        for (int i = 0; i < 70000; ++i) {
                            g.beginFill(SolidPaint(0x0000FF, 100));
                            box(g, i % 60, i / 60 % 40, 1, 1);
                        }
                        g.beginFill(SolidPaint(0xFFFF00, 100));
                        box(g, 10, 10, 40, 20);
                    },
                    R"(
BBBBBB..
BYYYYB..
BYYYYB..
BBBBBB..
........
........
)"},
        DrawingCase{"triangles",
                    [](Graphics& g) {
                        const double corners[] = {0, 0, 40, 0, 40, 40, 0, 40};
                        // The first two triangles share a diagonal and make the square; the third
                        // asks for corner 9 of 4 and is left out. The counts passed along are of
                        // numbers, not of points: 8 for four corners.
                        const int32_t indices[] = {0, 1, 2, 2, 3, 0, 0, 9, 1};
                        g.beginFill(SolidPaint(0xFFFF00, 100));
                        g.drawTriangles(corners, 8, indices, 9, nullptr, 0, 0);
                        g.lineStyle(10, 0xFF0000, 100, 0x20, 1024);
                        const double single[] = {55, 5, 75, 5, 75, 25};
                        g.drawTriangles(single, 6, nullptr, 0, nullptr, 0, 0);
                        // Of two that turn the same way one is left out.
                        g.endLines();
                        g.beginFill(SolidPaint(0x0000FF, 100));
                        // Both turn the same way, so 1 leaves out the left one and -1 keeps the
                        // right one.
                        const double left[] = {0, 50, 20, 50, 20, 90}, right[] = {60, 50, 80, 50, 80, 90};
                        g.drawTriangles(left, 6, nullptr, 0, nullptr, 0, 1);
                        g.drawTriangles(right, 6, nullptr, 0, nullptr, 0, -1);
                    },
                    R"(
YYYY.RRR
YYYY..RR
YYYY...R
YYYY....
........
......BB
)"}),
    [](const auto& info) { return info.param.name; });

// A bitmap in memory whose surface lives as long as the object itself. Until create() is called it
// has no pixels, which is also the state of what forObject() returns.
struct Pixels final : DrawnBitmap {
    BitmapSurface* surface() override { return &pixels; }
    std::shared_ptr<DrawnBitmap> forObject(DisplayObject&) override { return std::make_shared<Pixels>(); }
    BitmapSurface pixels;
};

TEST_F(GraphicsTest, AClipCanForceItsBitmapsSmooth) {
    Graphics& g = start();
    auto twoPixels = std::make_shared<Pixels>();
    ASSERT_TRUE(twoPixels->pixels.create(kSurface32, 2, 1));
    const uint32_t blackAndWhite[] = {0xFF000000, 0xFFFFFFFF};
    std::memcpy(twoPixels->pixels.pixels, blackAndWhite, sizeof blackAndWhite);
    BitmapPaint picture;
    picture.bitmap = twoPixels;
    // Each pixel of the bitmap covers 40 by 60 on the stage, so black meets white at x = 40. That
    // border is sharp at first; smoothing turns it into a passage with about 128 in the middle.
    picture.matrix.set(40 * 20, 0, 0, 60 * 20, 0, 0, true);
    g.beginFill(picture);
    box(g, 0, 0, 80, 60);
    paint();
    EXPECT_EQ(at(35, 30), 0x000000u);
    EXPECT_EQ(at(45, 30), 0xFFFFFFu);
    player->child(1)->setForceSmoothing(true);
    player->child(1)->invalidate();
    paint();
    EXPECT_NEAR(at(40, 30) & 255, 128, 32);
}

TEST_F(GraphicsTest, PaintsFollowTheObject) {
    Graphics& g = start();
    GradientPaint gradient;
    const uint32_t colors[] = {0xFF0000, 0x0000FF}, ratios[] = {0, 255}, wrong[] = {0, 256};
    const float alphas[] = {100, 100};
    // Ratios end at 255, so 256 is refused.
    EXPECT_FALSE(gradient.setColors(2, colors, alphas, wrong));
    ASSERT_TRUE(gradient.setColors(2, colors, alphas, ratios));
    // A gradient is 32768 units wide before its matrix, so here it spans 40 pixels around x = 20.
    // With the clip moved by 40 it runs from 40 to 80: at 50 a quarter is done and blue is about
    // 255 / 4 = 64, and at 70 red is down to the same.
    gradient.matrix.set(40 * 20 / 32768.0, 0, 0, 1, 20 * 20, 0, true);
    g.beginFill(gradient);
    box(g, 0, 0, 40, 10);
    BitmapPaint picture;
    picture.bitmap = std::make_shared<Pixels>();
    picture.matrix.set(20, 0, 0, 20, 0, 0, true);
    g.beginFill(picture);  // without pixels nothing is painted
    box(g, 0, 20, 40, 10);
    player->child(1)->matrix.tx = 40 * 20;
    player->child(1)->invalidate();
    paint();
    EXPECT_EQ(at(5, 5), 0xFFFFFFu);
    EXPECT_NEAR(at(50, 5) & 255, 64, 4);
    EXPECT_NEAR(at(70, 5) >> 16, 64, 4);
    EXPECT_EQ(at(50, 25), 0xFFFFFFu);
}

// In version 7 the full width of 200 is added on each side, even to the edges; in version 8 the
// edges are exact and strokes add half, 100. With 0x20 the corners are pointed: the one at (40,
// 20) has 63.4 degrees and reaches 100 / tan(31.7) = 162 further down, from 400 to 562.
TEST_F(GraphicsTest, BoundsKnowLinesAndTheirJoints) {
    struct {
        int version;
        uint16_t flags;
        Rect edges, strokes;
    } const cases[] = {
        {7, 0, {-200, 1000, -200, 600}, {-200, 1000, -200, 600}},
        {8, 0, {0, 800, 0, 400}, {-100, 900, -100, 500}},
        {8, 0x20, {0, 800, 0, 400}, {-391, 900, -100, 562}},
    };
    for (const auto& c : cases) {
        Graphics& g = start(c.version);
        g.lineStyle(10, 0, 100, c.flags, 1024);
        polygon(g, {px(0, 0), px(40, 0), px(40, 20), px(0, 0)});
        EXPECT_EQ(g.bounds(false), c.edges) << c.version << " " << c.flags;
        const Rect strokes = g.bounds(true);
        EXPECT_TRUE(Rect::nearlyEqualRaw(&strokes.xmin, &c.strokes.xmin, 2, 4))
            << strokes.xmin << " " << strokes.xmax << " " << strokes.ymin << " " << strokes.ymax;
    }

    // The line that closes an area has the latest style.
    Graphics& g = start(8);
    g.beginFill(SolidPaint(0, 100));
    g.moveTo(px(0, 0));
    g.lineTo(px(40, 20));
    // The style comes after the only lineTo(), so the 100 added on each side can stem from the
    // closing line alone.
    g.lineStyle(10, 0, 100);
    EXPECT_EQ(g.bounds(true), (Rect{-100, 900, -100, 500}));

    // A path goes on from where the script was.
    g.clear();
    g.moveTo(px(20, 30));
    // Paths take pixels where moveTo() takes twentieths: 40 becomes 800. The bounds reach down to
    // 600 only if the line starts at (20, 30).
    const int32_t command = GraphicsMesh::kLineTo;
    const double to[] = {40, 10};
    g.drawPath(&command, 1, to, 2, false);
    EXPECT_EQ(g.bounds(false), (Rect{400, 800, 200, 600}));
}

// Scripts add to a drawing between pictures and hit tests, which go on from what was drawn before.
TEST_F(GraphicsTest, ADrawingThatGrowsLooksAsDrawnAtOnce) {
    for (unsigned seed = 1; seed <= (getenv("ZINDO_GC") ? 3 : 80); ++seed) {
        std::mt19937 random(seed);
        const auto upTo = [&](int n) { return int(random() % n); };
        // Each third seed draws over 11 widths and heights of the stage instead of one, so x runs
        // from -8000 to 9599 rather than from 0 to 1599.
        const int beside = seed % 3 ? 0 : 5;  // pictures on each side, as when one has zoomed in
        const auto along = [&](int size) { return upTo(size * (1 + 2 * beside)) - size * beside; };
        const auto place = [&] { return Point{along(80 * 20), along(60 * 20)}; };
        Graphics& g = start(seed % 4 ? 10 : 7);
        DisplayObject& owner = *player->child(1);
        const auto add = [&] {
            const double path[] = {5.0 + upTo(60), 5, 70, 5.0 + upTo(40), 20, 50};
            const int32_t commands[] = {GraphicsMesh::kMoveTo, GraphicsMesh::kLineTo, GraphicsMesh::kLineTo};
            const uint32_t color = random() & 0xFFFFFF;
            // Of the 24 numbers 14 give a line and 3 a curve, so outlines grow long before a style
            // changes or an area ends.
            switch (upTo(24)) {
                case 0:
                    return g.lineStyle(upTo(12), color, 40 + upTo(61), uint16_t(upTo(4) << 4), 512);
                case 1:
                    return g.beginFill(SolidPaint(color, 40 + upTo(61)));
                case 2:
                    return g.endFill();
                case 3:
                    return upTo(3) ? g.moveTo(place()) : g.endLines();
                case 4:
                    return g.drawPath(commands, 3, path, 6, upTo(2));
                case 5:
                    return g.drawTriangles(path, 6, nullptr, 0, nullptr, 0, 0);
                case 6:
                case 7:
                case 8:
                    return g.curveTo(place(), place());
                case 9:
                    return g.moveTo(place());
                default:
                    return g.lineTo(place());
            }
        };
        const auto hits = [&] {
            std::string found;
            // First come 48 points on the stage, with x from 3 to 73, then the same pattern spread
            // around its middle: 11 times as wide it runs from -367 to 403 and finds what lies
            // outside.
            for (const int far : {1, 1 + 2 * beside}) {
                for (int i = 0; i < 48; ++i) {
                    const int x = (i % 8 * 10 - 37) * far + 40, y = (i / 8 * 10 - 27) * far + 30;
                    found += player->displayList.objectUnderPoint({x, y}) ? 'x' : '.';
                }
            }
            return found;
        };
        for (int step = 0; step < 300; ++step) {
            add();
            // Hit tests and pictures come at random between the additions, so each has to go on
            // from the state the other has left.
            if (!upTo(8)) player->displayList.objectUnderPoint({upTo(80), upTo(60)});
            if (!upTo(6)) {
                paint();
                const std::vector<uint32_t> painted = picture();
                // When the drawing is marked as partial, completing it must not change what is
                // seen. The list is invalidated so that the picture is really painted again.
                if (owner.fillRecords && owner.fillRecords->partial) {
                    OutlineDrawing::complete(owner);
                    player->displayList.invalidateAll();
                    paint();
                    ASSERT_TRUE(picture() == painted) << seed << ": step " << step << ", with all lines";
                }
                player->displayList.resetSurfaceBounds();
                paint();
                ASSERT_TRUE(picture() == painted) << seed << ": step " << step;
            }
            if (!upTo(40)) owner.matrix.tx = upTo(200), owner.invalidate();
            if (!upTo(100)) g.clear();
        }
        // The same points are asked before painting, after it and without the render cache; all
        // three answers have to agree.
        const std::string grown = hits();
        paint();
        const std::vector<uint32_t> pixels = picture();
        EXPECT_EQ(hits(), grown) << seed << ": as painted";
        owner.freeRenderCache();
        EXPECT_EQ(hits(), grown) << seed;
        player->displayList.freeAllRenderCaches();
        player->displayList.resetSurfaceBounds();
        paint();
        ASSERT_TRUE(picture() == pixels) << seed;
    }
}

// Whichever way round the parts of a mask are drawn, it is open where one of them is; so are hit tests.
TEST_F(GraphicsTest, MasksOfSeveralDrawings) {
    show(R"(#movie 8 80x60 12
#box red 80 60 FF0000
#clip empty
#end
#clip mask
#place empty - 1
#place empty - 2
#end
#place mask - 1 clip=2
#place red - 2
)");
    DisplayObject* first = player->child(1)->firstChild;
    Graphics& g = Graphics::of(*first);
    g.beginFill(SolidPaint(0, 100));
    box(g, 0, 0, 40, 30);
    Graphics& other = Graphics::of(*first->nextSibling);
    other.beginFill(SolidPaint(0, 100));
    // Runs round against the direction of box(). If the turns of both drawings were added up, they
    // would cancel out where these overlap, from 20 to 40 and 10 to 30, and leave a hole.
    polygon(other, {px(20, 10), px(20, 50), px(60, 50), px(60, 10)});
    paint();
    EXPECT_EQ("\n" + cells(10, kLetters), R"(
RRRR....
RRRRRR..
RRRRRR..
..RRRR..
..RRRR..
........
)");
    // Asks in the middle of each cell: something has to be hit exactly where red shows through the
    // mask.
    for (int y = 5; y < 60; y += 10) {
        for (int x = 5; x < 80; x += 10) {
            EXPECT_EQ(player->displayList.objectUnderPoint({x, y}) != nullptr, at(x, y) == 0xFF0000)
                << x << " " << y;
        }
    }
}

}  // namespace
