#pragma once

#include "fonts/layout/line_breaker.h"

namespace fonts {

// A width, and how far it can give way at each priority.
struct Extent {
    using Capacities = std::array<int64_t, Spacing::kPriorities>;
    int64_t width = 0;
    Capacities shrink{}, stretch{};

    void add(const Spacing* spacing, int32_t amount);
    void add(const Extent& other);
};

// The room around an atom, and in it if it is a space.
struct AtomSpacing {
    // `previousClass` and the class at `end` count only at the atom's own level; nothing follows `rangeEnd`.
    AtomSpacing(const GlyphRun& run, int start, int end, int rangeEnd, const JustificationRules& rules,
                uint8_t baseLevel, uint8_t previousClass, uint8_t previousLevel);

    const Spacing *before, *own, *after;
    int32_t trackingLeft, trackingRight;
    int32_t width;  // of its glyphs and its tracking
};

// A line as far as it has been measured. The breaker copies it at each place where the line might end.
class LineState {
  public:
    LineState(const JustificationRules& rules, const LineRequest& request);

    void addAtom(GlyphRun& run, int start, int end);
    // With the room that its last atom keeps at the end of a line.
    LineState ended(bool endsParagraph) const;
    int64_t endedWidth(bool endsParagraph) const;
    // For measuring on in another run.
    void moveIndices(int by);

    bool canShrinkTo(int64_t width) const;
    int64_t adjustmentRatio(int64_t width) const;  // in fix11: how many priorities are used up to reach it

    // Writes the spacing of the line's atoms so that it comes as near to `target` as it can; gives its width.
    int64_t applySpacing(GlyphRun& run, int64_t target) const;

    Extent committed;
    int committedEnd, pendingEnd;  // between them lie spaces, which count only once something follows
    std::optional<int> lastTab;

  private:
    void commit(int end);
    void addPlain(const AtomSpacing& atom, const GlyphRecord& first, int end);
    void addTab(GlyphRun& run, int start, int end);
    void addAfterTab(const AtomSpacing& atom, const GlyphRecord& first, int end);
    void growIntoTab(int64_t width);
    int32_t tabAdvance() const;  // what the text behind the last tab has left of it
    const Spacing* lineEndSpacing(bool endsParagraph) const;

    const JustificationRules* rules_;
    const LineRequest* request_;
    Extent pending_;
    uint8_t previousClass_, previousLevel_;
    int32_t previousSize_ = 0;
    TabStop::Alignment tabAlignment_ = TabStop::Alignment::kStart;
    int32_t tabRoom_ = 0;      // how wide the last tab is before the text behind it
    int64_t halvesInTab_ = 0;  // twice the width of what stands on the stop's left, if it has room for that
    DecimalSide side_ = DecimalSide::kBefore;  // of the last atom behind that tab
};

}  // namespace fonts
