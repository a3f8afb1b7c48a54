#include "display/action_queue.h"
#include "display/child_list.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/render_context.h"
#include "display/page_view.h"
#include "player/calls/api.h"
#include "player/calls/bitmap.h"
#include "player/calls/debug.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/timeline.h"

// How objects leave the stage.
//
// A clip of the first script machine may have handlers that want to see it go. It then stays, below all other
// depths so that the timeline can use its own again, until they have run. Objects of the second machine only
// leave their parent: scripts may still use them.

static bool hasUnloadHandlers(const DisplayObject& object) {  // or may have
    return object.isClip() && object.hasOwnTimeline() && !object.isOrk2Content();
}

static void notifyRemoved(DisplayObject& object) {
    const bool told =
        object.isClip() || object.isTextField() || (object.character && object.character->kind == kStageKind);
    if (told) debug_calls::clipRemoved(object);
}

static void takeOut(DisplayList& list, Member<DisplayObject>* link) {
    DisplayObject* child = *link;
    if (child->parent) invalidateBehind(*child);
    child->invalidateDrawnArea();
    child->markAncestorsChanged();
    if (child->renderContext) child->renderContext->contentStale = true;
    list.treeChanged = true;
    if (list.lastFound.get() == child) list.lastFound = {};
    *link = child->nextSibling;
    child->nextSibling = nullptr;
    if (child->parent) removeFromChildIndex(*child);
}

// Takes the child out of the list for good.
void DisplayList::removeNow(Member<DisplayObject>* link, Leaving how) {
    DisplayObject* child = *link;
    DisplayObject* container = child->parent;
    // What scripts of the first machine have loaded ends with its place: they cannot bring it back.
    const bool isMovie =
        child->hasFlag(DisplayObject::kLoadedMovieRoot) || child->hasFlag(DisplayObject::kLevelRoot);
    const bool isGuestOfFirstMachine =
        isMovie && container && (container == stageRoot || !container->isOrk2Content());
    notifyRemoved(*child);
    takeOut(*this, link);
    if (container && container->ext->textField) text_calls::forgetInlineObject(*container, *child);

    if (!child->isOrk2Content() || isGuestOfFirstMachine || PageView::isOnlyShown(*child)) {
        child->destroyChildren();
        return child->dispose();
    }
    child->invalidateDrawnTree();
    const bool hadFocus = hideFocusIn(*child);
    forgetTrackedObject(child);
    child->freeRenderCacheTree();
    api_calls::removedByTimeline(*child, how == Leaving::kInJumpBack);
    child->parent = nullptr;
    if (hadFocus) dropKeyButton();
    if (container && child->has3DTransform() && container->has3DTransform())
        bitmap_calls::leftPlaceInSpace(*container);
}

// Queues the handlers of the clip and of what is in it that want to see it go. True: there are some.
bool DisplayList::queueUnload(DisplayObject* clip) {
    Timeline* timeline = clip->timeline;
    if (timeline->state & Timeline::kUnloadSent) return true;  // it waits already
    ActionQueue* main = actions.actionQueues[Ork1Actions::kMainQueue];
    const bool handlersRun = !main->closed;
    bool queued = handlersRun && clip->removeAllChildren();
    if (handlersRun && timeline->dispatchClipEvent(kUnloadEvent)) queued = true;
    timeline->state |= Timeline::kUnloadSent;
    if (!queued) return false;  // it goes at once, with all that it has queued
    main->neutralizeTimeline(timeline);
    actions.actionQueues[Ork1Actions::kDeferredQueue]->neutralizeTimeline(timeline);
    removalsPending = true;
    return true;
}

bool DisplayList::unlinkChild(Member<DisplayObject>* link, Leaving how) {
    DisplayObject* child = *link;
    const PageView* const page = PageView::of(child->parent);
    if (page && page->keeps(*child)) {
        takeOut(*this, link);
        if (!child->isOrk2Content() && child->ext->maskLink) child->setMask(nullptr);
        child->flags &= ~DisplayObject::kBeingRemoved;  // it comes back
        return true;
    }
    if (!inRemovalPass && !PageView::isOnlyShown(*child) && hasUnloadHandlers(*child)) {
        // One whose parent goes waits at its own depth, which that parent's timeline may still want.
        if (child->depth < 0 && (child->timeline->state & Timeline::kUnloadSent)) return false;
        if (queueUnload(child)) {
            if (lastFound.get() == child) lastFound = {};
            *link = child->nextSibling;
            removeFromChildIndex(*child);
            child->depth = ~child->depth;
            insertChild(child->parent, child);
            return false;
        }
    }
    removeNow(link, how);
    return true;
}

void DisplayList::processDeferredRemovals() {
    if (!removalsPending || !actions.actionQueues[Ork1Actions::kMainQueue]->isEmpty()) return;
    removalsPending = false;
    inRemovalPass = true;
    SafeList<Timeline>::Iterator all(timelines);
    while (Timeline* timeline = all.next()) {
        DisplayObject* object = timeline->displayObject;
        if (!object || !(timeline->state & Timeline::kUnloadSent) || object->isOrk2Content()) continue;
        Member<DisplayObject> alone = object;  // what was around it has gone before it
        Member<DisplayObject>* link = object->parent ? findChild(object->parent, object) : &alone;
        if (*link) removeNow(link);
    }
    inRemovalPass = false;
}

// --- Containers

bool DisplayObject::removeChildAtDepth(int32_t wanted, Timeline* onlyWithTimeline) {
    DisplayList& list = player().displayList;
    Member<DisplayObject>* link = onlyWithTimeline ? &firstChild : list.findDepth(this, wanted);
    if (onlyWithTimeline) {
        while (*link && (*link)->timeline != onlyWithTimeline) link = &(*link)->nextSibling;
    }
    DisplayObject* child = *link;
    if (!child || child->depth != wanted || child->hasFlag(kBeingRemoved)) return false;
    child->flags |= kBeingRemoved;
    if (list.unlinkChild(link)) return true;
    child->flags &= ~kBeingRemoved;
    return false;
}

// Deepest first and without recursion: scripts can nest clips as deeply as they like.
void DisplayObject::destroyChildren() {
    DisplayObject* object = this;
    while (firstChild) {
        if (object->firstChild) {
            object = object->firstChild;
            continue;
        }
        DisplayObject* container = object->parent;
        container->flags |= kChildrenChanged;
        container->firstChild = object->nextSibling;
        object->invalidateDrawnArea();
        object->dispose();
        object = container;
    }
}

bool DisplayObject::removeAllChildren() {
    if (player().stackExhausted()) return false;
    DisplayList& list = player().displayList;
    bool anyWaits = false;
    Member<DisplayObject>* link = &firstChild;
    while (DisplayObject* child = *link) {
        const bool clip = hasUnloadHandlers(*child);
        const bool waits = clip ? list.queueUnload(child) : child->removeAllChildren();
        anyWaits |= waits;
        if (waits && (clip || child->isTextField())) {
            if (child->hasOwnTimeline()) child->timeline->state |= Timeline::kUnloadSent;
            link = &child->nextSibling;
        } else {
            if (list.lastFound.get() == child) list.lastFound = {};
            *link = child->nextSibling;
            flags |= kChildrenChanged;
            notifyRemoved(*child);
            child->invalidateDrawnArea();
            child->dispose();
        }
    }
    return anyWaits;
}
