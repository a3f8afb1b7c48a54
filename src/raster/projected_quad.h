#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/geometry/rect.h"
#include "raster/bitmap_surface.h"
#include "raster/fills/fill_color_record.h"
#include "raster/fills/texture_mapping.h"
#include "raster/matrix4.h"
#include "raster/scan/raster_edge.h"

struct AcceleratedCopy;
class Raster;
class RasterTarget;

// What drawing in perspective needs to know about a projection. The eye is at the origin and looks along z.
struct Perspective {
    Matrix4 projection;  // from the eye's space to sub-pixels, before the division by w
    float scale = 1;     // the antialias scale
    float focalLength = 0;
    float nearestZ = 0, farthestZ = 0;  // widened by every point that is projected
};

using Polygon3D = std::vector<Vector4>;

// The part of a closed polygon where the coordinate (0 x, 1 y, 2 z) is at least, or at most, `limit`. The w
// of new corners is not meaningful.
Polygon3D clipPolygonMin(float limit, int axis, const Polygon3D& polygon);
Polygon3D clipPolygonMax(float limit, int axis, const Polygon3D& polygon);

// The picture of a display object laid on a rectangle in space and seen in perspective.
//
// Set the matrix, project, then draw. What project() stores serves drawing until the next one.
class ProjectedQuad {
  public:
    Matrix4 matrix;  // from the object to the eye's space

    // The bounds of a rectangle of the object on the screen, in sub-pixels and grown to whole pixels. False,
    // and then an empty rectangle or one of zeros, when nothing can be seen. Nothing is stored.
    bool projectBounds(Perspective* perspective, const Rect& rect, Rect* bounds) const;
    // Makes ready for drawing a picture of that size into the rectangle: keeps the outline and the way back.
    bool project(Perspective* perspective, const Rect& rect, int pictureWidth, int pictureHeight,
                 Rect* bounds);

    void translate(int32_t dx, int32_t dy);  // on the screen, in sub-pixels

    // Adds the quad to a raster as one shape; `clip` and `groups` as for Raster::addEdges. Without
    // either a graphics card draws it from the picture's copy.
    void draw(Raster* raster, RasterTarget* picture, AcceleratedCopy* copy, FillColorRecord* clip,
              BlendGroupStack* groups);

    const Polygon3D& outline() const { return outline_; }
    const TextureMapping& mapping() const { return mapping_; }
    const Rect& source() const { return source_; }
    const Perspective& perspective() const { return perspective_; }

  private:
    Polygon3D outline_;  // on the screen
    TextureMapping mapping_;
    Rect source_;
    Perspective perspective_;
    BitmapSurface view_;
    std::vector<RasterEdge> edges_;
    std::unique_ptr<FillColorRecord> fill_;
};

// The parallelogram origin + a * edgeU + b * edgeV in the eye's space holds the bitmap. The ray through a
// destination pixel (x, y) runs along (screenToRay[0] * (x + screenToRay[1]), screenToRay[2] * (y +
// screenToRay[3]), f).
TextureMapping mapParallelogram(const Vector4& origin, const Vector4& edgeU, const Vector4& edgeV, float f,
                                int width, int height, const float screenToRay[4]);

// The place on an object's plane, in twips, that is seen at a point of the stage: the ray from the eye along
// `direction` meets the plane there. `matrix` is from the object to the eye's space. None: the object is
// folded, or seen from the side.
std::optional<FloatPoint> projectToPlane(const Matrix4& matrix, Vector4 direction);
