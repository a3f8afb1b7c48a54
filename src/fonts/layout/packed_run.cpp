/*
 * Turns a glyph run into packed tables and back. Pens, cell edges, advances and atom centres are
 * stored as their difference from a value worked out from other fields, which is zero where the
 * guess is right. Unpacking repeats the same guesses, so each must see exactly the restored values
 * that it saw in packing; this fixes the order of the loops on both sides. Extras do not go into
 * the record table: components of text records get a table of their own, and other extras are kept
 * as they are.
 */
#include "fonts/layout/packed_run.h"

#include <array>
#include <utility>

namespace fonts {
namespace {

// Numbers that follow from others are packed as what they differ by, modulo 2^32.

int32_t difference(int32_t value, int32_t likely) {
    // Unsigned arithmetic wraps where signed would overflow, and sum undoes it exactly: 2147483647
    // less -1 wraps to -2147483648, and adding that to -1 wraps back.
    return int32_t(uint32_t(value) - uint32_t(likely));
}
int32_t sum(int32_t likely, int32_t difference) {
    return int32_t(uint32_t(likely) + uint32_t(difference));
}

// The advance that a glyph had when it was seen last. Glyphs may share a place.
class LastAdvances {
  public:
    // Codes 5 and 261 share a place. That only makes a difference larger, as packing and unpacking
    // meet the glyphs in the same order.
    int32_t& of(const GlyphFields& record) { return seen_[record.code % seen_.size()]; }

  private:
    std::array<int32_t, 256> seen_{};
};

// Assumes that the two cell parts add up to the advance, so xAdvance must be the real one, not a
// difference.
int32_t likelyCell(const GlyphFields& record) {
    return difference(record.xAdvance, record.cellBefore);
}

// Behind the record before it, as the line runs.
int32_t likelyPen(const GlyphFields& last, const GlyphFields& record) {
    // With the last pen at 100, its advance 50 and 10 behind it, a record without room or
    // placement is expected at 160. If it runs backward and is 40 wide, it is expected at 100 - 40
    // = 60.
    const auto begin = [](const GlyphFields& r) {
        return uint32_t(r.penX) - uint32_t(r.spaceBefore) - uint32_t(r.xPlacement);
    };
    const auto advance = [](const GlyphFields& r) {
        return uint32_t(r.spaceBefore) + uint32_t(r.xAdvance) + uint32_t(r.spaceAfter);
    };
    const bool backward = record.lineLevel & 1;
    const uint32_t at = backward ? begin(last) - advance(record) : begin(last) + advance(last);
    return int32_t(at + uint32_t(record.spaceBefore) + uint32_t(record.xPlacement));
}

int32_t likelyCenter(const AtomTable& table, size_t atom) {
    // Added in 64 bits, as the sum of two edges may not fit in 32.
    return int32_t((int64_t(table.atoms[atom].left) + table.rightOf(atom)) / 2);
}

}  // namespace

// Uses up the run: its fields are overwritten with differences before they are packed.
PackedRun::PackedRun(GlyphRun&& run)
    : atomTable_(run.atomTable_),
      wordTable_(run.wordTable_),
      characters_(run.characters_),
      error_(run.error) {
    packExtras(run);
    const int count = run.count();
    // From the end, because the guess for a pen needs the pen before it unchanged. Advances wait
    // for the next loop, since both guesses here read them.
    for (int i = count; i-- > 0;) {
        GlyphRecord& record = run[i];
        if (i > 0) record.penX = difference(record.penX, likelyPen(run[i - 1], record));
        record.cellAfter = difference(record.cellAfter, likelyCell(record));
    }
    LastAdvances advances;
    for (int i = 0; i < count; ++i) {
        const int32_t advance = run[i].xAdvance;
        // Stores the real advance for the next glyph and takes the one seen before: 500, 500, 520
        // for one glyph become 500, 0, 20.
        run[i].xAdvance = difference(advance, std::exchange(advances.of(run[i]), advance));
    }
    // Puts the gap behind all the slots in use, so that they lie in one row and can be read at a
    // fixed stride. There is one more boundary than there are records.
    run.moveGap(count + 1);
    const GlyphRun::Slot& first = run.slots_.front();
    boundaries_ = PackedTable(&first.boundary, size_t(count) + 1, sizeof first);
    records_ = PackedTable<GlyphFields>(&first.record, size_t(count), sizeof first);
}

GlyphRun PackedRun::unpack() const {
    GlyphRun run;
    run.error = error_;
    run.characters_ = characters_;
    run.atomTable_ = atomTable_.unpack();
    run.wordTable_ = wordTable_.unpack();
    run.insertSlots(0, count());
    GlyphRun::Slot& first = run.slots_.front();
    boundaries_.unpack(&first.boundary, sizeof first);
    records_.unpack(&first.record, sizeof first);
    LastAdvances advances;
    for (int i = 0; i < count(); ++i) {
        GlyphRecord& record = run[i];
        int32_t& advance = advances.of(record);
        // The advance comes first, as the cell and the pen are worked out from it. The loop runs
        // forward so that the record before is already restored.
        record.xAdvance = advance = sum(advance, record.xAdvance);
        record.cellAfter = sum(likelyCell(record), record.cellAfter);
        if (i > 0) record.penX = sum(likelyPen(run[i - 1], record), record.penX);
    }
    unpackExtras(run);
    return run;
}

void PackedRun::packExtras(const GlyphRun& run) {
    std::vector<Component> components;
    for (int i = 0; i < run.count(); ++i) {
        const GlyphRecord& record = run[i];
        if (!record.extras) continue;
        // These extras are kept whole, with the index of their record; of the others only the
        // components are packed.
        if (!record.isText() || record.extras->subRun) {
            otherExtras_.emplace_back(i, record.extras);
            continue;
        }
        for (const TextPosition& component : record.components())
            components.push_back({uint32_t(i), component.index, component.word, component.atom});
    }
    components_ = PackedTable(components);
    otherExtras_.shrink_to_fit();
}

void PackedRun::unpackExtras(GlyphRun& run) const {
    for (const auto& [i, extras] : otherExtras_) run[i].extras = extras;
    const std::vector<Component> components = components_.unpack();
    for (auto next = components.begin(); next != components.end();) {
        GlyphRecord& ligature = run[int(next->record)];
        // The rows of one record lie together, since packExtras went through the run in order, so
        // a change of the record number begins the next ligature.
        std::vector<TextPosition>& own = ligature.changeExtras().components;
        for (const uint32_t record = next->record; next != components.end() && next->record == record; ++next)
            own.push_back({next->index, next->word != 0, next->atom != 0});
    }
}

PackedAtoms::PackedAtoms(AtomTable table) : right_(table.right) {
    // Only the centre is replaced; the edges that the guess is made from stay as they are, so
    // unpack can restore the atoms in any order.
    for (size_t i = 0; i < table.atoms.size(); ++i)
        table.atoms[i].center = difference(table.atoms[i].center, likelyCenter(table, i));
    atoms_ = PackedTable(table.atoms);
    if (!table.groups.empty())
        groups_ = std::make_unique<const std::vector<AtomTable>>(std::move(table.groups));
}

AtomTable PackedAtoms::unpack() const {
    AtomTable table{.atoms = atoms_.unpack(), .groups = {}, .right = right_};
    // Copied, not moved, so that the packed table can be unpacked again. No groups are stored as a
    // null pointer.
    if (groups_) table.groups = *groups_;
    for (size_t i = 0; i < table.atoms.size(); ++i)
        table.atoms[i].center = sum(likelyCenter(table, i), table.atoms[i].center);
    return table;
}

}  // namespace fonts
