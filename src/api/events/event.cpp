// The natives of Event and of its subclasses.
#include "api/events/event.h"

#include <algorithm>

#include "api/display/interactive_object.natives.h"
#include "api/display/objects.h"
#include "api/events/dispatcher.h"
#include "api/events/dispatcher.natives.h"
#include "api/events/event.natives.h"
#include "api/events/input_events.natives.h"
#include "api/events/timer_event.natives.h"
#include "api/integration/toplevel.h"
#include "display/stage_space.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {
namespace {

// By the target's transform as it is now.
Point stagePosition(NativeCall& call, const MouseEventObject& event) {
    // The lookup also checks the class, so a target that is null or isn't an InteractiveObject
    // gives null and the position falls back to 0, 0.
    const auto* target = PlayerToplevel::of(call).as<EventDispatcherObject>(Atom::fromObject(event.target),
                                                                            InteractiveObjectNatives::kClass);
    if (!target || !target->nativeObject) return {};
    // The conversion cuts off what is finer than a twip. At 20 twips to the pixel, a localX of
    // 1.53 makes 30.6, which becomes 30 and is read back as 1.5 when nothing is moved or scaled.
    Point point{truncToInt(event.localX * kTwipsPerPixel), truncToInt(event.localY * kTwipsPerPixel)};
    localToStage(*target->nativeObject, &point);
    return point;
}

// Does code of another site make the event, or get it from a method of one, such as clone()? What any other
// function of the event's site makes stays there, whoever has called that.
bool isMadeForOthers(const EventObject& event) {
    if (!contextWithTaker) return false;  // there is only one site
    const Toplevel& own = event.toplevel();
    const Traits* const events = PlayerToplevel::of(&event).vm().classTraits(EventNatives::kClass);
    // Walks from the innermost call outwards. When another site calls clone() on an event of this
    // one, the frames of the library are skipped, the clone() method of the event's own class is
    // passed over, and the other site's function answers true. Had a plain helper function of this
    // site made the event, the walk would have ended there with false.
    for (const CallStackNode* node = own.core().callStack; node; node = node->next) {
        // A frame without a method that stands for no call ends the search: what lies beyond it
        // did not ask for this event.
        if (!node->env && !static_cast<const PseudoFrame*>(node)->isOfCall) return false;
        if (!node->env || node->env->isOfLibrary()) continue;
        if (&node->env->toplevel() != &own) return true;
        // Among the site's own functions, just the methods of event classes let the walk go on to
        // their caller.
        const Traits* const type = node->env->method->declaringTraits;
        if (!type || !type->isSubtypeOf(events)) return false;
    }
    return false;
}

// Sets a flag and draws nothing itself. The three updateAfterEvent natives share it and ignore
// their event.
void requestUpdate(NativeCall& call) {
    PlayerToplevel::of(call).player().playback.updateRequested = true;
}

}  // namespace

// Entries are matched by site as well as by global object, so what one movie was told holds for
// another movie of the same site. Without notes nobody has been told anything.
bool EventObject::isToldTo(const Toplevel& site, const ScriptObject& object) const {
    return notes() && std::ranges::any_of(notes()->told, [&](const Told& entry) {
               return entry.object == &object && (entry.site == &site || areOfOneSite(*entry.site, site));
           });
}

bool EventObject::isNamedToCaller(const ScriptObject& object) const {
    const auto* const reader = static_cast<const PlayerCodeContext*>(currentCodeContext(core()));
    // With no script running there is nobody to hide the object from. The cheap tests come before
    // the one of access rights.
    if (!reader || staysAtHome(object) || isToldTo(reader->toplevel(), object)) return true;
    const auto* const dispatcher =
        PlayerToplevel::of(&object).as<EventDispatcherObject>(object.atom(), EventDispatcherNatives::kClass);
    // A dispatcher is judged by the context that created it; an object that has none, or is no
    // dispatcher, by the general rule for scripting it.
    return dispatcher && dispatcher->creatorContext
               ? mayAccessQuietly(*reader->securityContext, *dispatcher->creatorContext)
               : mayScript(object);
}

bool EventObject::tellsCallerOf(const EventDispatcherObject& related) const {
    const auto* const reader = static_cast<const PlayerCodeContext*>(currentCodeContext(core()));
    if (!reader || mayAccessQuietly(*reader->securityContext, *related.creatorContext)) return true;
    const ScriptObject* const stage = PlayerVmCore::of(core()).stage;
    // Climbs from the related object outwards, itself included, until something around it is known
    // to the caller. If a panel was told to the caller's site, a button inside that panel may be
    // named too.
    for (const DisplayObject* step = related.nativeObject; step;
         step = DisplayObjectObject::parentOf(*step)) {
        const EventDispatcherObject* const around = EventDispatcherObject::of(*step);
        if (!around) continue;
        if (around == stage) return false;  // where all may listen
        // The event's own target and current target count without a note when they stay at home,
        // because handTo leaves no note for those.
        const bool isHere = around == target || around == currentTarget;
        if (isToldTo(reader->toplevel(), *around) || (isHere && staysAtHome(*around))) return true;
    }
    // The climb ran out without meeting the Stage, as for an object that has been taken off it,
    // and found nothing the caller knows.
    return false;
}

// The first writer makes the notes and later ones get the same object, so the list of the told and
// actedIn can be set in either order without one wiping out the other.
EventObject::Notes& EventObject::writableNotes() {
    if (!notes()) notes_ = Atom{toWord(gcNew<Notes>(gc(), 0)) | Atom::kDouble};
    return *notes();
}

void EventObject::tell(Toplevel& site, ScriptObject& object) {
    // handTo adds at most two entries for a hearer, so this is enough for two hearers.
    constexpr uint32_t kUsualRoom = 4;
    CollectedList<Told>& told = writableNotes().told;
    // Compares the global objects themselves, more strictly than isToldTo does: two movies of one
    // site may get an entry each, but handing the event to the same hearer again adds nothing.
    const bool isKnown = std::ranges::any_of(
        told, [&](const Told& entry) { return entry.site == &site && entry.object == &object; });
    if (isKnown) return;
    if (told.empty()) told.reserve(kUsualRoom);
    told.add(Told{&site, &object});
}

// Needs target and currentTarget to be set, and belongs before the hearer's code runs, since the
// getters consult what is noted here.
void EventObject::handTo(Toplevel& hearer) {
    // Has to come before the next test, which reads this mark through staysAtHome. Once a foreign
    // hearer is known, a current target other than the target no longer stays at home and gets
    // noted. The mark isn't taken back, so later hearers of the event's own site are noted as
    // well.
    if (&hearer != &toplevel() && !areOfOneSite(hearer, toplevel())) isHeardElsewhere = true;
    if (staysAtHome(*target) && staysAtHome(*currentTarget)) return;
    tell(hearer, *target);
    tell(hearer, *currentTarget);
}

void EventNatives::constructor(NativeCall& call, EventObject* self, String* type, bool bubbles,
                               bool cancelable) {
    PlayerToplevel::of(call).checkNullArgument(type, "type");
    self->type = call.core.internString(type);
    self->bubbles = bubbles;
    self->cancelable = cancelable;
    // Has to be asked now, while the calls that led to this constructor are still on the stack;
    // later the maker can't be told from it.
    self->isOfSeveralSites = isMadeForOthers(*self);
}

String* EventNatives::get_type(NativeCall&, EventObject* self) {
    return self->type;
}

// The answer depends on whose code asks: the same event may give the object to one site and null
// to another.
static Atom named(const EventObject& event, const ScriptObject* object) {
    const bool isNamed = object && (event.staysAtHome(*object) || event.isNamedToCaller(*object));
    return Atom::fromObject(isNamed ? object : nullptr);
}

Atom EventNatives::get_target(NativeCall&, EventObject* self) {
    return named(*self, self->target);
}

Atom EventNatives::get_currentTarget(NativeCall&, EventObject* self) {
    return named(*self, self->currentTarget);
}

// An object that the caller may not know is replaced by the Stage, not by null, so null still
// means that there was no related object.
InteractiveObjectObject* EventNatives::related(NativeCall&, EventObject* self,
                                               InteractiveObjectObject* object) {
    if (!object || self->tellsCallerOf(*object)) return object;
    return static_cast<InteractiveObjectObject*>(PlayerVmCore::of(self->core()).stage);
}

// Gives 1 to 3. An event that has not been dispatched reads as 2, the field's initial value.
uint32_t EventNatives::get_eventPhase(NativeCall&, EventObject* self) {
    return uint32_t(self->eventPhase);
}

bool EventNatives::get_bubbles(NativeCall&, EventObject* self) {
    return self->bubbles;
}

bool EventNatives::get_cancelable(NativeCall&, EventObject* self) {
    return self->cancelable;
}

// Just leaves a mark, as stopImmediatePropagation does. Either makes isStopped() true, but they
// are kept apart so that a reader can still tell which was asked for.
void EventNatives::stopPropagation(NativeCall&, EventObject* self) {
    self->propagationStopped = true;
}

void EventNatives::stopImmediatePropagation(NativeCall&, EventObject* self) {
    self->immediatePropagationStopped = true;
}

// On an event that isn't cancelable this does nothing, and isDefaultPrevented stays false.
void EventNatives::preventDefault(NativeCall&, EventObject* self) {
    if (self->cancelable) self->defaultPrevented = true;
}

bool EventNatives::isDefaultPrevented(NativeCall&, EventObject* self) {
    return self->defaultPrevented;
}

double MouseEventNatives::get_localX(NativeCall&, MouseEventObject* self) {
    return self->localX;
}

// Also shifts what getStageX and getStageY return, as those are worked out from the local position
// at each call.
void MouseEventNatives::set_localX(NativeCall&, MouseEventObject* self, double value) {
    self->localX = value;
}

double MouseEventNatives::get_localY(NativeCall&, MouseEventObject* self) {
    return self->localY;
}

void MouseEventNatives::set_localY(NativeCall&, MouseEventObject* self, double value) {
    self->localY = value;
}

// Both coordinates go through the transform even though one is returned, because under a rotation
// each depends on the other.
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
