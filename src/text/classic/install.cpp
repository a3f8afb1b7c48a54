/*
 * Connects text fields to the display code by filling displayHooks with the functions below. A
 * field is attached to its DisplayObject by create and detached by release; between the two, the
 * hooks find it through TextField::of. Layout comes before the update from the bound variable, and
 * a size set from outside is written straight into the field's bounds.
 */
#include "text/classic/install.h"

#include "display/display_hooks.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "text/classic/aa/smooth_static_text.h"
#include "text/classic/bound_variables.h"
#include "text/classic/drawing/field_drawing.h"
#include "text/classic/drawing/static_device_text.h"
#include "text/classic/editing/editing_hooks.h"
#include "text/classic/inline_images.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/text_field.h"

namespace {

void create(DisplayObject& object) {
    object.setTextField(gcNew<TextField>(object.player().gc, 0, object));
    if (TextField* field = TextField::of(object)) bindVariable(*field);
}

void layOut(DisplayObject& object) {
    TextField* field = TextField::of(object);
    if (!field) return;
    if (!object.parent) unbindVariable(*field);  // a button's hit area: no script may run in a hit test
    // The variable is read after the layout. For an object without a parent the binding was just
    // removed, so the update that follows has no variable to go by.
    validateLayout(*field);
    updateFromVariable(*field);
}

// Scripts on the stack may still work with the field; the collector frees it.
void release(DisplayObject& object) {
    // Unbinding comes first, while field and object still point at each other. Afterwards
    // displayObject is null for scripts that still hold the field, so code working on it must test
    // for that.
    unbindVariable(*TextField::of(object));
    TextField::of(object)->displayObject = nullptr;
    object.setTextField(nullptr);
}

// The check for changed scrolling runs even when `scrolled` is null; the pointer merely asks for
// its result.
void invalidated(DisplayObject& object, uint32_t, uint8_t* scrolled) {
    const bool told = checkScrollChanged(*TextField::of(object));
    if (scrolled) *scrolled = told;
}

// Moves the right or bottom edge and leaves the left or top one in place. With xmin at 40, a width
// of 100 pixels gives 40 + 100 * 20 = 2040 for xmax.
void resize(DisplayObject& object, bool width, double pixels) {
    constexpr double kTwips = 20;
    TextField* field = TextField::of(object);
    if (!field) return;
    // This is a reference to the field's own bounds, so writing to `side` below changes the field.
    // A field that sizes itself is fitted to its text first.
    Rect& bounds = updateLayout(*field);
    int32_t& side = width ? bounds.xmax : bounds.ymax;
    const int32_t wanted = toLayoutUnits(width ? bounds.xmin : bounds.ymin) + toLayoutUnits(pixels * kTwips);
    // An unchanged size must not mark the bounds as changed or cause a redraw.
    if (side == wanted) return;
    side = wanted;
    field->boundsChanged = true;
    object.invalidate();
}

// Only what was a static text before the author's tool made a field of it.
bool snapshot(DisplayObject& object, std::u16string* out) {
    const TextField* field = TextField::of(object);
    // On false, `out` is left untouched.
    if (!field || !field->hasFlag(TextField::kWasStatic)) return false;
    *out = field->textOfRange(0, field->textLength(), u'\r');
    return true;
}

bool draw(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    TextField* field = TextField::of(object);
    return !field || drawTextField(*field, request.context);
}

// The object is const, yet asking for its bounds may lay the text out and resize the field.
void bounds(const DisplayObject& object, bool, Rect* out) {
    TextField* field = TextField::of(object);
    *out = field ? updateLayout(*field) : object.character->shapeBounds;
}

}  // namespace

void installClassicText() {
    displayHooks.createTextField = create;
    displayHooks.layoutTextField = layOut;
    displayHooks.releaseTextField = release;
    displayHooks.textInvalidated = invalidated;
    displayHooks.resizeTextField = resize;
    displayHooks.snapshotText = snapshot;
    displayHooks.forgetInlineObject = [](DisplayObject& object, DisplayObject& child) {
        forgetImageClip(*TextField::of(object), child);
    };
    displayHooks.drawSmoothText = drawSmoothStaticText;
    displayHooks.textField = {.draw = draw, .bounds = bounds};
    displayHooks.drawWithDeviceFonts = drawWithDeviceFonts;
    installTextEditing();
}
