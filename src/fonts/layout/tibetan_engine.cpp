// Tibetan: fonts expect the marks of a stack in one order, whatever order they were typed in.
#include "fonts/layout/script_engine.h"

namespace fonts {
namespace {

// Taken apart before sorting, because the parts belong at different places: 0xF73 gives 0xF71 of
// order 3 and 0xF72 of order 6.
constexpr Decomposition kCompositeVowels[] = {{0xF73, U"\u0F71\u0F72"}, {0xF75, U"\u0F71\u0F74"},
                                              {0xF76, U"\u0FB2\u0F80"}, {0xF77, U"\u0FB2\u0F71\u0F80"},
                                              {0xF78, U"\u0FB3\u0F80"}, {0xF79, U"\u0FB3\u0F71\u0F80"},
                                              {0xF81, U"\u0F71\u0F80"}};

constexpr struct {
    char32_t first, last;
    int order;
} kMarkOrders[] = {{0xF39, 0xF39, 1}, {0xF90, 0xFBC, 2}, {0xF71, 0xF71, 3}, {0xF74, 0xF74, 4},
                   {0xF84, 0xF84, 5}, {0xF72, 0xF72, 6}, {0xF7A, 0xF7E, 6}, {0xF80, 0xF80, 6},
                   {0xF82, 0xF83, 7}, {0xF86, 0xF87, 8}, {0xF18, 0xF18, 9}, {0xF35, 0xF35, 9},
                   {0xF37, 0xF37, 9}, {0xF7F, 0xF7F, 9}, {0xFC6, 0xFC6, 9}};

// The ranges do not overlap, so the first match is the only one. Whatever lies outside them gets 0
// and sorts before the marks.
int markOrder(const GlyphRecord& record) {
    for (const auto& marks : kMarkOrders)
        if (record.code >= marks.first && record.code <= marks.last) return marks.order;
    return 0;
}

void sortMarks(GlyphRun& run, int start, int end) {
    std::vector<GlyphRecord> marks;
    for (int i = start; i < end; ++i) marks.push_back(run[i]);
    // The sort is stable because signs of equal order must stay as typed, above all the subjoined
    // letters 0xF90 to 0xFBC, whose sequence spells the stack. 0xF72 0xF71 0xF90 becomes 0xF90
    // 0xF71 0xF72.
    std::ranges::stable_sort(marks, {}, markOrder);
    for (int i = start; i < end; ++i) run[i] = marks[i - start];
}

int analyseTibetan(GlyphRun& run, int start, int end) {
    // Decomposing can lengthen the range, so the new end counts from here on.
    end = Shaping::decompose(run, start, end, kCompositeVowels);
    // Sorting starts behind the first record of each atom, so the base stays in front; an atom of
    // one record gives an empty range.
    for (int i = start; i < end; i = run.nextAtom(i, end)) sortMarks(run, i + 1, run.nextAtom(i, end));
    return Shaping::defaultAnalyse(run, start, end, LigatureLevel::kNone);
}

int shapeTibetan(GlyphRun& run, int start, int end) {
    static constexpr Feature kSubstitutions[] = {
        {tag("ccmp")}, {tag("locl")}, {tag("blws")}, {tag("abvs")}, {tag("calt")}};
    static constexpr Feature kPositionings[] = {
        {tag("blwm")}, {tag("abvm")}, {tag("mark")}, {tag("mkmk")}, Shaping::kKerning};
    const Tag script = Shaping::scriptTag(run[start].script);
    // Substitution can change the number of glyphs, and positioning needs the final ones, so it
    // comes second and with the new end.
    end = applyLayoutFeatures(run, start, end, LayoutTable::kSubstitution, script, kSubstitutions);
    return Shaping::positionSigns(run, start, end, script, kPositionings);
}

}  // namespace

const ScriptEngine kTibetanEngine = {analyseTibetan, shapeTibetan};

}  // namespace fonts
