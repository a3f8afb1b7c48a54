/*
 * Checks TextContent, which keeps a text as lines of cells, each a character with the number of a
 * shared format. Most tests fill a text through fill(), then edit or query it by line and offset
 * or by an index that runs on across the lines. A hard break is a cell of its line, so lengths and
 * indices count it.
 */
#include "text/classic/text_content.h"

#include <gtest/gtest.h>

namespace {

std::vector<TextCell> cellsOf(std::u16string_view text, uint16_t format = 0) {
    std::vector<TextCell> cells;
    for (char16_t code : text) cells.push_back({code, format, 0});
    return cells;
}

void fill(TextContent& content, std::initializer_list<std::u16string_view> lines) {
    // The first format interned gets number 0, which cellsOf() names by default.
    content.internFormat({});
    content.internParagraphFormat({});
    int32_t index = 0;
    for (std::u16string_view line : lines) {
        if (index > 0) content.insertLine(index);
        content.insertCells({index++, 0}, cellsOf(line));
    }
}

TEST(TextContentTest, EditsKeepTheLengthAndTheHardBreaks) {
    TextContent text;
    fill(text, {u"abc\n", u"def"});
    // With true, new cells overwrite: X replaces b, Y replaces c, and Z goes in before the break,
    // which is never overwritten.
    text.insertCells({0, 1}, cellsOf(u"X"), true);
    text.insertCells({0, 2}, cellsOf(u"YZ"), true);  // reaches the break
    text.insertCells({0, 4}, cellsOf(u"!"), true);   // at the break
    text.insertCells({1, 99}, cellsOf(u"g"), true);
    EXPECT_EQ(text.textOfRange(0, 99), u"aXYZ!\ndefg");

    text.splitLine({1, 1});
    text.removeCells({2, 1}, 99);
    text.removeCells({2, 5}, 1);
    EXPECT_EQ(text.lineText(2), u"e");
    text.joinLines(1);
    text.removeLines(0, 0);
    EXPECT_EQ(text.lineText(0), u"de");
    EXPECT_EQ(text.textLength(), 2);
    EXPECT_EQ(text.lineCount(), 1);
}

TEST(TextContentTest, FindsLinesFromEitherEnd) {
    TextContent text;
    fill(text, {u"ab ", u"c\n", u"", u"de\n", u"fgh\n"});
    const TextPosition expected[] = {{0, 0}, {0, 1}, {0, 2}, {1, 0}, {1, 1}, {3, 0}, {3, 1},
                                     {3, 2}, {4, 0}, {4, 1}, {4, 2}, {4, 3}, {5, 0}};
    for (int32_t i = 0; i <= text.textLength(); ++i) {
        EXPECT_EQ(text.findLineOfChar(i), expected[i]) << i;
        EXPECT_EQ(text.charIndexAt(expected[i].line, expected[i].offset), i);
    }
    EXPECT_EQ(text.charIndexAt(3, 50), 7);
    EXPECT_EQ(text.lineOfChar(12), -1);
    text.insertLine(5);
    EXPECT_EQ(text.findLineOfChar(99), (TextPosition{5, 0}));
}

TEST(TextContentTest, Paragraphs) {
    TextContent text;
    fill(text, {u"ab\n", u"c ", u"d\n", u"ef"});
    const struct {
        int32_t index, first, length, end, oldEnd;
    } cases[] = {{0, 0, 3, 2, 2}, {2, 0, 3, 2, 2}, {3, 3, 4, 6, 1},      {6, 3, 4, 6, 1},
                 {7, 7, 2, 9, 9}, {9, 7, 2, 9, 9}, {10, -1, -1, -1, -1}, {-1, -1, -1, -1, -1}};
    for (const auto& c : cases) {
        EXPECT_EQ(text.getFirstCharInParagraph(c.index), c.first) << c.index;
        EXPECT_EQ(text.getParagraphLength(c.index), c.length) << c.index;
        EXPECT_EQ(text.getParagraphEnd(c.index, 10), c.end) << c.index;
        EXPECT_EQ(text.getParagraphEnd(c.index, 9), c.oldEnd) << c.index;
    }
}

TEST(TextContentTest, CopiesAcrossLines) {
    TextContent text;
    fill(text, {u"a\r\n", u"bé"});
    text.insertCells({1, 0}, cellsOf(u"xy", 1));
    EXPECT_EQ(text.lineText(0), u"a\r");
    // The pair \r\n fills indices 1 and 2 but is copied as one separator.
    EXPECT_EQ(text.textOfRange(0, 4, u'\u2029'), u"a\u2029x");
    EXPECT_EQ(text.formatRuns(1, 6), (std::vector<TextRange>{{1, 3}, {3, 5}, {5, 6}}));
    EXPECT_TRUE(text.formatRuns(7, 9).empty());
}

TEST(TextContentTest, FormatsAreEqualByWhatTheyShow) {
    TextContent text;
    TextFormatRecord format;
    format.setTarget("_SELF");
    format.setUrl("a", false);
    EXPECT_EQ(text.internFormat(format), 0);
    // Neither the target's case nor the metrics make a new format, but the URL's case does.
    format.setTarget("_self");
    format.metrics = FontMetrics{1, 2, 1};
    EXPECT_EQ(text.internFormat(format), 0);
    format.setUrl("A", false);
    EXPECT_EQ(text.internFormat(format), 1);
}

TEST(TextContentTest, FormatsThatNoCellNamesAreUsedAgain) {
    TextContent text;
    TextFormatRecord format;
    auto cellIn = [&](uint32_t color) {
        format.color = color;
        return cellsOf(u"x", text.internFormat(format));
    };
    text.insertCells({0, 0}, cellIn(1));
    text.linkStyleSavedCells = cellIn(2);
    // These are more colors than a 16-bit number can tell apart, so numbers must be reused. Cells
    // saved outside the text still hold on to theirs.
    for (uint32_t color = 3; color < 70000; ++color) text.insertCells({0, 1}, cellIn(color), true);
    EXPECT_LE(text.formats.size(), 64);
    EXPECT_EQ(text.formats[text.cellAt(0)->format].color, 1u);
    EXPECT_EQ(text.formats[text.cellAt(1)->format].color, 69999u);
    EXPECT_EQ(text.formats[text.linkStyleSavedCells[0].format].color, 2u);
}

}  // namespace
