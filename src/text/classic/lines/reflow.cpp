#include "text/classic/lines/reflow.h"

#include <algorithm>
#include <cmath>

#include "foundation/patience.h"
#include "text/classic/aa/fitted_advance.h"
#include "text/classic/inline_images.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/word_wrap.h"
#include "text/classic/text_field.h"

namespace {

constexpr uint32_t kLayoutFlags = TextField::kWordWrap | TextField::kUseOutlines;

bool wraps(const TextField& field, int32_t line) {
    return field.hasFlag(TextField::kWordWrap) && !field.line(line).cells.empty();
}

void splitAtHardBreak(TextField& field, int32_t index) {
    const TextLine& line = field.line(index);
    const int32_t count =
        std::ranges::find_if(line.cells, isHardBreak, &TextCell::code) - line.cells.begin() + 1;
    if (count < line.cellCount()) field.splitLine({index, count});
}

// Every break copies, and every join measures, all of a line. So very long ones shrink by halves and grow by
// doubling, which keeps a layout from taking the square of the text's length.
constexpr int32_t kVeryLong = 2048;

void halveIfVeryLong(TextField& field, int32_t index) {
    while (wraps(field, index) && field.lineLength(index) > kVeryLong)
        field.splitLine({index, field.lineLength(index) / 2});
}

void takeFromNextLines(TextField& field, int32_t index) {
    const TextLine& line = field.line(index);
    const int32_t had = line.cellCount();
    do {
        field.joinLines(index);
    } while (had > kVeryLong && line.cellCount() / 2 < had && !line.endsWithBreak() &&
             index + 1 < field.lineCount());
}

// Makes one line as long as it may be, with cells of those that follow in its paragraph, and passes on what
// is too much.
void fillLine(TextField& field, int32_t index, WordWrap& wrap) {
    const TextLine& line = field.line(index);
    halveIfVeryLong(field, index);
    for (;; takeFromNextLines(field, index)) {
        splitAtHardBreak(field, index);
        const int32_t count = wraps(field, index) ? wrap.fit(index) : line.cellCount();
        if (count < line.cellCount()) return field.splitLine({index, count});
        const bool isLast = index == field.lineCount() - 1;
        if (isLast && line.endsWithBreak()) field.insertLine(index + 1);  // for the caret
        if (isLast || line.endsWithBreak()) return;
    }
}

// Where the text stands, without the gutter. A field too small for that has an area without size.
Rect textArea(const TextField& field) {
    const Rect& bounds = field.bounds;
    Rect area{
        toLayoutUnits(bounds.xmin) + TextField::kGutter, toLayoutUnits(bounds.xmax) - TextField::kGutter,
        toLayoutUnits(bounds.ymin) + TextField::kGutter, toLayoutUnits(bounds.ymax) - TextField::kGutter};
    area.xmax = std::max(area.xmax, area.xmin);
    area.ymax = std::max(area.ymax, area.ymin);
    if (!field.hasFlag(TextField::kUseOutlines)) field.deviceMatrix.transformRect(area, &area);
    return {toLayoutUnits(area.xmin), toLayoutUnits(area.xmax), toLayoutUnits(area.ymin),
            toLayoutUnits(area.ymax)};
}

int32_t averageCharWidth(TextField& field, int32_t line) {
    constexpr int32_t kSample = 100;
    if (!wraps(field, line)) return 0;
    const int32_t count = std::min(field.line(line).cellCount(), kSample);
    return std::max(toLayoutUnits(std::round(measureCells(field, line, 0, count))) / count, 1);
}

// A line takes in what has room on it of the next one; and that may be a piece of a word so long that it goes
// on in a third.
int32_t firstLineToFeel(const TextField& field, int32_t changed) {
    for (int steps = 0; steps < 2 && !field.startsParagraph(changed); ++steps) --changed;
    return changed;
}

// All but the last `keptAtEnd` lines. Of these, too, what follows in the paragraph, until a line begins where
// it did.
void breakLines(TextField& field, int32_t first, int32_t keptAtEnd) {
    WordWrap wrap(field, averageCharWidth(field, first));
    for (int32_t i = first; i < field.lineCount() && !patience::isLost(); ++i) {
        const int32_t count = field.lineCount(), firstKept = count - keptAtEnd,
                      next = field.lineLength(i + 1);
        if (i >= firstKept && field.startsParagraph(i)) break;
        fillLine(field, i, wrap);
        if (i + 1 >= firstKept && field.lineCount() == count && field.lineLength(i + 1) == next) break;
        // An empty line that is not the last is what a deletion has left, and fills up.
        const bool goesOn = field.lineLength(i + 1) > 0 || i + 2 < field.lineCount();
        if (field.images && goesOn) flowImages(field, i);
    }
}

void makeRoomForNewImages(TextField& field) {
    if (!field.imagesCame) return;
    relayoutText(field);
    field.reported.maxScroll = getMaxScroll(field);  // scripts hear of a change, not of scrolling
}

}  // namespace

void validateLayout(TextField& field) {
    if (!field.displayObject) return;
    const bool fitted = areLettersFitted(field), refitted = fitted != field.lettersFitted;
    if (!refitted && !field.boundsChanged && (field.flags & kLayoutFlags) == field.laidOutFlags)
        return makeRoomForNewImages(field);
    field.boundsChanged = false;
    field.autoSizeValid = false;  // a script has sized it, or tabs have found room behind a wide margin
    field.lettersFitted = fitted;
    if (refitted) field.invalidateMetrics();
    if (!setTextRect(field, textArea(field)) && refitted) relayoutText(field);
    makeRoomForNewImages(field);
}

bool setTextRect(TextField& field, const Rect& rect) {
    const bool breaksByWidth = field.hasFlag(TextField::kWordWrap) || field.images;
    const bool anew = (field.flags & kLayoutFlags) != field.laidOutFlags ||
                      (breaksByWidth && rect.width() != field.textRect.width());
    if (!anew && rect == field.textRect) return false;
    if (rect.xmin != field.textRect.xmin || rect.xmax != field.textRect.xmax) field.widths.forgetFrom(0);
    field.textRect = rect;
    field.laidOutFlags = field.flags & kLayoutFlags;
    field.cachedReach.scroll = field.cachedCuts.scroll = -1;
    if (anew) {
        field.invalidateMetrics();
        relayoutText(field);
    }
    setScroll(field, field.scroll);
    setHScroll(field, field.hscroll);
    placeImages(field);
    return anew;
}

void relayoutLines(TextField& field, int32_t first, int32_t last) {
    if (first < field.lineCount()) first = firstLineToFeel(field, first);
    if (!haveImagesEnded(field, first)) return relayoutText(field);
    field.invalidateExtent(first);
    field.isAsSet = false;
    if (first >= field.lineCount()) return;
    breakLines(field, first, std::max(field.lineCount() - 1 - last, 0));
}

void relayoutText(TextField& field) {
    field.invalidateExtent();
    field.isAsSet = field.imagesCame = false;
    if (field.images) beginImageFlow(field);
    breakLines(field, 0, 0);
    if (field.images) layoutImages(field);
}

void deleteText(TextField& field, int32_t start, int32_t end) {
    start = std::max(start, 0);
    end = std::min(end, field.textLength());
    if (start >= end) return;
    const bool hadImages = field.images;
    removeImagesInRange(field, start, end);
    const TextPosition from = field.findLineOfChar(start), to = field.findLineOfChar(end);
    if (from.line == to.line) {
        field.removeCells(from, to.offset - from.offset);
    } else {
        field.removeCells(from, field.line(from.line).cellCount());
        if (to.line < field.lineCount()) field.removeCells({to.line, 0}, to.offset);
        field.removeLines(from.line + 1, to.line - 1);
    }
    const bool givesRoom = hadImages && !field.images;  // to all lines beside the last image
    givesRoom ? relayoutText(field) : relayoutLines(field, from.line, from.line + (to.line > from.line));
    field.changed = true;
}
