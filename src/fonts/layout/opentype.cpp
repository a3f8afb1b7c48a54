/*
 * Runs a font's substitution or positioning lookups over part of a glyph run. applyLayoutFeatures
 * sets up one Job and gives each lookup a LookupRunner, which walks the range and tries the
 * subtables at every glyph that may begin a match. Context rules match the glyphs around a
 * position and then start further runners on the same Job, so nested lookups share its range, its
 * active features and its budget of steps. The end of the range is kept as the number of records
 * behind it, which lets edits inside it move the end without any bookkeeping.
 */
#include <bit>
#include <numeric>

#include "fonts/layout/lookup_runner.h"
#include "foundation/patience.h"

namespace fonts {
namespace {

// A lookup may nest to this depth; the runner one deeper marks its lookup as failed and changes
// nothing.
constexpr int kMaxNesting = 16;
// The budget grows with the range: 10 glyphs get 65536 + 10 * 4096 = 106496 steps for all lookups
// of the call together.
constexpr int64_t kBaseSteps = 1 << 16, kStepsPerGlyph = 1 << 12;

}  // namespace

// An empty range must return before run[start] is read. The new end follows from the records
// behind the range: with 20 records and the range 5 to 10, ten lie behind it, and if ligatures
// take two away the result is 18 - 10 = 8.
int applyLayoutFeatures(GlyphRun& run, int start, int end, LayoutTable table, Tag script,
                        std::span<const Feature> features) {
    if (start >= end) return end;
    const SfntFont& font = *run[start].font;
    if (!font.layoutTable(table)) return end;
    FeatureQuery query{table, script, run[start].locale->openTypeTag, {}};
    query.features.reserve(features.size());
    for (const Feature& feature : features) query.features.push_back(feature.name);

    // Local on purpose of the loop below: it is cleared for each lookup, and it is not passed on
    // to run.error.
    FontError error = FontError::kNone;
    LookupRunner::Job job{run,
                          table,
                          {*font.layoutTable(table), error},
                          {},
                          {},
                          {},
                          features,
                          start,
                          run.count() - end,
                          kBaseSteps + kStepsPerGlyph * (end - start)};
    if (font.tables().gdef) {
        const FontDataStream gdef(*font.tables().gdef, error);
        job.glyphClasses = gdef.linked(4);
        job.markClasses = gdef.linked(10);
        // Version 1.2 of the table. Earlier headers end before offset 12, so what stands there
        // must not be read as an offset.
        constexpr uint32_t kVersionWithMarkSets = 0x10002;
        if (gdef.readU32(0) >= kVersionWithMarkSets) job.markSets = gdef.linked(12);
    }
    for (const Lookup& lookup : font.lookups(error, query)) {
        // Damage in one lookup must not stop the next. The steps are not refilled, though, so once
        // they are used up each later lookup fails at its first step.
        error = FontError::kNone;
        LookupRunner(job, lookup.index).runOverRange(lookup);
    }
    return run.count() - job.recordsAfter;
}

// The flags are read through lookup_, which therefore has to be declared before flags_ in the
// class.
LookupRunner::LookupRunner(Job& job, uint32_t lookupIndex, int depth)
    : job_(job),
      run_(job.run),
      lookup_(lookupAt(job.table, lookupIndex)),
      flags_(lookup_.readU16(2)),
      depth_(depth) {
    if (depth > kMaxNesting) lookup_.fail(FontError::kMalformed);
}

// Nested lookups do not come through here, so they keep the features of the outermost lookup,
// which accepts tests.
void LookupRunner::runOverRange(const Lookup& lookup) {
    job_.activeFeatures = lookup.features;
    for (int position = job_.contextStart; position < end() && !lookup_.failed();) {
        const Next next = lookup.mayBeginAt(run_[position].code) ? applyAt(position) : Next();
        // A subtable that applied says where to go on, usually behind its output, so that this is
        // not matched again. Otherwise the walk moves by one record. end() is asked anew each time
        // because the records may have changed in number.
        position = next.value_or(position + 1);
    }
}

// Loops have this in their condition: it charges one step and gives false as soon as the lookup
// has failed for whatever reason.
bool LookupRunner::step() {
    patience::keep();
    if (--job_.steps < 0) lookup_.fail(FontError::kMalformed);
    return !lookup_.failed();
}

LookupRunner::GlyphClass LookupRunner::glyphClass(Glyph glyph) const {
    const uint32_t value = job_.glyphClasses ? classOf(*job_.glyphClasses, glyph) : 0;
    // Values above 3 have no meaning here and count as no class, as does a font without glyph
    // classes.
    return value <= uint32_t(GlyphClass::kMark) ? GlyphClass(value) : GlyphClass::kUnknown;
}

bool LookupRunner::isInMarkSet(Glyph glyph) const {
    // The number of the set stands behind the subtable offsets: with two subtables it is at 6 + 2
    // * 2 = 10. A set that the font does not have contains no glyph, so all marks are then
    // skipped.
    const uint32_t set = lookup_.readU16(6 + 2 * lookup_.readU16(4));
    if (!job_.markSets || set >= job_.markSets->readU16(2)) return false;
    return coverageIndex(job_.markSets->from(job_.markSets->readU32(4 + 4 * set)), glyph).has_value();
}

// Bits 1 to 3 of the flags ignore the class of that number; bit 4 or the high byte names the only marks that
// count.
bool LookupRunner::shouldSkipGlyph(int position) const {
    constexpr uint32_t kHasMarkSet = 0x10;
    // Bit 0 has no part in skipping, so flags of 0 and 1 avoid the class lookup altogether.
    if (flags_ <= 1) return false;
    const Glyph glyph = run_[position].code;
    const GlyphClass kind = glyphClass(glyph);
    // The class number is the bit number: flags of 8 have bit 3 set, and marks are class 3.
    if (kind != GlyphClass::kUnknown && flags_ >> int(kind) & 1) return true;
    if (flags_ & kHasMarkSet) return kind == GlyphClass::kMark && !isInMarkSet(glyph);
    // With flags of 0x0200, marks whose attachment class is not 2 are skipped; bases and ligatures
    // are left alone. Zero means that all marks count.
    const uint32_t markType = flags_ >> 8;
    return kind == GlyphClass::kMark && markType &&
           markType != (job_.markClasses ? classOf(*job_.markClasses, glyph) : 0);
}

// `limit` itself is excluded. Skipped glyphs cost steps too, so a long row of them cannot be
// searched for free.
std::optional<int> LookupRunner::nextGlyph(int position, int limit) {
    while (++position < limit && step())
        if (!shouldSkipGlyph(position)) return position;
    return {};
}

// Stops at the start of the range, not of the run: records before it are no context.
std::optional<int> LookupRunner::previousGlyph(int position) {
    while (--position >= job_.contextStart && step())
        if (!shouldSkipGlyph(position)) return position;
    return {};
}

// Tells whether a match may be used: it must hold no space, and at least one active feature must
// be on for the stretch from its first to its last record. `positions` must be in order and not
// empty.
bool LookupRunner::accepts(std::span<const int> positions) const {
    for (const int position : positions)
        if (run_[position].kind == RecordKind::kSpace) return false;
    // Each set bit is an index into the features, and the last expression clears the lowest one:
    // 0b101 asks feature 0, then feature 2.
    for (uint32_t bits = job_.activeFeatures; bits; bits &= bits - 1) {
        const auto filter = job_.features[std::countr_zero(bits)].filter;
        if (!filter || filter(run_, positions.front(), positions.back())) return true;
    }
    return false;
}

// The first subtable that applies ends the search, so their order in the font decides.
LookupRunner::Next LookupRunner::applyAt(int position) {
    if (shouldSkipGlyph(position)) return {};
    for (uint32_t i = 0; i < lookup_.readU16(4) && step(); ++i)
        if (const Next next = applySubtable(Subtable(job_.kind, lookup_, i), position)) return next;
    return {};
}

LookupRunner::Next LookupRunner::applySubtable(const Subtable& subtable, int position) {
    using enum Subtable::Type;
    const auto index = coverageIndex(subtable.firstCoverage(), run_[position].code);
    if (!index) return {};
    switch (subtable.type) {
        case kSingle:
        case kMultiple:
        case kAlternate:
            return substitute(subtable, *index, position);
        case kLigature:
            return ligate(subtable.data.follow(6 + 2 * *index), position);
        case kContext:
        case kChainingContext:
            return applyContext(subtable, *index, position);
        case kSingleAdjustment:
            return adjustSingle(subtable, *index, position);
        case kPair:
            return adjustPair(subtable, *index, position);
        case kCursive:
            // No place to go on is given even if something was attached, so the remaining
            // subtables are tried and the walk moves by one record.
            attachCursive(subtable.data, *index, position);
            return {};
        default:
            return attachMark(subtable, *index, position);
    }
}

bool LookupRunner::Pattern::matches(uint32_t value, Glyph glyph) const {
    if (by == By::kCoverage) return coverageIndex(source->from(value), glyph).has_value();
    // Glyphs and components are compared as they are. Without a class definition each glyph has
    // class 0, so a rule can still match that class.
    return value == (by != By::kClass ? glyph : source ? classOf(*source, glyph) : 0);
}

// Joiners have no records, but fonts spell their ligatures with them.
bool LookupRunner::hasJoinerBehind(int position, Glyph wanted) const {
    FontError ignored = FontError::kNone;
    // A wanted glyph of 0 never matches, or a font without a joiner glyph could match it by
    // accident. An error in the search is dropped, since it does not make the lookup bad.
    return wanted && run_.boundary(position + 1).joiner &&
           wanted == run_[position].font->glyphFor(ignored, kJoiner);
}

// `positions` holds the first glyph; `values` are for the others, `count` in all.
bool LookupRunner::matchInput(std::vector<int>& positions, FontDataStream values, uint32_t count,
                              const Pattern& pattern) {
    // Written as i + 1 < count because count - 1 would wrap for 0. A count of 0 falls through to
    // the end and gives false.
    for (uint32_t i = 0; i + 1 < count; ++i) {
        if (pattern.by == Pattern::By::kComponent &&
            hasJoinerBehind(positions.back(), values.readU16(2 * i))) {
            // The joiner uses up a value but adds no position, so `positions` can end up shorter
            // than `count`: three components with a joiner in the middle give two positions, and
            // the first is noted in joined_.
            joined_.push_back(positions.back());
            continue;
        }
        const auto next = nextGlyph(positions.back(), end());
        if (!next || !pattern.matches(values.readU16(2 * i), run_[*next].code)) return false;
        positions.push_back(*next);
    }
    return count > 0;
}

LookupRunner::Next LookupRunner::applyContext(const Subtable& subtable, uint32_t index, int position) {
    const FontDataStream data = subtable.data;
    if (subtable.format == 3) {
        // This format holds a single rule, and its coverage offsets count from the start of the
        // subtable, not from the rule.
        const Pattern coverage{Pattern::By::kCoverage, data};
        return applyRule(subtable, data.from(2), {coverage, coverage, coverage}, position);
    }
    const Pattern glyphs{Pattern::By::kGlyph, {}};
    Patterns patterns{glyphs, glyphs, glyphs};
    uint32_t setsAt = 4;
    if (subtable.format == 2) {
        const auto classes = [&](uint32_t at) { return Pattern{Pattern::By::kClass, data.linked(at)}; };
        const bool chains = subtable.type == Subtable::Type::kChainingContext;
        patterns =
            chains ? Patterns{classes(4), classes(6), classes(8)} : Patterns{glyphs, classes(4), glyphs};
        setsAt = chains ? 10 : 6;
        // Rule sets are chosen by the first glyph's class here; its coverage index has only shown
        // that the subtable concerns it.
        index = patterns.input.source ? classOf(*patterns.input.source, run_[position].code) : 0;
    }
    const auto rules = index < data.readU16(setsAt) ? data.linked(setsAt + 2 + 2 * index) : std::nullopt;
    for (uint32_t i = 0; rules && i < rules->readU16(0) && step(); ++i)
        if (const Next next = applyRule(subtable, rules->follow(2 + 2 * i), patterns, position)) return next;
    return {};
}

// Reads the rule from front to back with one moving offset, so the reads must keep the order of
// the fields. Around the input, a chaining rule has its backtrack and lookahead and puts the count
// of nested lookups last; a plain one has that count right behind the input count.
LookupRunner::Next LookupRunner::applyRule(const Subtable& subtable, FontDataStream rule,
                                           const Patterns& patterns, int position) {
    const bool chains = subtable.type == Subtable::Type::kChainingContext;
    uint64_t at = 0;
    const auto read = [&] { return rule.readU16((at += 2) - 2); };
    // Only a chaining rule has the two sequences around its input.
    const auto matchAround = [&](const Pattern& pattern, int from, auto advance) {
        std::optional<int> glyph = from;
        for (uint32_t left = chains ? read() : 0; left > 0; --left) {
            glyph = advance(*glyph);
            if (!glyph || !pattern.matches(read(), run_[*glyph].code)) return false;
        }
        return true;
    };

    // The backtrack is listed from the nearest glyph outwards, which is how previousGlyph walks.
    if (!matchAround(patterns.backtrack, position, [&](int from) { return previousGlyph(from); })) return {};
    const uint32_t inputCount = read();
    uint32_t recordCount = chains ? 0 : read();
    if (subtable.format == 3) at += 2;  // the first glyph's coverage, which has been tested
    positions_ = {position};
    if (!matchInput(positions_, rule.from(at), inputCount, patterns.input)) return {};
    // matchInput has refused a count of 0, so this cannot wrap. A plain rule of format 1 with
    // three glyphs moves from 4 to 8, where its records begin.
    at += 2 * (inputCount - 1);
    if (!matchAround(patterns.lookahead, positions_.back(), [&](int from) { return nextGlyph(from, end()); }))
        return {};
    if (!accepts(positions_)) return {};
    if (chains) recordCount = read();
    // Even without nested lookups this gives a place to go on. The rule has then applied: no later
    // rule or subtable is tried, and the walk passes over the match, which is how fonts state
    // exceptions.
    return applyNestedLookups(rule.from(at), recordCount, positions_);
}

// These may reach beyond what the rule has matched.
int LookupRunner::applyNestedLookups(FontDataStream records, uint32_t count, std::vector<int>& positions) {
    int matchEnd = positions.back() + 1;
    for (uint32_t i = 0; i < count && step(); ++i) {
        const uint32_t index = records.readU16(4 * i);
        // An index may exceed the positions that are left after earlier lookups have joined
        // glyphs, and a position may have fallen behind the range.
        if (index >= positions.size() || positions[index] >= end()) continue;
        const int before = run_.count();
        // A runner of its own, with the nested lookup's flags and its own positions_, so that
        // `positions`, which belongs to this one, is not overwritten.
        LookupRunner(job_, records.readU16(4 * i + 2), depth_ + 1).applyAt(positions[index]);
        const int added = run_.count() - before;
        // If a match on 4, 5 and 6 becomes one ligature, its end goes from 7 to 5. The maximum
        // keeps it from falling before the glyph just handled when more was taken than the rule
        // had matched.
        matchEnd = std::max(matchEnd + added, positions[index]);
        if (added) renumber(positions, index, added);
    }
    return matchEnd;
}

// The next lookups count the glyphs that one has added behind `index`, and no longer those that it has taken.
void LookupRunner::renumber(std::vector<int>& positions, uint32_t index, int added) {
    // The work grows with the number of positions, which nested lookups can raise, so it is
    // charged to the budget; the next step() notices if that is spent.
    job_.steps -= int64_t(positions.size());
    const auto behind = positions.begin() + index + 1;
    // A nested lookup can take more glyphs than the rule has positions for, hence the minimum.
    const auto kept = added < 0 ? behind + std::min<ptrdiff_t>(-added, positions.end() - behind) : behind;
    for (auto position = kept; position != positions.end(); ++position) *position += added;
    if (added < 0) {
        positions.erase(behind, kept);
    } else {
        std::vector<int> glyphs(added);
        std::iota(glyphs.begin(), glyphs.end(), positions[index] + 1);
        positions.insert(behind, glyphs.begin(), glyphs.end());
    }
}

}  // namespace fonts
