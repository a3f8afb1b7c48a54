/*
 * Sets up and resets the root of the display tree, gathers what must be repainted, and finds the
 * object under a point of the window. init() makes the queues, the render context and the stage
 * root; setPlayer() and then setSurface() must follow, and asserts hold callers to that order.
 * Areas to paint go through addDirty() into the render context in sub-pixels, and dirtyRects()
 * hands them on as window pixels, which stay in updateRegion until they are presented. Picking
 * takes the opposite way, from pixels to sub-pixels, and leaves the search to HitTest.
 */
#include "display/display_list.h"

#include <cassert>
#include <cmath>

#include "display/action_queue.h"
#include "display/display_object.h"
#include "display/drawing/render_context.h"
#include "display/hit_test.h"
#include "display/window_pixels.h"
#include "memory/script_thread.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/timeline.h"
#include "raster/raster_target.h"

// --- Life

DisplayList::DisplayList(GC* gc)
    : GCRootRegion(gc),
      actions_(std::make_unique<Ork1Actions>(gc)),
      fieldsWithNewImages(gc),
      actions(*actions_) {}

void DisplayList::init(GC* gc) {
    assert(script_thread::isCurrent());
    assert(stageCharacter);
    actions.makeQueues(gc);
    renderContext = new RenderContext(this, gc->player);
    // This reference is the one that the destructor gives back. `raster` only points into the
    // context, so it must not be used after that.
    renderContext->retain();
    raster = &renderContext->raster;
    createStageRoot(gc);
}

void DisplayList::setPlayer(Player* newPlayer) {
    assert(renderContext && "init() comes first");
    player = newPlayer;
    renderContext->player = newPlayer;
    raster->client = newPlayer;
}

void DisplayList::reset(GC* gc) {
    timelines.clear();
    soundStreamTimelines.clear();
    loadingMovies.clear();
    mouseButton.clear();
    keyButton.clear();
    focusRect.setEmpty();
    focusRectEnabled = true;
    backgroundPriority = 0;
    // With -1 the colour is taken whatever the priority, and the 0 just set stays: the next colour
    // with a priority of 1 or more wins.
    setBackgroundColor(0xFFFFFFFF, -1);
    while (actions.currentContext) popActionContext();  // of a run that was given up
    actions.makeQueues(gc);                             // a script limit has closed the old ones for good
    seekTarget = seekSavedChildren = nullptr;
    fieldsWithNewImages.clear();
    removalsPending = false;
    instanceCounter = 0;
    createStageRoot(gc);
}

void DisplayList::createStageRoot(GC* gc) {
    // findDepth() goes on from here, and must not do so in the tree that is being replaced.
    lastFound = {};
    stageRoot = gcNew<DisplayObject>(gc, 0);
    stageRoot->xScale = stageRoot->yScale = 100;
    stageRoot->flags |= DisplayObject::kVisible;
    stageRoot->setRenderContext(renderContext);
    stageRoot->character = stageCharacter;
}

DisplayList::~DisplayList() {
    delete stageCharacter;
    if (renderContext) renderContext->release();
}

// --- What must be painted

void DisplayList::setSurface(RasterTarget* surface) {
    assert(script_thread::isCurrent());
    assert(player && "setPlayer() comes first");
    RenderContext& context = *renderContext;
    context.surface = surface;
    context.raster.setTarget(surface, nullptr, 0);  // the old one may be gone
    context.pixelFormat = surface ? surface->pixelFormat() : RenderContext::kNoPixelFormat;
    context.surfaceNotOwned = true;
    context.trackingEnabled = true;
    // The new bounds have to be there first, since invalidateAll() marks just the area that they
    // cover.
    context.resetBounds();
    invalidateAll();
}

void DisplayList::resetSurfaceBounds() {
    renderContext->resetBounds();
    invalidateAll();
    stageRoot->invalidate();
    player->invalidateFocusRect();
}

void DisplayList::setBackgroundColor(uint32_t argb, int32_t priority) {
    // After a colour with priority 2, one with 1 or 2 is ignored and one with 3 is taken. One with
    // -1 is taken too, but 2 remains the mark to beat.
    if (priority != -1 && priority <= backgroundPriority) return;
    if (argb != backgroundColor) {
        invalidateAll();
        backgroundColor = argb;
    }
    // Also when the colour was the same: the priority counts even if nothing needs painting.
    if (priority != -1) backgroundPriority = priority;
}

void DisplayList::invalidateRect(const Rect& subpixels) {
    renderContext->addDirty(subpixels, true);
}

void DisplayList::invalidateAll() {
    invalidateRect(renderContext->bounds);
}

void DisplayList::invalidateFocusRect(DisplayObject* object) {
    if (focusRect.isEmpty()) return;
    // If this gives null as well, the rectangle is treated as drawn straight onto the stage.
    if (!object && mouseButton.object) object = static_cast<DisplayObject*>(mouseButton.object->get());
    RenderContext* drawnInto = object ? object->renderContext : nullptr;
    if (drawnInto && drawnInto != renderContext) {
        // The rectangle lies somewhere in the picture of an object around it.
        drawnInto->addDirty(drawnInto->bounds, false);
        object->markAncestorsChanged();
        treeChanged = true;
    }
    // Marked in either case, because the picture of an object around it ends up on the stage too.
    invalidateRect(focusRect);
}

bool DisplayList::hideFocusIn(const DisplayObject& leaving) {
    DisplayObject* const focused = player->input.focus.object;
    if (!focused || !focused->isSelfOrDescendantOf(&leaving)) return false;
    // Before setEmpty(): for an empty rectangle this returns at once, and the old outline would
    // stay on the screen.
    invalidateFocusRect(focused);
    focusRect.setEmpty();
    player->input.focus.rectShown = false;
    if (focused->isSelfOrDescendantOf(stageRoot)) player->input.focus.isUnseen = false;
    return true;
}

int32_t DisplayList::dirtyRects(Rect out[DirtyRegion::kMaxRects]) {
    assert(script_thread::isCurrent());
    // Changes in the tree become dirty areas only here, so this must come before the region is
    // read.
    flushTreeChanges();
    const DirtyRegion& marked = renderContext->dirty;
    for (int i = 0; i < marked.count; ++i) {
        Rect pixels = marked.rects[i];
        if (!pixels.isEmpty()) renderContext->raster.scaleRectToPixels(&pixels);
        // append() needs a free place, so when kMaxRects are held, some are merged first. What
        // earlier calls have left is still among them until freeDirtyRects().
        if (updateRegion.count == DirtyRegion::kMaxRects) updateRegion.mergeCheapest(true);
        updateRegion.append(pixels);
    }
    updateRegion.normalize();
    for (int i = 0; i < updateRegion.count; ++i) out[i] = updateRegion.rects[i];
    return updateRegion.count;
}

// --- Between stage and window

void DisplayList::pixelMatrix(Matrix* out) const {
    renderContext->raster.unscaleMatrix(stageMatrix, out);
}

void DisplayList::pixelScale(double* x, double* y) const {
    constexpr double kTolerance = 0.0001;
    Matrix toPixels;
    pixelMatrix(&toPixels);
    *x = toPixels.getA() * kTwipsPerPixel;
    *y = toPixels.getD() * kTwipsPerPixel;
    // For a print both axes take their scale from printScale, and the stage matrix doesn't count.
    if (printTarget) *x = *y = printScale * kTwipsPerPixel / raster->scale();
    auto isOne = [](double scale) { return std::abs(scale - 1) <= kTolerance; };
    // While frozen, scales of 1.00005 and 1 pass as they are, but 1.5 and 1 become 1 and 1: a
    // single axis that is off resets both.
    if (renderContext->frozen && !(isOne(*x) && isOne(*y))) *x = *y = 1;
}

DisplayObject* DisplayList::objectUnderPoint(Point pixels, SecurityContext* asker) {
    assert(script_thread::isCurrent());
    HitTest test(*this, toSubpixels(*this, pixels));
    test.asker = asker;
    return test.findShape(*stageRoot);
}

DisplayObject* DisplayList::mouseTargetAt(Point pixels, bool anyClip) {
    assert(script_thread::isCurrent());
    const Point point = toSubpixels(*this, pixels);
    // Objects may reach beyond the bounds, but the mouse doesn't find them there.
    // objectUnderPoint() has no such limit.
    if (!renderContext->bounds.containsPoint(point)) return nullptr;
    return HitTest(*this, point).findMouseTarget(*stageRoot, anyClip);
}

void DisplayList::forgetTrackedObject(DisplayObject* object) {
    for (TrackedButton* button : {&mouseButton, &keyButton}) {
        // Just the reference goes. The parent, character, depth and ratio stay, as they are needed
        // to recognise the button when it is placed anew; clear() would lose them.
        if (button->object && button->object->get() == object) button->object = nullptr;
    }
}
