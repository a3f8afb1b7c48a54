/*
 * Gives scripts their view of a display object's children: counting, adding, removing, reordering,
 * finding by name or by point. The natives mostly check their arguments and hand over to the
 * Container methods, which work on the native tree behind the script object; the order of children
 * is that of its childIndex. This index can be stale, so numChildren rebuilds it where needed, and
 * childAt relies on that. Arguments are checked before the tree is touched, so a call that throws
 * on them has moved nothing. Access is judged by the creatorContext of the script object
 * concerned.
 */
#include "api/display/container.natives.h"

#include "api/display/construction.h"
#include "api/display/lost_clips.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/objects.h"
#include "api/display/ork1_movie.natives.h"
#include "api/errors/errors.natives.h"
#include "api/events/raise.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "display/hit_test.h"
#include "display/tree_walk.h"
#include "foundation/numbers.h"
#include "player/movie/timeline.h"
#include "security/scoped_context.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {
namespace {

using Container = DisplayObjectContainerObject;

// Drawing, bounds and events recurse through the tree.
constexpr uint32_t kMaxLevels = 1000;

// Counts the object itself too: null gives 0, an object without a parent 1, its child 2.
uint32_t levelOf(const DisplayObject* object) {
    uint32_t level = 0;
    for (; object; object = object->parent) ++level;
    return level;
}

// Levels the subtree takes up, itself included: an object without children gives 1.
uint32_t heightOf(const DisplayObject& object) {
    uint32_t height = 0;
    for (const DisplayObject* child = object.firstChild; child; child = child->nextSibling) {
        height = std::max(height, heightOf(*child));
    }
    return height + 1;
}

DisplayObject& childAt(const Container& container, int32_t index) {
    // The cast lets one comparison refuse negative indices as well: -1 becomes 4294967295. Calling
    // numChildren here also brings childIndex up to date for the read below, and its 0 for a
    // container without a native object means that none is dereferenced.
    if (uint32_t(index) >= container.numChildren())
        container.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    return *container.nativeObject->childIndex[index];
}

int32_t indexOf(const Container& container, const DisplayObjectObject* child) {
    PlayerToplevel::of(&container).checkNullArgument(child, "child");
    const std::optional<uint32_t> index =
        container.nativeObject ? container.nativeObject->indexOfChild(child->nativeObject) : std::nullopt;
    // A container without a native object has no children, so this too ends in "not a child" and
    // callers may use nativeObject once they have an index.
    if (!index) container.toplevel().throwArgumentError(ErrorId::kNotAChild);
    return int32_t(*index);
}

// Null for a child that has no script object yet.
DisplayObjectObject* accessible(NativeCall& call, const DisplayObject* child, const char* operation) {
    DisplayObjectObject* object = DisplayObjectObject::of(child);
    // What counts is who created the child, not who owns the container: code that may use the
    // container can still be refused one of its children.
    if (object) PlayerToplevel::of(call).checkAccess(object->creatorContext, operation);
    return object;
}

void swap(DisplayObject& container, int32_t index1, int32_t index2) {
    // Both are fetched before anything moves, since the first move shifts what lies between. With
    // A B C D and the indices 1 and 3, B goes to 3, giving A C D B, and then D goes to 1, giving A
    // D C B.
    DisplayObject *first = container.childIndex[index1], *second = container.childIndex[index2];
    container.addChildAt(first, uint32_t(index2));
    container.addChildAt(second, uint32_t(index1));
}

// Hands each one to `visit`, from back to front, with whether the caller may have it.
template <class Visit>
void forObjectsUnderPoint(NativeCall& call, const Container& container, ScriptObject* point, Visit visit) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(point, "point");
    SecurityContext& caller = top.currentSecurityContext();
    if (!container.nativeObject) return;
    const PointValue pixels = readPoint(point);
    // Fractions are cut towards zero before the conversion, so 10.9 tests at pixel 10 and -0.5 at
    // pixel 0.
    Point at{pixelsToTwips(std::trunc(pixels.x)), pixelsToTwips(std::trunc(pixels.y))};
    DisplayList& list = top.player().displayList;
    // The point is taken as one on the stage, not in the container's own coordinates, whichever
    // container is asked.
    list.stageMatrix.transformPoint(at, &at);

    // Hits are gathered first and visited when the test is over, so that no visitor runs in the
    // middle of the walk through the tree.
    CollectedList<Member<DisplayObjectObject>> hit(call.gc());
    {
        HitTest test(list, at);
        test.asker = &caller;
        test.onShape = [&](DisplayObject& object) {
            // Shapes whose display object has no script object yet are left out, as there is
            // nothing to hand to the caller.
            if (DisplayObjectObject* found = DisplayObjectObject::of(&object)) hit.add(found);
        };
        test.findShape(*container.nativeObject);
    }
    // A refusal is an ordinary answer here, not a failed operation, so no warnings are wanted
    // while the hits are asked about.
    const ScopedSecurityWarnings quiet(top.player(), false);
    for (DisplayObjectObject* object : hit) {
        SecurityContext* owner = object->creatorContext;
        visit(*object, owner == &caller || caller.checkAccess(owner) == AccessStatus::kAllowed);
    }
}

}  // namespace

// Null where the object has no script object, and where that is not a container.
Container* Container::of(const DisplayObject* object) {
    DisplayObjectObject* any = DisplayObjectObject::of(object);
    return any ? PlayerToplevel::of(any).as<Container>(any->atom(), DisplayObjectContainerNatives::kClass)
               : nullptr;
}

uint32_t Container::numChildren() const {
    if (!nativeObject) return 0;
    // Changes to the children only set a flag; the index is rebuilt at the next count. Whoever
    // reads childIndex directly needs this to have happened first.
    if (nativeObject->hasFlag(DisplayObject::kChildrenChanged)) nativeObject->rebuildChildIndex();
    // The player's own levels lie above all that scripts can see and place.
    uint32_t count = nativeObject->childCount;
    while (count && nativeObject->childIndex[count - 1]->depth > Player::kLastMovieLevel) --count;
    return count;
}

// Moves a child that is already in here, and takes any other from where it was. Without an index
// it goes on top. The index counts places as they are once the child itself has been taken out.
void Container::addChildAt(DisplayObjectObject* child, std::optional<int32_t> index) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    top.checkNullArgument(child, "child");
    if (child == this) top.throwArgumentError(ErrorId::kChildOfItself);
    DisplayObject* added = child->nativeObject;
    // From movie version 10 on, content of the first machine stays with the parent it has. Without
    // a parent it can still be added.
    if (added && added->parent && top.player().movieVersion() > 9 &&
        top.vm().isA(child->atom(), ORK1MovieNatives::kClass)) {
        top.throwArgumentError(ErrorId::kOrk1ContentMoved);
    }
    const uint32_t count = numChildren();
    // An index equal to the count is allowed and means on top.
    if (index && uint32_t(*index) > count) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    // Where either side has no native object nothing can be placed, and the call ends without an
    // error; the checks above have still been made.
    if (!nativeObject || !added) return;
    // Putting an object into its own descendant would close a ring of parents, and loops that
    // climb to the top, as levelOf does, would not end.
    if (nativeObject->isSelfOrDescendantOf(added) || child == top.vm().stage) {
        top.throwArgumentError(ErrorId::kChildOfDescendant);
    }
    // A container at level 990 can take a subtree of height 10, but one of 11 would reach 1001 and
    // throws. A child that is only reordered keeps its level and is not measured.
    if (added->parent != nativeObject && levelOf(nativeObject) + heightOf(*added) > kMaxLevels) {
        top.throwError(StackOverflowErrorNatives::kClass, ErrorId::kStackOverflow);
    }
    // A child already in here does not count among the others. With three children, moving one of
    // them to index 3 passes the check above and is cut to 2, the last place.
    const uint32_t others = count - (added->parent == nativeObject);
    nativeObject->addChildAt(added, index ? std::min(uint32_t(*index), others) : others);
}

void Container::removeChild(DisplayObjectObject* child) {
    // As `parent` tells, it is still in here.
    if (child && nativeObject && child->formerParent == nativeObject) {
        // It is out of the child list already and only the reference is left, so forgetting that
        // completes the removal. The search below would not find it and would throw.
        child->formerParent = nullptr;
        return;
    }
    // Called for its errors only: it throws for null and for what is not a child.
    indexOf(*this, child);
    // The flag marks a removal by script that is still under way; a second one from within it is
    // refused.
    if (child->nativeObject->hasFlag(DisplayObject::kRemovalByScript))
        toplevel().throwError(ErrorId::kDispatchRecursion);
    nativeObject->removeChild(child->nativeObject, true);
    // Both are read again after the removal: a child that has found a new parent by then, or has
    // lost its native object, has not left the tree in this sense.
    if (child->nativeObject && !child->nativeObject->parent) leftTree(*child->nativeObject);
}

// Sends the movie clips below this container back to their first frame, apart from those that have
// not moved on since they got there.
void Container::restartMovieClips() {
    if (!nativeObject) return;
    PlayerToplevel& top = PlayerToplevel::of(this);
    const auto clipOf = [&](const DisplayObject& object) {
        const DisplayObjectObject* any = DisplayObjectObject::of(&object);
        return any ? top.as<MovieClipObject>(any->atom(), MovieClipNatives::kClass) : nullptr;
    };
    // What has never left its first frame is there already, and may have been stopped in it.
    const auto hasLeftFirstFrame = [&](const DisplayObject& object) {
        constexpr uint32_t kMovesToFirst = 2;  // it gets its frames, and runs the first
        // The order matters: the timeline may be read only once it is known to be the object's
        // own. With moves at 2 the clip has merely arrived in its first frame and is left alone;
        // from 3 on it is restarted.
        return clipOf(object) && object.hasOwnTimeline() && object.timeline->playhead().moves > kMovesToFirst;
    };
    forEachThatStays(*nativeObject, hasLeftFirstFrame, [&](DisplayObject& object) {
        MovieClipObject& clip = *clipOf(object);
        // Its script runs as in one that comes back from another frame.
        if (!object.timeline->currentFrame && clip.hasFrameScriptAtCurrentFrame()) queueFrameScript(object);
        // Frames count from 0 here. A clip that had come back to frame 0 by itself has had its
        // script queued just above.
        clip.goTo(0, true);
    });
}

void Container::describeMouse(MouseRules* rules) const {
    InteractiveObjectObject::describeMouse(rules);
    rules->children = mouseChildren;
}

// --- Natives

int32_t DisplayObjectContainerNatives::get_numChildren(NativeCall&, Container* self) {
    return int32_t(self->numChildren());
}

DisplayObjectObject* DisplayObjectContainerNatives::addChild(NativeCall&, Container* self,
                                                             DisplayObjectObject* child) {
    self->addChildAt(child);
    return child;
}

DisplayObjectObject* DisplayObjectContainerNatives::addChildAt(NativeCall&, Container* self,
                                                               DisplayObjectObject* child, int32_t index) {
    self->addChildAt(child, index);
    return child;
}

DisplayObjectObject* DisplayObjectContainerNatives::removeChild(NativeCall&, Container* self,
                                                                DisplayObjectObject* child) {
    self->removeChild(child);
    return child;
}

// What the timeline has just placed has no script object yet, but it counts: loops that empty a container
// expect it to go. It then never gets one.
DisplayObjectObject* DisplayObjectContainerNatives::removeChildAt(NativeCall& call, Container* self,
                                                                  int32_t index) {
    constexpr const char* kOperation = "removeChildAt";
    // A bad index throws here, before any question of access.
    DisplayObject& child = childAt(*self, index);
    DisplayObjectObject* const object = accessible(call, &child, kOperation);
    if (object) {
        self->removeChild(object);
    } else {
        // There is no script object whose creator could be asked, so access to the container
        // decides.
        PlayerToplevel::of(call).checkAccess(self->creatorContext, kOperation);
        self->nativeObject->removeChild(&child, false);
        leftTree(child);
    }
    return object;
}

DisplayObjectObject* DisplayObjectContainerNatives::getChildAt(NativeCall& call, Container* self,
                                                               int32_t index) {
    // An index out of range throws, while a child without a script object gives null.
    return accessible(call, &childAt(*self, index), "getChildAt");
}

DisplayObjectObject* DisplayObjectContainerNatives::getChildByName(NativeCall& call, Container* self,
                                                                   String* name) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(name, "name");
    if (!self->nativeObject) return nullptr;
    // The tree keeps its names as those of the first machine, so the string is converted before
    // the search.
    return accessible(call, self->nativeObject->childByName(toInstanceName(top.player(), name)),
                      "getChildByName");
}

int32_t DisplayObjectContainerNatives::getChildIndex(NativeCall&, Container* self,
                                                     DisplayObjectObject* child) {
    return indexOf(*self, child);
}

void DisplayObjectContainerNatives::setChildIndex(NativeCall& call, Container* self,
                                                  DisplayObjectObject* child, int32_t index) {
    PlayerToplevel::of(call).checkNullArgument(child, "child");
    // Only for its range check. Unlike in addChildAt, an index equal to the count is refused,
    // since the child is among those counted.
    childAt(*self, index);
    indexOf(*self, child);
    self->nativeObject->addChildAt(child->nativeObject, uint32_t(index));
}

void DisplayObjectContainerNatives::swapChildren(NativeCall&, Container* self, DisplayObjectObject* child1,
                                                 DisplayObjectObject* child2) {
    // Both are looked up before the swap, so if the second is no child the order stays as it was.
    const int32_t index1 = indexOf(*self, child1);
    const int32_t index2 = indexOf(*self, child2);
    swap(*self->nativeObject, index1, index2);
}

void DisplayObjectContainerNatives::swapChildrenAt(NativeCall&, Container* self, int32_t index1,
                                                   int32_t index2) {
    // Both indices are checked before anything moves; swap itself checks nothing.
    for (const int32_t index : {index1, index2}) childAt(*self, index);
    swap(*self->nativeObject, index1, index2);
}

bool DisplayObjectContainerNatives::contains(NativeCall& call, Container* self, DisplayObjectObject* child) {
    PlayerToplevel::of(call).checkNullArgument(child, "child");
    // A container contains itself. Without a native object on either side the answer is false.
    return self->nativeObject && child->nativeObject &&
           child->nativeObject->isSelfOrDescendantOf(self->nativeObject);
}

ArrayObject* DisplayObjectContainerNatives::getObjectsUnderPoint(NativeCall& call, Container* self,
                                                                 ScriptObject* point) {
    ArrayObject* found = ArrayObject::make(call.toplevel());
    forObjectsUnderPoint(call, *self, point, [&](const DisplayObjectObject& object, bool allowed) {
        // What the caller may not have is left out silently; areInaccessibleObjectsUnderPoint
        // tells whether there was such an object.
        if (allowed) found->push(object.atom());
    });
    return found;
}

bool DisplayObjectContainerNatives::areInaccessibleObjectsUnderPoint(NativeCall& call, Container* self,
                                                                     ScriptObject* point) {
    bool any = false;
    forObjectsUnderPoint(call, *self, point,
                         [&](const DisplayObjectObject&, bool allowed) { any |= !allowed; });
    return any;
}

bool DisplayObjectContainerNatives::get_tabChildren(NativeCall&, Container* self) {
    // Unset reads as true.
    return self->tabChildren.value_or(true);
}

void DisplayObjectContainerNatives::set_tabChildren(NativeCall& call, Container* self, bool value) {
    // Compared with what scripts could read before: setting true where nothing was set stores the
    // value but sends no event.
    const bool changes = value != self->tabChildren.value_or(true);
    // Stored before the event goes out, so that listeners already read the new value.
    self->tabChildren = value;
    if (changes)
        dispatchEventOfType(*self, PlayerVmCore::of(call.core).name<"tabChildrenChange">(), Flow::kBubbles);
}

bool DisplayObjectContainerNatives::get_mouseChildren(NativeCall&, Container* self) {
    return self->mouseChildren;
}

void DisplayObjectContainerNatives::set_mouseChildren(NativeCall&, Container* self, bool value) {
    // Sends no event, unlike tabChildren; describeMouse passes the value on with the mouse rules.
    self->mouseChildren = value;
}

}  // namespace ork2
