#include <algorithm>

#include "display/bitmap_cache.h"
#include "display/display_hooks.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/calls/bitmap.h"
#include "player/core/player.h"
#include "player/movie/timeline_thread.h"

// --- Finding and inserting

// Whether the search for a depth may begin behind `object`. What the second script machine has added stands
// anywhere.
static bool standsBefore(const DisplayObject* object, const DisplayObject* parent, int32_t depth) {
    return object && object->parent == parent && object->depth < depth &&
           object->depth != DisplayObject::kScriptListDepth;
}

// The last child of the index that does. The index may be out of date.
static DisplayObject* indexedBefore(const DisplayObject* parent, int32_t depth) {
    constexpr int kTries = 32;
    DisplayObject** begin = parent->childIndex;
    DisplayObject** found = std::lower_bound(begin, begin + parent->childCount, depth,
                                             [](const DisplayObject* o, int32_t d) { return o->depth < d; });
    for (int i = 0; i < kTries && found != begin; ++i) {
        if (standsBefore(*--found, parent, depth)) return *found;
    }
    return nullptr;
}

Member<DisplayObject>* DisplayList::findDepth(DisplayObject* parent, int32_t depth) {
    constexpr int kFar = 32;
    // Timelines place, move and remove in the order of depths.
    DisplayObject* before = standsBefore(lastFound, parent, depth) ? lastFound.get() : nullptr;
    Member<DisplayObject>* link = before ? &before->nextSibling : &parent->firstChild;
    int steps = 0;
    while (*link && (*link)->depth < depth) {
        before = *link;
        if (++steps == kFar) {
            DisplayObject* nearer = indexedBefore(parent, depth);
            if (nearer && nearer->depth > before->depth) before = nearer;
        }
        link = &before->nextSibling;
    }
    if (steps > 4 * kFar) parent->rebuildChildIndex();
    lastFound = before;
    return link;
}

Member<DisplayObject>* DisplayList::findChild(DisplayObject* parent, const DisplayObject* child) {
    Member<DisplayObject>* link = findDepth(parent, child->depth);
    while (*link && *link != child) link = &(*link)->nextSibling;
    return link;
}

void DisplayList::insertChild(DisplayObject* parent, DisplayObject* child) {
    if (!parent) return;
    Member<DisplayObject>* link = findDepth(parent, child->depth);
    child->parent = parent;
    child->nextSibling = *link;
    *link = child;
    parent->flags |= DisplayObject::kChildrenChanged;
}

// --- The first script machine's way

void DisplayList::swapDepths(DisplayObject* parentA, int32_t depthA, DisplayObject* parentB, int32_t depthB) {
    if (!parentA || !parentB || depthA == depthB) return;
    auto take = [&](DisplayObject* parent, int32_t depth) -> DisplayObject* {
        Member<DisplayObject>* link = findDepth(parent, depth);
        DisplayObject* child = *link;
        if (!child || child->depth != depth) return nullptr;
        child->invalidate();
        child->invalidateMasked();
        child->flags |= DisplayObject::kScriptControlled | DisplayObject::kRepaintCacheArea;
        *link = child->nextSibling;
        parent->flags |= DisplayObject::kChildrenChanged;
        return child;
    };
    auto put = [&](DisplayObject* child, DisplayObject* parent, int32_t depth) {
        child->depth = depth;
        if (child->hasOwnTimeline()) child->timeline->depth = depth;
        insertChild(parent, child);
        child->invalidateMasked();
    };
    DisplayObject* a = take(parentA, depthA);
    if (!a) return;
    if (DisplayObject* b = take(parentB, depthB)) put(b, parentA, depthA);
    put(a, parentB, depthB);
}

// --- The second script machine's way

void DisplayObject::rebuildChildIndex() {
    childCount = 0;
    for (DisplayObject* child = firstChild; child; child = child->nextSibling) {
        if (!appendToChildIndex(child)) break;
    }
    for (uint32_t i = childCount; i < childCapacity; ++i) childIndex[i] = nullptr;
    flags &= ~kChildrenChanged;
}

bool DisplayObject::appendToChildIndex(DisplayObject* child) {
    if (childCount == childCapacity) {
        const uint32_t capacity = !childCapacity       ? 2
                                  : childCapacity < 16 ? childCapacity * 2
                                                       : childCapacity * 3 / 2;
        auto** grown =
            static_cast<DisplayObject**>(GC::of(this)->calloc(capacity, sizeof *childIndex, GC::record));
        if (!grown) return false;
        for (uint32_t i = 0; i < childCount; ++i) GC::writeBarrier(&grown[i], childIndex[i]);
        GC::writeBarrier(&childIndex, grown);
        childCapacity = capacity;
    }
    GC::writeBarrier(&childIndex[childCount++], child);
    return true;
}

void DisplayObject::removeChild(DisplayObject* child, bool dispatchEvents) {
    if (!child || child->parent != this) return;
    DisplayList& list = player().displayList;
    if (child->hasFlag(kRemovalByScript)) {
        if (displayHooks.nestedRemoval) displayHooks.nestedRemoval(player());
        return;
    }
    if (dispatchEvents && child->ork2Object() && displayHooks.removedFromParent) {
        child->flags |= kRemovalByScript;
        displayHooks.removedFromParent(*child);
        child->flags &= ~kRemovalByScript;
        if (child->parent != this) return;
    }
    Member<DisplayObject>* link = list.findChild(this, child);
    if (!*link) return;
    child->invalidate();
    child->invalidateDrawnTree();
    child->freeRenderCacheTree();  // drawn for this place
    if (DisplayObject* focused = player().focus.object; focused && focused->isSelfOrDescendantOf(child)) {
        list.invalidateFocusRect(focused);
        list.focusRect.setEmpty();
        player().focus.rectShown = false;
    }
    if (list.lastFound == child) list.lastFound = nullptr;
    *link = child->nextSibling;
    child->flags |= kScriptControlled;
    child->depth = kScriptListDepth;
    child->parent = child->nextSibling = nullptr;
    flags |= kChildrenChanged;
}

void DisplayObject::addChildAt(DisplayObject* child, uint32_t index) {
    if (!child) return;
    if (isSelfOrDescendantOf(child)) return;
    DisplayList& list = player().displayList;
    const bool changesParent = child->parent != this;
    if (child->parent) {
        if (changesParent && child->ork2Object() && displayHooks.removedFromParent) {
            displayHooks.removedFromParent(*child);
        }
        // The listeners may have changed everything.
        if (isSelfOrDescendantOf(child)) return;
        DisplayObject* old = child->parent;
        if (old) {
            Member<DisplayObject>* link = list.findChild(old, child);
            if (!*link) return;
            if (list.lastFound == child) list.lastFound = nullptr;
            child->invalidate();  // also for the pictures that it leaves
            child->invalidateDrawnTree();
            *link = child->nextSibling;
            child->parent = child->nextSibling = nullptr;
            old->flags |= kChildrenChanged;
        }
    } else {
        child->invalidateDrawnTree();  // masks in it may cover something on the stage
    }

    Member<DisplayObject>* link = &firstChild;
    const bool indexIsFresh = !hasFlag(kChildrenChanged) && childIndex;
    if (indexIsFresh && index > 0 && childCount > 0) {
        link = &childIndex[std::min(index, childCount) - 1]->nextSibling;
    } else {
        for (; index > 0 && *link; --index) link = &(*link)->nextSibling;
    }
    child->parent = this;
    child->nextSibling = *link;
    child->depth = kScriptListDepth;
    child->flags |= kScriptControlled | kRepaintCacheArea;
    *link = child;
    if (child->nextSibling || !indexIsFresh || !appendToChildIndex(child)) flags |= kChildrenChanged;

    child->setRenderContext(cacheOwner());
    if (child->has3DTransform()) bitmap_calls::movedInSpace(*child);
    child->invalidate();
    child->invalidateMasked();
    flags |= kDescendantChanged;
    if (changesParent && child->ork2Object() && displayHooks.addedToParent)
        displayHooks.addedToParent(*child);
}
