/*
 * Answers questions about an object's place in the display tree, chooses the render context it is
 * drawn into, and takes the object apart when it goes. A bitmap cache is itself a render context:
 * its current state decides where drawing goes, its drawn state what must be repainted. The
 * invalidating methods need the context, the parents and the mask links, so they have to run
 * before dispose() cuts these. The destructor repeats part of that clean-up and must cope with an
 * object that has been through dispose().
 */
#include "display/display_object.h"

#include "display/bitmap_cache.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "player/calls/api.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

// --- What others ask

DisplayList* DisplayObject::displayList() const {
    return renderContext ? renderContext->displayList : nullptr;
}

Raster* DisplayObject::targetRaster() const {
    // A cache counts only once it has a surface; until then the object draws into the context
    // around it.
    const bool hasOwn = isRenderedThroughCache() && ext->bitmapCache->hasSurface();
    RenderContext* target = hasOwn ? ext->bitmapCache : renderContext;
    if (!target) return nullptr;
    DisplayList* list = target->displayList;
    return target == list->renderContext ? list->raster : &target->raster;
}

int DisplayObject::movieVersion() const {
    // Without a timeline there is no movie to ask, and the object counts as version 10.
    return timeline ? getMovieVersion(timeline->movie) : 10;
}

bool DisplayObject::isClip() const {
    return character && (character->kind == kSpriteKind || character->kind == kLoadedMovieKind);
}

bool DisplayObject::isTextField() const {
    return character && character->kind == kEditTextKind;
}

// The object itself counts as well as those around it. Either the flag or a clipDepth other than 0
// makes a mask.
bool DisplayObject::isInMask() const {
    const DisplayObject* object = this;
    while (object && !object->hasFlag(kIsMask) && !object->ext->clipDepth) object = object->parent;
    return object;
}

bool DisplayObject::hasOwnTimeline() const {
    // An object may hold a timeline that belongs to another one. releaseTimeline() relies on this
    // to dispose only of its own.
    return timeline && timeline->displayObject == this;
}

// Scripts of the second machine can take shapes and pictures out of their movie's clips.
const Movie* DisplayObject::contentMovie() const {
    if (timeline) return timeline->movie;
    return ork2Object() && character ? character->movie : nullptr;
}

bool DisplayObject::isOrk2Content() const {
    // The other way round than in contentMovie(): the character's movie comes first, and the
    // timeline's only when there is none.
    const Movie* movie = character ? character->movie : nullptr;
    if (!movie && timeline) movie = timeline->movie;
    return movie && movie->usesOrk2();
}

DisplayObject* DisplayObject::childByName(const Ork1Atom& wanted) {
    // The index that a long search uses ignores the case of letters, so this comparison has the
    // last word.
    return findNamedChild(*this, wanted,
                          [&](const DisplayObject& child) { return child.name.get() == wanted; });
}

bool DisplayObject::isSelfOrDescendantOf(const DisplayObject* other) const {
    const DisplayObject* object = this;
    while (object && object != other) object = object->parent;
    return object;
}

// Goes down first, then to the next sibling, then to that of the nearest ancestor that has one. If
// A holds B and D, and B holds C, the walk from root A is A, B, C, D, null; skipping children at B
// leads to D. `root` must be this object or one around it, or the climb runs past the top of the
// tree.
DisplayObject* DisplayObject::nextInTree(const DisplayObject* root, bool skipChildren) const {
    if (firstChild && !skipChildren) return firstChild;
    const DisplayObject* object = this;
    while (object != root && !object->nextSibling) object = object->parent;
    return object == root ? nullptr : object->nextSibling.get();
}

// --- Bitmap caches and render contexts

bool DisplayObject::isRenderedThroughCache() const {
    const BitmapCache* cache = ext->bitmapCache;
    return cache && (cache->state.uses & BitmapCache::kAnyUse) && !ext->clipDepth;
}

bool DisplayObject::wasRenderedThroughCache() const {
    // The same test on the state last drawn. The two differ when the cache has been turned on or
    // off since, and repainting must go by what is on the screen.
    const BitmapCache* cache = ext->bitmapCache;
    return cache && (cache->drawnState.uses & BitmapCache::kAnyUse) && !ext->clipDepth;
}

bool DisplayObject::has3DTransform() const {
    const BitmapCache* cache = ext->bitmapCache;
    // Unlike the two tests above, this one takes no notice of clipDepth.
    return cache && cache->place && (cache->state.uses & BitmapCache::kAnyUse);
}

RenderContext* DisplayObject::cacheOwner() const {
    BitmapCache* const cache = isRenderedThroughCache() ? ext->bitmapCache : nullptr;
    const bool holdsThem =
        cache && cache->hasSurface() && !(cache->place && cache->place->childrenStandApart);
    return holdsThem ? cache : renderContext;
}

void DisplayObject::setRenderContext(RenderContext* context) {
    RenderContext* old = renderContext;
    // Retained before the old one is released: if both are the same and this was the last
    // reference, the other order would destroy it.
    if (context) context->retain();
    renderContext = context;
    if (old) old->release();
}

// --- Leaving the stage

void DisplayObject::invalidateDrawnArea() {
    // These come before the check for a context, so what the object masks is repainted even when
    // it has none itself.
    if (ext->clipDepth) invalidateMasked();
    if (hasFlag(kIsMask) && ext->maskLink) ext->maskLink->invalidate();
    if (!renderContext) return;
    if (DisplayList& list = *displayList(); list.cacheFeaturesUsed) {  // pictures around it change too
        markAncestorsChanged();
        list.treeChanged = true;
    }
    if (wasRenderedThroughCache()) {
        renderContext->addDirty(ext->bitmapCache->shownArea, true);
        // The outlines that it adds to masks around it may reach beyond the picture.
        for (DisplayObject* mask = parent; mask; mask = mask->parent) {
            if (mask->ext->clipDepth) mask->invalidateMasked();
            if (mask->hasFlag(kIsMask) && mask->ext->maskLink) mask->ext->maskLink->invalidate();
        }
    } else if (flags & kDrawn) {
        renderContext->addDirty(drawnBounds, true);
    }
}

void DisplayObject::invalidateDrawnTree() {
    // With this object as the root, the walk stays inside its subtree and leaves its siblings
    // alone.
    for (DisplayObject* object = this; object; object = object->nextInTree(this)) {
        object->invalidateDrawnArea();
    }
}

DisplayObject::~DisplayObject() {
    forgetChildNames(*this);
    forgetFirstName(*this);
    player().forgetObject(this);
    releaseMemory();
    // dispose() clears both the flag and the pointer, so a character that it has deleted isn't
    // deleted again here.
    if ((flags & kOwnsCharacter) && character) delete character;
}

// The timeline goes with its object; a whole movie is left to the collector, because others may still show
// what it defines.
void DisplayObject::releaseTimeline() {
    // Must be found out before `timeline` is cleared, because hasOwnTimeline() reads it.
    Timeline* own = hasOwnTimeline() ? timeline.get() : nullptr;
    timeline = nullptr;
    if (!own) return;
    own->displayObject = nullptr;
    if (own != own->movie) return own->dispose();
    own->movie->leaveStage();
}

void DisplayObject::dispose() {
    Player& owner = player();
    if (ext->maskLink) setMask(nullptr);
    if (ork2Object()) api_calls::releaseObject(*this);
    if (ext->textField) text_calls::releaseField(*this);
    owner.displayList.forgetTrackedObject(this);
    // Set just while forgetObject() runs, so that nothing is placed in this timeline meanwhile.
    owner.displayList.destroyedTimeline = timeline;
    owner.forgetObject(this);
    owner.displayList.destroyedTimeline = nullptr;
    releaseTimeline();
    releaseMemory();
    if ((flags & kOwnsCharacter) && character) delete character;

    character = nullptr;
    flags = 0;
    name = Ork1Atom::undefined();
    forgetChildNames(*this);
    forgetFirstName(*this);
    childIndex = nullptr;
    childCount = childCapacity = 0;
    ork2Link = nullptr;
    // A clip that still waits for its handlers stays behind alone.
    for (DisplayObject* child = firstChild; child;) {
        // Read before the links are cut, or the rest of the list would be out of reach.
        DisplayObject* next = child->nextSibling;
        child->parent = child->nextSibling = nullptr;
        child = next;
    }
    // The parent's list isn't mended here. The object must have been unlinked from it before, or
    // the siblings after it would be cut off.
    parent = nextSibling = firstChild = nullptr;
}
