#include "fonts/layout/packed_run.h"

namespace fonts {
namespace {

// Numbers that follow from others are packed as what they differ by, modulo 2^32.

int32_t likelyCell(const GlyphFields& record) {
    return int32_t(uint32_t(record.xAdvance) - uint32_t(record.cellBefore));
}

// Behind the record before it, as the line runs.
int32_t likelyPen(const GlyphFields& last, const GlyphFields& record) {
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

int32_t difference(int32_t value, int32_t likely) {
    return int32_t(uint32_t(value) - uint32_t(likely));
}
int32_t sum(int32_t likely, int32_t difference) {
    return int32_t(uint32_t(likely) + uint32_t(difference));
}

int32_t likelyCenter(const AtomTable& table, size_t atom) {
    return int32_t((int64_t(table.atoms[atom].left) + table.rightOf(atom)) / 2);
}

}  // namespace

PackedRun::PackedRun(const GlyphRun& run)
    : atomTable_(run.atomTable_),
      wordTable_(run.wordTable_),
      characters_(run.characters_),
      error_(run.error) {
    std::vector<GlyphBoundary> boundaries;
    std::vector<GlyphFields> records;
    boundaries.reserve(size_t(run.count()) + 1);
    records.reserve(size_t(run.count()));
    for (int i = 0; i < run.count(); ++i) {
        boundaries.push_back(run.boundary(i));
        GlyphFields& record = records.emplace_back(run[i]);
        record.cellAfter = difference(record.cellAfter, likelyCell(record));
        if (i > 0) record.penX = difference(record.penX, likelyPen(run[i - 1], record));
        if (run[i].extras) extras_.emplace_back(i, run[i].extras);
    }
    boundaries.push_back(run.boundary(run.count()));
    boundaries_ = PackedTable(boundaries);
    records_ = PackedTable(records);
    extras_.shrink_to_fit();
}

GlyphRun PackedRun::unpack() const {
    GlyphRun run;
    run.error = error_;
    run.characters_ = characters_;
    run.atomTable_ = atomTable_.unpack();
    run.wordTable_ = wordTable_.unpack();
    run.insertSlots(0, count());
    const std::vector<GlyphBoundary> boundaries = boundaries_.unpack();
    const std::vector<GlyphFields> records = records_.unpack();
    for (int i = 0; i <= count(); ++i) run.boundary(i) = boundaries[size_t(i)];
    for (int i = 0; i < count(); ++i) {
        GlyphFields& record = run[i];
        record = records[size_t(i)];
        record.cellAfter = sum(likelyCell(record), record.cellAfter);
        if (i > 0) record.penX = sum(likelyPen(run[i - 1], record), record.penX);
    }
    for (const auto& [i, extras] : extras_) run[i].extras = extras;
    return run;
}

PackedAtoms::PackedAtoms(AtomTable table) {
    for (size_t i = 0; i < table.atoms.size(); ++i)
        table.atoms[i].center = difference(table.atoms[i].center, likelyCenter(table, i));
    atoms_ = PackedTable(table.atoms);
    table.atoms = std::vector<AtomTable::Atom>();
    rest_ = std::move(table);
}

AtomTable PackedAtoms::unpack() const {
    AtomTable table = rest_;
    table.atoms = atoms_.unpack();
    for (size_t i = 0; i < table.atoms.size(); ++i)
        table.atoms[i].center = sum(likelyCenter(table, i), table.atoms[i].center);
    return table;
}

}  // namespace fonts
