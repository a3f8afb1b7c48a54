/*
 * Carries the user's keys to whatever in the player may react: clip handlers, buttons, script
 * listeners, the focused object, or the settings panel while that is open. A key press first
 * dispatches events and queues code, then runs the queue, and only then lets Tab move the focus,
 * because a script may have moved it already. The flags in input.focus carry that news from
 * setStageFocus back to keyDown. Text editing takes its own way, through deliverKeyToFocus and the
 * caret methods, which act only when focusedTextField finds a field.
 */
#include <cassert>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "memory/script_thread.h"
#include "player/calls/events.h"
#include "player/calls/storage.h"
#include "player/calls/text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/asker.h"
#include "security/quiet_check.h"
#include "vm1/object/ork1_object.h"

void Player::sendKeyPress(const KeyEvent& event) {
    // The key takes the upper seven of sixteen bits, so the mask is 0xFE00 and key 65 becomes
    // 0x8200. Seven bits end at 127, which is why larger codes are turned into 0 below and
    // dropped.
    constexpr int kKeyShift = 9;  // above the conditions for the mouse
    constexpr uint16_t kKeyBits = 0xFFFF << kKeyShift & 0xFFFF;
    const uint8_t key = event.key < 128 ? static_cast<uint8_t>(event.key) : 0;
    if (!key || (event.isSpecialKey && event.key > KeyEvent::kSpace)) return;
    const QuietCheck quiet(*this);
    SafeList<Timeline>::Iterator all(displayList.timelines);
    while (Timeline* clip = all.next()) {
        if (!clip->clipActions) continue;
        // The rights of the handler's own code count first; the movie that holds the clip stands
        // in only when the actions have no context.
        SecurityContext* const code = clip->clipActions->securityContext;
        if (mayHearKeys(*this, code ? code : clip->movie->securityContext.get()))
            clip->dispatchClipEvent(kKeyPressEvent, key);
    }

    DisplayObject* root = displayList.stageRoot;
    for (DisplayObject* object = root->firstChild; object; object = object->nextInTree(root)) {
        // Buttons only get their code queued here. It runs when keyDown empties the queue.
        if (object->character && object->character->kind == kButtonKind &&
            mayHearKeys(*this, object->character->movie->securityContext))
            displayList.queueButtonCode(*object, kKeyBits, static_cast<uint16_t>(key << kKeyShift));
    }
}

// Of the first machine. Those of the second one hear a click.
static bool pressButton(Player& player, DisplayObject& object) {
    const bool isButton =
        (object.character && object.character->kind == kButtonKind) || object.hasButtonHandlers();
    const bool reacts = isButton && !object.isOrk2Content() && object.boolMember("enabled", true);
    // trackFocus has to stand first: it must be called even for an object that does not react, and
    // && would skip it otherwise.
    return player.displayList.trackFocus(&object, true) && reacts;
}

void Player::keyDown(const KeyEvent& event) {
    assert(script_thread::isCurrent());
    if (!acceptsInput()) return;
    const DisplayObject* const panel = storage_calls::panel(*this);
    const bool movieHears = !panel;  // else the settings panel has the keys
    if (!movieHears && !storage_calls::panelTakesKeys(*this)) return storage_calls::putOffPanel(*this);
    devices.lastKeyEvent = event;
    // Kept from before any script runs, so that later steps can tell whether the focus has moved
    // during this key.
    const DisplayObject* const focus = input.focus.object;
    input.lastKeyContext = focus && focus->timeline ? focus->timeline->movie->securityContext : nullptr;
    if (text_calls::isLabel(focus)) {  // a guest's keeps none from the page
        const QuietCheck quiet(*this);
        if (!mayHearKeys(*this, securityContextOfRoot())) input.lastKeyContext = nullptr;
    }
    // Has to stay set until the queued scripts have run, since setStageFocus notes a script's
    // change only while it is.
    input.focus.inKeyEvent = true;
    input.focus.changedInKeyEvent = false;
    bool hasCode = false;  // a button's or clip's, for this key

    if (movieHears) {
        sendClipEvent(kKeyDownEvent);
        const ActionQueue& queue = *displayList.actions.actionQueues[Ork1Actions::kMainQueue];
        // Taken after the key-down event, so that only what sendKeyPress appends counts as code
        // for this key.
        const ActionEntry* const latest = queue.tail;
        sendKeyPress(event);
        hasCode = queue.tail != latest;
        broadcast("Key", "onKeyDown");
    } else {
        panel->timeline->dispatchClipEvent(kKeyDownEvent);
        // The panel has just had the event; when it holds the focus itself, it must not hear it
        // twice.
        if (input.focus.object && input.focus.object != panel && input.focus.object->timeline)
            input.focus.object->timeline->dispatchClipEvent(kKeyDownEvent);  // of the panel
    }
    // A key presses nothing where it has led, neither at once nor while it is held.
    bool pressed = event.pressesButtons() && !event.isRepeated && input.focus.rectShown &&
                   input.focus.object == focus && pressButton(*this, *input.focus.object);
    // The |= does not short-circuit, so listeners hear the key even if it has pressed a button.
    if (movieHears) pressed |= event_calls::key(*this, event, true);
    runQueuedScripts();
    // Code for this very key that moved the focus counts like a pressed button.
    const bool isOpened = hasCode && input.focus.changedInKeyEvent && input.focus.object != focus;
    devices.keyPressedButton |= pressed || isOpened;
    input.focus.inKeyEvent = false;

    // A script that has set the focus during this key has the last word. Otherwise Tab moves on,
    // or back with Shift, and what the move has queued runs before the update is shown.
    if (event.isSpecialKey && event.key == KeyEvent::kTab && !input.focus.changedInKeyEvent) {
        moveFocus(event.shift);
        runQueuedScripts();
    }
    showRequestedUpdate();
}

void Player::keyUp(const KeyEvent& event) {
    assert(script_thread::isCurrent());
    if (!acceptsInput()) return;
    devices.lastKeyEvent = event;
    sendClipEvent(kKeyUpEvent);
    broadcast("Key", "onKeyUp");
    // The counterpart of pressButton: the same object is tracked again, now with the key up.
    if (input.focus.rectShown) displayList.trackFocus(input.focus.object, false);
    event_calls::key(*this, event, false);
    finishEvent();
}

// True if the field has used the key. Without a focused field, or while input is not accepted,
// nothing is run and the answer is false.
bool Player::deliverKeyToFocus(const KeyEvent& event) {
    DisplayObject* field = focusedTextField();
    if (!field || !acceptsInput()) return false;
    const bool used = text_calls::key(*field, event);
    finishEvent();
    return used;
}

uint32_t Player::editMenuState() {
    DisplayObject* field = focusedTextField();
    return field ? text_calls::editMenuState(*field) : 0;
}

void Player::blinkCaret() {
    DisplayObject* field = focusedTextField();
    if (field && !isHeld()) text_calls::blinkCaret(*field, false);
}

void Player::showCaret() {
    DisplayObject* field = focusedTextField();
    if (field) text_calls::blinkCaret(*field, true);
}
