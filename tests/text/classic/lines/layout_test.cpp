/*
 * Checks the layout of text fields: where lines break, where characters stand, how fields scroll
 * and how they size themselves. Tables of cases give exact positions in twips for movies of
 * several versions, as many rules depend on the version. Randomized tests have no expected values.
 * They edit a field step by step and compare it with one laid out from scratch, through lines()
 * and places(). Changes made directly to a field or its transform need validateLayout before they
 * can be read.
 */
#include <functional>
#include <random>

#include "player/core/playback.h"
#include "tests/text/classic/field_test.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_breaks.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/script_text_format.h"
#include "text/classic/set_text.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_insertion.h"

namespace {

class LayoutTest : public FieldTest {
  protected:
    // Behind which letters of one line it may end.
    std::vector<int32_t> breaksIn(std::u16string_view text, int version = 8) {
        // Without word wrap the text stays in one line, so the indexes in the result are those of
        // the text. The last character is left out, since the line ends behind it anyway.
        const TextField& field = place({.version = version, .flags = 0});
        append(text);
        LineBreakTest mayBreak(field);
        mayBreak.begin(0);
        std::vector<int32_t> breaks;
        for (int32_t i = 0; i + 1 < field.lineLength(0); ++i)
            if (mayBreak(i)) breaks.push_back(i);
        return breaks;
    }
};
// The x at which an unindented, left-aligned line starts when it is not scrolled.
constexpr int32_t kLeft = TextField::kGutter;
constexpr uint32_t kOneLine = TextField::kUseOutlines;

TEST_F(LayoutTest, TheDefinitionGivesFlagsAndFormats) {
    // Font, colour, 5 characters at most, centred, margins 1 and 2, indent -3, leading 4, variable and text.
    const std::string body = " $font 2C 01 33 66 99 FF 05 00 02 01 00 02 00 FD FF 04 00 \"v\" 00 \"hi\" 00\n";
    // The three fields are placed out of order, so they must be found by depth. The plain and the
    // html one share the body and differ only in their flags. The third ends one byte behind its
    // flags and has to keep the defaults.
    show("#movie 8\n" + fontTag({.fontFlags = FontCharacter::kBold}) + "#tag 37 $plain 00 87 28" + body +
         "#tag 37 $html 00 07 22" + body + "#tag 37 $cut 00 06 20 33\n" +
         "#place html - 2\n#place plain - 1\n#place cut - 3\n");
    const TextField &plain = field(), &html = *TextField::of(*player->child(2)),
                    &cut = *TextField::of(*player->child(3));
    EXPECT_TRUE(plain.hasFlag(TextField::kBackground));
    EXPECT_EQ(plain.maxChars, 5);
    EXPECT_EQ(plain.variableName, "v");
    EXPECT_EQ(plain.defaultFormat.fontName, "Box");
    // The bytes 2C 01 are 300 in little-endian order. The size is kept negative when it is in
    // twips, as with the 240 of the default.
    EXPECT_EQ(plain.defaultFormat.size, -300);
    EXPECT_EQ(plain.defaultFormat.color, 0xFF336699);
    EXPECT_EQ(plain.defaultFormat.styleFlags, TextFormatRecord::kBold);
    ParagraphFormat expected{.align = 2, .leftMargin = 1, .rightMargin = 2, .indent = -3, .leading = 4};
    EXPECT_EQ(plain.defaultParagraphFormat, expected);
    // The html field ignores the alignment in its body, and below also the bold style of the font,
    // but it keeps margins, indent and leading.
    expected.align = 0;
    EXPECT_EQ(html.defaultParagraphFormat, expected);
    EXPECT_EQ(html.defaultFormat.styleFlags, 0u);
    EXPECT_EQ(cut.defaultFormat.fontName, "Times Roman");
    EXPECT_EQ(cut.defaultFormat.size, -240);
}

TEST_F(LayoutTest, LinesBreakByTheRulesOfTheMovie) {
    // Ten characters fit a line. In version 8 any number of blanks may hang over the end, in
    // version 7 just one, so there the second of two starts the next line. A break at the end of
    // the text opens an empty last line. With ideographs the line ends after nine, because the
    // comma may not begin a line and the bracket may not end one.
    const struct {
        int version;
        uint8_t language;
        const char16_t *text, *lines;
    } cases[] = {
        {8, 1, u"one two three ten", u"one two |three ten"},
        {8, 1, u"1234567890   x", u"1234567890   |x"},
        {8, 1, u"1234567890 \nx\n", u"1234567890 \n|x\n|"},
        {8, 0, u"12 4567890 x", u"12 |4567890 x"},  // no break before a blank
        {8, 1, u"12 4567890 x", u"12 4567890 |x"},
        {8, 1, u"well well-known", u"well well-|known"},
        {8, 1, u"a\rb\n\nc", u"a\r|b\n|\n|c"},
        {9, 1, u"a abcdefghijklmnopqrstuvw", u"a |abcdefghij|klmnopqrst|uvw"},
        {8, 1, u"一一一一一一一一一一、一", u"一一一一一一一一一|一、一"},
        {8, 1, u"一一一一一一一一一「一", u"一一一一一一一一一|「一"},
        {7, 1, u"one two three four", u"one two |three four"},
        {7, 1, u"1234567890  x", u"1234567890 | x"},
        {7, 1, u"abcdefghijklmnopqrstuvw\n", u"abcdefghij|klmnopqrst|uvw\n|"},
        {5, 1, u"well well-known it\nis", u"well well-|known it\n|is"},
    };
    for (const auto& c : cases) {
        place({.version = c.version, .language = c.language});
        append(c.text);
        EXPECT_EQ(lines(), c.lines) << &c - cases;
    }
}

// Asks the rule for pairs of characters directly, without a field. Letters of scripts that write
// blanks between words must not be taken for ideographs, which may be parted anywhere.
TEST(LineBreakTest, WordsThatBlanksSeparateStayWhole) {
    for (const char16_t letter : {u'a', u'\u05D0', u'\u0628', u'\u0915', u'\u1230', u'\u2D30', u'\uFE91'}) {
        EXPECT_FALSE(isBreakOpportunity(letter, letter)) << int(letter);
        EXPECT_TRUE(isBreakOpportunity(u' ', letter)) << int(letter);
    }
}

// A letter with its marks, a syllable, an emoji with its colour: in words longer than a line too.
TEST_F(LayoutTest, LinesBreakBetweenWholeCharacters) {
    const std::u16string_view units[] = {u"\U0001F602",
                                         u"e\u0301\u0323",
                                         u"\u0E40\u0E01\u0E35\u0E48",
                                         u"\u1780\u17D2\u1780",
                                         u"\u0915\u094D\u0937\u093F",
                                         u"\U0001F44D\U0001F3FD",
                                         u"\U0001F468\u200D\U0001F469\u200D\U0001F467",
                                         u"\U0001F1E9\U0001F1EA",
                                         u"\u0BA8\u0BBF"};
    for (int version = 6; version <= 10; ++version) {
        for (const std::u16string_view unit : units) {
            // The 40 pixels between the gutters are far too narrow for twelve units, so breaks
            // must fall inside what counts as one long word.
            TextField& f = place({.version = version, .flags = TextField::kWordWrap, .width = 44});
            std::u16string text;
            for (int i = 0; i < 12; ++i) text += unit;
            append(text);
            EXPECT_GT(f.lineCount(), 1);
            // The text repeats one unit, so if each line's length is a multiple of the unit's, no
            // unit is cut. The emoji U+1F602, for example, is two UTF-16 codes, and a line of odd
            // length would split the pair.
            for (int32_t line = 0; line < f.lineCount(); ++line)
                EXPECT_EQ(f.lineLength(line) % unit.size(), 0) << codesToBytes(unit, 8) << version;
        }
    }
}

TEST_F(LayoutTest, QuotationMarksStayWithWhatTheyEnclose) {
    for (const int version : {6, 7, 8, 10}) {
        // The marks here are at 2 and 5 and the full stop at 6. No break may come behind the
        // opening mark, before the closing one or before the full stop, which leaves 0, 1, 3 and
        // 6.
        EXPECT_EQ(breaksIn(u"他说“你好”。对", version), (std::vector{0, 1, 3, 6})) << version;
        EXPECT_EQ(breaksIn(u"한‘한’한«한»한", version), (std::vector{0, 3, 4, 7})) << version;
        // Quoted ideographs may part between a closing and an opening mark, here behind 2, but the
        // two quoted Latin words stay together.
        EXPECT_EQ(breaksIn(u"“一”“一” “ja”“ja”", version), (std::vector{2, 5, 6})) << version;
    }
}

// They have no blanks between their words. One that is longer than the line is cut between letters.
TEST_F(LayoutTest, ThaiAndItsNeighboursBreakBetweenWords) {
    const std::vector<std::u16string_view> languages[] = {
        {u"ภาษา", u"ไทย", u"ง่าย", u"มาก", u"และ", u"สนุก", u"ประเทศ"},
        {u"ພາສາ", u"ລາວ", u"ງ່າຍ", u"ຫຼາຍ", u"ໂຮງຮຽນ"},
        {u"ផ្សារ", u"ណាស់", u"ជាមួយ"},
        {u"စကား", u"လွယ်ကူ", u"ဈေး", u"သွား"},
    };
    for (const auto& words : languages) {
        std::u16string text;
        std::vector<int32_t> ends;
        // Squaring the index mixes the order of the words but gives the same text in each run. The
        // ends are collected in rising order, as the binary search below requires.
        for (size_t i = 0; i < 60; ++i) {
            text += words[i * i % words.size()];
            ends.push_back(int32_t(text.size()));
        }
        for (const int version : {6, 7, 8, 10}) {
            for (const int width : {150, 215, 300, 400}) {
                TextField& f = place({.version = version,
                                      .flags = TextField::kWordWrap,
                                      .width = width,
                                      .language = uint8_t(version % 2)});
                append(text);
                EXPECT_GT(f.lineCount(), 3);
                // The first line starts at 0, which is no word's end, so the check begins with the
                // second.
                for (int32_t line = 1; line < f.lineCount(); ++line)
                    EXPECT_TRUE(std::ranges::binary_search(ends, f.lineStart(line)))
                        << &words - languages << ' ' << version << ' ' << width;
            }
            TextField& narrow = place({.version = version, .flags = TextField::kWordWrap, .width = 20});
            append(text);
            // Sixty words that are broken only between each other fill at most sixty lines. More
            // than that proves that words were cut where the line has room for hardly two letters.
            EXPECT_GT(narrow.lineCount(), 60);
        }
    }
    // The only place is behind the ellipsis at 3: it stays with the word before it, and the
    // opening mark stays with the word in front of it too.
    EXPECT_EQ(breaksIn(u"มาก…และ“ไทย”"), std::vector{3});
}

// The wide yen sign holds on to a digit behind it and the wide percent sign to a digit before it.
// Next to an ideograph both may be parted from it.
TEST(LineBreakTest, NumbersKeepTheirSigns) {
    EXPECT_FALSE(isBreakOpportunity(u'\uFFE5', u'1'));
    EXPECT_TRUE(isBreakOpportunity(u'\uFFE5', u'一'));
    EXPECT_FALSE(isBreakOpportunity(u'1', u'\uFF05'));
    EXPECT_TRUE(isBreakOpportunity(u'一', u'\uFF05'));
}

// All that a layout says of a field.
std::vector<double> places(TextField& f) {
    validateLayout(f);
    std::vector<double> all{double(getTextWidth(f)), double(getTextHeight(f)), double(getMaxScroll(f)),
                            double(getMaxHScroll(f))};
    for (int32_t i = 0; i < f.lineCount(); ++i) {
        all.push_back(computeLineMetrics(f, i).height);
        // Goes one past the last cell, to where a caret behind the line would stand.
        for (int32_t at = 0; at <= f.line(i).cellCount(); ++at) all.push_back(getCharX(f, i, at));
    }
    return all;
}

// Text that begins like the old one keeps lines. It must look as if all had been laid out.
TEST_F(LayoutTest, TextThatGoesOnIsLaidOutLikeNewText) {
    constexpr std::u16string_view kUnits[] = {u"a",  u"AV", u"word ", u"long-", u"\n",
                                              u"\n", u"\t", u"  ",    u"\u4E00"};
    std::minstd_rand random;
    auto pick = [&](int below) { return static_cast<int>(random() % below); };
    for (int round = 0; round < 120; ++round) {
        const uint32_t flags =
            TextField::kMultiline | !!pick(4) * TextField::kWordWrap | !!pick(3) * TextField::kUseOutlines;
        TextField& f = place({.version = 5 + round % 6, .flags = flags, .width = 20 + pick(120)});
        f.defaultParagraphFormat.align = pick(4);
        f.defaultParagraphFormat.indent = pick(2) * 100;
        std::u16string text;
        for (int step = 0; step < 25; ++step) {
            // In one step of six the old text is cut at a random point, and then up to 19 units
            // are added. The new text thus often shares its beginning with what the field shows,
            // which is when setText may keep lines.
            if (pick(6) == 0) text.resize(pick(static_cast<int>(text.size()) + 1));
            for (int n = pick(20); n > 0; --n) text += kUnits[pick(std::size(kUnits))];
            // Five of twelve values disturb the field between two calls: another size, a shift,
            // another width, and text deleted or inserted behind the back of setText. Lines kept
            // after such a change would be wrong.
            switch (pick(12)) {
                case 0:
                    f.defaultFormat.size = -16 * (10 + pick(3));
                    f.defaultFormat.clearExtras();
                    break;
                case 1:
                    f.displayObject->matrix.tx += 100 * pick(5);
                    break;
                case 2:
                    f.bounds.xmax += 40 * pick(5);
                    f.boundsChanged = true;
                    break;
                case 3:
                    deleteText(f, pick(5), 5 + pick(5));
                    break;
                case 4:
                    insertText(f, u"x y");
                    break;
            }
            const std::string bytes = codesToBytes(text, f.movieVersion());
            setText(f, bytes, false);
            const std::u16string broken = lines();
            const std::vector<double> before = places(f);
            // Without this flag the second call cannot build on the text that is there. It lays
            // out everything, and its result is the measure for the first.
            f.isAsSet = false;
            setText(f, bytes, false);
            ASSERT_TRUE(broken == lines()) << round << " " << step;
            ASSERT_EQ(before, places(f)) << round << " " << step;
        }
    }
}

// Whatever way a text has come about, it looks as if it had been set afresh.
TEST_F(LayoutTest, EditedTextIsLaidOutLikeNewText) {
    // The first eight units are plain ASCII and serve for movies before version 6. kInOldMovies
    // has to be kept in step when units are added or moved.
    constexpr std::u16string_view kUnits[] = {
        u"a",       u"AVAVAVAV",     u"word ",   u"longer words ", u"-",
        u"\n",      u"  ",           u"\t",      u"\u4E00",        u"\u3001",
        u"1234567", u"\U0001F602",   u"e\u0301", u"\u0E01\u0E33",  u"...",
        u"$5%",     u"\u0915\u093F", u"x y z ",  u"\u05D0\u05D1 ", u"ภาษาไทย",
        u"ประเทศ",  u"ផ្សារជាមួយ",     u"စကားသွား"};
    constexpr int kInOldMovies = 8;
    std::minstd_rand random;
    const auto pick = [&](int below) { return static_cast<int>(random() % below); };
    for (int round = 0; round < 120; ++round) {
        const int version = 5 + round % 6;
        const uint32_t flags =
            TextField::kMultiline | !!pick(6) * TextField::kWordWrap | !!pick(2) * TextField::kUseOutlines;
        TextField& f = place(
            {.version = version, .flags = flags, .width = 15 + pick(150), .more = "#place field u 2\n"});
        TextField& fresh = *TextField::of(*player->child(2));
        f.defaultParagraphFormat.align = pick(4);
        f.defaultParagraphFormat.indent = pick(3) * 100 - 100;
        if (pick(2)) f.defaultFormat.styleFlags |= TextFormatRecord::kKerning;
        const double scale = 0.5 + pick(30) / 10.0;
        const auto autoSize = TextField::AutoSize(pick(4));
        // Both fields need the same scale, from 0.5 to 3.4, and the same sizing mode, or their
        // places could not be compared.
        for (TextField* each : {&f, &fresh}) {
            each->displayObject->setTransformProperty(DisplayObject::kXScale, scale * 100);
            each->displayObject->setTransformProperty(DisplayObject::kYScale, scale * 100);
            each->setAutoSize(autoSize);
            validateLayout(*each);
        }
        for (int step = 0; step < 30; ++step) {
            std::u16string text;
            for (int n = pick(pick(4) ? 4 : 30); n > 0; --n)
                text += kUnits[pick(version < 6 ? kInOldMovies : std::size(kUnits))];
            // The pick starts at -1, and nextCharacter moves it on to the start of a whole
            // character, so an edit never begins within a surrogate pair or between a letter and
            // its mark.
            const int32_t from = nextCharacter(f, pick(f.textLength() + 1) - 1);
            setSelection(f, from, pick(3) ? from : nextCharacter(f, from + pick(20)), kNoScroll);
            insertText(f, text);
            if (pick(3) == 0) {
                ScriptTextFormat look;
                look.size = 10 + pick(3) * 6;
                look.align = pick(4);
                setTextFormatOfRange(f, look, from, from + pick(30));
            }

            fresh.defaultParagraphFormat = f.defaultParagraphFormat;
            // Cells name their formats by index, so the second field needs the same two tables
            // before it is given copies of the cells.
            fresh.formats = f.formats;
            fresh.paragraphFormats = f.paragraphFormats;
            // A field keeps at least one line. The others are removed and the first is emptied
            // before the text goes in as a whole.
            fresh.removeLines(1, fresh.lineCount() - 1);
            fresh.removeCells({0, 0}, INT32_MAX);
            fresh.insertCells({0, 0}, f.copyCells(0, f.textLength()));
            relayoutText(fresh);
            ASSERT_TRUE(linesOf(f) == linesOf(fresh)) << round << " " << step;
            ASSERT_EQ(places(f), places(fresh)) << round << " " << step;

            const Rect size = updateLayout(f);
            ASSERT_EQ(size, updateLayout(fresh)) << round << " " << step;
            // Sizing a field must settle at once: after another layout the same rectangle has to
            // come out, or the field would creep with each frame.
            validateLayout(f);
            ASSERT_EQ(size, updateLayout(f)) << round << " " << step;
        }
    }
}

// Whatever is deleted from whatever text: nothing else is lost, and no line is too long.
TEST_F(LayoutTest, DeletingKeepsTheRestInShape) {
    std::minstd_rand random;
    for (int round = 0; round < 60; ++round) {
        const int version = 5 + round % 6, columns = 2 + round % 11;
        // Room for 2 to 12 characters, with 4 pixels for the gutters and one to spare.
        TextField& f = place({.version = version, .width = 8 * columns + 5});
        std::u16string text;
        for (int i = 0; i < 120; ++i) text += u"abcdefghi  -\n"[random() % 13];
        append(text);
        while (!text.empty()) {
            const int32_t start = random() % text.size(), count = 1 + random() % 25;
            // The range may reach beyond the end of the text. Here as in erase that means up to
            // the end. At least one character goes each time, so the loop ends with an empty text.
            deleteText(f, start, start + count);
            text.erase(start, count);
            ASSERT_EQ(f.textOfRange(0, f.textLength()), text);
            for (int32_t i = 0; i < f.lineCount(); ++i) {
                const std::u16string line = f.lineText(i);
                // Blanks and the break at the end may hang over, so they are not counted. For a
                // line of nothing else the search gives npos, and adding 1 makes it 0.
                ASSERT_LE(int(line.find_last_not_of(u" \r\n") + 1), columns) << round;
                // A break may only be the last character of its line. Where there is none, npos
                // passes, and for an empty line size() - 1 wraps around to npos as well.
                ASSERT_GE(line.find_first_of(u"\r\n"), line.size() - 1) << round;
            }
            ASSERT_FALSE(f.line(f.lineCount() - 1).endsWithBreak());
        }
    }
}

TEST_F(LayoutTest, WordsMoveUpAndDownWithTheRoom) {
    for (int version : {6, 7, 8}) {
        TextField& f = place({.version = version, .width = 85});
        append(u"one two three four five");
        // Takes "hree" away. "one two t " then fills the ten columns exactly, so "four" starts the
        // second line. At 45 pixels five columns are left, just enough for "two t".
        deleteText(f, 9, 13);
        EXPECT_EQ(lines(), u"one two t |four five");
        f.displayObject->setTransformProperty(DisplayObject::kWidth, 45);
        validateLayout(f);
        EXPECT_EQ(lines(), u"one |two t |four |five");
        f.setFlag(TextField::kWordWrap, false);
        validateLayout(f);
        EXPECT_EQ(lines(), u"one two t four five");
    }
    // This text is 15 twips wider than the 24 pixels that scripts know of.
    for (int placed : {28, 90}) {
        TextField& f = place({.width = placed});
        // Characters are half as wide as the size: 165 twips, so three take 495 where 28 pixels
        // less the gutters give 480.
        f.defaultFormat.size = -330;
        append(u"onetwo");
        f.displayObject->setTransformProperty(DisplayObject::kWidth, 28);
        validateLayout(f);
        EXPECT_EQ(lines(), u"on|et|wo");
        deleteText(f, 3, 6);
        // What is left depends on how the field got its width. Placed at 28 pixels it still breaks
        // "one", but placed at 90 and narrowed to 28 it lets the 15 twips pass.
        EXPECT_EQ(lines(), placed == 28 ? u"on|e" : u"one");
    }
    for (std::u16string_view text : {u"o\u4E00\u3001", u"one  "}) {
        TextField& f = place({.width = 90});
        f.defaultFormat.size = -330;
        append(text);
        f.displayObject->setTransformProperty(DisplayObject::kWidth, 28);
        validateLayout(f);
        EXPECT_EQ(lines(), text);
    }
}

TEST_F(LayoutTest, WhereCharactersStand) {
    using P = ParagraphFormat;
    // x counts from the gutter, and a line has 1600 twips. Centred, "ab  " starts at (1600 - 320)
    // / 2 = 640 in version 8, but at 480 in version 7, where the blanks count. Justified, "a b cd"
    // leaves 640 over for two blanks, so "b" stands at 160 + 160 + 320 = 640, while the last line
    // of a paragraph is not stretched. Of the stops 5 and 30 the first is already passed by "a",
    // so "b" goes to 600. Behind the last stop a tab has no width.
    const struct {
        int version;
        P paragraph;
        const char16_t* text;
        int32_t line, offset, x;
    } cases[] = {
        {8, {.leftMargin = 100, .indent = 60, .blockIndent = 7}, u"ab", 0, 1, 167 + kChar},
        {8, {.leftMargin = 100, .indent = 60}, u"abcde fghij", 1, 0, 100},
        {8, {.bullet = true}, u"a", 0, 0, 720},
        {8, {.indent = -60}, u"a", 0, 0, 0},
        {7, {.indent = -60}, u"a", 0, 0, -60},
        {8, {.align = P::kCenter}, u"ab  ", 0, 0, 4 * kChar},
        {7, {.align = P::kCenter}, u"ab  ", 0, 0, 3 * kChar},
        {8, {.align = P::kRight, .rightMargin = 20}, u"ab\n", 0, 2, 10 * kChar - 21},
        {8, {.align = P::kJustify}, u"a b cd efghi", 0, 2, 4 * kChar},
        {8, {.align = P::kJustify}, u"a b cd efghi", 0, 6, 10 * kChar},
        {8, {.align = P::kJustify}, u"a b\nc", 0, 2, 2 * kChar},
        {8, {}, u"a\tb", 0, 2, 640 - kLeft},
        {8, {}, u"\t\tb", 0, 2, 1280 - kLeft},
        {8, {.tabStops = {5, 30}}, u"a\tb\tc", 0, 2, 600},
        {8, {.tabStops = {5, 30}}, u"a\tb\tc", 0, 4, 600 + kChar},
        {8, {}, u"aéb", 0, 3, 2 * kChar},  // the font lacks one
    };
    for (const auto& c : cases) {
        place({.version = c.version}).defaultParagraphFormat = c.paragraph;
        append(c.text);
        EXPECT_EQ(getCharX(field(), c.line, c.offset) - kLeft, c.x) << &c - cases;
    }
}

TEST_F(LayoutTest, BlanksAtTheEndOfAnAlignedLineAreNoPartOfItsWidth) {
    using P = ParagraphFormat;
    for (int version : {7, 8}) {
        for (int32_t align : {P::kLeft, P::kCenter, P::kRight, P::kJustify}) {
            place({.version = version, .flags = kOneLine | TextField::kReadOnly})
                .defaultParagraphFormat.align = align;
            append(u"ab ");
            // Only version 8 leaves out the blank, and only if the line is not aligned left. That
            // makes 320 twips instead of 480.
            EXPECT_EQ(getTextWidth(field()), (version == 8 && align != P::kLeft ? 2 : 3) * kChar) << align;
            EXPECT_EQ(getMaxHScroll(field()), 0) << align;
        }
    }
}

// In a missing font nothing has a width, so all of it is one line.
TEST_F(LayoutTest, ALongLineWithTabsIsMeasuredOnce) {
    // These are 600,000 characters with 200,000 tabs among them. If measuring went back to the
    // start of the line at each tab, the time would grow with the square of the length.
    std::u16string text;
    while (text.size() < 600'000) text += u"a\t ";
    for (int version : {7, 8}) {
        place({.version = version}).defaultFormat.fontName = "Missing";
        append(text);
        EXPECT_EQ(field().lineCount(), 1);
    }
}

// They need no room, and none is looked at twice.
TEST_F(LayoutTest, AnyNumberOfBlanksStaysOnTheLine) {
    constexpr int32_t kMany = 200'000;
    const TextField& f = place({});
    append(u"word" + std::u16string(kMany, u' ') + u"word");
    // The blanks hang over the end of the first line however many they are, so only the second
    // word moves down.
    EXPECT_EQ(f.lineCount(), 2);
    EXPECT_EQ(f.lineLength(0), 4 + kMany);
}

TEST_F(LayoutTest, KerningSpacingAndSmallFonts) {
    // Three letters of 160 with a spacing of 3 make 489, less 40 for the one pair "AV"; "VA" is
    // not kerned. Version 7 applies neither. With the small-text flag each advance becomes 180,
    // nine whole pixels.
    const struct {
        int version;
        uint8_t fontFlags;
        int32_t width;
    } cases[] = {{8, 0, 3 * 163 - 40}, {7, 0, 3 * kChar}, {8, FontCharacter::kSmallText, 3 * 180 - 40}};
    for (const auto& c : cases) {
        TextField& f = place({.version = c.version, .fontFlags = c.fontFlags});
        f.defaultFormat.styleFlags |= TextFormatRecord::kKerning;
        f.defaultFormat.letterSpacing = 3;
        append(u"AVA");
        EXPECT_EQ(getTextWidth(f), c.width) << &c - cases;
    }
}

TEST_F(LayoutTest, AFontWhoseTablesAreCutOffIsDamage) {
    TextField& f = place({});
    // The tag made by fontTag ends with the advances, 99 boxes and the kerning pair. The last two
    // take 107 bytes, so losing 200 cuts into the advances. The text must then have no width, and
    // the damage must be reported.
    player->rootMovie->fonts[0]->dataLength -= 200;
    append(u"abc");
    EXPECT_EQ(getTextWidth(f), 0);
    EXPECT_TRUE(player->playback.badContent);
}

TEST_F(LayoutTest, HeightsAndWhatScriptsAsk) {
    for (int version : {7, 9, 10}) {
        TextField& f = place({.version = version});
        f.defaultParagraphFormat.leading = -40;
        append(u"a\nbc\nd\ne\nf");
        // Five lines of 320 - 40 = 280 twips. From version 8 on the leading behind the last line
        // is not counted, which adds 40 back as it is negative.
        EXPECT_EQ(getTextHeight(f), 5 * (kLine - 40) + (version >= 8 ? 40 : 0));
        const PixelLineMetrics metrics = *getLineMetrics(f, 1);
        EXPECT_EQ(metrics.leading, version >= 10 ? -2 : 2);
        EXPECT_EQ(metrics.x, 2);
        EXPECT_EQ(metrics.width, 16);
        EXPECT_EQ(metrics.ascent, 12);
        const int32_t at = version >= 9 ? 80 : 40;
        // Character 3 is the "c", second in the second line, so it stands one character to the
        // right and 280 twips down. Its box keeps the full 320 of height despite the negative
        // leading. From version 9 on both coordinates start at 80 instead of 40.
        EXPECT_EQ(getCharBoundaries(f, 3), (Rect{at + kChar, at + 2 * kChar, at + 280, at + 280 + kLine}));
        EXPECT_FALSE(getCharBoundaries(f, 1));  // a break
        EXPECT_FALSE(getCharBoundaries(f, 9));  // out of view
    }
}

TEST_F(LayoutTest, ScrollsByLinesAndFollowsTheCaret) {
    TextField& f = place({});
    append(u"a\nb\nc\nd\ne\n");
    // Six lines, with the empty one behind the last break, less the three in view. The caret at 6
    // is in the fourth, so scrolling by one is enough to show it.
    EXPECT_EQ(getMaxScroll(f), 3);
    EXPECT_EQ(getVisibleLineCount(f), 3);
    f.selectionEnd = 6;
    scrollToCaret(f);
    EXPECT_EQ(f.scroll, 1);
    f.setFlag(TextField::kReadOnly, true);
    // The largest possible step must stop at the last position and not overflow.
    scrollBy(f, INT32_MAX);
    EXPECT_EQ(f.scroll, 2);  // the empty line does not count any more
    f.selectionEnd = 0;
    scrollToCaret(f);
    EXPECT_EQ(f.scroll, 0);
    setHScroll(f, 50);
    EXPECT_EQ(f.hscroll, 0);
}

TEST_F(LayoutTest, ScrollsSidewaysByQuarters) {
    TextField& f = place({.flags = kOneLine});
    append(u"abcdefghijklmnop");
    // Sixteen characters overrun the ten in view by 960 twips, and a quarter of the width, 400, is
    // added.
    EXPECT_EQ(getMaxHScroll(f), 6 * kChar + 400);
    // The caret at 11 is at 1760, beyond 1600, so one step of 400 follows. At 14, 2240 needs 800.
    // Back at 6 it is still in view at 960 and nothing moves, but at 4 it is at 640, left of 800,
    // and one step back shows it. The order of the pairs matters, as each starts from the scroll
    // of the one before.
    for (auto [caret, hscroll] : {std::pair{11, 400}, {14, 800}, {6, 800}, {4, 400}, {0, 0}}) {
        f.selectionEnd = caret;
        scrollToCaret(f);
        EXPECT_EQ(f.hscroll, hscroll) << caret;
    }
    f.setFlag(TextField::kNoSelect, true);
    setHScroll(f, 50);
    EXPECT_EQ(f.hscroll, 0);
}

TEST_F(LayoutTest, WhoeverGoesBackSeesWhatStandsBeforeTheCaret) {
    for (const int width : {24, 32, 60}) {
        TextField& f = place({.flags = 0, .width = width});
        insertText(f, u"0123456789012345678901234567890123456789");
        scrollToCaret(f);
        while (f.selectionEnd > 1) {
            const int32_t scrolled = f.hscroll;
            setSelection(f, f.selectionEnd - 1, f.selectionEnd - 1);
            const double caret = getCharX(f, 0, f.selectionEnd) - f.hscroll;
            // Only a step that scrolls is of interest. After it the caret must not stand right at
            // the left edge, or the character before it would be hidden.
            if (f.hscroll == scrolled) continue;
            ASSERT_GE(caret, f.textRect.xmin + 4) << width << ' ' << f.selectionEnd;
            ASSERT_LE(caret, f.textRect.xmax) << width << ' ' << f.selectionEnd;
        }
    }
}

// What is typed at its edge stays in view, and the text comes back when it has room again.
TEST_F(LayoutTest, OnlyATextThatIsTooLongFollowsItsCaret) {
    // Twelve rounds combine two widths, three alignments and text with or without outlines. In
    // each, sixty letters are typed and then deleted one by one.
    for (int i = 0; i < 12; ++i) {
        TextField& f = place({.flags = i % 2 * TextField::kUseOutlines, .width = i < 6 ? 19 : 83});
        f.defaultParagraphFormat.align = i / 2 % 3;
        for (int step = -60; step < 60; ++step) {
            if (step < 0) {
                insertText(f, u"w");
            } else {
                deleteRange(f, f.textLength() - 1, f.textLength());
            }
            validateLayout(f);
            scrollToCaret(f);
            const double caret = getCharX(f, 0, f.textLength()) - f.hscroll;
            ASSERT_GE(caret, f.textRect.xmin) << i << ", " << step;
            const int32_t gutter = scaleToDevice(f, TextField::kGutter);  // letters are seen there, too
            ASSERT_LE(caret, f.textRect.xmax + gutter) << i << ", " << step;
            // Must hold in both directions: a text that fits is not scrolled, and one that has
            // become short enough again returns to 0.
            ASSERT_EQ(f.hscroll > 0, getTextWidth(f) > f.textRect.width() + gutter) << i << ", " << step;
        }
        insertText(f, u"i ");
        scrollToCaret(f);
        EXPECT_EQ(f.hscroll, 0) << i;  // behind a blank that hangs over the edge it waits there
    }
}

TEST_F(LayoutTest, AShorterTextIsNotLeftOutOfView) {
    const std::string line = "a line that is longer than the field";
    // Three ways to make the text short: new plain text, new HTML, and the same text in a tiny
    // size. The last changes no character, so the scroll must be checked again after formatting
    // too.
    const std::function<void(TextField&)> changes[] = {
        [](TextField& f) { setText(f, "thanks", false); },
        [](TextField& f) { setText(f, "<b>thanks</b>", true); },
        [](TextField& f) {
            ScriptTextFormat small;
            small.size = 1;
            setTextFormatOfRange(f, small, 0, f.textLength());
        },
    };
    for (const auto& change : changes) {
        TextField& f = place({.flags = TextField::kUseOutlines | TextField::kHtml});
        setText(f, line, false);
        setHScroll(f, INT32_MAX);
        setText(f, line + '!', false);
        // A longer text with the same beginning keeps the field scrolled. Without this check the
        // zero below could come from the setText before the change.
        EXPECT_GT(f.hscroll, 0);
        change(f);
        EXPECT_EQ(f.hscroll, 0) << &change - changes;
    }
}

TEST_F(LayoutTest, ScriptsHearOnceOfManyScrolls) {
    TextField& f = place({});
    append(u"a\nb\nc\nd\ne");
    setScroll(f, 1);
    f.displayObject->invalidate();
    // Counts the actions queued for the field's timeline. A scroll adds one entry when the field
    // is next invalidated. Once the queue has run, invalidating without another scroll adds none.
    auto waiting = [&] {
        int count = 0;
        for (ActionEntry* e = f.displayObject->timeline->queuedActions; e; e = e->nextOfTimeline) ++count;
        return count;
    };
    EXPECT_EQ(waiting(), 1);
    player->runQueuedScripts();
    f.displayObject->invalidate();
    EXPECT_EQ(waiting(), 0);
    setScroll(f, 2);
    f.displayObject->invalidate();
    EXPECT_EQ(waiting(), 1);
}

TEST_F(LayoutTest, SizesItselfAroundItsText) {
    constexpr uint32_t kFixed = kOneLine | TextField::kReadOnly;
    const struct {
        uint32_t flags;
        TextField::AutoSize mode;
        Rect bounds;
    } cases[] = {
        {kFixed, TextField::kSizeFromLeft, {0, 560, 0, 720}},
        {kFixed, TextField::kSizeFromCenter, {560, 1120, 0, 720}},
        {kFixed, TextField::kSizeFromRight, {1120, 1680, 0, 720}},
        {kOneLine, TextField::kSizeFromLeft, {0, 640, 0, 720}},  // room for the caret
        {kFixed | TextField::kWordWrap, TextField::kSizeFromCenter, {0, 1680, 0, 720}},
    };
    for (const auto& c : cases) {
        place({.flags = c.flags}).setAutoSize(c.mode);
        append(u"abc\nd");
        paint();
        Rect bounds;
        field().displayObject->getCharacterBounds(true, &bounds);
        EXPECT_EQ(bounds, c.bounds) << &c - cases;
    }
}

}  // namespace
