// The subtables of 'GPOS'.
#include <bit>

#include "fonts/layout/lookup_runner.h"

namespace fonts {
namespace {

// Bit 0 of the lookup's flags picks which end of a cursive chain stays on the baseline; the
// direction of the text is asked of the glyph itself.
constexpr uint32_t kRightToLeftFlag = 1;

struct Anchor {
    int32_t x, y;
};

// Gives nothing where no anchor is linked or where reading it failed. Formats 1 to 3 share their
// first fields, and only x and y are taken, still in font units.
std::optional<Anchor> readAnchor(FontDataStream list, uint64_t at) {
    const auto anchor = list.linked(at);
    if (!anchor) return {};
    // The subtraction is unsigned, so format 0 wraps to a huge number and fails like 4 and above.
    if (anchor->readU16(0) - 1 > 2) anchor->fail(FontError::kMalformed);
    const Anchor point{anchor->readS16(2), anchor->readS16(4)};
    return anchor->failed() ? std::nullopt : std::optional(point);
}

// Two bytes for each set bit among the low eight: format 5 has bits 0 and 2, so 4 bytes.
uint32_t valueSize(uint32_t format) {
    return 2 * std::popcount(uint8_t(format));
}

void addValue(GlyphRecord& record, FontDataStream value, uint32_t format) {
    uint32_t at = 0;
    // Fields that the format leaves out take no room, so the calls must follow the order of the
    // bits. With format 5, xPlacement is read at 0 and xAdvance at 2.
    const auto field = [&](int bit) { return format >> bit & 1 ? value.readS16((at += 2) - 2) : 0; };
    record.xPlacement += field(0);
    // foldCursiveChains() hangs a chain on a glyph that still has the flag, which a raised glyph
    // must not be.
    if (const int32_t rise = field(1)) {
        record.yPlacement += rise;
        record.noVerticalPosition = false;
    }
    record.xAdvance += field(2);
    record.yAdvance += field(3);
}

// The glyph's pen begins, or ends, at the anchor.
void beginAt(GlyphRecord& record, Anchor anchor) {
    // The advances come first, while the old placement is still there. Advance 500, placement 10
    // and anchor 40 give advance 450 and placement -40; the far edge stays 490 from the glyph's
    // origin.
    record.xAdvance -= record.xPlacement + anchor.x;
    record.yAdvance -= record.yPlacement + anchor.y;
    record.xPlacement = -anchor.x;
    record.yPlacement = -anchor.y;
}

void endAt(GlyphRecord& record, Anchor anchor) {
    record.xAdvance = anchor.x + record.xPlacement;
    record.yAdvance = anchor.y + record.yPlacement;
}

// Records passed over between the two are linked as well, since foldCursiveChains() stops at the
// first boundary without a link.
void link(GlyphRun& run, int first, int second) {
    for (int i = first + 1; i <= second; ++i) run.boundary(i).cursiveLink = true;
}

void placeMark(GlyphRun& run, int base, Anchor onBase, int mark, Anchor onMark) {
    GlyphRecord& record = run[mark];
    record.xPlacement = run[base].xPlacement + onBase.x - onMark.x;
    record.yPlacement = run[base].yPlacement + onBase.y - onMark.y;
    record.noVerticalPosition = false;
    // Left to right, the pen has moved on from the base by the time it reaches the mark, so those
    // advances are taken off: with a base 600 wide and anchors at 300 and 100, 300 - 100 - 600 =
    // -400. Right to left, the mark's pen comes first, and the advances after the base, including
    // the mark's own, are added.
    const bool backward = run[base].isRightToLeft();
    const int sign = backward ? 1 : -1;
    for (int i = base + backward; i < mark + backward; ++i) {
        record.xPlacement += sign * run[i].xAdvance;
        record.yPlacement += sign * run[i].yAdvance;
    }
    link(run, base, mark);
}

}  // namespace

LookupRunner::Next LookupRunner::adjustSingle(const Subtable& subtable, uint32_t index, int position) {
    if (!accepts({position})) return {};
    const uint32_t format = subtable.data.readU16(4);
    // Format 1 has one value for all covered glyphs, format 2 one for each coverage index: with
    // value format 5, index 3 is at 8 + 3 * 4 = 20.
    addValue(run_[position], subtable.data.from(subtable.format == 1 ? 6 : 8 + index * valueSize(format)),
             format);
    return position + 1;
}

LookupRunner::Next LookupRunner::adjustPair(const Subtable& subtable, uint32_t index, int position) {
    const auto second = nextGlyph(position, end());
    if (!second || !accepts({position, *second})) return {};
    FontDataStream values = subtable.data;
    const uint32_t firstFormat = values.readU16(4), secondFormat = values.readU16(6);
    const uint32_t size = valueSize(firstFormat) + valueSize(secondFormat);
    const Glyph secondGlyph = run_[*second].code;
    if (subtable.format == 1) {
        const FontDataStream pairs = values.follow(10 + 2 * index);
        const auto pair = pairs.search(2, pairs.readU16(0), 2 + size, [&](uint64_t at) {
            return compareTo(secondGlyph, pairs.readU16(at));
        });
        if (!pair) return {};
        values = pairs.from(*pair + 2);
    } else {
        // A matrix of first classes by second classes, each entry holding both values. With 5
        // second classes and 2-byte entries, row 2 and column 3 make entry 13, at 16 + 26 = 42.
        const uint64_t row = classOf(values.follow(8), run_[position].code);
        values =
            values.from(16 + (row * values.readU16(14) + classOf(values.follow(10), secondGlyph)) * size);
    }
    addValue(run_[position], values, firstFormat);
    addValue(run_[*second], values.from(valueSize(firstFormat)), secondFormat);
    // A second glyph without a value of its own may still be the first of the next pair.
    return secondFormat ? *second + 1 : *second;
}

void LookupRunner::attachCursive(FontDataStream subtable, uint32_t index, int position) {
    const auto second = nextGlyph(position, end());
    if (!second || !accepts({position, *second})) return;
    const auto secondIndex = coverageIndex(subtable.follow(2), run_[*second].code);
    if (!secondIndex) return;
    // Each coverage index has 4 bytes from 6 on, the entry's offset before the exit's.
    const auto exit = readAnchor(subtable, 8 + 4 * index), entry = readAnchor(subtable, 6 + 4 * *secondIndex);
    if (!exit || !entry) return;
    // Right to left, the second glyph's pen comes before the first's, so the second ends where the
    // first begins.
    if (run_[position].isRightToLeft()) {
        beginAt(run_[position], *exit);
        endAt(run_[*second], *entry);
    } else {
        endAt(run_[position], *exit);
        beginAt(run_[*second], *entry);
    }
    // In a chain of A, B and C this leaves A to hang the others on, or C if the flag is set.
    run_[flags_ & kRightToLeftFlag ? position : *second].noVerticalPosition = false;
    // A chain must not come to hang on a mark that was passed over.
    for (int i = position + 1; i < *second; ++i) run_[i].noVerticalPosition = false;
    link(run_, position, *second);
}

LookupRunner::Next LookupRunner::attachMark(const Subtable& subtable, uint32_t index, int position) {
    const FontDataStream data = subtable.data;
    const bool toMark = subtable.type == Subtable::Type::kMarkToMark;
    auto base = previousGlyph(position);
    while (base && !toMark && glyphClass(run_[*base].code) == GlyphClass::kMark) base = previousGlyph(*base);
    if (!base || !accepts({*base, position})) return {};
    const uint32_t component = run_[position].ligatureComponent;
    // Marks on different parts of a ligature must not stack.
    if (toMark && run_[*base].ligatureComponent != component) return {};
    auto row = coverageIndex(data.follow(4), run_[*base].code);
    if (!row) return {};

    FontDataStream anchors = data.follow(10);
    if (subtable.type == Subtable::Type::kMarkToLigature) {
        anchors = anchors.follow(2 + 2 * *row);
        // A component past the last takes the last one's anchors: component 5 of a ligature with 3
        // gets row 2.
        row = std::min(component, anchors.readU16(0) - 1);
    }
    const FontDataStream marks = data.follow(8);
    const uint64_t markClass = marks.readU16(2 + 4 * index);
    const auto onMark = readAnchor(marks, 4 + 4 * index);
    // Each row has one offset per mark class: row 1, class 2 of 3 is at 2 + 2 * (1 * 3 + 2) = 12.
    const auto onBase = readAnchor(anchors, 2 + 2 * (uint64_t(*row) * data.readU16(6) + markClass));
    if (!onMark || !onBase) return {};
    placeMark(run_, *base, *onBase, position, *onMark);
    return position + 1;
}

}  // namespace fonts
