#include <string_view>
#include <utility>
#include <vector>

#include "display/bitmap_cache.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/same_character.h"
#include "display/tree_walk.h"
#include "player/calls/debug.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/timeline.h"

// A timeline cannot undo what its tags have done. When it goes back it therefore runs from the first frame on
// into an empty child list, and that list is then merged with the old one: old objects that the new frame has
// as well keep what scripts did to them.
//
// No script runs before the new list is complete. Constructors and handlers may change it as they like, and
// move the timeline again.

void DisplayList::beginSeekRebuild(DisplayObject* clip) {
    seekTarget = clip;
    lastFound = {};
    if (!clip) return;
    seekRelayoutText = false;
    seekSavedChildren = clip->firstChild;
    clip->firstChild = nullptr;
    clip->childCount = 0;  // the index knows only old ones
    clip->flags |= DisplayObject::kChildrenChanged;
}

// --- What stays

static bool sameMatrix(const Matrix& a, const Matrix& b) {
    if (a.isFloat || b.isFloat) return a.nearlyEqualFloat(b, 0);
    return a.a == b.a && a.b == b.b && a.c == b.c && a.d == b.d && a.tx == b.tx && a.ty == b.ty;
}

// The same code, wherever in the movie it stands.
static bool sameActions(const ClipActions* a, const ClipActions* b) {
    if (!a || !b) return a == b;
    const auto bytes = [](const ClipActionRun* run) {
        return run ? std::string_view(reinterpret_cast<const char*>(run->records), run->recordsLength)
                   : std::string_view();
    };
    return bytes(a->firstRun) == bytes(b->firstRun);  // a placement has one run
}

// Instances of one symbol are told apart by what the author gave each of them.
static bool isSameInstance(const DisplayObject& a, const DisplayObject& b) {
    const auto actionsOf = [](const DisplayObject& object) {
        return object.hasOwnTimeline() ? object.timeline->clipActions.get() : nullptr;
    };
    return firstName(a) == firstName(b) && sameActions(actionsOf(a), actionsOf(b));
}

// Whether the old object takes the place of the one that was built anew. It then looks like that.
bool DisplayList::staysInPlaceOf(DisplayObject& old, DisplayObject& rebuilt) {
    if (!isSameInstance(old, rebuilt)) return false;
    if (old.ext->ratio != rebuilt.ext->ratio) return false;
    if ((old.flags ^ rebuilt.flags) & DisplayObject::kPlacedByScript) return false;
    const bool moved = !sameMatrix(old.matrix, rebuilt.matrix) ||
                       !old.ext->colorTransform.equals(rebuilt.ext->colorTransform);
    if (isSameCharacter(old.character, rebuilt.character) && old.ext->clipDepth == rebuilt.ext->clipDepth) {
        if (moved && !old.hasOwnTimeline()) return false;
    } else {
        // A movie that was loaded into the clip stays in it.
        const bool sameClip =
            old.character == rebuilt.character || old.hasFlag(DisplayObject::kLoadedMovieRoot);
        if (!old.isClip() || !rebuilt.isClip() || !sameClip) return false;
        old.invalidateDrawnArea();
        old.invalidate();
    }

    if (moved && !old.hasFlag(DisplayObject::kScriptControlled)) {
        old.matrix = rebuilt.matrix;
        old.decomposeMatrix();
        old.invalidate();
    }
    old.takeFromRebuilt(rebuilt);
    for (TrackedButton* button : {&mouseButton, &keyButton}) {
        if (button->object && button->object->get() == &rebuilt) button->object = GC::getWeakRef(&old);
    }
    return true;
}

// --- Merging

namespace {

// The old and the new children of a clip, both in the order of their depths.
struct Merge {
    Member<DisplayObject>* old;
    Member<DisplayObject>* cursor;        // in the new list
    Member<DisplayObject>* lastToRemove;  // end of the list of old objects that go

    DisplayObject* takeOld() {
        DisplayObject* object = *old;
        *old = object->nextSibling;
        return object;
    }
    void keepOld() {
        DisplayObject* object = takeOld();
        object->nextSibling = *cursor;
        *cursor = object;
    }
    void removeOld() {
        (*old)->invalidateMasked();  // while they still follow it
        DisplayObject* object = takeOld();
        object->nextSibling = nullptr;
        *lastToRemove = object;
        lastToRemove = &object->nextSibling;
    }
    void advance() { cursor = &(*cursor)->nextSibling; }
};

struct Listed {
    DisplayObject* child;
    size_t masks;  // that cover it
};

// What scripts have listed. A mask covers it up to the first sibling that lies too high, which may come or
// go; it stays itself, in its order.
std::vector<Listed> listedByScripts(DisplayObject* first) {
    std::vector<Listed> all;
    std::vector<int32_t> open;  // up to where the masks around cover
    for (DisplayObject* o = first; o; o = o->nextSibling) {
        while (!open.empty() && o->depth > open.back()) open.pop_back();
        if (o->depth == DisplayObject::kScriptListDepth) all.push_back({o, open.size()});
        if (o->ext->clipDepth && !o->hasFlag(DisplayObject::kIsMask)) open.push_back(o->ext->clipDepth);
    }
    return all;
}

// On no stage the first change tells all masks, see DisplayObject::markAncestorsChanged(). Those in the old
// list were out of its reach.
void tellMasksOffStage(DisplayObject& clip, const DisplayObject* stageRoot) {
    if (clip.isSelfOrDescendantOf(stageRoot)) return;
    for (DisplayObject* inner = clip.firstChild; inner; inner = inner->nextInTree(&clip)) {
        if (inner->hasFlag(DisplayObject::kIsMask)) inner->markAncestorsChanged();
    }
}

}  // namespace

DisplayObject* DisplayList::finishSeekRebuild() {
    DisplayObject* clip = seekTarget;
    if (!clip) return nullptr;
    constexpr uint32_t kFirstScriptDepth = 16384;  // negative depths count as high ones, too
    const bool legacy = clip->movieVersion() <= 9;

    Member<DisplayObject> old = seekSavedChildren, toRemove;
    seekSavedChildren = nullptr;
    const std::vector<Listed> listedBefore = listedByScripts(old);
    Merge merge{&old, &clip->firstChild, &toRemove};
    bool insertBefore = true;  // where the next object that scripts have listed goes
    while (DisplayObject* o = old) {
        DisplayObject* rebuilt = *merge.cursor;
        if (o->depth == DisplayObject::kScriptListDepth && rebuilt) {
            if (!insertBefore) merge.advance();
            merge.keepOld();
            insertBefore = false;
        } else if (!rebuilt || o->depth < rebuilt->depth) {
            if (legacy) insertBefore = false;
            if (static_cast<uint32_t>(o->depth) >= kFirstScriptDepth) {
                merge.keepOld();
                insertBefore = false;
            } else {
                merge.removeOld();
                if (!legacy) insertBefore = true;
            }
        } else if (o->depth > rebuilt->depth) {
            merge.advance();
            insertBefore = false;
        } else if (staysInPlaceOf(*o, *rebuilt)) {
            *merge.cursor = rebuilt->nextSibling;
            rebuilt->nextSibling = nullptr;
            rebuilt->destroyChildren();
            rebuilt->dispose();
            merge.keepOld();
            insertBefore = false;
        } else {
            merge.advance();
            const bool isWaiting = o->depth < 0 && isLeaving(*o);  // its handlers still want to see it go
            isWaiting ? merge.keepOld() : merge.removeOld();
            insertBefore = false;
        }
    }
    clip->flags |= DisplayObject::kChildrenChanged;
    lastFound = {};
    seekTarget = nullptr;
    const std::vector<Listed> listedNow = listedByScripts(clip->firstChild);
    for (size_t i = 0; i < listedNow.size(); ++i) {
        if (i >= listedBefore.size() || listedNow[i].masks != listedBefore[i].masks)
            listedNow[i].child->invalidate();
    }
    tellMasksOffStage(*clip, stageRoot);

    for (DisplayObject* o = toRemove; o; o = o->nextSibling)
        if (o->wasRenderedThroughCache()) o->ext->bitmapCache->releaseSurfaces();
    return toRemove;
}

void DisplayList::leaveAfterSeek(DisplayObject& clip, DisplayObject* first) {
    const bool relayouts = std::exchange(seekRelayoutText, false);
    // Handlers of the second machine run at once, and may need what is new.
    const bool newOnesFirst = clip.isOrk2Content();
    if (newOnesFirst) initNewObjects(&clip);
    for (Member<DisplayObject> left = first; left;) unlinkChild(&left, Leaving::kInJumpBack);
    if (!newOnesFirst) initNewObjects(&clip);
    if (!relayouts) return;
    const auto isField = [](const DisplayObject& o) { return o.isTextField(); };
    forEachThatStays(clip, isField, text_calls::layOut);
}

static bool awaitsInit(const DisplayObject& object) {
    if (!object.character || object.character->kind == kStageKind) return false;
    if (object.isOrk2Content()) return !object.ork2Object();
    return object.hasOwnTimeline() && !object.hasFlag(DisplayObject::kInitialized);
}

void DisplayList::initNewObjects(DisplayObject* clip) {
    const auto isNew = [=](const DisplayObject& o) { return &o != clip && awaitsInit(o); };
    forEachThatStays(*clip, isNew, [this](DisplayObject& o) {
        initPlacedObject(&o);
        if (o.isClip()) debug_calls::clipPlaced(o);
    });
}
