/*
 * Turns presses, moves and releases of the mouse into selections, and clicks on links into
 * actions. A press either starts a selection at the caret or, when repeated quickly in the same
 * place, marks a word or paragraph. While mouseSelecting is set, moves drag the selection's end
 * and autoScrollSelection() scrolls towards a mouse outside the text, using the point that
 * dragTo() has kept in lastMouse. The release ends this and follows a link that was clicked.
 * selectionStart is the fixed end and selectionEnd the moving one, so the end may lie before the
 * start.
 */
#include "text/classic/editing/mouse_selection.h"

#include <algorithm>
#include <cstdlib>

#include "foundation/clock.h"
#include "player/core/devices.h"
#include "player/core/player.h"
#include "text/classic/editing/links.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_field.h"
#include "text/classic/text_hit_test.h"

namespace {

constexpr int32_t kLinkReach = 4;       // pixels
constexpr int32_t kScrollPeriod = 100;  // milliseconds
constexpr int32_t kLeastStep = 16;      // layout units: narrow fields do not hold up whoever selects

bool isNearLastClick(const TextField& field, Point pixels, int32_t reach) {
    // Widened first, because the difference of two 32-bit coordinates may not fit into 32 bits.
    return std::abs(int64_t{pixels.x} - field.lastClick.x) <= reach &&
           std::abs(int64_t{pixels.y} - field.lastClick.y) <= reach;
}

CaretPlace caretAt(TextField& field, FloatPoint point) {
    return caretPlaceAt(field, caretPositionAt(field, point));
}

void dragTo(TextField& field, FloatPoint point) {
    field.lastMouse = point;
    const CaretPlace to = caretAt(field, point);
    setSelection(field, field.selectionStart, to.index, kTakeFormat | to.side);
}

void startSelecting(TextField& field, FloatPoint point, bool extends) {
    const auto [index, side] = caretAt(field, point);
    const int32_t anchor = field.selectionStart;
    // True if the press falls on the other side of the fixed end. With a selection from 5 to 9 and
    // a Shift press at 2, movies from version 10 on start afresh at 2, while older ones select
    // from 5 back to 2.
    const bool changesSide =
        (index < anchor && field.selectionEnd > anchor) || (index > anchor && field.selectionEnd < anchor);
    if (field.movieVersion() >= 10 && changesSide) extends = false;
    field.mouseSelecting = true;
    field.lastMouse = point;
    setSelection(field, extends ? anchor : index, index, kTakeFormat | side);
}

// In older movies a further click changes nothing.
void selectByClicks(TextField& field, bool shift) {
    const bool countsOn = field.movieVersion() >= 10;
    if (countsOn && shift) return;
    if (field.clickCount == 2) {
        // The first press has put the caret here, so this is the word that was clicked.
        const TextRange word = wordAround(field, field.selectionEnd);
        setSelection(field, word.begin, word.end);
    } else if (countsOn && field.clickCount == 3) {
        // By now selectionStart is the start of the word marked by the second click, which lies in
        // the paragraph wanted.
        const int32_t start = field.getFirstCharInParagraph(field.selectionStart);
        const int32_t end = field.getParagraphEnd(field.selectionStart, field.movieVersion());
        if (start >= 0 && end >= 0) setSelection(field, start, end);
    }
}

void scrollSideways(TextField& field) {
    const Rect& area = field.textRect;
    const TextPosition caret = field.findLineOfChar(field.selectionEnd);
    if (field.hasFlag(TextField::kWordWrap) || caret.line >= field.lineCount()) return;
    const int32_t step = std::max(hscrollStep(field), kLeastStep);
    const bool isLeft = field.lastMouse.x < area.xmin, isRight = field.lastMouse.x >= area.xmax;
    // In a line that begins at the right, the two sides swap their parts: leaving at the left then
    // leads further into the text.
    const bool runsLeft = beginsAtRight(field, caret.line);
    if ((runsLeft ? isLeft : isRight) && caret.offset < field.line(caret.line).shownCount()) {
        int32_t lineEnd;
        const double start = getCharX(field, caret.line, 0, &lineEnd);
        // The far limit is the line's width less one step. With a width of 300 and a step of 20,
        // an hscroll of 100 becomes 120, but 270 becomes 280 and not 290.
        setHScroll(field,
                   truncToInt(std::min(double(field.hscroll) + step, std::max(lineEnd - start - step, 0.0))));
    } else if ((runsLeft ? isRight : isLeft) && caret.offset > 0) {
        setHScroll(field, field.hscroll - step);
    }
}

}  // namespace

void onMousePress(TextField& field, Point pixels) {
    constexpr int32_t kShiftKey = 16, kMostCounted = 4;
    field.player.restartCaretBlink();
    const Moment now = field.player.devices.mouseTime;
    // Time and place are compared with the latest click, not the first, so a long run of clicks
    // goes on counting. The count stops at 4, which selectByClicks() ignores.
    const bool repeats = field.clickCount > 0 &&
                         isNearLastClick(field, pixels, field.player.devices.doubleClickReach) &&
                         now - field.lastClickTime < field.player.doubleClickTime();
    field.clickCount = repeats ? std::min(field.clickCount + 1, kMostCounted) : 1;
    field.lastClickTime = now;
    field.lastClick = pixels;
    // Comes after the click is noted, because onMouseRelease() needs lastClick for links in fields
    // without selection, too.
    if (field.hasFlag(TextField::kNoSelect)) return;

    const FloatPoint point = pointInField(field, pixels);
    const bool shift = field.player.isKeyDown(kShiftKey);
    if (repeats) {
        // mouseSelecting stays off here, so that a small move after a double click does not change
        // the marked word.
        selectByClicks(field, shift);
    } else {
        startSelecting(field, point, shift);
    }
}

void onMouseMove(TextField& field, Point pixels) {
    if (field.mouseSelecting) dragTo(field, pointInField(field, pixels));
}

void onMouseRelease(TextField& field, Point pixels) {
    const FloatPoint point = pointInField(field, pixels);
    // Looked up before dragTo(), which may scroll other text under the point. A text link is
    // followed if the release is within 4 pixels of the press; an image link has no such limit.
    const std::optional<TextLink> link = hitTestLink(field, point);
    // Before version 9 the release itself moves the selection's end; later the last move has
    // settled it.
    if (std::exchange(field.mouseSelecting, false) && field.movieVersion() < 9) dragTo(field, point);
    // Last, because it may run a script.
    if (link && (link->isImage || isNearLastClick(field, pixels, kLinkReach))) activateLink(field, *link);
}

void autoScrollSelection(TextField& field) {
    const Rect& area = field.textRect;
    const FloatPoint mouse = field.lastMouse;
    const bool inside =
        mouse.x >= area.xmin && mouse.x < area.xmax && mouse.y >= area.ymin && mouse.y < area.ymax;
    if (!field.mouseSelecting || inside || millisecondsSince(field.lastAutoScrollTime) < kScrollPeriod)
        return;
    field.lastAutoScrollTime = Moment::now();
    if (mouse.y < area.ymin && field.selectionEnd > 0) scrollBy(field, -1);
    if (mouse.y >= area.ymax && field.selectionEnd < field.textLength()) scrollBy(field, 1);
    scrollSideways(field);
    // The mouse has not moved, but the text beneath it has, so dragging to the same point again
    // extends the selection.
    dragTo(field, mouse);
}

void placeCaret(TextField& field, Point pixels) {
    const auto [index, side] = caretAt(field, pointInField(field, pixels));
    const TextRange selected = selectedRange(field);
    // Both ends count as inside: with 3 to 7 selected, a point at 3 or 7 leaves the selection
    // alone.
    if (index < selected.begin || index > selected.end) setSelection(field, index, index, kTakeFormat | side);
}
