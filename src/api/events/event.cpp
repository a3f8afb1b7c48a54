// The natives of Event and of its subclasses.
#include "api/events/event.h"

#include "api/display/interactive_object.natives.h"
#include "api/events/dispatcher.h"
#include "api/events/event.natives.h"
#include "api/events/input_events.natives.h"
#include "api/events/timer_event.natives.h"
#include "api/integration/toplevel.h"
#include "display/stage_space.h"
#include "player/core/playback.h"
#include "player/core/player.h"

namespace ork2 {
namespace {

// By the target's transform as it is now.
Point stagePosition(NativeCall& call, const MouseEventObject& event) {
    const auto* target = PlayerToplevel::of(call).as<EventDispatcherObject>(Atom::fromObject(event.target),
                                                                            InteractiveObjectNatives::kClass);
    if (!target || !target->nativeObject) return {};
    Point point{truncToInt(event.localX * kTwipsPerPixel), truncToInt(event.localY * kTwipsPerPixel)};
    localToStage(*target->nativeObject, &point);
    return point;
}

void requestUpdate(NativeCall& call) {
    PlayerToplevel::of(call).player().playback.updateRequested = true;
}

}  // namespace

void EventNatives::constructor(NativeCall& call, EventObject* self, String* type, bool bubbles,
                               bool cancelable) {
    PlayerToplevel::of(call).checkNullArgument(type, "type");
    self->type = call.core.internString(type);
    self->bubbles = bubbles;
    self->cancelable = cancelable;
}

String* EventNatives::get_type(NativeCall&, EventObject* self) {
    return self->type;
}

Atom EventNatives::get_target(NativeCall&, EventObject* self) {
    return Atom::fromObject(self->target);
}

Atom EventNatives::get_currentTarget(NativeCall&, EventObject* self) {
    return Atom::fromObject(self->currentTarget);
}

uint32_t EventNatives::get_eventPhase(NativeCall&, EventObject* self) {
    return uint32_t(self->eventPhase);
}

bool EventNatives::get_bubbles(NativeCall&, EventObject* self) {
    return self->bubbles;
}

bool EventNatives::get_cancelable(NativeCall&, EventObject* self) {
    return self->cancelable;
}

void EventNatives::stopPropagation(NativeCall&, EventObject* self) {
    self->propagationStopped = true;
}

void EventNatives::stopImmediatePropagation(NativeCall&, EventObject* self) {
    self->immediatePropagationStopped = true;
}

void EventNatives::preventDefault(NativeCall&, EventObject* self) {
    if (self->cancelable) self->defaultPrevented = true;
}

bool EventNatives::isDefaultPrevented(NativeCall&, EventObject* self) {
    return self->defaultPrevented;
}

double MouseEventNatives::get_localX(NativeCall&, MouseEventObject* self) {
    return self->localX;
}

void MouseEventNatives::set_localX(NativeCall&, MouseEventObject* self, double value) {
    self->localX = value;
}

double MouseEventNatives::get_localY(NativeCall&, MouseEventObject* self) {
    return self->localY;
}

void MouseEventNatives::set_localY(NativeCall&, MouseEventObject* self, double value) {
    self->localY = value;
}

double MouseEventNatives::getStageX(NativeCall& call, MouseEventObject* self) {
    return twipsToPixels(stagePosition(call, *self).x);
}

double MouseEventNatives::getStageY(NativeCall& call, MouseEventObject* self) {
    return twipsToPixels(stagePosition(call, *self).y);
}

void MouseEventNatives::updateAfterEvent(NativeCall& call, MouseEventObject*) {
    requestUpdate(call);
}

void KeyboardEventNatives::updateAfterEvent(NativeCall& call, EventObject*) {
    requestUpdate(call);
}

void TimerEventNatives::updateAfterEvent(NativeCall& call, EventObject*) {
    requestUpdate(call);
}

}  // namespace ork2
