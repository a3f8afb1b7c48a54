/*
 * Lays a flat picture into space and draws it as the eye sees it. The corners are moved into the
 * eye's space, cut at a near plane, divided onto the screen and cut again at a guard frame; the
 * outline that remains says which pixels are covered. Separately, the uncut corners give a mapping
 * that leads from a pixel back to the picture. draw() depends on an earlier project() and hands
 * its results either to the graphics card or, as edges with a fill, to the raster.
 */
#include "raster/projected_quad.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/numbers.h"
#include "raster/fills/perspective_fill.h"
#include "raster/gpu_card.h"
#include "raster/raster.h"

namespace {

// Outlines are cut off here on all four sides: wider than any target at the finest antialiasing.
constexpr float kGuard = 130000;

float coordinate(const Vector4& v, int axis) {
    return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}

// `side` 1 keeps what is at least `limit`, -1 what is at most that.
Polygon3D clipPolygon(float limit, int axis, const Polygon3D& polygon, float side) {
    // A corner exactly on the limit counts as inside. With side -1 both signs turn, so that
    // outside means greater than the limit.
    auto isOutside = [&](const Vector4& v) { return side * coordinate(v, axis) < side * limit; };
    // Where an edge crosses the plane, measured from the corner with the smaller coordinate: so both parts of
    // a polygon that is cut in two end in the same place.
    auto crossing = [&](const Vector4& outer, const Vector4& inner) {
        const Vector4& from = side > 0 ? outer : inner;
        const Vector4& to = side > 0 ? inner : outer;
        // The divisor is not 0, since one corner lies strictly outside and the other does not.
        // From 4 to 16 with limit 10, t is 6 / 12 = 0.5.
        const float t =
            std::fabs((limit - coordinate(from, axis)) / (coordinate(to, axis) - coordinate(from, axis)));
        Vector4 p{from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t, from.z + (to.z - from.z) * t,
                  1};
        (axis == 0 ? p.x : axis == 1 ? p.y : p.z) = limit;
        return p;
    };
    Polygon3D out;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Vector4& p = polygon[i];
        const Vector4& next = polygon[(i + 1) % polygon.size()];
        const bool nextOutside = isOutside(next);
        // A kept corner is followed by the crossing where its edge leaves. An edge that comes back
        // in adds only its crossing, because the corner at its end has a turn of its own.
        if (!isOutside(p)) {
            out.push_back(p);
            if (nextOutside) out.push_back(crossing(next, p));
        } else if (!nextOutside) {
            out.push_back(crossing(p, next));
        }
    }
    return out;
}

struct ScreenBounds {
    float xmin, xmax, ymin, ymax;
};

// Reads polygon[0], so the polygon must not be empty. The depth range in `perspective` is only
// widened here, never started afresh.
ScreenBounds boundsOf(const Polygon3D& polygon, Perspective* perspective) {
    ScreenBounds b{polygon[0].x, polygon[0].x, polygon[0].y, polygon[0].y};
    for (const Vector4& p : polygon) {
        b.xmin = std::min(b.xmin, p.x);
        b.xmax = std::max(b.xmax, p.x);
        b.ymin = std::min(b.ymin, p.y);
        b.ymax = std::max(b.ymax, p.y);
        perspective->nearestZ = std::min(perspective->nearestZ, p.z);
        perspective->farthestZ = std::max(perspective->farthestZ, p.z);
    }
    return b;
}

Rect toWholePixels(const ScreenBounds& b, float scale) {
    // Rounding comes first, then the mask, which needs a power of two. At scale 4, 5.2 goes down
    // to 4 and up to 8, while 8.3 rounds to 8 and stays there.
    const int32_t s = std::max(roundToInt(scale), 1);
    auto down = [&](float v) { return roundToInt(v) & -s; };
    auto up = [&](float v) { return (s + roundToInt(v) - 1) & -s; };
    return {down(b.xmin), up(b.xmax), down(b.ymin), up(b.ymax)};
}

std::array<Vector4, 4> transformedCorners(const Matrix4& matrix, const Rect& rect) {
    std::array<Vector4, 4> corners;
    for (int i = 0; i < 4; ++i) {
        const Point p = rect.getCorner(i);
        corners[i] = matrix.transformPoint(static_cast<float>(p.x), static_cast<float>(p.y), 0);
    }
    return corners;
}

bool hasArea(const Rect& r) {
    return r.xmin != r.xmax && r.ymin != r.ymax;
}

// What can be seen of a rectangle in the eye's space, as an outline on the screen.
Polygon3D projectVisible(Perspective* perspective, const std::array<Vector4, 4>& corners, Rect* bounds) {
    Polygon3D polygon =
        clipPolygonMin(perspective->focalLength / kTwipsPerPixel, 2, {corners.begin(), corners.end()});
    // Only after the cut: corners at or behind the eye would divide by zero or come out mirrored.
    for (Vector4& p : polygon) p = perspective->projection.transformPointDivide(p.x, p.y, p.z);
    if (!polygon.empty()) {
        const ScreenBounds b = boundsOf(polygon, perspective);
        // The bounds are from before these cuts, which is enough: a cut only takes away, so it can
        // make a later one needless but not newly necessary.
        if (b.xmin < -kGuard) polygon = clipPolygonMin(-kGuard, 0, polygon);
        if (b.xmax > kGuard) polygon = clipPolygonMax(kGuard, 0, polygon);
        if (b.ymin < -kGuard) polygon = clipPolygonMin(-kGuard, 1, polygon);
        if (b.ymax > kGuard) polygon = clipPolygonMax(kGuard, 1, polygon);
    }
    if (polygon.empty()) {
        *bounds = {0, 0, 0, 0};
        return polygon;
    }
    *bounds = toWholePixels(boundsOf(polygon, perspective), perspective->scale);
    if (!hasArea(*bounds)) bounds->setEmpty();
    return polygon;
}

}  // namespace

Polygon3D clipPolygonMin(float limit, int axis, const Polygon3D& polygon) {
    return clipPolygon(limit, axis, polygon, 1);
}

Polygon3D clipPolygonMax(float limit, int axis, const Polygon3D& polygon) {
    return clipPolygon(limit, axis, polygon, -1);
}

bool ProjectedQuad::projectBounds(Perspective* perspective, const Rect& rect, Rect* bounds) const {
    bounds->setEmpty();
    if (!perspective || !hasArea(rect)) return false;
    projectVisible(perspective, transformedCorners(matrix, rect), bounds);
    // Nothing visible comes back either as zeros or as setEmpty() leaves it, so both are tested.
    return !bounds->isEmpty() && hasArea(*bounds);
}

bool ProjectedQuad::project(Perspective* perspective, const Rect& rect, int pictureWidth, int pictureHeight,
                            Rect* bounds) {
    outline_.clear();
    bounds->setEmpty();
    if (!perspective || !hasArea(rect)) return false;
    source_ = rect;
    perspective_ = *perspective;
    const auto corners = transformedCorners(matrix, rect);
    outline_ = projectVisible(perspective, corners, bounds);

    // On the screen x / z is multiplied by element 0 and moved by element 8; y likewise. Back again. When the
    // screen is turned, the corners are turned with it first, and multiplied at that.
    const float* p = perspective->projection.m;
    const bool isTurned = p[1] != 0 || p[4] != 0;
    const float scale = perspective->scale, xFactor = isTurned ? 1 : p[0], yFactor = isTurned ? 1 : p[5];
    // Solves the projection for the ray: a pixel is (p[0] * x / z + p[8]) / scale. With scale 4,
    // p[0] 2000 and p[8] 800, pixel 700 gives 0.002 * (700 - 200) = 1 for x / z.
    const float screenToRay[4] = {scale / xFactor, -p[8] / scale, scale / yFactor, -p[9] / scale};
    auto onScreen = [&](const Vector4& v) {
        return isTurned ? Vector4{v.x * p[0] + v.y * p[4], v.x * p[1] + v.y * p[5], v.z, v.w} : v;
    };
    const Vector4 origin = onScreen(corners[0]);
    auto edge = [&](int i) {
        const Vector4 corner = onScreen(corners[i]);
        return Vector4{corner.x - origin.x, corner.y - origin.y, corner.z - origin.z, 0};
    };
    mapping_ = mapParallelogram(origin, edge(1), edge(3), 1, pictureWidth, pictureHeight, screenToRay);
    return !bounds->isEmpty() && hasArea(*bounds);
}

void ProjectedQuad::translate(int32_t dx, int32_t dy) {
    for (Vector4& p : outline_) {
        p.x += static_cast<float>(dx);
        p.y += static_cast<float>(dy);
    }
}

void ProjectedQuad::draw(Raster* raster, RasterTarget* picture, AcceleratedCopy* copy, FillColorRecord* clip,
                         BlendGroupStack* groups) {
    GpuCard* const card = GpuCard::of(raster->target());
    // The card takes the quad only if nothing has to mask or blend it. What the raster has
    // collected is flushed first, so that it ends up below. On this path `copy` must not be null.
    if (card && !clip && (!groups || groups->groups.empty())) {
        raster->flush();
        return card->drawQuad3D(*this, *picture, *copy);
    }

    // Fill, view and edges are members because the raster goes on pointing to them: this object
    // must live, and not be drawn again, until the raster has painted.
    fill_ = std::make_unique<FillColorRecord>(raster);
    fill_->setKind(kPerspectiveFill);
    view_.initView(picture, picture->width(), picture->height());
    auto& data = fill_->data<PerspectiveFillData>();
    data.surface = &view_;
    data.mapping = mapping_;
    fill_->blendMode = picture->pixelFormat() == kPixels32Alpha ? kBlendNormal : kBlendOpaque;
    fill_->chooseSpanProcs();

    edges_.clear();
    edges_.reserve(outline_.size());
    for (size_t i = 0; i < outline_.size(); ++i) {
        const Vector4& a = outline_[i];
        const Vector4& b = outline_[(i + 1) % outline_.size()];
        Point from{roundToInt(a.x), roundToInt(a.y)}, to{roundToInt(b.x), roundToInt(b.y)};
        // A level edge crosses no row. The others are turned to run downwards, as the raster drops
        // edges whose y0 is not less than y1.
        if (from.y == to.y) continue;
        if (from.y > to.y) std::swap(from, to);
        RasterEdge& edge = edges_.emplace_back();
        edge.x0 = from.x, edge.y0 = from.y;
        edge.cx = (from.x + to.x) >> 1, edge.cy = (from.y + to.y) >> 1;
        edge.x1 = to.x, edge.y1 = to.y;
        edge.straight = true;
        edge.rule = kToggleFirst;
        edge.fill0 = fill_.get();
    }
    if (edges_.empty()) return;
    // Linked once all are in place, so that no pointer is left behind if the vector moves.
    for (size_t i = 1; i < edges_.size(); ++i) edges_[i - 1].next = &edges_[i];
    raster->addEdges(edges_.data(), fill_.get(), clip, groups);
}

TextureMapping mapParallelogram(const Vector4& origin, const Vector4& edgeU, const Vector4& edgeV, float f,
                                int width, int height, const float screenToRay[4]) {
    const Vector4 normal = cross3(edgeU, edgeV);
    Vector4 toU = cross3(edgeV, normal), toV = cross3(normal, edgeU), toT = normal;
    // This is the squared length of the normal, 0 when the edges are parallel. After the division
    // toU and toV, dotted with an offset in the plane, give its shares of edgeU and edgeV. For
    // edges (2, 0, 0) and (0, 4, 0) it is 64, toU becomes (0.5, 0, 0) and toV (0, 0.25, 0).
    const float det = toU.x * edgeU.x + toV.x * edgeV.x + normal.x * normal.x;
    TextureMapping m;
    if (det != 0) {
        for (Vector4* v : {&toU, &toV, &toT}) *v = {v->x / det, v->y / det, v->z / det, 0};
        m.width = TextureMapping::Side::of(width, false);
        m.height = TextureMapping::Side::of(height, false);
    }
    const float distance = dot3(toT, origin);

    // As functions of the ray's direction, then of the pixel that the ray goes through.
    auto onScreen = [&](const Vector4& byRay, float distance, float scale) {
        const float x = scale * (distance * byRay.x), y = scale * (distance * byRay.y),
                    z = scale * (distance * byRay.z);
        TextureMapping::Row row{x * screenToRay[0], y * screenToRay[2], 0};
        row.origin = row.perX * screenToRay[1] + row.perY * screenToRay[3] + z * f;
        return row;
    };
    m.t = onScreen(toT, 1, 1);
    auto minus = [&](TextureMapping::Row row, float s) {
        return TextureMapping::Row{row.perX - s * m.t.perX, row.perY - s * m.t.perY,
                                   row.origin - s * m.t.origin};
    };
    // u and v are still to be divided by t. The origin's offset is folded in as a multiple of t,
    // which that division turns back into a plain subtraction; so m.t has to be set before.
    m.u = minus(onScreen(toU, distance, m.width.scale), m.width.scale * dot3(toU, origin));
    m.v = minus(onScreen(toV, distance, m.height.scale), m.height.scale * dot3(toV, origin));
    return m;
}

std::optional<FloatPoint> projectToPlane(const Matrix4& matrix, Vector4 direction) {
    const Vector4 origin = matrix.row(3);
    auto axis = [&](float x, float y) {
        const Vector4 p = matrix.transformPoint(x, y, 0);
        return Vector4{p.x - origin.x, p.y - origin.y, p.z - origin.z, p.w - origin.w};
    };
    Vector4 normal = cross3(axis(kTwipsPerPixel, 0), axis(0, kTwipsPerPixel));
    normal.normalize3();
    direction.normalize3();
    // A ray along the plane makes this infinite or not a number, which the test for finite results
    // below catches.
    const float t = dot3(origin, normal) / dot3(direction, normal);
    Matrix4 back = matrix;
    if (!back.invert()) return {};
    const Vector4 local = back.transformPoint(t * direction.x, t * direction.y, t * direction.z);
    if (!std::isfinite(local.x) || !std::isfinite(local.y)) return {};
    return FloatPoint{local.x, local.y};
}
