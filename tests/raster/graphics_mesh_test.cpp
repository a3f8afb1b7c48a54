/*
 * Draws paths and triangles from a mesh's arrays and checks single pixels, bounds and pen
 * positions. A MeshCanvas copies the test's numbers into the mesh, and the render calls turn them
 * into edges through the builder or stroker set in its output. Those edges gather in one list,
 * which paint hands to the raster together with the fills. So a fill or stroke must be chosen
 * before rendering, and pixels can be read only after paint.
 */
#include "raster/graphics_mesh.h"

#include <gtest/gtest.h>

#include <random>

#include "raster/fills/bitmap_fill.h"
#include "tests/raster/canvas.h"

namespace {

constexpr uint32_t kInk = 0xFF000000, kPaper = 0xFFFFFFFF;

// Draws a mesh, given in pixels, on white paper; the matrix is that of an ordinary stage.
struct MeshCanvas {
    // Mesh coordinates are twentieths of a pixel and edges are in sub-pixels, hence scale / 20. At
    // scale 4, pixel 10 is stored as 200 and becomes sub-pixel 40.
    explicit MeshCanvas(int scale = 1)
        : canvas(60, 60, scale), stroker(&canvas, scale, &edges, kMiterJoin << 4, 0x300) {
        canvas.raster.setBackground(255, 255, 255);
        output.matrix.setScaleFloat(scale / 20.0f, scale / 20.0f);
        builder.rule = kToggleFirst;
    }
    // Frees the fills that triangle rendering has linked into this list. The next pointer is read
    // before its record is deleted. A test that only renders paths leaves the list empty.
    ~MeshCanvas() {
        while (fills) delete std::exchange(fills, fills->nextFill);
    }
    void fillWith(FillColorRecord* fill) {
        builder.fill0 = fill;
        output.builder = &builder;
    }
    void strokeWith(FillColorRecord* fill, int width) {
        stroker.fill0 = fill;
        output.stroker = &stroker;
        output.width = width;
    }
    // The list has to contain every fill the edges refer to: the ink itself for paths, the fills
    // made during rendering for triangles.
    void paint(FillColorRecord* listed) {
        canvas.raster.addEdges(edges, listed, nullptr, nullptr);
        canvas.raster.flush();
    }

    // The append call makes room for all values at once, notes their range in the path or
    // triangles and returns where to write. Coordinates take the factor 20; commands, indices and
    // texture coordinates are stored as they are.
    template <typename T, typename Append>
    static void put(const std::vector<T>& values, Append append, double factor = 1) {
        T* out = append(static_cast<uint32_t>(values.size()));
        for (T v : values) *out++ = static_cast<T>(v * factor);
    }
    GraphicsMesh::Path path(const std::vector<int32_t>& commands, const std::vector<float>& data) {
        GraphicsMesh::Path p;
        put(commands, [&](uint32_t n) { return mesh.appendIntegers(n, &p.commands); });
        put(
            data, [&](uint32_t n) { return mesh.appendCoordinates(n, &p.data); }, 20);
        return p;
    }
    // Empty lists are passed on as well, with a size of zero; the tests use them for triangles
    // without indices or without texture coordinates.
    GraphicsMesh::Triangles triangles(const std::vector<float>& vertices, const std::vector<int32_t>& indices,
                                      const std::vector<float>& uvt, int culling) {
        GraphicsMesh::Triangles t;
        put(
            vertices, [&](uint32_t n) { return mesh.appendCoordinates(n, &t.vertices); }, 20);
        put(indices, [&](uint32_t n) { return mesh.appendIntegers(n, &t.indices); });
        put(uvt, [&](uint32_t n) { return mesh.appendUvt(n, &t.uvt); });
        t.culling = culling;
        return t;
    }

    Canvas canvas;
    // Builder and stroker both keep the address of this pointer, so it must stay where it is while
    // they are in use.
    RasterEdge* edges = nullptr;
    EdgeBuilder builder{&canvas, &edges};
    LineStroker stroker;
    MeshOutput output;
    GraphicsMesh mesh;
    FillColorRecord* fills = nullptr;
};

using M = GraphicsMesh;

TEST(GraphicsMesh, PathsFillAndStroke) {
    struct Case {
        const char* what;
        std::vector<int32_t> commands;
        std::vector<float> data;
        bool filled, stroked;  // at (20, 15), inside; at (30, 10), on the first side
    };
    // Most cases outline the triangle (10, 10), (50, 10), (10, 50). The no-op takes no
    // coordinates, yet the triangle is then no longer filled. A wide command takes two pairs and
    // uses the second. The lone curve fills the area up to its chord, but passes x 30 at about y
    // 6, too far above (30, 10) for its stroke to be seen there.
    const Case cases[] = {
        {"closed by the last move",
         {M::kMoveTo, M::kLineTo, M::kLineTo, M::kMoveTo},
         {10, 10, 50, 10, 10, 50, 0, 0},
         true,
         true},
        {"single sides bound nothing",
         {M::kMoveTo, M::kLineTo, M::kNoOp, M::kLineTo, M::kMoveTo},
         {10, 10, 50, 10, 10, 50, 0, 0},
         false,
         true},
        {"wide commands skip a pair",
         {M::kWideMoveTo, M::kWideLineTo, M::kWideLineTo, M::kMoveTo},
         {99, 99, 10, 10, 99, 99, 50, 10, 99, 99, 10, 50, 0, 0},
         true,
         true},
        {"an unknown command ends and closes",
         {M::kMoveTo, M::kLineTo, M::kLineTo, 6, M::kLineTo},
         {10, 10, 50, 10, 10, 50, 55, 55},
         true,
         true},
        {"a curve without its second pair ends",
         {M::kMoveTo, M::kLineTo, M::kCurveTo},
         {10, 10, 50, 10, 30, 50},
         false,
         true},
        {"a single curve", {M::kMoveTo, M::kCurveTo, M::kMoveTo}, {10, 5, 90, 5, 10, 55, 0, 0}, true, false},
    };
    for (const Case& c : cases) {
        // Filling and stroking get a canvas each, so that the ink of one can't hide what the other
        // left out.
        for (bool strokes : {false, true}) {
            MeshCanvas m;
            FillColorRecord* ink = m.canvas.solid(kInk);
            strokes ? m.strokeWith(ink, 4) : m.fillWith(ink);
            Point pen, gridPen;
            m.mesh.renderPath(m.path(c.commands, c.data), m.output, &pen, &gridPen);
            // The lists that end in a line or a curve are those that break off early, at an
            // unknown command or for want of coordinates. For them the pen must equal a default
            // Point.
            EXPECT_EQ(pen,
                      c.commands.back() == M::kLineTo || c.commands.back() == M::kCurveTo ? Point() : pen)
                << c.what;
            m.paint(ink);
            EXPECT_EQ(m.canvas.at(20, 15) == kInk, !strokes && c.filled) << c.what;
            EXPECT_EQ(m.canvas.at(30, 10) == kInk, strokes ? c.stroked : c.filled) << c.what;
        }
    }
}

TEST(GraphicsMesh, BoundsGrowByTheStroke) {
    MeshCanvas m;
    Rect edges, strokes;
    LineTips tips;
    // In mesh units the curve runs from (200, 200) by (600, 1000) to (1000, 200). Its lowest
    // point, at t = 1/2, is 50 + 500 + 50 = 600. The closing move to (0, 0) doesn't count, and a
    // width of 100 adds 50 on each side.
    m.mesh.pathBounds(m.path({M::kMoveTo, M::kCurveTo, M::kMoveTo}, {10, 10, 30, 50, 50, 10, 0, 0}), {}, 100,
                      0, &edges, &strokes, &tips);
    EXPECT_EQ(edges, (Rect{200, 1000, 200, 600})) << "of the curve, not of its control point";
    EXPECT_EQ(strokes, (Rect{150, 1050, 150, 650}));
    // The rectangles aren't cleared but grow. These triangles reach only to x 200, so the right
    // sides, 1000 and 1050, are still those of the curve. On the other sides the stroke now adds
    // 150 instead of 50.
    m.mesh.triangleBounds(m.triangles({0, 0, 5, 60, 10, 10}, {}, {}, 0), 100, 512, &edges, &strokes);
    EXPECT_EQ(edges, (Rect{0, 1000, 0, 1200}));
    EXPECT_EQ(strokes, (Rect{-150, 1050, -150, 1350})) << "a miter reaches further";
}

TEST(GraphicsMesh, TrianglesByIndexAndCulling) {
    const std::vector<float> square = {10, 10, 50, 10, 50, 50, 10, 50};
    struct Case {
        const char* what;
        std::vector<float> vertices;
        std::vector<int32_t> indices;
        int culling;
        bool upper, lower;  // halves of the square, at (45, 15) and (15, 45)
    };
    // Indices 0, 1, 2 make the upper right half and 0, 2, 3 the lower left one. The order 0, 3, 2
    // covers the same half as 0, 2, 3 but winds the other way, so the sign of the culling value
    // decides which half is left. With four vertices, 4 and -1 are both out of range: triangles
    // before them stay, those after them are dropped.
    const Case cases[] = {
        {"no indices", {10, 10, 50, 10, 50, 50}, {}, 0, true, false},
        {"both", square, {0, 1, 2, 0, 2, 3}, 0, true, true},
        {"a bad index ends the batch", square, {0, 1, 4, 0, 2, 3}, 0, false, false},
        {"only what stood before it", square, {0, 1, 2, 0, 2, -1}, 0, true, false},
        {"culled", square, {0, 1, 2, 0, 3, 2}, 1, false, true},
        {"culled the other way", square, {0, 1, 2, 0, 3, 2}, -1, true, false},
    };
    for (const Case& c : cases) {
        MeshCanvas m;
        FillColorRecord* ink = m.canvas.solid(kInk);
        m.fillWith(ink);
        FillList list{&m.fills, &m.canvas.raster};
        m.mesh.renderTriangles(m.triangles(c.vertices, c.indices, {}, c.culling), m.output, &list);
        // Rendering must leave the builder with the fill it had, although each triangle drawn adds
        // a numbered fill of its own to the list.
        EXPECT_EQ(m.builder.fill0, ink);
        EXPECT_EQ(list.nextNumber, unsigned(c.upper) + unsigned(c.lower)) << c.what;
        m.paint(m.fills);
        EXPECT_EQ(m.canvas.at(45, 15), c.upper ? kInk : kPaper) << c.what;
        EXPECT_EQ(m.canvas.at(15, 45), c.lower ? kInk : kPaper) << c.what;
    }
}

TEST(GraphicsMesh, TexturesNeedABitmapFill) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 2, 2));
    const uint32_t texels[4] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFF000000};
    // Written as one run of four, so the two rows of 8 bytes must follow each other without a gap:
    // red and green above, blue and black below.
    std::copy(texels, texels + 4, reinterpret_cast<uint32_t*>(s.pixels));
    const std::vector<float> vertices = {10, 10, 50, 10, 10, 50}, uv = {0, 0, 1, 0, 0, 1};
    const std::vector<float> uvt = {0, 0, 1, 1, 0, 1, 0, 1, 1}, otherCount = {0, 0, 1, 0};
    struct Case {
        const char* what;
        bool bitmap;
        const std::vector<float>& uvt;
        uint32_t corner, right;
    };
    // The vertices carry the corners (0, 0), (1, 0) and (0, 1) of the texture. Pixel 44 has u = 34
    // / 40 = 0.85, which falls in the second of two texels, green. A solid fill with texture
    // coordinates draws nothing; without them it draws plainly.
    const Case cases[] = {
        {"u and v", true, uv, 0xFFFF0000, 0xFF00FF00},
        {"with t", true, uvt, 0xFFFF0000, 0xFF00FF00},
        {"solid", false, uv, kPaper, kPaper},
        {"another count counts as none", false, {}, kInk, kInk},
    };
    for (int scale : {1, 4}) {
        for (const Case& c : cases) {
            MeshCanvas m(scale);
            FillColorRecord* fill = m.canvas.solid(kInk);
            // Turns the solid fill into a bitmap fill in place. The surface is declared outside
            // the loops and so outlives every canvas that reads it.
            if (c.bitmap) setBitmapFill(*fill, ColorTransform(), &s, Matrix(), true, false);
            m.fillWith(fill);
            FillList list{&m.fills, &m.canvas.raster};
            m.mesh.renderTriangles(m.triangles(vertices, {}, c.uvt, 0), m.output, &list);
            m.paint(m.fills);
            EXPECT_EQ(m.canvas.at(12, 12), c.corner) << c.what;
            EXPECT_EQ(m.canvas.at(44, 12), c.right) << c.what;
        }
    }
}

TEST(GraphicsMesh, SecondOutlineGoesThroughTheGrid) {
    MeshCanvas m;
    FillColorRecord* ink = m.canvas.solid(kInk);
    m.fillWith(ink);
    // The first outline still moves its pen but paints nothing; only the grid's builder, which
    // adds to the same edge list, leaves ink.
    m.builder.boundsFlags = EdgeBuilder::kOnlyBounds;
    EdgeBuilder gridBuilder(&m.canvas, &m.edges);
    gridBuilder.rule = kToggleFirst;
    gridBuilder.fill0 = ink;
    m.output.gridBuilder = &gridBuilder;
    // The grid gets raw mesh coordinates and has to return pixels itself. The last move, to (100,
    // 100), gives 100 / 20 + 20 = 25 across and 5 down, which is where the grid pen must end.
    m.output.grid = [](FloatPoint p) { return FloatPoint{p.x / 20 + 20, p.y / 20}; };
    Point pen, gridPen;
    m.mesh.renderPath(
        m.path({M::kMoveTo, M::kLineTo, M::kLineTo, M::kMoveTo}, {10, 10, 30, 10, 10, 30, 5, 5}), m.output,
        &pen, &gridPen);
    EXPECT_EQ(pen, (Point{5, 5}));
    EXPECT_EQ(gridPen, (Point{25, 5}));
    m.paint(ink);
    EXPECT_EQ(m.canvas.at(12, 12), kPaper);
    EXPECT_EQ(m.canvas.at(32, 12), kInk);
}

}  // namespace
