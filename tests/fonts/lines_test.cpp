/*
 * Breaks shaped text into lines, finishes the lines and checks where the text ends up. A run is
 * made from characters and shaped, breakLine then finds a line in it, and finish turns that line
 * into pen positions and a table of atoms in visual order. These steps change the run itself, so
 * they have to come in this order. Expected places are mostly counted in cells of a monospaced
 * font or in ems of a Japanese one, with small tolerances where shared space is rounded.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/fonts/text_fixture.h"

namespace fonts::test {
namespace {

using Numbers = std::vector<int>;
constexpr int kCell = 1233, kEm = 2048;  // a letter of kMono, an ideograph of kJapanese

SpaceRules spaceRules(LineJustification justification, const char* locale = "en") {
    SpaceRules rules(Locale::parse(locale));
    rules.lineJustification = justification;
    return rules;
}

// Each line starts where the one before it ended. The ends are places in the text and not glyph
// indices, so hyphens that breaking adds to the run do not shift them.
Numbers lineEnds(GlyphRun& run, const JustificationRules& rules, LineRequest request) {
    Numbers ends;
    while (const auto line = LineBreaker::breakLine(run, rules, request))
        ends.push_back(run.boundary(request.start = line->end).index);
    return ends;
}

Numbers each(const AtomTable& table, auto field) {
    Numbers values;
    for (const AtomTable::Atom& atom : table.atoms) values.push_back(atom.*field);
    return values;
}

TEST(LineBreaker, WhereLinesEnd) {
    const std::tuple<std::u16string, const char*, int, Numbers> cases[] = {
        {u"aa bb   cc", "en", 5, {8, 10}},
        {u"aa\n\u200Ebb\r\nc", "en", 20, {4, 8, 9}},
        {u"abcdefg h", "en", 3, {3, 6, 9}},
        {u"a", "en", 0, {}},
        {u"a « bb", "en", 4, {4, 6}},
        {u"a « bb", "fr", 4, {2, 6}},
        {u"a bb\u00ADcc\u00ADdd e", "en", 7, {8, 12}},
        {u"a bb\u00ADcc", "fr", 5, {5, 7}},
        {u"aa\u00ADbb\u00ADcc\u00ADdd", "en", 3, {3, 6, 9, 11}}};
    for (const auto& [text, locale, cells, expected] : cases) {
        const SpaceRules rules = spaceRules(LineJustification::kUnjustified, locale);
        GlyphRun run = shaped(characters(text, font(kMono)), rules);
        const int count = run.count();
        SoftHyphens hyphens(text, font(kMono));
        // The second pass works on a run that may still hold the first one's hyphens, and must
        // find the same ends. In the case of seven cells, "a bbcc" and its hyphen fill the line
        // exactly, and the line ends behind the second soft hyphen, at 8.
        for (int pass = 0; pass < 2; ++pass)
            EXPECT_EQ(lineEnds(run, rules, {.width = cells * kCell, .hyphenator = &hyphens}), expected)
                << cells;
        lineEnds(run, rules, {});
        EXPECT_EQ(run.count(), count) << "hyphens are left in an unbroken line";
    }
}

TEST(LineBreaker, ThaiAndItsNeighboursBreakBetweenWords) {
    const struct {
        const char* language;
        std::u16string_view text;
        Numbers words;
    } cases[] = {{"th", u"ภาษาไทยง่ายมาก และสนุก", {4, 7, 11, 15, 18, 22}},
                 {"lo", u"ພາສາລາວທຸກໆມື້", {4, 7, 11, 14}},
                 {"km", u"ផ្សារជាមួយណាស់", {5, 10, 14}},
                 {"my", u"စကားသွားစကား", {4, 8, 12}}};
    for (const auto& c : cases) {
        const SpaceRules rules = spaceRules(LineJustification::kUnjustified, c.language);
        GlyphRun run = shaped(characters(c.text, font(kThai)), rules);
        const int em = font(kThai).unitsPerEm();
        for (int width = 5 * em; width < 14 * em; width += em / 3) {
            for (const int end : lineEnds(run, rules, {.width = width}))
                EXPECT_TRUE(std::ranges::count(c.words, end)) << c.language << end << " in " << width;
        }
        // A narrow column must break at least once; otherwise the check above could pass on the
        // end of the text alone.
        EXPECT_GT(lineEnds(run, rules, {.width = 5 * em}).size(), 1u) << c.language;
    }
}

TEST(LineBreaker, Justification) {
    const SpaceRules rules = spaceRules(LineJustification::kAllButLast);
    GlyphRun run = shaped(characters(u"a b c dddddd e", font(kMono)), rules);
    const BrokenLine first = *LineBreaker::breakLine(run, rules, {.width = 9 * kCell});
    // "a b c" takes 5 of 9 cells, so its two spaces share 4 more: "b" starts at 1 + 1 + 2 = 4 and
    // "c" at 8. The space behind "c" is trailing and gets no share.
    EXPECT_EQ((Numbers{first.trailingStart, first.end, first.naturalWidth, first.width}),
              (Numbers{5, 6, 5 * kCell, 9 * kCell}));
    finish(run, 0, first);
    EXPECT_NEAR(run[2].penX, 4 * kCell, 1);
    EXPECT_NEAR(run[4].penX, 8 * kCell, 2);
    EXPECT_EQ(LineBreaker::breakLine(run, rules, {.start = 6, .width = 9 * kCell})->width, 8 * kCell);

    // Twelve cells of text are set in 11 here: the three spaces shrink by one cell in total, and
    // the last "d" moves from 11 to 10.
    const BrokenLine tight = *LineBreaker::breakLine(run, rules, {.width = 11 * kCell});
    finish(run, 0, tight);
    EXPECT_NEAR(run[11].penX, 10 * kCell, 3);
}

TEST(LineBreaker, TabsAlignWhatFollows) {
    using enum TabStop::Alignment;
    const std::tuple<TabStop::Alignment, uint32_t, int> cases[] = {
        {kStart, 0, 20}, {kEnd, 0, 12}, {kCenter, 0, 16}, {kDecimal, 4, 15}, {kDecimal, 99, 12}};
    const SpaceRules rules = spaceRules(LineJustification::kUnjustified);
    // The text is 4 cells wide and the stop lies at 10 cells, or 20 half cells. Decimal alignment
    // puts the middle of the point on the stop, so the text starts at 10 - 2.5 = 7.5 cells. If the
    // token is not found, the end of the text is aligned instead.
    for (const auto& [alignment, token, halfCells] : cases) {
        GlyphRun run = shaped(characters(u"a\t12.5", font(kMono)), rules);
        const TabStop stop{10 * kCell, alignment, [at = token](uint32_t index) { return index == at; }};
        finish(run, 0, *LineBreaker::breakLine(run, rules, {.tabStopBeyond = [&](int32_t) { return stop; }}));
        EXPECT_NEAR(run[2].penX, halfCells * kCell / 2, 2);
    }
    GlyphRun run = shaped(characters(u"a\tb", font(kMono)), rules);
    EXPECT_EQ(lineEnds(run, rules, {.width = 9 * kCell}), (Numbers{2, 3}));
}

// The room between Japanese characters and the tracking are part of a column's width.
TEST(LineBreaker, SpacedTextKeepsToItsTabStop) {
    using enum TabStop::Alignment;
    constexpr int kStop = 20 * kEm, kNext = 40 * kEm;
    const EastAsianRules eastAsian;
    const SpaceRules western = spaceRules(LineJustification::kUnjustified);
    for (const std::u16string text : {u"a\t「あ、b（い）」\tc", u"a\tab cd\tc"}) {
        const bool isJapanese = text[2] == u'「';
        for (const auto& [alignment, inTab] : {std::pair{kEnd, 1.0}, {kCenter, 0.5}, {kDecimal, 1.0}}) {
            GlyphRun run = characters(text, font(isJapanese ? kJapanese : kMono));
            for (int i = 2; i < run.count() - 2; ++i) run[i].trackingRight = 300;
            const JustificationRules& rules =
                isJapanese ? static_cast<const JustificationRules&>(eastAsian) : western;
            run = shaped(std::move(run), rules);
            const TabStop first{kStop, alignment, [](uint32_t) { return false; }}, second{kNext, kStart, {}};
            // The stop is chosen by the width reached so far. If spacing and tracking were left
            // out of that width, the second tab could be given the first stop again.
            const auto stops = [&](int32_t width) { return width < kStop ? first : second; };
            finish(run, 0, *LineBreaker::breakLine(run, rules, {.tabStopBeyond = stops}));
            const int left = run[1].penX + run[1].xAdvance, right = run[run.count() - 2].penX;
            EXPECT_GT(right - left, 5 * kCell);
            EXPECT_NEAR(left + inTab * (right - left), kStop, 2) << isJapanese;
            EXPECT_EQ(run[run.count() - 1].penX, kNext) << isJapanese;
        }
    }
}

TEST(LineBreaker, JapanesePunctuation) {
    EastAsianRules rules;
    GlyphRun run = shaped(characters(u"あ、いう」え", font(kJapanese)), rules);
    EXPECT_EQ(each(finish(run, 0, *LineBreaker::breakLine(run, rules, {})), &AtomTable::Atom::left),
              (Numbers{0, kEm, 2 * kEm, 3 * kEm, 4 * kEm, 5 * kEm}));
    // The comma gives up its half em so that the bracket can stay.
    EXPECT_EQ(lineEnds(run, rules, {.width = 4 * kEm}), (Numbers{5, 6}));
    EXPECT_EQ(run[1].spaceAfter, 0);
    rules.style = JustificationStyle::kPushOutOnly;
    // Without squeezing, only three characters stay: the fourth goes along to the next line
    // because a closing bracket may not begin one.
    EXPECT_EQ(lineEnds(run, rules, {.width = 4 * kEm}), (Numbers{3, 6}));
    rules.style = JustificationStyle::kLeastAdjustment;
    // Five characters need 4.5 em, or 9216 units, once the bracket's own space is dropped, and the
    // line has 9092. Squeezing out 124 is a smaller change than leaving 2948 open after three
    // characters.
    EXPECT_EQ(lineEnds(run, rules, {.width = 4 * kEm + 900}), (Numbers{5, 6}));
}

TEST(LineFinisher, AtomsInVisualOrder) {
    const SpaceRules rules = spaceRules(LineJustification::kUnjustified);
    // The trailing space hangs out to the left of 0 in this right-to-left line. Lam and alef share
    // one cell but stay two atoms, split in its middle: 1233 / 2 is about 617.
    const AtomTable mixed = std::move(layOutParagraph(u"لا ab ", font(kMono), rules, 99 * kCell, 1).at(0));
    EXPECT_EQ(each(mixed, &AtomTable::Atom::textBegin), (Numbers{5, 3, 4, 2, 1, 0}));
    EXPECT_EQ(each(mixed, &AtomTable::Atom::level), (Numbers{1, 2, 2, 1, 1, 1}));
    EXPECT_EQ(each(mixed, &AtomTable::Atom::left),
              (Numbers{-kCell, 0, kCell, 2 * kCell, 3 * kCell, 3 * kCell + 617}));
}

TEST(LineFinisher, GraphicsAndGroups) {
    const SpaceRules rules = spaceRules(LineJustification::kUnjustified);
    GlyphRun run = characters(u"a*12b", font(kMono));
    run.makeGraphic(1, {0, 300, 0, -500});
    run.makeGroup(2, 4, {.top = 1500, .bottom = -400});
    run[2].rotation = Rotation::kQuarter;
    run = shaped(std::move(run), rules);
    const AtomTable table = finish(run, 0, *LineBreaker::breakLine(run, rules, {}));
    // The quarter turn makes the group's height its width, 1500 + 400 = 1900. Together with the
    // graphic's 300 this puts "b" 2200 units behind the end of "a".
    EXPECT_EQ(each(table, &AtomTable::Atom::left), (Numbers{0, kCell, kCell + 300, kCell + 2200}));
    EXPECT_EQ((Numbers{run[1].penY, run[2].penX, run[2].penY}), (Numbers{500, kCell + 1800, -kCell}));
    EXPECT_EQ(each(table.groups.at(0), &AtomTable::Atom::textEnd), (Numbers{3, 4}));
    EXPECT_EQ(run.nextBoundary(2, false), 3u);
}

TEST(Paragraph, AtomsOfAllLinesJoinUpToTheText) {
    const std::u16string_view alphabet = u"affi  1.-\t\n\u00AD\u0301\u200Dلابَשक्रिक्षंน้ำ「あ。ཀཱིក្រោ";
    std::mt19937 random(1);
    const SpaceRules spaces = spaceRules(LineJustification::kAllButLast);
    const EastAsianRules eastAsian;
    for (int round = 0; round < 1500; ++round) {
        std::u16string text = u"a";
        for (int n = random() % 40; n > 0; --n) text += alphabet[random() % alphabet.size()];
        const JustificationRules& rules =
            round % 3 ? static_cast<const JustificationRules&>(spaces) : eastAsian;
        uint32_t covered = 0;
        for (AtomTable& line :
             layOutParagraph(text, font(round % 2 ? kSans : kHindi), rules, random() % 12000, random() % 2)) {
            // Atoms come in visual order. Sorted by text, each must begin where the last one
            // ended, across lines too, so that no character is lost or covered twice.
            std::ranges::sort(line.atoms, {},
                              [](const auto& atom) { return std::pair(atom.textBegin, atom.textEnd); });
            for (const AtomTable::Atom& atom : line.atoms) {
                ASSERT_EQ(atom.textBegin, covered) << testing::PrintToString(text);
                covered = atom.textEnd;
            }
        }
        ASSERT_EQ(covered, text.size()) << testing::PrintToString(text);
    }
}

}  // namespace
}  // namespace fonts::test
