/*
 * Keeps the less common properties of display objects in an extension, which all objects share
 * until one needs its own. The setters hand their values to setProperty(), and ownExtension()
 * makes the object's own extension. The rest deals with the counted bitmap cache and with masks: a
 * mask and its object point to each other by maskLink, and kIsMask tells which of the two is the
 * mask.
 */
#include <new>
#include <utility>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "memory/page_heap.h"
#include "player/calls/bitmap.h"
#include "player/core/player.h"
#include "player/movie/timeline.h"
#include "raster/bitmap_surface.h"

// Lies in low memory that is not collected: no word of an object that holds its address looks like a
// reference.
static DisplayObjectExtension* defaultExtension() {
    // Made at the first call and never freed. Since objects without an extension of their own all
    // read this one, nothing may be written to it.
    static auto* shared = new (PageHeap::instance().allocPages(1)) DisplayObjectExtension;
    return shared;
}

DisplayObjectExtension::~DisplayObjectExtension() {
    // Gives up the count that setCacheState() took.
    if (bitmapCache) bitmapCache->release();
}

DisplayObject::DisplayObject() : ext(defaultExtension()), name(Ork1Atom::undefined()) {}

DisplayObjectExtension& DisplayObject::ownExtension() {
    // The first call replaces the shared extension, later ones return the same. A reference to the
    // shared one that was taken before does not see what is written afterwards.
    if (ext == defaultExtension()) {
        GC::writeBarrier(&ext, gcNew<DisplayObjectExtension>(GC::of(this), 0));
    }
    return *ext;
}

// What the object holds outside collected memory, and its counted references.
void DisplayObject::releaseMemory() {
    freeRenderCache();
    // The object points to the shared extension again before its own goes, so ext stays readable,
    // and a second call finds nothing to free.
    DisplayObjectExtension* own = std::exchange(ext, defaultExtension());
    if (own != ext) {
        own->~DisplayObjectExtension();
        GC::free(own);
    }
    setRenderContext(nullptr);
}

void DisplayObject::setMaskLink(DisplayObject* other) {
    setProperty(&DisplayObjectExtension::maskLink, other);
}
void DisplayObject::setFontRenderingState(std::shared_ptr<TextRenderSettings> state) {
    setProperty(&DisplayObjectExtension::fontRenderingState, std::move(state));
}
void DisplayObject::setDropTargetPath(char* path) {
    // Clearing a path that was never set must not give the object an extension of its own.
    if (path || ext->dropTargetPath) ownExtension().dropTargetPath.reset(path);
}
void DisplayObject::setDropTargetObject(GCRefCounted* object) {
    setProperty(&DisplayObjectExtension::dropTargetObject, object);
}
void DisplayObject::setTextField(GCFinalizable* field) {
    setProperty(&DisplayObjectExtension::textField, field);
}
void DisplayObject::setTextSelection(std::shared_ptr<TextSelection> selection) {
    setProperty(&DisplayObjectExtension::textSelection, std::move(selection));
}
void DisplayObject::setPerspective(std::shared_ptr<PerspectiveSettings> perspective) {
    setProperty(&DisplayObjectExtension::perspective, std::move(perspective));
}
void DisplayObject::setMatrix3D(GCRefCounted* matrix) {
    setProperty(&DisplayObjectExtension::matrix3DObject, matrix);
}
void DisplayObject::setTabIndex(int32_t index) {
    setProperty(&DisplayObjectExtension::tabIndex, index);
}
void DisplayObject::setGraphics(std::shared_ptr<Graphics> graphics) {
    setProperty(&DisplayObjectExtension::graphics, std::move(graphics));
}
void DisplayObject::setColorTransform(const ColorTransform& transform) {
    setProperty(&DisplayObjectExtension::colorTransform, transform);
}
void DisplayObject::setScale9Grid(const Rect& grid) {
    setProperty(&DisplayObjectExtension::scale9Grid, grid);
}
void DisplayObject::setVideo(std::shared_ptr<VideoView> video) {
    setProperty(&DisplayObjectExtension::video, std::move(video));
}
void DisplayObject::setClipDepth(uint16_t newDepth) {
    setProperty(&DisplayObjectExtension::clipDepth, newDepth);
}
void DisplayObject::setBlendMode(uint8_t mode) {
    setProperty(&DisplayObjectExtension::blendMode, mode);
}
void DisplayObject::setFocusRect(int8_t value) {
    setProperty(&DisplayObjectExtension::focusRect, value);
}
void DisplayObject::setRatio(uint16_t ratio) {
    setProperty(&DisplayObjectExtension::ratio, ratio);
}
void DisplayObject::setForceSmoothing(bool on) {
    setProperty(&DisplayObjectExtension::forceSmoothing, on);
}
void DisplayObject::setBlendShader(std::shared_ptr<const ShaderProgram> shader) {
    setProperty(&DisplayObjectExtension::blendShader, std::move(shader));
}

void DisplayObject::setCacheState(BitmapCache* cache) {
    BitmapCache* old = ext->bitmapCache;
    if (cache == old) return;
    // The new cache is counted and stored before the old one is released, so ext never points to a
    // released one.
    if (cache) cache->retain();
    ownExtension().bitmapCache = cache;
    if (old) old->release();
}

BitmapCache* BitmapCache::ensure(DisplayObject& object) {
    // Without a display list none is made, so the result can be null.
    if (!object.ext->bitmapCache && object.displayList()) {
        object.setCacheState(bitmap_calls::createCache(object.displayList(), &object.player()));
        object.displayList()->cacheFeaturesUsed = true;
    }
    return object.ext->bitmapCache;
}

Point BitmapCache::scrolledBy(const Matrix& matrix) const {
    if (!(state.uses & kScrollRect)) return {};
    const int pixel = displayList->raster->scale();
    Point by;
    matrix.deltaTransformPoint({state.scrollX, state.scrollY}, &by);
    // Division drops the fraction towards zero, so the scroll goes by whole pixels: at a scale of
    // 4, 11 becomes 8 and -11 becomes -8.
    return {by.x / pixel * pixel, by.y / pixel * pixel};
}

// --- Masks

// The object shows, and masks, something else from now on.
static void maskingChanged(DisplayObject& object) {
    if (BitmapCache* cache = object.isRenderedThroughCache() ? object.ext->bitmapCache : nullptr) {
        cache->maskChanged = true;
        cache->contentStale = true;
    }
    object.invalidate();
}

// What is in a mask has kept its outlines there. They may lie elsewhere in pictures.
static void forgetOutlines(DisplayObject& mask) {
    for (DisplayObject* inner = &mask; inner; inner = inner->nextInTree(&mask)) {
        if (inner->hasFlag(DisplayObject::kTransientCache)) inner->freeRenderCache();
    }
}

static void unlinkMask(DisplayObject& object) {
    // Works from either side of the pair.
    DisplayObject* other = object.ext->maskLink;
    if (!other) return;
    // Comes before the loop, which clears the flag that tells the mask from the masked.
    forgetOutlines(object.hasFlag(DisplayObject::kIsMask) ? object : *other);
    for (DisplayObject* side : {&object, other}) {
        side->setMaskLink(nullptr);
        side->flags &= ~DisplayObject::kIsMask;
        maskingChanged(*side);
    }
}

// A mask is not drawn itself: the stage cannot be one.
bool DisplayObject::setMask(DisplayObject* mask) {
    if (mask == this || (mask && mask == player().displayList.stageRoot)) return false;
    // The link alone does not tell the roles: if A masks B, A links to B as well. A.setMask(B)
    // must then swap them, so it is not the same.
    const bool isSame = ext->maskLink == mask && !hasFlag(kIsMask);
    // A clip depth left on either side still has to be cleared below, even if the link is right
    // already.
    if (isSame && !ext->clipDepth && !(mask && mask->ext->clipDepth)) return true;
    unlinkMask(*this);
    if (mask) {
        // The new mask may itself be masked, or mask another object. It leaves that pair first, as
        // one link holds only one partner.
        unlinkMask(*mask);
        mask->setMaskLink(this);
        mask->flags |= kIsMask;
        mask->invalidateMasked();
        mask->setClipDepth(0);
        maskingChanged(*mask);
        setMaskLink(mask);
        if (mask->has3DTransform()) bitmap_calls::movedInSpace(*mask);
    }
    invalidateMasked();
    setClipDepth(0);
    maskingChanged(*this);
    return true;
}
