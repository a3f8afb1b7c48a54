/*
 * Converts between the window's pixels and the sub-pixels that painting counts in. Two factors are
 * involved: the raster's scale and the density of the screen. The first two queries about an
 * object must decide whether density applies, which depends on the planes around it; the point
 * conversions apply both.
 */
#include "display/window_pixels.h"

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/mask_way.h"
#include "player/core/player.h"
#include "player/core/rendering.h"

// Density is ignored while part of the content is shown full screen.
int32_t pictureDensity(const Player& player) {
    return player.showsPartFullScreen() ? 1 : player.rendering.screenDensity;
}

// The plane of something in space is drawn as if the window were not scaled, unless more is in space in it
// and it is put together for the window.
static bool isDrawnUnscaled(const DisplayObject& plane) {
    // Just the direct children are looked at; one of them in space is enough for the plane to
    // follow the window.
    if (plane.ext->bitmapCache->place->childrenStandApart) return true;
    const DisplayObject* child = plane.firstChild;
    while (child && !child->has3DTransform()) child = child->nextSibling;
    return !child;
}

// The search begins at the parent, so an object in space is measured by the surface it lies in,
// not its own plane. Scale 4 and density 2 give 8, or 4 in an unscaled plane.
int32_t subpixelsPerWindowPixel(const DisplayObject& object) {
    const Raster* const raster = object.targetRaster();
    if (!raster) return 1;
    const DisplayObject* plane = object.parent;
    while (plane && !plane->has3DTransform()) plane = plane->parent;
    return plane && isDrawnUnscaled(*plane) ? raster->scale()
                                            : raster->scale() * pictureDensity(object.player());
}

int32_t pixelOfDrawing(const DisplayObject& object) {
    const Raster* const raster = object.targetRaster();
    if (!raster) return 1;
    const Player& player = object.player();
    const int32_t density = pictureDensity(player);
    // Here the object's own place in space counts as well, unlike in subpixelsPerWindowPixel().
    const bool isForScreen = density > 1 && !player.displayList.renderContext->frozen &&
                             !object.has3DTransform() && !planeAround(object);
    return raster->scale() * (isForScreen ? density : 1);
}

// At density 2 and raster scale 4, 10 becomes 20 and then 80. toWindowPixels() undoes the steps in
// reverse order.
Point toSubpixels(const DisplayList& list, Point windowPixels) {
    const int32_t density = pictureDensity(*list.player);
    Point point{windowPixels.x * density, windowPixels.y * density};
    list.renderContext->raster.scalePointToSubpixels(&point);
    return point;
}

Point toWindowPixels(const DisplayList& list, Point subpixels) {
    const int32_t density = pictureDensity(*list.player);
    list.renderContext->raster.scalePointToPixels(&subpixels);
    return {subpixels.x / density, subpixels.y / density};
}
