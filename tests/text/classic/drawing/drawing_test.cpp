/*
 * Tests what a text field paints, by reading pixels back. A test places a field, appends text,
 * often changes the field's members directly, repaints and then looks at single pixels, at one
 * sample for each glyph or at the bounds of all ink. The first tests expect fixed values from a
 * font of plain boxes. Most of the later ones use device fonts, whose shapes are not known here,
 * and so compare one painting with another: caret on and off, roomy and tight, large and small.
 */
#include "display/display_list.h"
#include "player/core/input.h"
#include "tests/text/classic/field_test.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/set_text.h"
#include "text/classic/text_bytes.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kBlack = 0, kRed = 0xFF0000, kGrey = 0x555555;

class DrawingTest : public FieldTest {
  protected:
    // A letter for the colour in the middle of each glyph of a line.
    std::string glyphs(int line, int count = 12) {
        const std::map<uint32_t, char> letters{{kWhite, '.'}, {kBlack, '#'}, {kRed, 'r'}, {kGrey, 'g'}};
        std::string text;
        for (int i = 0; i < count; ++i) {
            const auto letter = letters.find(at(5 + 8 * i, 9 + 16 * line));
            text += letter == letters.end() ? '?' : letter->second;
        }
        return text;
    }
    // Takes in anything that is not white, so it needs a white page. The maxima are the last inked
    // pixels, not one past them, and the window is searched up to 120 by 80 pixels even when it is
    // larger. Without ink the result is empty.
    Rect inked() {  // pixels
        Rect all;
        for (int y = 0; y < 80; ++y) {
            for (int x = 0; x < 120; ++x) {
                if (at(x, y) != kWhite) all.includePoint({x, y});
            }
        }
        return all;
    }
    // Members that a test writes directly do not mark the object as changed, so that is done here
    // before painting.
    void repaint() {
        field().displayObject->invalidate();
        paint();
    }
};

TEST_F(DrawingTest, ShowsTheLinesThatFitInTheirColours) {
    TextField& f = place({});
    append(u"ab c\n");
    // Holds for what is appended from now on; the first line stays black.
    f.defaultFormat.color = 0xFF000000 | kRed;
    append(u"d\te\nfff\ngggg");
    paint();
    EXPECT_EQ(glyphs(0), "##.#........");
    // The tab takes the second letter of this line to the fifth cell.
    EXPECT_EQ(glyphs(1), "r...r.......");
    // Three lines fit. The fourth is left out altogether: ink ends in row 45, where the letters of
    // the third line do.
    EXPECT_EQ(inked(), (Rect{2, 37, 4, 45}));
    setScroll(f, 1);
    repaint();
    // One line further down, the third line seen is the one that was hidden.
    EXPECT_EQ(glyphs(2), "rrrr........");
    f.setFlag(TextField::kPassword, true);
    // A password shows a letter for each character, the tab included, so the widths measured
    // before no longer hold.
    f.invalidateMetrics();
    repaint();
    EXPECT_EQ(glyphs(0), "rrr.........");
    EXPECT_EQ(player->displayList.objectUnderPoint({80, 50}), f.displayObject);
    EXPECT_NE(player->displayList.objectUnderPoint({90, 50}), f.displayObject);
}

TEST_F(DrawingTest, TextIsCutOffAtItsAreaButTheBoxIsNot) {
    TextField& f = place({.flags = TextField::kUseOutlines, .height = 12});
    append(u"abcdefghijklmnop");
    setHScroll(f, 60);
    repaint();
    // A letter's ink goes from row 4 to 13. In a field 12 pixels high it is cut after row 9, and
    // on the right after column 81.
    EXPECT_EQ(inked(), (Rect{2, 81, 4, 9}));
    EXPECT_EQ(at(4, 6), kBlack);
    // Unscrolled, this column is within the first letter, where glyphs() takes its sample.
    EXPECT_EQ(at(5, 6), kWhite);
    f.flags |= TextField::kBackground | TextField::kBorder;
    f.backgroundColor = 0xFF000000 | kRed;
    repaint();
    // Just right of the text's area, where letters were cut off but the background goes on.
    EXPECT_EQ(at(82, 6), kRed);
    EXPECT_EQ(at(4, 6), kBlack);
    EXPECT_NE(at(40, 0), kRed);
}

TEST_F(DrawingTest, AMaskIsTheLettersWithoutTheirBox) {
    TextField& f = place({.flags = TextField::kUseOutlines | TextField::kBorder | TextField::kBackground,
                          .more = "#box red 120 80 FF0000\n#place red - 2\n"});
    f.defaultFormat.styleFlags |= TextFormatRecord::kUnderline;
    append(u"ab c");
    // The red box lies at depth 2, so it is now seen only through the letters.
    f.displayObject->setClipDepth(2);
    // The box looks different as well, so it has to be painted anew too.
    player->child(2)->invalidate();
    repaint();
    EXPECT_EQ(glyphs(0), "rr.r........");
    // The height of the letters alone. The underline, near row 16, would add to it as would the
    // box.
    EXPECT_EQ(inked().height(), 9);
}

TEST_F(DrawingTest, SelectionCaretUnderlineAndBullet) {
    TextField& f = place({.flags = TextField::kUseOutlines | TextField::kBorder});
    append(u"ab cd");
    // Selected backwards: the range is still that of characters 1 to 3, "b c".
    f.selectionStart = 4;
    f.selectionEnd = 1;
    repaint();
    // Selected letters turn white, and the blank between them shows the colour of the selection:
    // grey without the focus, black with it.
    EXPECT_EQ(glyphs(0, 6), "#.g.#.");
    player->input.focus.object = f.displayObject;
    repaint();
    EXPECT_EQ(glyphs(0, 6), "#.#.#.");

    f.selectionStart = f.selectionEnd = 3;
    f.caretOn = true;
    repaint();
    // Position 3 is at 2 + 3 * 8 = 26. Row 16 is below the letters, so what is seen there is the
    // caret.
    EXPECT_NE(at(26, 16), kWhite);
    f.overwriteMode = true;
    repaint();
    // The caret is now a block, seen in the cell of the blank, which makes five black cells of "ab
    // cd".
    EXPECT_EQ(glyphs(0, 6), "#####.");
    f.overwriteMode = false;
    f.setFlag(TextField::kReadOnly, true);
    repaint();
    // The caret is still switched on, but a field that cannot be edited does not show it.
    EXPECT_EQ(at(26, 16), kWhite);

    f.defaultFormat.styleFlags |= TextFormatRecord::kUnderline;
    append(u"e\n");
    f.defaultParagraphFormat.bullet = true;
    append(u"x");
    paint();
    // In the cell of the new e, which is underlined. The d before it, at column 40, was appended
    // earlier and is not.
    EXPECT_NE(at(49, 16), kWhite);
    EXPECT_EQ(at(40, 16), kWhite);
    // The bullet, then the letter in the same row. Both are indented, so the place of an ordinary
    // first letter stays white.
    EXPECT_EQ(at(22, 25), kBlack);
    EXPECT_EQ(at(40, 25), kBlack);
    EXPECT_EQ(at(5, 25), kWhite);
}

TEST_F(DrawingTest, SelectedTextIsSeenOnAnyGround) {
    // `seen` has the letters a, b and c, of which b is selected, and then an empty cell with the
    // field's background. That is '?' for 0x101010, which glyphs() has no letter for.
    const struct {
        uint32_t background, letters;
        bool hasFocus;
        const char* seen;
    } cases[] = {
        {kWhite, kBlack, true, "#.#."}, {kBlack, kWhite, true, ".#.#"},  {0x101010, kRed, true, "r#r?"},
        {kGrey, kWhite, false, ".g.g"}, {kWhite, kBlack, false, "#.#."}, {kBlack, kWhite, false, "...#"},
    };
    for (const auto& c : cases) {
        TextField& f = place({.flags = TextField::kUseOutlines | TextField::kBorder});
        f.backgroundColor = 0xFF000000 | c.background;
        f.defaultFormat.color = 0xFF000000 | c.letters;
        f.defaultFormat.styleFlags |= TextFormatRecord::kUnderline;
        append(u"abc");
        f.selectionStart = 1;
        f.selectionEnd = 2;
        if (c.hasFocus) player->input.focus.object = f.displayObject;
        repaint();
        EXPECT_EQ(glyphs(0, 4), c.seen) << &c - cases;
        // The last column of the selected cell, right of the letter's ink.
        const uint32_t ground = at(2 + 8 + 7, 9);
        EXPECT_NE(ground, c.background) << &c - cases;
        EXPECT_NE(ground, at(5 + 8, 9)) << &c - cases;
        // Below the letter in the same cell: the underline has to change colour along with it, or
        // it could vanish in the selection.
        EXPECT_EQ(at(2 + 8 + 4, 16), at(5 + 8, 9)) << "its underline, " << &c - cases;
    }
}

// Without a background of its own, whatever colour it has and whatever lies below it.
TEST_F(DrawingTest, SelectedTextIsSeenOnAnyPage) {
    // Compares the channel that differs most. The least step between the greys in use, 0x55
    // against black, is 85 and passes; 0xCC against white is 51 and does not.
    const auto differ = [](uint32_t a, uint32_t b) {
        constexpr int kLeast = 80;
        int most = 0;
        for (const int shift : {0, 8, 16})
            most = std::max(most, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
        return most >= kLeast;
    };
    for (const auto& [page, tag] :
         {std::pair(kWhite, "FF FF FF"), {kBlack, "00 00 00"}, {kGrey, "55 55 55"}}) {
        for (const uint32_t letters : {kWhite, kBlack, kGrey, kRed, 0xFF9900u, 0xCCCCCCu}) {
            for (const bool hasFocus : {true, false}) {
                TextField& f =
                    place({.flags = TextField::kUseOutlines, .more = std::string("#tag 9 ") + tag + "\n"});
                f.defaultFormat.color = 0xFF000000 | letters;
                append(u"a   b");
                // Covers the a and one blank, so the selection ends at 2 + 2 * 8 = 18.
                f.selectionEnd = 2;
                if (hasFocus) player->input.focus.object = f.displayObject;
                repaint();
                // Samples of the selected letter, of the selected blank and of the first column
                // after the selection, where a frame would be.
                const uint32_t letter = at(5, 9), ground = at(13, 9), frame = at(18, 9);
                EXPECT_TRUE(differ(letter, ground)) << std::hex << page << " " << letters << hasFocus;
                // One of the two is enough: a ground close to the page's colour needs a frame that
                // stands out.
                EXPECT_TRUE(differ(ground, page) || differ(frame, page))
                    << std::hex << page << " " << letters;
                // Three pixels after the selection the page is as it was, so a frame stays narrow.
                EXPECT_EQ(at(21, 9), page);
            }
        }
    }
}

TEST_F(DrawingTest, SelectedWhiteTextIsSeenBehindAColouredLetter) {
    TextField& f = place({.flags = TextField::kUseOutlines, .more = "#tag 9 00 00 00\n"});
    for (const uint32_t letter : {kRed, kWhite, kWhite}) {
        f.defaultFormat.color = 0xFF000000 | letter;
        append(u"a");
    }
    f.selectionEnd = 3;
    repaint();
    // One ground serves the whole selection. It is white here, so the white letters have to turn
    // grey, and the red one before them does too.
    EXPECT_EQ(glyphs(0, 3), "ggg");
    EXPECT_EQ(at(2 + 8 + 7, 9), kWhite);
}

TEST_F(DrawingTest, TheCaretStaysInSightWhileBlanksAreTyped) {
    for (const int32_t align : {ParagraphFormat::kLeft, ParagraphFormat::kRight}) {
        for (const uint32_t flags : {0, int{TextField::kUseOutlines}, int{TextField::kWordWrap}}) {
            TextField& f = place({.flags = flags | TextField::kMultiline, .width = 60});
            f.defaultParagraphFormat.align = align;
            append(u"full line");
            player->input.focus.object = f.displayObject;
            // Paints the same state with and without the caret. Comparing the two finds it
            // wherever it stands, with no need to know its position.
            const auto rowOfPixels = [&](bool caretOn) {
                f.caretOn = caretOn;
                repaint();
                std::vector<uint32_t> row;
                for (int x = 0; x < 60; ++x) row.push_back(at(x, 8));
                return row;
            };
            // The blank is added after the check, so the first round looks at the text as it is,
            // the last at 19 blanks.
            for (int blanks = 0; blanks < 20; ++blanks, append(u" ")) {
                f.selectionStart = f.selectionEnd = f.textLength();
                // The selection has been written directly, so the scrolling is asked for here.
                scrollToCaret(f);
                EXPECT_NE(rowOfPixels(true), rowOfPixels(false)) << align << ' ' << flags << ' ' << blanks;
            }
        }
    }
}

// Where the line goes on beyond it, nothing is seen outside the text's area.
TEST_F(DrawingTest, TheCaretIsSeenAtTheEdgeInWindowsOfEverySize) {
    for (const double scale : {0.5, 0.67, 0.75, 0.9, 1.0, 2.0}) {
        TextField& f = place({.flags = 0, .width = 60});
        append(u"is longer than its field is wide");
        player->input.focus.object = f.displayObject;
        player->resize(int32_t(120 * scale), int32_t(80 * scale));
        const auto rowOfPixels = [&](bool caretOn) {
            f.caretOn = caretOn;
            repaint();
            std::vector<uint32_t> row;
            // The field is 60 pixels wide and row 3 lies within its first line. Both grow with the
            // window: at 0.5 this reads 30 pixels of row 1.
            for (int x = 0; x < int(60 * scale); ++x) row.push_back(at(x, int(3 * scale)));
            return row;
        };
        // Goes one past the last letter, as the caret can stand behind the text.
        for (int32_t i = 0; i <= f.textLength(); ++i) {
            setSelection(f, i, i);
            EXPECT_NE(rowOfPixels(true), rowOfPixels(false)) << scale << ' ' << i;
        }
    }
}

TEST_F(DrawingTest, DeviceFontsAreLaidOutInPixelsAndCannotTurn) {
    for (int version : {7, 8}) {
        TextField& f = place({.version = version, .flags = TextField::kBorder});
        append(u"H\tH");
        paint();
        EXPECT_EQ(f.textRect, (Rect{2, 82, 2, 50}));
        // 240 twips are 12 pixels while nothing is scaled.
        EXPECT_EQ(scaleToDevice(f, 240), 12);
        EXPECT_EQ(inked(), (Rect{0, 84, 0, 52}));

        // Now ink means letters alone, and their extent can be compared with the measured width.
        f.flags &= ~(TextField::kBorder | TextField::kBackground);
        repaint();
        Rect text = inked();
        EXPECT_NEAR(text.xmax, 2 + getTextWidth(f), 2);
        // 400 twips are 20 pixels, by which the ink has to move without changing its shape.
        f.displayObject->matrix.tx = 400;
        repaint();
        text.offset(20, 0);
        EXPECT_EQ(inked(), text);
        // Lines are measured from the field's own corner, so its place does not matter.
        EXPECT_EQ(getLineMetrics(f, 0)->x, 2);

        f.displayObject->setTransformProperty(DisplayObject::kRotation, 10);
        repaint();
        EXPECT_TRUE(inked().isEmpty());
    }
}

// Half a pixel beside its corner, and wherever that is.
TEST_F(DrawingTest, LabelsInDeviceFontsMoveWithTheirPanel) {
    for (const int version : {7, 8}) {
        TextField& f = place({.version = version, .flags = 0, .width = 30, .height = 20});
        append(u"H");
        const auto inPanel = [&](int32_t x, int32_t y) {
            // Half a pixel is added to each whole position, so the rounding is put to the same
            // test each time. The ink is then shifted back for comparison.
            f.displayObject->matrix.tx = x * kTwipsPerPixel + kTwipsPerPixel / 2;
            f.displayObject->matrix.ty = y * kTwipsPerPixel + kTwipsPerPixel / 2;
            repaint();
            Rect text = inked();
            text.offset(-x, -y);
            return text;
        };
        const Rect first = inPanel(0, 0);
        // Otherwise empty rectangles would equal one another below and the test would pass without
        // any letter.
        EXPECT_FALSE(first.isEmpty());
        // The places are 1, 1 then 2, 3 and 3, 5, so that mixing up the two directions would show.
        for (int step = 1; step < 4; ++step) EXPECT_EQ(inPanel(step, 2 * step - 1), first) << version;
    }
}

// Higher than the font says that its letters go.
TEST_F(DrawingTest, CapitalsKeepTheirAccentsInTheFirstLine) {
    for (const int version : {5, 8}) {
        TextField& f = place({.version = version, .flags = TextField::kMultiline, .height = 79});
        f.displayObject->matrix.ty = 300;
        f.defaultFormat.init("_sans", -600, 0, 0xFF000000, version);
        // On the second line the accent has room above it, which gives the height to compare with.
        // Before version 6 text is in single bytes, later in UTF-8.
        setText(f, version < 6 ? "\n\xC5" : "\n\u00C5", false);
        repaint();
        const int32_t height = inked().height();
        setText(f, version < 6 ? "\xC5" : "\u00C5", false);
        repaint();
        EXPECT_EQ(inked().height(), height) << version;
        setText(f, "x", false);
        repaint();
        // The field begins at 300 twips, which is row 15. Ink above that can only be an accent
        // that was not wiped away.
        EXPECT_GE(inked().ymin, 15) << "something is left of the accent, " << version;
    }
}

// Some lean over the end of their line or hang below it. What does not fit stays hidden.
TEST_F(DrawingTest, LettersAreWholeAtAllSidesOfATightField) {
    const std::u16string deep = u"\u064A\u064D";  // Arabic, with a vowel sign below
    const std::tuple<std::u16string, uint32_t, ParagraphFormat::Align, int32_t> cases[] = {
        {u"W", TextFormatRecord::kItalic, ParagraphFormat::kRight, 0},
        {u"jf", TextFormatRecord::kItalic, ParagraphFormat::kLeft, 0},
        {deep, TextFormatRecord::kItalic, ParagraphFormat::kRight, 0},
        {deep, 0, ParagraphFormat::kLeft, 0},
        {u"i\u0360", 0, ParagraphFormat::kLeft, 0},  // a tilde that goes on over the next letter
        {u"gy", 0, ParagraphFormat::kLeft, -200}};
    for (const auto& [text, style, align, leading] : cases) {
        // Kept between calls of `draw`, which makes the field this large and then sets the size
        // that just holds the text for the next call.
        Point room{90, 60};
        const auto draw = [&](ParagraphFormat::Align at) {
            TextField& f = place({.flags = 0, .width = room.x, .height = room.y});
            f.displayObject->matrix.tx = f.displayObject->matrix.ty = 300;
            f.defaultFormat.init("_serif", -600, 0, 0xFF000000, 8);
            f.defaultFormat.styleFlags |= style;
            f.defaultParagraphFormat.align = at;
            f.defaultParagraphFormat.leading = leading;
            append(text);
            repaint();
            const Rect ink = inked();
            room = {getTextWidth(f) + 5, getTextHeight(f) / 20 + 4};
            // Emptying the field must wipe away all that the letters painted, even where they lean
            // out of it.
            setText(f, "", false);
            repaint();
            EXPECT_TRUE(inked().isEmpty()) << "something is left of " << text.size() << style;
            return ink;
        };
        // The order counts: the first call draws in 90 by 60 and leaves the tight size that the
        // second one uses.
        const Rect whole = draw(ParagraphFormat::kCenter), tight = draw(align);
        EXPECT_EQ(tight.width(), whole.width()) << text.size() << style;
        EXPECT_EQ(tight.height(), whole.height()) << text.size() << style;
        // Nine pixels too narrow, so the ink must shrink by more than 4. This shows that being
        // whole above is not due to missing clipping.
        room.x -= 9;
        EXPECT_LT(draw(align).width(), whole.width() - 4) << text.size() << style;
    }
}

// Letters do not grow evenly; and what reaches into the gutter is seen, too.
TEST_F(DrawingTest, LabelsThatAreWholeAreSoAtEverySize) {
    // Adds up how dark the whole window is: 255 for a black pixel, 0 for a white one. A letter
    // that is cut off or missing lowers the sum.
    const auto darkness = [&] {
        int64_t sum = 0;
        const RasterTarget& surface = *player->rendering.presentationSurface;
        for (int y = 0; y < surface.height(); ++y)
            for (int x = 0; x < surface.width(); ++x) sum += 255 - (at(x, y) & 255);
        return double(sum);
    };
    const std::u16string_view texts[] = {u"only 19.90", u"Willi Will",
                                         u"\u0418\u0432\u0430\u043D\u043E\u0432\u0430",
                                         u"\u05E9\u05DC\u05D5\u05DD\u05D9\u05DD", u"Ti\u1EBFng Vi\u1EC7t"};
    for (const std::u16string_view text : texts) {
        for (const int size : {11, 14}) {
            for (const int inGutter : {0, 2}) {
                const auto draw = [&](int width) -> TextField& {
                    TextField& f = place({.flags = 0, .width = width, .height = 30});
                    f.displayObject->matrix.tx = 100;
                    f.defaultFormat.init("_sans", -20 * size, 0, 0xFF000000, 8);
                    append(text);
                    repaint();
                    return f;
                };
                // The text and 2 pixels of gutter on either side. With `inGutter` at 2 the field
                // is that much too narrow, and the letters have to reach into the gutter.
                const int tight = getTextWidth(draw(110)) + 4 - inGutter;
                for (const double scale : {1.0, 1.25, 1.5, 2.1}) {
                    const auto draws = [&](int width) {
                        draw(width);
                        player->resize(int32_t(120 * scale), int32_t(80 * scale));
                        repaint();
                        return darkness();
                    };
                    // Measured at the same scale as the tight field, so letters that grow unevenly
                    // do not count as a difference.
                    const double whole = draws(110);
                    EXPECT_NEAR(draws(tight), whole, whole / 50)
                        << codesToBytes(text, 8) << " of " << size << " in " << tight << " at " << scale;
                }
            }
        }
    }
}

// Wherever they are not on the pixels that they are laid out on.
TEST_F(DrawingTest, DeviceLettersStandInTheirWordAlikeInEverySize) {
    for (const int size : {9, 11, 12, 13}) {
        TextField& f = place({.flags = 0, .width = 120});
        f.defaultFormat.init("_sans", -20 * size, 0, 0xFF000000, 8);
        f.defaultFormat.letterSpacing = 60;  // blank columns between all
        append(u"commodi");
        // Finds letters as runs of columns with ink and gives the middle of each, weighted by
        // darkness. Two equally dark columns 10 and 11 give (10.5 + 11.5) / 2 = 11, which at scale
        // 2 is 5.5 in the layout.
        const auto middles = [&](double scale) {  // of the letters, in pixels of the layout
            player->resize(int32_t(120 * scale), int32_t(80 * scale));
            repaint();
            std::vector<double> found;
            double moment = 0, ink = 0;
            for (int x = 0; x < int(120 * scale); ++x) {
                double column = 0;
                for (int y = 0; y < int(30 * scale); ++y) column += 255 - (at(x, y) & 255);
                moment += column * (x + 0.5);
                ink += column;
                // Goes on within a letter and in the blank before the first. A blank column after
                // ink ends the letter, so letters that touch would be counted as one.
                if (column > 0 || ink == 0) continue;
                found.push_back(moment / ink / scale);
                moment = ink = 0;
            }
            return found;
        };
        // At eight times the size, rounding to pixels hardly matters, so this serves as the
        // measure for the others.
        const std::vector<double> exact = middles(8);
        // Stops here if letters have run together, since the lists are compared one by one below.
        ASSERT_EQ(exact.size(), 7u);
        for (const double scale : {0.6, 0.7, 0.8, 0.95, 1.1, 1.375, 2.0}) {
            const std::vector<double> seen = middles(scale);
            ASSERT_EQ(seen.size(), exact.size()) << size << " at " << scale;
            for (size_t i = 0; i < exact.size(); ++i)
                EXPECT_NEAR((seen[i] - exact[i]) * scale, 0, 0.25) << size << " at " << scale << ", " << i;
        }
    }
}

// As tooltips and menus do, step by step.
TEST_F(DrawingTest, WhatHasShrunkAwayIsNotSeen) {
    TextField& f = place({.flags = 0});
    f.defaultFormat.size = -600;
    append(u"Will");
    for (const double percent : {100.0, 1.0, 0.04, 0.0001}) {
        for (const auto side : {DisplayObject::kXScale, DisplayObject::kYScale})
            f.displayObject->setTransformProperty(side, percent);
        repaint();
        // A trace of one column is let pass, since the exact remains of a tiny letter do not
        // matter.
        EXPECT_EQ(inked().width() > 1, percent == 100) << percent;
    }
}

// Else what changes beside the field would rub its border out.
TEST_F(DrawingTest, BordersLieInTheAreaThatIsMarkedAsDrawn) {
    TextField& f = place({.flags = TextField::kBorder, .width = 39, .height = 19});
    // One and a half times the size, so that the edges of the field fall between pixels.
    player->resize(180, 120);
    DisplayObject& object = *f.displayObject;
    for (int32_t offset = 400; offset < 500; offset += 10) {
        object.matrix.tx = object.matrix.ty = offset;
        repaint();
        Rect drawn = object.drawnBounds;
        player->displayList.raster->scaleRectToPixels(&drawn);
        // The part that inked() searches is large enough: the field ends before 1.5 * (24.5 + 39)
        // = 95.25 across and 1.5 * (24.5 + 19) = 65.25 down.
        const Rect ink = inked();  // to the last pixel, where the other ends behind it
        EXPECT_LE(drawn.xmin, ink.xmin) << offset;
        EXPECT_LE(drawn.ymin, ink.ymin) << offset;
        EXPECT_GT(drawn.xmax, ink.xmax) << offset;
        EXPECT_GT(drawn.ymax, ink.ymax) << offset;
    }
}

}  // namespace
