// Draws the same scenes with this renderer and with cairo, and prints the CPU time of both:
// scenes_bench [--low] [--threads] [--profile] [--save FOLDER] [NAME...]
//
// Both draw 1280 x 720 pixels from scratch, geometry to pixels, on one thread; the figure is the median of 9
// runs. Translucent scenes also into a bitmap. Then this renderer on eight threads and on one, in elapsed
// time, for painting only: building the edges is the drawing thread's work.
// --low: without antialiasing. --profile: this renderer alone, 100 times, for a profiler; with --threads on
// eight.

#include <cairo.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <functional>
#include <random>
#include <string>

#include "bench/measure.h"
#include "foundation/worker_pool.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/fills/gradient_fill.h"
#include "raster/line_stroker.h"
#include "tests/raster/canvas.h"

namespace {

// Builds named scenes from a fixed random seed and draws each with this renderer and with cairo,
// from the same paths. A Scene holds its paths and two drawing functions, one for a Canvas and one
// for a cairo context, and these must be kept alike in colours, transforms and order of blending.
// main takes median CPU times of both, then has paintingTimes repeat the painting alone on two
// canvases that already hold the scene's shapes, one of them with a pool of threads. The ratios to
// cairo end in a geometric mean.
constexpr int kWidth = 1280, kHeight = 720;

struct Vertex {
    double x, y;
};

// An outline of straight sides, or of quadratic curves with their control points between the corners.
struct Path {
    // With curves, even places are corners and odd ones control points, so a closed outline has an
    // even count.
    std::vector<Vertex> points;
    bool curved = false, closed = true;
    uint32_t argb = 0;
    bool dashed = false;  // each two points are a line of its own
};

struct Scene {
    std::string name;
    std::vector<Path> paths;
    // Both functions get the scene as an argument and capture no path, so a copied Scene draws its
    // own paths.
    std::function<void(const Scene&, Canvas&)> drawHere;
    std::function<void(const Scene&, cairo_t*)> drawCairo;
    double goal = 0.6;  // of cairo's time, with antialiasing
};

double randomUpTo(std::mt19937& random, double limit) {
    // From 0 up to, but not including, limit. The engine's numbers are the same with each standard
    // library, while those of the std distributions may differ.
    return limit * random() / 4294967296.0;
}

Path blob(std::mt19937& random, double radius, int curves) {
    Path path;
    path.curved = true;
    const Vertex c{randomUpTo(random, kWidth), randomUpTo(random, kHeight)};
    for (int i = 0; i < 2 * curves; ++i) {
        // Each point lies between 0.85 and 1.15 of the radius; the 2 * curves points go once
        // round, corners and control points by turns.
        const double r = radius * (0.85 + randomUpTo(random, 0.3)), angle = i * M_PI / curves;
        path.points.push_back({c.x + r * std::cos(angle), c.y + r * std::sin(angle)});
    }
    path.argb = uint32_t(random()) | 0xFF000000;
    return path;
}

Path rectangle(double x0, double y0, double x1, double y1, uint32_t argb) {
    return {{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}, false, true, argb};
}

// This renderer.

RasterEdge* edgesOf(const Path& path, Canvas& c, FillColorRecord* fill, RasterEdge* more = nullptr) {
    // The builder links new edges to this list through its address, so the result holds those of
    // `more` as well.
    RasterEdge* edges = more;
    EdgeBuilder builder(&c, &edges);
    builder.fill0 = fill;
    builder.rule = kToggleFirst;
    // Edges are in units of 1/scale pixel: at scale 4, x = 10.3 becomes 41.
    const int scale = c.raster.scale();
    auto point = [&](const Vertex& v) { return Point{roundToInt(v.x * scale), roundToInt(v.y * scale)}; };
    const size_t count = path.points.size();
    QuadCurve curve;
    for (size_t i = 0; i < count; i += path.curved ? 2 : 1) {
        // Past the last point it goes back to the first, so the outline is closed whatever
        // path.closed says. With 128 points of curves the last one starts at 126, with control
        // point 127 and end 0.
        const Vertex& next = path.points[i + 1 < count ? i + 1 : 0];
        if (path.curved) {
            curve.set(point(path.points[i]), point(next), point(path.points[i + 2 < count ? i + 2 : 0]));
        } else {
            curve.setLine(point(path.points[i]), point(next));
        }
        builder.addCurve(curve);
    }
    return edges;
}

void fillPaths(const Scene& scene, Canvas& c) {
    for (const Path& path : scene.paths) {
        FillColorRecord* fill = c.solid(path.argb);
        c.addEdges(edgesOf(path, c, fill), fill);
    }
}

void fillAllAtOnce(const Scene& scene, Canvas& c) {
    // One fill for the outlines of the whole scene: where two overlap, toggling leaves a hole, and
    // cairo's even-odd rule does the same in cairoFillAllAtOnce. The colour is the first path's,
    // so a scene needs at least one.
    FillColorRecord* fill = c.solid(scene.paths[0].argb);
    RasterEdge* edges = nullptr;
    for (const Path& path : scene.paths) edges = edgesOf(path, c, fill, edges);
    c.addEdges(edges, fill);
}

// Linear gradients run from the first corner to the opposite one, or, when `level`, from side to side.
void fillGradients(const Scene& scene, Canvas& c, GradientType type, bool level = false) {
    for (const Path& path : scene.paths) {
        FillColorRecord* fill = c.newFill(kGradientFill);
        auto& data = fill->data<GradientFillData>();
        data.type = type;
        data.record.count = 4;
        for (int i = 0; i < 4; ++i) {
            // 0, 85, 170 and 255, the thirds that cairoGradients gives as i / 3.0.
            data.record.ratios[i] = uint8_t(i * 85);
            // The product wraps at 32 bits; the mask drops its top byte, and each stop gets an
            // alpha of 0x80 instead.
            data.record.colors[i] = (path.argb * (i + 1) & 0xFFFFFF) | 0x80000000;
        }
        if (type == kLinearGradient) {
            // Projects a pixel on the diagonal: perPixel * (kWidth * x + height * y) is 32768 at
            // the far corner, and with 16384 taken off the gradient runs from -16384 to 16384.
            // With height 0 it is 32768 / 1280 = 25.6 units for each pixel across.
            const double height = level ? 0 : kHeight,
                         perPixel = 32768.0 / (kWidth * kWidth + height * height);
            // Factors are in steps of 1/65536, translations in steps of 1/256.
            data.inverse.a = int32_t(perPixel * kWidth * 65536);
            data.inverse.c = int32_t(perPixel * height * 65536);
            data.inverse.tx = -16384 * 256;
        } else {
            // 16384 units at 600 pixels from the middle of the window, the radius that cairo gets.
            const double perPixel = 16384.0 / 600;
            data.inverse.a = data.inverse.d = int32_t(perPixel * 65536);
            data.inverse.tx = int32_t(-perPixel * kWidth / 2 * 256);
            data.inverse.ty = int32_t(-perPixel * kHeight / 2 * 256);
        }
        fill->blendMode = kBlendNormal;
        c.addEdges(edgesOf(path, c, fill), fill);
    }
}

BitmapSurface& texture() {
    static BitmapSurface surface;
    if (surface.pixels) return surface;
    surface.create(kSurface32, 512, 512);
    // Noise of up to 0x3F in each colour channel, from a multiplying hash. Rows with bit 7 set,
    // such as 128 to 255, get 128 more blue, and the right half, from column 256, 128 more green.
    for (int i = 0; i < 512 * 512; ++i)
        reinterpret_cast<uint32_t*>(surface.pixels)[i] =
            0xFF000000 | uint32_t(i * 2654435761u >> 8 & 0x3F3F3F) | (i >> 9 & 128) | (i >> 1 & 128) << 8;
    return surface;
}

constexpr double kTurn = 10 * M_PI / 180, kZoom = 1.7;

void fillBitmaps(const Scene& scene, Canvas& c) {
    c.raster.qualityFlags = Raster::kSmoothBitmaps;
    for (const Path& path : scene.paths) {
        FillColorRecord* fill = c.newFill(kBitmapFill);
        auto& data = fill->data<BitmapFillData>();
        data.surface = &texture();
        // The inverse: a pixel of the window is turned back and divided by the zoom to find its
        // place in the texture. 65536 * cos(10 degrees) / 1.7 gives 37964, and the sine 6694.
        // cairoBitmaps builds the same matrix.
        data.inverse.a = data.inverse.d = int32_t(65536 * std::cos(kTurn) / kZoom);
        data.inverse.b = -int32_t(65536 * std::sin(kTurn) / kZoom);
        data.inverse.c = -data.inverse.b;
        c.addEdges(edgesOf(path, c, fill), fill);
    }
}

// In step with the operators in cairoGroups; the scene has one pair of paths for each entry.
constexpr BlendMode kGroupModes[] = {kBlendMultiply,   kBlendScreen, kBlendLighten,  kBlendDarken,
                                     kBlendDifference, kBlendAdd,    kBlendHardlight};

void fillGroups(const Scene& scene, Canvas& c) {
    for (size_t i = 0; i < scene.paths.size(); i += 2) {
        // Two paths make one group: they are drawn over each other first, and the result goes on
        // the window with the mode. advanceLayer gets the outer stack before the shapes that lie
        // in it.
        BlendGroupStack outer;
        outer.groups.push_back({.mode = kGroupModes[i / 2]});
        c.raster.advanceLayer(&outer);
        for (size_t k = i; k < i + 2; ++k) {
            BlendGroupStack groups = outer;
            groups.groups.emplace_back();
            FillColorRecord* fill = c.solid(scene.paths[k].argb);
            c.addEdges(edgesOf(scene.paths[k], c, fill), fill, &groups);
        }
    }
}

// A drawing that is multiplied as a whole.
void fillOneGroup(const Scene& scene, Canvas& c) {
    BlendGroupStack group;
    group.groups.push_back({.mode = kBlendMultiply});
    c.raster.advanceLayer(&group);
    for (const Path& path : scene.paths) {
        BlendGroupStack groups = group;
        groups.groups.emplace_back();
        FillColorRecord* fill = c.solid(path.argb);
        c.addEdges(edgesOf(path, c, fill), fill, &groups);
    }
}

// Each mask with the shapes that follow it, up to the next one.
constexpr size_t kMaskedShapes = 50;

void fillMasked(const Scene& scene, Canvas& c) {
    FillColorRecord* mask = nullptr;
    for (size_t i = 0; i < scene.paths.size(); ++i) {
        // Places 0, 51, 102 and so on are masks, so `mask` is set before the first shape uses it.
        if (i % (kMaskedShapes + 1) == 0) {
            // A mask has edges but no colour; it ends its own chain of clips, and the shapes after
            // it name it as theirs.
            mask = c.newFill(kNoFill);
            c.addEdges(edgesOf(scene.paths[i], c, mask), mask, nullptr, FillColorRecord::clipChainEnd());
        } else {
            FillColorRecord* fill = c.solid(scene.paths[i].argb);
            c.addEdges(edgesOf(scene.paths[i], c, fill), fill, nullptr, mask);
        }
    }
}

struct Pen {
    double width;
    LineJoin join = kRoundJoin;
    LineCap cap = kRoundCap;
};

void strokePaths(const Scene& scene, Canvas& c, const Pen& pen) {
    // 8 bits of fraction, so a limit of 10, which is also cairo's default.
    constexpr uint16_t kMiterLimit = 10 << 8;
    const int scale = c.raster.scale();
    auto point = [&](const Vertex& v) { return Point{roundToInt(v.x * scale), roundToInt(v.y * scale)}; };
    for (const Path& path : scene.paths) {
        FillColorRecord* fill = c.solid(path.argb);
        RasterEdge* edges = nullptr;
        LineStroker stroker(&c, scale, &edges, uint16_t(pen.join << 4 | pen.cap << 6 | pen.cap << 8),
                            kMiterLimit);
        stroker.setShown(*c.raster.surroundings());
        stroker.setWidth(roundToInt(pen.width * scale), fill);
        QuadCurve curve;
        const std::vector<Vertex>& p = path.points;
        const size_t step = path.curved || path.dashed ? 2 : 1, count = p.size();
        // A closed path has a side for each point, the last one back to point 0; an open one of 11
        // points has 10. Dashes take points in pairs: with 6 points i is 0, 2 and 4, and the added
        // 1 lets the last pair in.
        for (size_t i = 0; i + (path.closed ? 0 : step) < count + (path.dashed ? 1 : 0); i += step) {
            if (path.curved) {
                curve.set(point(p[i]), point(p[i + 1]), point(p[(i + 2) % count]));
            } else {
                curve.setLine(point(p[i]), point(p[(i + 1) % count]));
            }
            stroker.addSegment(curve);
            // Without this the dashes would be joined into one line.
            if (path.dashed) stroker.finish();
        }
        stroker.finish();
        c.addEdges(edges, fill);
    }
}

// cairo.

void tracePath(const Path& path, cairo_t* cr) {
    const std::vector<Vertex>& p = path.points;
    // Starts a new piece and keeps what the context already has, so several paths can gather
    // before one fill. The path needs at least one point.
    cairo_move_to(cr, p[0].x, p[0].y);
    if (path.curved) {
        for (size_t i = 0; i < p.size(); i += 2) {
            // cairo draws cubic curves only. The same curve has its control points two thirds of
            // the way from each end to c: with 0, 3 and 6 they are 2 and 4.
            const Vertex &a = p[i], &c = p[i + 1], &b = p[(i + 2) % p.size()];
            cairo_curve_to(cr, a.x + (c.x - a.x) * 2 / 3, a.y + (c.y - a.y) * 2 / 3,
                           b.x + (c.x - b.x) * 2 / 3, b.y + (c.y - b.y) * 2 / 3, b.x, b.y);
        }
    } else {
        // In a dashed path an odd point ends a dash and an even one starts the next.
        for (size_t i = 1; i < p.size(); ++i)
            (path.dashed && i % 2 == 0 ? cairo_move_to : cairo_line_to)(cr, p[i].x, p[i].y);
    }
    if (path.closed) cairo_close_path(cr);
}

void setColor(cairo_t* cr, uint32_t argb) {
    cairo_set_source_rgba(cr, (argb >> 16 & 255) / 255.0, (argb >> 8 & 255) / 255.0, (argb & 255) / 255.0,
                          (argb >> 24) / 255.0);
}

void cairoFillPaths(const Scene& scene, cairo_t* cr) {
    for (const Path& path : scene.paths) {
        tracePath(path, cr);
        setColor(cr, path.argb);
        // Clears the path as well, so the next one starts empty.
        cairo_fill(cr);
    }
}

void cairoFillAllAtOnce(const Scene& scene, cairo_t* cr) {
    for (const Path& path : scene.paths) tracePath(path, cr);
    setColor(cr, scene.paths[0].argb);
    cairo_fill(cr);
}

void cairoGradients(const Scene& scene, cairo_t* cr, bool radial, bool level = false) {
    for (const Path& path : scene.paths) {
        cairo_pattern_t* pattern =
            radial ? cairo_pattern_create_radial(kWidth / 2, kHeight / 2, 0, kWidth / 2, kHeight / 2, 600)
                   : cairo_pattern_create_linear(0, 0, kWidth, level ? 0 : kHeight);
        for (int i = 0; i < 4; ++i) {
            // The same wrapping product as in fillGradients; its top byte is left out, and the 0.5
            // takes the place of 0x80.
            const uint32_t c = path.argb * (i + 1);
            cairo_pattern_add_color_stop_rgba(pattern, i / 3.0, (c >> 16 & 255) / 255.0,
                                              (c >> 8 & 255) / 255.0, (c & 255) / 255.0, 0.5);
        }
        tracePath(path, cr);
        cairo_set_source(cr, pattern);
        cairo_fill(cr);
        cairo_pattern_destroy(pattern);
    }
}

void cairoBitmaps(const Scene& scene, cairo_t* cr) {
    // Wraps the pixels of texture without a copy; both are static, so the pixels stay for as long
    // as the image.
    static cairo_surface_t* image =
        cairo_image_surface_create_for_data(texture().pixels, CAIRO_FORMAT_RGB24, 512, 512, 512 * 4);
    for (const Path& path : scene.paths) {
        cairo_pattern_t* pattern = cairo_pattern_create_for_surface(image);
        cairo_matrix_t m;
        // A pattern's matrix leads from the window to the image, so it holds the inverse: 1 /
        // kZoom and the turn back.
        cairo_matrix_init_scale(&m, 1 / kZoom, 1 / kZoom);
        cairo_matrix_rotate(&m, -kTurn);
        cairo_pattern_set_matrix(pattern, &m);
        cairo_pattern_set_extend(pattern, CAIRO_EXTEND_REPEAT);
        cairo_pattern_set_filter(pattern, CAIRO_FILTER_BILINEAR);
        tracePath(path, cr);
        cairo_set_source(cr, pattern);
        cairo_fill(cr);
        cairo_pattern_destroy(pattern);
    }
}

void cairoGroups(const Scene& scene, cairo_t* cr) {
    constexpr cairo_operator_t operators[] = {
        CAIRO_OPERATOR_MULTIPLY,   CAIRO_OPERATOR_SCREEN, CAIRO_OPERATOR_LIGHTEN,   CAIRO_OPERATOR_DARKEN,
        CAIRO_OPERATOR_DIFFERENCE, CAIRO_OPERATOR_ADD,    CAIRO_OPERATOR_HARD_LIGHT};
    for (size_t i = 0; i < scene.paths.size(); i += 2) {
        cairo_push_group(cr);
        for (size_t k = i; k < i + 2; ++k) {
            tracePath(scene.paths[k], cr);
            setColor(cr, scene.paths[k].argb);
            cairo_fill(cr);
        }
        cairo_pop_group_to_source(cr);
        cairo_set_operator(cr, operators[i / 2]);
        cairo_paint(cr);
        // Back to the default, or the paths of the next group would blend with the last mode
        // inside it.
        cairo_set_operator(cr, CAIRO_OPERATOR_OVER);
    }
}

void cairoOneGroup(const Scene& scene, cairo_t* cr) {
    cairo_push_group(cr);
    cairoFillPaths(scene, cr);
    cairo_pop_group_to_source(cr);
    cairo_set_operator(cr, CAIRO_OPERATOR_MULTIPLY);
    cairo_paint(cr);
    cairo_set_operator(cr, CAIRO_OPERATOR_OVER);
}

void cairoMasked(const Scene& scene, cairo_t* cr) {
    for (size_t i = 0; i < scene.paths.size(); ++i) {
        tracePath(scene.paths[i], cr);
        if (i % (kMaskedShapes + 1) == 0) {
            // cairo_clip only narrows the clip in force, so the old mask has to go first. It also
            // uses up the path that was just traced.
            cairo_reset_clip(cr);
            cairo_clip(cr);
        } else {
            setColor(cr, scene.paths[i].argb);
            cairo_fill(cr);
        }
    }
    // Otherwise the next run's white background would be held to the last mask.
    cairo_reset_clip(cr);
}

void cairoStrokes(const Scene& scene, cairo_t* cr, const Pen& pen) {
    cairo_set_line_width(cr, pen.width);
    cairo_set_line_join(cr, pen.join == kRoundJoin ? CAIRO_LINE_JOIN_ROUND : CAIRO_LINE_JOIN_MITER);
    cairo_set_line_cap(cr, pen.cap == kRoundCap ? CAIRO_LINE_CAP_ROUND : CAIRO_LINE_CAP_BUTT);
    for (const Path& path : scene.paths) {
        tracePath(path, cr);
        setColor(cr, path.argb);
        cairo_stroke(cr);
    }
}

std::vector<Scene> makeScenes() {
    // One generator with a fixed seed serves the scenes in turn, so each run draws the same; a
    // scene put in or taken out changes the random ones after it.
    std::mt19937 random(7);
    std::vector<Scene> scenes;
    auto add = [&](const char* name, auto here, auto cairo) -> std::vector<Path>& {
        // The reference that is returned ends with the next push_back, which may move the scenes,
        // so a list has to be filled before the next add.
        scenes.push_back({name, {}, here, cairo});
        return scenes.back().paths;
    };

    auto& blobs = add("blobs", fillPaths, cairoFillPaths);
    for (int i = 0; i < 200; ++i) blobs.push_back(blob(random, 100 + randomUpTo(random, 100), 64));

    auto& small = add("small", fillPaths, cairoFillPaths);
    for (int i = 0; i < 20000; ++i) {
        Path path;
        const Vertex c{randomUpTo(random, kWidth), randomUpTo(random, kHeight)};
        for (int k = 0; k < 4; ++k) {
            // One corner in each quarter, at most 0.8 of the way through it, so their order round
            // the middle is kept.
            const double angle = (k + randomUpTo(random, 0.8)) * M_PI / 2;
            path.points.push_back({c.x + 5.5 * std::cos(angle), c.y + 5.5 * std::sin(angle)});
        }
        path.argb = uint32_t(random()) | 0xFF000000;
        small.push_back(path);
    }

    auto& glyphs = add("glyphs", fillAllAtOnce, cairoFillAllAtOnce);
    for (int i = 0; i < 6000; ++i) glyphs.push_back(blob(random, 6, 16));

    auto fullScreen = [&](std::vector<Path>& paths, int count) {
        for (int i = 0; i < count; ++i)
            paths.push_back(rectangle(0, 0, kWidth, kHeight, uint32_t(random()) | 0xFF000000));
    };
    fullScreen(add(
                   "linear", [](const Scene& s, Canvas& c) { fillGradients(s, c, kLinearGradient); },
                   [](const Scene& s, cairo_t* cr) { cairoGradients(s, cr, false); }),
               10);
    fullScreen(add(
                   "level", [](const Scene& s, Canvas& c) { fillGradients(s, c, kLinearGradient, true); },
                   [](const Scene& s, cairo_t* cr) { cairoGradients(s, cr, false, true); }),
               10);
    fullScreen(add(
                   "radial", [](const Scene& s, Canvas& c) { fillGradients(s, c, kRadialGradient); },
                   [](const Scene& s, cairo_t* cr) { cairoGradients(s, cr, true); }),
               10);
    fullScreen(add("bitmap", fillBitmaps, cairoBitmaps), 4);

    for (int count : {40, 20}) {
        auto& veils = add(count == 40 ? "veils" : "veils20", fillPaths, cairoFillPaths);
        for (int i = 0; i < count; ++i) {
            const double x = randomUpTo(random, 40), y = randomUpTo(random, 40);
            // An alpha of 0x33 is a fifth. x and y stay below 40, so the rectangle stays inside
            // 1280 x 720.
            veils.push_back(rectangle(x, y, x + 1240, y + 680, (random() & 0xFFFFFF) | 0x33000000));
        }
    }

    auto& turned = add("turned", fillPaths, cairoFillPaths);
    for (int i = 0; i < 20; ++i) {
        Path veil = rectangle(0, 0, 1240, 680, (random() & 0xFFFFFF) | 0x33000000);
        const double angle = randomUpTo(random, 0.4) - 0.2;
        for (Vertex& v : veil.points)
            v = {v.x * std::cos(angle) - v.y * std::sin(angle),
                 v.x * std::sin(angle) + v.y * std::cos(angle)};
        turned.push_back(veil);
    }

    auto& groups = add("groups", fillGroups, cairoGroups);
    for (int i = 0; i < 14; ++i) {
        const double x = randomUpTo(random, 200), y = randomUpTo(random, 80);
        groups.push_back(rectangle(x, y, x + 1080, y + 640, (random() & 0xFFFFFF) | 0xB3000000));
    }

    auto addStrokes = [&](const char* name, const Pen& pen) -> std::vector<Path>& {
        // The pen is captured by value, since the functions outlive this call.
        return add(
            name, [pen](const Scene& s, Canvas& c) { strokePaths(s, c, pen); },
            [pen](const Scene& s, cairo_t* cr) { cairoStrokes(s, cr, pen); });
    };
    auto zigzag = [&](int pieces, double length) {
        Path path;
        path.closed = false;
        path.argb = uint32_t(random()) | 0xFF000000;
        Vertex v{randomUpTo(random, kWidth), randomUpTo(random, kHeight)};
        for (int k = 0; k <= pieces; ++k) {
            path.points.push_back(v);
            v.x += randomUpTo(random, length) - length / 2;
            v.y += randomUpTo(random, length) - length / 2;
        }
        return path;
    };
    auto& strokes = addStrokes("strokes", {3});
    for (int i = 0; i < 1000; ++i) strokes.push_back(zigzag(10, 80));

    auto& large = add("large", fillPaths, cairoFillPaths);
    for (int i = 0; i < 30; ++i) large.push_back(blob(random, 150 + randomUpTo(random, 250), 12));

    auto& hairlines = addStrokes("hairlines", {1, kBevelJoin, kNoCap});
    for (int i = 0; i < 1000; ++i) hairlines.push_back(zigzag(10, 120));

    auto& polygons = addStrokes("polygons", {4, kMiterJoin, kNoCap});
    for (int i = 0; i < 2000; ++i) {
        polygons.push_back(zigzag(4, 100));
        // Its 5 points now give 5 sides instead of 4.
        polygons.back().closed = true;
    }

    auto dashed = [](Path line) {
        const Vertex from = line.points[0], to = line.points[1];
        const double length = std::hypot(to.x - from.x, to.y - from.y);
        line.points.clear();
        // A point every 5 pixels, and each two of them a dash, so dashes and gaps are 5 long. A
        // line of 23 gives points at 0, 5, 10, 15 and 20; the odd one out gets the line's end, and
        // the last dash is 3 long.
        for (double at = 0; at < length; at += 5)
            line.points.push_back(
                {from.x + (to.x - from.x) * at / length, from.y + (to.y - from.y) * at / length});
        if (line.points.size() % 2) line.points.push_back(to);
        line.dashed = true;
        return line;
    };
    auto& dashes = addStrokes("dashes", {2, kRoundJoin, kNoCap});
    for (int i = 0; i < 400; ++i) dashes.push_back(dashed(zigzag(1, 800)));

    auto& rings = addStrokes("rings", {8});
    for (int i = 0; i < 500; ++i) rings.push_back(blob(random, 20 + randomUpTo(random, 80), 8));

    // The same kind of outlines as in glyphs, but with a fill for each.
    auto& letters = add("letters", fillPaths, cairoFillPaths);
    for (int i = 0; i < 6000; ++i) letters.push_back(blob(random, 6, 16));

    auto& masked = add("masked", fillMasked, cairoMasked);
    for (int i = 0; i < 100; ++i) {
        masked.push_back(blob(random, 60, 4));
        // A copy, since adding shapes may move the vector's elements. This corner lies at angle 0,
        // right of the mask's middle, so the shapes are moved by up to 100 to the left and up to
        // 50 up or down.
        const Vertex at = masked.back().points[0];
        for (size_t k = 0; k < kMaskedShapes; ++k) {
            Path path = blob(random, 15, 6);
            const Vertex from = path.points[0];
            const double x = at.x - from.x + randomUpTo(random, 100) - 100,
                         y = at.y - from.y + randomUpTo(random, 100) - 50;
            for (Vertex& v : path.points) v = {v.x + x, v.y + y};
            masked.push_back(path);
        }
    }

    auto& beside = add("beside", fillPaths, cairoFillPaths);  // thirty windows wide
    for (int i = 0; i < 30000; ++i) {
        Path path = blob(random, 10, 6);
        // Shifts by up to 15 windows to either side, so about one shape in thirty can be seen.
        const double x = randomUpTo(random, 30 * kWidth) - 15 * kWidth;
        for (Vertex& v : path.points) v.x += x;
        beside.push_back(path);
    }

    // Maps of thirty windows.
    auto spread = [&](Path path) {
        const double x = randomUpTo(random, 6 * kWidth) - 3 * kWidth,
                     y = randomUpTo(random, 5 * kHeight) - 2.5 * kHeight;
        for (Vertex& v : path.points) v = {v.x + x, v.y + y};
        return path;
    };
    auto& roads = addStrokes("roads_beside", {6});
    for (int i = 0; i < 6000; ++i) roads.push_back(spread(zigzag(20, 80)));
    auto& paths = addStrokes("dashes_beside", {2, kRoundJoin, kNoCap});
    for (int i = 0; i < 3000; ++i) paths.push_back(spread(dashed(zigzag(1, 800))));

    Path spirograph;
    spirograph.closed = false;
    spirograph.argb = 0xFF3366CC;
    for (int i = 0; i < 20000; ++i) {
        // Steps of 0.05 make 1000 radians, some 159 turns, of one line that crosses itself again
        // and again. The radii add up to 340, which stays inside the half height of 360.
        const double angle = i * 0.05, inner = angle * 7.13;
        spirograph.points.push_back({kWidth / 2 + 220 * std::cos(angle) + 120 * std::cos(inner),
                                     kHeight / 2 + 220 * std::sin(angle) - 120 * std::sin(inner)});
    }
    addStrokes("spirograph", {2}).push_back(spirograph);

    // Each name has to be in the list already, as the result of find is used at once.
    for (const char* name : {"turned", "rings", "letters", "large"})
        std::ranges::find(scenes, name, &Scene::name)->goal = 1;

    // A copy, as push_back may move the scenes.
    Scene multiplied = *std::ranges::find(scenes, "small", &Scene::name);
    multiplied.name += "_multiplied";
    multiplied.drawHere = fillOneGroup;
    multiplied.drawCairo = cairoOneGroup;
    multiplied.goal = 1;
    scenes.push_back(multiplied);

    for (const char* name : {"small", "strokes", "spirograph"}) {
        Scene scene = *std::ranges::find(scenes, name, &Scene::name);
        // main knows by this ending that the scene is to be drawn into a bitmap too.
        scene.name += "_translucent";
        for (Path& path : scene.paths) path.argb = (path.argb & 0xFFFFFF) | 0x80000000;
        scenes.push_back(scene);
    }
    return scenes;
}

double elapsedMilliseconds() {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

constexpr int kRuns = 9;

// The clock is a parameter, so the same code takes CPU time for the comparison with cairo and
// elapsed time for the threads.
template <class Run>
double timeOf(double (*clock)(), Run run) {
    const double start = clock();
    run();
    return clock() - start;
}

double medianOf(std::vector<double> times) {
    std::ranges::sort(times);
    return times[times.size() / 2];
}

template <class Run>
double median(double (*clock)(), Run run) {
    std::vector<double> times;
    for (int i = 0; i < kRuns; ++i) times.push_back(timeOf(clock, run));
    return medianOf(times);
}

template <class Draw>
void paintOnWhite(Canvas& c, int antialiasScale, Draw draw) {
    c.begin(antialiasScale);
    c.raster.destinationPainted = false;
    c.raster.setBackground(255, 255, 255);
    draw();
    c.raster.flush();
}

void paintHere(const Scene& scene, Canvas& c, int antialiasScale) {
    // Drops the shapes of the run before. Those drawn now stay in the canvas, where paintingTimes
    // finds them with addAgain.
    c.releaseShapes();
    paintOnWhite(c, antialiasScale, [&] { scene.drawHere(scene, c); });
}

// As a script draws into a bitmap: over what that shows.
void paintOverPicture(const Scene& scene, Canvas& c, int antialiasScale) {
    c.releaseShapes();
    c.begin(antialiasScale);
    // Here no background is set; the shapes go over the pixels that the run before left.
    c.raster.destinationPainted = true;
    scene.drawHere(scene, c);
    c.raster.flush();
}

struct PaintingTimes {
    double shared, alone;
};

// Of the shapes that were drawn last. The two take turns, so that neither has the warmer caches.
PaintingTimes paintingTimes(Canvas& helped, Canvas& alone, int antialiasScale) {
    std::vector<double> shared, single;
    // One is set up inside the other, so both hold their shapes at the same time while the loop
    // paints them by turns. Both canvases must have drawn the same scene last.
    paintOnWhite(helped, antialiasScale, [&] {
        helped.addAgain();
        paintOnWhite(alone, antialiasScale, [&] {
            alone.addAgain();
            for (int i = 0; i < kRuns; ++i) {
                // Elapsed time, as CPU time would not fall when the work is spread over threads.
                shared.push_back(timeOf(elapsedMilliseconds, [&] { helped.raster.paintThreaded(); }));
                single.push_back(timeOf(elapsedMilliseconds, [&] { alone.raster.paintThreaded(); }));
            }
        });
    });
    return {medianOf(shared), medianOf(single)};
}

void paintCairo(const Scene& scene, cairo_t* cr) {
    cairo_set_source_rgb(cr, 1, 1, 1);
    cairo_paint(cr);
    scene.drawCairo(scene, cr);
}

void save(const Canvas& c, const std::string& path) {
    cairo_surface_t* image = cairo_image_surface_create_for_data(c.surface.pixels(), CAIRO_FORMAT_RGB24,
                                                                 kWidth, kHeight, c.surface.rowBytes());
    cairo_surface_write_to_png(image, path.c_str());
    cairo_surface_destroy(image);
}

}  // namespace

int main(int argc, char** argv) {
    bool low = false, threads = false, profile = false;
    std::string folder;
    std::vector<std::string> names;
    for (int i = 1; i < argc; ++i) {
        // What is not an option counts as the name of a scene, and so does --save without a folder
        // after it.
        if (!std::strcmp(argv[i], "--low"))
            low = true;
        else if (!std::strcmp(argv[i], "--threads"))
            threads = true;
        else if (!std::strcmp(argv[i], "--profile"))
            profile = true;
        else if (!std::strcmp(argv[i], "--save") && i + 1 < argc)
            folder = argv[++i];
        else
            names.push_back(argv[i]);
    }
    const int scale = low ? 1 : 4;
    WorkerPool pool(8, false);
    Canvas alone(kWidth, kHeight, scale), helped(kWidth, kHeight, scale, kPixels32, 10, &pool);
    helped.raster.workPerThread = Raster::kWorkPerThread;
    cairo_surface_t* image = cairo_image_surface_create(CAIRO_FORMAT_RGB24, kWidth, kHeight);
    cairo_t* cr = cairo_create(image);
    cairo_set_antialias(cr, low ? CAIRO_ANTIALIAS_NONE : CAIRO_ANTIALIAS_FAST);
    // The counterpart of kToggleFirst in edgesOf.
    cairo_set_fill_rule(cr, CAIRO_FILL_RULE_EVEN_ODD);

    double product = 1;
    int count = 0;
    for (const Scene& scene : makeScenes()) {
        if (!names.empty() && std::find(names.begin(), names.end(), scene.name) == names.end()) continue;
        if (profile) {
            for (int i = 0; i < 100; ++i) paintHere(scene, threads ? helped : alone, scale);
            continue;
        }
        const double here = median(cpuMilliseconds, [&] { paintHere(scene, alone, scale); }),
                     there = median(cpuMilliseconds, [&] { paintCairo(scene, cr); });
        printRatio(scene.name + ", cairo", here, there, low ? 1 : scene.goal);
        if (scene.name.ends_with("_translucent")) {
            const double over = median(cpuMilliseconds, [&] { paintOverPicture(scene, alone, scale); });
            printRatio(scene.name + " into a bitmap, on the stage", over, here, 1.5);
        }
        // Gives helped the shapes of this scene, which alone already has from the runs above.
        paintHere(scene, helped, scale);
        constexpr double kLarge = 10;  // milliseconds; smaller scenes are only not to become slower
        const PaintingTimes painting = paintingTimes(helped, alone, scale);
        printRatio(scene.name + " painted on eight threads, on one", painting.shared, painting.alone,
                   painting.alone > kLarge ? 0.2 : 1);
        product *= here / there;
        ++count;
        if (folder.empty()) continue;
        save(alone, folder + "/" + scene.name + ".png");
        cairo_surface_write_to_png(image, (folder + "/" + scene.name + "_cairo.png").c_str());
    }
    // The geometric mean, in which 0.5 and 2 cancel out to 1. Without a scene drawn there is no
    // line.
    if (count) printRatio("mean, cairo", std::pow(product, 1.0 / count), 1, low ? 0.7 : 0.6);
    cairo_destroy(cr);
    cairo_surface_destroy(image);
}
