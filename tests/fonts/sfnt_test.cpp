/*
 * Writes small font tables as 16-bit words, loads them as fonts and compares the glyphs, positions
 * and errors that come out. A few helpers build the tables, SmallFont loads them, and glyphsOf
 * shapes a text and returns its glyph numbers as a string. Many of these fonts map each character
 * to the glyph of the same number, so the expected strings can be read as text. The tests at the
 * end look for substitutes among the system's fonts instead, and for them two font files are
 * registered before any test starts.
 */
#include <fontconfig/fontconfig.h>
#include <gtest/gtest.h>

#include "fonts/system_fonts.h"
#include "foundation/big_endian.h"
#include "tests/fonts/text_fixture.h"

namespace fonts::test {
namespace {

using Words = std::vector<int>;

Words operator+(Words a, const Words& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

Words wordsOf(const char (&name)[5]) {
    return {int(tag(name) >> 16), int(tag(name) & 0xFFFF)};
}

Words head(int unitsPerEm) {
    return Words{1, 0, 0, 0, 0, 0, 0, 0, 0, unitsPerEm} + Words(17);
}
Words cmap(const Words& subtable, int platform = 3) {
    return Words{0, 1, platform, 1, 0, 12} + subtable;
}

// One feature of one script with one lookup.
Words layoutTable(const char (&feature)[5], int type, const Words& subtable, int flags = 0,
                  const char (&script)[5] = "DFLT") {
    // Offsets are in bytes, twice the count of words. The script list starts at word 5, the
    // feature list at word 15 and the lookup list at word 22, hence 10, 30 and 44; the subtable
    // starts at word 28. Some tests cut the table at these places, so a change here must be
    // carried over to them.
    return Words{1, 0, 10, 30, 44, 1} + wordsOf(script) + Words{8, 4, 0, 0, 0xFFFF, 1, 0, 1} +
           wordsOf(feature) + Words{8, 0, 1, 0, 1, 4, type, flags, 1, 8} + subtable;
}

// A font of 1000 units in which "abc" are the glyphs 1 to 3, and whatever `tables` adds or replaces.
struct SmallFont {
    explicit SmallFont(std::map<Tag, Words> tables) {
        // insert leaves alone the names that are already there, so a test's own 'head' or 'cmap'
        // wins over these.
        tables.insert({{tag("head"), head(1000)}, {tag("cmap"), cmap({6, 0, 0, 'a', 3, 1, 2, 3})}});
        font = SfntFont::loadTables(error, [&](Tag name) -> FontTable {
            if (!tables.contains(name)) return {};
            for (const int word : tables[name]) bytes[name].writeU16(uint16_t(word));
            return bytes[name].bytes;
        });
    }
    FontError error = FontError::kNone;
    // Declared before the font so that the bytes outlive it: members are destroyed in reverse
    // order.
    std::map<Tag, BigEndianWriter> bytes;
    std::unique_ptr<SfntFont> font;
};

// Each glyph number becomes one char16_t, so glyph 9 is written \11, in octal, in the expected
// strings.
std::u16string glyphsOf(std::u16string_view text, const SfntFont& font) {
    const GlyphRun run = shaped(characters(text, font));
    std::u16string glyphs;
    for (int i = 0; i < run.count(); ++i) glyphs += char16_t(run[i].code);
    return glyphs;
}

TEST(SfntFont, CharacterMapFormats) {
    // In each format "a", which is 97, leads to glyph 7 and "b" to none. Format 0 has a byte for
    // each character: 48 words of zeros cover 0 to 95, and the word 7 gives 0 to 96 and 7 to 97.
    // In the second table of format 4 the listed glyph 5 gains the delta 2, but the 0 listed for
    // "b" stays 0. In format 12 the group begins at 96 with glyph 6.
    const Words subtables[] = {Words{0, 0, 0} + Words(48) + Words{7} + Words(79),
                               Words{2, 0, 0} + Words(256) + Words{'a', 1, 2, 2, 5},
                               {4, 0, 0, 2, 0, 0, 0, 'a', 0, 'a', 7 - 'a', 0},
                               {4, 0, 0, 2, 0, 0, 0, 'b', 0, 'a', 2, 2, 5, 0},
                               Words{8, 0, 0, 0, 0, 0} + Words(4096) + Words{0, 1, 0, 'a', 0, 'a', 0, 7},
                               {10, 0, 0, 0, 0, 0, 0, 'a', 0, 1, 7},
                               {12, 0, 0, 0, 0, 0, 0, 1, 0, '`', 0, 'a', 0, 6}};
    for (const Words& subtable : subtables) {
        SmallFont small({{tag("cmap"), cmap(subtable)}});
        EXPECT_EQ(small.font->glyphFor(small.error, 'a'), 7u) << subtable[0];
        EXPECT_EQ(small.font->glyphFor(small.error, 'b'), 0u) << subtable[0];
        EXPECT_FALSE(failed(small.error));
    }
}

TEST(SfntFont, VariationSequences) {
    // With U+FE00, "a" keeps its glyph and "b" takes glyph 9.
    const Words variations = {14,     0, 0, 0, 1,        0xFE, 0, 0, 0x1600,   0,
                              0x1E00, 0, 1, 0, 'a' << 8, 0,    1, 0, 'b' << 8, 0x900};
    SmallFont small(
        {{tag("cmap"), Words{0, 2, 3, 1, 0, 20, 0, 5, 0, 36, 6, 0, 0, 'a', 3, 1, 2, 3} + variations}});
    // The selectors leave no glyphs of their own. U+FE01 is not in the table, so "b" keeps glyph
    // 2, and "c" has no entry under U+FE00 and keeps glyph 3.
    EXPECT_EQ(glyphsOf(u"a\uFE00b\uFE00b\uFE01c\uFE00", *small.font), u"\1\11\2\3");
    EXPECT_EQ(small.font->variationGlyph(small.error, 'a', 0xFE00), 1u);
}

TEST(OpenType, AlternatesAndLigatureCarets) {
    const SmallFont alternates({{tag("GSUB"), layoutTable("ccmp", 3, {1, 8, 1, 14, 1, 1, 1, 2, 7, 8})}});
    EXPECT_EQ(glyphsOf(u"ab", *alternates.font), u"\7\2");

    const SmallFont small({{tag("hhea"), Words{1} + Words(16) + Words{1}},
                           {tag("hmtx"), {900, 0}},
                           {tag("GSUB"), layoutTable("liga", 4, {1, 8, 1, 14, 1, 1, 1, 1, 4, 9, 2, 2})},
                           {tag("GDEF"), {1, 0, 0, 0, 12, 0, 6, 1, 12, 1, 1, 9, 1, 4, 1, 200}}});
    const auto lines = layOutParagraph(u"ab", *small.font, EastAsianRules(), 5000, 0);
    // Glyph 9 stands for both letters and is 900 wide. The second atom starts at 200, the caret
    // given in 'GDEF', and not at half the width.
    EXPECT_EQ((Words{lines.at(0).atoms.at(1).left, lines[0].right}), (Words{200, 900}));
}

TEST(SfntFont, RefusesWhatItCannotUse) {
    EXPECT_EQ(SmallFont({{tag("head"), head(0)}}).error, FontError::kMalformed);
    EXPECT_EQ(SmallFont({{tag("cmap"), cmap({6, 0, 0, 0, 0}, 1)}}).error, FontError::kMalformed);
    EXPECT_EQ(SmallFont({{tag("loca"), Words(1)}}).error, FontError::kMalformed);
    for (const auto& [size, expected] :
         {std::pair{14, FontError::kOutsideData}, {5000, FontError::kNotAvailable}}) {
        FontError error = FontError::kNone;
        EXPECT_FALSE(SfntFont::open(error, FontBytes(fileBytes(kSans)).first(size)));
        EXPECT_EQ(error, expected);
    }
}

TEST(SfntFont, MetricsAndTheirDefaults) {
    FontError error = FontError::kNone;
    const auto baselines = [&](const SfntFont& font, Axis axis) {
        Words all;
        for (size_t i = 0; i < kBaselineCount; ++i) all.push_back(font.baseline(error, Baseline(i), axis));
        return all;
    };
    const auto fallback = SfntFont::open(error, fallbackFontFile());
    EXPECT_EQ(fallback->glyphFor(error, 'a'), 0u);
    EXPECT_EQ(fallback->horizontalAdvance(error, 5), 500);
    EXPECT_EQ(fallback->verticalOrigin(error, 0), 700);
    EXPECT_EQ(fallback->underlineMetrics(error)->position, -75);
    // The ideographic box is one em high, from -322 to 678. On the vertical axis each value is 322
    // more, which puts the bottom of the box at 0.
    EXPECT_EQ(baselines(*fallback, Axis::kHorizontal), (Words{678, 178, -322, 0, 678, -322}));
    EXPECT_EQ(baselines(*fallback, Axis::kVertical), (Words{1000, 500, 0, 322, 1000, 0}));

    const SmallFont bare({{tag("BASE"), Words{1, 0, 8, 0, 4, 10, 1} + wordsOf("ideo") + Words{1} +
                                            wordsOf("DFLT") + Words{8, 6, 0, 0, 0, 1, 6, 1, -120}}});
    // The -120 from 'BASE' is the bottom of the box; its top and middle follow from the em of
    // 1000, as 880 and 380.
    EXPECT_EQ(baselines(*bare.font, Axis::kHorizontal), (Words{880, 380, -120, 0, 723, -272}));
    EXPECT_EQ(bare.font->superscriptMetrics(error).yOffset, 350);
    EXPECT_EQ(bare.font->strikeoutMetrics(error).position, 262);
    EXPECT_EQ(bare.font->verticalAdvance(error, 1), 1000);
    EXPECT_FALSE(failed(error));
}

TEST(Shaping, ComposesWhatTheFontHasOnlyWhole) {
    // The font has neither "e" nor the accent by itself. It is a temporary that is gone after this
    // statement, so only what the run itself holds may be read below.
    const GlyphRun run =
        shaped(characters(u"e\u0301", *SmallFont({{tag("cmap"), cmap({6, 0, 0, U'é', 1, 9})}}).font));
    EXPECT_EQ(run.count(), 1);
    EXPECT_EQ(run[0].code, 9u);
}

// Each character is its own glyph in this font, which has no 'GSUB'.
TEST(Shaping, ThaiAndTibetanWithoutLayoutTables) {
    const SmallFont identity({{tag("cmap"), cmap({12, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0xFFFF, 0, 0})}});
    // Without layout tables, Thai marks are given other shapes through private-use characters,
    // which this font has because it maps everything up to U+FFFF. The Tibetan cases test order
    // and decomposition: the last one turns a single vowel sign into three.
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"ป่", u"ป\uF705"},
        {u"ปี่", u"ป\uF702\uF713"},
        {u"ก่", u"ก\uF70A"},
        {u"ฎุ", u"ฎ\uF718"},
        {u"ญุ", u"\uF70F\u0E38"},
        {u"\u0F40\u0F72\u0FB1", u"\u0F40\u0FB1\u0F72"},
        {u"\u0F40\u0F77", u"\u0F40\u0FB2\u0F71\u0F80"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(glyphsOf(text, *identity.font), expected);
}

TEST(Shaping, IndicReordering) {
    const SmallFont identity({{tag("cmap"), cmap({12, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0xFFFF, 0, 0})},
                              {tag("GSUB"), layoutTable("none", 1, {})}});
    // A vowel that stands on both sides is split: U+09CB becomes U+09C7 before its consonant and
    // U+09BE after it. The joiner in the third case keeps the first letter from becoming a reph
    // and leaves no glyph.
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"\u0915\u094D\u0937\u093F", u"\u0915\u094D\u093F\u0937"},  // the vowel stops at a visible virama
        {u"\u0930\u094D\u0915\u0902", u"\u0915\u0930\u094D\u0902"},  // reph
        {u"\u0930\u094D\u200D\u0915", u"\u0930\u094D\u0915"},
        {u"\u0995\u09CB", u"\u09C7\u0995\u09BE"},
        {u"\u0D15\u0D4D\u0D30\u0D47", u"\u0D15\u0D4D\u0D47\u0D30"},  // the font has no form before the base
        {u"\u0D2A\u0D4D\u0D32\u0D47", u"\u0D2A\u0D4D\u0D47\u0D32"},
        {u"\u0B15\u0B4D\u0B24", u"\u0B15\u0B4D\u0B24"},  // nor below it
        {u"\u0B28\u0B3E\u0B01", u"\u0B28\u0B01\u0B3E"},
        {u"\u1780\u17C4", u"\u17C1\u1780\u17C4"},
        {u"\u1798\u17D2\u1794\u17B8", u"\u1798\u17D2\u1794\u17B8"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(glyphsOf(text, *identity.font), expected);
}

TEST(Shaping, BurmeseReordering) {
    const Words identity = cmap({12, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0xFFFF, 0, 0});
    // The two fonts differ in nothing but the script tag. Under 'mym2' the signs are reordered,
    // while under 'mymr' the first text must stay as it was typed.
    const SmallFont current({{tag("cmap"), identity}, {tag("GSUB"), layoutTable("none", 1, {}, 0, "mym2")}});
    const SmallFont earlier({{tag("cmap"), identity}, {tag("GSUB"), layoutTable("none", 1, {}, 0, "mymr")}});
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"\u1015\u103C\u102F", u"\u103C\u1015\u102F"},
        {u"\u1010\u1039\u1010\u103C\u1031", u"\u1031\u103C\u1010\u1039\u1010"},
        {u"\u1015\u102F\u1036", u"\u1015\u1036\u102F"},
        {u"\u1004\u103A\u1039\u1001\u1031\u102C", u"\u1031\u1001\u1004\u103A\u1039\u102C"},  // kinzi
        {u"\u1004\u103A\u1037", u"\u1004\u1037\u103A"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(glyphsOf(text, *current.font), expected);
    EXPECT_EQ(glyphsOf(cases[0].first, *earlier.font), cases[0].first);
}

// What is one sign to its reader is one glyph and one atom.
TEST(Shaping, JoinedEmoji) {
    const SfntFont& emoji = font("/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf");
    for (const char16_t* text :
         {u"👨‍👩‍👧‍👦", u"🏳️‍🌈", u"👁️‍🗨️", u"👍🏽",
          u"🧑🏻‍🤝‍🧑🏿", u"🇩🇪", u"🏴󠁧󠁢󠁥󠁮󠁧󠁿", u"1️⃣"}) {
        // Doubling the text also tests where one sign ends: the four letters of two flags have to
        // pair up as two and two, and the boundary must fall at half the length.
        const std::u16string two = std::u16string(text) + text;
        const GlyphRun run = shaped(characters(two, emoji));
        ASSERT_EQ(run.count(), 2) << run[0].code;
        EXPECT_EQ(run.nextBoundary(0, false), two.size() / 2);
    }
}

// Each font has one ligature, in one feature.
TEST(Shaping, FormsOfLetters) {
    // The columns are the feature, the characters that its ligature joins, the text and the glyphs
    // expected. The ligature is the glyph "*", so a star shows that the feature was applied at
    // that place, and the other glyphs show the order of the letters.
    const std::tuple<const char*, std::u16string, const char16_t*, const char16_t*> cases[] = {
        // Chillus and the Sinhala ra are spelled with a joiner; vowels go between a chillu and its neighbour.
        {"akhn", u"\u0D28\u0D4D\u200D", u"\u0D28\u0D4D\u200D\u0D21\u0D47", u"*\u0D47\u0D21"},
        {"akhn", u"\u0D28\u0D4D\u200D", u"\u0D28\u0D4D\u0D21", u"\u0D28\u0D4D\u0D21"},
        {"vatu", u"\u0DCA\u200D\u0DBB", u"\u0DC1\u0DCA\u200D\u0DBB\u0DD9", u"\u0DD9\u0DC1*"},
        // A virama at the end of a syllable forms no half letter, but may be one shape with its consonant.
        {"half", u"\u0CA8\u0CCD", u"\u0CA8\u0CCD", u"\u0CA8\u0CCD"},
        {"psts", u"\u0CA8\u0CCD", u"\u0CA8\u0CCD", u"*"},
        // A reph does not slip onto the syllable before.
        {"rphf", u"\u0930\u094D", u"\u0935\u0930\u094D\u0921\u094D\u0938", u"\u0935\u0921\u094D*\u0938"},
        {"pref", u"\u0D30\u0D4D", u"\u0D15\u0D4D\u0D30\u0D47", u"\u0D47*\u0D15"},
        {"pref", u"\u0D30\u0D4D", u"\u0D38\u0D4D\u0D1F\u0D4D\u0D30\u0D47", u"\u0D38\u0D4D\u0D47*\u0D1F"},
        {"rphf", u"\u0DBB\u0DCA\u200D", u"\u0DBB\u0DCA\u200D\u0DAB\u0DCF", u"\u0DAB*\u0DCF"},
        // Fonts of the first convention spell forms with the virama behind, but whole letters as they are
        // read.
        {"akhn", u"\u0B15\u0B4D\u0B37", u"\u0B15\u0B4D\u0B37", u"*"},
        {"blwf", u"\u0B21\u0B4D", u"\u0B1C\u0B4D\u0B21", u"\u0B1C*"},
        {"blwf", u"\u0B21\u0B4D", u"\u0B1C\u0B4D\u0B21\u0B4D\u0B22", u"\u0B1C\u0B4D\u0B21\u0B4D\u0B22"},
        {"vatu", u"\u0A39\u0A4D", u"\u0A32\u0A4D\u0A39", u"\u0A32*"},
        // Malayalam has no half letters: one that shows its virama stands by itself, also as a single glyph.
        {"half", u"\u0D1B\u0D4D", u"\u0D1B\u0D4D\u0D17\u0D47", u"*\u0D47\u0D17"},
        // A Khmer register shifter leaves the consonant before it below the base.
        {"blwf", u"\u179B\u17D2", u"\u179F\u17D2\u179B\u17CA\u17BB", u"\u179F*\u17CA\u17BB"},
        // The last part of a Kannada vowel stands behind what hangs below the base.
        {"blwf", u"\u0CA4\u0CCD", u"\u0CB8\u0CCD\u0CA4\u0CC0", u"\u0CB8\u0CBF*\u0CD5"},
        // Behind a non-joiner a vowel stays with its letter.
        {"blwf", u"\u0CB8\u0CCD", u"\u0C95\u0CCD\u0CB8\u0CCD\u200C\u0C9F\u0CC6",
         u"\u0C95*\u0CCD\u0C9F\u0CC6"},
        // A letter may take the shape that suits the next syllable.
        {"calt", u"\u0A09\u0A24", u"\u0A09\u0A24", u"*"},
        {"psts", u"\u0A09\u0A24", u"\u0A09\u0A24", u"\u0A09\u0A24"},
        // Syriac letters are joined as those of Arabic.
        {"medi", u"\u072B", u"\u0720\u072B\u0722", u"\u0720*\u0722"},
        // What never joins has no form for standing alone.
        {"isol", u"\u0621", u"\u0621", u"\u0621"},
        {"isol", u"\u062F", u"\u062F", u"*"},
        {"calt", u"\u0F40\u0F74", u"\u0F40\u0F74", u"*"}};
    for (const auto& [feature, spelling, text, expected] : cases) {
        char name[5] = {};
        std::copy_n(feature, 4, name);
        // The first letter stands in the coverage table and is left out of the list that follows,
        // though the count includes it: a spelling of two letters has the count 2 and one word
        // appended.
        Words ligature = {1, 8, 1, 14, 1, 1, spelling[0], 1, 4, '*', int(spelling.size())};
        ligature.insert(ligature.end(), spelling.begin() + 1, spelling.end());
        const SmallFont small({{tag("cmap"), cmap({12, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0xFFFF, 0, 0})},
                               {tag("GSUB"), layoutTable(name, 4, ligature)}});
        EXPECT_EQ(glyphsOf(text, *small.font), expected) << feature;
    }
}

TEST(OpenType, LookupsOfSeveralFeaturesRunOnce) {
    Words table = layoutTable("kern", 1, {1, 8, 4, -50, 1, 1, 0x915});
    // A second feature, 'dist', with the same lookup.
    const Words languages = {2, 0, 1},
                features = Words{2} + wordsOf("kern") + Words{14} + wordsOf("dist") + Words{14, 0, 1, 0};
    // The header and the first two lists are written anew, and the lookup list is kept from word
    // 22 on. The script list now takes 11 words and the feature list 10, so the lists start at
    // bytes 10, 32 and 52.
    table = Words{1, 0, 10, 32, 52, 1} + wordsOf("DFLT") + Words{8, 4, 0, 0, 0xFFFF} + languages + features +
            Words(table.begin() + 22, table.end());
    const SmallFont small(
        {{tag("cmap"), cmap({12, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0xFFFF, 0, 0})}, {tag("GPOS"), table}});
    // The font gives no advance, so -50 is the kerning alone; running the lookup once for each
    // feature would give -100.
    EXPECT_EQ(shaped(characters(u"\u0915\u0915", *small.font))[0].xAdvance, -50);
}

// The rule of the first lookup for "a" calls the second, which writes "ac" for "a", and at `place` the third,
// which makes "cb" glyph 9.
TEST(OpenType, LookupsOfARuleSeeWhatTheOthersHaveMade) {
    for (const auto& [place, expected] : {std::pair{0, u"\1\3\2"}, {1, u"\1\11"}}) {
        // The rule matches "a" alone and makes two calls. The first turns the glyphs 1, 2 into 1,
        // 3, 2. At place 1 the next call then finds 3 and 2 and joins them to 9; at place 0 it
        // finds 1 and changes nothing.
        const Words rule = {1, 8, 1, 14, 1, 1, 1, 1, 4, 1, 2, 0, 1, place, 2},
                    multiple = {1, 8, 1, 14, 1, 1, 1, 2, 1, 3},
                    ligature = {1, 8, 1, 14, 1, 1, 3, 1, 4, 9, 2, 2};
        Words table = layoutTable("ccmp", 5, rule);
        const size_t list = table.size() - rule.size() - 6;
        table[list] = 3;
        // The count and three offsets fill 8 bytes, and each lookup has four words before its
        // subtable. The rule's 15 words put the second lookup at 8 + 2 * 19 = 46, and the ten
        // words of the next one put the third at 74.
        const int first = 8, second = first + 2 * int(4 + rule.size()),
                  third = second + 2 * int(4 + multiple.size());
        table.resize(list + 1);
        table = table + Words{first, second, third, 5, 0, 1, 8} + rule + Words{2, 0, 1, 8} + multiple +
                Words{4, 0, 1, 8} + ligature;
        EXPECT_EQ(glyphsOf(u"ab", *SmallFont({{tag("GSUB"), table}}).font), expected);
    }
}

// Glyphs 2 and 3 are marks; the ligature of 1 and 1 looks at those of a set.
TEST(OpenType, LookupsPassOverMarksOutsideTheirSet) {
    constexpr int kHasMarkSet = 0x10;
    Words table = layoutTable("ccmp", 4, {}, kHasMarkSet);
    // With this flag the number of the mark set follows the subtable offset, so the subtable moves
    // from 8 to 10. The 0 appended next is that number.
    table.back() = 10;
    table = table + Words{0} + Words{1, 8, 1, 14, 1, 1, 1, 1, 4, 9, 2, 1};
    const SmallFont small({{tag("GDEF"), {1, 2, 14, 0, 0, 0, 26, 1, 2, 2, 3, 3, 0, 1, 1, 0, 8, 1, 1, 3}},
                           {tag("GSUB"), table}});
    // Glyph 2 is outside the set, so the lookup passes over it, joins the two "a" and leaves the
    // mark behind them. Glyph 3 is in the set and stands in the way.
    EXPECT_EQ(glyphsOf(u"aba", *small.font), u"\11\2");
    EXPECT_EQ(glyphsOf(u"aca", *small.font), u"\1\3\1");
}

TEST(OpenType, OldKerningTable) {
    const Words pairs = {1, 0, 0, 0, 1, 2, -50};
    // The second table differs from the first only in its coverage, 5 instead of 1. The added bit
    // marks kerning across the line, which leaves the advance alone.
    const std::pair<Words, int> cases[] = {
        {Words{0, 1, 0, 20, 1} + pairs, -50},
        {Words{0, 1, 0, 20, 5} + pairs, 0},
        {Words{0, 1, 0, 28, 0x201, 2, 14, 20, 26, 1, 1, 26, 2, 1, 0, -30}, -30},
        {Words{1, 0, 0, 1, 0, 22, 0, 0} + pairs, -50}};
    for (const auto& [table, advance] : cases)
        EXPECT_EQ(shaped(characters(u"ab", *SmallFont({{tag("kern"), table}}).font))[0].xAdvance, advance);
}

TEST(OpenType, CursiveChainsHangOnTheGlyphThatTheLookupNames) {
    constexpr int kIgnoreMarks = 8, kRightToLeft = 1;
    // Glyph 1 has its entry at (0, 0) and its exit at (400, 100); glyph 2 is a mark.
    const Words anchors = {1, 10, 1, 16, 22, 1, 1, 1, 1, 0, 0, 1, 400, 100};
    // Each entry hangs on the exit before it, 100 higher. Without the right-to-left flag the first
    // glyph stays at 0 and the others climb to 100 and 200; with it the last one stays and those
    // before it sink.
    for (const auto& [flags, heights] :
         {std::pair{0, Words{0, 100, 200}}, {kRightToLeft, Words{-200, -100, 0}}}) {
        const SmallFont small({{tag("cmap"), cmap({6, 0, 0, 0x64A, 2, 1, 2})},
                               {tag("GDEF"), {1, 0, 12, 0, 0, 0, 1, 2, 1, 3}},
                               {tag("GPOS"), layoutTable("curs", 3, anchors, flags | kIgnoreMarks)}});
        GlyphRun run = shaped(characters(u"\u064A\u064B\u064A\u064A", *small.font));
        LineFinisher::orderLine(run, 0, run.count(), run.count(), 1);
        EXPECT_EQ((Words{run[0].penY, run[2].penY, run[3].penY}), heights);
    }
}

// The text shows without them.
TEST(OpenType, DamagedLookupsArePassedOver) {
    // Each subtable must be dropped without an error, so that the three glyphs of the text remain.
    // Carried out as written, the second would turn each "a" into 2000 glyphs.
    const std::pair<int, Words> cases[] = {
        {5, {3, 1, 2, 16, 0, 0, 0, 0, 1, 1, 1}},                  // calls itself, twice
        {2, Words{1, 8, 1, 14, 1, 1, 1, 2000} + Words(2000, 1)},  // multiplies the text
        {8, {1, 4, 1, 1, 1}},                                     // has a type of its own
        {4, {1, 8, 1, 900, 1, 1, 1}}};                            // leads out of the table
    for (const auto& [type, subtable] : cases) {
        const SmallFont small({{tag("GSUB"), layoutTable("ccmp", type, subtable)}});
        const GlyphRun run = shaped(characters(u"aab", *small.font));
        EXPECT_FALSE(failed(run.error)) << type;
        EXPECT_EQ(run.count(), 3);
    }
}

// Installed fonts are listed once in a process.
bool install(const char* file) {
    return FcConfigAppFontAddFile(nullptr, reinterpret_cast<const FcChar8*>(file));
}
// Initialised at namespace scope and so before the tests run, since fonts added after the listing
// would not be in it.
const bool hasEmoji = install("/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf"),
           hasHindi = install(kHindi);

TEST(SystemFonts, AreOpenedOnceAndSupplyMissingCharacters) {
    FontError error = FontError::kNone;
    SystemFontCache cache;
    const SfntFont *plain = cache.findOrOpen(error, "DejaVu Sans", 0),
                   *bold = cache.findOrOpen(error, "DejaVu Sans", host::kBold);
    ASSERT_TRUE(plain && bold && plain->isSystemFont());
    EXPECT_EQ(cache.findOrOpen(error, "DejaVu Sans", 0), plain);
    EXPECT_GT(bold->horizontalAdvance(error, bold->glyphFor(error, 'm')),
              plain->horizontalAdvance(error, plain->glyphFor(error, 'm')));
    EXPECT_EQ(cache.findByFont(*bold)->style, host::kBold);
    EXPECT_FALSE(cache.findOrOpen(error, "No Such Font", 0) || failed(error));

    FallbackFontTable table(cache);
    registerFallbackFonts(table);
    table.add(Script::kLatin, Locale::parse("zh"), "No Such Font");
    table.add(Script::kLatin, Locale::parse("zh"), "DejaVu Sans");
    const auto hasSign = [&](const SfntFont& font) { return font.glyphFor(error, U'\U0001D5A0') != 0; };
    // The sign is asked for in bold. The first name added is not installed and the bold face lacks
    // the sign, so the search goes on to the plain face.
    EXPECT_EQ(table.find(U'\U0001D5A0', Script::kLatin, Locale::parse("zh"), host::kBold, hasSign),
              plain);  // bold lacks it
    const auto empty = SfntFont::open(error, fallbackFontFile());
    // This font lacks all of these characters, so each needs a substitute. The last one takes two
    // UTF-16 units but a single place in the run, index 4.
    GlyphRun run = characters(u"ab\u0378ب\U0001F995", *empty);
    run[0].locale = &Locale::parse("zh_TW");
    TextAnalysis::analyse(run, 0);
    Shaping::shapeRun(run, &table);
    EXPECT_EQ(run[0].font, plain);
    EXPECT_EQ(cache.findByFont(*run[1].font)->name, "Geneva");
    EXPECT_EQ(run[2].font, empty.get());  // no font has what is no character
    EXPECT_EQ(cache.findByFont(*run[3].font)->name, "sans-ar");
    ASSERT_TRUE(hasEmoji);
    EXPECT_EQ(cache.findByFont(*run[4].font)->name, "sans-und-zsye");

    const SmallFont alefOnly({{tag("cmap"), cmap({6, 0, 0, 0x627, 1, 1})}});
    // The font has alef but not beh. The first alef joins the beh before it and changes font with
    // it; the last one stands alone behind a space and keeps its own.
    GlyphRun word = characters(u"با ا", *alefOnly.font);
    TextAnalysis::analyse(word, 1);
    Shaping::shapeRun(word, &table);
    EXPECT_EQ(word[0].font, word[1].font);  // letters that join
    EXPECT_EQ(word[3].font, alefOnly.font.get());
}

TEST(SystemFonts, SupplySignsOfOtherScriptsAndEmojiInColour) {
    ASSERT_TRUE(hasEmoji && hasHindi);
    FontError error = FontError::kNone;
    SystemFontCache cache;
    FallbackFontTable table(cache);
    registerFallbackFonts(table);
    const SfntFont& installed = *cache.findOrOpen(error, "DejaVu Sans", 0);
    const std::string own = "DejaVu Sans", emoji = "sans-und-zsye";
    const std::tuple<std::u16string, std::string, bool> cases[] = {
        {u"\u0964", "sans-hi", false},           // the full stop of Hindi
        {u"\uA8FB", "Lohit Devanagari", false},  // younger than the list of scripts
        {u"\U0001F600", emoji, true},
        {u"\U0001F600\uFE0E", own, true},
        {u"\u263A", own, true},
        {u"\u263A\uFE0F", emoji, true},
        {u"\u261D\U0001F3FD", emoji, false},  // no other font has skin colours
        {u"1", own, true},
    };
    for (const auto& [sign, expected, isInMovie] : cases) {
        const auto fontOf = [&](const SfntFont& font) {
            GlyphRun run = characters(u"ab" + sign, font);
            TextAnalysis::analyse(run, 0);
            Shaping::shapeRun(run, &table);
            EXPECT_EQ(run[0].font, &font);
            return run[2].font;
        };
        // For U+1F600 an installed font gives way to the emoji font, while U+263A does so only
        // with U+FE0F behind it. The movie's font keeps the sign in each of these cases.
        const SystemFontCache::Request* const found = cache.findByFont(*fontOf(installed));
        EXPECT_EQ(found ? found->name : "", expected) << int(sign[0]);
        // What a movie's own font has, its author has chosen.
        EXPECT_EQ(fontOf(font(kSans)) == &font(kSans), isInMovie) << int(sign[0]);
    }
}

}  // namespace
}  // namespace fonts::test
