/*
 * Paints pictures into bitmap targets, through the vector renderer or past it.
 * drawSurfaceToTarget() sets up a raster of its own with beginOffscreenPass(), lays the surface as
 * a bitmap fill over a transformed quad and flushes. blitToRaster() copies pixels unscaled in the
 * middle of a running pass, so it first settles what the raster still holds; partShapes() does
 * this where the copy would show nothing.
 */
#include "bitmap/data/draw_surface.h"

#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "display/display_list.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/fill_matrix.h"
#include "display/drawing/render_context.h"
#include "display/drawing/render_pass.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "raster/bitmap_surface.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/gpu_card.h"

void beginOffscreenPass(Player& player, Raster& raster, RasterTarget& target, const Rect& clip) {
    const Raster& stage = player.displayList.renderContext->raster;
    raster.client = &player;
    raster.qualityFlags = stage.qualityFlags;
    raster.setTarget(&target, &clip, stage.scale());
    raster.reset();
    raster.destinationPainted = true;
    raster.erasesTarget = isTransparent(target);
}

void partShapes(Raster& raster, const Rect& place) {
    const RasterTarget& target = *raster.target();
    // The test is against the whole target, not the clip, so a pass over a part flushes at the
    // same point as one over everything.
    if (raster.isEmpty() || !place.intersects({0, target.width(), 0, target.height()})) return;
    raster.flush();
    raster.destinationPainted = true;
}

void blitToRaster(Player& player, const RasterTarget& picture, AcceleratedCopy& copy, Raster& raster,
                  const Rect& place, const BlendGroup* group, Point first) {
    Rect seen;
    place.intersect(raster.clipPixels(), &seen);
    if (seen.isEmpty()) return partShapes(raster, place);
    if (GpuCard* card = GpuCard::of(raster.target())) {
        raster.flush();
        // Moves the seen rectangle into the picture: with a place from x = 10, seen from x = 15,
        // and first.x = 0, reading starts at column 5.
        Rect from = seen;
        from.offset(first.x - place.xmin, first.y - place.ymin);
        return card->blitSurface(picture, copy, from, {seen.xmin, seen.ymin}, group);
    }
    // An opaque picture over the entire clip would hide the pending shapes, so they are dropped
    // unpainted. Otherwise they must land before the copy.
    if (!isTransparent(picture) && seen == raster.clipPixels()) {
        raster.reset();
    } else if (!raster.isEmpty()) {
        raster.flush();
    }
    raster.destinationPainted = true;
    // Must be taken before `seen` is shifted into the picture's coordinates.
    const Point corner{seen.xmin, seen.ymin};
    seen.offset(first.x - place.xmin, first.y - place.ymin);
    copyPixels(picture, *raster.target(), seen, corner,
               {.copyAlpha = false, .workers = &player.globals->workerPool()});
}

void drawSurfaceToTarget(Player& player, RasterTarget& target, BitmapSurface& surface, DrawContext context,
                         const Rect& clip, bool smoothing) {
    Raster raster(&player.globals->workerPool());
    beginOffscreenPass(player, raster, target, clip);
    if (smoothing) raster.qualityFlags |= Raster::kSmoothBitmaps;
    RenderPass pass(raster);
    Matrix pixelsToTwips;
    pixelsToTwips.setScale(kTwipsPerPixel << 16, kTwipsPerPixel << 16);
    FillColorRecord* fill = pass.newFill(kBitmapFill);
    setBitmapFill(*fill, context.colorTransform, &surface, pixelsToTwips, true, smoothing);
    placeFill(*fill, context.matrix);
    RenderPass::Quad corners =
        RenderPass::cornersOf({0, surface.width * kTwipsPerPixel, 0, surface.height * kTwipsPerPixel});
    for (Point& corner : corners) context.matrix.transformPoint(corner, &corner);
    pass.addQuad(corners, fill, nullptr, context.groups.groups.empty() ? nullptr : &context.groups);
    raster.flush();
}
