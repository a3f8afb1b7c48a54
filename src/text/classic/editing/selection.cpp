/*
 * Keeps a field's selection and caret, and moves them for the keys. Changes of the selection go
 * through setSelection(), which clamps both ends, remembers them for the next focus, takes up the
 * format at the caret and scrolls to it. The functions for places work out where characters, words
 * and lines begin and end, without changing the field. The key functions combine the two: they ask
 * for a place and hand it to moveCaret(). An index where a line wraps stands for two places on the
 * screen, and caretEndsLine tells which one is meant.
 */
#include "text/classic/editing/selection.h"

#include <algorithm>
#include <utility>

#include "text/classic/lines/line_breaks.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

// At that place, but for the blanks that stand for pictures. Null: there is no other text.
const TextCell* nearestLetter(const TextField& field, int32_t index) {
    const auto isLetter = [&](const TextCell* cell) {
        return field.formats[cell->format].imageMarkup.empty();
    };
    const TextCell* const cell = field.cellAt(index);
    if (!cell || isLetter(cell)) return cell;
    // Text before the picture is preferred; text behind it is tried only when there is none
    // before.
    for (int32_t at = index; const TextCell* before = field.cellAt(--at);)
        if (isLetter(before)) return before;
    for (int32_t at = index; const TextCell* behind = field.cellAt(++at);)
        if (isLetter(behind)) return behind;
    return nullptr;
}

// Newer movies go on in the format of what stands before the caret.
void takeFormatAtCaret(TextField& field) {
    const int version = field.movieVersion();
    int32_t index = field.selectionEnd;
    if (version >= 9) {
        // A caret at index 5 takes the format of character 4. At the start of a line it does not
        // look back, so that the line's own first character decides.
        const bool looksBack = field.selectionStart == index || field.mouseSelecting;
        if (looksBack && caretPosition(field).offset > 0) --index;
    } else if (version == 8 && field.mouseSelecting) {
        index = std::max(index - 1, 0);
    }
    // Behind the text's end there is no letter; whoever marks all keeps the last one that he has passed.
    if (field.cellAt(index) || field.formatSource < 0) field.formatSource = index;
    // In a field that cannot be edited, formatSource keeps the index until takeWaitingFormat() is
    // called.
    if (field.isEditable()) takeWaitingFormat(field);  // else once it is needed
}

}  // namespace

void takeWaitingFormat(TextField& field) {
    // The index is used up here, so a second call finds -1, gets no cell and changes nothing.
    const TextCell* cell = nearestLetter(field, std::exchange(field.formatSource, -1));
    if (!cell) return;
    field.defaultFormat = field.formats[cell->format];
    if (field.movieVersion() >= 9)
        field.defaultParagraphFormat = field.paragraphFormats[cell->paragraphFormat];
    field.formatFromSelection = true;
}

void setSelection(TextField& field, int32_t start, int32_t end, uint32_t options) {
    start = std::clamp(start, 0, field.textLength());
    end = std::clamp(end, 0, field.textLength());
    const bool endsLine = options & kEndsLine;
    // An unchanged selection ends the call before any option is looked at: no format is taken and
    // nothing scrolls.
    if (start == field.selectionStart && end == field.selectionEnd && endsLine == field.caretEndsLine) return;
    field.selectionStart = start;
    field.selectionEnd = end;
    field.caretEndsLine = endsLine;
    // A selection of 0 to 0 is not remembered. This lets onFocusLost() clear the selection without
    // losing the range to be restored later.
    if (start || end) {
        field.savedSelectionStart = start;
        field.savedSelectionEnd = end;
    }
    if (options & kTakeFormat) takeFormatAtCaret(field);
    if (!(options & kNoScroll)) {
        // Scrolling works on lines, so they must be up to date first.
        validateLayout(field);
        scrollToCaret(field);
    }
    field.changed = true;
}

TextRange selectedRange(const TextField& field) {
    return {std::min(field.selectionStart, field.selectionEnd),
            std::max(field.selectionStart, field.selectionEnd)};
}

// If a paragraph wraps after 10 characters, index 10 is the start of the second line, {1, 0}. With
// caretEndsLine set it is the end of the first one, {0, 10}. Where a paragraph starts the flag has
// no effect, as no wrapped line comes before it.
TextPosition caretPosition(const TextField& field) {
    const TextPosition at = field.findLineOfChar(field.selectionEnd);
    if (!field.caretEndsLine || at.offset > 0 || field.startsParagraph(at.line)) return at;
    return {at.line - 1, field.lineLength(at.line - 1)};
}

// Many a number is asked for in a field that would take several lines, but has no room for them.
static bool showsOneLine(TextField& field) {
    if (!(field.flags & (TextField::kMultiline | TextField::kWordWrap))) return true;
    if (field.autoSize != TextField::kFixedSize) return false;  // it grows with them
    const TextCell* const first = field.cellAt(0);
    const FontMetrics& letters =
        ensureMetrics(field, first ? field.formats[first->format] : field.defaultFormat);
    // Two lines of the first character's height must fit into view for the field to count as one
    // of several lines.
    return !isInView(field, 2 * (letters.ascent + letters.descent));
}

// Whoever comes by the Tab key can type over a single line, and over a password, which he cannot read. In a
// longer text he goes on where he has left it.
static bool isTypedOver(TextField& field) {
    return field.hasFlag(TextField::kPassword) || showsOneLine(field);
}

void restoreSelection(TextField& field, bool byTabKey) {
    if (byTabKey && isTypedOver(field)) field.savedSelectionStart = field.savedSelectionEnd = -1;
    // Nothing is remembered, so all is marked; the end given here is the text's length at this
    // moment.
    if (field.savedSelectionStart < 0 && field.savedSelectionEnd < 0) {
        setSelection(field, 0, field.textLength());
    } else {
        setSelection(field, field.savedSelectionStart, field.savedSelectionEnd);
    }
}

void onFocusLost(TextField& field) {
    field.mouseSelecting = false;
    // In the first machine an empty line stays selected: what a script puts there can be typed over, too.
    if (field.ork2Field() || !isTypedOver(field)) {
        field.savedSelectionStart = field.selectionStart;
        field.savedSelectionEnd = field.selectionEnd;
    }
    if (field.alwaysShowSelection) return;
    // Clears the selection but keeps the scroll position. The remembered range survives, since 0
    // to 0 is not stored.
    setSelection(field, 0, 0, kNoScroll);
    field.formatSource = -1;
}

// --- Places

namespace {

char16_t codeAt(const TextField& field, int32_t index) {
    const TextCell* cell = field.cellAt(index);
    return cell ? cell->code : 0;
}

bool isGap(char16_t code) {
    return code == u' ' || code == u'-';
}

bool isSeparator(const TextField& field, int32_t index) {
    const char16_t code = codeAt(field, index);
    // Besides blanks, hyphens and hard breaks, a letter after which the line may break also ends a
    // word.
    return isHardBreak(code) || isGap(code) || isBreakAfter(field, index);
}

// A separator that is a letter is the word's last one.
int32_t endOfWord(const TextField& field, int32_t index) {
    while (index < field.textLength() && !isSeparator(field, index)) ++index;
    const char16_t code = codeAt(field, index);
    // A blank, hyphen or hard break stays outside the word, while any other separator is taken in
    // by adding 1. At the text's end that 1 is cut off again.
    return std::min(index + !(isGap(code) || isHardBreak(code)), field.textLength());
}

int32_t startOfWord(const TextField& field, int32_t index) {
    while (index > 0 && !isSeparator(field, index - 1)) --index;
    return index;
}

}  // namespace

// Goes back to the nearest place that can hold the caret; an index that already can is returned as
// it is.
static int32_t startOfUnit(const TextField& field, int32_t index) {
    while (index > 0 && !takesCaret(field, index)) --index;
    return index;
}

bool isSecondOfPair(const TextField& field, char16_t code) {
    // The second halves of UTF-16 pairs run from 0xDC00 to 0xDFFF, and the mask keeps the six bits
    // they share: 0xDE00 gives 0xDC00.
    return field.movieVersion() >= kFirstWithUnicode && (code & 0xFC00) == 0xDC00;
}

CaretPlace caretPlaceAt(const TextField& field, TextPosition at) {
    const int32_t index = field.charIndexAt(at.line, at.offset);
    if (!takesCaret(field, index)) return {startOfUnit(field, index), 0};
    // Behind the last cell of a wrapped line the index already belongs to the next line. kEndsLine
    // then keeps the caret on the line that was asked for.
    return {index, at.line >= 0 && field.findLineOfChar(index).line > at.line ? kEndsLine : 0u};
}

int32_t previousCharacter(const TextField& field, int32_t index) {
    return startOfUnit(field, std::max(index - 1, 0));
}

int32_t nextCharacter(const TextField& field, int32_t index) {
    const int32_t length = field.textLength();
    // Steps at least once, then on to a place that can hold the caret. Starting at the text's end
    // gives length + 1, which the last line brings back.
    do ++index;
    while (index < length && !takesCaret(field, index));
    return std::min(index, length);
}

static bool isSymbol(const TextField& field, int32_t start, int32_t end) {
    constexpr char16_t kFirstSymbol = 0x2000, kBehindSymbols = 0x2E80, kKeycap = 0x20E3;
    // Counts as a symbol if the first code lies from 0x2000 to 0x2E7F or is the first half of a
    // pair, or if the last code is 0x20E3, as with a digit followed by that mark.
    const char16_t first = codeAt(field, start);
    return (first >= kFirstSymbol && first < kBehindSymbols) || (first & 0xFC00) == 0xD800 ||
           codeAt(field, end - 1) == kKeycap;
}

int32_t previousTyped(const TextField& field, int32_t index) {
    const int32_t start = previousCharacter(field, index);
    if (isSymbol(field, start, index)) return start;
    // A symbol goes as a whole, but other units lose just their last character. That is one code,
    // or two for a pair: from index 7 to 5.
    return std::max(index - 1 - isSecondOfPair(field, codeAt(field, index - 1)), 0);
}

int32_t endOfTyped(const TextField& field, int32_t index) {
    const int32_t start = startOfUnit(field, index), end = nextCharacter(field, index);
    // An index inside a symbol moves to the symbol's end, so that it is not split; other indexes
    // stay.
    return start < index && isSymbol(field, start, end) ? end : index;
}

// Passes the separators before the index, then the word before them. In "ab cd" index 3 leads to
// 0.
int32_t previousWordStart(const TextField& field, int32_t index) {
    while (index > 0 && isSeparator(field, index - 1)) --index;
    return startOfWord(field, index);
}

// The mirror of previousWordStart(): in "ab cd" index 2 passes the blank and leads to 5.
int32_t nextWordEnd(const TextField& field, int32_t index) {
    while (index < field.textLength() && isSeparator(field, index)) ++index;
    return endOfWord(field, index);
}

TextRange wordAround(const TextField& field, int32_t index) {
    const TextRange word{startOfWord(field, index), endOfWord(field, index)};
    // Older movies take the last letter before a blank for a separator, which would leave nothing here.
    const char16_t before = codeAt(field, index - 1);
    // If "b" in "ab cd" counts as a separator, index 2 gives an empty word. Looking from index 1
    // instead finds the start at 0, and the result is 0 to 2.
    const bool isBehindWord = word.begin == word.end && index > 0 && !isGap(before) && !isHardBreak(before);
    return isBehindWord ? TextRange{startOfWord(field, index - 1), index} : word;
}

// --- Keys

void moveCaret(TextField& field, CaretPlace to, bool extend) {
    if (field.hasFlag(TextField::kNoSelect)) return;
    setSelection(field, extend ? field.selectionStart : to.index, to.index, kTakeFormat | to.side);
    // Not a repetition: setSelection() returns early if the caret stays where it is, as at the
    // text's end. This still brings a caret that was scrolled away back into view.
    scrollToCaret(field);
}

static void moveCaret(TextField& field, int32_t index, bool extend) {
    moveCaret(field, {index, 0}, extend);
}

static void moveBack(TextField& field, bool word, bool extend) {
    const TextRange selected = selectedRange(field);
    if (word) return moveCaret(field, previousWordStart(field, field.selectionEnd), extend);
    // Without extending, a selection shrinks to its near end: from 3 to 7 it becomes 3, and the
    // caret does not go on to a neighbouring character. Moves by words start from selectionEnd
    // regardless.
    const bool collapses = !extend && selected.begin != selected.end;
    moveCaret(field, collapses ? selected.begin : previousCharacter(field, field.selectionEnd), extend);
}

static void moveOn(TextField& field, bool word, bool extend) {
    const TextRange selected = selectedRange(field);
    if (word) return moveCaret(field, nextWordEnd(field, field.selectionEnd), extend);
    // As in moveBack(), but to the far end: 3 to 7 becomes 7.
    const bool collapses = !extend && selected.begin != selected.end;
    moveCaret(field, collapses ? selected.end : nextCharacter(field, field.selectionEnd), extend);
}

// Lines that are read from the right go on to the left, and so do empty ones beside them.
static bool goesOnToTheLeft(const TextField& field) {
    const int32_t last = field.lineCount() - 1;
    // An empty line has no direction of its own, so the nearest filled line above decides, and if
    // there is none, the first filled one below.
    int32_t line = std::min(caretPosition(field).line, last);
    while (line > 0 && field.line(line).shownCount() == 0) --line;
    while (line < last && field.line(line).shownCount() == 0) ++line;
    return beginsAtRight(field, line);
}

// Left and right are directions on the screen, while moveBack() and moveOn() follow the order of
// the text.
void moveLeft(TextField& field, bool word, bool extend) {
    (goesOnToTheLeft(field) ? moveOn : moveBack)(field, word, extend);
}

void moveRight(TextField& field, bool word, bool extend) {
    (goesOnToTheLeft(field) ? moveBack : moveOn)(field, word, extend);
}

// The column carries over, not the place on the screen.
static void moveByLines(TextField& field, int32_t lines, bool extend) {
    // Starts from the line where the caret is seen, so a caret at the end of a wrapped line counts
    // from that line and not from the next.
    const TextPosition caret = caretPosition(field);
    moveCaret(field, caretPlaceAt(field, {caret.line + lines, caret.offset}), extend);
}

void moveUp(TextField& field, bool word, bool extend) {
    if (!word) moveByLines(field, -1, extend);
}

void moveDown(TextField& field, bool word, bool extend) {
    if (!word) moveByLines(field, 1, extend);
}

void moveToLineStart(TextField& field, bool document, bool extend) {
    moveCaret(field, document ? 0 : field.charIndexAt(caretPosition(field).line, 0), extend);
}

void moveToLineEnd(TextField& field, bool document, bool extend) {
    if (document) return moveCaret(field, field.textLength(), extend);
    const int32_t line = caretPosition(field).line;
    // Goes through caretPlaceAt() for its kEndsLine. With the bare index the caret would show at
    // the start of the next line, and pressing the key again would move it a line further.
    moveCaret(field, caretPlaceAt(field, {line, field.lineLength(line)}), extend);
}

void pageUp(TextField& field, bool visibleOnly, bool extend) {
    // moveCaret() checks this as well, but only after scrollBy() would have moved the text.
    if (field.hasFlag(TextField::kNoSelect)) return;
    if (visibleOnly) return moveCaret(field, field.charIndexAt(field.scroll, 0), extend);
    scrollBy(field, -getVisibleLineCount(field));
    moveByLines(field, -getVisibleLineCount(field), extend);
}

void pageDown(TextField& field, bool visibleOnly, bool extend) {
    if (field.hasFlag(TextField::kNoSelect)) return;
    // Taken once before scrolling, so that the text and the caret are moved by the same number of
    // lines.
    const int32_t count = getVisibleLineCount(field);
    if (visibleOnly) {
        const int32_t last = std::min(field.scroll + count, field.lineCount()) - 1;
        // The caret goes before the last character of that line, or to offset 0 if the line is
        // empty.
        return moveCaret(field, field.charIndexAt(last, std::max(field.lineLength(last) - 1, 0)), extend);
    }
    scrollBy(field, count);
    moveByLines(field, count, extend);
}
