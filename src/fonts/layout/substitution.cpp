// The subtables of 'GSUB'.
#include <utility>

#include "fonts/layout/lookup_runner.h"

namespace fonts {

// Handles the single, multiple and alternate types, which put a list of glyphs in the place of one
// record. `index` is the glyph's place in the coverage. An empty result means that nothing was
// replaced.
LookupRunner::Next LookupRunner::substitute(const Subtable& subtable, uint32_t index, int position) {
    if (!accepts({position})) return {};
    const FontDataStream data = subtable.data;
    const GlyphRecord& record = run_[position];
    std::u32string glyphs;
    if (subtable.type == Subtable::Type::kSingle) {
        // The sum wraps at 16 bits, so a delta can also lead backwards: code 100 with delta 65533
        // gives 97.
        glyphs +=
            uint16_t(subtable.format == 1 ? record.code + data.readU16(4) : data.readU16(6 + 2 * index));
    } else if (const FontDataStream list = data.follow(6 + 2 * index);
               subtable.type == Subtable::Type::kMultiple) {
        for (uint32_t i = 0; i < list.readU16(0) && step(); ++i) glyphs += list.readU16(2 + 2 * i);
    } else {
        // Alternates are numbered from 1, so number 1 is read at offset 2, just behind the count.
        if (record.alternateIndex < 1 || record.alternateIndex > list.readU16(0)) return {};
        glyphs += list.readU16(2 * record.alternateIndex);
    }
    if (!run_.canGrow(glyphs.size())) data.fail(FontError::kMalformed);
    if (data.failed()) return {};
    // The records behind stay as many as they were, so counting them first gives the next position
    // however many glyphs come in.
    const int rest = run_.count() - position - 1;
    run_.expandRecord(position, glyphs);
    return run_.count() - rest;
}

LookupRunner::Next LookupRunner::ligate(FontDataStream ligatures, int position) {
    for (uint32_t i = 0; i < ligatures.readU16(0) && step(); ++i) {
        const FontDataStream ligature = ligatures.follow(2 + 2 * i);
        positions_ = {position};
        joined_.clear();
        if (!matchInput(positions_, ligature.from(4), ligature.readU16(2), {Pattern::By::kComponent, {}}))
            continue;
        if (ligature.failed() || !acceptsLigature()) continue;
        formLigature(positions_, ligature.readU16(0));
        // The next position is the one behind the last component, moved back by the records that
        // merging took away: positions 3 and 5 give 5 + 2 - 2 = 5, where the old record 6 now
        // stands.
        return positions_.back() + 2 - int(positions_.size());
    }
    return {};
}

// Joiners part letters, but not in a ligature that asks for them.
bool LookupRunner::acceptsLigature() {
    std::vector<LigatureLevel> levels;
    const auto exchange = [&](int boundary, LigatureLevel level) {
        levels.push_back(std::exchange(run_.boundary(boundary).ligatureLevel, level));
    };
    for (const int before : joined_) {
        exchange(before, LigatureLevel::kCommon);
        exchange(before + 1, LigatureLevel::kCommon);
    }
    const bool accepted = accepts(positions_);
    // Undone backwards, because joiners side by side share a boundary: for joiners 4 and 5 the
    // second value saved for boundary 5 is already kCommon, so the first must be written last.
    for (size_t i = joined_.size(); i-- > 0;) {
        run_.boundary(joined_[i] + 1).ligatureLevel = levels[2 * i + 1];
        run_.boundary(joined_[i]).ligatureLevel = levels[2 * i];
    }
    return accepted;
}

// Marks remember their component, so that 'GPOS' can put them on the right part of the ligature.
void LookupRunner::formLigature(std::span<const int> positions, Glyph ligature) {
    const bool hasComponents = glyphClass(ligature) == GlyphClass::kLigature;
    const auto limited = [](uint32_t number) { return uint16_t(std::min<uint32_t>(number, UINT16_MAX)); };
    uint32_t components = 0;
    // Marks right behind each part are renumbered by the components before that part. If the parts
    // have 2 and 1 components, a mark numbered 1 behind the second becomes 3, and the ligature
    // counts 3.
    for (size_t i = 0; i < positions.size(); ++i) {
        const int limit = i + 1 < positions.size() ? positions[i + 1] : end();
        for (int k = positions[i] + 1; k < limit && glyphClass(run_[k].code) == GlyphClass::kMark && step();
             ++k)
            run_[k].ligatureComponent = hasComponents ? limited(components + run_[k].ligatureComponent) : 0;
        components += run_[positions[i]].ligatureComponentCount;
    }
    // Merging waits until the marks are numbered, since `positions` no longer fits the run
    // afterwards.
    run_.mergeRecordList(positions, ligature);
    run_[positions[0]].isLigature = true;
    run_[positions[0]].ligatureComponentCount = hasComponents ? limited(components) : 1;
}

}  // namespace fonts
