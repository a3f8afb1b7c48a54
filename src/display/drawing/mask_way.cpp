/*
 * Carries points from the plane that holds a mask to the surface where it cuts its object, though
 * either may lie in space or on the stage. The constructors settle both planes, the matrix between
 * them and the corner of the surface. map() then goes through that matrix, or by way of the stage
 * if the target plane is null, and flat() gives the same step as a plain matrix where depth plays
 * no part. fromWindow() leads from the window back into the mask's plane.
 */
#include "display/drawing/mask_way.h"

#include <algorithm>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/stage_space.h"
#include "foundation/numbers.h"
#include "player/core/player.h"

DisplayObject* planeAround(const DisplayObject& object) {
    DisplayObject* above = object.parent;
    while (above && !above->has3DTransform()) above = above->parent;
    return above;
}

namespace {

constexpr float kNearest = 0.001f;    // to the eye, where nothing is seen
constexpr float kFarthest = 1 << 26;  // on a surface

// Follows both pointers unchecked: the object must have a bitmap cache with a place.
// isCutInItself() asks for a 3D transform before it comes here.
PlaceInSpace& placeOf(const DisplayObject& object) {
    return *object.ext->bitmapCache->place;
}

// See PlaceInSpace::isCutInPlane.
bool isCutInItself(const DisplayObject& masked) {
    return masked.has3DTransform() && placeOf(masked).isCutInPlane;
}

float subpixelsPerTwip(const DisplayObject& object) {
    return float(object.player().displayList.raster->scale()) / kTwipsPerPixel;
}

// A mask that is in space itself has a plane of its own.
DisplayObject* planeOfMask(DisplayObject& mask) {
    return mask.has3DTransform() ? &mask : planeAround(mask);
}

// What is in space itself is seen on the stage.
DisplayObject* planeOfPicture(const DisplayObject& object) {
    return object.has3DTransform() ? nullptr : planeAround(object);
}

}  // namespace

// Starts at the parent, so the object's own cache does not count. Offsets of nested surfaces add
// up: (10, 0) and (-4, 6) give (6, 6).
Point surfaceCornerOf(const DisplayObject& object) {
    Point corner;
    for (const DisplayObject* above = object.parent; above; above = above->parent) {
        const BitmapCache* const cache = above->ext->bitmapCache;
        if (cache && above->cacheOwner() == cache)
            corner = {corner.x + cache->surfaceOffset.x, corner.y + cache->surfaceOffset.y};
    }
    return corner;
}

Point pictureCorner(const DisplayObject& object) {
    return planeOfPicture(object) ? object.cacheOffsetToAncestor() : surfaceCornerOf(object);
}

bool isMaskedSoftly(const DisplayObject& object) {
    // Without a cache the uses are 0, which fails the test.
    const auto isPlainPicture = [](const DisplayObject& o) {
        const uint32_t uses = o.isRenderedThroughCache() ? o.ext->bitmapCache->state.uses : 0;
        return (uses & (BitmapCache::kCacheAsBitmap | BitmapCache::kFilters)) &&
               !(uses & BitmapCache::kOpaqueBackground);
    };
    const DisplayObject* const mask = object.ext->maskLink;
    return mask && isPlainPicture(*mask) && isPlainPicture(object);
}

bool hasUnmaskedBackground(const DisplayObject& object) {
    const uint32_t uses = object.isRenderedThroughCache() ? object.ext->bitmapCache->state.uses : 0;
    return object.ext->maskLink && (uses & (BitmapCache::kCacheAsBitmap | BitmapCache::kFilters)) &&
           (uses & BitmapCache::kOpaqueBackground);
}

bool MaskWay::isNeeded(const DisplayObject& mask, const DisplayObject& masked) {
    return isCutInItself(masked) || mask.has3DTransform() || planeAround(mask) != planeOfPicture(masked);
}

bool MaskWay::isNeededBeside(const DisplayObject& mask) {
    if (!mask.ext->clipDepth || mask.has3DTransform() || !planeAround(mask)) return false;
    // Masks among the siblings are passed over; the first other one decides.
    const DisplayObject* next = mask.nextSibling;
    while (next && (next->ext->clipDepth || next->hasFlag(DisplayObject::kIsMask))) next = next->nextSibling;
    return next && next->has3DTransform();
}

MaskWay::MaskWay(DisplayObject& mask, DisplayObject& masked, Point surfaceOffset)
    : mask_(mask), from_(planeOfMask(mask)), to_(isCutInItself(masked) ? &masked : planeOfPicture(masked)) {
    const Point corner = isCutInItself(masked) ? Point() : pictureCorner(masked);
    corner_ = {corner.x + surfaceOffset.x, corner.y + surfaceOffset.y};
    // Without a target plane the matrix is not set; map() and flat() look at to_ before they use
    // its values.
    if (to_) inPlane_ = placeOf(*to_).wayFrom(from_, *to_);
}

MaskWay::MaskWay(const DisplayObject& mask)
    : mask_(mask), from_(planeAround(mask)), to_(nullptr), corner_(surfaceCornerOf(mask)) {}

std::optional<Matrix> MaskWay::flat() const {
    const float* const m = inPlane_.m;
    // Depth is then 1 all over the plane, and the division by it in map() changes nothing. The
    // twip scale cancels out of the linear part, but the shift is in twips and still needs it.
    if (!to_ || m[2] != 0 || m[6] != 0 || m[14] != 1) return {};
    const float scale = subpixelsPerTwip(mask_);
    const FloatPoint grid = placeOf(*to_).gridScale;
    Matrix way;
    way.set(m[0] * grid.x, m[1] * grid.y, m[4] * grid.x, m[5] * grid.y,
            roundToInt(m[12] * scale * grid.x) - corner_.x, roundToInt(m[13] * scale * grid.y) - corner_.y,
            true);
    return way;
}

DrawContext MaskWay::aroundMask() const {
    DrawContext context;
    const float scale = subpixelsPerTwip(mask_);
    context.matrix.setScaleFloat(scale, scale);
    if (!mask_.parent || from_ == &mask_) return context;
    context.precede(flatMatrixToStage(*mask_.parent));
    const Point scrolled = scrollOf(mask_.parent);
    Matrix moved;
    // A parent scrolled by 100 shows its content shifted by -100.
    moved.tx = -scrolled.x;
    moved.ty = -scrolled.y;
    context.precede(moved);
    return context;
}

Point MaskWay::fromWindow(Point subpixels) const {
    FloatPoint at{float(subpixels.x), float(subpixels.y)};
    Matrix toStage;
    // If the stage matrix has no inverse, the point goes on as it is.
    if (mask_.player().displayList.stageMatrix.invert(&toStage)) toStage.transformPointFloat(at, &at);
    if (from_) at = placeOf(*from_).pointFromStage(*from_, at);
    const float scale = subpixelsPerTwip(mask_);
    return {roundToInt(at.x * scale), roundToInt(at.y * scale)};
}

Point MaskWay::map(Point subpixels) const {
    const float scale = subpixelsPerTwip(mask_);
    FloatPoint at{float(subpixels.x) / scale, float(subpixels.y) / scale};
    if (to_) {
        const FloatPoint grid = placeOf(*to_).gridScale;
        const Vector4 seen = inPlane_.transformPoint(at.x, at.y, 0);
        // Perspective: 200 twips at 0.2 sub-pixels a twip and depth 2 land at 20, with a grid
        // scale of 1. Points at or behind the eye get the least depth, which avoids a division by
        // zero and a change of sign. The clamps keep the result far inside 32 bits before it is
        // rounded.
        const float toSurface = scale / std::max(seen.z, kNearest);
        at = {std::clamp(seen.x * toSurface * grid.x, -kFarthest, kFarthest),
              std::clamp(seen.y * toSurface * grid.y, -kFarthest, kFarthest)};
    } else {
        if (from_) at = placeOf(*from_).pointToStage(*from_, at, 0);
        mask_.player().displayList.stageMatrix.transformPointFloat(at, &at);
    }
    return {roundToInt(at.x) - corner_.x, roundToInt(at.y) - corner_.y};
}
