/*
 * Paints random scenes and demands that pixels be equal, not merely close. Plain straight shapes
 * are compared with a slow reference: coverageOfRow finds the covered sub-pixels, layersAt the
 * colours seen in each, and modelPixel blends them. Where the reference knows nothing, as with
 * curves, gradients or groups, the renderer is compared with itself under another clip, other
 * workers or added shapes that must not matter. Those tests seed a generator by round, so both
 * paintings draw the same random numbers and differ only in what is tested.
 */
#include <gtest/gtest.h>

#include <array>
#include <map>
#include <random>

#include "foundation/worker_pool.h"
#include "raster/fills/gradient_fill.h"
#include "tests/raster/canvas.h"

// Solid shapes with straight sides, painted twice: by the renderer, and here sample by sample from what a
// painted pixel is defined to be. Colours, rules, depth limits and rounding must agree to the last bit.

namespace {

using Color = std::array<int, 4>;  // blue, green, red, alpha

// An outline with its paint. The points are x and y in turn, and the last corner is joined to the
// first.
struct Shape {
    std::vector<int> points;  // sub-pixels
    uint32_t argb;
    FillRule rule;
    bool curved = false;
    int blendMode = 0;
    size_t maskedEnd = 0;  // a mask for the shapes behind it up to this one; 0: it is none
};

// Shapes are listed from the bottom up. Width and height are in pixels, the points in sub-pixels,
// of which there are scale to a pixel each way.
struct Scene {
    int width, height, scale;
    std::vector<Shape> shapes;
    uint32_t background;  // 0: over what the target holds
};

Color premultiplied(uint32_t argb) {
    Color c;
    const int alpha = argb >> 24;
    for (int i = 0; i < 3; ++i) {
        const int v = argb >> 8 * i & 255;
        // Full alpha keeps the colour exactly; otherwise 255 at alpha 128 becomes 255 * 129 >> 8 =
        // 128.
        c[i] = alpha == 255 ? v : v * (alpha + 1) >> 8;
    }
    c[3] = alpha;
    return c;
}

Color over(const Color& s, const Color& d) {
    Color c;
    // Multiplying by 256 - alpha and shifting rounds down at every step, so the order and number
    // of blends show in the result.
    for (int i = 0; i < 4; ++i) c[i] = (s[i] + (d[i] * (256 - s[3]) >> 8)) & 255;
    return c;
}

uint32_t packed(const Color& c) {
    return uint32_t(c[3]) << 24 | c[2] << 16 | c[1] << 8 | c[0];
}

struct Row {                            // of sub-pixels
    std::vector<std::vector<bool>> on;  // by shape and column
    std::vector<bool> crossed;          // an edge passes the left side of this column
};

Row coverageOfRow(const Scene& scene, int row) {
    // One column more than the row has, for edges that pass at or beyond the right end.
    Row result{{}, std::vector<bool>(scene.width * scene.scale + 1)};
    for (const Shape& shape : scene.shapes) {
        std::map<int, int> turns;  // by column: sum of directions, or number of crossings
        const size_t n = shape.points.size() / 2;
        for (size_t i = 0; i < n; ++i) {
            int x0 = shape.points[2 * i], y0 = shape.points[2 * i + 1], direction = 1;
            int x1 = shape.points[(2 * i + 2) % (2 * n)], y1 = shape.points[(2 * i + 3) % (2 * n)];
            // Edges are followed downward, and direction keeps the way they were drawn for the
            // winding rule.
            if (y0 > y1) std::swap(x0, x1), std::swap(y0, y1), direction = -1;
            // An edge covers its first row but not its last, so a corner shared by two edges
            // counts once and level edges never count.
            if (row < y0 || row >= y1) continue;
            const int64_t slope = (int64_t(x1 - x0) << 16) / (y1 - y0);
            // The crossing is rounded to the nearest column, in 16 fraction bits. An edge from 0,0
            // to 3,2 has slope 98304 and at row 1 gives (98304 + 32768) >> 16 = 2.
            const int x = int(((int64_t(x0) << 16) + (row - y0) * slope + 0x8000) >> 16);
            // Crossings left of the picture still switch the shape on, so they move to column 0
            // instead of being dropped.
            const int column = std::clamp(x, 0, scene.width * scene.scale);
            turns[column] += shape.rule == kWinding ? direction : 1;
            result.crossed[column] = true;
        }
        std::vector<bool> on;
        int sum = 0;
        for (int x = 0; x < scene.width * scene.scale; ++x) {
            if (auto turn = turns.find(x); turn != turns.end()) sum += turn->second;
            // The sum already includes the crossing in this column, so a shape starts at the
            // column where its edge passes.
            on.push_back(shape.rule == kWinding ? sum != 0 : sum & 1);
        }
        result.on.push_back(on);
    }
    return result;
}

// The colours to be seen in a sample, the topmost first.
std::vector<Color> layersAt(const Scene& scene, const Row& row, int x, size_t limit) {
    std::vector<Color> layers;
    // A mask works on the shapes after it up to its maskedEnd and hides them wherever it is not
    // covered itself. Every mask around a shape has to let it through. The mask itself is never
    // seen.
    const auto isHidden = [&](size_t shape) {
        for (size_t mask = 0; mask < shape; ++mask) {
            if (shape < scene.shapes[mask].maskedEnd && !row.on[mask][x]) return true;
        }
        return scene.shapes[shape].maskedEnd != 0;
    };
    for (size_t i = scene.shapes.size(); i-- > 0;) {
        if (!row.on[i][x] || isHidden(i)) continue;
        // When the limit is reached the deepest layer gives way to the next one down. With room
        // for two, A over B over an opaque C ends as A and C, so the ground is kept and the middle
        // lost.
        if (layers.size() == limit) layers.pop_back();
        layers.push_back(premultiplied(scene.shapes[i].argb));
        if (layers.back()[3] == 255) return layers;
    }
    if (!scene.background) return layers;
    // The background also pushes out the deepest layer if there is no room left.
    if (layers.size() == limit) layers.pop_back();
    layers.push_back(premultiplied(scene.background));
    return layers;
}

uint32_t modelPixel(const Scene& scene, const std::vector<Row>& rows, int x, uint32_t target) {
    Color below;
    for (int i = 0; i < 4; ++i) below[i] = target >> 8 * i & 255;
    // These limits decide which layers get lost in deep stacks, so they have to agree with the
    // renderer's.
    const size_t limit = scene.scale == 1 ? 255 : 24;
    std::vector<std::vector<Color>> samples;
    bool isWhole = true;  // not cut by any edge, be it one that changes nothing here
    for (const Row& row : rows) {
        for (int i = 0; i < scene.scale; ++i) {
            samples.push_back(layersAt(scene, row, x * scene.scale + i, limit));
            // An edge at the left side of the pixel, where i is 0, only separates it from its
            // neighbour and does not cut it.
            if (samples.back() != samples[0] || (i && row.crossed[x * scene.scale + i])) isWhole = false;
        }
    }
    // An uncut pixel takes its layers one after the other onto the target, rounding each time. A
    // cut one blends them within each sample first and meets the target once, after averaging. The
    // two can differ in the last bit, so the distinction matters.
    if (isWhole) {
        if (samples[0].empty()) return target;
        for (size_t i = samples[0].size(); i-- > 0;) below = over(samples[0][i], below);
        return packed(below);
    }
    Color sum{};
    for (const auto& layers : samples) {
        // An empty sample adds nothing but still counts in the division below: 8 opaque samples of
        // 16 give alpha 2040 / 16 = 127.
        if (layers.empty()) continue;
        Color c = layers.back();
        for (size_t i = layers.size() - 1; i-- > 0;) c = over(layers[i], c);
        for (int i = 0; i < 4; ++i) sum[i] += c[i];
    }
    for (int& v : sum) v = v / (scene.scale * scene.scale);
    // If no alpha is left the target stays exactly as it was.
    return sum[3] ? packed(over(sum, below)) : target;
}

std::vector<uint32_t> paintByModel(const Scene& scene, uint32_t target) {
    std::vector<uint32_t> pixels;
    for (int y = 0; y < scene.height; ++y) {
        std::vector<Row> rows;
        for (int i = 0; i < scene.scale; ++i) rows.push_back(coverageOfRow(scene, y * scene.scale + i));
        for (int x = 0; x < scene.width; ++x) pixels.push_back(modelPixel(scene, rows, x, target));
    }
    return pixels;
}

void addShapes(const Scene& scene, Canvas* c) {
    if (scene.background)
        c->raster.setBackground(uint8_t(scene.background), uint8_t(scene.background >> 8),
                                uint8_t(scene.background >> 16));
    // A stack of the masks now open, each with the shape it ends at. The first entry stands for no
    // mask and never ends, so the stack is never empty.
    std::vector<std::pair<FillColorRecord*, size_t>> masks = {{nullptr, SIZE_MAX}};
    for (size_t i = 0; i < scene.shapes.size(); ++i) {
        const Shape& s = scene.shapes[i];
        while (masks.back().second <= i) masks.pop_back();
        FillColorRecord* const clip = masks.back().first;
        std::vector<double> points;
        // The scale is a power of two, so going back to pixels loses nothing.
        for (int v : s.points) points.push_back(double(v) / scene.scale);
        if (s.maskedEnd) {
            FillColorRecord* const mask = c->newFill(kNoFill);
            c->raster.addEdgeList(c->outline(points, mask, s.rule, s.curved));
            // A mask inside another names that one as its clip; an outermost one ends the chain.
            c->raster.addEdges(nullptr, mask, clip ? clip : FillColorRecord::clipChainEnd(), nullptr);
            // Shapes from the next on up to maskedEnd now get this mask as their clip.
            masks.emplace_back(mask, s.maskedEnd);
            continue;
        }
        BlendGroupStack groups;
        groups.groups.push_back({.mode = BlendMode(s.blendMode)});
        c->add(points, c->solid(s.argb), s.rule, s.curved, s.blendMode ? &groups : nullptr, clip);
    }
}

std::vector<uint32_t> pixelsOf(const Canvas& c) {
    std::vector<uint32_t> pixels;
    for (int y = 0; y < c.surface.height(); ++y)
        for (int x = 0; x < c.surface.width(); ++x) pixels.push_back(c.at(x, y));
    return pixels;
}

Scene randomScene(std::mt19937& random) {
    auto number = [&](int n) { return int(random() % n); };
    Scene scene{4 + number(300), 4 + number(20), 1 << number(3), {}, number(2) ? 0xFF80C040 : 0};
    // A third of the scenes may have up to 59 shapes, enough to exceed the 24 layers kept for a
    // sample.
    const int count = number(3) ? number(12) : number(60);
    for (int i = 0; i < count; ++i) {
        // Where several sides of a winding shape meet in one column, their order decides whether they cut the
        // pixel. That shows only without a background.
        Shape shape{{}, uint32_t(random()), scene.background && number(2) ? kWinding : kToggleFirst};
        if (number(2)) shape.argb |= 0xFF000000;
        // Alpha 0 is avoided, because the reference would count such a shape as a layer like any
        // other.
        if (shape.argb >> 24 == 0) shape.argb = 0x01FFFFFF;
        for (int corners = 3 + number(5); corners > 0; --corners) {
            // Corners reach half a picture beyond each side, so that edges get clipped.
            shape.points.push_back(number(scene.width * scene.scale * 2) - scene.width * scene.scale / 2);
            shape.points.push_back(number(scene.height * scene.scale * 2) - scene.height * scene.scale / 2);
        }
        if (number(3) == 0) {  // upright sides, half of them on the borders of pixels
            auto& p = shape.points;
            // Rounds down to a multiple of the scale, also below zero: at scale 4, 7 becomes 4 and
            // -3 becomes -4.
            if (number(2))
                for (int& v : p) v &= -scene.scale;
            // Two of the corners are kept as opposite ones of a rectangle. The list is read in
            // full before p is overwritten.
            p = {p[0], p[1], p[2], p[1], p[2], p[3], p[0], p[3]};
        }
        scene.shapes.push_back(shape);
    }
    // Holds the ends of the masks open at shape i, with the end of the scene at the bottom.
    std::vector<size_t> ends = {scene.shapes.size()};
    for (size_t i = 0; i < scene.shapes.size(); ++i) {  // masks lie in masks
        while (ends.back() <= i) ends.pop_back();
        if (number(4)) continue;
        // Gives an end from i + 1 to that of the mask around it, so masks nest and never overlap
        // in part. An end of i + 1 makes a mask that covers no shape.
        scene.shapes[i].maskedEnd = i + 1 + number(int(ends.back() - i));
        ends.push_back(scene.shapes[i].maskedEnd);
    }
    return scene;
}

}  // namespace

constexpr uint32_t kBefore = 0x40203010;  // what targets hold before the paint

std::vector<uint32_t> paint(const Scene& scene, WorkerPool* workers, const std::vector<Rect>& parts) {
    Canvas c(scene.width, scene.height, scene.scale, kPixels32Alpha, 10, workers);
    c.surface.fillRect({0, scene.width, 0, scene.height}, kBefore);
    for (const Rect& part : parts) {
        // Each part is begun anew under its own clip and gets all shapes again, while the surface
        // keeps what earlier parts painted.
        c.begin(scene.scale, &part);
        c.raster.destinationPainted = true;
        addShapes(scene, &c);
        c.raster.flush();
    }
    return pixelsOf(c);
}

TEST(Paint, SolidShapesMatchTheModel) {
    std::mt19937 random(1);
    for (int i = 0; i < 400; ++i) {
        const Scene scene = randomScene(random);
        const auto painted = paint(scene, nullptr, {{0, scene.width, 0, scene.height}});
        const auto expected = paintByModel(scene, kBefore);
        // Finds the first pixel that differs, or the end if none does, to report its place instead
        // of two long lists.
        const size_t p =
            std::mismatch(painted.begin(), painted.end(), expected.begin()).first - painted.begin();
        ASSERT_EQ(p, painted.size()) << "scene " << i << " at " << p % scene.width << ", " << p / scene.width;
    }
}

// A scene painted by several workers, or part by part, must look like one painted in one go.
TEST(Paint, BandsAndPartsGiveTheSamePixels) {
    WorkerPool workers(8, false);
    std::mt19937 random(2);
    for (int i = 0; i < 100; ++i) {
        Scene scene = randomScene(random);
        // The scenes become up to 575 pixels high, which gives the workers something to share. The
        // y coordinates are the odd ones and are stretched with the picture.
        scene.width += 200;
        scene.height *= 25;
        for (Shape& shape : scene.shapes) {
            for (size_t k = 1; k < shape.points.size(); k += 2) shape.points[k] *= 25;
            // A curved outline alternates corners and control points, so it needs an even number
            // of points, which means coordinates in fours.
            shape.curved = shape.points.size() % 4 == 0 && random() % 2;
            if (random() % 4 == 0) shape.blendMode = kBlendLayer + random() % 13;
        }
        const int w = scene.width, h = scene.height, x = w / 3, y = h / 2;
        const auto whole = paint(scene, nullptr, {{0, w, 0, h}});
        EXPECT_EQ(paint(scene, &workers, {{0, w, 0, h}}), whole) << "scene " << i;
        // The three parts cover the picture without overlap: lower right, left, upper right.
        EXPECT_EQ(paint(scene, nullptr, {{x, w, y, h}, {0, x, 0, h}, {x, w, 0, y}}), whole) << "scene " << i;
    }
}

// Where an outline runs beside the clip only what it switches there counts, and for fills that are open where
// the next edge lies.
TEST(Paint, OutlinesBesideTheClip) {
    constexpr int kWidth = 400, kHeight = 30, kLeft = 150, kRight = 230;
    // The seed is the round alone, so both calls draw the same shapes and only the clip differs.
    auto paint = [](int round, const Rect& clip) {
        std::mt19937 random(round);
        auto number = [&](int n) { return int(random() % n); };
        Canvas c(kWidth, kHeight, 1 << round % 3, kPixels32, round % 2 ? 10 : 7);
        c.begin(0, &clip);
        c.raster.setBackground(10, 80, 90);
        const bool isAnyOpen = round % 4 == 0;
        // Either full alpha or at least 1, so no colour is wholly transparent.
        auto color = [&] { return random() | (number(2) ? 0xFF000000 : 0x01000000); };
        for (int count = 1 + number(12); count > 0; --count) {
            FillColorRecord *fill = c.solid(color()), *other = nullptr;
            if (number(3) == 0) {
                other = c.solid(color());
                // Two fills chained together share one outline, whose edges get the second as
                // fill1 below and toggle both.
                fill->nextFill = other;
                other->layerKey = 1;
            }
            const FillRule rule = other ? kToggleBoth : number(2) ? kWinding : kToggleFirst;
            RasterEdge* edges = nullptr;
            for (int outlines = 1 + number(10); outlines > 0; --outlines) {
                const int x = number(kWidth), y = number(kHeight), size = number(4) ? 40 : 400;
                std::vector<double> points;
                for (int k = 6 + 2 * number(5); k > 0; --k) {
                    points.push_back(x + number(size) - size / 2);
                    points.push_back(y + number(size) - size / 2);
                }
                edges = c.outline(points, fill, rule, number(2), edges);
            }
            for (RasterEdge* e = edges; e; e = e->next) e->fill1 = other;
            // Leaving out one edge opens the outline, so the fill runs on to whatever edge comes
            // next, possibly one outside the clip.
            if (isAnyOpen && edges && number(2)) edges = edges->next;
            c.addEdges(edges, fill);
        }
        c.raster.flush();
        std::vector<uint32_t> pixels;
        // Only the columns within the narrow clip are compared, as nothing else is painted in
        // both.
        for (int i = 0; i < kWidth * kHeight; ++i)
            if (i % kWidth >= kLeft && i % kWidth < kRight) pixels.push_back(c.at(i % kWidth, i / kWidth));
        return pixels;
    };
    for (int round = 0; round < 500; ++round) {
        ASSERT_EQ(paint(round, {kLeft, kRight, 0, kHeight}), paint(round, {0, kWidth, 0, kHeight})) << round;
    }
}

// What is repainted when a shape moves ends with its bounds.
TEST(Paint, CurvesStayWithinTheirBounds) {
    constexpr int kSize = 120;
    std::mt19937 random(3);
    auto number = [&](int n) { return int(random() % n); };
    for (int round = 0; round < 600; ++round) {
        Canvas canvas(kSize, kSize, 1 << number(3), kPixels32, number(2) ? 10 : 6);
        const int sizes[] = {2, 6, 30, 110}, width = sizes[number(4)], height = sizes[number(4)];
        std::vector<double> points;  // in eighths of a pixel
        for (int i = 0; i < 8; ++i) {
            points.push_back(5 + number(8 * width) / 8.0);
            points.push_back(5 + number(8 * height) / 8.0);
        }
        Rect bounds;
        // Four numbers are a corner and a control point, so eight points make four curves. The
        // index wraps at 16 to close the last one.
        for (size_t i = 0; i < points.size(); i += 4) {
            const auto sub = [&](size_t at) { return roundToInt(points[at % 16] * canvas.raster.scale()); };
            QuadCurve curve;
            curve.set({sub(i), sub(i + 1)}, {sub(i + 2), sub(i + 3)}, {sub(i + 4), sub(i + 5)});
            Rect of;
            curve.getTightBounds(&of);
            bounds.unionWith(of, &bounds);
        }
        canvas.add(points, canvas.solid(0xFFFF0000), kToggleFirst, true);
        canvas.raster.flush();
        Rect painted;  // pixels
        for (int p = 0; p < kSize * kSize; ++p) {
            const int x = p % kSize, y = p / kSize;
            // The ground has no red, so any red at all means the shape touched this pixel.
            if (canvas.at(x, y) & 0xFF0000) painted.unionWith({x, x + 1, y, y + 1}, &painted);
        }
        const int scale = canvas.raster.scale();
        // Bounds are in sub-pixels, so scale is one pixel. With what is added below, the low sides
        // have one pixel to spare and the high sides two.
        bounds.outset(scale);
        EXPECT_TRUE(painted.isEmpty() ||
                    (painted.xmin * scale >= bounds.xmin && painted.xmax * scale <= bounds.xmax + scale &&
                     painted.ymin * scale >= bounds.ymin && painted.ymax * scale <= bounds.ymax + scale))
            << "round " << round;
    }
}

// A gradient from top to bottom.
FillColorRecord* uprightGradient(Canvas* c, int height, uint32_t top, uint32_t bottom) {
    FillColorRecord* fill = c->newFill(kGradientFill);
    auto& data = fill->data<GradientFillData>();
    data.record.count = 2;
    data.record.ratios = {0, 255};
    data.record.colors = {top, bottom};
    constexpr int32_t kHalf = 1 << 22;
    // With a at 0 the place in the gradient does not change along a row. It starts at -kHalf and
    // gains twice that over the height.
    data.inverse.a = data.inverse.d = 0;
    // The height must be at least 2, since at 1 the product would be 2^31 and no longer fit.
    data.inverse.c = 2 * kHalf / height * 256;
    data.inverse.tx = -kHalf;
    // The fill is opaque only if both ends have full alpha: the common bits of the two are 255
    // only then.
    fill->blendMode = (top & bottom) >> 24 == 255 ? kBlendOpaque : kBlendNormal;
    return fill;
}

// Rows in which each fill has one colour are painted in ways of their own. They must look as they do when a
// gradient at their right end makes them ordinary ones.
TEST(Paint, RowsOfAllKindsLookAlike) {
    constexpr int kWidth = 150, kHeight = 40;
    auto paint = [](int round, bool withGradient) {
        std::mt19937 random(round);
        Canvas c(kWidth, kHeight, 4, round % 2 ? kPixels32 : kPixels32Alpha, round % 3 ? 10 : 7);
        const bool hasBackground = round % 4 < 2;
        if (hasBackground) {
            c.raster.setBackground(uint8_t(random()), 80, 90);
        } else {
            // Over what the picture shows. Outlines that wind could differ by one there, where edges that
            // meet exactly have no order.
            c.raster.destinationPainted = true;
            // Fills the target with premultiplied pixels: red and blue share one value, green has
            // its own, and neither exceeds alpha.
            for (int i = 0; i < kWidth * kHeight; ++i) {
                const uint32_t alpha = round % 4 == 2 ? i % 256 : 255;
                reinterpret_cast<uint32_t*>(c.surface.pixels() +
                                            i / kWidth * c.surface.rowBytes())[i % kWidth] =
                    alpha << 24 | (random() % (alpha + 1)) * 0x010001 | (random() % (alpha + 1)) << 8;
            }
        }
        // The last of these kinds has more layers than are kept.
        const unsigned count = std::array{40, 40, 120}[round % 3],
                       opaquePercent = std::array{100, 66, 4}[round % 3];
        BlendGroupStack outer;
        for (unsigned i = 0; i < count; ++i) {
            // About every sixth shape ends the current group, and half of the time a new one is
            // opened for the shapes that follow.
            if (random() % 6 == 0) {
                outer.groups.clear();
                constexpr BlendMode kModes[] = {kBlendLayer,   kBlendMultiply, kBlendScreen,
                                                kBlendLighten, kBlendDarken,   kBlendDifference,
                                                kBlendAdd,     kBlendSubtract, kBlendInvert,
                                                kBlendOverlay, kBlendHardlight};
                if (random() % 2) {
                    outer.groups.push_back({.mode = kModes[random() % std::size(kModes)]});
                    ColorTransform fading;
                    // Half of the groups keep their full alpha of 256, the others fade by some
                    // amount.
                    fading.alphaMultiplier = int16_t(random() % 2 ? 256 : random() % 256);
                    fading.updateFlags();
                    outer.groups.back().setColorTransform(fading);
                    c.raster.advanceLayer(&outer);
                }
            }
            const bool isGrouped = !outer.groups.empty();
            const bool isOpaque = random() % 100 < opaquePercent;
            const uint32_t color = random() & 0xFFFFFF, alpha = isOpaque ? 255 : random() % 255 + 1;
            FillColorRecord* fill =
                isGrouped || random() % 5
                    ? c.solid(color | alpha << 24)
                    : uprightGradient(&c, kHeight, color | alpha << 24, (color ^ 0xFFFFFF) | alpha << 24);
            const double size = random() % 4 ? 12 : 100, x = random() % 120, y = random() % kHeight;
            std::vector<double> points;
            for (int k = random() % 8 ? 3 + random() % 7 : 80; k > 0; --k) {
                const double across = random() % 1000 / 1000.0, down = random() % 1000 / 1000.0;
                // Shapes stop three columns before the right end and leave room for the closing
                // strip and the gradient.
                points.insert(points.end(), {std::min(x + size * across, kWidth - 3.0), y + size * down});
            }
            RasterEdge* edges =
                c.outline(points, fill, hasBackground && random() % 2 ? kWinding : kToggleFirst);
            if (edges && random() % 50 == 0) edges = edges->next;  // an outline with a gap
            if (random() % 8 == 0) {
                FillColorRecord* const mask = c.newFill(kNoFill);
                c.addEdges(c.outline({5, 5, 90, 3, 70, 30}, mask), mask, nullptr,
                           FillColorRecord::clipChainEnd());
                if (!isGrouped) c.addRect(20, 4, 60, 28, c.solid(0xFF000000 | color), nullptr, mask);
            }
            BlendGroupStack groups = outer;
            if (isGrouped) groups.groups.emplace_back();
            c.addEdges(edges, fill, &groups);
        }
        // An opaque strip painted last, so no spill shows in its column, the last one compared.
        c.addRect(kWidth - 2, 0, kWidth - 1, kHeight, c.solid(0xFFFFFFFF));  // ends what spills from gaps
        // No random number is drawn from here on, so the choice can't alter the shapes above.
        if (withGradient) {
            FillColorRecord* fill = c.newFill(kGradientFill);
            fill->data<GradientFillData>().record.count = 2;
            c.addRect(kWidth - 1, 0, kWidth, kHeight, fill);
        }
        c.raster.flush();
        std::vector<uint32_t> pixels;
        // The last column is left out, as it is the one that differs by intent.
        for (int i = 0; i < kWidth * kHeight; ++i)
            if (i % kWidth < kWidth - 1) pixels.push_back(c.at(i % kWidth, i / kWidth));
        return pixels;
    };
    for (int round = 0; round < 300; ++round) ASSERT_EQ(paint(round, false), paint(round, true)) << round;
}

// Few, more and very many edges of one fill are followed in ways of their own, which also have to agree on
// pixels that are covered in two parts.
TEST(Paint, EdgesFurtherAlongTheRowChangeNothing) {
    // The first twenty columns are compared; the strokes added to the right of them must not
    // matter there.
    constexpr int kWidth = 100, kHeight = 12, kTangle = 20, kStrokes = 6;
    auto paint = [](int round, int strokesBeside) {
        std::mt19937 random(round);
        auto number = [&](int n) { return int(random() % n); };
        Canvas c(kWidth, kHeight, 4, kPixels32Alpha);
        c.surface.fillRect({0, kWidth, 0, kHeight}, kBefore);
        c.raster.destinationPainted = true;
        const auto veil = [&] { return c.solid((random() & 0xFFFFFF) | 0x60000000); };
        c.addRect(0, 0, kWidth, kHeight, veil());
        FillColorRecord* const fill = veil();
        RasterEdge* edges = nullptr;
        // The strokes of the tangle are drawn first, so they get the same random numbers however
        // many follow.
        for (int i = 0; i < kStrokes + strokesBeside; ++i) {
            const int left = i < kStrokes ? 0 : kTangle, right = i < kStrokes ? kTangle : kWidth;
            // A stroke starts at least 8 columns before the end of its part and takes up at most
            // 6.75 + 0.75 = 7.5, so it never leaves that part.
            const double width = 1 + number(24) / 4.0, from = left + number(4 * (right - left - 8)) / 4.0,
                         to = number(2) ? from : from + number(4) / 4.0;
            edges = c.outline({from, 0, from + width, 0, to + width, kHeight, to, kHeight}, fill, kWinding,
                              false, edges);
        }
        c.addEdges(edges, fill);
        c.raster.flush();
        std::vector<uint32_t> pixels;
        for (int i = 0; i < kTangle * kHeight; ++i) pixels.push_back(c.at(i % kTangle, i / kTangle));
        return pixels;
    };
    for (int round = 0; round < 500; ++round) {
        const auto alone = paint(round, 0);
        // All strokes belong to one fill, two upright sides each: 12 edges alone, 24 with six more
        // strokes and 112 with fifty.
        for (const int beside : {6, 50}) ASSERT_EQ(paint(round, beside), alone) << round << ", " << beside;
    }
}
