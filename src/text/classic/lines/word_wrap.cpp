#include "text/classic/lines/word_wrap.h"

#include <algorithm>
#include <cmath>

#include "text/classic/lines/line_geometry.h"
#include "text/classic/text_field.h"

// `end` is always the last cell that would stay on the line, `x` where the line would then reach.

WordWrap::WordWrap(TextField& field, int32_t averageWidth)
    : field_(field), mayBreak_(field), averageWidth_(averageWidth) {}

void WordWrap::begin(int32_t line) {
    const LineLayout layout = getLineLayout(field_, line);
    const Rect& area = field_.textRect;
    index_ = line;
    last_ = field_.line(line).cellCount() - 1;
    left_ = std::min(area.xmin + layout.leftMarginWidth, area.xmax);
    right_ = std::max(area.xmax - layout.rightMarginWidth, area.xmin);
    constexpr char16_t kLatinEnd = 0x250;
    constexpr int32_t kMostInSight = 1000;  // cells, of a long paragraph
    const TextCells seen = field_.line(line).range(0, std::min(last_ + 1, kMostInSight));
    hasForeignLetters_ =
        !field_.hasFlag(TextField::kUseOutlines) &&
        std::ranges::any_of(seen, [](const TextCell& cell) { return cell.code >= kLatinEnd; });
}

int32_t WordWrap::guessEnd() const {
    constexpr int32_t kMoreThanFit = 32;  // where there is no room for one average character
    if (averageWidth_ <= 0) return last_;
    const int32_t count = (right_ - left_) / averageWidth_;
    return std::min(count <= 0 ? kMoreThanFit : std::max(count - 1, 1), last_);
}

int32_t WordWrap::breakAtOrBefore(int32_t offset) const {
    const TextLine& line = field_.line(index_);
    while (offset >= 0 && !mayBreak_(line, offset)) --offset;
    return offset;
}

int32_t WordWrap::breakAfter(int32_t offset) const {
    const TextLine& line = field_.line(index_);
    while (++offset <= last_) {
        if (mayBreak_(line, offset)) return offset;
    }
    return -1;
}

double WordWrap::reach(int32_t last) const {
    return measureLine(field_, index_, 0, last + 1);
}

double WordWrap::width(int32_t first, int32_t last) const {
    // How wide a tab is depends on what stands before it.
    const TextCells cells = field_.line(index_).range(first, last + 1);
    if (std::ranges::find(cells, u'\t', &TextCell::code) != cells.end())
        return reach(last) - reach(first - 1);
    return measureCells(field_, index_, first, last + 1);
}

double WordWrap::behind(int32_t first, int32_t last, double x) const {
    return inPlace(last, measureLine(field_, index_, first, last + 1, x));
}

double WordWrap::before(int32_t first, int32_t last, double x) const {
    return inPlace(first - 1, x - width(first, last));
}

// The device takes blanks from the font of the letters beside them, so parts of a text are not as wide alone.
// Measuring all of it is dear, and counts only near the margin.
double WordWrap::inPlace(int32_t last, double x) const {
    return hasForeignLetters_ && std::abs(x - right_) < (right_ - left_) / 4 ? reach(last) : x;
}

char16_t WordWrap::codeAt(int32_t offset) const {
    return offset <= last_ ? field_.line(index_).cells[offset].code : 0;
}

// --- From version 8 on

int32_t WordWrap::fitV8(int32_t line) {
    begin(line);
    right_ = std::max(right_, left_);
    const int32_t guess = guessEnd(), found = breakAtOrBefore(guess);
    int32_t end = found >= 0 ? found : guess;
    const double x = reach(end);
    end = x > right_ ? shrinkV8(end, x, found >= 0) : growV8(end, x, found >= 0);

    // Blanks hang over the margin, and so does a hard break behind them.
    int32_t count = end + 1;
    while (codeAt(count) == u' ' || codeAt(count) == u'\u00A0') ++count;
    return isHardBreak(codeAt(count)) ? count + 1 : count;
}

int32_t WordWrap::shrinkV8(int32_t end, double x, bool atBreak) const {
    for (int32_t earlier; atBreak && x > right_ && (earlier = breakAtOrBefore(end - 1)) >= 0; end = earlier)
        x = before(earlier + 1, end, x);
    for (; x > right_ && end > 0; --end) x = before(end, end, x);
    return end;
}

int32_t WordWrap::growV8(int32_t end, double x, bool atBreak) const {
    int32_t next = -1;
    while (x < right_ && (next = breakAfter(end)) >= 0) {
        const double longer = behind(end + 1, next, x);
        if (longer > right_) break;
        x = longer;
        end = next;
        atBreak = true;
    }
    if (next < 0 && end < last_ && behind(end + 1, last_, x) < right_) return last_;
    if (atBreak || field_.movieVersion() < 9) return end;
    while (end < last_ && (x = behind(end + 1, end + 1, x)) < right_) ++end;  // a word longer than the line
    return end;
}

// --- Up to version 7

int32_t WordWrap::fitV7(int32_t line, bool* full) {
    begin(line);
    int32_t end = guessEnd();
    bool atBreak = isHardBreak(codeAt(end));
    if (const int32_t found = atBreak ? -1 : breakAtOrBefore(end - 1); found >= 0) {
        end = found;
        atBreak = true;
    }
    const double x = reach(end);
    end = x > right_ ? shrinkV7(end, x, atBreak) : growV7(end, x);
    *full = end < last_;
    if (!*full) return last_ + 1;
    if (codeAt(end + 1) == u' ' || codeAt(end + 1) == u'\n') return end + 2;
    const int32_t found = breakAtOrBefore(end);
    return (found >= 0 ? found : end) + 1;
}

// The cell before a break need not fit: it is the blank, as a rule.
int32_t WordWrap::shrinkV7(int32_t end, double x, bool atBreak) const {
    for (int32_t measured = end; end > 0; measured = end - 1) {
        const int32_t found = atBreak ? breakAtOrBefore(end - 1) : -1;
        atBreak = found >= 0;
        end = atBreak ? found : end - 1;
        x = before(end, measured, x);
        if (x <= right_) break;
    }
    return std::max(end - 1, 0);
}

int32_t WordWrap::growV7(int32_t end, double x) const {
    bool byCell = false;  // in the last word
    while (end < last_) {
        int32_t next = byCell ? -1 : breakAfter(end);
        byCell = next < 0 || (next == last_ && (codeAt(next) == u' ' || codeAt(next) == u'\n'));
        if (byCell) next = end + 1;
        x = behind(end + 1, next, x);
        if (x > right_) break;
        end = next;
    }
    return end;
}

int32_t WordWrap::fitAfterEdit(int32_t line) {
    begin(line);
    if (reach(last_) < right_) return last_ + 1;
    int32_t fitting = 0;  // cells
    for (int32_t tooMany = last_ + 1; tooMany - fitting > 1;) {
        const int32_t middle = fitting + (tooMany - fitting) / 2;
        (reach(middle - 1) < right_ ? fitting : tooMany) = middle;
    }
    if (isHardBreak(codeAt(fitting))) return last_ + 1;
    const int32_t found = breakAtOrBefore(fitting - 1);
    return found >= 1 ? found + 1 : fitting >= 2 ? fitting : last_ + 1;
}
