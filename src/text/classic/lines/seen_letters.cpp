#include "text/classic/lines/seen_letters.h"

#include <algorithm>

#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

std::vector<SeenLetter> reorderedAround(TextField& field, int32_t line, int32_t offset) {
    const int32_t count = field.line(line).shownCount();
    for (int32_t from = 0, to; from < count; from = to) {
        to = endOfSeenRun(field, line, from);
        if (offset < to) return reorderedLetters(field, line, from, to);
    }
    return {};
}

}  // namespace

// Justification moves each word by itself.
int32_t endOfSeenRun(const TextField& field, int32_t index, int32_t from) {
    const TextLine& line = field.line(index);
    const int32_t to = endOfRun(field, line, from, line.shownCount());
    if (field.movieVersion() < 8 || field.paragraphFormatOfLine(index).align != ParagraphFormat::kJustify)
        return to;
    while (from < to - 1 && line.cells[from].code != u' ') ++from;
    return from + 1;
}

std::vector<SeenLetter> reorderedLetters(TextField& field, int32_t index, int32_t from, int32_t to) {
    const TextLine& line = field.line(index);
    if (field.hasFlag(TextField::kUseOutlines) || isTab(field, line.cells[from])) return {};
    const ShownRun run(field, line, from, to);
    std::vector<SeenLetter> letters;
    const double x = getCharX(field, index, from);
    for (const host::PlacedLetter& letter : reorderedDeviceLetters(field, run.format, run.cells))
        letters.push_back(
            {from + letter.begin, from + letter.end, x + letter.left, x + letter.right, letter.runsLeft});
    return letters;
}

std::optional<SeenLetter> reorderedLetter(TextField& field, int32_t line, int32_t offset) {
    for (const SeenLetter& letter : reorderedAround(field, line, offset)) {
        if (offset >= letter.begin && offset < letter.end) return letter;
    }
    return {};
}

std::optional<SeenLetter> reorderedLetterAt(TextField& field, int32_t line, int32_t offset, double x) {
    const std::vector<SeenLetter> letters = reorderedAround(field, line, offset);
    const auto found = std::ranges::find_if(letters, [x](const SeenLetter& each) { return x < each.right; });
    if (letters.empty()) return {};
    return found == letters.end() ? letters.back() : *found;
}

// Behind the letter that was typed last, where one of the same kind would follow.
double getCaretX(TextField& field, int32_t line, int32_t offset) {
    const std::optional<SeenLetter> letter = reorderedLetter(field, line, std::max(offset - 1, 0));
    if (!letter) return getCharX(field, line, offset);
    return letter->runsLeft == (offset > 0) ? letter->left : letter->right;
}
