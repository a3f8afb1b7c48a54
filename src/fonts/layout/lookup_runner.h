#pragma once

#include "fonts/layout/opentype.h"

namespace fonts {

// One lookup at work on a range of a run. opentype.cpp walks and matches contexts; substitution.cpp and
// positioning.cpp hold the subtables that change records.
class LookupRunner {
  public:
    // What lasts for all lookups of one call.
    struct Job {
        GlyphRun& run;
        LayoutTable kind;
        FontDataStream table;
        std::optional<FontDataStream> glyphClasses, markClasses, markSets;  // of 'GDEF'
        std::span<const Feature> features;
        int contextStart, recordsAfter;  // the whole range; its end moves with the edits
        int64_t steps;                   // left before the font counts as endless
        uint32_t activeFeatures = 0;     // Lookup::features
    };

    LookupRunner(Job& job, uint32_t lookupIndex, int depth = 0);

    void runOverRange(const Lookup& lookup);

  private:
    enum class GlyphClass : uint8_t { kUnknown, kBase, kLigature, kMark };
    using Next = std::optional<int>;  // where to go on, if the subtable applied

    // A sequence of a context rule, and how a glyph is compared with its values.
    struct Pattern {
        enum class By : uint8_t { kGlyph, kComponent /* of a ligature */, kClass, kCoverage } by;
        std::optional<FontDataStream> source;  // the class definition, or what coverage offsets count from
        bool matches(uint32_t value, Glyph glyph) const;
    };
    struct Patterns {
        Pattern backtrack, input, lookahead;
    };

    int end() const { return run_.count() - job_.recordsAfter; }
    bool step();
    GlyphClass glyphClass(Glyph glyph) const;
    bool isInMarkSet(Glyph glyph) const;
    bool shouldSkipGlyph(int position) const;
    std::optional<int> nextGlyph(int position, int limit);
    std::optional<int> previousGlyph(int position);
    bool accepts(std::span<const int> positions) const;
    bool accepts(std::initializer_list<int> positions) const {
        return accepts({positions.begin(), positions.size()});
    }
    bool hasJoinerBehind(int position, Glyph wanted) const;
    bool acceptsLigature();
    bool matchInput(std::vector<int>& positions, FontDataStream values, uint32_t count,
                    const Pattern& pattern);

    Next applyAt(int position);
    Next applySubtable(const Subtable& subtable, int position);
    Next applyContext(const Subtable& subtable, uint32_t index, int position);
    Next applyRule(const Subtable& subtable, FontDataStream rule, const Patterns& patterns, int position);
    int applyNestedLookups(FontDataStream records, uint32_t count, std::vector<int>& positions);
    void renumber(std::vector<int>& positions, uint32_t index, int added);

    Next substitute(const Subtable& subtable, uint32_t index, int position);
    Next ligate(FontDataStream ligatures, int position);
    void formLigature(std::span<const int> positions, Glyph ligature);

    Next adjustSingle(const Subtable& subtable, uint32_t index, int position);
    Next adjustPair(const Subtable& subtable, uint32_t index, int position);
    void attachCursive(FontDataStream subtable, uint32_t index, int position);
    Next attachMark(const Subtable& subtable, uint32_t index, int position);

    Job& job_;
    GlyphRun& run_;
    const FontDataStream lookup_;
    const uint32_t flags_;
    const int depth_;
    std::vector<int> positions_;  // of the input that is being matched
    std::vector<int> joined_;     // those of them that a joiner follows which the ligature has in it
};

}  // namespace fonts
