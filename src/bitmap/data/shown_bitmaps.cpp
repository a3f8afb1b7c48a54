/*
 * Connects a script's bitmap to a display object, either as the object's whole content or as the
 * paint of its drawing. Both hold a BitmapDataRef that ties bitmap and object together. For the
 * first, makeCharacter() comes before attach(), which sets the bounds and stores what the other
 * static methods look up.
 */
#include "bitmap/data/shown_bitmaps.h"

#include "bitmap/data/draw_surface.h"
#include "bitmap/data/pixel_ops.h"
#include "display/display_object.h"

// The cast is unchecked: the attachment must be an AttachedBitmap or null.
static AttachedBitmap* attachedTo(const DisplayObject& object) {
    return static_cast<AttachedBitmap*>(object.character->attachment.get());
}

std::unique_ptr<Character> AttachedBitmap::makeCharacter(Movie* movie, uint16_t id) {
    auto character = std::make_unique<PlacedBitmapCharacter>(movie, id);
    character->ownedByObject = true;
    character->shapeBounds = character->edgeBounds = {0, 0, 0, 0};
    return character;
}

void AttachedBitmap::attach(DisplayObject& object, std::shared_ptr<BitmapData> bitmap,
                            ShownBitmap::Snapping snapping, bool smooth) {
    Character& character = *object.character;
    const Rect pixels = bitmap ? bitmap->bounds() : Rect{0, 0, 0, 0};
    character.shapeBounds =
        character.edgeBounds = {0, pixels.xmax * kTwipsPerPixel, 0, pixels.ymax * kTwipsPerPixel};
    character.attachment.reset();
    if (!bitmap) return;
    // Built before the bitmap is moved from. The surface pointer relies on the bitmap that `ref_`
    // refers to.
    const ShownBitmap shown{&bitmap->surface(), smooth, snapping};
    character.attachment = std::make_unique<AttachedBitmap>(std::move(bitmap), object, shown);
}

void AttachedBitmap::describe(const DisplayObject& object, ShownBitmap* out) {
    // With nothing attached, `out` keeps its values.
    if (const AttachedBitmap* attached = attachedTo(object)) *out = attached->shown_;
}

bool AttachedBitmap::takeChangedPixels(DisplayObject& object, Rect* pixels) {
    AttachedBitmap* attached = attachedTo(object);
    if (attached) *pixels = attached->ref_.takeChange();
    return attached;
}

// Needs an attached bitmap. False means that nothing has been drawn, because the surface's locked
// pixels are not the target's own.
bool AttachedBitmap::blit(DisplayObject& object, Raster& raster, Point corner, const BlendGroup* group) {
    BitmapData& bitmap = *attachedTo(object)->ref_.bitmap();
    const bool isBeingDrawnInto = bitmap.surface().lockedPixels != bitmap.target()->pixels();
    if (isBeingDrawnInto) return false;
    blitToRaster(object.player(), *bitmap.target(), bitmap.acceleratedCopy, raster,
                 rectAt(corner, bitmap.bounds()), group);
    return true;
}

BitmapSurface* BitmapDataPaint::surface() {
    return ref_.bitmap()->isValid() ? &ref_.bitmap()->surface() : nullptr;
}

// The new paint shares the bitmap but has a reference for its own object.
std::shared_ptr<DrawnBitmap> BitmapDataPaint::forObject(DisplayObject& object) {
    return std::make_shared<BitmapDataPaint>(ref_.bitmap(), object);
}
