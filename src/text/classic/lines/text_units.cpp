#include "text/classic/lines/text_units.h"

#include <algorithm>

#include "fonts/unicode/atoms.h"
#include "text/classic/editing/selection.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

namespace {

constexpr char16_t kFirstMark = 0x300;          // the letters before it all stand alone
constexpr char16_t kFirstBeforeLetter = 0xE40;  // and go on with what follows only from here on
constexpr char16_t kFirstSymbol = 0x2000;
constexpr int32_t kLongest = 32;  // whoever has stacked up more marks may see them parted

bool isFlagLetter(char32_t c) {
    return c >= 0x1F1E6 && c <= 0x1F1FF;
}

// Skin colours, and the letters that spell a region's flag.
bool changesEmoji(char32_t c) {
    return (c >= 0x1F3FB && c <= 0x1F3FF) || (c >= 0xE0020 && c <= 0xE007F);
}

// The emoji of today are younger than the properties of characters that movies are laid out with.
class UnitFinder {
  public:
    bool beginsWith(std::optional<char32_t> code) {
        const char32_t c = code.value_or(0);
        const bool joined = before_ == fonts::kJoiner || (changesEmoji(c) && before_ > kFirstSymbol) ||
                            (isFlagLetter(c) && flagIsOpen_);
        flagIsOpen_ = isFlagLetter(c) && !flagIsOpen_;
        before_ = c;
        return atoms_.beginsWith(code) && !joined;
    }

  private:
    fonts::AtomFinder atoms_;
    char32_t before_ = 0;
    bool flagIsOpen_ = false;
};

}  // namespace

bool beginsUnit(const TextField& field, TextCells cells, int32_t offset) {
    if (offset <= 0 || size_t(offset) >= cells.size() || field.movieVersion() < kFirstWithUnicode)
        return true;
    if (cells[offset].code < kFirstMark && cells[offset - 1].code < kFirstBeforeLetter) return true;
    int32_t start = offset - 1;
    while (start > 0 && offset - start < kLongest && cells[start].code >= kFirstMark) --start;
    if (start > 0 && isSecondOfPair(field, cells[start].code)) --start;
    const std::u16string text =
        codesOf(cells.subspan(start, std::min<size_t>(offset + 2, cells.size()) - start));
    UnitFinder units;
    for (size_t at = 0, wanted = offset - start; at <= wanted;) {
        const size_t begin = at;
        const bool begins = units.beginsWith(fonts::Unicode::nextCodePoint(text, at));
        if (begin == wanted) return begins;
    }
    return false;  // it is the second of a pair
}

bool beginsUnit(const TextField& field, int32_t index) {
    const TextCell* cell = field.cellAt(index);
    if (!cell || (cell->code < kFirstMark && index > 0 && field.cellAt(index - 1)->code < kFirstBeforeLetter))
        return true;
    const int32_t start = std::max(index - kLongest, 0);
    return beginsUnit(field, field.copyCells(start, index + 2), index - start);
}
