/*
 * Carries the player's mouse, wheel, key, focus and caret events to the text field behind a
 * display object. installTextEditing() enters the handlers in the hook tables of the player, the
 * first script machine and the movie. Handlers that work on a field run inside withField(), which
 * brings the layout up to date, does the work and asks for a redraw if the field's changed flag is
 * set afterwards. Plain questions, such as whether an object takes input, read the field directly
 * and answer false or 0 for an object without one.
 */
#include "text/classic/editing/editing_hooks.h"

#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/movie_hooks.h"
#include "player/movie/movie_thread.h"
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
    TextField* field = TextField::of(object);
    if (!field) return;
    validateLayout(*field);
    work(*field);
    // The display object is looked at after the work, not before: a followed link may run a
    // script, and the field can be without its object by then.
    if (!field->changed || !field->displayObject) return;
    field->displayObject->invalidate();
    field->player.updateRequested = true;
}

void textMouse(DisplayObject& object, PlayerHooks::TextMouse event, Point pixels) {
    // The event serves as the index, so this order must match PlayerHooks::TextMouse: 0 is the
    // press, 1 the move, 2 the release.
    constexpr void (*kHandlers[])(TextField&, Point) = {onMousePress, onMouseMove, onMouseRelease};
    withField(object, [=](TextField& field) { kHandlers[event](field, pixels); });
}

void showLinkUnderMouse(Player& player) {
    DisplayObject* const root = player.displayList.stageRoot;
    for (DisplayObject* object = root; object; object = object->nextInTree(root)) {
        const TextField* styled = TextField::of(*object);
        // Without a style sheet there are no hover styles, so other fields are spared the layout
        // check and the hit test.
        if (!styled || !styled->styleSheet) continue;
        withField(*object,
                  [&](TextField& field) { updateLinkStyle(field, pointInField(field, player.mousePixels)); });
    }
}

void textWheel(DisplayObject& object, int32_t delta) {
    withField(object, [=](TextField& field) {
        // The sign turns around: a delta of 3 scrolls by -3 lines, towards the start of the text.
        if (field.mouseWheelEnabled) scrollBy(field, -delta);
    });
}

bool textKey(DisplayObject& object, const KeyEvent& event) {
    bool used = false;
    withField(object, [&](TextField& field) {
        // Has to come before the key, so that the key acts on whatever text and selection this
        // leaves.
        updateBoundTextField(field);
        used = onKey(field, event);
    });
    return used;
}

// A click brings its own selection. Whoever comes by the Tab key can type over all that is there.
void textFocus(DisplayObject& object, bool gained, int reason) {
    withField(object, [=](TextField& field) {
        // Set by hand, because setSelection() returns early when the selection stays the same, and
        // the caret would then come or go without a redraw.
        field.changed = true;
        field.caretOn = gained;
        if (!gained) return onFocusLost(field);
        field.overwriteMode = field.player.overwritesText;
        updateBoundTextField(field);
        // With both ends at -1 restoreSelection() marks the whole text instead of the range noted
        // earlier.
        if (reason == Player::kFocusByKey) field.savedSelectionStart = field.savedSelectionEnd = -1;
        if (reason != Player::kFocusByMouse) restoreSelection(field);
    });
}

void blinkCaret(DisplayObject& object, bool show) {
    TextField* field = TextField::of(object);
    // With show set the caret is only ever turned on; without it each call flips the caret, which
    // makes it blink.
    if (!field || !field->isEditable() || (show && field->caretOn)) return;
    field->caretOn = !field->caretOn;
    object.invalidate();
}

bool isSelectable(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field && !field->hasFlag(TextField::kNoSelect);
}

bool isInput(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field && !field->hasFlag(TextField::kReadOnly);
}

bool isOverLink(DisplayObject& object, Point pixels) {
    TextField* field = TextField::of(object);
    return field && hitTestLink(*field, pointInField(*field, pixels));
}

uint32_t editMenuState(DisplayObject& object) {
    const TextField* field = TextField::of(object);
    return field ? getEditCommandState(*field) : 0;
}

}  // namespace

void installTextEditing() {
    playerHooks.textMouse = textMouse;
    playerHooks.scrollSelection = [](DisplayObject& object) { withField(object, autoScrollSelection); };
    playerHooks.showLinkUnderMouse = showLinkUnderMouse;
    playerHooks.textWheel = textWheel;
    playerHooks.textKey = textKey;
    playerHooks.textFocus = textFocus;
    playerHooks.placeCaret = [](DisplayObject& object, Point pixels) {
        withField(object, [=](TextField& field) { placeCaret(field, pixels); });
    };
    playerHooks.blinkCaret = blinkCaret;
    playerHooks.isSelectable = isSelectable;
    playerHooks.isInput = isInput;
    playerHooks.isOverLink = isOverLink;
    playerHooks.editMenuState = editMenuState;

    ork1Hooks.updateBoundTextFields = updateBoundTextFields;
    // These two belong together: what is saved before a seek is dropped once the seek is over.
    movieHooks.beforeSeek = [](TimelineThread& timeline) { saveTextFocus(*timeline.player); };
    movieHooks.afterSeek = [](TimelineThread& timeline) { forgetSavedTextFocus(*timeline.player); };
}
