/*
 * Shapes scripts without an engine of their own and holds the steps that engines share. Analysis
 * works on characters and clears away those that are not drawn; shaping works on the font's
 * glyphs. It substitutes first, then loads the metrics of the glyphs that result, and then kerns
 * and positions them. Steps that may add or remove records return the new end of the range, and
 * the caller must go on with that one.
 */
#include <utility>

#include "fonts/layout/script_engine.h"

namespace fonts {
namespace Shaping {
namespace {

// clang-format off
constexpr std::pair<Script, Tag> kScriptTags[] = {
    {Script::kLatin, tag("latn")}, {Script::kArabic, tag("arab")}, {Script::kArmenian, tag("armn")},
    {Script::kBengali, tag("bng2")}, {Script::kBopomofo, tag("bopo")}, {Script::kBraille, tag("brai")},
    {Script::kCanadianAboriginal, tag("cans")}, {Script::kCherokee, tag("cher")}, {Script::kCyrillic, tag("cyrl")},
    {Script::kDevanagari, tag("dev2")}, {Script::kEthiopic, tag("ethi")}, {Script::kGeorgian, tag("geor")},
    {Script::kGreek, tag("grek")}, {Script::kGujarati, tag("gjr2")}, {Script::kGurmukhi, tag("gur2")},
    {Script::kHangul, tag("hang")}, {Script::kHan, tag("hani")}, {Script::kHebrew, tag("hebr")},
    {Script::kHiragana, tag("kana")}, {Script::kKatakana, tag("kana")}, {Script::kKhmer, tag("khmr")},
    {Script::kKannada, tag("knd2")}, {Script::kLao, tag("lao ")}, {Script::kMalayalam, tag("mlm2")},
    {Script::kMongolian, tag("mong")}, {Script::kMyanmar, tag("mymr")}, {Script::kOgham, tag("ogam")},
    {Script::kOriya, tag("ory2")}, {Script::kRunic, tag("runr")}, {Script::kSinhala, tag("sinh")},
    {Script::kSyriac, tag("syrc")}, {Script::kTamil, tag("tml2")}, {Script::kTelugu, tag("tel2")},
    {Script::kThaana, tag("thaa")}, {Script::kThai, tag("thai")}, {Script::kTibetan, tag("tibt")},
};
// clang-format on

// The em of a full-width mark is mostly empty; the justification rules put back what is wanted of it.
void halvePunctuation(GlyphRecord& record) {
    // The advance is halved in place, and the cuts take the other half from the side without ink.
    // From 1000 units, kLeft loses 500 behind, kRight 500 in front and kMiddle 250 on both sides,
    // so the cell stays as wide as the advance.
    const int32_t half = record.xAdvance /= 2;
    const PunctuationWidth ink = record.punctuationWidth;
    const int32_t cutBefore = ink == PunctuationWidth::kRight    ? half
                              : ink == PunctuationWidth::kMiddle ? half / 2
                                                                 : 0;
    const int32_t cutAfter = ink == PunctuationWidth::kLeft     ? half
                             : ink == PunctuationWidth::kMiddle ? half / 2
                                                                : 0;
    record.xPlacement -= cutBefore;
    record.cellBefore -= cutBefore;
    record.cellAfter -= cutAfter;
}

void applyLegacyKerning(GlyphRun& run, int start, int end, Tag script) {
    // Font, script and language are taken from the first record, so the whole range must share
    // them.
    const SfntFont& font = *run[start].font;
    if (!font.tables().kern) return;
    const FeatureQuery query{
        LayoutTable::kPositioning, script, run[start].locale->openTypeTag, {kKerning.name}};
    // Kerning in the positioning table takes precedence. With both applied, pairs would be moved
    // together twice.
    if (!font.lookups(run.error, query).empty()) return;
    // The correction goes into the advance of the left glyph of a pair. The last glyph has no
    // partner within the range and stays as it is.
    for (int i = start; i + 1 < end; ++i)
        if (isKerned(run, i, i + 1) && run[i].kind != RecordKind::kSpace)
            run[i].xAdvance += font.kernValue(run.error, run[i].code, run[i + 1].code);
}

bool isMark(const GlyphRecord& glyph) {
    constexpr uint32_t kMarkClass = 3;
    const FontTable& gdef = glyph.font->tables().gdef;
    // Errors land in a local variable, so trouble in this table does not fail the run. Without a
    // class table no glyph counts as a mark.
    FontError ignored = FontError::kNone;
    const auto classes = gdef ? FontDataStream(*gdef, ignored).linked(4) : std::nullopt;
    return classes && classOf(*classes, glyph.code) == kMarkClass;
}

// In a font of fixed pitch a mark is as wide as a letter, but where it is attached it takes no room.
void closeUpMarks(GlyphRun& run, int start, int end) {
    const auto isAttached = [&](int i) { return run.boundary(i).cursiveLink && isMark(run[i]); };
    for (int i = start + 1; i < end; ++i) {
        if (run[i].xAdvance == 0 || !isAttached(i)) continue;
        // The pen now stands further back for what follows. If a mark gives up 600, later marks on
        // the same letter get 600 added to stay where they were. From right to left the mark
        // itself moves too, and by the opposite amount.
        const int32_t width = std::exchange(run[i].xAdvance, 0);
        const bool backward = run[i].isRightToLeft();
        // The marks of the same letter were placed as if it did.
        for (int k = backward ? i : i + 1; k < end && isAttached(k); ++k)
            run[k].xPlacement += backward ? -width : width;
    }
}

int analyse(GlyphRun& run, int start, int end) {
    // A joiner between two letters thus asks for every kind of ligature, even the rare ones.
    return defaultAnalyse(run, start, end, LigatureLevel::kExotic);
}

int shape(GlyphRun& run, int start, int end) {
    using enum CaseClass;
    constexpr auto kCase = &GlyphRecord::caseClass;
    std::vector<Feature> substitutions = {{tag("ccmp")}, {tag("locl")}, kVertical};
    std::vector<Feature> positionings = {{tag("mark")}, {tag("mkmk")}, kKerning};
    addDigitFeatures(substitutions, run, start, end);
    // The case features are listed only if at least one record wants something other than plain
    // case. Their tests then pick the glyphs: titles get both "titl" and "case", capitals only
    // "case".
    if (!everyGlyphHas<kCase, kNone>(run, start, end - 1)) {
        substitutions.push_back({tag("titl"), everyGlyphHas<kCase, kTitle>});
        substitutions.push_back({tag("case"), everyGlyphHas<kCase, kTitle, kCaps>});
        substitutions.push_back({tag("c2sc"), everyGlyphHas<kCase, kSmallCaps>});
        positionings.push_back({tag("cpsp"), everyGlyphHas<kCase, kTitle, kCaps>});
    }
    addLigatureFeatures(substitutions);
    return applyFeatures(run, start, end, scriptTag(run[start].script), substitutions, positionings);
}

}  // namespace

Tag scriptTag(Script script) {
    for (const auto& [known, name] : kScriptTags)
        if (known == script) return name;
    // Scripts that are not in the table use the font's default script.
    return kDefaultScript;
}

int decompose(GlyphRun& run, int start, int rangeEnd, std::span<const Decomposition> table) {
    // Backward, so that no part is taken apart again.
    const MovingEnd end(run, rangeEnd);
    for (int i = rangeEnd; i-- > start;) {
        const auto found = std::ranges::find(table, char32_t(run[i].code), &Decomposition::whole);
        // The parts take the place of record i and the slots behind it. Indices below i stay
        // valid, so the loop can go on downward while the end moves.
        if (found != table.end()) run.expandRecord(i, found->parts);
    }
    return end;
}

// They spell the flags of regions, behind a black one.
static bool isTag(char32_t c) {
    return c >= 0xE0020 && c <= 0xE007F;
}

// Makes the text ready for the font: white space becomes a plain space, invisible characters go,
// and mirrored signs are exchanged in text from right to left. joinerLevel says which ligatures a
// joiner permits.
int defaultAnalyse(GlyphRun& run, int start, int rangeEnd, LigatureLevel joinerLevel) {
    const MovingEnd end(run, rangeEnd);
    for (int i = start; i < end;) {
        const char32_t c = run[i].code;
        if (isShownAsSpace(c)) {
            // The rest of the atom is swallowed too, so it shows as one space.
            run.mergeRecords(i, run.nextAtom(i, end), ' ');
        } else if (isInvisible(c) && !(isTag(c) && !run.boundary(i).atom)) {
            // A tag inside an atom never gets here, as the font needs it to form a flag; one that
            // starts an atom is removed. After the removal, index i means the next record, so its
            // boundary takes the joiner's effect and i must not advance.
            run.removeRecord(i);
            run.boundary(i).joiner = c == kJoiner;
            if (c == kJoiner) run.boundary(i).ligatureLevel = joinerLevel;
            if (c == kNonJoiner) run.boundary(i).ligatureLevel = LigatureLevel::kNone;
            continue;
        } else if (run[i].isRightToLeft()) {
            // An opening bracket has to look like a closing one when the line runs to the left.
            run[i].code = Unicode::mirror(c);
        }
        ++i;
    }
    return end;
}

// Overwrites advances and placements, so it must run after substitution and before anything that
// adjusts them.
void loadMetrics(GlyphRun& run, int start, int end) {
    for (int i = start; i < end; ++i) {
        GlyphRecord& record = run[i];
        // Spaces keep the measures they already have.
        if (record.kind == RecordKind::kSpace) continue;
        const SfntFont& font = *record.font;
        const bool vertical = isVertical(record.rotation);
        const bool turnedOver =
            record.rotation == Rotation::kHalf || record.rotation == Rotation::kThreeQuarters;
        const int32_t advance = vertical ? font.verticalAdvance(run.error, record.code)
                                         : font.horizontalAdvance(run.error, record.code);
        const int32_t origin = vertical ? font.verticalOrigin(run.error, record.code) : 0;
        record.xAdvance = advance;
        // In a cell that is turned over the origin counts from the other side: with an advance of
        // 1000 and an origin of 880 it lies at 120. Both parts of the cell together always give
        // the advance.
        record.xPlacement = record.cellBefore = turnedOver ? advance - origin : origin;
        record.cellAfter = advance - record.cellBefore;
        record.yPlacement = record.yAdvance = 0;
        record.noVerticalPosition = true;
        // closeUpMarks reads this link later. One left from an earlier shaping would take the
        // width from a mark that is no longer attached.
        run.boundary(i).cursiveLink = false;
        // Only a glyph exactly one em wide has an empty half to give away. Fonts with narrower
        // punctuation are left alone.
        if (advance == font.unitsPerEm() && record.punctuationWidth != PunctuationWidth::kFull)
            halvePunctuation(record);
    }
}

int applyFeatures(GlyphRun& run, int start, int end, Tag script, std::span<const Feature> substitutions,
                  std::span<const Feature> positionings) {
    end = applyLayoutFeatures(run, start, end, LayoutTable::kSubstitution, script, substitutions);
    // Substitution can leave nothing, and then the record at start would belong to other text or
    // not exist.
    if (end == start) return end;
    loadMetrics(run, start, end);
    applyLegacyKerning(run, start, end, script);
    end = applyLayoutFeatures(run, start, end, LayoutTable::kPositioning, script, positionings);
    // Has to wait for positioning, which decides what is attached to what.
    closeUpMarks(run, start, end);
    return end;
}

int positionSigns(GlyphRun& run, int start, int end, Tag script, std::span<const Feature> positionings) {
    loadMetrics(run, start, end);
    for (int i = start; i < end; ++i) {
        if (!isMark(run[i])) continue;
        // Unlike closeUpMarks, this takes the width from all marks, attached or not, and does so
        // before positioning. The cell parts then add up to zero, in step with the advance.
        run[i].xAdvance = 0;
        run[i].cellAfter = -run[i].cellBefore;
    }
    return applyLayoutFeatures(run, start, end, LayoutTable::kPositioning, script, positionings);
}

bool isKerned(const GlyphRun& run, int first, int last) {
    // Looks at the boundaries between the two records; the one in front of the first has no say.
    // For a single record the answer is true.
    for (int i = first + 1; i <= last; ++i)
        if (run.boundary(i).kerning != Kerning::kOn) return false;
    return true;
}

void addDigitFeatures(std::vector<Feature>& list, const GlyphRun& run, int start, int end) {
    // As with case, the usual text adds nothing to the list. Numerals with mixed settings add both
    // features, and the tests decide glyph by glyph.
    if (!everyGlyphHas<&GlyphRecord::digitCase, DigitCase::kDefault>(run, start, end - 1)) {
        list.push_back({tag("lnum"), everyGlyphHas<&GlyphRecord::digitCase, DigitCase::kLining>});
        list.push_back({tag("onum"), everyGlyphHas<&GlyphRecord::digitCase, DigitCase::kOldStyle>});
    }
    if (!everyGlyphHas<&GlyphRecord::digitWidth, DigitWidth::kDefault>(run, start, end - 1)) {
        list.push_back({tag("pnum"), everyGlyphHas<&GlyphRecord::digitWidth, DigitWidth::kProportional>});
        list.push_back({tag("tnum"), everyGlyphHas<&GlyphRecord::digitWidth, DigitWidth::kTabular>});
    }
    if (!everyGlyphHas<&GlyphRecord::slashedZero, false>(run, start, end - 1))
        list.push_back({tag("zero"), everyGlyphHas<&GlyphRecord::slashedZero, true>});
}

void addLigatureFeatures(std::vector<Feature>& list) {
    using enum LigatureLevel;
    // The levels rise from required to historical ligatures. Where kCommon is allowed, "rlig",
    // "liga" and "clig" apply, while "dlig" and "hlig" do not.
    list.insert(list.end(), {{tag("rlig"), joinsAtLeast<kMinimum>},
                             {tag("liga"), joinsAtLeast<kCommon>},
                             {tag("clig"), joinsAtLeast<kCommon>},
                             {tag("dlig"), joinsAtLeast<kUncommon>},
                             {tag("hlig"), joinsAtLeast<kExotic>}});
}

}  // namespace Shaping

const ScriptEngine kDefaultEngine = {Shaping::analyse, Shaping::shape};

}  // namespace fonts
