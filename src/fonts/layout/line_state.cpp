/*
 * Measures a line as it grows and later writes its spacing into the records. Each atom brings its
 * advance and the room that the rules give it beside its neighbours. Spaces and the room after an
 * atom stay pending until something follows, so at the line's end they hang outside the width. A
 * tab fixes what stands before it, and aligned text grows back into the tab. Once an end is
 * chosen, the spacing is looked up again and scaled by how much of each priority's capacity the
 * target needs.
 */
#include "fonts/layout/line_state.h"

#include <numeric>
#include <utility>

namespace fonts {
namespace {

using Alignment = TabStop::Alignment;

int64_t total(const Extent::Capacities& capacities) {
    return std::accumulate(capacities.begin(), capacities.end(), int64_t(0));
}

int64_t naturalRoom(const Spacing* spacing, int32_t amount) {
    return spacing ? fix11Mul(amount, spacing->natural) : 0;
}

int32_t advanceOf(const GlyphRun& run, int start, int end) {
    int64_t sum = 0;
    for (int i = start; i < end; ++i) sum += run[i].xAdvance;
    return saturate(sum);
}

uint8_t classBeforeLine(const LineRequest& request) {
    return request.start == 0 ? kParagraphEndClass : kLineEndClass;
}

// The tab's cell covers its whole advance, and any placement the record had is cleared.
void setTabAdvance(GlyphRecord& tab, int32_t advance) {
    tab.xAdvance = tab.cellAfter = advance;
    tab.xPlacement = tab.yPlacement = tab.yAdvance = tab.cellBefore = 0;
}

// Tells the atoms up to the next tab on which side of the token they will stand. False without a token.
bool markDecimalSides(GlyphRun& run, int start, uint8_t baseLevel, const TabStop& stop) {
    // The stretch ends at the next tab or required break. A required break at `start` itself lies
    // before the text and is passed over.
    int end = start;
    std::optional<int> token;
    for (; end < run.count() && run[end].eastAsianClass != kTabClass; end = run.nextAtom(end, run.count())) {
        if (end > start && run.boundary(end).breakOpportunity == BreakOpportunity::kRequired) break;
        if (!token && stop.isDecimalToken(run.boundary(end).index)) token = end;
    }
    if (!token) return false;
    run[*token].decimalSide = DecimalSide::kToken;
    // Walks outward from the token. The lowest level met on the way tells whether the text there
    // runs with the line; if not, the sides swap. At baseLevel 0, records before a token stand
    // after it when all are at level 1.
    for (const int step : {-1, 1}) {
        uint8_t lowest = run[*token].embeddingLevel;
        for (int i = *token + step; i >= start && i < end; i += step) {
            lowest = std::min(lowest, run[i].embeddingLevel);
            const bool runsWithLine = (lowest ^ baseLevel) % 2 == 0;
            run[i].decimalSide = runsWithLine == (step < 0) ? DecimalSide::kBefore : DecimalSide::kAfter;
        }
    }
    return true;
}

// How much of each priority's capacity a line uses. Lines stretch beyond their capacity, but do not shrink
// so.
class Adjustment {
  public:
    // Uses up one priority before the next. With stretch capacities of 10 and 30 and 20 needed,
    // the factors are 1 and 1/3. With 80 needed, both capacities are used whole and overstretch
    // makes both factors 2.
    Adjustment(const Extent& line, int64_t target) : stretches_(target > line.width), width_(line.width) {
        const Extent::Capacities& capacities = stretches_ ? line.stretch : line.shrink;
        const int64_t needed = std::abs(target - line.width), available = total(capacities);
        const double overstretch =
            stretches_ && available > 0 ? std::max(1.0, double(needed) / available) : 1;
        int64_t left = std::min(needed, available);
        for (size_t priority = 0; priority < capacities.size() && left > 0; ++priority) {
            if (capacities[priority] <= 0) continue;
            const int64_t used = std::min(capacities[priority], left);
            factors_[priority] = overstretch * used / capacities[priority];
            left -= used;
        }
        // Without capacity the width stays natural. Shrinking stops where the capacity ends: from
        // 110 toward 100 with only 6 to give, the line reaches 104.
        if (available > 0) width_ = stretches_ ? target : line.width - std::min(needed, available);
    }

    int64_t width() const { return width_; }

    // For an amount of 1000, natural 1/4, maximum 1/2 and a factor of 1/2, stretching gives 250 +
    // 125 = 375. When shrinking, the capacity is taken toward the minimum and so lowers the room.
    int32_t room(const Spacing* spacing, int32_t amount, bool adjusts) const {
        if (!spacing) return 0;
        const int32_t capacity =
            fix11Mul(amount, (stretches_ ? spacing->maximum : spacing->minimum) - spacing->natural);
        const double change = adjusts ? factors_[spacing->priority] * capacity : 0;
        // The clamp must come before the cast, as converting a double beyond the integer's range
        // is undefined.
        return saturate(naturalRoom(spacing, amount) +
                        int64_t(std::clamp<double>(change, INT32_MIN, INT32_MAX)));
    }

  private:
    bool stretches_;
    int64_t width_;
    std::array<double, Spacing::kPriorities> factors_{};
};

}  // namespace

void Extent::add(const Spacing* spacing, int32_t amount) {
    if (!spacing) return;
    width += fix11Mul(amount, spacing->natural);
    shrink[spacing->priority] += fix11Mul(amount, spacing->natural - spacing->minimum);
    stretch[spacing->priority] += fix11Mul(amount, spacing->maximum - spacing->natural);
}

void Extent::add(const Extent& other) {
    width += other.width;
    for (int i = 0; i < Spacing::kPriorities; ++i) {
        shrink[i] += other.shrink[i];
        stretch[i] += other.stretch[i];
    }
}

AtomSpacing::AtomSpacing(const GlyphRun& run, int start, int end, int rangeEnd,
                         const JustificationRules& rules, uint8_t baseLevel, uint8_t previousClass,
                         uint8_t previousLevel) {
    const GlyphRecord& first = run[start];
    // Where the level changes, the next atom in the text need not be the next on the line, so its
    // class is replaced.
    const auto neighbour = [&](uint8_t its, uint8_t level) {
        return level == first.embeddingLevel ? its : kOtherLevelClass;
    };
    const uint8_t next = end < rangeEnd ? neighbour(run[end].eastAsianClass, run[end].embeddingLevel)
                                        : neighbour(kParagraphEndClass, baseLevel);
    before = rules.pairSpacing(first.eastAsianClass, neighbour(previousClass, previousLevel),
                               !first.isRightToLeft());
    own = rules.classSpacing(first.eastAsianClass);
    after = rules.pairSpacing(first.eastAsianClass, next, first.isRightToLeft());
    trackingLeft = fix11Mul(first.fontSize, first.trackingLeft);
    trackingRight = fix11Mul(first.fontSize, first.trackingRight);
    width = saturate(int64_t(advanceOf(run, start, end)) + trackingLeft + trackingRight);
}

LineState::LineState(const JustificationRules& rules, const LineRequest& request)
    : committedEnd(request.start),
      pendingEnd(request.start),
      rules_(&rules),
      request_(&request),
      previousClass_(classBeforeLine(request)),
      previousLevel_(request.baseLevel) {}

void LineState::commit(int end) {
    committed.add(pending_);
    pending_ = {};
    committedEnd = end;
}

void LineState::addAtom(GlyphRun& run, int start, int end) {
    const GlyphRecord& first = run[start];
    if (first.eastAsianClass == kTabClass) {
        addTab(run, start, end);
    } else {
        const AtomSpacing atom(run, start, end, run.count(), *rules_, request_->baseLevel, previousClass_,
                               previousLevel_);
        tabAlignment_ == Alignment::kStart ? addPlain(atom, first, end) : addAfterTab(atom, first, end);
    }
    pendingEnd = end;
    // Updated last, because the spacing above still needs the values of the atom before.
    previousClass_ = first.eastAsianClass;
    previousLevel_ = first.embeddingLevel;
    previousSize_ = first.fontSize;
}

// The order matters: an atom is committed with the room before it and any waiting spaces, while
// the room after it waits. An atom with spacing of its own commits nothing, so a word of 50 and a
// space of 10 leave 50 committed.
void LineState::addPlain(const AtomSpacing& atom, const GlyphRecord& first, int end) {
    pending_.add(atom.before, first.fontSize);
    if (atom.own) {
        pending_.add(atom.own, atom.width);
    } else {
        pending_.width += atom.width;
        commit(end);
    }
    pending_.add(atom.after, first.fontSize);
}

// What stands before a tab keeps its natural spacing.
void LineState::addTab(GlyphRun& run, int start, int end) {
    // The earlier tab's text must finish growing before that tab's advance is written below.
    if (tabAlignment_ != Alignment::kStart) growIntoTab(std::exchange(pending_.width, 0));
    commit(end);
    if (lastTab) setTabAdvance(run[*lastTab], tabAdvance());
    const auto stop =
        request_->tabStopBeyond ? request_->tabStopBeyond(saturate(committed.width)) : std::nullopt;
    tabAlignment_ = stop ? stop->alignment : Alignment::kStart;
    // With 130 committed and a stop at 200 the room is 70. Without a stop the tab reaches to the
    // line's width, and it never goes backward.
    tabRoom_ = saturate(std::max<int64_t>(0, (stop ? stop->position : request_->width) - committed.width));
    halvesInTab_ = 0;
    // kDecimal can only come from a stop, so `stop` has a value here. Text without a token ends at
    // the stop instead.
    if (tabAlignment_ == Alignment::kDecimal && !markDecimalSides(run, end, request_->baseLevel, *stop))
        tabAlignment_ = Alignment::kEnd;
    // Starts a new Extent with no shrink or stretch, so only what follows this tab can be
    // adjusted. `adjusts` in applySpacing() keeps the same rule.
    committed = {committed.width + tabRoom_};
    lastTab = start;
}

// Counting in halves delays the rounding of centred text: two atoms of 15 take 15 from the tab,
// not 7 and 7.
int32_t LineState::tabAdvance() const {
    return int32_t(tabRoom_ - std::clamp<int64_t>(halvesInTab_ / 2, 0, tabRoom_));
}

// The text grows into the tab before it, as far as there is room.
void LineState::growIntoTab(int64_t width) {
    // Text before the stop takes its full width from the tab, centred text or a token half, text
    // after it nothing. With a room of 70, a width of 30 thus lengthens the line by 0, 15 or 30. A
    // width of 90 before the stop uses up the tab and adds 20.
    const int32_t before = tabAdvance();
    if (side_ != DecimalSide::kAfter) halvesInTab_ += side_ == DecimalSide::kBefore ? 2 * width : width;
    committed.width += width + tabAdvance() - before;
}

// Such text keeps its natural spacing. The room behind its last atom counts only once something follows.
void LineState::addAfterTab(const AtomSpacing& atom, const GlyphRecord& first, int end) {
    // This room belongs to the atom before and must grow on that atom's side, so it comes before
    // side_ changes.
    growIntoTab(std::exchange(pending_.width, 0));
    side_ = tabAlignment_ == Alignment::kEnd      ? DecimalSide::kBefore
            : tabAlignment_ == Alignment::kCenter ? DecimalSide::kToken
                                                  : first.decimalSide;
    growIntoTab(naturalRoom(atom.before, first.fontSize) +
                (atom.own ? naturalRoom(atom.own, atom.width) : atom.width));
    pending_.width = naturalRoom(atom.after, first.fontSize);
    // Unlike in addPlain(), spaces are committed here too and count toward the width.
    committedEnd = end;
}

const Spacing* LineState::lineEndSpacing(bool endsParagraph) const {
    const uint8_t end = endsParagraph ? kParagraphEndClass : kLineEndClass;
    return rules_->pairSpacing(previousClass_, previousLevel_ == request_->baseLevel ? end : kOtherLevelClass,
                               previousLevel_ & 1);
}

// Works on a copy, so the open state can take more atoms. What is pending stays out of the width,
// and the room of a line's end is added instead.
LineState LineState::ended(bool endsParagraph) const {
    LineState line = *this;
    const Spacing* const spacing = lineEndSpacing(endsParagraph);
    if (tabAlignment_ == Alignment::kStart) {
        line.committed.add(spacing, previousSize_);
    } else {
        line.growIntoTab(naturalRoom(spacing, previousSize_));
    }
    return line;
}

int64_t LineState::endedWidth(bool endsParagraph) const {
    if (tabAlignment_ != Alignment::kStart) return ended(endsParagraph).committed.width;
    return committed.width + naturalRoom(lineEndSpacing(endsParagraph), previousSize_);
}

// lastTab is not moved and goes on counting in the run, even while a piece is measured.
void LineState::moveIndices(int by) {
    committedEnd += by;
    pendingEnd += by;
}

bool LineState::canShrinkTo(int64_t width) const {
    return committed.width - total(committed.shrink) <= width;
}

// Adds up the share used of each priority. Shrinking 110 to 100 with capacities of 5 and 20 uses
// 5/5 and 5/20, a ratio of 1.25 in units of kFix11One. Lower is better.
int64_t LineState::adjustmentRatio(int64_t width) const {
    const bool stretches = width > committed.width;
    int64_t left = std::abs(width - committed.width), ratio = 0;
    for (const int64_t capacity : stretches ? committed.stretch : committed.shrink) {
        if (capacity <= 0) continue;
        const int64_t used = std::min(capacity, left);
        ratio += used * kFix11One / capacity;
        left -= used;
    }
    // A line that cannot be filled is still better than one that cannot be made to fit.
    return left == 0 ? ratio : stretches ? INT32_MAX - kFix11One : INT32_MAX;
}

int64_t LineState::applySpacing(GlyphRun& run, int64_t target) const {
    const Adjustment adjustment(committed, target);
    // Earlier tabs got their advance in addTab() when the next one came; the last is final only
    // now.
    if (lastTab) setTabAdvance(run[*lastTab], tabAdvance());
    // Runs to pendingEnd, so hanging spaces also lose room from an earlier layout. The loop below
    // stops at committedEnd and leaves them at 0.
    for (int i = request_->start; i < pendingEnd; ++i) run[i].spaceBefore = run[i].spaceAfter = 0;
    uint8_t previousClass = classBeforeLine(*request_), previousLevel = request_->baseLevel;
    for (int start = request_->start, end; start < committedEnd; start = end) {
        end = run.nextAtom(start, committedEnd);
        GlyphRecord& first = run[start];
        const AtomSpacing atom(run, start, end, committedEnd, *rules_, request_->baseLevel, previousClass,
                               previousLevel);
        previousClass = first.eastAsianClass;
        previousLevel = first.embeddingLevel;
        // Skipped only after its class and level are stored, as the next atom needs them for its
        // own spacing.
        if (first.eastAsianClass == kTabClass) continue;
        const bool adjusts = !lastTab || start > *lastTab;
        // Advances and tracking already make up atom.width, so only the difference is added: a
        // room of 300 for a space of 250 puts 50 after it.
        const int32_t ownChange = atom.own ? adjustment.room(atom.own, atom.width, adjusts) - atom.width : 0;
        // The room goes around the whole atom, whose last glyph is leftmost when it runs backward.
        const bool backward = first.isRightToLeft();
        // `before` and `after` follow the text and swap sides when it runs backward; tracking is
        // kept by left and right and does not.
        run[backward ? end - 1 : start].spaceBefore =
            adjustment.room(backward ? atom.after : atom.before, first.fontSize, adjusts) + atom.trackingLeft;
        run[backward ? start : end - 1].spaceAfter =
            adjustment.room(backward ? atom.before : atom.after, first.fontSize, adjusts) + ownChange +
            atom.trackingRight;
    }
    return adjustment.width();
}

}  // namespace fonts
