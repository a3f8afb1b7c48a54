#include "text/classic/editing/selection.h"

#include <algorithm>

#include "text/classic/lines/line_breaks.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

namespace {

// Newer movies go on in the format of what stands before the caret.
void takeFormatAtCaret(TextField& field) {
    const int version = field.movieVersion();
    int32_t index = field.selectionEnd;
    if (version >= 9) {
        const bool looksBack = field.selectionStart == index || field.mouseSelecting;
        if (looksBack && field.findLineOfChar(index).offset > 0) --index;
    } else if (version == 8 && field.mouseSelecting) {
        index = std::max(index - 1, 0);
    }
    const TextCell* cell = field.cellAt(index);
    if (!cell) return;
    field.defaultFormat = field.formats[cell->format];
    if (version >= 9) field.defaultParagraphFormat = field.paragraphFormats[cell->paragraphFormat];
    field.formatFromSelection = true;
}

}  // namespace

void setSelection(TextField& field, int32_t start, int32_t end, uint32_t options) {
    start = std::clamp(start, 0, field.textLength());
    end = std::clamp(end, 0, field.textLength());
    if (start == field.selectionStart && end == field.selectionEnd) return;
    field.selectionStart = start;
    field.selectionEnd = end;
    if (start || end) {
        field.savedSelectionStart = start;
        field.savedSelectionEnd = end;
    }
    if (options & kTakeFormat) takeFormatAtCaret(field);
    if (!(options & kNoScroll)) {
        validateLayout(field);
        scrollToCaret(field);
    }
    field.changed = true;
}

TextRange selectedRange(const TextField& field) {
    return {std::min(field.selectionStart, field.selectionEnd),
            std::max(field.selectionStart, field.selectionEnd)};
}

void restoreSelection(TextField& field) {
    if (field.savedSelectionStart < 0 && field.savedSelectionEnd < 0) {
        setSelection(field, 0, field.textLength());
    } else {
        setSelection(field, field.savedSelectionStart, field.savedSelectionEnd);
    }
}

void onFocusLost(TextField& field) {
    field.mouseSelecting = false;
    if (field.displayObject && field.displayObject->ork2Object()) {
        field.savedSelectionStart = field.selectionStart;
        field.savedSelectionEnd = field.selectionEnd;
    }
    if (!field.alwaysShowSelection) setSelection(field, 0, 0, kNoScroll);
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
    return isHardBreak(code) || isGap(code) || isBreakAfter(field, index);
}

// A separator that is no gap is the word's last character.
int32_t endOfWord(const TextField& field, int32_t index) {
    while (index < field.textLength() && !isSeparator(field, index)) ++index;
    return std::min(index + !isGap(codeAt(field, index)), field.textLength());
}

int32_t startOfWord(const TextField& field, int32_t index) {
    while (index > 0 && !isSeparator(field, index - 1)) --index;
    return index;
}

}  // namespace

bool isSecondOfPair(const TextField& field, char16_t code) {
    return field.movieVersion() >= kFirstWithUnicode && (code & 0xFC00) == 0xDC00;
}

int32_t previousCharacter(const TextField& field, int32_t index) {
    return std::max(index - 1 - isSecondOfPair(field, codeAt(field, index - 1)), 0);
}

int32_t nextCharacter(const TextField& field, int32_t index) {
    return std::min(index + 1 + isSecondOfPair(field, codeAt(field, index + 1)), field.textLength());
}

int32_t previousWordStart(const TextField& field, int32_t index) {
    while (index > 0 && isSeparator(field, index - 1)) --index;
    return startOfWord(field, index);
}

int32_t nextWordEnd(const TextField& field, int32_t index) {
    while (index < field.textLength() && isSeparator(field, index)) ++index;
    return endOfWord(field, index);
}

TextRange wordAround(const TextField& field, int32_t index) {
    const TextRange word{startOfWord(field, index), endOfWord(field, index)};
    // Older movies take the last letter before a blank for a separator, which would leave nothing here.
    const char16_t before = codeAt(field, index - 1);
    const bool isBehindWord = word.begin == word.end && index > 0 && !isGap(before) && !isHardBreak(before);
    return isBehindWord ? TextRange{startOfWord(field, index - 1), index} : word;
}

// --- Keys

void moveCaret(TextField& field, int32_t index, bool extend) {
    if (field.hasFlag(TextField::kNoSelect)) return;
    setSelection(field, extend ? field.selectionStart : index, index);
    scrollToCaret(field);
}

void moveLeft(TextField& field, bool word, bool extend) {
    const TextRange selected = selectedRange(field);
    if (word) return moveCaret(field, previousWordStart(field, field.selectionEnd), extend);
    const bool collapses = !extend && selected.begin != selected.end;
    moveCaret(field, collapses ? selected.begin : previousCharacter(field, field.selectionEnd), extend);
}

void moveRight(TextField& field, bool word, bool extend) {
    const TextRange selected = selectedRange(field);
    if (word) return moveCaret(field, nextWordEnd(field, field.selectionEnd), extend);
    const bool collapses = !extend && selected.begin != selected.end;
    moveCaret(field, collapses ? selected.end : nextCharacter(field, field.selectionEnd), extend);
}

// The column carries over, not the place on the screen.
static void moveByLines(TextField& field, int32_t lines, bool extend) {
    const TextPosition caret = field.findLineOfChar(field.selectionEnd);
    moveCaret(field, field.charIndexAt(caret.line + lines, caret.offset), extend);
}

void moveUp(TextField& field, bool word, bool extend) {
    if (!word) moveByLines(field, -1, extend);
}

void moveDown(TextField& field, bool word, bool extend) {
    if (!word) moveByLines(field, 1, extend);
}

void moveToLineStart(TextField& field, bool document, bool extend) {
    moveCaret(field, document ? 0 : field.charIndexAt(field.findLineOfChar(field.selectionEnd).line, 0),
              extend);
}

void moveToLineEnd(TextField& field, bool document, bool extend) {
    const int32_t line = field.findLineOfChar(field.selectionEnd).line;
    moveCaret(field, document ? field.textLength() : field.charIndexAt(line, field.lineLength(line)), extend);
}

void pageUp(TextField& field, bool visibleOnly, bool extend) {
    if (field.hasFlag(TextField::kNoSelect)) return;
    if (visibleOnly) return moveCaret(field, field.charIndexAt(field.scroll, 0), extend);
    scrollBy(field, -getVisibleLineCount(field));
    moveByLines(field, -getVisibleLineCount(field), extend);
}

void pageDown(TextField& field, bool visibleOnly, bool extend) {
    if (field.hasFlag(TextField::kNoSelect)) return;
    const int32_t count = getVisibleLineCount(field);
    if (visibleOnly) {
        const int32_t last = std::min(field.scroll + count, field.lineCount()) - 1;
        return moveCaret(field, field.charIndexAt(last, std::max(field.lineLength(last) - 1, 0)), extend);
    }
    scrollBy(field, count);
    moveByLines(field, count, extend);
}
