// Paints sample pictures to PNG files, to be looked at: pictures FOLDER

#include <cairo.h>

#include <cmath>
#include <string>

#include "raster/fills/bitmap_fill.h"
#include "raster/fills/gradient_fill.h"
#include "raster/graphics_mesh.h"
#include "tests/raster/canvas.h"

namespace {

using Points = std::vector<double>;

// cairo works on the canvas's own pixels here, without a copy, so the canvas must outlive the
// image, and its flush must come before this call. RGB24 ignores the top byte of a pixel.
void save(const Canvas& c, const std::string& path) {
    cairo_surface_t* image = cairo_image_surface_create_for_data(
        c.surface.pixels(), CAIRO_FORMAT_RGB24, c.surface.width(), c.surface.height(), c.surface.rowBytes());
    cairo_surface_write_to_png(image, path.c_str());
    cairo_surface_destroy(image);
}

Points star(double x, double y, double radius) {  // its middle is wound twice
    Points p;
    for (int i = 0; i < 5; ++i) {
        // Steps of 144 degrees pass over a corner each time, so five of them go round twice. The
        // quarter turn taken off puts the first corner at the top, at (x, y - radius).
        const double angle = i * 4 * M_PI / 5 - M_PI / 2;
        p.insert(p.end(), {x + radius * std::cos(angle), y + radius * std::sin(angle)});
    }
    return p;
}

Points flower(double x, double y, double radius, int petals) {  // corners and control points
    Points p;
    for (int i = 0; i < 2 * petals; ++i) {
        // Even points are corners at half the radius, odd ones control points at one and a half,
        // which pull the petals outwards.
        const double angle = i * M_PI / petals, r = i % 2 ? radius * 1.5 : radius * 0.5;
        p.insert(p.end(), {x + r * std::cos(angle), y + r * std::sin(angle)});
    }
    return p;
}

// Both fill rules and overlapping curves, at each quality.
void paintShapes(const std::string& folder) {
    for (int scale : {1, 2, 4}) {
        Canvas c(160, 60, scale);
        c.raster.setBackground(255, 255, 255);
        // The same star under both rules: toggling leaves its middle empty, winding fills it.
        c.add(star(27, 30, 26), c.solid(0xFF204080), kToggleFirst);
        c.add(star(80, 30, 26), c.solid(0xFFC03020), kWinding);
        c.add(flower(132, 30, 18, 7), c.solid(0xFF20A040), kToggleFirst, true);
        c.add(flower(132, 30, 10, 5), c.solid(0x80FFFFFF), kWinding, true);
        c.raster.flush();
        save(c, folder + "/shapes" + std::to_string(scale) + ".png");
    }
}

// Each blend mode: a disc over coloured bars, in an object of its own on a layer.
void paintBlendModes(const std::string& folder) {
    Canvas c(7 * 60, 2 * 60, 4);
    c.raster.setBackground(255, 255, 255);
    for (int mode = kBlendNormal; mode <= kBlendHardlight; ++mode) {
        // Modes count from 1 and fill rows of seven: mode 9 comes to column 1, row 1, at (60, 60).
        const double x = (mode - 1) % 7 * 60, y = (mode - 1) / 7 * 60;
        // The cell's layer is made known to the raster before the shapes inside it; bars and disc
        // then each add one group to a copy of this stack.
        BlendGroupStack layer;
        layer.groups.push_back({.mode = kBlendLayer});
        c.raster.advanceLayer(&layer);
        const uint32_t bars[] = {0xFF000000, 0xFFC02020, 0xFF20C020, 0xFF2020C0, 0x80808080, 0xFFFFFFFF};
        for (int i = 0; i < 6; ++i) {
            BlendGroupStack groups = layer;
            groups.groups.emplace_back();
            c.addRect(x + 4 + i * 9, y + 4, x + 13 + i * 9, y + 56, c.solid(bars[i]), &groups);
        }
        BlendGroupStack groups = layer;
        // As deep as the groups of the bars, but with the mode on show, so the disc blends with
        // the bars in its own layer.
        groups.groups.push_back({.mode = BlendMode(mode)});
        c.add(flower(x + 30, y + 30, 16, 9), c.solid(0xC0E0A040), kWinding, true, &groups);
    }
    c.raster.flush();
    save(c, folder + "/blend_modes.png");
}

// A row for each join, a column for each cap: an open path, a closed one, a curve and a hairline.
void paintStrokes(const std::string& folder) {
    for (int scale : {1, 2, 4}) {
        Canvas c(3 * 130, 4 * 75, scale);
        c.raster.setBackground(255, 255, 255);
        for (int cell = 0; cell < 12; ++cell) {
            const double x = cell % 3 * 130, y = cell / 3 * 75;
            FillColorRecord* fill = c.solid(0xFF2040A0);
            RasterEdge* edges = nullptr;
            // The join sits in the bits from 4, the cap twice, from 6 and from 8. Cell 7 is row 2,
            // column 1: 0x20 | 0x40 | 0x100 = 0x160.
            LineStroker stroker(&c, scale, &edges, uint16_t(cell / 3 << 4 | cell % 3 << 6 | cell % 3 << 8),
                                0x300);
            auto stroke = [&](double width, const Points& p, bool curved) {
                auto point = [&](size_t i) {
                    return Point{roundToInt((x + p[2 * i]) * scale), roundToInt((y + p[2 * i + 1]) * scale)};
                };
                stroker.setWidth(roundToInt(width * scale), fill);
                // A curve uses three points and shares its last with the next one, so 5 points
                // give 2 curves, and an even count would read past the end; 4 points of a straight
                // path give 3 sides.
                for (size_t i = 0; i + 1 < p.size() / 2; i += curved ? 2 : 1) {
                    QuadCurve piece;
                    if (curved) {
                        piece.set(point(i), point(i + 1), point(i + 2));
                    } else {
                        piece.setLine(point(i), point(i + 1));
                    }
                    stroker.addSegment(piece);
                }
                // Ends this line, so the next stroke does not join on to it; the edges of the four
                // gather in one list.
                stroker.finish();
            };
            stroke(8, {12, 15, 40, 15, 18, 42, 50, 48}, false);
            stroke(5, {68, 12, 98, 12, 83, 36, 68, 12}, false);
            stroke(4, {64, 64, 85, 24, 118, 60, 118, 14, 104, 14}, true);
            stroke(0, {10, 68, 25, 48, 52, 70}, true);
            c.addEdges(edges, fill);
        }
        c.raster.flush();
        save(c, folder + "/strokes" + std::to_string(scale) + ".png");
    }
}

// From destination pixels to a fill whose origin lies at (x, y), with that zoom and turn. `unit`: a step of
// the translation, for each one of the fill.
Matrix inverseMatrix(double x, double y, double zoom, double turn, double unit) {
    // Turns back and shrinks by the zoom; the translation is chosen so that (x, y) itself lands on
    // 0. Zoom 1, no turn, (10, 20) and unit 65536 give a translation of -655360 and -1310720.
    const double a = std::cos(turn) / zoom, b = -std::sin(turn) / zoom;
    Matrix m;
    m.set(a, b, -b, a, -(x * a - y * b) * unit, -(x * b + y * a) * unit, false);
    return m;
}

// Linear, radial and two focal gradients; each with pad, reflect and repeat, plain and in linear light.
void paintGradients(const std::string& folder) {
    Canvas c(6 * 70, 4 * 70, 4);
    c.raster.setBackground(255, 255, 255);
    constexpr GradientType types[] = {kLinearGradient, kRadialGradient, kFocalGradient, kFocalGradient};
    constexpr int16_t focalRatios[] = {0, 0, -90, 200};
    for (int cell = 0; cell < 24; ++cell) {
        const double x = cell % 6 * 70, y = cell / 6 * 70;
        FillColorRecord* fill = c.newFill(kGradientFill);
        auto& data = fill->data<GradientFillData>();
        data.type = types[cell / 6];
        data.focalRatio = focalRatios[cell / 6];
        // Spread from bit 2, interpolation in bit 0: column 5 gives 2 << 2 | 1 = 9.
        data.spreadInterpolation = uint8_t(cell % 6 / 2 << 2 | cell % 2);
        data.record.count = 4;
        data.record.ratios = {0, 80, 160, 255};
        data.record.colors = {0xFFFF0000, 0xFFFFFF00, 0x800080FF, 0xFF200040};
        // 32768 units of the gradient span 40 pixels, less than the 64 of the cell, so the spread
        // shows towards the edges.
        data.inverse = inverseMatrix(x + 35, y + 35, 40 / 32768.0, 0.4, 256);
        fill->blendMode = kBlendNormal;
        c.add({x + 3, y + 3, x + 67, y + 3, x + 67, y + 67, x + 15, y + 67}, fill);
    }
    c.raster.flush();
    save(c, folder + "/gradients.png");
}

BitmapSurface& tile() {
    static BitmapSurface s;
    // Built on the first call and kept for good, since fills are given its address.
    if (s.pixels) return s;
    s.create(kSurface32, 16, 16);
    for (int i = 0; i < 256; ++i) {
        const int x = i % 16, y = i / 16;
        const bool rim = x == 0 || y == 0 || x == 15 || y == 15;
        // A yellow rim one pixel wide marks where tiles meet; within it are squares of 4 pixels.
        // At (5, 2) the sum is 1 + 0, odd, so blue.
        reinterpret_cast<uint32_t*>(s.pixels)[i] = rim                   ? 0xFFFFE000
                                                   : (x / 4 + y / 4) % 2 ? 0xFF3030C0
                                                                         : 0xFF008000;
    }
    return s;
}

// A row for each of the versions 7, 8 and 10; repeating and clipped by turns: unscaled, half a pixel aside,
// enlarged and turned with and without smoothing, reduced.
void paintBitmaps(const std::string& folder) {
    struct Placing {
        double offset, zoom, turn;
        bool smooth;
    };
    constexpr Placing placings[] = {
        {0, 1, 0, true}, {0.5, 1, 0, true}, {0, 2.3, 0.4, true}, {0, 2.3, 0.4, false}, {0, 0.4, 0.2, true}};
    for (int version : {7, 8, 10}) {
        Canvas c(10 * 50, 60, 4, kPixels32, version);
        c.raster.setBackground(255, 255, 255);
        c.raster.qualityFlags = Raster::kSmoothBitmaps | Raster::kHighQualityReduction;
        for (int cell = 0; cell < 10; ++cell) {
            // Two cells for each placing: the even one repeats the bitmap, the odd one clips it.
            const Placing& p = placings[cell / 2];
            FillColorRecord* fill = c.newFill();
            setBitmapFill(*fill, ColorTransform(), &tile(), Matrix(), cell % 2, p.smooth);
            // Set after setBitmapFill, which got only a default matrix, so that this placing
            // stands. The translation is in steps of 1/65536, not the 1/256 of gradients.
            fill->data<BitmapFillData>().inverse =
                inverseMatrix(cell * 50 + 15 + p.offset, 10, p.zoom, p.turn, 65536);
            c.addRect(cell * 50 + 3, 3, cell * 50 + 47, 57, fill);
        }
        c.raster.flush();
        save(c, folder + "/bitmaps" + std::to_string(version) + ".png");
    }
}

// Two triangles that show a bitmap: repeated, clipped, and with perspective.
void paintTriangles(const std::string& folder) {
    Canvas c(3 * 130, 100, 4);
    c.raster.setBackground(255, 255, 255);
    c.raster.qualityFlags = Raster::kSmoothBitmaps;
    FillColorRecord* made[3] = {};
    for (int cell = 0; cell < 3; ++cell) {
        const float x = float(cell * 130);
        RasterEdge* edges = nullptr;
        EdgeBuilder builder(&c, &edges);
        builder.rule = kToggleFirst;
        builder.fill0 = c.newFill();
        setBitmapFill(*builder.fill0, ColorTransform(), &tile(), Matrix(), cell != 0, true);

        GraphicsMesh mesh;
        GraphicsMesh::Triangles square;
        const float vertices[] = {x + 35, 10, x + 95, 10, x + 125, 90, x + 5, 90};
        std::copy(vertices, vertices + 8, mesh.appendCoordinates(8, &square.vertices));
        // Both triangles share the diagonal from corner 0 to corner 2.
        const int32_t indices[] = {0, 1, 2, 0, 2, 3};
        std::copy(indices, indices + 6, mesh.appendIntegers(6, &square.indices));
        // Coordinates up to 2 make the first square repeat the bitmap. In the last one the third
        // value is 0.5 at the top corners, whose side is 60 pixels against 120 below, which gives
        // the perspective.
        const float k = cell == 0 ? 2 : 1, far = cell == 2 ? 0.5f : 1;
        const float uvt[] = {0, 0, far, k, 0, far, k, k, 1, 0, k, 1};
        std::copy(uvt, uvt + 12, mesh.appendUvt(12, &square.uvt));

        MeshOutput output;
        // The same 4 as the canvas's scale, since the edges are in its finer units.
        output.matrix.setScaleFloat(4, 4);
        output.builder = &builder;
        FillList fills{&made[cell], &c.raster};
        mesh.renderTriangles(square, output, &fills);
        c.raster.addEdges(edges, made[cell], nullptr, nullptr);
    }
    c.raster.flush();
    save(c, folder + "/triangles.png");
    // Freed only after the flush, which paints with them; exchange steps to the next fill before
    // the current one is deleted.
    for (FillColorRecord* fill : made) {
        while (fill) delete std::exchange(fill, fill->nextFill);
    }
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    paintShapes(folder);
    paintBlendModes(folder);
    paintStrokes(folder);
    paintGradients(folder);
    paintBitmaps(folder);
    paintTriangles(folder);
}
