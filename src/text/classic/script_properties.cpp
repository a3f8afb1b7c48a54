/*
 * Changes a field and reads its measures in the units that scripts use. The setters of flags and
 * smoothing return early when nothing differs; otherwise they drop the cached values that depend
 * on the change and bring the lines up to date. Text is replaced by way of the selection, so
 * `replaceText` borrows that and gives it back. Widths and sideways distances pass through the
 * device matrix or its inverse, unless the field uses outlines.
 */
#include "text/classic/script_properties.h"

#include <algorithm>
#include <utility>

#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/script_text_format.h"
#include "text/classic/text_insertion.h"

// The fields that scripts make share one definition. Before version 7 it is the root movie's, whose version
// and fonts they then have; but never its rights, when those are others, nor its version when that knows no
// such fields: scripts could not name them.
Character* emptyFieldCharacter(Movie& own) {
    Movie& root = *own.player->rootMovie;
    // A missing security context on either side counts as another domain.
    const bool sameDomain = own.securityContext && root.securityContext &&
                            own.securityContext->domainRecord() == root.securityContext->domainRecord();
    const bool knowsFields = !root.usesOrk2() && getMovieVersion(&root) >= 6;
    // A version 6 movie under a version 8 root of the same domain that does not use Ork2 gets the
    // root's definition; a version 7 movie keeps its own.
    Movie& movie = getMovieVersion(&own) < 7 && sameDomain && knowsFields ? root : own;
    return movie.dictionary.own<EditTextCharacter>(&movie, CharacterDictionary::kEmptyFieldId);
}

void setFieldSize(TextField& field, int32_t width, int32_t height) {
    Rect::fromPoints(0, 0, twipsOfPixels(width), twipsOfPixels(height), &field.bounds);
    field.boundsChanged = true;
}

void showChange(TextField& field) {
    if (field.displayObject) field.displayObject->invalidate(DisplayObject::kPixelsChanged);
}

void changeFlag(TextField& field, TextField::Flag flag, bool on) {
    if (on == field.hasFlag(flag)) return;
    field.setFlag(flag, on);
    if (flag == TextField::kWordWrap && on) takeSidesBack(field);
    if (flag == TextField::kReadOnly) {
        field.invalidateExtent();           // the caret needs room
        if (!on) takeWaitingFormat(field);  // and the colour of the text there
    }
    if (flag == TextField::kPassword) {
        field.invalidateMetrics();
        relayoutText(field);
    }
    validateLayout(field);
}

void changeSmoothing(TextField& field, int32_t TextRenderSettings::*setting, int32_t type) {
    // The exchange stores the new type while it compares, so the same one again costs no new
    // layout. Without a display object there is nowhere to store it.
    if (!field.displayObject ||
        std::exchange(ensureTextRenderSettings(*field.displayObject).*setting, type) == type)
        return;
    field.invalidateMetrics();
    relayoutText(field);
}

void replaceSelection(TextField& field, std::u16string_view codes) {
    std::u16string text(codes);
    std::ranges::replace(text, u'\r', u'\n');
    takeWaitingFormat(field);
    insertText(field, text);
    field.isWritten = true;
}

void replaceText(TextField& field, int32_t begin, int32_t end, std::u16string_view codes) {
    if (begin < 0 || begin > end) return;
    const TextRange selected = selectedRange(field);
    // Where the user has clicked into a text that he cannot change makes no difference here.
    const int32_t clicked = std::exchange(field.formatSource, -1);
    if (clicked >= 0) setSelection(field, 0, 0, kNoScroll);
    setSelection(field, begin, end, kNoScroll | kTakeFormat);
    replaceSelection(field, codes);
    // The old indexes go back unshifted: with 5 to 8 selected, ten characters put in for the first
    // two still leave 5 to 8 asked for.
    setSelection(field, selected.begin, selected.end, kNoScroll);
    field.formatSource = clicked;
}

// --- Sizes and scrolling

int32_t toWholePixels(const TextField& field, Point distance) {
    if (!field.hasFlag(TextField::kUseOutlines))
        field.inverseDeviceMatrix.deltaTransformPoint(distance, &distance);
    // The length of the vector, so a rotation does not matter. Fractions are cut off: 59 twips, at
    // 20 to the pixel, give 2.
    return distance.length() / kTwipsPerPixel;
}

int32_t topLine(TextField& field) {
    return field.scroll + 1;
}
int32_t lastTopLine(TextField& field) {
    return getMaxScroll(field) + 1;
}
int32_t bottomLine(TextField& field) {
    // With `scroll` 3, which counts from 0, and 5 visible lines, the top line is 4 and the bottom
    // one 8.
    return field.scroll + getVisibleLineCount(field);
}
int32_t textWidth(TextField& field) {
    return toWholePixels(field, {getTextWidth(field), 0});
}
int32_t textHeight(TextField& field) {
    return getTextHeight(field) / kTwipsPerPixel;
}

void setTopLine(TextField& field, int32_t line) {
    // Lines below 1 count as 1, which is scroll 0.
    setScroll(field, std::max(line, 1) - 1);
}

static bool scrollsByPixels(const TextField& field) {
    return field.movieVersion() >= 9;
}
int32_t sideways(TextField& field) {
    return scrollsByPixels(field) ? toWholePixels(field, {field.hscroll, 0}) : field.hscroll;
}
int32_t mostSideways(TextField& field) {
    return scrollsByPixels(field) ? toWholePixels(field, {getMaxHScroll(field), 0}) : getMaxHScroll(field);
}
void setSideways(TextField& field, int32_t x) {
    Point distance{x, 0};
    if (scrollsByPixels(field)) {
        // The way back from `toWholePixels`: pixels to twips, then to device units.
        distance.x = twipsOfPixels(x);
        if (!field.hasFlag(TextField::kUseOutlines))
            field.deviceMatrix.deltaTransformPoint(distance, &distance);
    }
    field.setFlag(TextField::kHScrollAllowed, true);
    setHScroll(field, scrollsByPixels(field) ? distance.length() : x);
}
