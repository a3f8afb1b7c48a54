/*
 * Decides between which cells a text may be parted, by feeding an AtomFinder the code points from
 * a little before the place in question. Plain letters are answered without it. The versions by
 * field index copy a short window of cells and ask the same test.
 */
#include "text/classic/lines/text_units.h"

#include <algorithm>

#include "fonts/unicode/atoms.h"
#include "text/classic/editing/selection.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

namespace {

constexpr char16_t kFirstMark = 0x300;          // the letters before it all stand alone
constexpr char16_t kFirstBeforeLetter = 0xE40;  // and go on with what follows only from here on
constexpr int32_t kLongest = 32;                // whoever has stacked up more marks may see them parted

}  // namespace

bool beginsUnit(const TextField& field, TextCells cells, int32_t offset) {
    if (offset <= 0 || size_t(offset) >= cells.size() || field.movieVersion() < kFirstWithUnicode)
        return true;
    if (cells[offset].code < kFirstMark && cells[offset - 1].code < kFirstBeforeLetter) return true;
    // Goes back to a cell that surely stands alone, or at most 32 cells.
    int32_t start = offset - 1;
    while (start > 0 && offset - start < kLongest && cells[start].code >= kFirstMark) --start;
    if (start > 0 && isSecondOfPair(field, cells[start].code)) --start;
    // One cell past `offset` is included, so that a pair beginning there is decoded whole.
    const std::u16string text =
        codesOf(cells.subspan(start, std::min<size_t>(offset + 2, cells.size()) - start));
    fonts::AtomFinder atoms;
    // If `offset` is the second half of a pair, `at` jumps over it and the loop ends without an
    // answer.
    for (size_t at = 0, wanted = offset - start; at <= wanted;) {
        const size_t begin = at;
        const bool begins = atoms.beginsWith(fonts::Unicode::nextCodePoint(text, at));
        if (begin == wanted) return begins;
    }
    return false;  // it is the second of a pair
}

bool beginsUnit(const TextField& field, int32_t index) {
    const TextCell* cell = field.cellAt(index);
    if (!cell || (cell->code < kFirstMark && index > 0 && field.cellAt(index - 1)->code < kFirstBeforeLetter))
        return true;
    // For index 100 the window is cells 68 to 101, and the cell asked for is number 32 in it.
    const int32_t start = std::max(index - kLongest, 0);
    return beginsUnit(field, field.copyCells(start, index + 2), index - start);
}

bool takesCaret(const TextField& field, TextCells cells, int32_t offset) {
    return beginsUnit(field, cells, offset) || fonts::Unicode::isThaiLetter(cells[offset].code);
}

bool takesCaret(const TextField& field, int32_t index) {
    // Behind the text beginsUnit() is already true, so cellAt() is not read through null here.
    return beginsUnit(field, index) || fonts::Unicode::isThaiLetter(field.cellAt(index)->code);
}
