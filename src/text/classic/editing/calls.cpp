/*
 * Passes the player's events and questions on to the text field that belongs to a display object.
 * Events mostly go through withField, which brings the layout up to date, does the work and asks
 * for a repaint if the field has changed. Questions look the field up directly and change nothing
 * here. An object without a field is accepted throughout: events do nothing, and questions get
 * false, 0 or an empty answer.
 */
#include <algorithm>

#include "display/display_list.h"
#include "player/calls/text.h"
#include "player/core/devices.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/bound_variables.h"
#include "text/classic/editing/edit_commands.h"
#include "text/classic/editing/link_styles.h"
#include "text/classic/editing/links.h"
#include "text/classic/editing/mouse_selection.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/text_field.h"
#include "text/classic/text_hit_test.h"

namespace {

// Lets the user work on an object's field, and shows the effect without waiting for the next frame.
template <class Work>
void withField(DisplayObject& object, Work work) {
    // The layout is validated first because the work reads lines and positions from it. `changed`
    // is what asks for the repaint, so work that alters only the look has to set it as well.
    TextField* field = TextField::of(object);
    if (!field) return;
    validateLayout(*field);
    work(*field);
    if (!field->changed || !field->displayObject) return;
    field->displayObject->invalidate();
    field->player.playback.updateRequested = true;
}

// No text is skipped, however few lines the field shows.
void scrollByWheel(TextField& field, int32_t lines) {
    // Downwards the step is limited beforehand, upwards afterwards, as the number of visible lines
    // depends on where the field has come to. With 3 lines visible, going from 10 up by 8 reaches
    // 2 and then steps back to 7, so the old first line follows right below the view.
    const int32_t before = field.scroll;
    scrollBy(field, std::min(lines, getVisibleLineCount(field)));
    while (before - field.scroll > getVisibleLineCount(field)) scrollBy(field, 1);
}

}  // namespace

void text_calls::mouse(DisplayObject& object, Mouse event, Point pixels) {
    // Indexed by the value of the event, so the handlers must keep the order of the Mouse
    // enumeration.
    constexpr void (*kHandlers[])(TextField&, Point) = {onMousePress, onMouseMove, onMouseRelease};
    withField(object, [=](TextField& field) { kHandlers[int(event)](field, pixels); });
}

void text_calls::scrollSelection(DisplayObject& object) {
    withField(object, autoScrollSelection);
}

void text_calls::placeCaret(DisplayObject& object, Point pixels) {
    withField(object, [=](TextField& field) { ::placeCaret(field, pixels); });
}

void text_calls::showLinkUnderMouse(Player& player) {
    DisplayObject* const root = player.displayList.stageRoot;
    for (DisplayObject* object = root; object; object = object->nextInTree(root)) {
        const TextField* styled = TextField::of(*object);
        if (!styled || !styled->styleSheet) continue;
        // Every field with a style sheet is told where the mouse is, not just the one below it, so
        // each can settle the look of its own links.
        withField(*object, [&](TextField& field) {
            updateLinkStyle(field, pointInField(field, player.devices.mousePixels));
        });
    }
}

void text_calls::wheel(DisplayObject& object, int32_t delta) {
    withField(object, [=](TextField& field) {
        // A positive delta turns towards the start of the text, which is a smaller scroll value.
        if (field.mouseWheelEnabled) scrollByWheel(field, -delta);
    });
}

bool text_calls::key(DisplayObject& object, const KeyEvent& event) {
    // Stays false when the object has no field, so the key is left to others.
    bool used = false;
    withField(object, [&](TextField& field) {
        updateBoundTextField(field);
        used = onKey(field, event);
    });
    return used;
}

// A click brings its own selection.
void text_calls::focus(DisplayObject& object, bool gained, Player::FocusReason reason) {
    withField(object, [=](TextField& field) {
        // Set before anything else, so that the caret is repainted even if the selection stays as
        // it is.
        field.changed = true;
        field.caretOn = gained;
        if (!gained) return onFocusLost(field);
        field.player.restartCaretBlink();
        // The insert mode belongs to the player's devices and is shared between fields; the one
        // that gains the focus takes it over.
        field.overwriteMode = field.player.devices.overwritesText;
        updateBoundTextField(field);
        if (reason != Player::kFocusByMouse) restoreSelection(field, reason == Player::kFocusByKey);
    });
}

void text_calls::blinkCaret(DisplayObject& object, bool show) {
    TextField* field = TextField::of(object);
    // With `show` the caret is turned on, or left on; without it each call flips the caret. The
    // layout is not touched, so withField is not needed.
    if (!field || !field->isEditable() || (show && field->caretOn)) return;
    field->caretOn = !field->caretOn;
    object.invalidate();
}

bool text_calls::isSelectable(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field && !field->hasFlag(TextField::kNoSelect);
}

bool text_calls::isInput(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field && !field->hasFlag(TextField::kReadOnly);
}

bool text_calls::isPassword(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field && field->hasFlag(TextField::kPassword);
}

bool text_calls::isLabel(const DisplayObject* object) {
    // Takes null, and objects of other kinds, which are sorted out before a field is looked up.
    const TextField* const field = object && object->isTextField() ? TextField::of(*object) : nullptr;
    return field && !field->isEditable();
}

text_calls::CaretPlace text_calls::caretPlace(DisplayObject& object) {
    TextField* field = TextField::of(object);
    return field ? caretInWindow(*field) : CaretPlace();
}

bool text_calls::isOverLink(DisplayObject& object, Point pixels) {
    TextField* field = TextField::of(object);
    return field && hitTestLink(*field, pointInField(*field, pixels));
}

std::unique_ptr<UrlRequest> text_calls::linkAt(DisplayObject& object, Point pixels) {
    TextField* field = TextField::of(object);
    std::optional<TextLink> link = field ? hitTestLink(*field, pointInField(*field, pixels)) : std::nullopt;
    // Also covers a missing field, whose link is empty; below this line `field` is not null.
    if (!link || !leadsToPage(*link)) return nullptr;
    // Replaces the movie's own target in this copy of the link, so the page opens in a new window.
    link->target = "_blank";
    return requestOf(*field, *link);
}

uint32_t text_calls::editMenuState(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field ? getEditCommandState(*field) : 0;
}

void text_calls::beforeSeek(Player& player) {
    saveTextFocus(player);
}

void text_calls::afterSeek(Player& player) {
    forgetSavedTextFocus(player);
}
