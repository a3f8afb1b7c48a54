#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/render_pass.h"
#include "memory/work_scope.h"
#include "player/core/player.h"
#include "raster/raster_target.h"

namespace {

constexpr uint32_t kFocusColor = 0xFFFFFF00;
constexpr int32_t kFocusWidth = 3, kOutlineWidth = 1;  // pixels

}  // namespace

void DisplayList::flushTreeChanges() {
    // A mask that has moved may change a picture that the first walk has passed.
    for (int walk = 0; walk < 2 && treeChanged; ++walk) {
        treeChanged = false;
        stageRoot->updateWalk({stageMatrix, stageColorTransform, {}}, 0);
    }
}

void DisplayList::updateScreen() {
    flushTreeChanges();
    RenderContext& context = *renderContext;
    RasterTarget* surface = context.surface;
    if (surface && context.dirty.count > 0) {
        context.dirty.normalize();
        for (int i = 0; i < context.dirty.count && !player->renderAborted; ++i) {
            Rect pixels = context.dirty.rects[i];
            if (pixels.isEmpty()) continue;
            raster->scaleRectToPixels(&pixels);
            if (updateRegion.count == DirtyRegion::kMaxRects) updateRegion.mergeCheapest(true);
            updateRegion.append(pixels);
            if (pixels.xmin >= pixels.xmax || pixels.ymin >= pixels.ymax || !surface->lock()) continue;
            renderFrame(pixels);
            surface->unlock();
        }
    }
    context.clearDirty();
}

void DisplayList::renderFrame(const Rect& pixels) {
    raster->setTarget(renderContext->surface, &pixels, 0);
    raster->reset();
    raster->destinationPainted = backgroundColor == 0;  // transparent: the window's picture stays below
    if (backgroundColor)
        raster->setBackground(backgroundColor & 255, backgroundColor >> 8 & 255, backgroundColor >> 16 & 255);

    const WorkScope work(player->gc, "[pre-render]");
    RenderPass pass(*raster);
    pass.render(*stageRoot, {stageMatrix, stageColorTransform, {}});
    if (player->renderAborted) return raster->reset();
    addFocusRect(&pass, renderContext);
    if (player->redrawRegionMode)
        pass.addFrame(raster->clipSubpixels(), kOutlineWidth * raster->scale(), redrawOutlineColor);
    raster->flush();
    raster->releaseBackgroundCache();
}

void DisplayList::addFocusRect(RenderPass* pass, const RenderContext* target) {
    const DisplayObject* focused = player->focus.object;
    if (!focused || focusRect.isEmpty() || focused->renderContext != target) return;
    const Point origin = focused->cacheOffsetToAncestor();
    Rect shown = focusRect;
    shown.offset(-origin.x, -origin.y);
    pass->addFrame(shown, kFocusWidth * pass->raster.scale(), kFocusColor);
}

void DisplayList::freeAllRenderCaches() {
    stageRoot->freeRenderCacheTree();
}
