#include <algorithm>
#include <cstring>

#include "display/child_list.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/mask_way.h"
#include "player/calls/api.h"
#include "player/calls/bitmap.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/timeline.h"

// --- Finding and inserting

static bool isBelow(const DisplayObject* child, int32_t depth) {
    return child->depth < depth;
}

// Whether the search for a depth may begin behind `object`. What the second script machine has added stands
// anywhere.
static bool standsBefore(const DisplayObject* object, const DisplayObject* parent, int32_t depth) {
    return object && object->parent == parent && object->depth < depth &&
           object->depth != DisplayObject::kScriptListDepth;
}

// The last child of an index that is up to date that does.
static DisplayObject* indexedBefore(const DisplayObject* parent, int32_t depth) {
    constexpr int kTries = 32;
    DisplayObject** begin = parent->childIndex;
    DisplayObject** found = std::lower_bound(begin, begin + parent->childCount, depth, isBelow);
    for (int i = 0; i < kTries && found != begin; ++i) {
        if (standsBefore(*--found, parent, depth)) return *found;
    }
    return nullptr;
}

Member<DisplayObject>* DisplayList::findDepth(DisplayObject* parent, int32_t depth) {
    // So many steps along the list cost as much as a search in its index, and as building it.
    constexpr int kNear = 8, kFar = 32;
    // Timelines place, move and remove in the order of depths.
    DisplayObject* before = standsBefore(lastFound.get(), parent, depth) ? lastFound.get() : nullptr;
    Member<DisplayObject>* link = before ? &before->nextSibling : &parent->firstChild;
    for (int steps = 0; *link && (*link)->depth < depth; link = &before->nextSibling) {
        before = *link;
        ++steps;
        if (steps == kFar && parent->hasFlag(DisplayObject::kChildrenChanged)) {
            parent->rebuildChildIndex();
        } else if (steps != kNear || parent->hasFlag(DisplayObject::kChildrenChanged)) {
            continue;
        }
        DisplayObject* nearer = indexedBefore(parent, depth);
        if (nearer && nearer->depth > before->depth) before = nearer;
    }
    lastFound.set(before);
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
    addToChildIndex(*child);
}

// --- The index of a container's children

// Makes room for one more.
static bool growChildIndex(DisplayObject& parent) {
    if (parent.childCount < parent.childCapacity) return true;
    const uint32_t old = parent.childCapacity;
    const uint32_t capacity = !old ? 2 : old < 16 ? old * 2 : old * 3 / 2;
    auto** grown = static_cast<DisplayObject**>(
        GC::of(&parent)->calloc(capacity, sizeof *parent.childIndex, GC::kRecord));
    if (!grown) return false;
    for (uint32_t i = 0; i < parent.childCount; ++i) GC::writeBarrier(&grown[i], parent.childIndex[i]);
    GC::writeBarrier(&parent.childIndex, grown);
    parent.childCapacity = capacity;
    return true;
}

// Where the child stands in an index that is up to date; its end: nowhere. Only what the second script
// machine has added is not found by its depth.
static uint32_t placeInIndex(const DisplayObject& parent, const DisplayObject& child) {
    DisplayObject** const begin = parent.childIndex;
    DisplayObject** const end = begin + parent.childCount;
    DisplayObject** const found = std::lower_bound(begin, end, child.depth, isBelow);
    if (found != end && *found == &child) return static_cast<uint32_t>(found - begin);
    return static_cast<uint32_t>(std::find(begin, end, &child) - begin);
}

static void moveInIndex(DisplayObject& parent, uint32_t from, uint32_t to, uint32_t count) {
    std::memmove(parent.childIndex + to, parent.childIndex + from, count * sizeof *parent.childIndex);
}

void addToChildIndex(DisplayObject& child) {
    DisplayObject& parent = *child.parent;
    if (parent.hasFlag(DisplayObject::kChildrenChanged)) return;
    if (!parent.childIndex || !growChildIndex(parent)) {
        parent.flags |= DisplayObject::kChildrenChanged;
        return;
    }
    const uint32_t index = child.nextSibling ? placeInIndex(parent, *child.nextSibling) : parent.childCount;
    moveInIndex(parent, index, index + 1, parent.childCount++ - index);
    GC::writeBarrier(&parent.childIndex[index], &child);
    addToChildNames(child);
}

void removeFromChildIndex(DisplayObject& child) {
    DisplayObject& parent = *child.parent;
    if (parent.hasFlag(DisplayObject::kChildrenChanged)) return;
    const uint32_t index = placeInIndex(parent, child);
    if (index == parent.childCount) return;  // a timeline that goes back has taken it out already
    removeFromChildNames(child);
    moveInIndex(parent, index + 1, index, --parent.childCount - index);
    parent.childIndex[parent.childCount] = nullptr;
}

void invalidateBehind(DisplayObject& child) {
    auto isLower = [&child](const DisplayObject* next) { return next && next->depth < child.depth; };
    if (!isLower(child.nextSibling)) return;
    const DisplayObject* mask = child.parent->firstChild;
    while (mask && mask != &child && (!mask->ext->clipDepth || mask->ext->clipDepth >= child.depth))
        mask = mask->nextSibling;
    if (!mask || mask == &child) return;
    for (DisplayObject* next = child.nextSibling; isLower(next); next = next->nextSibling) next->invalidate();
}

// --- The first script machine's way

static void setDepth(DisplayObject& object, int32_t depth) {
    const int64_t way = int64_t{depth} - object.depth;
    object.depth = depth;
    if (object.hasOwnTimeline()) object.timeline->depth = depth;
    if (!object.character || object.character->kind != kButtonKind) return;
    // The depths of what a button shows count from its own. Those below zero wait for their removal.
    for (DisplayObject* shown = object.firstChild; shown; shown = shown->nextSibling) {
        if (shown->depth >= 0) setDepth(*shown, saturateToInt32(shown->depth + way));
    }
}

void DisplayList::swapDepths(DisplayObject* parentA, int32_t depthA, DisplayObject* parentB, int32_t depthB) {
    if (!parentA || !parentB || depthA == depthB) return;
    const uint32_t change = parentA == parentB ? DisplayObject::kMoved : DisplayObject::kChanged;
    auto take = [&](DisplayObject* parent, int32_t depth) -> DisplayObject* {
        Member<DisplayObject>* link = findDepth(parent, depth);
        DisplayObject* child = *link;
        if (!child || child->depth != depth) return nullptr;
        child->invalidate(change);
        child->invalidateMasked();
        invalidateBehind(*child);
        child->flags |= DisplayObject::kScriptControlled | DisplayObject::kRepaintCacheArea;
        *link = child->nextSibling;
        removeFromChildIndex(*child);
        return child;
    };
    auto put = [&](DisplayObject* child, DisplayObject* parent, int32_t depth) {
        setDepth(*child, depth);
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
    forgetChildNames(*this);
    childCount = 0;
    for (DisplayObject* child = firstChild; child; child = child->nextSibling) {
        if (!appendToChildIndex(child)) break;
    }
    for (uint32_t i = childCount; i < childCapacity; ++i) childIndex[i] = nullptr;
    flags &= ~kChildrenChanged;
}

bool DisplayObject::appendToChildIndex(DisplayObject* child) {
    if (!growChildIndex(*this)) return false;
    GC::writeBarrier(&childIndex[childCount++], child);
    return true;
}

// From both ends, where scripts mostly work.
std::optional<uint32_t> DisplayObject::indexOfChild(const DisplayObject* child) {
    if (!child || child->parent != this) return {};
    if (hasFlag(kChildrenChanged)) rebuildChildIndex();
    for (uint32_t low = 0, high = childCount; low < high; ++low) {
        if (childIndex[low] == child) return low;
        if (childIndex[--high] == child) return high;
    }
    return {};
}

// False for a child that a timeline is just removing: it has left the list already.
bool DisplayObject::unlinkByIndex(DisplayObject* child) {
    const std::optional<uint32_t> index = indexOfChild(child);
    if (!index) return false;
    DisplayList& list = player().displayList;
    if (list.lastFound.get() == child) list.lastFound = {};
    invalidateBehind(*child);
    removeFromChildNames(*child);
    (*index ? childIndex[*index - 1]->nextSibling : firstChild) = child->nextSibling;
    child->parent = child->nextSibling = nullptr;
    std::memmove(childIndex + *index, childIndex + *index + 1, (--childCount - *index) * sizeof child);
    childIndex[childCount] = nullptr;
    return true;
}

static bool masksOutside(const DisplayObject& object, const DisplayObject& tree) {
    return object.hasFlag(DisplayObject::kIsMask) && !object.ext->maskLink->isSelfOrDescendantOf(&tree);
}

// Where the child was last drawn, with all that is in it, also for the pictures that it leaves. It takes its
// own along as they are.
static void markTakingPictures(DisplayObject& child) {
    for (DisplayObject* object = &child; object; object = object->nextInTree(&child)) {
        if (object->renderContext == child.renderContext || masksOutside(*object, child))
            object->invalidateDrawnArea();
    }
}

// For a child that brings them back.
static void markMaskedOutside(DisplayObject& child) {
    for (DisplayObject* object = &child; object; object = object->nextInTree(&child)) {
        if (masksOutside(*object, child)) object->ext->maskLink->invalidate();
    }
}

void announceRemoval(DisplayObject& child) {
    if (!child.ork2Object()) return;
    child.flags |= DisplayObject::kRemovalByScript;
    api_calls::removedFromParent(child);
    child.flags &= ~DisplayObject::kRemovalByScript;
}

void DisplayObject::removeChild(DisplayObject* child, bool dispatchEvents) {
    if (!child || child->parent != this) return;
    if (dispatchEvents) announceRemoval(*child);
    if (child->parent != this) return;
    DisplayList& list = player().displayList;
    const bool hadFocus = list.hideFocusIn(*child);
    child->invalidate(kMoved);
    markTakingPictures(*child);
    if (!unlinkByIndex(child)) return;
    child->freeRenderCacheTree();  // drawn for this place
    child->flags |= kScriptControlled;
    child->depth = kScriptListDepth;
    if (hadFocus) list.dropKeyButton();
    if (child->has3DTransform() && has3DTransform()) bitmap_calls::leftPlaceInSpace(*this);
}

void DisplayObject::addChildAt(DisplayObject* child, uint32_t index) {
    if (!child || isSelfOrDescendantOf(child)) return;
    const bool announces = child->parent != this && child->ork2Object();
    if (child->parent && announces) {
        api_calls::removedFromParent(*child);
        if (isSelfOrDescendantOf(child)) return;  // the listeners may have changed everything
    }
    // Those who sort by depth put each child where it stands, or among the same neighbours: what is in it
    // stays as it is.
    const bool stays = child->parent == this;
    if (stays && child->depth == kScriptListDepth && indexOfChild(child) == index) return;

    // Others take all children out first. A text may come back between two pixels, and is drawn for these.
    const bool returns = !child->parent && child->renderContext == cacheOwner() && !child->isTextField();

    player().resetFocusIfInside(child);  // the frame leaves one picture and comes into another
    DisplayObject* const left = stays ? nullptr : child->parent.get();
    if (!child->parent) {
        // Masks in it may cover something on the stage.
        returns ? markMaskedOutside(*child) : child->invalidateDrawnTree();
    } else {
        if (stays) {
            child->invalidate(kMoved);
            child->invalidateMasked();
        } else {
            child->invalidate();
            child->invalidateDrawnTree();
        }
        if (!child->parent->unlinkByIndex(child)) return;
    }

    if (hasFlag(kChildrenChanged)) rebuildChildIndex();
    index = std::min(index, childCount);
    if (!appendToChildIndex(child)) return;
    std::memmove(childIndex + index + 1, childIndex + index, (childCount - 1 - index) * sizeof child);
    childIndex[index] = child;
    Member<DisplayObject>& link = index ? childIndex[index - 1]->nextSibling : firstChild;
    child->parent = this;
    addToChildNames(*child);
    child->nextSibling = link;
    child->depth = kScriptListDepth;
    child->flags |= kScriptControlled | kRepaintCacheArea;
    link = child;

    child->setRenderContext(cacheOwner());
    const bool wasInSpace = child->has3DTransform();
    if (!stays && (wasInSpace || planeAround(*child))) bitmap_calls::movedInSpace(*child);
    if (left && wasInSpace && left->has3DTransform()) bitmap_calls::leftPlaceInSpace(*left);
    child->invalidate(stays || returns ? kMoved : kChanged);
    child->invalidateMasked();
    flags |= kDescendantChanged;
    player().resetFocusIfInside(child);
    if (announces && child->ork2Object()) api_calls::addedToParent(*child);
}
