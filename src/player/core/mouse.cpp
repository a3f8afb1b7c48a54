#include <cassert>
#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/hit_test.h"
#include "foundation/geometry/matrix.h"
#include "memory/script_thread.h"
#include "player/calls/events.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/calls/text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

// Positions come in window pixels. The object under the pointer is found first; then the first machine's
// clips and listeners hear of the event, the button under the pointer, the text field, and the second
// machine. What they have queued runs before the call returns.
//
// While the settings panel shows, only its clips hear of moves and presses, and at first nobody does: the
// user cannot have meant a panel that he has not seen yet. All hear of releases: a movie may have been
// dragging something when it appeared.

bool Player::acceptsInput() const {
    return !lifetime.closing && !input.inputBlocked && playback.modalCount <= 0 && !isHeld();
}

void Player::finishEvent() {
    runQueuedScripts();
    if (!devices.mouseMovesOn) showRequestedUpdate();  // else with the next move or tick
}

// What is dragged has moved on before anybody hears of the event: listeners read its place and what lies
// below.
void Player::setMousePosition(int32_t x, int32_t y) {
    devices.mouseTime = Moment::now() + -devices.mouseDelay;
    devices.mousePixels = {x, y};
    devices.mousePosition = {wholePixelsToTwips(x), wholePixelsToTwips(y)};
    updateDrag(devices.mousePosition);
}

static bool isPanelOpen(const Player& player) {
    return storage_calls::panel(player);
}

static bool takesInput(const Player& player, const DisplayObject* object) {
    const DisplayObject* const panel = storage_calls::panel(player);
    return !panel ||
           (object && object->isSelfOrDescendantOf(panel) && storage_calls::panelTakesInput(player));
}

static DisplayObject* setMouseTarget(Player& player, DisplayObject* target) {
    if (!takesInput(player, target)) target = nullptr;
    player.input.mouseTarget.set(target);
    return target;
}

DisplayObject* Player::findMouseTarget() {
    return setMouseTarget(
        *this, devices.mouseInside ? displayList.mouseTargetAt(devices.mousePixels, false) : nullptr);
}

static bool isRelease(uint32_t clipEvent) {
    return clipEvent == kMouseUpEvent || clipEvent == kKeyUpEvent;
}

void Player::sendClipEvent(uint32_t clipEvent) {
    SafeList<Timeline>::Iterator all(displayList.timelines);
    while (Timeline* clip = all.next()) {
        if (isRelease(clipEvent) || takesInput(*this, clip->displayObject))
            clip->dispatchClipEvent(static_cast<ClipEvent>(clipEvent));
    }
}

void Player::broadcast(const char* object, const char* message) {
    ork1_calls::broadcast(*this, object, message);
}

void Player::sendTextMouse(text_calls::Mouse event) {
    DisplayObject* const target = input.mouseTarget.get();
    DisplayObject* const hit = target && target->isTextField() ? target : nullptr;
    if (event == text_calls::Mouse::kPress) input.pressedText.set(hit);
    DisplayObject* const field = input.pressedText ? input.pressedText.get() : hit;
    if (event == text_calls::Mouse::kRelease) input.pressedText.set(nullptr);
    if (field) text_calls::mouse(*field, event, devices.mousePixels);
    text_calls::showLinkUnderMouse(*this);
}

void Player::mouseMove(int32_t x, int32_t y) {
    assert(script_thread::isCurrent());
    if (!acceptsInput()) return;
    devices.mouseInside = true;
    setMousePosition(x, y);
    findMouseTarget();
    sendClipEvent(kMouseMoveEvent);
    if (!isPanelOpen(*this))
        broadcast("Mouse", "onMouseMove");  // may remove the object: it is looked up again
    displayList.trackMouse(input.mouseTarget.get(), devices.mouseIsDown);
    sendTextMouse(text_calls::Mouse::kMove);
    if (!isPanelOpen(*this)) event_calls::mouse(*this, event_calls::Mouse::kMove);
    finishEvent();
}

void Player::mouseDown(int32_t x, int32_t y) {
    assert(script_thread::isCurrent());
    if (!acceptsInput()) return;
    devices.mouseInside = true;
    devices.mouseIsDown = true;
    setMousePosition(x, y);
    if (!findMouseTarget()) storage_calls::putOffPanel(*this);
    sendClipEvent(kMouseDownEvent);
    if (!isPanelOpen(*this)) broadcast("Mouse", "onMouseDown");
    // What lies below the mouse may have come there since its last move, and the keys may have left its
    // button elsewhere. What they hold down stays theirs.
    if (displayList.mouseButton.state != kButtonDown) displayList.trackMouse(input.mouseTarget.get(), false);
    displayList.trackMouse(input.mouseTarget.get(), true);
    // Text fields get the focus in this way, and the tab stops of the second machine; everything else takes
    // it away.
    DisplayObject* target = input.mouseTarget.get();
    const bool takesFocus =
        target && (isSelectableText(*target) || (target->isOrk2Content() && isTabStop(*target)));
    setStageFocus(takesFocus ? target : nullptr, kFocusByMouse);
    sendTextMouse(text_calls::Mouse::kPress);
    if (!isPanelOpen(*this)) event_calls::mouse(*this, event_calls::Mouse::kDown);
    finishEvent();
}

// While it is pressed. What the keys alone have come to is not.
static bool dragMouseTo(DisplayList& list, DisplayObject* target) {
    return list.mouseButton.state != kButtonOver && list.trackMouse(target, true);
}

void Player::mouseUp(int32_t x, int32_t y) {
    assert(script_thread::isCurrent());
    if (!acceptsInput()) return;
    const bool wasDown = std::exchange(devices.mouseIsDown, false);  // a menu may have had the press
    setMousePosition(x, y);
    findMouseTarget();
    sendClipEvent(kMouseUpEvent);
    broadcast("Mouse", "onMouseUp");
    // First it comes to where it lets go. A button that has shrunk or sunk away from the mouse as it was
    // pressed comes back when that leaves it.
    if (wasDown && dragMouseTo(displayList, input.mouseTarget.get()) &&
        displayList.mouseButton.state != kButtonDown) {
        runQueuedScripts();
        dragMouseTo(displayList, findMouseTarget());
    }
    displayList.trackMouse(input.mouseTarget.get(), false);
    sendTextMouse(text_calls::Mouse::kRelease);
    event_calls::mouse(*this, event_calls::Mouse::kUp);
    finishEvent();
}

void Player::mouseWheel(int32_t delta, int32_t x, int32_t y) {
    assert(script_thread::isCurrent());
    if (!acceptsInput()) return;
    devices.mouseInside = true;
    setMousePosition(x, y);
    DisplayObject* target = findMouseTarget();
    if (target && target->isTextField()) text_calls::wheel(*target, delta);
    if (!isPanelOpen(*this)) event_calls::mouse(*this, event_calls::Mouse::kWheel, delta);
    finishEvent();
}

void Player::mouseLeave() {
    if (!devices.mouseInside || !acceptsInput()) return;
    devices.mouseInside = false;
    findMouseTarget();
    displayList.trackMouse(nullptr, devices.mouseIsDown);
    event_calls::mouse(*this, event_calls::Mouse::kLeave);
    finishEvent();
}

void Player::contextClick(int32_t x, int32_t y) {
    if (!acceptsInput()) return;
    devices.mouseInside = true;
    setMousePosition(x, y);
    DisplayObject* target = findMouseTarget();
    if (!target || !isSelectableText(*target)) return;
    setStageFocus(target, kFocusByMouse);
    text_calls::placeCaret(*target, devices.mousePixels);
}

void Player::mouseTargetChanged() {
    DisplayObject* field = devices.mouseIsDown ? focusedTextField() : nullptr;
    if (field && !isHeld()) text_calls::scrollSelection(*field);
    if (!devices.mouseInside || !acceptsInput()) return;
    DisplayObject* const target = setMouseTarget(
        *this, HitTest::findTargetAtRest(displayList, devices.mousePixels, input.mouseTarget.get()));
    // A mouse that stands still leaves the focused button alone.
    const bool keysLead = input.focus.rectShown && displayList.keysHaveMouseButton;
    if (!keysLead && displayList.trackMouse(target, devices.mouseIsDown)) runActions(false);
    if (!isPanelOpen(*this)) event_calls::mouse(*this, event_calls::Mouse::kRest);
    setCursor(updateCursor());
}

// --- Pointer

bool Player::isSelectableText(DisplayObject& object) const {
    return object.isTextField() && text_calls::isSelectable(object);
}

Player::Cursor Player::updateCursor() {
    if (!isPanelOpen(*this)) {
        if (input.mouseHidden) return kHiddenCursor;
        if (input.cursorChoice != kNoChange) return input.cursorChoice;
    }
    DisplayObject* target = input.mouseTarget.get();
    if (!target) return kArrow;
    if (target->isTextField()) {
        if (text_calls::isOverLink(*target, devices.mousePixels)) return kPointingHand;
        return isSelectableText(*target) ? kIBeam : kArrow;
    }
    const bool reacts = (target->character && target->character->kind == kButtonKind) ||
                        target->hasButtonHandlers() || target->isInsideButton() ||
                        target->hasButtonModeAncestor();
    return reacts && target->boolMember("enabled", true) && target->boolMember("useHandCursor", true)
               ? kPointingHand
               : kArrow;
}

bool Player::setMouseVisible(bool visible) {
    const bool wasVisible = !input.mouseHidden;
    input.mouseHidden = !visible;
    setCursor(updateCursor());
    return wasVisible;
}
