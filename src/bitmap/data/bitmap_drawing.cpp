/*
 * Draws bitmaps and display objects into a bitmap, and keeps one resized copy of its pixels. Both
 * drawing methods cut the area to the clip and the bounds, leave if nothing remains, and draw
 * while a ShownAsBefore stands guard. They invalidate only after its scope has closed, when
 * surface_ describes the live pixels again.
 */
#include "bitmap/data/bitmap_data.h"

#include <algorithm>

#include "bitmap/data/draw_object.h"
#include "bitmap/data/draw_surface.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "player/core/player.h"
#include "raster/raster.h"

// While a bitmap is drawn into itself, the renderer reads a copy of it.
class BitmapData::ShownAsBefore {
  public:
    ShownAsBefore(BitmapData& bitmap, bool isRead) : bitmap_(bitmap) {
        if (isRead) copy_ = copyOfArea(*bitmap.target_, bitmap.bounds());
        if (copy_) copy_->describePixels(&bitmap.surface_);
    }
    // Runs before copy_ is destroyed, so surface_ is not left pointing at freed pixels.
    ~ShownAsBefore() { bitmap_.target_->describePixels(&bitmap_.surface_); }

  private:
    BitmapData& bitmap_;
    std::unique_ptr<RasterTarget> copy_;
};

void BitmapData::drawBitmap(BitmapData& source, const DrawContext& context, const Rect& clip,
                            bool smoothing) {
    Rect changed;
    context.matrix.transformRect({0, source.width() * kTwipsPerPixel, 0, source.height() * kTwipsPerPixel},
                                 &changed);
    player_.displayList.raster->scaleRectToPixels(&changed);
    changed.outset(1);
    changed.intersect(clip, &changed);
    changed.intersect(bounds(), &changed);
    if (changed.width() <= 0 || changed.height() <= 0) return;
    {
        const ShownAsBefore before(*this, &source == this);
        BitmapSurface view;  // without half-size copies, whether or not the stage shows the source
        view.initView(source.target(), source.width(), source.height());
        // Must follow `before`: when the source is this bitmap, surface_ by now describes the
        // copy, and the view has to read that instead of the pixels being drawn.
        view.lockedPixels = source.surface_.lockedPixels;
        drawSurfaceToTarget(player_, *target_, view, context, changed, smoothing);
    }
    invalidateRect(changed);
}

void BitmapData::drawDisplayObject(DisplayObject& object, const DrawContext& context, const Rect& clip) {
    Rect area;
    clip.intersect(bounds(), &area);
    if (area.width() <= 0 || area.height() <= 0) return;
    // A holder at or below the object means that drawing the object also reads this bitmap.
    auto isInObject = [&](const BitmapDataRef* ref) { return ref->holder_.isSelfOrDescendantOf(&object); };
    {
        const ShownAsBefore before(*this, std::ranges::any_of(holders_, isInObject));
        // From here on the area is what the drawing reports as changed, which may be smaller than
        // the clip.
        area = drawObjectToTarget(*target_, object, context, area);
    }
    invalidateRect(area);
}

// The result belongs to the bitmap: a call for another size, a call after a change, or dispose()
// frees it.
const RasterTarget* BitmapData::scaledCopy(int32_t copyWidth, int32_t copyHeight, bool smoothing) {
    const Rect all{0, copyWidth, 0, copyHeight};
    if (scaledCopyValid_ && scaledCopy_ && boundsOf(*scaledCopy_) == all) return scaledCopy_.get();
    scaledCopy_ = target_ ? makeSurface(copyWidth, copyHeight, target_->pixelFormat()) : nullptr;
    if (!scaledCopy_) return nullptr;
    // A pixel too large, so that the last row and column are covered.
    const double scale = player_.displayList.raster->scale() / double(kTwipsPerPixel);
    DrawContext context;
    // Shrinking 100 pixels to 50 uses 51 / 100, so the picture is 51 wide and `all` cuts it to 50.
    context.matrix.setScaleFloat(float(scale * (copyWidth + 1) / width()),
                                 float(scale * (copyHeight + 1) / height()));
    BitmapSurface view;
    view.initView(target(), width(), height());
    drawSurfaceToTarget(player_, *scaledCopy_, view, context, all, smoothing);
    scaledCopyValid_ = true;
    return scaledCopy_.get();
}
