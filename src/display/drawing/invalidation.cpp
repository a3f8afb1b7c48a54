#include <utility>

#include "display/bitmap_cache.h"
#include "display/character_kind.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/fading.h"
#include "display/drawing/graphics_drawing.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/scale9_grid.h"
#include "player/calls/bitmap.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"

// From changes to the areas that must be painted again. Whatever changes an object marks it and the path to
// it; the walk before each picture finds the marks.

namespace {

constexpr uint32_t kChanges = DisplayObject::kChanged | DisplayObject::kMoved | DisplayObject::kPixelsChanged;
constexpr uint32_t kParentChanges = kChanges | DisplayObject::kRepaintCacheArea;

// What the mask marks around itself does not reach what it masks, or a background that grows with that. The
// walk does not come to a mask that is on no stage.
bool isInOtherPicture(const DisplayObject& masked, const DisplayObject& mask) {
    if (!mask.isSelfOrDescendantOf(mask.player().displayList.stageRoot)) return true;
    if (masked.isRenderedThroughCache() || masked.renderContext != mask.renderContext ||
        MaskWay::isNeeded(mask, masked))
        return true;
    for (const DisplayObject* above = masked.parent; above; above = above->parent) {
        if (above->isRenderedThroughCache()) return !mask.isSelfOrDescendantOf(above);
    }
    return false;
}

bool holdsPicture(DisplayObject& root) {
    for (DisplayObject* object = &root; object; object = object->nextInTree(&root)) {
        if (object->isRenderedThroughCache() || object->wasRenderedThroughCache()) return true;
    }
    return false;
}

// For a mask inside what it masks, which the walk reaches too late: whether its outlines may change where it
// marks nothing. Something between the two has changed, or something in a mask with pictures.
bool innerMaskChanges(const DisplayObject& masked) {
    DisplayObject* const mask = masked.ext->maskLink;
    if (!mask || masked.hasFlag(DisplayObject::kIsMask) || !mask->isSelfOrDescendantOf(&masked)) return false;
    for (const DisplayObject* between = mask->parent; between != &masked; between = between->parent) {
        if (between->flags & kChanges) return true;
    }
    return (mask->flags & (kChanges | DisplayObject::kDescendantChanged)) && holdsPicture(*mask);
}

// The first child of a clip and the last one change how its own drawing looks: alone in a blended clip it has
// the clip's colours in itself.
bool looksOtherwise(const DisplayObject& object) {
    Graphics* const drawing = object.ext->graphics.get();
    if (!drawing) return false;
    const bool asWhole = DrawContext::takesColorsAsWhole(object);
    return std::exchange(drawing->isColoredAsWhole, asWhole) != asWhole;
}

// Before all else: what a script has drawn or written anew is mostly what was there.
void takeChangeOfContent(DisplayObject& object) {
    if (!(object.flags & kChanges)) return;
    if (object.ext->textField && text_calls::takeSameText(object))
        object.flags &= ~DisplayObject::kPixelsChanged;
    if (!object.ext->graphics) return;
    const Graphics::Change change = object.ext->graphics->takeChange();
    if (change == Graphics::Change::kNone) object.flags &= ~DisplayObject::kPixelsChanged;
    if (change == Graphics::Change::kOther) object.flags |= DisplayObject::kChanged;
}

bool isInGrid(const DisplayObject& object) {
    return !object.ext->scale9Grid.isEmpty() || (object.parent && !object.parent->ext->scale9Grid.isEmpty());
}

// For a drawing to which a script has only added something. False: the whole object must be painted.
bool markAdded(DisplayObject& object, const Matrix& toDevice) {
    const bool isMask = object.hasFlag(DisplayObject::kIsMask) || object.ext->clipDepth;
    if (!object.hasFlag(DisplayObject::kDrawn) || isMask || isInGrid(object)) return false;
    Rect changed = object.ext->graphics->takeChanged();
    if (!changed.isEmpty()) {
        toDevice.transformRect(changed, &changed);
        changed.outset(reachOfDrawnLines(object, toDevice));
        object.renderContext->addDirty(changed, true);
    }
    object.boundsThroughMatrix(toDevice, &object.drawnBounds);
    object.flags &= ~DisplayObject::kPixelsChanged;
    return true;
}

// For the first change in a tree that is on no stage since masks in it were drawn. The change may have moved
// any of them, and no walk will find out.
void markMaskedFrom(DisplayObject& top) {
    top.flags |= DisplayObject::kDescendantChanged;
    for (DisplayObject* inner = top.firstChild; inner; inner = inner->nextInTree(&top)) {
        if (inner->hasFlag(DisplayObject::kIsMask)) inner->markAncestorsChanged();
    }
}

}  // namespace

void DisplayObject::invalidate(uint32_t changeFlags) {
    if (ext->textField) text_calls::invalidated(*this);
    if (renderContext) renderContext->contentStale = true;
    player().displayList.treeChanged = true;
    markAncestorsChanged();
    flags |= changeFlags;
}

void DisplayObject::markAncestorsChanged() {
    DisplayObject* top = this;
    for (DisplayObject* object = this; object; object = object->parent) {
        if (object != this) {
            if (object->hasFlag(kDescendantChanged)) return;
            object->flags |= kDescendantChanged;
        }
        top = object;
        // A picture that was made through the mask is made anew.
        DisplayObject* masked = object->hasFlag(kIsMask) ? object->ext->maskLink.get() : nullptr;
        if (!masked || !isInOtherPicture(*masked, *object)) continue;
        if (masked->isRenderedThroughCache()) masked->ext->bitmapCache->maskChanged = true;
        if (masked->flags & (kChanged | kMoved)) continue;
        masked->flags |= kMoved;
        masked->markAncestorsChanged();
    }
    const bool isTold = top == this && (!firstChild || hasFlag(kDescendantChanged));
    if (top != player().displayList.stageRoot && !isTold) markMaskedFrom(*top);
}

bool DisplayObject::hasOutlines(const DrawContext& context) const {
    if (firstChild) return true;
    return contentOf(*this).draw && !(isClip() && !ext->graphics) &&
           !(context.isFlat() && movieVersion() >= 8);
}

void DisplayObject::invalidateMasked(uint32_t changeFlags) {
    if (!ext->clipDepth) return;
    for (DisplayObject* next = nextSibling; next && next->depth <= ext->clipDepth; next = next->nextSibling)
        next->invalidate(changeFlags);
}

void DisplayObject::updateWalk(const DrawContext& parentContext, uint32_t walkFlags) {
    takeChangeOfContent(*this);
    if (!(walkFlags & kParentChanges) && !(flags & (kChanges | kDescendantChanged))) return;
    if (player().stackExhausted()) return;

    DrawContext context = parentContext;
    context.enter(*this);
    RenderContext* target = parent ? parent->cacheOwner() : renderContext;
    const bool cached = isRenderedThroughCache();
    if (looksOtherwise(*this)) flags |= kChanged;
    if (innerMaskChanges(*this)) {
        flags |= kChanged;
        if (cached) ext->bitmapCache->maskChanged = true;
    }
    if (!cached && wasRenderedThroughCache()) {
        renderContext->addDirty(ext->bitmapCache->shownArea, true);
        setCacheState(nullptr);
        flags |= kChanged;
    } else if (!cached && (flags & (kChanges | kDescendantChanged)) == kPixelsChanged && !walkFlags &&
               markChangedPixels(context.matrix)) {
        return;
    }

    if (ext->clipDepth || hasFlag(kIsMask)) walkFlags |= kWalkInMask;
    if (hasFlag(kIsMask)) walkFlags &= ~kWalkHidden;  // what it covers stands elsewhere
    if (hasFlag(kIsMask) && (walkFlags & kParentChanges) &&
        (target != renderContext || isInOtherPicture(*ext->maskLink, *this)))
        moveMasked();
    if (!hasFlag(kVisible) && !(walkFlags & kWalkInMask)) walkFlags |= kWalkHidden;
    // An empty mask covers nothing.
    if (ext->clipDepth && (!hasFlag(kDrawn) || !hasOutlines(context))) invalidateMasked();
    // What it uncovers in space is seen elsewhere.
    if (MaskWay::isNeededBeside(*this) && (flags & (kChanges | kDescendantChanged))) invalidateMasked(kMoved);
    const bool inPicture = cached && updatePicture(parentContext, *target, &context, &walkFlags);
    if (takeNewStretch(*this)) {
        flags |= kChanged;
        if (inPicture) ext->bitmapCache->addDirty(ext->bitmapCache->bounds, false);
    }
    const bool changed = (walkFlags & kParentChanges) || (flags & kChanges);
    const bool goesOn = changed || hasFlag(kDescendantChanged);
    if (changed) {
        target == renderContext ? GraphicsDrawing::putAside(*this, context.matrix) : freeRenderCache();
        if (hasFlag(kDrawn) && !inPicture) renderContext->addDirty(drawnBounds, true);
        if (target != renderContext) setRenderContext(target);
        boundsThroughMatrix(context.matrix, &drawnBounds);
        const bool isHidden = (walkFlags & kWalkHidden) ||
                              (!(walkFlags & kWalkInMask) && hasFadedAway(*this, context.colorTransform));
        if (!inPicture && !isHidden) renderContext->addDirty(drawnBounds, true);
        walkFlags |= flags & kParentChanges;
        flags &= ~(kChanges | kDrawn);
    }
    flags &= ~(kDescendantChanged | kRepaintCacheArea);
    if (DrawContext::takesColorsAsWhole(*this) && !inPicture) context.colorTransform.setIdentity();
    for (DisplayObject* child = firstChild; child && goesOn; child = child->nextSibling) {
        child->updateWalk(context, walkFlags);
    }
    if (cached) ext->bitmapCache->endUpdate(*this);
}

// The walk's step into an object with a cache. True: it has a surface, and what has changed around that is no
// change for what is in it.
bool DisplayObject::updatePicture(const DrawContext& parentContext, RenderContext& target,
                                  DrawContext* context, uint32_t* walkFlags) {
    BitmapCache& cache = *ext->bitmapCache;
    const bool changed = (*walkFlags & kParentChanges) || (flags & kChanges);
    const bool hadSurface = cache.hasSurface();
    if (*walkFlags & kWalkInMask) {  // outlines neither move with a picture nor keep inside it
        if (changed) freeRenderCacheTree();
        for (DisplayObject* mask = this; mask; mask = mask->parent) {
            if (mask->hasFlag(kIsMask)) mask->moveMasked();
            if (mask->ext->clipDepth) mask->invalidateMasked();
        }
    }
    const bool isHidden = (*walkFlags & kWalkHidden) || (!(*walkFlags & kWalkInMask) &&
                                                         hasPictureFadedAway(*this, context->colorTransform));
    const bool stale = cache.update(*this, parentContext, target, changed, !isHidden);
    cache.moveContent(&context->matrix);
    if (cache.hasSurface()) {
        *context = cache.contextInside();
        if (!hadSurface && hasFlag(kDrawn)) renderContext->addDirty(drawnBounds, true);
        if (&target != renderContext) setRenderContext(&target);
        flags &= ~kParentChanges;
        *walkFlags &= kWalkInMask;
    } else if (cache.place && cache.place->childrenStandApart) {
        context->matrix = cache.contextInside().matrix;  // masks among them lie in its plane all the same
    }
    if (stale) *walkFlags |= kChanged;
    return cache.hasSurface();
}

// For a mask that the walk finds changed. What is around the mask has seen that coming.
void DisplayObject::moveMasked() {
    if (!isSelfOrDescendantOf(ext->maskLink)) ext->maskLink->invalidate(kMoved);
}

// For a bitmap of which only some pixels are new, or a drawing. False: the whole object must be painted.
bool DisplayObject::markChangedPixels(const Matrix& toDevice) {
    if (ext->graphics) return markAdded(*this, toDevice);
    Rect pixels;
    if (!character || character->kind != kPlacedBitmapKind ||
        !bitmap_calls::takeChangedPixels(*this, &pixels))
        return false;
    if (!pixels.isEmpty()) {
        Rect area{pixels.xmin * kTwipsPerPixel, pixels.xmax * kTwipsPerPixel, pixels.ymin * kTwipsPerPixel,
                  pixels.ymax * kTwipsPerPixel};
        toDevice.transformRect(area, &area);
        renderContext->addDirty(area, true);
    }
    boundsThroughMatrix(toDevice, &drawnBounds);
    flags &= ~kPixelsChanged;
    return true;
}
