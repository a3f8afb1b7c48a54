/*
 * Works out where the letters of a line stand on the screen when its text is not seen in its own
 * order, and turns offsets into positions and back. reorderedRuns() has the whole line placed as a
 * device font would, joins neighbouring letters into runs and measures them; lettersOf() divides
 * one such run into letters. The lookups by offset or by x go through both in that order. An empty
 * list of runs means that text order holds, and getCaretX() then falls back on getSeenX(). The one
 * result kept here between calls is the field's `hasLeftward`.
 */
#include "text/classic/lines/seen_letters.h"

#include <algorithm>
#include <utility>

#include "fonts/unicode/unicode.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/letter_shift.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

using namespace fonts;

namespace {

enum class Direction { kNone, kRight, kLeft };

// Digits, blanks and signs give kNone, so callers look on to the next cell. Of a surrogate pair
// the first half decides and the second gives kNone.
Direction directionOf(char16_t code) {
    if ((code & 0xF800) == 0xD800) {  // only the scripts that these begin run left
        const bool runsLeft = code == 0xD802 || code == 0xD803 || code == 0xD83A || code == 0xD83B;
        return runsLeft ? Direction::kLeft : Direction::kNone;
    }
    switch (Unicode::bidiClass(code)) {
        case BidiClass::kL:
            return Direction::kRight;
        case BidiClass::kR:
        case BidiClass::kAL:
        case BidiClass::kRLE:
        case BidiClass::kRLO:
            return Direction::kLeft;
        default:
            return Direction::kNone;
    }
}

bool runsLeft(const TextCell& cell) {
    constexpr char16_t kFirstLeftward = 0x590;  // spares most texts the look at their letters
    return cell.code >= kFirstLeftward && directionOf(cell.code) == Direction::kLeft;
}

// As a device font sets the cells when they stand in text of that direction.
std::vector<SeenPart> placedLetters(TextField& field, const TextLine& line, int32_t from, int32_t to,
                                    bool leftward, LetterSize size) {
    // The mark goes in front of the cells as cell 0 of the run, so that neutral cells are ordered
    // by the wanted direction even where no letter decides it.
    const ShownRun run(field, line, from, to, leftward ? kLeftwardMark : kRightwardMark);
    std::vector<SeenPart> letters = reorderedDeviceLetters(field, run.format, run.cells, size);
    std::erase_if(letters, [](const SeenPart& letter) { return letter.begin == 0; });  // the mark
    // Back from offsets in the run to offsets in the line: with `from` 5, the first cell after the
    // mark has begin 1 and becomes 5.
    for (SeenPart& letter : letters) {
        letter.begin += from - 1;
        letter.end += from - 1;
    }
    return letters;
}

// Blanks that are left over at the end of a line lie outside of it; here, on its left.
double widthOfHangingBlanks(TextField& field, int32_t index) {
    const TextLine& line = field.line(index);
    // The last line of a left-aligned paragraph counts its blanks as part of the line; a line that
    // goes on lets them hang whatever its alignment.
    const bool goesOn = index + 1 < field.lineCount() && !line.endsWithBreak();
    if (field.movieVersion() < 8 ||
        (!goesOn && field.paragraphFormatOfLine(index).align == ParagraphFormat::kLeft))
        return 0;
    int32_t end = line.shownCount();
    while (end > 0 && (line.cells[end - 1].code == u' ' || line.cells[end - 1].code == u'\u00A0')) --end;
    // In a line of nothing but blanks `end` is 0, and this is the width of all of it.
    return getCharX(field, index, line.shownCount()) - getCharX(field, index, end);
}

}  // namespace

bool beginsAtRight(const TextField& field, int32_t line) {
    // The paragraph's first line has to be found first: a wrapped line takes its direction from
    // there, even if its own letters all run the other way.
    if (!isSetByNeighbours(field)) return false;
    while (!field.startsParagraph(line)) --line;
    int32_t lookedAt = 0;  // long columns of numbers would be read for each of their lines
    do {
        for (const TextCell& cell : field.line(line).cells) {
            const Direction direction = directionOf(cell.code);
            // The first cell with a direction decides. After 1000 cells without one, the last of
            // them gives kNone, and the paragraph counts as read from the left.
            if (direction != Direction::kNone || ++lookedAt == 1000) return direction == Direction::kLeft;
        }
    } while (++line < field.lineCount() && !field.startsParagraph(line));
    return false;
}

static bool hasLeftward(const TextField& field) {
    if (!isSetByNeighbours(field)) return false;
    // The answer is kept in the field until it is emptied, so a change of the text must empty it
    // or bullets stay on the old side.
    if (!field.hasLeftward) {
        // Set before the loop, whose condition reads the value; a field without lines also gets
        // its answer by this.
        field.hasLeftward = false;
        for (int32_t line = 0; line < field.lineCount() && !*field.hasLeftward; ++line)
            field.hasLeftward = std::ranges::any_of(field.line(line).cells, runsLeft);
    }
    return *field.hasLeftward;
}

bool hasBulletAtRight(const TextField& field, int32_t line) {
    const ParagraphFormat& paragraph = field.paragraphFormatOfLine(line);
    if (!paragraph.bullet || paragraph.align == ParagraphFormat::kLeft) return false;
    return paragraph.align == ParagraphFormat::kRight ? hasLeftward(field) : beginsAtRight(field, line);
}

bool isSetByWords(const TextField& field, int32_t line) {
    return field.movieVersion() >= 8 && field.paragraphFormatOfLine(line).align == ParagraphFormat::kJustify;
}

// The result lies behind `from`, so callers can step through a line by passing each result as the
// next start. They must start at 0, since where a run ends depends on where it began.
int32_t endOfShownRun(const TextField& field, int32_t index, int32_t from) {
    constexpr int32_t kLongestWord = 200;  // each part of a run is placed in all of it
    const TextLine& line = field.line(index);
    const TextFormatRecord& format = field.formats[line.cells[from].format];
    int32_t to = endOfRun(field, line, from, line.shownCount());
    // Past this point the run still goes on to the next place that takes the caret, so a letter is
    // not parted from its marks.
    const int32_t farthest = to + kLongestWord;
    while (to < line.shownCount() && (to < farthest || !takesCaret(field, line.cells, to)) &&
           line.cells[to - 1].code != u' ' && !isTab(field, line.cells[to - 1]) &&
           !isTab(field, line.cells[to]) && format.isSetLike(field.formats[line.cells[to].format]))
        ++to;
    // In a justified line each word is a run together with the blank behind it, as blanks are
    // widened there. Of "ab cd" the first run ends at 3, the second at 5.
    if (!isSetByWords(field, index)) return to;
    while (from < to - 1 && line.cells[from].code != u' ') ++from;
    return from + 1;
}

std::vector<SeenPart> reorderedRuns(TextField& field, int32_t index) {
    const TextLine& line = field.line(index);
    if (line.shownCount() == 0 || !isSetByNeighbours(field)) return {};
    const bool leftward = beginsAtRight(field, index), byWords = isSetByWords(field, index);
    // A line without any leftward letter is still reordered if its paragraph begins at the right:
    // its runs of numbers or Latin words change places.
    if (!leftward && std::ranges::none_of(line.cells, runsLeft)) return {};
    // Tabs and justified blanks get their width from the layout, not from their font, so they may
    // not be merged into a run that is measured as text.
    const auto standsAlone = [&](const TextCell& cell) {
        return isTab(field, cell) || (byWords && cell.code == u' ');
    };
    // Runs of 3 and 2 cells give 3, 3, 3, 5, 5: two cells belong to the same run exactly when
    // their entries are equal.
    std::vector<int32_t> runEnds;  // in the text, for each cell
    while (std::ssize(runEnds) < line.shownCount()) {
        const int32_t end = endOfRun(field, line, int32_t(runEnds.size()), line.shownCount());
        runEnds.resize(size_t(end), end);
    }
    // `next` stands to the right of `run`. In a leftward run that is the text before it, so its
    // end has to meet the run's beginning.
    const auto continues = [&](const SeenPart& run, const SeenPart& next) {
        const TextCell &cell = line.cells[run.begin], &nextCell = line.cells[next.begin];
        return run.runsLeft == next.runsLeft &&
               (run.runsLeft ? next.end == run.begin : next.begin == run.end) &&
               runEnds[run.begin] == runEnds[next.begin] && !standsAlone(cell) && !standsAlone(nextCell);
    };
    std::vector<SeenPart> runs;  // the order is the same in every font
    // Just the order and the direction of these letters are used; their places are replaced below
    // by widths in the field's own layout.
    for (const SeenPart& letter :
         placedLetters(field, line, 0, line.shownCount(), leftward, LetterSize::kAsLaidOut)) {
        if (runs.empty() || !continues(runs.back(), letter)) {
            runs.push_back(letter);
        } else {
            runs.back().begin = std::min(runs.back().begin, letter.begin);
            runs.back().end = std::max(runs.back().end, letter.end);
        }
    }
    // Hanging blanks are seen first in a leftward line, so it starts that much further left: with
    // x 100 and blanks of 8 it starts at 92, and the words keep their edge at 100.
    double x = getCharX(field, index, 0) - (leftward ? widthOfHangingBlanks(field, index) : 0);
    for (SeenPart& run : runs) {
        run.left = x;
        x += standsAlone(line.cells[run.begin])
                 ? getCharX(field, index, run.end) - getCharX(field, index, run.begin)
                 : measureText(field, {field, line, run.begin, run.end});
        run.right = x;
    }
    return runs;
}

std::vector<SeenPart> lettersOf(TextField& field, int32_t index, const SeenPart& run, LetterSize size) {
    if (run.end == run.begin + 1) return {run};  // a gap may be wider than its blank
    const TextLine& line = field.line(index);
    std::vector<SeenPart> letters;
    if (run.runsLeft) {
        const std::vector<SeenPart> placed = placedLetters(field, line, run.begin, run.end, true, size);
        const double width = placed.empty() ? 0 : placed.back().right;
        // The letters are placed from 0 in the other size and then fitted to the run: if they take
        // 100 and the run is 90 wide, each is scaled by 0.9.
        const double stretch =
            size != LetterSize::kAsLaidOut && width > 0 ? (run.right - run.left) / width : 1;
        for (SeenPart letter : placed) {
            letter.left = run.left + letter.left * stretch;
            letter.right = run.left + letter.right * stretch;
            // Signs above and below a letter have been given parts of its width.
            if (!letters.empty() && !takesCaret(field, line.cells, letters.back().begin)) {
                // From left to right a mark comes before its letter here, so the part waiting in
                // `letters` grows to the right: {5, 6} followed by {4, 5} becomes {4, 6}.
                letters.back().begin = letter.begin;
                letters.back().right = letter.right;
            } else {
                letters.push_back(letter);
            }
        }
        return letters;
    }
    double x = run.left;
    // In a rightward run a letter takes in all cells behind it before which no caret may stand,
    // and the letters are measured one after the other.
    for (int32_t begin = run.begin, end; begin < run.end; begin = end) {
        end = begin + 1;
        while (end < run.end && !takesCaret(field, line.cells, end)) ++end;
        const double left = std::exchange(x, x + measureText(field, {field, line, begin, end}));
        letters.push_back({begin, end, left, x, false});
    }
    // This comes last, as the spacing starts from the letters' places in the layout.
    if (size != LetterSize::kAsLaidOut) spaceDeviceLetters(field, {field, line, run.begin, run.end}, letters);
    return letters;
}

std::optional<SeenPart> reorderedLetter(TextField& field, int32_t line, int32_t offset, LetterSize size) {
    const auto holdsIt = [offset](const SeenPart& each) { return offset >= each.begin && offset < each.end; };
    const std::vector<SeenPart> runs = reorderedRuns(field, line);
    const auto run = std::ranges::find_if(runs, holdsIt);
    // Reached when the line is not reordered, and also for an offset at or behind its shown end,
    // which no run holds.
    if (run == runs.end()) return {};
    const std::vector<SeenPart> letters = lettersOf(field, line, *run, size);
    const auto letter = std::ranges::find_if(letters, holdsIt);
    return letter == letters.end() ? std::nullopt : std::optional(*letter);
}

static std::optional<SeenPart> partAt(const std::vector<SeenPart>& parts, double x) {
    if (parts.empty()) return {};
    // Needs the parts from left to right. An x before the first part finds the first, and one
    // behind the last gets the last.
    const auto found = std::ranges::find_if(parts, [x](const SeenPart& each) { return x < each.right; });
    return found == parts.end() ? parts.back() : *found;
}

std::optional<SeenPart> reorderedLetterAt(TextField& field, int32_t line, double x, LetterSize size) {
    const std::optional<SeenPart> run = partAt(reorderedRuns(field, line), x);
    return run ? partAt(lettersOf(field, line, *run, size), x) : std::nullopt;
}

std::optional<int32_t> reorderedCaretAt(TextField& field, int32_t line, double x, LetterSize size) {
    const std::vector<SeenPart> runs = reorderedRuns(field, line);
    if (runs.empty()) return {};
    const bool isLeft = x < runs.front().left;
    // Beside the line the caret goes to the text's beginning or end: left of it is the end if the
    // line begins at the right, otherwise offset 0, and right of it the reverse.
    if (isLeft || x >= runs.back().right)
        return isLeft == beginsAtRight(field, line) ? field.line(line).shownCount() : 0;
    return reorderedLetterAt(field, line, x, size)->nearerEnd(x);
}

double getSeenX(TextField& field, int32_t index, int32_t offset, LetterSize size) {
    const double x = getCharX(field, index, offset);
    const TextLine& line = field.line(index);
    if (size == LetterSize::kAsLaidOut || offset <= 0 || offset >= line.shownCount()) return x;
    // Finds the run around `offset`: with runs ending at 3 and 7, offset 5 stops at begin 3 and
    // end 7 and asks for the shift at 2. The check above guarantees that such a run exists.
    int32_t begin = 0, end = 0;
    while (end <= offset) end = endOfShownRun(field, index, begin = end);
    return x + letterShift(field, {field, line, begin, end}, offset - begin, size);
}

// Behind the letter that was typed last, where one of the same kind would follow.
double getCaretX(TextField& field, int32_t line, int32_t offset, LetterSize size) {
    // At offset 0 there is no letter before the caret, so the first one is taken and the caret
    // stands in front of it.
    const std::optional<SeenPart> letter = reorderedLetter(field, line, std::max(offset - 1, 0), size);
    if (!letter) return getSeenX(field, line, offset, size);
    // Behind a leftward letter is its left edge, in front of it its right one; for a rightward
    // letter it is the other way round.
    return letter->runsLeft == (offset > 0) ? letter->left : letter->right;
}
