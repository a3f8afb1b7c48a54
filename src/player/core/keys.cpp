#include "display/display_object.h"
#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"
#include "vm1/ork1_object.h"

namespace {

// Queues the code that a button has for the key.
void queueButtonKey(DisplayList& list, DisplayObject& object, uint8_t key) {
    constexpr int kKeyShift = 9;
    const auto* button = object.character ? object.character->as<ButtonCharacter>() : nullptr;
    if (!button || button->tagCode != kTagButton2 || button->movie->usesOrk2() || !object.parent) return;
    TagReader reader(button->data, 0, button->dataLength);
    uint32_t record = 0;
    uint32_t next = reader.readU16();
    while (next && !reader.truncated) {
        record += next;
        reader.position = record;
        next = reader.readU16();
        const uint16_t conditions = reader.readU16();
        if (reader.truncated || conditions >> kKeyShift != key) continue;
        const uint32_t end = next ? std::min(record + next, reader.end) : reader.end;
        if (end <= reader.position) continue;
        list.queueActions(list.actionQueues[DisplayList::kMainQueue], reader.here(),
                          button->dataOffset + reader.position, object.parent->timeline, -1,
                          button->movie->securityContext, nullptr, end - reader.position);
    }
}

}  // namespace

void Player::sendKeyPress(const KeyEvent& event) {
    const uint8_t key = event.key < 128 ? static_cast<uint8_t>(event.key) : 0;
    if (!key || (event.isSpecialKey && event.key > KeyEvent::space)) return;
    SafeList<TimelineThread>::Iterator all(displayList.timelines);
    while (TimelineThread* clip = all.next()) clip->dispatchClipEvent(kKeyPressEvent, key);

    DisplayObject* root = displayList.stageRoot;
    for (DisplayObject* object = root->firstChild; object; object = object->nextInTree(root)) {
        queueButtonKey(displayList, *object, key);
    }
}

void Player::keyDown(const KeyEvent& event) {
    if (!acceptsInput()) return;
    lastKeyEvent = event;
    lastKeyContext = nullptr;
    if (focus.object && focus.object->timeline) {
        lastKeyContext = focus.object->timeline->movie->securityContext;
    }
    focus.inKeyEvent = true;
    focus.changedInKeyEvent = false;

    sendClipEvent(kKeyDownEvent);
    sendKeyPress(event);
    broadcast("Key", "onKeyDown");
    const bool pressesButton = event.key == KeyEvent::enter || event.key == KeyEvent::space;
    if (pressesButton && focus.rectShown) displayList.trackButton(focus.object, true, true);
    if (playerHooks.keyEvent) playerHooks.keyEvent(*this, event, true);
    runQueuedScripts();
    focus.inKeyEvent = false;

    if (event.isSpecialKey && event.key == KeyEvent::tab && !focus.changedInKeyEvent) {
        moveFocus(event.shift);
        runQueuedScripts();
    }
    showRequestedUpdate();
}

void Player::keyUp(const KeyEvent& event) {
    if (!acceptsInput()) return;
    lastKeyEvent = event;
    sendClipEvent(kKeyUpEvent);
    broadcast("Key", "onKeyUp");
    if (focus.rectShown) displayList.trackButton(focus.object, false, true);
    if (playerHooks.keyEvent) playerHooks.keyEvent(*this, event, false);
    finishEvent();
}

bool Player::deliverKeyToFocus(const KeyEvent& event) {
    DisplayObject* field = focusedTextField();
    if (!field || !acceptsInput() || !playerHooks.textKey) return false;
    const bool used = playerHooks.textKey(*field, event);
    finishEvent();
    return used;
}

uint32_t Player::editMenuState() {
    DisplayObject* field = focusedTextField();
    return field && playerHooks.editMenuState ? playerHooks.editMenuState(*field) : 0;
}

void Player::blinkCaret() {
    DisplayObject* field = focusedTextField();
    if (field && playerHooks.blinkCaret && !isHeld()) playerHooks.blinkCaret(*field, false);
}

void Player::showCaret() {
    DisplayObject* field = focusedTextField();
    if (field && playerHooks.blinkCaret) playerHooks.blinkCaret(*field, true);
}
