#include <algorithm>
#include <vector>

#include "display/display_object.h"
#include "player/calls/events.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "vm1/object/ork1_object.h"

void Player::setStageFocus(DisplayObject* object, FocusReason reason, bool mayShowRect) {
    if (focus.inKeyEvent && reason == kFocusByScript) focus.changedInKeyEvent = true;
    // The settings panel has the keys: what a movie focuses meanwhile gets them afterwards.
    if (focus.savedForPanel && object && reason == kFocusByScript) {
        focus.saved = object;
        return;
    }
    DisplayObject* old = focus.object;
    if (closing || old == object) return;
    // A listener may refuse, or move the focus itself.
    if (reason != kFocusByScript &&
        (event_calls::keepsFocus(*this, old, object, reason) || focus.object != old))
        return;
    if (focus.rectShown) displayList.invalidateFocusRect(old);
    displayList.focusRect.setEmpty();
    focus.object = object;
    focus.rectShown = object && mayShowRect && reason != kFocusByMouse && !isText(*object);

    if (old && isText(*old)) text_calls::focus(*old, false, reason);
    if (object && isText(*object)) text_calls::focus(*object, true, reason);
    if (focus.rectShown || displayList.keyButton.object) {
        displayList.trackButton(focus.rectShown ? object : nullptr, false, true);
    } else if (displayList.keysHaveMouseButton) {
        displayList.trackButton(mouseTarget.get(), mouseIsDown, false);  // the mouse has it back
    }
    ork1_calls::focusChanged(*this, old, object);
    event_calls::focusChanged(*this, old, object);
    invalidateFocusRect();
}

void Player::invalidateFocusRect() {
    DisplayObject* object = focus.object;
    if (!object || !focus.rectShown) return;
    displayList.invalidateFocusRect(object);
    displayList.focusRect.setEmpty();
    const int8_t wanted = object->ext->focusRect;
    if (wanted == 0 || (wanted < 0 && !displayList.focusRectEnabled)) return;
    Rect bounds;
    object->focusBounds(&bounds);
    displayList.stageMatrix.transformRect(bounds, &displayList.focusRect);
    displayList.invalidateFocusRect(object);
}

void Player::resetFocusIfInside(DisplayObject* object) {
    if (focus.object && focus.object->isSelfOrDescendantOf(object)) invalidateFocusRect();
}

void Player::saveFocusForPanel() {
    if (focus.savedForPanel) return;
    focus.savedForPanel = true;
    focus.saved = focus.object;
    focus.savedRectShown = focus.rectShown;
    setStageFocus(nullptr, kFocusByScript);
}

void Player::restoreFocusAfterPanel() {
    if (!focus.savedForPanel) return;
    focus.savedForPanel = false;
    setStageFocus(focus.saved, kFocusByScript, focus.savedRectShown);
    focus.saved = nullptr;
}

DisplayObject* Player::focusedTextField() const {
    return focus.object && isText(*focus.object) ? focus.object.get() : nullptr;
}

// --- Tab order

namespace {

struct TabStop {
    DisplayObject* object;
    uint32_t index;  // objects without one come last
    Rect place;
    bool operator<(const TabStop& other) const {
        if (index != other.index) return index < other.index;
        if (place.ymin != other.place.ymin) return place.ymin < other.place.ymin;
        return place.xmin < other.place.xmin;
    }
};

}  // namespace

bool Player::isTabStop(DisplayObject& object) const {
    if (!object.character) return false;
    const bool isInput = isText(object) && text_calls::isInput(object);
    const bool byNature = object.character->kind == kButtonKind || isInput || object.hasButtonHandlers();
    // A shape would answer for the clip that it is in.
    const bool isScripted = object.ork2Object() || object.hasOwnTimeline();
    return isScripted ? object.boolMember("tabEnabled", byNature) : byNature;
}

void Player::moveFocus(bool backward) {
    const DisplayObject* const panel = storage_calls::panel(*this);
    const DisplayObject* const root = panel ? panel : displayList.stageRoot.get();
    std::vector<TabStop> stops;
    for (DisplayObject* o = root->firstChild; o;) {
        const bool visible = o->hasFlag(DisplayObject::kVisible);
        if (visible && isTabStop(*o)) {
            TabStop stop{o, static_cast<uint32_t>(o->ext->tabIndex), {}};
            o->pixelBounds(&stop.place);
            stops.push_back(stop);
        }
        const bool enter = visible && o->character && o->character->kind != kButtonKind &&
                           o->boolMember("tabChildren", true);
        o = o->nextInTree(root, !enter);
    }
    if (stops.empty()) return;
    std::stable_sort(stops.begin(), stops.end());
    auto now = std::find_if(stops.begin(), stops.end(),
                            [&](const TabStop& stop) { return stop.object == focus.object; });
    const size_t count = stops.size();
    size_t next = backward ? count - 1 : 0;
    if (now != stops.end()) next = (now - stops.begin() + (backward ? count - 1 : 1)) % count;
    setStageFocus(stops[next].object, kFocusByKey);
}
