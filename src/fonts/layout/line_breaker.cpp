/*
 * Prepares glyph records for breaking, then cuts off one line at a time. Preparation stores the
 * classes that the spacing rules look up and settles every break opportunity. Breaking adds atoms
 * to a LineState until a break no longer fits, weighs the last fitting end against the overflowing
 * one, and may try hyphenated pieces between them. The chosen state then writes its spacing into
 * the run, so breaking changes the run itself: tab advances, line-end flags, room and, after
 * hyphenation, its count.
 */
#include "fonts/layout/line_breaker.h"

#include <span>

#include "fonts/layout/line_state.h"
#include "fonts/unicode/line_break.h"
#include "foundation/patience.h"
#include "platform/host/font.h"

namespace fonts::LineBreaker {
namespace {

// Whatever is not a character gets the class for contingent breaks (UAX #14). A soft hyphen counts
// as glue, which forbids a break beside it.
LineBreakClass breakClassOf(const GlyphRecord& record) {
    if (!record.isCharacter()) return LineBreakClass::kCB;
    // A word breaks at a soft hyphen only through the hyphenator, which shows the hyphen.
    return record.code == kSoftHyphen ? LineBreakClass::kGL : Unicode::lineBreakClass(record.code);
}

// The places where words of Thai and its neighbours begin, which no character shows. From `start` on; gives
// the end of that text.
int findJoinedWords(const GlyphRun& run, std::span<const LineBreakClass> classes, int start,
                    std::vector<int>& places) {
    // One UTF-16 unit goes in per record, so offsets in `text` map straight to records: with start
    // 5, a true begins[2] gives place 7.
    std::u16string text;
    int end = start;
    for (; end < run.count() && classes[size_t(end)] == LineBreakClass::kSA; ++end)
        text += char16_t(run[end].code);
    const std::vector<bool> begins = host::findLineBreaks(text.data(), int(text.size()));
    for (int i = start + 1; i < end; ++i)
        if (begins[size_t(i - start)]) places.push_back(i);
    return end;
}

// Only kAuto can be overwritten, so the order of the passes is their rank: values already set,
// breaks found from the classes, word beginnings, and kNone for the rest.
void markBreaks(GlyphRun& run) {
    std::vector<LineBreakClass> classes(run.count());
    for (int i = 0; i < run.count(); ++i) classes[i] = breakClassOf(run[i]);
    const auto settle = [&](size_t i, BreakOpportunity value) {
        BreakOpportunity& opportunity = run.boundary(int(i)).breakOpportunity;
        if (opportunity == BreakOpportunity::kAuto) opportunity = value;
    };
    for (LineBreak found{0, false}; found.index < classes.size();) {
        patience::keep();
        found = findLineBreak(classes, found.index);
        settle(found.index, found.mandatory ? BreakOpportunity::kRequired : BreakOpportunity::kAllowed);
    }
    std::vector<int> words;
    // The loop's own ++i follows, hence the minus one; without it the record after the stretch
    // would be skipped.
    for (int i = 0; i < run.count(); ++i)
        if (classes[i] == LineBreakClass::kSA) i = findJoinedWords(run, classes, i, words) - 1;
    for (const int i : words) settle(size_t(i), BreakOpportunity::kAllowed);
    for (size_t i = 0; i <= classes.size(); ++i) settle(i, BreakOpportunity::kNone);
}

// All records of an atom get the same class, found from the atom as a whole. Rotations add up
// through nested groups, since a character is classified by how it finally stands on the line.
void prepareRotated(GlyphRun& run, const JustificationRules& rules, Rotation outer) {
    for (int start = 0, end; start < run.count(); start = end) {
        patience::keep();
        end = run.nextAtom(start, run.count());
        GlyphRecord& first = run[start];
        if (!first.isCharacter()) {
            first.eastAsianClass = first.group() ? kGroupClass : kNoClass;
            if (first.group()) prepareRotated(*first.group(), rules, outer + first.rotation);
            continue;
        }
        const bool vertical = isVertical(outer + first.rotation);
        const uint8_t atomClass = rules.classify(run, start, end, vertical);
        for (int i = start; i < end; ++i) {
            run[i].eastAsianClass = atomClass;
            run[i].punctuationWidth = rules.punctuationWidth(run[i].code, vertical);
        }
    }
    markBreaks(run);
}

// The choice of one line's end.
class BreakSearch {
  public:
    BreakSearch(GlyphRun& run, const JustificationRules& rules, const LineRequest& request, bool justifies)
        : run_(run), rules_(rules), request_(request), justifies_(justifies), atLastBreak_(rules, request) {}

    // With width 100 and breaks at 80 and 110, walk() leaves 80 in best_ and 110 in overflowing_.
    // A justified line may take the 110 and shrink it; otherwise a hyphenated piece may fill some
    // of the missing 20.
    std::optional<LineState> choose() {
        walk();
        if (!overflowing_) return best_;
        // A state with nothing committed counts as fitting, so overflowing_ has a committed atom
        // and the index is valid.
        if (best_ && justifies_ &&
            !preferFitting(*best_, *overflowing_, run_[overflowing_->committedEnd - 1]))
            return overflowing_;
        if (request_.hyphenator && (!best_ || overflowing_->pendingEnd > best_->pendingEnd)) hyphenate();
        return best_;
    }

  private:
    void walk() {
        LineState state(rules_, request_);
        bool hasBreak = false;
        run_.restoreSubRun(request_.start);
        for (int start = request_.start, end; start < run_.count(); start = end) {
            patience::keep();
            end = run_.nextAtom(start, run_.count());
            // addAtom() reads the record at `end` for its pair spacing, so a sub-run there must be
            // restored first. The count is read again afterwards.
            if (end < run_.count()) run_.restoreSubRun(end);
            state.addAtom(run_, start, end);
            const bool last = end == run_.count();
            const BreakOpportunity opportunity =
                last ? BreakOpportunity::kRequired : run_.boundary(end).breakOpportunity;
            const bool mayBreak = opportunity != BreakOpportunity::kNone;
            if (hasBreak && !mayBreak) continue;

            // Until the first break fits, any atom may end the line.
            const bool fits =
                state.endedWidth(last) <= request_.width || state.committedEnd == request_.start;
            // While nothing is committed, the state holds only atoms that may hang at the line's
            // end, and these fit any width.
            if (fits || (request_.allowOverflow && !best_)) best_ = state.ended(last);
            if (!mayBreak) {
                // Without a hyphenator, nothing further on can help once even full shrinking
                // fails. With one, the walk must reach the next break, which bounds the text to
                // hyphenate.
                if (!request_.hyphenator && !state.canShrinkTo(request_.width)) return;
                continue;
            }
            if (!fits) {
                overflowing_ = state.ended(last);
                return;
            }
            hasBreak = true;
            // Kept open, not ended, so that measure() can add atoms to it.
            atLastBreak_ = state;
            if (opportunity == BreakOpportunity::kRequired) return;
        }
    }

    // True keeps the shorter line, also when ratios are equal. The test against count() must come
    // first, as it guards the index below.
    bool preferFitting(const LineState& fitting, const LineState& longer,
                       const GlyphRecord& lastOfLonger) const {
        switch (rules_.style) {
            case JustificationStyle::kPushInKinsoku:
                return fitting.committedEnd == run_.count() || !longer.canShrinkTo(request_.width) ||
                       !wantsPushIn(run_[fitting.committedEnd].eastAsianClass, lastOfLonger.eastAsianClass);
            case JustificationStyle::kLeastAdjustment:
                return fitting.adjustmentRatio(request_.width) <= longer.adjustmentRatio(request_.width);
            default:
                return true;
        }
    }

    // The line up to the last break, and then `piece` up to its first.
    LineState measure(GlyphRun& piece) const {
        // The state is shifted so that the piece begins at 0, then shifted back. With pendingEnd
        // 12 and a break after 4 records, the line ends at 16, as if the piece already stood in
        // the run. The piece must not be empty.
        LineState state = atLastBreak_;
        state.moveIndices(-atLastBreak_.pendingEnd);
        int start = 0;
        do {
            const int end = piece.nextAtom(start, piece.count());
            state.addAtom(piece, start, end);
            start = end;
        } while (start < piece.count() && piece.boundary(start).breakOpportunity == BreakOpportunity::kNone);
        state.moveIndices(atLastBreak_.pendingEnd);
        return state.ended(false);
    }

    // Tries the candidates in ascending order up to the first refusal. Indices in best_ then refer
    // to the run as it will be once expandSubRun() has put in the chosen piece.
    void hyphenate() {
        const int start = atLastBreak_.pendingEnd;
        int end = overflowing_->pendingEnd;
        // A tab after the word stays out of the piece: it is measured only in its own line.
        for (int i = end; i-- > start;)
            if (run_[i].eastAsianClass == kTabClass) end = i;
        const uint32_t textStart = run_.boundary(start).index, textEnd = run_.boundary(end).index;
        std::optional<GlyphRun> chosen;
        for (const uint32_t candidate : request_.hyphenator->candidates(textStart, textEnd)) {
            GlyphRun piece = request_.hyphenator->hyphenated(textStart, textEnd, candidate);
            fail(run_.error, piece.error);
            if (failed(piece.error) || piece.count() == 0) return;
            const LineState line = measure(piece);
            // Too wide a piece is still taken if the line is justified and the rules prefer
            // shrinking it to best_, which may by now be an earlier piece.
            if (line.committed.width > request_.width &&
                (!justifies_ || !best_ || preferFitting(*best_, line, piece[line.pendingEnd - start - 1])))
                break;
            best_ = line;
            chosen = std::move(piece);
        }
        if (chosen) run_.expandSubRun(start, end, std::move(*chosen));
    }

    GlyphRun& run_;
    const JustificationRules& rules_;
    const LineRequest& request_;
    const bool justifies_;
    LineState atLastBreak_;
    std::optional<LineState> best_, overflowing_;
};

std::optional<BrokenLine> layOut(GlyphRun& run, const JustificationRules& rules, const LineRequest& request,
                                 LineJustification justification) {
    if (failed(run.error)) return {};
    const auto line =
        BreakSearch(run, rules, request, justification != LineJustification::kUnjustified).choose();
    if (!line || failed(run.error)) return {};
    const int end = line->pendingEnd;
    for (int i = request.start + 1; i <= end; ++i) run.boundary(i).lineEnd = i == end;

    const bool fills = justification == LineJustification::kAll ||
                       (justification == LineJustification::kAllButLast && end < run.count());
    const int64_t natural = line->committed.width;
    const int64_t room = std::max(request.width, 0);  // an atom may be forced into less than nothing
    // A line that need not fill the width is not stretched but may shrink: in a room of 100, a
    // natural 80 stays and 110 aims at 100.
    const int64_t target = fills ? room : std::min(room, natural);
    const int64_t reached = line->applySpacing(run, target);

    for (int i = request.start; i < end; ++i) {
        if (GlyphRun* group = run[i].group())
            layOut(*group, rules, {.baseLevel = request.baseLevel, .allowOverflow = true},
                   LineJustification::kUnjustified);
    }
    return BrokenLine{line->committedEnd, end, saturate(natural), saturate(line->lastTab ? reached : target)};
}

}  // namespace

void prepare(GlyphRun& run, const JustificationRules& rules) {
    prepareRotated(run, rules, Rotation::kNone);
}

std::optional<BrokenLine> breakLine(GlyphRun& run, const JustificationRules& rules,
                                    const LineRequest& request) {
    return layOut(run, rules, request, rules.lineJustification);
}

}  // namespace fonts::LineBreaker
