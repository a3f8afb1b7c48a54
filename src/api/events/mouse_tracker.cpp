/*
 * Turns raw mouse input into the events that scripts hear. Each input first settles which object
 * lies under the mouse and reports what was left and entered, and then sends the event of its own,
 * if it has one. The path under the mouse, the last press and the last click are carried from one
 * input to the next, and are brought up to date before the listeners that could cause further
 * input are called.
 */
#include "api/events/mouse_tracker.h"

#include <algorithm>

#include "api/display/objects.h"
#include "api/events/raise.h"
#include "foundation/clock.h"
#include "player/core/devices.h"
#include "player/core/input.h"

namespace ork2 {

using event_calls::Mouse;

namespace {

// The reach is a square and includes its edge: with a reach of 4, an offset of 4, 4 is near and
// one of 5, 0 is not.
bool isNear(Point a, Point b, int32_t reach) {
    return std::abs(a.x - b.x) <= reach && std::abs(a.y - b.y) <= reach;
}

}  // namespace

MouseTracker::MouseTracker(PlayerVmCore& core) : ApiService(core), hovered_(core.gc) {}

MouseTracker::~MouseTracker() = default;

void MouseTracker::handle(Mouse event, int32_t wheelDelta) {
    InteractiveObjectObject* target = event == Mouse::kLeave ? nullptr : findTarget();
    // Comes first, so that an object hears mouseOver before the first mouseMove on it. For kRest
    // this is the whole work: it notices objects that have moved under a still mouse.
    moveOnto(target);
    switch (event) {
        case Mouse::kMove:
            return dispatchMouseEvent(*target, core_.name<"mouseMove">(), Flow::kBubbles);
        case Mouse::kDown:
            pressed_ = GC::getWeakRef(target);
            pressedAt_ = core_.player.devices.mousePixels;
            return dispatchMouseEvent(*target, core_.name<"mouseDown">(), Flow::kBubbles);
        case Mouse::kUp:
            return release(*target);
        case Mouse::kWheel:
            return dispatchMouseEvent(*target, core_.name<"mouseWheel">(), Flow::kBubbles, nullptr,
                                      wheelDelta);
        case Mouse::kLeave:
            // By now moveOnto(nullptr) has sent mouseOut and rollOut, so mouseLeave comes last.
            dispatchEventOfType(*static_cast<EventDispatcherObject*>(core_.stage),
                                core_.name<"mouseLeave">());
            return;
        case Mouse::kRest:
            return;
    }
}

void MouseTracker::leaveOutOf(GCSurvey& survey) {
    if (!hovered_.empty()) survey.leaveOut(hovered_.begin());
}

// What lies in a movie of the first machine counts as its Loader; where there is nothing, the Stage is.
InteractiveObjectObject* MouseTracker::findTarget() const {
    // Climbs until an object that has a script object and is on the stage.
    for (const DisplayObject* object = core_.player.input.mouseTarget.get(); object;
         object = object->parent) {
        InteractiveObjectObject* found = InteractiveObjectObject::of(object);
        if (found && found->isOnStage()) return found;
    }
    return static_cast<InteractiveObjectObject*>(core_.stage);
}

void MouseTracker::moveOnto(InteractiveObjectObject* target) {
    EventDispatcherObject* const old = hovered_.empty() ? nullptr : hovered_[0].get();
    // Compares the innermost object alone. If just its surroundings have changed, the remembered
    // path stays as it was.
    if (old == target) return;

    // Both paths are settled before any listener runs.
    Path former(core_.gc), left(core_.gc), entered(core_.gc);
    for (EventDispatcherObject* object : hovered_) {
        // Filled only if the old object is off the stage: its parents no longer lead along the
        // path it had, so mouseOut is given the remembered one.
        if (!old->isOnStage()) former.add(object);
        left.add(object);
    }
    hovered_.clear();
    for (const DisplayObject* step = target ? target->nativeObject.get() : nullptr; step;
         step = step->parent) {
        InteractiveObjectObject* object = InteractiveObjectObject::of(step);
        if (!object) continue;
        hovered_.add(object);
        // What lies on both paths is neither left nor entered. Going from A, P, S to B, P, S
        // leaves A in `left` and B in `entered`.
        const auto kept = std::ranges::find(left, object, &Member<EventDispatcherObject>::get);
        if (kept == left.end()) {
            // Inserting at the front turns the order round: rollOver runs from the outside in,
            // whereas rollOut runs from the inside out.
            entered.insert(0, object);
        } else {
            left.removeAt(uint32_t(kept - left.begin()));
        }
    }

    // What is left hears of it before what is entered, and each side is given the other's
    // innermost object as the related one, null where there is none.
    if (old)
        dispatchMouseEvent(*old, core_.name<"mouseOut">(), Flow::kBubbles, target, 0,
                           {former.begin(), former.end()});
    for (EventDispatcherObject* object : left)
        dispatchMouseEvent(*object, core_.name<"rollOut">(), Flow::kAtTarget, target);
    if (target) dispatchMouseEvent(*target, core_.name<"mouseOver">(), Flow::kBubbles, old);
    for (EventDispatcherObject* object : entered)
        dispatchMouseEvent(*object, core_.name<"rollOver">(), Flow::kAtTarget, old);
}

void MouseTracker::release(InteractiveObjectObject& target) {
    // A click needs press and release on the same object; a press elsewhere, or none, yields just
    // mouseUp.
    const bool isClick = pressed_ && pressed_->get() == &target;
    // Cleared before listeners run, so one press can't count for two clicks.
    pressed_ = nullptr;
    dispatchMouseEvent(target, core_.name<"mouseUp">(), Flow::kBubbles);
    if (!isClick) return;

    const Moment now = core_.player.devices.mouseTime;
    GCWeakRef* const clicked = GC::getWeakRef(&target);
    // Compares the weak references themselves, which relies on an object having one and the same
    // reference. Both positions are those of the presses, not of the releases.
    const bool isDouble = target.doubleClickEnabled && clicked_ == clicked &&
                          isNear(pressedAt_, clickedAt_, core_.player.devices.doubleClickReach) &&
                          now - clickTime_ <= core_.player.doubleClickTime();
    // A double click uses up the pair: four quick clicks give click, doubleClick, click,
    // doubleClick.
    clicked_ = isDouble ? nullptr : clicked;
    clickedAt_ = pressedAt_;
    clickTime_ = now;
    dispatchMouseEvent(target, isDouble ? core_.name<"doubleClick">() : core_.name<"click">(),
                       Flow::kBubbles);
}

}  // namespace ork2
