#include <algorithm>
#include <vector>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/stage_space.h"
#include "platform/host/input_method.h"
#include "player/calls/events.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/calls/text.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/quiet_check.h"
#include "vm1/object/ork1_object.h"

// What an input method is composing belongs to the field in which the user has begun it.
static void finishWord(DisplayObject& field) {
    if (const std::string word = host::takeComposed(&field); !word.empty())
        text_calls::key(field, {.word = word});
}

// Empty for a button: whatever state it shows, it is as large as its hit area.
static Rect ownArea(DisplayObject& object) {
    Rect area;
    const bool isButton = object.character && object.character->kind == kButtonKind;
    if (!isButton) object.computeBounds(Matrix(), &area, true, false);
    return area;
}

void Player::setStageFocus(DisplayObject* object, FocusReason reason, bool mayShowRect) {
    if (input.focus.inKeyEvent && reason == kFocusByScript) input.focus.changedInKeyEvent = true;
    // The settings panel has the keys: what a movie focuses meanwhile gets them afterwards.
    if (input.focus.savedForPanel && object && reason == kFocusByScript) {
        input.focus.saved = object;
        return;
    }
    if (lifetime.closing) return;
    // Whoever hears of its text may move the focus, too.
    if (input.focus.object && input.focus.object != object) finishWord(*input.focus.object);
    DisplayObject* old = input.focus.object;
    if (old == object) return;
    // A listener may refuse, or move the focus itself.
    if (reason != kFocusByScript &&
        (event_calls::keepsFocus(*this, old, object, reason) || input.focus.object != old))
        return;
    if (input.focus.rectShown) displayList.invalidateFocusRect(old);
    displayList.focusRect.setEmpty();
    input.focus.object = object;
    // A script may focus a new text field first and then give it its size.
    const bool hasSize = object && !(reason == kFocusByScript && object->isTextField());
    input.focus.area = hasSize ? ownArea(*object) : Rect();
    if (object && reason != kFocusByScript) input.moviesWithKeyboard = MoviesActedOn(*this, object);
    input.focus.rectShown = object && mayShowRect && reason != kFocusByMouse && !object->isTextField();

    if (old && old->isTextField()) text_calls::focus(*old, false, reason);
    if (object && object->isTextField()) text_calls::focus(*object, true, reason);
    if (input.focus.rectShown || displayList.keyButton.object) {
        displayList.trackFocus(input.focus.rectShown ? object : nullptr, false);
    } else if (displayList.keysHaveMouseButton) {
        displayList.trackMouse(input.mouseTarget.get(), devices.mouseIsDown);  // the mouse has it back
        // Outside of the window it moves no more, and would never let go of what the keys have pressed.
        if (!devices.mouseInside) displayList.trackMouse(nullptr, devices.mouseIsDown);
    }
    ork1_calls::focusChanged(*this, old, object);
    event_calls::focusChanged(*this, old, object);
    invalidateFocusRect();
}

// -1: as the player has it. In a level a main timeline of the first machine sets that for the whole player;
// in a clip it does so for what it holds.
static int8_t wantedFocusRect(const DisplayObject& object) {
    int8_t wanted = object.ext->focusRect;
    for (const DisplayObject* around = object.parent; wanted < 0 && around; around = around->parent) {
        const bool isLoaded = around->character && around->character->kind == kLoadedMovieKind;
        if (isLoaded && !around->isOrk2Content()) wanted = around->ext->focusRect;
    }
    return wanted;
}

void Player::invalidateFocusRect() {
    DisplayObject* object = input.focus.object;
    if (!object || !input.focus.rectShown) return;
    displayList.invalidateFocusRect(object);
    displayList.focusRect.setEmpty();
    const int8_t wanted = wantedFocusRect(*object);
    if (wanted == 0 || (wanted < 0 && !displayList.focusRectEnabled)) return;
    if (!object->isSelfOrDescendantOf(displayList.stageRoot)) return;
    Rect bounds;
    object->focusBounds(&bounds);
    displayList.stageMatrix.transformRect(bounds, &displayList.focusRect);
    displayList.invalidateFocusRect(object);
}

void Player::resetFocusIfInside(DisplayObject* object) {
    if (input.focus.object && input.focus.object->isSelfOrDescendantOf(object)) invalidateFocusRect();
}

void Player::saveFocusForPanel() {
    if (input.focus.savedForPanel) return;
    input.focus.savedForPanel = true;
    input.focus.saved = input.focus.object;
    input.focus.savedRectShown = input.focus.rectShown;
    setStageFocus(nullptr, kFocusByScript);
}

void Player::restoreFocusAfterPanel() {
    if (!input.focus.savedForPanel) return;
    input.focus.savedForPanel = false;
    setStageFocus(input.focus.saved, kFocusByScript, input.focus.savedRectShown);
    input.focus.saved = nullptr;
}

DisplayObject* Player::focusedTextField() const {
    DisplayObject* const focused = input.focus.object;
    if (!focused || !focused->isTextField()) return nullptr;
    const bool hears = input.focus.isUnseen || focused->isSelfOrDescendantOf(displayList.stageRoot);
    return hears ? focused : nullptr;
}

// --- Tab order

namespace {

struct TabStop {
    DisplayObject* object;
    uint32_t index;  // objects without one come last
    Rect place;
};

SecurityContext* rightsOf(const DisplayObject& object) {
    const Movie* const movie = object.contentMovie();
    return movie ? movie->securityContext.get() : nullptr;
}

// Most of their heights lie side by side.
bool areInOneRow(const Rect& a, const Rect& b) {
    const int64_t shared = int64_t{std::min(a.ymax, b.ymax)} - std::max(a.ymin, b.ymin);
    return shared * 2 >= std::max(int64_t{a.ymax} - a.ymin, int64_t{b.ymax} - b.ymin);
}

// By index, then row by row, each from left to right. A row begins with the object that reaches highest.
void sortStops(std::vector<TabStop>& stops) {
    std::ranges::stable_sort(stops, {},
                             [](const TabStop& stop) { return std::pair(stop.index, stop.place.ymin); });
    for (auto row = stops.begin(); row != stops.end();) {
        const TabStop first = *row;
        const auto below = std::partition_point(row + 1, stops.end(), [&](const TabStop& stop) {
            return stop.index == first.index && stop.place.ymin <= first.place.ymax;
        });
        const auto next = std::stable_partition(
            row + 1, below, [&](const TabStop& stop) { return areInOneRow(first.place, stop.place); });
        std::stable_sort(row, next,
                         [](const TabStop& a, const TabStop& b) { return a.place.xmin < b.place.xmin; });
        row = next;
    }
}

// Stops of movies that are closed to each other do not mix, and the window's own movie comes first: from a
// page's name field the Tab key leads to its password field, whatever place an advertisement has given its
// own.
void partClosedMovies(Player& player, std::vector<TabStop>& stops) {
    const QuietCheck quiet(player);
    std::vector<TabStop> parted;
    SecurityContext* first = player.securityContextOfRoot();
    for (; !stops.empty(); first = stops.empty() ? nullptr : rightsOf(*stops[0].object)) {
        const auto rest = std::ranges::stable_partition(stops, [&](const TabStop& stop) {
            SecurityContext* const other = rightsOf(*stop.object);
            return first == other || (first && other && first->sharesWith(*other));
        });
        parted.insert(parted.end(), stops.begin(), rest.begin());
        stops.erase(stops.begin(), rest.begin());
    }
    stops = std::move(parted);
}

// A frame or an opened list that comes with the focus changes nobody's turn: the area from before counts,
// wherever the object lies by now and however large it is.
void leaveOutGrowth(DisplayObject& focused, const Rect& before, Rect* place) {
    const Rect now = ownArea(focused);
    if (now == before || !(now.contains(before) || before.contains(now))) return;
    place->setEmpty();
    for (int i = 0; i < 4; ++i) {
        Point corner = before.getCorner(i);
        localToStage(focused, &corner);
        place->includePoint(corner);
    }
}

}  // namespace

bool Player::isTabStop(DisplayObject& object) const {
    if (!object.character) return false;
    const bool isInput = object.isTextField() && text_calls::isInput(object);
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
            o->focusBounds(&stop.place);
            if (o == input.focus.object) leaveOutGrowth(*o, input.focus.area, &stop.place);
            stops.push_back(stop);
        }
        const bool enter = visible && o->character && o->character->kind != kButtonKind &&
                           o->boolMember("tabChildren", true);
        o = o->nextInTree(root, !enter);
    }
    if (stops.empty()) return;
    sortStops(stops);
    partClosedMovies(*this, stops);
    auto now = std::find_if(stops.begin(), stops.end(),
                            [&](const TabStop& stop) { return stop.object == input.focus.object; });
    const size_t count = stops.size();
    size_t next = backward ? count - 1 : 0;
    if (now != stops.end()) next = (now - stops.begin() + (backward ? count - 1 : 1)) % count;
    setStageFocus(stops[next].object, kFocusByKey);
}
