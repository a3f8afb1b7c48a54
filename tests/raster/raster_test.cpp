/*
 * Drives the scan converter from outlines to finished pixels. Shapes are handed over as edge lists
 * with fills, each call to addEdges moves on to the next layer, and flush or paintThreaded turns
 * what was collected into pixels. The tests cover clipping, layer keys, fill rules, masks, extreme
 * coordinates and the exchange with a graphics card. Colours are read back from the canvas, except
 * for the card test, which reads its own surface and logs the rectangles passed to it. A new
 * target is set first and followed by reset.
 */
#include "raster/raster.h"

#include <gtest/gtest.h>

#include <random>

#include "foundation/geometry/matrix.h"
#include "raster/gpu_card.h"
#include "tests/raster/canvas.h"

TEST(Raster, ClipsAndScales) {
    Canvas c(100, 50, 4);
    // 100 by 50 pixels at 4 subpixels each way.
    EXPECT_EQ(c.raster.clipSubpixels(), (Rect{0, 400, 0, 200}));
    const Rect outside{200, 300, 0, 10};
    // Starts at x = 200 on a canvas 100 wide, so nothing remains of the clip. Shapes are then
    // dropped at once, and the flush below has to cope with an empty area.
    c.begin(4, &outside);
    EXPECT_TRUE(c.raster.clipPixels().isEmpty());
    c.raster.setBackground(1, 2, 3);
    c.addRect(0, 0, 300, 50, c.solid(0xFFFFFFFF));
    EXPECT_TRUE(c.raster.isEmpty());
    c.raster.flush();

    Rect r{-5, 5, -8, 7};
    c.raster.scaleRectToPixels(&r);
    // All four sides round down: -5 / 4 gives -2 and 5 / 4 gives 1. Plain integer division would
    // give -1 for the first.
    EXPECT_EQ(r, (Rect{-2, 1, -2, 1}));
    for (int version : {7, 8}) {
        Canvas halves(4, 4, 2, kPixels32, version);
        Matrix m;
        m.set(3, 0, 0, 1, 40, 0, version > 7);
        // At scale 2 both the factor 3 and the move 40 are halved. Input and output are the same
        // object, and the matrix must keep its kind, fixed point or float.
        halves.raster.unscaleMatrix(m, &m);
        EXPECT_EQ(m.isFloat, version > 7);
        EXPECT_EQ(m.getA(), 1.5);
        EXPECT_EQ(m.tx, 20);
    }
}

TEST(Raster, CountsLayers) {
    // The layer number sits in the upper 32 bits of a key; the lower bits order the fills within
    // one shape.
    constexpr uint64_t kLayer = uint64_t{1} << 32;
    Canvas c(8, 8, 4);
    FillColorRecord* invisible = c.solid(0x00FFFFFF);
    // A fill with alpha 0 uses up no layer and leaves the raster empty.
    EXPECT_EQ(c.raster.addEdges(c.outline({0, 0, 5, 0, 5, 5}, invisible), invisible, nullptr, nullptr), 1u);
    EXPECT_TRUE(c.raster.isEmpty());
    FillColorRecord *first = c.solid(0xFF000000), *second = c.solid(0xFF000000);
    // Too large for 16 bits, yet it must not spill into the layer number.
    first->layerKey = 70000;
    c.raster.setBackground(0, 0, 0);
    // The fill gets the current layer, the return value is the start of the next: the key becomes
    // kLayer + 70000 and 2 * kLayer comes back.
    EXPECT_EQ(c.raster.addEdges(nullptr, first, nullptr, nullptr), 2 * kLayer);
    BlendGroupStack groups;
    groups.groups = {{.mode = kBlendLayer}, {.mode = kBlendScreen}};
    // Takes a layer for the groups without any shape; the group's id is the number of that layer,
    // 2.
    EXPECT_EQ(c.raster.advanceLayer(&groups), 3 * kLayer);
    EXPECT_EQ(groups.groups[1].id, 2u);
    EXPECT_EQ(c.raster.addEdges(nullptr, second, nullptr, &groups), 4 * kLayer);
    EXPECT_EQ(first->layerKey, kLayer + 70000);
    EXPECT_EQ(second->layerKey, 3 * kLayer);
    EXPECT_EQ(second->blendMode, kBlendNormal);
    EXPECT_EQ(groups.groups.size(), 3u);  // later shapes of the group are told apart from this one
}

TEST(Raster, ShapesStayUntilReset) {
    Canvas c(4, 4, 4);
    c.raster.setBackground(0, 0, 0);
    c.addRect(0, 0, 2, 4, c.solid(0xFF0000FF));
    c.raster.paintThreaded();
    c.addRect(1, 0, 3, 4, c.solid(0xFF00FF00));
    c.raster.paintThreaded();
    // Added before the first paint and still there after the second, since painting does not
    // discard shapes.
    EXPECT_EQ(c.at(0, 1), 0xFF0000FFu);
    EXPECT_EQ(c.at(2, 3), 0xFF00FF00u);
    c.raster.flush();
    c.addRect(3, 0, 4, 4, c.solid(0xFFFF0000));
    c.raster.flush();
    EXPECT_EQ(c.at(2, 3), 0xFF00FF00u);
    EXPECT_EQ(c.at(3, 3), 0xFFFF0000u);
}

TEST(Raster, TheLastOfManyShapesLiesInFront) {
    Canvas c(4, 4, 1);
    // More shapes than 16 bits can number. The colour holds the index, so a wrapped layer number
    // would show up as an earlier shape.
    for (int i = 0; i < 70000; ++i) c.addRect(0, 0, 4, 1, c.solid(0xFF000000 | i));
    c.raster.flush();
    EXPECT_EQ(c.at(1, 0), 0xFF000000u | 69999);
}

// One fill between edges of both rules: a toggle counts as one turn, and no count is carried to the next row.
TEST(Raster, TogglesAndWindingsOfOneFill) {
    Canvas c(8, 3, 1);
    c.raster.setBackground(0, 0, 0);
    FillColorRecord* fill = c.solid(0xFFFFFFFF);
    RasterEdge* edges = nullptr;
    EdgeBuilder sides(&c, &edges);
    sides.fill0 = fill;
    // The count goes 1, 0, 1, 0, 1, 0 from left to right: the toggle at 2 ends what the winding
    // edge at 1 began, and the toggle at 5 opens what the upward edge at 6 closes.
    const std::tuple<int, FillRule, bool> all[] = {{1, kWinding, true},     {2, kToggleFirst, true},
                                                   {3, kWinding, true},     {4, kWinding, false},
                                                   {5, kToggleFirst, true}, {6, kWinding, false}};
    for (auto [x, rule, down] : all) {
        QuadCurve line;
        // The order of the end points sets the direction, and so the sign of a winding edge.
        line.setLine({x, down ? 0 : 3}, {x, down ? 3 : 0});
        // The builder applies its present rule to the curve added next, so it is set before
        // addCurve.
        sides.rule = rule;
        sides.addCurve(line);
    }
    c.addEdges(edges, fill);
    c.add({7, 0, 8, 0, 8, 3}, c.solid(0xFF000000));  // slanted, so that each row is scanned
    c.raster.flush();
    for (int y = 0; y < 3; ++y) {
        std::string row;
        for (int x = 0; x < 8; ++x) row += c.at(x, y) == 0xFFFFFFFF ? '#' : '.';
        EXPECT_EQ(row, ".#.#.#..") << y;
    }
}

// Shapes reach the far end of wide windows, and an outline that runs around often makes no hole.
TEST(Raster, LargeNumbers) {
    for (int version : {7, 10}) {
        // 9000 pixels at 4 subpixels are 36000, beyond the 32767 of a signed 16-bit number.
        Canvas c(9000, 4, 4, kPixels32, version);
        c.raster.setBackground(0, 0, 0);
        std::vector<double> loops;
        // 256 turns would wrap a count kept in 8 bits to 0 and leave a hole.
        for (int i = 0; i < 256; ++i) loops.insert(loops.end(), {8000, 1, 8990, 1, 8990, 3, 8000, 3});
        c.add(loops, c.solid(0xFF00FF00), kWinding);
        // A nearly flat curve from end to end.
        c.add({0, 4, 4500, -1, 9000, 4, 4500, 4}, c.solid(0xFFFF0000), kWinding, true);
        c.raster.flush();
        EXPECT_EQ(c.at(8000, 1), 0xFF00FF00u);
        EXPECT_EQ(c.at(8989, 2), 0xFF00FF00u);
        EXPECT_EQ(c.at(8990, 1), 0xFF000000u);
        EXPECT_EQ(c.at(8999, 0), 0xFF000000u);
        EXPECT_EQ(c.at(4500, 3), 0xFFFF0000u);
        EXPECT_EQ(c.at(2000, 3), 0xFFFF0000u);
        EXPECT_EQ(c.at(7000, 3), 0xFFFF0000u);
        EXPECT_EQ(c.at(100, 1), 0xFF000000u);
    }
}

TEST(Raster, EdgeWithoutFillIsReported) {
    Canvas c(8, 8, 4);
    RasterEdge bad;
    bad.y1 = 8;
    FillColorRecord* fill = c.solid(0xFF123456);
    // The edge has neither fill0 nor fill1, so it is reported and left out.
    c.raster.addEdges(&bad, fill, nullptr, nullptr);
    EXPECT_EQ(c.edgesWithoutFill, 1);
    RasterEdge good;
    good.y1 = 8;
    good.fill0 = fill;
    // The faulty edge now follows a good one and has to be found while walking the list.
    good.next = &bad;
    c.raster.addEdgeList(&good);
    EXPECT_EQ(c.edgesWithoutFill, 2);
    EXPECT_TRUE(c.raster.isEmpty()) << "such a shape alone is no reason to paint";
}

// Two areas share an edge; a mask and a mask inside it cut a third; layers beyond the limit give way from
// below.
TEST(Raster, SharedEdgesMasksAndDepth) {
    for (int scale : {1, 2, 4}) {
        Canvas c(8, 4, scale);
        c.raster.setBackground(0, 0, 0);
        FillColorRecord *left = c.solid(0xFFFF0000), *right = c.solid(0xFF00FF00);
        // Only left is passed to addEdges below; right is reached through this link. Its key
        // places it above left within the same shape.
        left->nextFill = right;
        right->layerKey = 1;
        RasterEdge* edges = nullptr;
        EdgeBuilder sides(&c, &edges);
        auto addSide = [&](int x, FillColorRecord* fill0, FillColorRecord* fill1) {
            QuadCurve line;
            // The builder takes subpixels, hence the factor; outline and addRect take pixels.
            line.setLine({x * scale, 0}, {x * scale, 4 * scale});
            sides.fill0 = fill0;
            sides.fill1 = fill1;
            sides.addCurve(line);
        };
        addSide(0, left, nullptr);
        // One edge closes the red area and opens the green one, so the two must meet without gap
        // or overlap.
        addSide(4, left, right);
        addSide(8, right, nullptr);
        c.raster.addEdges(edges, left, nullptr, nullptr);

        FillColorRecord *outer = c.newFill(kNoFill), *inner = c.newFill(kNoFill);
        outer->blendMode = inner->blendMode = kBlendNormal;
        // A mask comes in two steps: its edges first, then the call that gives its fill a layer
        // and names the mask around it. The outermost one is given the end marker.
        c.raster.addEdgeList(c.outline({2, 0, 8, 0, 8, 3, 2, 3}, outer, kWinding));
        c.raster.addEdges(nullptr, outer, FillColorRecord::clipChainEnd(), nullptr);
        c.raster.addEdgeList(c.outline({0, 1, 6, 1, 6, 4, 0, 4}, inner, kWinding));
        c.raster.addEdges(nullptr, inner, outer, nullptr);
        // Clipped by inner, which is itself clipped by outer. They overlap in x 2 to 6 and y 1 to
        // 3, the block of b in the picture below.
        c.addRect(0, 0, 8, 4, c.solid(0xFF0000FF), nullptr, inner);
        c.raster.flush();

        const char* expected[] = {"rrrrgggg", "rrbbbbgg", "rrbbbbgg", "rrrrgggg"};
        for (int y = 0; y < 4; ++y) {
            for (int x = 0; x < 8; ++x) {
                const uint32_t color = c.at(x, y);
                const char name = color == 0xFFFF0000   ? 'r'
                                  : color == 0xFF00FF00 ? 'g'
                                  : color == 0xFF0000FF ? 'b'
                                                        : '?';
                EXPECT_EQ(name, expected[y][x]) << scale << " at " << x << ", " << y;
            }
        }
    }
}

// Whatever outlines a movie brings, they are painted within the target and in reasonable time, and what
// covers everything is seen everywhere.
TEST(Raster, WildOutlines) {
    std::mt19937 random(5);
    auto coordinate = [&] {
        const int32_t v = int32_t(random());
        // Two in three values are shifted by 0 to 30 bits, which spreads them over all magnitudes;
        // the rest are the extremes, where sums and differences overflow most easily.
        return random() % 3 ? v >> random() % 31 : random() % 2 ? INT32_MAX : INT32_MIN;
    };
    for (int round = 0; round < 60; ++round) {
        Canvas c(1 + random() % 70, 1 + random() % 70, 1 << random() % 3, kPixels32, random() % 2 ? 7 : 10);
        // Odd rounds end with an opaque rectangle in front, so the right colour is known whatever
        // lies below. Even rounds test only that painting comes to an end.
        const bool covers = round % 2;
        for (int shape = 0; shape < 40; ++shape) {
            FillColorRecord* fill = c.solid(uint32_t(random()));
            RasterEdge* edges = nullptr;
            EdgeBuilder builder(&c, &edges);
            builder.fill0 = fill;
            builder.fill1 = random() % 3 ? nullptr : c.solid(uint32_t(random()));
            builder.rule = FillRule(random() % 3);
            for (int i = random() % 30; i > 0; --i)
                builder.addCurve({coordinate(), coordinate(), coordinate(), coordinate(), coordinate(),
                                  coordinate(), uint8_t(random() % 2)});
            c.raster.addEdges(edges, fill, nullptr, nullptr);
        }
        // Even at scale 4 these corners reach just 400 million, well within 32 bits.
        if (covers) c.addRect(-100000000, -100000000, 100000000, 100000000, c.solid(0xFF102030));
        c.raster.flush();
        if (covers) {
            for (int y = 0; y < c.surface.height(); ++y)
                for (int x = 0; x < c.surface.width(); ++x) ASSERT_EQ(c.at(x, y), 0xFF102030u) << round;
        }
    }
}

namespace {

// A card whose picture is one colour everywhere.
class CardSurface : public SoftwareSurface, private GpuCard {
  public:
    using SoftwareSurface::SoftwareSurface;
    // Hides the card while a software pass runs, so that painting goes to the pixels in memory.
    GpuRenderTarget* gpuTarget() override { return disable3DCount ? nullptr : this; }

    static constexpr uint32_t kPicture = 0xFF777777;
    // Rectangles laid over the card's picture, and those that replaced it after a software pass.
    std::vector<Rect> covered, replaced;

  private:
    void blitSoftwareRect(const Rect& pixels) override { covered.push_back(pixels); }
    // Stands in for reading the card's picture back: the area gets one known colour, which
    // blending results can be checked against.
    void beginSoftwarePass(const Rect& pixels) override {
        ++disable3DCount;
        // Qualified because the three-argument fillRect below hides the inherited one.
        RasterTarget::fillRect(pixels, kPicture);
    }
    void endSoftwarePass(const Rect& pixels) override {
        --disable3DCount;
        replaced.push_back(pixels);
    }
    bool hadSoftwarePass() const override { return !replaced.empty(); }

    void setClip(const Rect&) override {}
    void clear(const Rect&, uint32_t) override {}
    void blitSurface(const RasterTarget&, AcceleratedCopy&, const Rect&, Point, const BlendGroup*) override {}
    void fillRect(const Rect&, uint32_t, const BlendGroup*) override {}
    void drawQuad3D(const ProjectedQuad&, const RasterTarget&, AcceleratedCopy&) override {}
    void beginLayer(const Rect&) override {}
    void endLayer(const Rect&, const BlendGroup&) override {}
    std::shared_ptr<GpuVideoSurface> makeVideoSurface(int, int, VideoForm) override { return nullptr; }
    bool blitTransformed(GpuVideoSurface&, const std::array<FloatPoint, 4>&, const BlendGroup*) override {
        return false;
    }
};

}  // namespace

TEST(Raster, TakesTurnsWithAGraphicsCard) {
    Canvas c(8, 8, 4);
    CardSurface surface(8, 8, kPixels32Alpha);
    ASSERT_TRUE(surface.allocate());
    surface.RasterTarget::fillRect({0, 8, 0, 8}, 0xFF123456);
    auto at = [&](int x, int y) {
        return reinterpret_cast<uint32_t*>(surface.pixels() + y * surface.rowBytes())[x];
    };
    c.raster.setTarget(&surface, nullptr, 4);
    // Needed after setTarget to begin with the new target; flushing without shapes must then send
    // nothing to the card.
    c.raster.reset();
    c.raster.flush();
    EXPECT_TRUE(surface.covered.empty());

    c.addRect(1.5, 2, 4, 3, c.solid(0xFFFFFFFF));  // over nothing, not over white
    c.raster.flush();
    // Whole pixels around the shape: x from 1.5 to 4 becomes 1 to 4.
    EXPECT_EQ(surface.covered, (std::vector<Rect>{{1, 4, 2, 3}}));
    // White covers half of this pixel over a cleared background, so alpha and colours are all
    // 0x7F. Pixel 0 in that row was cleared too, while row 0 is untouched.
    EXPECT_EQ(at(1, 2), 0x7F7F7F7Fu);
    EXPECT_EQ(at(0, 2), 0u);
    EXPECT_EQ(at(0, 0), 0xFF123456u);

    BlendGroupStack groups;  // what blends needs the card's picture
    groups.groups.emplace_back().mode = kBlendAdd;
    c.addRect(0, 0, 1, 1, c.solid(0xFF00FF00));
    c.addRect(1, 0, 2, 1, c.solid(0xFF0000FF), &groups);
    c.raster.flush();
    EXPECT_EQ(at(0, 0), 0xFF00FF00u);
    // Added to 0x777777, blue stops at 0xFF and the other channels stay 0x77.
    EXPECT_EQ(at(1, 0), 0xFF7777FFu);
    EXPECT_EQ(surface.covered.size(), 1u);
    // The plain green rectangle shares the pass with the blended one, as both lie in the same row.
    EXPECT_EQ(surface.replaced, (std::vector<Rect>{{0, 2, 0, 1}}));

    c.addRect(0, 0, 8, 1, c.solid(0xFFFF0000));  // and nobody else does
    c.raster.flush();
    EXPECT_EQ(surface.covered.back(), (Rect{0, 8, 0, 1}));

    // The blended shape lies at x 0 to 2, outside this clip, so it must not cause another software
    // pass.
    const Rect right{4, 8, 0, 8};  // nor does anybody for what is not painted
    c.raster.setTarget(&surface, &right, 4);
    c.raster.reset();
    c.addRect(0, 0, 2, 1, c.solid(0xFF0000FF), &groups);
    c.raster.flush();
    EXPECT_EQ(surface.replaced.size(), 1u);
}
