#include "text/classic/lines/word_wrap.h"

#include <algorithm>
#include <cmath>

#include "player/movie/character.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

WordWrap::WordWrap(TextField& field, int32_t averageWidth)
    : field_(field), mayBreak_(field), averageWidth_(averageWidth), isModern_(field.movieVersion() >= 8) {}

int32_t WordWrap::fit(int32_t line) {
    begin(line);
    const int32_t guess = guessEnd(), found = lastFittingBreak(guess);
    int32_t count = (found >= 0 ? found : lastFittingUnit(guess)) + 1;
    if (count <= last_ && isMadeToMeasure(count)) return last_ + 1;
    if (!isModern_) return codeAt(count) == u' ' && codeAt(count - 1) != u' ' ? count + 1 : count;
    while (needsNoRoom(codeAt(count))) ++count;
    return isHardBreak(codeAt(count)) ? count + 1 : count;
}

void WordWrap::begin(int32_t line) {
    constexpr char16_t kLatinEnd = 0x250;
    constexpr int32_t kMostInSight = 1000;  // cells, of a long paragraph
    const LineLayout layout = getLineLayout(field_, line);
    const Rect& area = field_.textRect;
    index_ = line;
    mayBreak_.begin(line);
    last_ = field_.line(line).cellCount() - 1;
    left_ = std::min(area.xmin + layout.leftMarginWidth, area.xmax);
    right_ = std::max(area.xmax - layout.rightMarginWidth, isModern_ ? left_ : area.xmin);
    measured_ = -1;
    blanks_ = {};
    firstForeign_ = INT32_MAX;
    if (field_.hasFlag(TextField::kUseOutlines)) return;
    const TextCells seen = field_.line(line).range(0, std::min(last_ + 1, kMostInSight));
    const auto foreign = std::ranges::find_if(seen, [](const TextCell& c) { return c.code >= kLatinEnd; });
    if (foreign != seen.end()) firstForeign_ = int32_t(foreign - seen.begin());
}

// At the end of a line.
bool WordWrap::needsNoRoom(char16_t code) const {
    return isModern_ && (code == u' ' || code == u'\u00A0');
}

// Scripts know the width of a text in whole pixels, and make fields as wide: less than one may be missing to
// the end of a paragraph. In fields as wide as the movie has them lines break where they did, and these may
// be as high as a script is told that the text needs.
bool WordWrap::isMadeToMeasure(int32_t rest) const {
    const DisplayObject* object = field_.displayObject;
    if (!field_.hasFlag(TextField::kUseOutlines) || field_.tellsRoom) return false;
    if (object && field_.bounds.width() == object->character->shapeBounds.width()) return false;
    int32_t end = last_ - isHardBreak(codeAt(last_));
    while (end > 0 && needsNoRoom(codeAt(end))) --end;
    if (codeAt(end) == u'\t') return false;
    const int32_t next = breakAfter(rest);
    const bool isLastWord = next < 0 || next >= end;  // else there is more to measure than is worth it
    return isLastWord && endsParagraph() && reach(end) - right_ < unitsPerPixel(field_);
}

// Or would, if it took in the blanks and the break that an edit may have left behind it.
bool WordWrap::endsParagraph() const {
    if (field_.line(index_).endsWithBreak()) return true;
    for (int32_t next = index_ + 1; next < field_.lineCount(); ++next) {
        for (const TextCell& cell : field_.line(next).cells)
            if (!needsNoRoom(cell.code)) return isHardBreak(cell.code);
    }
    return true;
}

int32_t WordWrap::guessEnd() const {
    constexpr int32_t kMoreThanFit = 32;  // where there is no room for one average character
    if (averageWidth_ <= 0) return last_;
    const int32_t count = (right_ - left_) / averageWidth_;
    return std::min(count <= 0 ? kMoreThanFit : std::max(count - 1, 1), last_);
}

// --- Where a line may end

int32_t WordWrap::lastFittingBreak(int32_t guess) {
    const auto fitsUpTo = [this](int32_t end) { return fits(withoutBlanks(end)); };
    int32_t end = breakAtOrBefore(guess);
    if (end >= 0 && !fitsUpTo(end)) {
        do {
            end = breakAtOrBefore(end - 1);
        } while (end >= 0 && !fitsUpTo(end));
        return end;
    }
    for (int32_t next = std::max(end, guess);; end = next) {
        next = breakAfter(next);
        if (next < 0) return end < last_ && fits(last_) ? last_ : end;
        if (!fitsUpTo(next)) return end;
    }
}

// Those that need no room when the line ends with them. Where no line may end before a blank, newer movies
// want room for one.
int32_t WordWrap::withoutBlanks(int32_t end) {
    if (!isModern_) return end > 0 && codeAt(end) == u' ' ? end - 1 : end;
    int32_t first = end;
    while (first > 0 && codeAt(first) == u' ' && mayBreak_(first - 1)) {
        if (first >= blanks_.first && first <= blanks_.end) {
            first = blanks_.first;
            break;
        }
        --first;
    }
    blanks_ = {first, end};
    return first;
}

int32_t WordWrap::lastFittingUnit(int32_t guess) {
    int32_t end = endOfUnit(guess);
    while (end > 0 && !fits(end)) {
        while (end > 0 && !beginsUnit(field_, field_.line(index_).cells, end)) --end;
        if (end == 0) return endOfUnit(0);
        --end;
    }
    for (int32_t next; end < last_ && fits(next = endOfUnit(end + 1)); end = next) {
    }
    return end;
}

int32_t WordWrap::breakAtOrBefore(int32_t offset) const {
    while (offset >= 0 && !mayBreak_(offset)) --offset;
    return offset;
}

int32_t WordWrap::breakAfter(int32_t offset) const {
    while (++offset <= last_) {
        if (mayBreak_(offset)) return offset;
    }
    return -1;
}

int32_t WordWrap::endOfUnit(int32_t offset) const {
    while (offset < last_ && !beginsUnit(field_, field_.line(index_).cells, offset + 1)) ++offset;
    return offset;
}

char16_t WordWrap::codeAt(int32_t offset) const {
    return offset <= last_ ? field_.line(index_).cells[offset].code : 0;
}

// --- Measuring

// Letters of some scripts join in the device's fonts, so parts of a text are not as wide alone. Measuring all
// of it is dear, and counts only near the margin.
bool WordWrap::fits(int32_t last) {
    constexpr double kRounding = 1e-3;  // widths are added up in any order
    constexpr int32_t kNear = 100;      // pixels
    if (measured_ >= 0) {
        x_ = last < measured_ ? x_ - width(last + 1, measured_)
                              : measureLine(field_, index_, measured_ + 1, last + 1, x_);
        isRough_ |= std::max(last, measured_) >= firstForeign_;
    }
    if (measured_ < 0 || (isRough_ && std::abs(x_ - right_) < std::max(kNear, (right_ - left_) / 4))) {
        x_ = reach(last);
        isRough_ = false;
    }
    measured_ = last;
    return x_ - drawnNearer(last) <= right_ + kRounding;
}

// By how much, as it is measured, the last letter is wider for what follows. That may go to the next line;
// only blanks stay.
double WordWrap::drawnNearer(int32_t last) const {
    const TextLine& line = field_.line(index_);
    const bool isLast = last >= last_ || codeAt(last + 1) == u' ' || isHardBreak(codeAt(last + 1));
    if (!isModern_ || isLast || !field_.hasFlag(TextField::kUseOutlines) || isTab(field_, line.cells[last]))
        return 0;
    ShownRun letter(field_, line, last, last + 1);
    const double width = measureText(field_, letter);
    letter.following = 0;
    return width - measureText(field_, letter);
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
