// Which objects hear of what the user and the window do.
#include <algorithm>

#include "api/desktop/clipboard.h"
#include "api/display/objects.h"
#include "api/events/listeners.h"
#include "api/events/mouse_tracker.h"
#include "api/events/raise.h"
#include "display/display_list.h"
#include "player/calls/events.h"
#include "player/calls/text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"

using namespace ork2;

namespace {

// Null while there is nobody to tell.
EventDispatcherObject* stageOf(Player& player) {
    // All three conditions are folded into one answer, with the test of `ork2` first because the
    // others go through it. A caller that gets a non-null result may therefore use `*player.ork2`
    // without asking again.
    return player.ork2 && player.ork2->canRunScripts()
               ? static_cast<EventDispatcherObject*>(player.ork2->stage)
               : nullptr;
}

struct KeyTarget {
    EventDispatcherObject& object;
    SecurityContext* actedIn;  // see EventObject
};

// An object that has been taken off the stage may still have the focus, but must not swallow the keys. Those
// of the first machine have none here that could hear them.
KeyTarget keyTarget(Player& player, const DisplayObject* focus) {
    InteractiveObjectObject* const object = InteractiveObjectObject::of(focus);
    if (object && object->isOnStage()) return {*object, nullptr};
    // Such a focus has no object here but hangs under the stage root. The stage then hears in its
    // place, and the security context of its movie goes along, so that stage listeners that may
    // not access that movie can be left out.
    const bool isOfFirstMachine =
        focus && !object && focus->isSelfOrDescendantOf(player.displayList.stageRoot);
    const Movie* const movie = isOfFirstMachine ? focus->contentMovie() : nullptr;
    // The stage is dereferenced unasked, so callers have to make sure first that there is one.
    // Without a focus, or with one off the stage, `actedIn` stays null and restricts nobody.
    return {*stageOf(player), movie ? movie->securityContext.get() : nullptr};
}

String* editType(PlayerVmCore& core, event_calls::EditCommand command) {
    switch (command) {
        case event_calls::EditCommand::kCut:
            return core.name<"cut">();
        case event_calls::EditCommand::kCopy:
            return core.name<"copy">();
        case event_calls::EditCommand::kPaste:
            return core.name<"paste">();
        case event_calls::EditCommand::kClear:
            return core.name<"clear">();
        case event_calls::EditCommand::kSelectAll:
            return core.name<"selectAll">();
    }
    // Reached only by a value that has no case above. As the switch has no default, compilers can
    // warn when a command is added and forgotten here.
    return nullptr;
}

bool isButton(const DisplayObject& object) {
    const MouseRules rules = MouseRules::of(object);
    return rules.isButton || rules.buttonMode;
}

}  // namespace

void event_calls::enterFrame(Player& player) {
    // stageOf() serves only as a test here: the broadcast goes to the dispatchers that listen, not
    // just to the stage.
    if (stageOf(player)) broadcast(*player.ork2, Broadcast::kEnterFrame);
}

void event_calls::render(Player& player) {
    if (stageOf(player)) broadcast(*player.ork2, Broadcast::kRender);
}

void event_calls::stageResized(Player& player) {
    if (EventDispatcherObject* stage = stageOf(player)) {
        const PseudoFrame frame(*player.ork2, "[stageEvent]");
        dispatchEventOfType(*stage, player.ork2->name<"resize">());
    }
}

void event_calls::fullScreenChanged(Player& player) {
    if (EventDispatcherObject* stage = stageOf(player))
        dispatchFullScreenEvent(*stage, player.isFullScreen());
}

void event_calls::activated(Player& player, bool active) {
    if (stageOf(player)) broadcast(*player.ork2, active ? Broadcast::kActivate : Broadcast::kDeactivate);
}

void event_calls::mouse(Player& player, Mouse event, int32_t wheelDelta) {
    if (stageOf(player)) player.ork2->service<MouseTracker>().handle(event, wheelDelta);
}

// Asks about the target and type that edit() would use, without raising anything. Both must go on
// choosing them alike, or the answer no longer fits the event.
bool event_calls::hearsEdit(Player& player, EditCommand command) {
    if (!player.ork2 || !player.ork2->canRunScripts() || !player.ork2->stage) return false;
    const KeyTarget target = keyTarget(player, player.input.focus.object);
    String* const type = editType(*player.ork2, command);
    if (!target.actedIn) return target.object.willTriggerAny(type, AncestorChain(target.object));
    // With `actedIn` the target is always the stage, and the target phase reads the list without
    // capture. The filter repeats that of callListeners(): a listener that would be skipped there
    // must not count here.
    ListenerList* const list = target.object.getListenerList(type, false);
    return list && std::ranges::any_of(list->all(), [&](const Listener& listener) {
               return listener.isAlive() && mayAccessQuietly(*listener.securityContext, *target.actedIn);
           });
}

void event_calls::edit(Player& player, EditCommand command) {
    if (!stageOf(player)) return;
    const KeyTarget target = keyTarget(player, player.input.focus.object);
    ork2::ClipboardAccess& clipboard = player.ork2->service<ork2::ClipboardAccess>();
    // The permission spans just the dispatch below. It is true while listeners of a paste run,
    // false for those of the other commands, and taken back before the function returns.
    clipboard.mayRead = command == EditCommand::kPaste;
    dispatchEventOfType(target.object, editType(*player.ork2, command), Flow::kBubbles, target.actedIn);
    clipboard.mayRead = false;
}

bool event_calls::key(Player& player, const KeyEvent& event, bool down) {
    if (!stageOf(player)) return false;
    PlayerVmCore& core = *player.ork2;
    DisplayObject* const focus = player.input.focus.object;
    const KeyTarget target = keyTarget(player, focus);
    const auto tell = [&](EventDispatcherObject& at, SecurityContext* actedIn) {
        dispatchKeyboardEvent(at, down ? core.name<"keyDown">() : core.name<"keyUp">(), event.characterCode(),
                              event.scriptKeyCode(player.scriptRun.ork2Version), int32_t(event.location),
                              actedIn);
    };
    // This and the chain below are worked out before any listener runs, since a listener may move
    // the focus or take the object out of the tree.
    const bool isLabel = text_calls::isLabel(focus);
    EventDispatcherObject* const stage = stageOf(player);
    // The chain runs from the inside out and stops where access is refused. Field, sprite, stage
    // ends with the stage; if the sprite refuses, only the field is left and the event cannot
    // bubble up to the stage. For a label the stage is then told by an event of its own.
    const bool isKeptFromStage = AncestorChain(target.object).objects().back() != stage;
    // A label passes no context, so none of the listeners at the target is skipped on its account.
    tell(target.object, isLabel ? nullptr : target.actedIn);
    if (isLabel && isKeptFromStage) tell(*stage, nullptr);

    // Read after the listeners have run: if one of them has moved the focus or hidden its
    // rectangle, no click follows. Repeats are left out, so a key that is held down clicks once.
    const bool pressesFocus = down && event.pressesButtons() && !event.isRepeated &&
                              player.input.focus.rectShown && focus == player.input.focus.object;
    // Where keyTarget() has put the stage in place of the focus, the native object differs and
    // there is no click.
    if (!pressesFocus || target.object.nativeObject != focus || !isButton(*focus) ||
        !focus->boolMember("enabled", true))
        return false;
    dispatchMouseEvent(target.object, core.name<"click">(), Flow::kBubbles);
    // True means that the key has become a click. Each other way out answers false, even if
    // listeners have heard the key.
    return true;
}

bool event_calls::keepsFocus(Player& player, DisplayObject* from, DisplayObject* to,
                             Player::FocusReason reason) {
    if (!stageOf(player)) return false;
    PlayerVmCore& core = *player.ork2;
    const bool byKey = reason == Player::kFocusByKey;
    const KeyTarget target = keyTarget(player, from);
    // Unlike focusOut and focusIn below, this event can be cancelled, and the stage gets it when
    // `from` has no object on the stage. The key code is 0 unless a key moves the focus.
    return dispatchFocusEvent(
        target.object, byKey ? core.name<"keyFocusChange">() : core.name<"mouseFocusChange">(),
        Flow::kBubblesCancelable, InteractiveObjectObject::of(to),
        byKey ? player.devices.lastKeyEvent.scriptKeyCode(player.scriptRun.ork2Version) : 0, target.actedIn);
}

void event_calls::focusChanged(Player& player, DisplayObject* from, DisplayObject* to) {
    if (!stageOf(player)) return;
    PlayerVmCore& core = *player.ork2;
    // No keyTarget() here: a side without an object is simply not told, and the stage does not
    // stand in for it.
    InteractiveObjectObject *loser = InteractiveObjectObject::of(from),
                            *winner = InteractiveObjectObject::of(to);
    if (loser) dispatchFocusEvent(*loser, core.name<"focusOut">(), Flow::kBubbles, winner);
    // Unless a listener has passed the focus on meanwhile.
    if (winner && player.input.focus.object == to)
        dispatchFocusEvent(*winner, core.name<"focusIn">(), Flow::kBubbles, loser);
}
