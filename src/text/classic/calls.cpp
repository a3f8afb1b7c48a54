/*
 * Connects display objects to their classic text fields. The display list draws and measures
 * through `textFieldOps`, and the `text_calls` functions find an object's field with
 * `TextField::of` and pass the work on to layout, variables, images or drawing. Functions that
 * test the result accept an object without a field; the others dereference it at once, so their
 * callers must know there is one. Two pieces of state last between calls: the digest in
 * `shownText`, which tells whether a field looks as it did before, and the player's list of fields
 * with new images.
 */
#include <algorithm>
#include <array>
#include <optional>
#include <type_traits>
#include <utility>

#include "display/character_kind.h"
#include "display/display_list.h"
#include "foundation/digest.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "text/classic/aa/smooth_static_text.h"
#include "text/classic/bound_variables.h"
#include "text/classic/drawing/embedded_font.h"
#include "text/classic/drawing/field_drawing.h"
#include "text/classic/drawing/static_device_text.h"
#include "text/classic/inline_images.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/render_settings.h"
#include "text/classic/text_field.h"

namespace {

bool draw(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    TextField* field = TextField::of(object);
    // An object without a field counts as drawn, so the answer is true.
    return !field || drawTextField(*field, request.context, request.clipOnly);
}

void addFormat(uint64_t* digest, const TextFormatRecord& format) {
    for (const std::string* text : {&format.legacyFontName, &format.fontName, &format.url, &format.target})
        addTextToDigest(digest, *text);
    // The casts give all elements one type, which `std::array` needs to deduce its own.
    addToDigest(digest, std::array{int64_t{format.styleFlags}, int64_t{format.color}, int64_t{format.size},
                                   int64_t{format.letterSpacing}});
}

void addFormat(uint64_t* digest, const ParagraphFormat& format) {
    addToDigest(digest, std::array{format.align, format.leftMargin, format.rightMargin, format.indent,
                                   format.leading, format.blockIndent, int32_t{format.bullet}});
    for (const int32_t stop : format.tabStops) addToDigest(digest, stop);
}

void addImage(uint64_t* digest, const TextImage& image) {
    for (const std::string* text : {&image.source, &image.linkUrl, &image.linkTarget})
        addTextToDigest(digest, *text);
    addToDigest(digest, std::array{image.anchor, image.width, image.height, image.hspace, image.vspace,
                                   image.flowY, int32_t{image.align}});
}

// Of all that the field draws, and that a script can change.
uint64_t digestOf(const TextField& field) {
    uint64_t digest = 0;
    const auto addLetters = [&](const TextFormatRecord& format) {
        addFormat(&digest, format);
        // With outlines, the same format can look different once its font turns up, so the font's
        // character goes in by address, or null while there is none.
        if (!field.hasFlag(TextField::kUseOutlines)) return;
        const std::optional<EmbeddedFont> font = findEmbeddedFont(field, format);  // may have come since
        addToDigest(&digest, font ? &font->character() : nullptr);
    };
    static_assert(std::has_unique_object_representations_v<FieldLooks>);  // or gaps would count, too
    // The explicit type takes only the `FieldLooks` part of the field, whose bytes can be compared
    // as they are.
    addToDigest<FieldLooks>(&digest, field);
    addToDigest(&digest, field.isEditable());
    if (const TextRenderSettings* const smoothing = field.displayObject->ext->fontRenderingState.get()) {
        addToDigest(&digest, std::array{smoothing->antiAliasType, smoothing->gridFitType});
        addToDigest(&digest, std::array{smoothing->thickness, smoothing->sharpness});
    }
    for (const TextImage* image = field.images; image; image = image->next) addImage(&digest, *image);
    addLetters(field.defaultFormat);
    addFormat(&digest, field.defaultParagraphFormat);
    // Neither index is meant to match a real format, so the first cell adds both of its own. After
    // that a format goes in only where it changes: cells with formats 0, 0, 1 add format 0 once,
    // then format 1. As `last` outlives the line, a run that crosses a line break isn't added
    // again.
    TextCell last{0, UINT16_MAX, UINT16_MAX};
    for (int32_t line = 0; line < field.lineCount(); ++line) {
        for (const TextCell& cell : field.line(line).cells) {
            if (cell.format != last.format) addLetters(field.formats[cell.format]);
            if (cell.paragraphFormat != last.paragraphFormat)
                addFormat(&digest, field.paragraphFormats[cell.paragraphFormat]);
            addToDigest(&digest, cell.code);
            last = cell;
        }
    }
    return digest;
}

// Asking for the bounds can lay the field out, as `updateLayout` runs first.
void bounds(const DisplayObject& object, bool, Rect* out) {
    TextField* field = TextField::of(object);
    *out = field ? updateLayout(*field) : object.character->shapeBounds;
}

}  // namespace

// A constant at namespace level is private to its source file unless it is declared `extern`.
extern const CharacterKindOps textFieldOps = {.draw = draw, .bounds = bounds};

void text_calls::createField(DisplayObject& object) {
    object.setTextField(gcNew<TextField>(object.player().gc, 0, object));
    if (TextField* field = TextField::of(object)) bindVariable(*field);
}

void text_calls::layOut(DisplayObject& object) {
    TextField* field = TextField::of(object);
    if (!field) return;
    if (!object.parent) unbindVariable(*field);  // a button's hit area: no script may run in a hit test
    validateLayout(*field);
    updateFromVariable(*field);
}

// Scripts on the stack may still work with the field; the collector frees it.
void text_calls::releaseField(DisplayObject& object) {
    // The object must let go of the field last, since both steps before still find it through the
    // object. Clearing `displayObject` keeps a field that lives on from pointing to an object that
    // may be gone.
    unbindVariable(*TextField::of(object));
    TextField::of(object)->displayObject = nullptr;
    object.setTextField(nullptr);
}

bool text_calls::takeSameText(DisplayObject& object) {
    TextField& field = *TextField::of(object);
    // Zero stands for "not known" and never counts as the same. Digests 7 and 7 in a row answer
    // false, then true; a call without `kPixelsChanged` stores 0, so the next 7 answers false
    // again.
    const uint64_t now = object.hasFlag(DisplayObject::kPixelsChanged) ? digestOf(field) : 0;
    return std::exchange(field.shownText, now) == now && now;
}

void text_calls::invalidated(DisplayObject& object) {
    checkScrollChanged(*TextField::of(object));
}

void text_calls::resize(DisplayObject& object, bool width, double pixels) {
    TextField* field = TextField::of(object);
    if (!field) return;
    // This is a reference to the field's own rectangle, so the assignment to `side` below moves
    // the edge itself.
    Rect& bounds = updateLayout(*field);
    int32_t& side = width ? bounds.xmax : bounds.ymax;
    // The opposite edge stays put: a width of 100 pixels sets `xmax` to `xmin` plus 100 *
    // `kTwipsPerPixel`, with each term converted on its own.
    const int32_t wanted =
        toLayoutUnits(width ? bounds.xmin : bounds.ymin) + toLayoutUnits(pixels * kTwipsPerPixel);
    // An unchanged size leaves `givenSides` alone and causes no redraw.
    if (side == wanted) return;
    side = wanted;
    if (width) field->givenSides = {};
    field->boundsChanged = true;
    object.invalidate();
}

Rect text_calls::areaOfLetters(DisplayObject& object, const Rect& box) {
    TextField* field = TextField::of(object);
    if (!field) return box;
    // How many twips one unit of the field's layout has, since the reach below comes in those
    // units.
    const int32_t twips = kTwipsPerPixel / unitsPerPixel(*field);
    const auto beyondBox = [twips](int32_t length) {
        // The box already includes the gutter, so only what goes past it counts. If a reach came
        // to 60 twips and the gutter were 40, 20 would be added; a shorter reach adds nothing
        // rather than shrinking the box.
        return std::max(toLayoutUnits(double(length) * twips) - TextField::kGutter, 0);
    };
    const LetterReach reach = reachOfLetters(*field);
    return LetterReach{beyondBox(reach.above), beyondBox(reach.below), beyondBox(reach.beside)}.around(box);
}

// Only what was a static text before the author's tool made a field of it.
bool text_calls::snapshot(DisplayObject& object, std::u16string* out) {
    const TextField* field = TextField::of(object);
    // On false, `out` keeps what it had.
    if (!field || !field->hasFlag(TextField::kWasStatic)) return false;
    *out = field->textOfRange(0, field->textLength(), u'\r');
    return true;
}

void text_calls::forgetInlineObject(DisplayObject& object, DisplayObject& child) {
    forgetImageClip(*TextField::of(object), child);
}

void text_calls::makeRoomForImages(Player& player) {
    // The list stays as it is, since `announceImages` still needs it. A listed object may have
    // lost its field by now.
    for (const Member<DisplayObject>& object : player.displayList.fieldsWithNewImages)
        if (TextField* const field = TextField::of(*object)) validateSizeAndLayout(*field);
}

void text_calls::announceImages(Player& player) {
    CollectedList<Member<DisplayObject>>& fields = player.displayList.fieldsWithNewImages;
    if (fields.empty()) return;
    makeRoomForImages(player);
    // Takes no more entries than the list had at the start, so fields that keep queueing
    // themselves can't hold it here for ever. The test for an empty list covers entries that
    // vanish meanwhile.
    for (uint32_t left = fields.size(); left && !fields.empty(); --left) {
        TextField* const field = TextField::of(*fields[0]);
        // Removed before its announcements, so that an entry added during them isn't the one taken
        // out.
        fields.removeAt(0);
        if (!field) continue;
        // One announcement per image: a count of 3 gives three. The count is cleared first, so
        // images that arrive meanwhile are counted afresh.
        for (int32_t images = std::exchange(field->newImages, 0); images; --images) field->announceChange();
    }
    player.runActions(false);
}

void text_calls::updateBoundFields(Player& player) {
    updateBoundTextFields(player);
}

void text_calls::updateAllFields(Player& player) {
    makeRoomForImages(player);
    // Reading anew may run accessors, and their stores only mark other fields; the update after it
    // takes those in.
    readVariablesAnew(player);
    updateBoundTextFields(player);
}

bool text_calls::drawWithDeviceFonts(DisplayObject& text, const DrawContext& context) {
    // Without the leading `::`, the lookup would start in `text_calls` and find this very
    // function.
    return ::drawWithDeviceFonts(text, context);
}

bool text_calls::drawSmooth(DisplayObject& text, const DrawContext& context, OutlineDrawing* drawing) {
    return drawSmoothStaticText(text, context, drawing);
}
