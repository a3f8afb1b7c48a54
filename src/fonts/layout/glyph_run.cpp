/*
 * Holds the records of a text in a gap buffer, so that edits close to each other move few slots. A
 * slot pairs a record with the boundary in front of it, and one more boundary stands behind the
 * last record. Boundaries carry their index in the text through all expanding, merging and moving.
 * The tables for finding the next or previous boundary are a snapshot: buildBoundaryTable must run
 * again after edits before they are asked.
 */
#include "fonts/layout/glyph_run.h"

#include <algorithm>

namespace fonts {
namespace {

constexpr int kMaxRecordsPerCharacter = 32, kSpareRecords = 256;
// Between the parts of one character no line may break, while kerning and ligatures of all levels
// are allowed.
constexpr GlyphBoundary kInsideExpansion = {
    {}, LigatureLevel::kExotic, Kerning::kOn, BreakOpportunity::kNone};

}  // namespace

InlineBox InlineBox::rotated(Rotation rotation) const {
    // Edges trade places where a change of sign turns their order round, so left stays below right
    // and bottom below top. A box from 0 to 10 across and from -2 to 8 upward becomes, after a
    // quarter, -8 to 2 across and 0 to 10 upward.
    switch (rotation) {
        case Rotation::kQuarter:
            return {-top, -bottom, right, left};
        case Rotation::kHalf:
            return {-right, -left, -bottom, -top};
        case Rotation::kThreeQuarters:
            return {bottom, top, -left, -right};
        default:
            return *this;
    }
}

RecordExtras& GlyphRecord::changeExtras() {
    // Copied records share their extras, so a change goes to a fresh copy and leaves the other
    // records as they were.
    const auto own = extras ? std::make_shared<RecordExtras>(*extras) : std::make_shared<RecordExtras>();
    extras = own;
    return *own;
}

void GlyphRun::moveGap(int to) {
    const auto at = [&](int i) { return slots_.begin() + i; };
    // The slots between the two places jump over the gap. With A B C _ _ D, moving the gap to 1
    // gives A _ _ B C D. Source and target may overlap, hence the move from the back.
    if (gapSize_ && to < gapStart_) std::move_backward(at(to), at(gapStart_), at(gapStart_ + gapSize_));
    if (gapSize_ && to > gapStart_) std::move(at(gapStart_ + gapSize_), at(to + gapSize_), at(gapStart_));
    gapStart_ = to;
}

// The caller fills them.
void GlyphRun::insertSlots(int at, int number) {
    moveGap(at);
    if (gapSize_ < number) {
        // Grows by at least half of the present count, so that many small insertions do not each
        // move the whole store. The new slots go in where the gap begins and become part of it.
        const int more = std::max(number, count() / 2);
        slots_.insert(slots_.begin() + at, more, Slot());
        gapSize_ += more;
    }
    gapStart_ += number;
    gapSize_ -= number;
}

void GlyphRun::eraseSlots(int start, int end) {
    moveGap(start);
    // The slots only join the gap and keep their old contents, so whoever gets them again must
    // overwrite them whole.
    gapSize_ += end - start;
}

void GlyphRun::appendText(std::u16string_view text, uint32_t textIndex) {
    constexpr char32_t kReplacement = 0xFFFD;  // for half a pair
    if (failed(error)) return;
    int number = 0;
    // Counts code points first, so that the room is made in one step.
    for (size_t at = 0; at < text.size(); ++number) Unicode::nextCodePoint(text, at);
    int i = count();
    insertSlots(i, number);
    characters_ += number;
    for (size_t at = 0; at < text.size(); ++i) {
        slot(i) = {};
        boundary(i).index = textIndex + uint32_t(at);
        (*this)[i].code = Unicode::nextCodePoint(text, at).value_or(kReplacement);
    }
    // The boundary at the end was pushed along by the insertion and now gets the end of the text.
    // An "a" and a surrogate pair from index 5 on have boundaries at 5, 6 and 8.
    boundary(i) = {{textIndex + uint32_t(text.size())}};
}

bool GlyphRun::canGrow(size_t added) const {
    // The limit follows the length of the text: 10 characters may become 576 records. Rules that
    // expand again and again thus end in an error before they fill the memory.
    return count() + added <= size_t(characters_) * kMaxRecordsPerCharacter + kSpareRecords;
}

void GlyphRun::expandRecord(int i, std::u32string_view codes) {
    if (codes.empty()) return removeRecord(i);
    const int added = int(codes.size()) - 1;
    if (!canGrow(size_t(added))) return fail(error, FontError::kMalformed);
    (*this)[i].code = codes[0];
    if (added == 0) return;
    insertSlots(i + 1, added);
    for (int k = 1; k <= added; ++k) {
        // The parts inherit font and style from the first one and share its text index. The extras
        // stay with the first alone, otherwise its components would be listed once for each part.
        slot(i + k) = {kInsideExpansion, (*this)[i]};
        boundary(i + k).index = boundary(i).index;
        (*this)[i + k].code = codes[k];
        (*this)[i + k].extras = nullptr;
    }
}

void GlyphRun::removeRecord(int i) {
    BreakOpportunity& after = boundary(i + 1).breakOpportunity;
    // The boundary in front disappears with the record. The one behind takes over the stronger of
    // the two, so no chance to break is lost.
    after = std::max(after, boundary(i).breakOpportunity);
    eraseSlots(i, i + 1);
}

void GlyphRun::moveRecords(int start, int end, int destination) {
    // A destination within the range or at its edges changes nothing.
    if (destination >= start && destination <= end) return;
    // Either direction comes down to exchanging two neighbouring blocks. Moving records 4 and 5 to
    // 1 gives first 1, middle 4 and last 6.
    const bool back = destination < start;
    const int first = back ? destination : start, middle = back ? start : end,
              last = back ? end : destination;
    // The rotation works on plain memory, so the gap must not lie between the slots.
    if (gapStart_ > first && gapStart_ < last) moveGap(last);
    Slot* const slots = &slot(first);
    std::rotate(slots, slots + (middle - first), slots + (last - first));
    // The boundary that stood in front of the whole stretch belongs to that place. The rotation
    // carried it along with its record, and this brings it back.
    std::swap(boundary(first), boundary(first + last - middle));
}

void GlyphRun::mergeRecords(int start, int end, uint32_t code) {
    std::vector<int> indices;
    for (int i = start; i < end; ++i) indices.push_back(i);
    mergeRecordList(indices, code);
}

void GlyphRun::mergeRecordList(std::span<const int> ascending, uint32_t code) {
    std::vector<TextPosition> swallowed;
    // The indices need not be neighbours, but there must be at least one. Text positions are
    // gathered before the slots go, including those that a record has swallowed in earlier merges.
    for (const int i : ascending.subspan(1)) {
        if (boundary(i).atom || boundary(i).word) swallowed.push_back(boundary(i));
        const auto own = (*this)[i].components();
        swallowed.insert(swallowed.end(), own.begin(), own.end());
    }
    // From the back, so that the indices still to come stay right.
    for (size_t k = ascending.size() - 1; k > 0; --k) eraseSlots(ascending[k], ascending[k] + 1);
    GlyphRecord& merged = (*this)[ascending[0]];
    merged.code = code;
    if (swallowed.empty()) return;
    auto& components = merged.changeExtras().components;
    components.insert(components.end(), swallowed.begin(), swallowed.end());
}

void GlyphRun::makeGraphic(int i, InlineBox box) {
    (*this)[i].kind = RecordKind::kGraphic;
    (*this)[i].changeExtras().box = box;
}

GlyphRun GlyphRun::copy(int start, int end) const {
    GlyphRun part;
    part.insertSlots(0, end - start);
    for (int i = start; i < end; ++i) part.slot(i - start) = slot(i);
    part.boundary(end - start) = boundary(end);
    // The copy's own limit for growth counts from its records, whatever characters they came from.
    part.characters_ = end - start;
    return part;
}

void GlyphRun::makeGroup(int start, int end, const BaselineTable& baselines) {
    auto extras = std::make_shared<RecordExtras>();
    // The copy has to be taken before the other records are erased. The first one stays and stands
    // for the whole group.
    extras->group = std::make_shared<GlyphRun>(copy(start, end));
    extras->groupBaselines = baselines;
    eraseSlots(start + 1, end);
    (*this)[start].kind = RecordKind::kGroup;
    (*this)[start].extras = std::move(extras);
}

void GlyphRun::splice(int start, int end, GlyphRun& other) {
    // What is known about the place, such as its text index, outlives the records there. The other
    // run is emptied of its contents, and its end boundary is not used.
    const GlyphBoundary first = boundary(start);
    eraseSlots(start, end);
    insertSlots(start, other.count());
    for (int i = 0; i < other.count(); ++i) slot(start + i) = std::move(other.slot(i));
    boundary(start) = first;
}

int GlyphRun::expandSubRun(int start, int end, GlyphRun other) {
    auto replaced = std::make_shared<GlyphRun>(copy(start, end));
    splice(start, end, other);
    // The first new record keeps what was replaced for restoreSubRun, so the other run must not be
    // empty. The result is the change in length: 4 records in place of 1 give 3.
    RecordExtras& extras = (*this)[start].changeExtras();
    extras.subRun = std::move(replaced);
    extras.subRunLength = other.count();
    return other.count() - (end - start);
}

int GlyphRun::restoreSubRun(int i) {
    if (!(*this)[i].extras || !(*this)[i].extras->subRun) return 0;
    // Holds the extras by a pointer of its own, because splice overwrites the record that owns
    // them.
    const auto extras = (*this)[i].extras;
    const int before = count();
    for (int k = i + 1; k < std::min(i + extras->subRunLength, count()); ++k) restoreSubRun(k);
    // A copy, since splice moves the slots out and other records may share the same extras.
    GlyphRun original = *extras->subRun;
    splice(i, std::min(i + extras->subRunLength, count()), original);
    return count() - before;
}

void GlyphRun::listBoundary(const TextPosition& position) {
    atomTable_.push_back(position.index);
    if (position.word) wordTable_.push_back(position.index);
}

void GlyphRun::listBoundaries(const GlyphRun& run) {
    for (int i = 0; i < run.count(); ++i) {
        // A group counts by the boundaries inside it, not by its own, so places within it can be
        // found as well.
        if (const GlyphRun* group = run[i].group()) {
            listBoundaries(*group);
        } else if (run.boundary(i).atom) {
            listBoundary(run.boundary(i));
        }
    }
}

void GlyphRun::buildBoundaryTable() {
    atomTable_.clear();
    wordTable_.clear();
    atomTable_.reserve(size_t(count()) + 1);
    listBoundaries(*this);
    // The end is listed even if it starts no atom. Once built, the table is therefore never empty,
    // and an empty one gives no answer in the searches.
    listBoundary(boundary(count()));
}

std::optional<uint32_t> GlyphRun::nextBoundary(uint32_t textIndex, bool wordsOnly) const {
    if (atomTable_.empty() || textIndex < atomTable_.front()) return {};
    const std::vector<uint32_t>& table = wordsOnly ? wordTable_ : atomTable_;
    // Strictly behind the index: with boundaries at 0, 2 and 5, 2 leads to 5 and 5 to nothing. The
    // search relies on rising order in the table.
    const auto next = std::ranges::upper_bound(table, textIndex);
    return next == table.end() ? std::nullopt : std::optional(*next);
}

std::optional<uint32_t> GlyphRun::previousBoundary(uint32_t textIndex, bool wordsOnly) const {
    if (atomTable_.empty() || textIndex > atomTable_.back()) return {};
    const std::vector<uint32_t>& table = wordsOnly ? wordTable_ : atomTable_;
    // Strictly before the index: with 0, 2 and 5, 3 leads to 2 and 2 to 0. The first boundary has
    // none before it.
    const auto next = std::ranges::lower_bound(table, textIndex);
    return next == table.begin() ? std::nullopt : std::optional(next[-1]);
}

}  // namespace fonts
