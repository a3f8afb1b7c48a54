/*
 * Turns a broken line into pen positions and then into a table of atoms from left to right. Each
 * record is first raised or lowered so that its own baseline meets the line's. Levels then give
 * the visual order, in which one pen runs along the line. Last, the cells of each atom are merged
 * and borders drawn between neighbours. Every step reads what the earlier ones left in the
 * records, so their order is fixed. Groups are handled recursively, in coordinates of their own.
 */
#include "fonts/layout/line_finisher.h"

#include "fonts/layout/shaping.h"

namespace fonts {
namespace {

// The sum is taken in 64 bits so that it cannot overflow. Halves round toward zero: 3 and 4 give
// 3, -3 and -4 give -3.
int32_t mean(int32_t a, int32_t b) {
    return int32_t((int64_t(a) + b) / 2);
}

// Rule L2 of UAX #9, on indices of records: from the highest level down, every sequence at or above it is
// reversed.
void reorder(const GlyphRun& run, std::vector<int>& indices) {
    // Needs lineLevel to be set. With levels 0 1 2 2 1, level 2 turns the indices 0 1 2 3 4 into 0
    // 1 3 2 4, then level 1 reverses the last four into 0 4 2 3 1.
    int highest = 0;
    for (const int i : indices) highest = std::max<int>(highest, run[i].lineLevel);
    for (int level = highest; level > 0; --level) {
        const auto reaches = [&](int i) { return run[i].lineLevel >= level; };
        for (auto from = indices.begin(); from != indices.end();) {
            const auto first = std::find_if(from, indices.end(), reaches);
            from = std::find_if_not(first, indices.end(), reaches);
            std::reverse(first, from);
        }
    }
}

int32_t fullAdvance(const GlyphRecord& record) {
    return record.spaceBefore + record.xAdvance + record.spaceAfter;
}

void position(GlyphRun& run, int start, int end, int32_t x) {
    std::vector<int> order(end - start);
    for (int i = start; i < end; ++i) order[i - start] = i;
    reorder(run, order);
    int32_t y = 0;
    for (const int i : order) {
        GlyphRecord& record = run[i];
        // Placement and baseline offset move only this record; the pen goes on by advance and room
        // alone, so what follows is not shifted.
        record.penX = x + record.spaceBefore + record.xPlacement;
        record.penY = y + record.yPlacement + record.baselineOffset;
        if (GlyphRun* group = record.group()) position(*group, 0, group->count(), 0);
        x += fullAdvance(record);
        y += record.yAdvance;
    }
}

// The height of a record's dominant baseline above its origin.
int32_t dominantHeight(FontError& error, const GlyphRecord& record) {
    using enum Baseline;
    const Baseline dominant = record.dominantBaseline;
    if (record.kind == RecordKind::kGraphic) {
        const InlineBox box = record.extras->box.rotated(record.rotation);
        if (dominant == kIdeographicCenter) return mean(box.top, box.bottom);
        return dominant == kIdeographicTop || dominant == kAscent ? box.top : box.bottom;
    }
    const SfntFont& font = *record.font;
    const auto scaled = [&](int32_t units) { return fix11MulDiv(units, record.fontSize, font.unitsPerEm()); };
    if (!isVertical(record.rotation)) return scaled(font.baseline(error, dominant, Axis::kHorizontal));
    // Here the glyph's advance stands upright and serves as its height: a width of 600 puts the
    // top at 600, the centre at 300 and other baselines at 0.
    const int32_t width = scaled(font.horizontalAdvance(error, record.code));
    return dominant == kIdeographicTop ? width : dominant == kIdeographicCenter ? width / 2 : 0;
}

// A group is centred on the line.
int32_t centreHeight(const GlyphRecord& group) {
    // When the group's width stands upright, half of it is the height of the centre. For these two
    // turns the centre lies on the other side of the origin: a width of 40 at kThreeQuarters gives
    // -20.
    const bool turnedOver = group.rotation == Rotation::kHalf || group.rotation == Rotation::kThreeQuarters;
    const int32_t centre = isVertical(group.rotation)
                               ? Shaping::groupWidth(*group.group()) / 2
                               : group.extras->groupBaselines[Baseline::kIdeographicCenter];
    return turnedOver ? -centre : centre;
}

// Where a ligature's components meet, from left to right: where the font says, else evenly.
std::vector<int32_t> caretsOf(const GlyphRecord& glyph, int32_t left, int32_t right, size_t count) {
    FontError ignored = FontError::kNone;
    std::vector<int32_t> carets = glyph.font->ligatureCaretPositions(ignored, glyph.code);
    int32_t whole = glyph.font->horizontalAdvance(ignored, glyph.code);
    // Also keeps a zero advance from becoming the divisor. The even split counts in parts: two
    // carets are 1 and 2 of a whole of 3, so between 0 and 90 they fall at 30 and 60.
    if (carets.size() != count || whole == 0) {
        carets.resize(count);
        for (size_t i = 0; i < count; ++i) carets[i] = int32_t(i + 1);
        whole = int32_t(count + 1);
    }
    for (int32_t& caret : carets) caret = left + fix11MulDiv(caret, right - left, whole);
    return carets;
}

}  // namespace

BaselineTable LineFinisher::lineBaselines(FontError& error, const SfntFont& font, int32_t fontSize,
                                          Baseline dominant, Axis axis) {
    const auto height = [&](Baseline kind) {
        return fix11MulDiv(font.baseline(error, kind, axis), fontSize, font.unitsPerEm());
    };
    BaselineTable table;
    for (size_t i = 0; i < kBaselineCount; ++i) table.positions[i] = height(Baseline(i)) - height(dominant);
    return table;
}

// An offset is the height wanted on the line minus the record's own: a baseline at 380, no shift
// and an own height of 200 raise it by 180. orderLine() adds the offset to penY, so this runs
// first.
void LineFinisher::baselineOffsets(GlyphRun& run, int start, int end, const BaselineTable& baselines) {
    for (int i = start; i < end; ++i) {
        GlyphRecord& record = run[i];
        if (GlyphRun* group = record.group()) {
            record.baselineOffset = baselines[Baseline::kIdeographicCenter] - centreHeight(record);
            baselineOffsets(*group, 0, group->count(), record.extras->groupBaselines);
            fail(run.error, group->error);
        } else {
            record.baselineOffset = baselines[record.alignmentBaseline] + record.baselineShift -
                                    dominantHeight(run.error, record);
        }
    }
}

// Trailing spaces take the paragraph's level, which sends them to the line's far end. If that is
// the left and they are 30 wide, the pen starts at -30 and the text itself at 0.
void LineFinisher::orderLine(GlyphRun& run, int start, int trailingStart, int end, uint8_t paragraphLevel) {
    int32_t trailingWidth = 0;
    for (int i = start; i < trailingStart; ++i) run[i].lineLevel = run[i].embeddingLevel;
    for (int i = trailingStart; i < end; ++i) {
        run[i].lineLevel = paragraphLevel;
        trailingWidth += fullAdvance(run[i]);
    }
    position(run, start, end, paragraphLevel & 1 ? -trailingWidth : 0);
}

// Whole atoms are reordered, by the level of their first record, and must be added from left to
// right because add() measures each against the one before.
AtomTable AtomTable::build(GlyphRun& run, int start, int end) {
    std::vector<int> order;
    for (int i = start; i < end; i = run.nextAtom(i, end)) order.push_back(i);
    reorder(run, order);
    AtomTable table;
    table.atoms.reserve(order.size());
    for (const int i : order) table.addAtom(run, i, run.nextAtom(i, end));
    return table;
}

// The first record counts even if its cell is empty, so the edges do not keep their extreme
// starting values.
void AtomTable::addAtom(GlyphRun& run, int start, int end) {
    int32_t leftEdge = INT32_MAX, rightEdge = INT32_MIN;
    const GlyphRecord* ligature = nullptr;
    std::vector<TextPosition> inner;
    for (int i = start; i < end; ++i) {
        const GlyphRecord& record = run[i];
        // A mark has no cell of its own, wherever it is drawn.
        if (i == start || record.cellBefore + record.cellAfter != 0 || record.spaceBefore ||
            record.spaceAfter) {
            leftEdge = std::min(leftEdge, record.penX - record.cellBefore - record.spaceBefore);
            rightEdge = std::max(rightEdge, record.penX + record.cellAfter + record.spaceAfter);
        }
        for (const TextPosition& component : record.components()) {
            inner.push_back(component);
            ligature = &record;
        }
    }
    const GlyphRecord& first = run[start];
    const uint8_t level = first.lineLevel;
    if (ligature) {
        std::vector<int32_t> edges = caretsOf(*ligature, leftEdge, rightEdge, inner.size());
        edges.insert(edges.begin(), leftEdge);
        edges.push_back(rightEdge);
        inner.push_back(run.boundary(start));
        inner.push_back(run.boundary(end));
        std::ranges::sort(inner, {}, &TextPosition::index);
        for (size_t k = 0; k + 1 < inner.size(); ++k) {
            // Cells go from left to right, but at odd levels the text goes the other way: of three
            // parts, the leftmost cell takes part 2, the last.
            const size_t part = level & 1 ? inner.size() - 2 - k : k;
            add(edges[k], edges[k + 1], inner[part], inner[part + 1], level);
        }
        return;
    }
    add(leftEdge, rightEdge, run.boundary(start), run.boundary(end), level);
    if (GlyphRun* group = first.group()) {
        AtomTable& own = groups.emplace_back(build(*group, 0, group->count()));
        own.top = first.extras->groupBaselines.top;
        own.bottom = first.extras->groupBaselines.bottom;
        own.penX = first.penX;
        own.penY = first.penY;
        own.rotation = first.rotation;
        atoms.back().isGroup = true;
    }
}

// Neighbours share a border midway between them: a right edge of 100 and a left edge of 104 meet
// at 102. The border never falls left of the previous one, so the lefts stay in ascending order.
void AtomTable::add(int32_t leftEdge, int32_t rightEdge, TextPosition begin, TextPosition end,
                    uint8_t level) {
    const bool backward = level & 1;
    // Kerned glyphs overlap, perhaps by more than a narrow atom between them is wide.
    const int32_t left = atoms.empty() ? leftEdge : std::max(mean(right, leftEdge), atoms.back().left);
    // In backward text the atom's left side is its end in the text, hence end.word. The centre
    // comes from the atom's own edges, not the shared border.
    atoms.push_back({left, mean(leftEdge, rightEdge), begin.index, end.index,
                     backward ? end.word : begin.word, false, level});
    right = std::max(rightEdge, left);
}

}  // namespace fonts
