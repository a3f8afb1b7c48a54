#include "display/drawing/mask_way.h"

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

// What is in space itself is seen on the stage.
DisplayObject* planeOfPicture(const DisplayObject& object) {
    return object.has3DTransform() ? nullptr : planeAround(object);
}

PlaceInSpace& placeOf(const DisplayObject& object) {
    return *object.ext->bitmapCache->place;
}

Point cornerOnStage(const DisplayObject& object) {
    Point corner;
    for (const DisplayObject* above = object.parent; above; above = above->parent) {
        const BitmapCache* const cache = above->ext->bitmapCache;
        if (cache && above->cacheOwner() == cache)
            corner = {corner.x + cache->surfaceOffset.x, corner.y + cache->surfaceOffset.y};
    }
    return corner;
}

float subpixelsPerTwip(const DisplayObject& object) {
    return float(object.player().displayList.raster->scale()) / kTwipsPerPixel;
}

}  // namespace

Point pictureCorner(const DisplayObject& object) {
    return planeOfPicture(object) ? object.cacheOffsetToAncestor() : cornerOnStage(object);
}

bool MaskWay::isNeeded(const DisplayObject& mask, const DisplayObject& masked) {
    return planeAround(mask) != planeOfPicture(masked);
}

MaskWay::MaskWay(const DisplayObject& mask, const DisplayObject& masked, Point surfaceOffset)
    : mask_(mask), from_(planeAround(mask)), to_(planeOfPicture(masked)) {
    const Point corner = pictureCorner(masked);
    corner_ = {corner.x + surfaceOffset.x, corner.y + surfaceOffset.y};
}

DrawContext MaskWay::aroundMask() const {
    DrawContext context;
    const float scale = subpixelsPerTwip(mask_);
    context.matrix.setScaleFloat(scale, scale);
    if (!mask_.parent) return context;
    context.precede(flatMatrixToStage(*mask_.parent));
    const Point scrolled = scrollOf(mask_.parent);
    Matrix moved;
    moved.tx = -scrolled.x;
    moved.ty = -scrolled.y;
    context.precede(moved);
    return context;
}

Point MaskWay::fromWindow(Point subpixels) const {
    FloatPoint at{float(subpixels.x), float(subpixels.y)};
    Matrix toStage;
    if (mask_.player().displayList.stageMatrix.invert(&toStage)) toStage.transformPointFloat(at, &at);
    if (from_) at = placeOf(*from_).pointFromStage(*from_, at);
    const float scale = subpixelsPerTwip(mask_);
    return {roundToInt(at.x * scale), roundToInt(at.y * scale)};
}

Point MaskWay::map(Point subpixels) const {
    const float scale = subpixelsPerTwip(mask_);
    FloatPoint at{float(subpixels.x) / scale, float(subpixels.y) / scale};
    if (from_) at = placeOf(*from_).pointToStage(*from_, at, 0);
    if (to_) {
        const PlaceInSpace& plane = placeOf(*to_);
        at = plane.pointFromStage(*to_, at);
        at = {at.x * scale * plane.gridScale.x, at.y * scale * plane.gridScale.y};
    } else {
        mask_.player().displayList.stageMatrix.transformPointFloat(at, &at);
    }
    return {roundToInt(at.x) - corner_.x, roundToInt(at.y) - corner_.y};
}
