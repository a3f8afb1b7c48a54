/*
 * Turns shapes given in pixels into edges for a Raster that paints into a surface owned here,
 * whose pixels can then be read with at. A shape starts with a fill from newFill or solid; outline
 * makes its edges, and addEdges passes them to the raster and keeps them in shapes_. For another
 * paint, begin resets the raster and addAgain passes the kept shapes once more. Fills and kept
 * edges last until releaseShapes.
 */
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "foundation/geometry/quad_curve.h"
#include "memory/edge_record_allocator.h"
#include "raster/bitmap_surface.h"
#include "raster/raster.h"
#include "raster/raster_target.h"
#include "raster/scan/edge_builder.h"

// A raster with a target and an owner of its own, for tests and benchmarks. Shapes are given in pixels.
class Canvas : public RasterClient {
  public:
    Canvas(int width, int height, int antialiasScale, PixelFormat format = kPixels32, int version = 10,
           WorkerPool* workers = nullptr)
        : version(version), surface(width, height, format), raster(workers), records_(sizeof(RasterEdge)) {
        surface.allocate();
        records_.take();  // as in a player, which never gives back all of them
        raster.client = this;
        raster.workPerThread = 1;  // the smallest picture is painted by all of them
        begin(antialiasScale);
    }

    int movieVersion() const override { return version; }
    EdgeRecordAllocator& edgeRecords() override { return records_; }
    void reportEdgeWithoutFill() override { ++edgesWithoutFill; }

    void begin(int antialiasScale, const Rect* clip = nullptr) {
        raster.setTarget(&surface, clip, antialiasScale);
        raster.reset();
    }

    FillColorRecord* newFill(FillKindNumber kind = kSolidFill) {
        // Fills are allocated one by one, so the pointers handed out stay valid while the vector
        // grows.
        fills_.push_back(std::make_unique<FillColorRecord>(&raster));
        fills_.back()->setKind(kind);
        return fills_.back().get();
    }
    FillColorRecord* solid(uint32_t argb) {
        FillColorRecord* fill = newFill();
        fill->setSolidColor(ColorTransform(), uint8_t(argb >> 16), uint8_t(argb >> 8), uint8_t(argb),
                            uint8_t(argb >> 24));
        return fill;
    }

    // Points x, y, x, y ...: corners, or with `curved` a corner and a control point by turns.
    RasterEdge* outline(const std::vector<double>& points, FillColorRecord* fill,
                        FillRule rule = kToggleFirst, bool curved = false, RasterEdge* more = nullptr) {
        // New edges join the list passed as more, so several outlines can be added as one shape.
        RasterEdge* edges = more;
        EdgeBuilder builder(this, &edges);
        builder.fill0 = fill;
        builder.rule = rule;
        const size_t count = points.size() / 2;
        auto point = [&](size_t i) {
            // The index wraps to close the outline: with 4 corners the last line runs from 3 to 4
            // % 4 = 0.
            const double* p = &points[i % count * 2];
            // The scale of this moment goes into the edges; addAgain does not compute them anew.
            return Point{roundToInt(p[0] * raster.scale()), roundToInt(p[1] * raster.scale())};
        };
        // Curves advance by two because each starts where the one before ended: 4 points give 0,
        // 1, 2 and 2, 3, 0. A curved outline needs an even number of points to close.
        for (size_t i = 0; i < count; i += curved ? 2 : 1) {
            QuadCurve c;
            if (curved) {
                c.set(point(i), point(i + 1), point(i + 2));
            } else {
                c.setLine(point(i), point(i + 1));
            }
            builder.addCurve(c);
        }
        return edges;
    }
    void addEdges(RasterEdge* edges, FillColorRecord* fill, BlendGroupStack* groups = nullptr,
                  FillColorRecord* clip = nullptr) {
        // The groups are copied, as the caller's stack may have changed or gone when addAgain
        // needs it.
        shapes_.push_back({edges, fill, clip, groups ? std::make_unique<BlendGroupStack>(*groups) : nullptr});
        raster.addEdges(edges, fill, clip, groups);
    }
    // All shapes once more, for another paint.
    void addAgain() {
        for (const Shape& s : shapes_) {
            if (s.groups) {
                // The raster gets a working copy, so the kept stack is the same for the next
                // round.
                BlendGroupStack groups = *s.groups;
                raster.addEdges(s.edges, s.fill, s.clip, &groups);
            } else {
                raster.addEdges(s.edges, s.fill, s.clip, nullptr);
            }
        }
    }
    void add(const std::vector<double>& points, FillColorRecord* fill, FillRule rule = kToggleFirst,
             bool curved = false, BlendGroupStack* groups = nullptr, FillColorRecord* clip = nullptr) {
        addEdges(outline(points, fill, rule, curved), fill, groups, clip);
    }
    void addRect(double x0, double y0, double x1, double y1, FillColorRecord* fill,
                 BlendGroupStack* groups = nullptr, FillColorRecord* clip = nullptr) {
        add({x0, y0, x1, y0, x1, y1, x0, y1}, fill, kToggleFirst, false, groups, clip);
    }

    // Frees the fills, and the edges made until now.
    void releaseShapes() {
        // The reset comes first, so that the raster has dropped the shapes before their fills and
        // edges are freed.
        raster.reset();
        fills_.clear();
        for (const Shape& s : shapes_) {
            if (s.edges) records_.giveList(s.edges);
        }
        shapes_.clear();
    }

    uint32_t at(int x, int y) const {
        // Reads 4 bytes per pixel, and x and y are not checked against the size.
        return reinterpret_cast<const uint32_t*>(surface.pixels() + ptrdiff_t(y) * surface.rowBytes())[x];
    }

    int version;
    int edgesWithoutFill = 0;
    SoftwareSurface surface;
    Raster raster;

  private:
    struct Shape {
        RasterEdge* edges;
        FillColorRecord *fill, *clip;
        std::unique_ptr<BlendGroupStack> groups;
    };

    EdgeRecordAllocator records_;
    // Declared after raster, so the fills are destroyed before the raster they were made with.
    std::vector<std::unique_ptr<FillColorRecord>> fills_;
    std::vector<Shape> shapes_;
};
