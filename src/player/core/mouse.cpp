#include "display/display_object.h"
#include "foundation/geometry/matrix.h"
#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"

// Positions come in window pixels. The object under the pointer is found first; then the first machine's
// clips and listeners hear of the event, the button under the pointer, the text field, and the second
// machine. What they have queued runs before the call returns.

bool Player::acceptsInput() const {
    return !closing && !inputBlocked && modalCount <= 0 && !isHeld();
}

void Player::finishEvent() {
    runQueuedScripts();
    showRequestedUpdate();
}

void Player::setMousePosition(int32_t x, int32_t y) {
    mousePixels = {x, y};
    mousePosition = {saturateToInt32(int64_t{x} * 20), saturateToInt32(int64_t{y} * 20)};
}

DisplayObject* Player::findMouseTarget() {
    DisplayObject* target = mouseInside ? displayList.mouseTargetAt(mousePixels, false) : nullptr;
    mouseTarget.set(target);
    return target;
}

void Player::sendClipEvent(uint32_t clipEvent) {
    SafeList<TimelineThread>::Iterator all(displayList.timelines);
    while (TimelineThread* clip = all.next()) clip->dispatchClipEvent(static_cast<ClipEvent>(clipEvent));
}

void Player::broadcast(const char* object, const char* message) {
    if (ork1Hooks.broadcast) ork1Hooks.broadcast(*this, object, message, nullptr, 0);
}

void Player::sendTextMouse(int event) {
    DisplayObject* field = focusedTextField();
    // A text that cannot have the focus may still have links.
    if (DisplayObject* target = mouseTarget.get(); !field && target && isText(*target)) field = target;
    if (field && playerHooks.textMouse) {
        playerHooks.textMouse(*field, static_cast<PlayerHooks::TextMouse>(event), mousePixels);
    }
    if (playerHooks.showLinkUnderMouse) playerHooks.showLinkUnderMouse(*this);
}

void Player::sendMouseEvent(int event, int32_t delta) {
    if (playerHooks.mouseEvent) {
        playerHooks.mouseEvent(*this, static_cast<PlayerHooks::MouseEvent>(event), mouseTarget.get(), delta);
    }
}

void Player::mouseMove(int32_t x, int32_t y) {
    if (!acceptsInput()) return;
    mouseInside = true;
    setMousePosition(x, y);
    findMouseTarget();
    sendClipEvent(kMouseMoveEvent);
    broadcast("Mouse", "onMouseMove");  // may remove the object: it is looked up again
    displayList.trackButton(mouseTarget.get(), mouseIsDown, false);
    sendTextMouse(PlayerHooks::kMove);
    sendMouseEvent(PlayerHooks::kMouseMove);
    finishEvent();
}

void Player::mouseDown(int32_t x, int32_t y) {
    if (!acceptsInput()) return;
    mouseInside = true;
    mouseIsDown = true;
    setMousePosition(x, y);
    findMouseTarget();
    sendClipEvent(kMouseDownEvent);
    broadcast("Mouse", "onMouseDown");
    displayList.trackButton(mouseTarget.get(), true, false);
    // Only text fields get the focus in this way; everything else takes it from them.
    DisplayObject* target = mouseTarget.get();
    setStageFocus(target && isSelectableText(*target) ? target : nullptr, kFocusByMouse);
    sendTextMouse(PlayerHooks::kPress);
    sendMouseEvent(PlayerHooks::kMouseDown);
    finishEvent();
}

void Player::mouseUp(int32_t x, int32_t y) {
    if (!acceptsInput()) return;
    mouseIsDown = false;
    setMousePosition(x, y);
    findMouseTarget();
    sendClipEvent(kMouseUpEvent);
    broadcast("Mouse", "onMouseUp");
    displayList.trackButton(mouseTarget.get(), false, false);
    sendTextMouse(PlayerHooks::kRelease);
    sendMouseEvent(PlayerHooks::kMouseUp);
    finishEvent();
}

void Player::mouseWheel(int32_t delta, int32_t x, int32_t y) {
    if (!acceptsInput()) return;
    setMousePosition(x, y);
    DisplayObject* target = findMouseTarget();
    if (target && isText(*target) && playerHooks.textWheel) playerHooks.textWheel(*target, delta);
    if (ork1Hooks.mouseWheel) ork1Hooks.mouseWheel(*this, delta);
    sendMouseEvent(PlayerHooks::kMouseWheel, delta);
    finishEvent();
}

void Player::mouseLeave() {
    if (!mouseInside) return;
    mouseInside = false;
    if (!acceptsInput()) return;
    findMouseTarget();
    displayList.trackButton(nullptr, mouseIsDown, false);
    sendMouseEvent(PlayerHooks::kMouseLeave);
    finishEvent();
}

void Player::contextClick(int32_t x, int32_t y) {
    if (!acceptsInput()) return;
    setMousePosition(x, y);
    DisplayObject* target = findMouseTarget();
    if (!target || !isSelectableText(*target)) return;
    setStageFocus(target, kFocusByMouse);
    if (playerHooks.placeCaret) playerHooks.placeCaret(*target, mousePixels);
}

void Player::mouseTargetChanged() {
    DisplayObject* field = mouseIsDown ? focusedTextField() : nullptr;
    if (field && playerHooks.scrollSelection && !isHeld()) playerHooks.scrollSelection(*field);
    if (!mouseInside || !acceptsInput()) return;
    if (displayList.trackButton(findMouseTarget(), mouseIsDown, false)) runActions(false);
    setCursor(updateCursor());
}

// --- Pointer

bool Player::isText(const DisplayObject& object) const {
    return object.character && object.character->kind == kEditTextKind;
}

bool Player::isSelectableText(DisplayObject& object) const {
    return isText(object) && playerHooks.isSelectable && playerHooks.isSelectable(object);
}

Player::Cursor Player::updateCursor() {
    constexpr Cursor kChoices[] = {kNoChange, kArrow, kPointingHand, kOpenHand, kIBeam};
    if (mouseHidden) return kHiddenCursor;
    if (cursorChoice > 0 && cursorChoice <= 4) return kChoices[cursorChoice];
    DisplayObject* target = mouseTarget.get();
    if (!target) return kArrow;
    if (isText(*target)) {
        if (playerHooks.isOverLink && playerHooks.isOverLink(*target, mousePixels)) return kPointingHand;
        return isSelectableText(*target) ? kIBeam : kArrow;
    }
    const bool reacts = (target->character && target->character->kind == kButtonKind) ||
                        target->hasButtonHandlers() || target->isInsideButton() ||
                        target->hasButtonModeAncestor();
    return reacts && target->boolMember("enabled", true) && target->boolMember("useHandCursor", true)
               ? kPointingHand
               : kArrow;
}

bool Player::setMouseHidden(bool visible) {
    const bool wasVisible = !mouseHidden;
    mouseHidden = !visible;
    setCursor(updateCursor());
    return wasVisible;
}
