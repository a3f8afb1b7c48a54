/*
 * Brings the window's surface up to date with the display tree. updateScreen first has
 * flushTreeChanges walk a changed tree, then takes the dirty rectangles of the render context and
 * paints them one by one, through renderFrame and paintFrame, while the surface is locked. A last
 * rectangle covers what the passes themselves have marked. Each painted rectangle is also noted in
 * updateRegion, in pixels. The focus frame and the redraw outline are added after the tree, in the
 * same pass.
 */
#include <algorithm>
#include <cassert>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/render_context.h"
#include "display/drawing/render_pass.h"
#include "display/window_pixels.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "memory/work_scope.h"
#include "player/calls/storage.h"
#include "player/calls/text.h"
#include "player/core/input.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "raster/gpu_card.h"

namespace {

constexpr uint32_t kFocusColor = 0xFFFFFF00;
constexpr int32_t kFocusWidth = 3, kOutlineWidth = 1;  // pixels

// A mark in the corner, for those who look into how a movie is drawn.
constexpr Rect kMark = {3, 11, 3, 11};  // pixels
constexpr uint32_t kBlendedByCard = 0xFF00FF00, kPaintedInTurns = 0xFF0000FF;

// With all that is in it; sub-pixels.
Rect drawnArea(const DisplayObject& object) {
    // An object that is not drawn adds no bounds of its own, but its children are still asked.
    Rect area = object.hasFlag(DisplayObject::kDrawn) ? object.drawnBounds : Rect();
    for (const DisplayObject* child = object.firstChild; child; child = child->nextSibling)
        area.unionWith(drawnArea(*child), &area);
    return area;
}

void paintFrame(DisplayList& list, const Rect& pixels, GpuCard* card) {
    Raster& raster = *list.raster;
    const uint32_t background = list.backgroundColor;
    raster.setTarget(list.renderContext->surface, &pixels, 0);
    raster.reset();
    raster.destinationPainted = background == 0;  // transparent: the window's picture stays below
    if (background && card) {
        card->clear(pixels, background & 0xFFFFFF);
    } else if (background) {
        // The lowest byte goes first: 0xFF336699 is passed on as 0x99, 0x66, 0x33.
        raster.setBackground(background & 255, background >> 8 & 255, background >> 16 & 255);
    }

    const WorkScope work(list.player->gc, "[pre-render]");
    RenderPass pass(raster);
    // Printing starts at the parent, so the target's siblings are reached as well; isBesidePrinted
    // tells them apart.
    if (list.printTarget) {
        DisplayObject& around = *list.printTarget->parent;
        pass.renderChildren(around, DrawContext::inside(around), nullptr, nullptr);
    } else {
        pass.render(*list.stageRoot, {list.stageMatrix, list.stageColorTransform, {}});
    }
    // An aborted pass ends in a reset instead of a flush, and gets neither the focus frame nor the
    // outline.
    if (list.player->playback.renderAborted) return raster.reset();
    list.addFocusRect(&pass, list.renderContext);
    if (list.player->rendering.redrawRegionMode) {
        // A movie can switch the frames on, and steer them: they must not cover what the player asks its
        // user.
        const DisplayObject* const panel = storage_calls::panel(*list.player);
        pass.addFrame(raster.clipSubpixels(), kOutlineWidth * raster.scale(), list.redrawOutlineColor,
                      panel ? drawnArea(*panel) : Rect());
    }
    raster.flush();
    raster.releaseBackgroundCache();
}

// Whether the focused object has left its frame behind, or has got something to frame. `drawnInto`: the
// surface that both were on.
bool hasFocusMoved(const DisplayList& list, const RenderContext* drawnInto) {
    const auto& focus = list.player->input.focus;
    DisplayObject* focused = focus.rectShown ? focus.object.get() : nullptr;
    if (!focused) return false;
    Rect bounds;
    focused->focusBounds(&bounds);
    list.stageMatrix.transformRect(bounds, &bounds);
    // Another surface counts as a move even where the rectangle is the same. The bounds went
    // through the stage matrix first, since focusRect is compared in that space.
    return focused->renderContext != drawnInto || bounds != list.focusRect;
}

}  // namespace

void DisplayList::flushTreeChanges() {
    text_calls::makeRoomForImages(*player);
    const DisplayObject* const focused = player->input.focus.object;
    // Read before the walks, so that hasFocusMoved can tell whether they have given the object
    // another surface.
    const RenderContext* const drawnInto = focused ? focused->renderContext : nullptr;
    // A mask that has moved may change a picture that the first walk has passed.
    for (int walk = 0; walk < 2 && treeChanged; ++walk) {
        // Cleared before the walk, not after it, so that a change made on the way sets it again
        // and leads to the second round. If it is set once more there, it stays set for the next
        // call.
        treeChanged = false;
        ++player->rendering.updateWalks;
        stageRoot->updateWalk({stageMatrix, stageColorTransform, {}}, 0);
        if (walk == 0 && hasFocusMoved(*this, drawnInto)) player->invalidateFocusRect();
    }
}

void DisplayList::updateScreen() {
    assert(script_thread::isCurrent());
    flushTreeChanges();
    RenderContext& context = *renderContext;
    RasterTarget* surface = context.surface;
    const auto paint = [&](Rect pixels) {
        if (pixels.isEmpty() || player->playback.renderAborted) return;
        raster->scaleRectToPixels(&pixels);
        // A full region has to merge some of its rectangles before another one can be appended.
        if (updateRegion.count == DirtyRegion::kMaxRects) updateRegion.mergeCheapest(true);
        updateRegion.append(pixels);
        // Tested again because the scaling has changed the rectangle. From here on the surface is
        // locked, and each way out must unlock it.
        if (pixels.xmin >= pixels.xmax || pixels.ymin >= pixels.ymax || !surface->lock()) return;
        renderFrame(pixels);
        surface->unlock();
    };
    if (surface && context.dirty.count > 0) {
        context.dirty.normalize();
        // The passes can mark more while they paint. The loop therefore runs over a copy, and
        // dirtyBounds starts out empty to gather only what they add.
        const DirtyRegion marked = context.dirty;
        context.dirtyBounds.setEmpty();
        std::for_each(marked.rects, marked.rects + marked.count, paint);
        paint(context.dirtyBounds);  // which the passes have marked
    }
    // Also reached without a surface, so that old marks are not carried into the next update.
    context.clearDirty();
}

void DisplayList::renderFrame(const Rect& pixels) {
    GpuCard* const card = GpuCard::of(renderContext->surface);
    if (card) card->setClip(pixels);
    paintFrame(*this, pixels, card);
    if (!card || !player->globals->config.displayGpuBlend) return;
    Rect inside = kMark;
    // The mark runs from 3 to 11 and its inside from 4 to 10, which leaves a white edge one pixel
    // wide.
    inside.inset(1);
    card->fillRect(kMark, 0xFFFFFFFF, nullptr);
    card->fillRect(inside, card->hadSoftwarePass() ? kPaintedInTurns : kBlendedByCard, nullptr);
}

void DisplayList::addFocusRect(RenderPass* pass, const RenderContext* target) {
    DisplayObject* const focused = player->input.focus.object;
    // The frame belongs only on the surface that holds the focused object; passes for other
    // surfaces leave it out.
    if (!focused || printTarget || focusRect.isEmpty() || focused->renderContext != target) return;
    Rect shown = focusRect;
    int32_t pixel = pass->raster.scale() * pictureDensity(*player);
    // A plane in space is drawn in its own size, and enlarged with the stage as a picture.
    if (!focused->has3DTransform() && planeAround(*focused)) {
        // The frame is measured anew from the object's own bounds, as focusRect has the stage
        // matrix in it. If `pixel` equals kTwipsPerPixel the scale is 1; twice as many sub-pixels
        // double the rectangle, and the frame's width with it.
        pixel = subpixelsPerWindowPixel(*focused);
        Matrix toPlane;
        toPlane.setScaleFloat(float(pixel) / kTwipsPerPixel, float(pixel) / kTwipsPerPixel);
        focused->focusBounds(&shown);
        toPlane.transformRect(shown, &shown);
    }
    // The surface may show a picture that begins elsewhere, so the frame is moved to count from
    // that picture's corner.
    const Point origin = pictureCorner(*focused);
    shown.offset(-origin.x, -origin.y);
    pass->addFrame(shown, kFocusWidth * pixel, kFocusColor);
}

void DisplayList::freeAllRenderCaches() {
    stageRoot->freeRenderCacheTree();
}

bool DisplayList::isBesidePrinted(const DisplayObject& object) const {
    // False for the printed object itself, and for all objects while nothing is printed.
    return printTarget && &object != printTarget && object.parent == printTarget->parent;
}
