/*
 * Holds a field's two scroll positions, the first shown line and a sideways shift in layout units,
 * within limits measured from the laid-out lines. Setters clamp a request and write it through one
 * helper, which marks the field as changed. Moves to the caret work out how far it lies outside
 * the text's area and then go the same way. Scripts are told separately: positions and limits are
 * compared with those last reported, and an event is queued only when they differ.
 */
#include "text/classic/lines/scrolling.h"

#include <algorithm>
#include <utility>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "player/calls/api_text.h"
#include "player/core/player.h"
#include "player/movie/timeline.h"
#include "text/classic/editing/selection.h"
#include "text/classic/inline_images.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_field.h"

namespace {

void move(TextField& field, int32_t FieldLooks::*position, int32_t to) {
    if (field.*position != to) field.changed = true;
    field.*position = to;
}

// A field that sizes itself grows with its text, though not before somebody asks for its bounds.
bool hasRoomForText(const TextField& field) {
    return field.autoSize != TextField::kFixedSize;
}

// At least one.
int32_t countSeenLines(TextField& field, int32_t first) {
    // A line counts once its ascent and descent fit, even if its full height does not. With 47
    // units in view and lines of 14 in a height of 16, the bottoms lie at 14, 30, 46 and 62, so
    // three are seen.
    int32_t line = first;
    for (double y = 0; line < field.lineCount(); ++line) {
        const LineMetrics& metrics = computeLineMetrics(field, line);
        if (!isInView(field, y + metrics.ascent + metrics.descent)) break;
        y += metrics.height;
    }
    // A first line too tall for the field still counts, so that scrollToCaret, which goes to line
    // - shown + 1, cannot scroll past the caret's line.
    return std::max(line - first, 1);
}

// However much it scrolls, a field has at most one of them waiting.
void queueScrollerEvent(Timeline& clip) {
    constexpr int32_t kScrollerEvent = 20;
    for (const ActionEntry* entry = clip.queuedActions; entry; entry = entry->nextOfTimeline) {
        if (entry->event == kScrollerEvent) return;
    }
    DisplayList& list = clip.player->displayList;
    list.queueActions(list.actions.actionQueues[Ork1Actions::kMainQueue], nullptr, 0, &clip, kScrollerEvent,
                      nullptr, nullptr, ActionEntry::kOpenEnd);
}

}  // namespace

// --- By lines

int32_t getMaxScroll(TextField& field) {
    if (field.lineCount() < 2 || hasRoomForText(field)) return 0;
    if (countSeenLines(field, 0) >= countedLines(field)) return 0;
    double used = 0;
    for (int32_t line = countedLines(field) - 1; line >= 0; --line) {
        const LineMetrics& metrics = computeLineMetrics(field, line);
        const double leading = field.movieVersion() >= 8 ? std::max(metrics.leading, 0.0) : 0;
        // If even the last line does not fit, line + 1 would lie behind the text, hence the bound.
        if (!isInView(field, used + metrics.ascent + metrics.descent + leading))
            return std::min(line + 1, field.lineCount() - 1);
        used += metrics.height;
    }
    return 0;
}

void setScroll(TextField& field, int32_t line) {
    // The limit is measured only for a line above 0, so going to the top costs nothing.
    move(field, &TextField::scroll, line <= 0 ? 0 : std::min(line, getMaxScroll(field)));
}

void scrollBy(TextField& field, int32_t delta) {
    // Added in 64 bits, so that a huge delta ends at a limit instead of wrapping round.
    setScroll(field, saturateToInt32(int64_t{field.scroll} + delta));
}

int32_t getVisibleLineCount(TextField& field) {
    return countSeenLines(field, field.scroll);
}

// --- Sideways

int32_t hscrollStep(const TextField& field) {
    const int32_t least = field.hasFlag(TextField::kUseOutlines) ? 16 : 1;  // twips, or a pixel
    // Must not be zero, even in a field without width, because scrollToCaret divides by it.
    return std::max(field.textRect.width() / 4, least);
}

int32_t getMaxHScroll(TextField& field) {
    if (field.hasFlag(TextField::kWordWrap) || (hasRoomForText(field) && !field.isEditable())) return 0;
    int32_t farthest = field.textRect.xmin;
    for (int32_t line = 0; line < field.lineCount(); ++line) {
        int32_t end;
        getCharX(field, line, 0, &end);
        farthest = std::max(farthest, end);
    }
    if (field.isEditable()) farthest += hscrollStep(field);  // the caret may pass the last character
    return std::max(farthest - field.textRect.xmax, 0);
}

void setHScroll(TextField& field, int32_t x) {
    const bool allowed = field.hasFlag(TextField::kHScrollAllowed) ||
                         !(field.flags & (TextField::kWordWrap | TextField::kNoSelect));
    move(field, &TextField::hscroll, !allowed || x <= 0 ? 0 : std::min(x, getMaxHScroll(field)));
}

// Letters are seen in the gutter, too, unless more of their line is hidden there.
static int32_t farthestSeenEnd(const TextField& field) {
    return field.textRect.xmax + scaleToDevice(field, TextField::kGutter);
}

int32_t scrolledBy(TextField& field, int32_t line) {
    if (field.hasFlag(TextField::kWordWrap) || !beginsAtRight(field, line)) return field.hscroll;
    int32_t end;
    getCharX(field, line, 0, &end);
    // Here hscroll counts from the right end. With an end at 500 and an edge at 300, the shift is
    // 200 at hscroll 0 and 150 at hscroll 50.
    return (end <= farthestSeenEnd(field) ? 0 : end - field.textRect.xmax) - field.hscroll;
}

static bool hasRoomAcross(TextField& field) {
    const int32_t farthest = farthestSeenEnd(field);
    for (int32_t line = 0; line < field.lineCount(); ++line) {
        int32_t end;
        getCharX(field, line, 0, &end);
        if (end > farthest) return false;
    }
    return true;
}

// Lines that all fit are never scrolled: the caret behind them waits at the edge.
static void scrollAsNeeded(TextField& field, int32_t x) {
    setHScroll(field, x > 0 && hasRoomAcross(field) ? 0 : x);
}

// Sets both positions to what they are already, which pulls them back inside limits that have
// shrunk.
void keepTextInView(TextField& field) {
    setScroll(field, field.scroll);
    scrollAsNeeded(field, field.hscroll);
}

void scrollToCaret(TextField& field) {
    const auto [line, offset] = caretPosition(field);
    if (line >= field.lineCount()) return;
    if (line < field.scroll) {
        // Lies below the present position, so it needs no clamping.
        move(field, &TextField::scroll, line);
    } else if (const int32_t shown = getVisibleLineCount(field); line >= field.scroll + shown) {
        setScroll(field, line - shown + 1);
    }
    if (field.hasFlag(TextField::kWordWrap)) return;

    const int32_t x = toLayoutUnits(getCaretX(field, line, offset)) - scrolledBy(field, line);
    const auto inSteps = [](int32_t beyond, int32_t step) {
        // Rounds up to whole steps: with a step of 100, 1 becomes 100, 101 becomes 200, and
        // nothing beyond the edge stays 0.
        return (std::max(beyond, 0) + step - 1) / step * step;
    };
    int32_t ahead = x - field.textRect.xmax, back = field.textRect.xmin - x;
    // In such a line a greater hscroll moves the text to the right, so the two directions change
    // places.
    if (beginsAtRight(field, line)) std::swap(ahead, back);
    // Whoever goes back sees the letter that he comes to, in narrow fields, too.
    const int32_t step = hscrollStep(field),
                  backStep = std::max(step, std::min(field.textRect.width() * 3 / 4, 16));
    scrollAsNeeded(field, field.hscroll + inSteps(ahead, step) - inSteps(back, backStep));
}

// --- Telling scripts

bool checkScrollChanged(TextField& field) {
    DisplayObject* object = field.displayObject;
    if (!object) return false;
    const bool isWatched = field.ork2Field() ? field.images || api_calls::watchesScrolling(*object)
                                             : object->hasOwnTimeline() && object->timeline->scriptObject;
    if (!isWatched) return false;
    const TextField::ScrollState now{field.scroll, getMaxScroll(field), field.hscroll, getMaxHScroll(field)};
    if (now == field.reported) return false;
    // Stored before the event is queued, so the same state is reported once.
    field.reported = now;
    field.ork2Field() ? api_calls::queueScrollEvent(*object) : queueScrollerEvent(*object->timeline);
    placeImages(field);
    return true;
}
