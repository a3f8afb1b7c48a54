/*
 * Drives a text field of a running player by keys, mouse and edit commands, and compares its text,
 * caret, scrolling and painted pixels with what a user should see. Most tests call start(), which
 * fills the field and gives it the focus, then send input through press(), type() or click(), and
 * read the result with state(). Others ask the layout functions directly where a letter or the
 * caret stands, and hold that against the mouse or the painted surface. Clicks close in time are
 * counted together, so tests step the clock before a click that has to count as the first.
 */
#include <fontconfig/fontconfig.h>

#include <map>
#include <random>

#include "foundation/key_event.h"
#include "platform/headless/headless.h"
#include "platform/host/clipboard.h"
#include "player/core/input.h"
#include "tests/text/classic/field_test.h"
#include "text/classic/editing/clipboard_text.h"
#include "text/classic/editing/edit_commands.h"
#include "text/classic/editing/restrict_set.h"
#include "text/classic/editing/selection.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/set_text.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_hit_test.h"

namespace {

using Key = KeyEvent;
// Each set contains the one before it. Tests with Hebrew, Thai or emoji text leave kUseOutlines
// out, because the movie's own font has few glyphs and typing drops a letter it lacks.
constexpr uint32_t kSingle = TextField::kUseOutlines, kLines = kSingle | TextField::kMultiline,
                   kWrapped = kLines | TextField::kWordWrap;

class Editing : public FieldTest {
  protected:
    // With the focus, and the caret at the start.
    TextField& start(const std::string& text, uint32_t flags = kWrapped, int version = 8,
                     std::string more = "") {
        TextField& f = place({.version = version, .flags = flags, .more = more});
        setText(f, text, true);
        // Has to come before the focus, which takes the caret from the saved selection.
        f.savedSelectionStart = f.savedSelectionEnd = 0;
        player->setStageFocus(f.displayObject, Player::kFocusByScript);
        return f;
    }
    // One event for a whole character, even if it fills two cells of the field, as an emoji does.
    void type(std::u32string_view characters) {
        for (const char32_t c : characters) player->deliverKeyToFocus({.key = c});
    }
    void press(uint32_t key, bool shift = false, bool ctrl = false) {
        player->deliverKeyToFocus(
            {.key = key, .isSpecialKey = true, .shift = shift, .controlOrCommand = ctrl});
    }
    // The text with "[" at the anchor and "]" at the caret, or "|" for both.
    std::string state() {
        TextField& f = field();
        std::u16string text = codesOf(f.copyCells(0, f.textLength()));
        const int32_t anchor = f.selectionStart, caret = f.selectionEnd;
        text.insert(caret, anchor == caret ? u"|" : u"]");
        // The caret's mark is already in the text and has moved a later anchor by one. With the
        // caret at 1 and the anchor at 4, "abcdef" first becomes "a]bcdef", and "[" then goes in
        // at 5, which gives "a]bcd[ef".
        if (anchor != caret) text.insert(anchor + (anchor > caret), u"[");
        return codesToBytes(text, 8);
    }

    // At the left edge of a character.
    static Point spot(int column, int line = 0) { return {3 + 8 * column, 10 + 16 * line}; }
    void down(Point p) { player->mouseDown(p.x, p.y); }
    void up(Point p) { player->mouseUp(p.x, p.y); }
    void click(Point p) {
        down(p);
        up(p);
    }
};

TEST(RestrictSet, RangesExceptionsAndEscapes) {
    // A few cases are easy to misread. "z-a" runs backwards and leaves just its first letter. A
    // range without a beginning starts at the lowest code, so "-9" takes a blank, and "a-c-e" is
    // "a-c" followed by "-e", which takes "!" too. A second part after "^" takes away from the
    // first, so "a-z^m" lacks m. An empty set refuses the letter.
    const struct {
        const char16_t *text, *allowed, *refused;
    } cases[] = {
        {u"a-z", u"amz", u"A-{"},       {u"^0-9", u"a^\uFFFF", u"059"}, {u"a-z^m", u"ln", u"m^"},
        {u"\\-\\^\\\\", u"-^\\", u"a"}, {u"z-a", u"z", u"amy"},         {u"-9", u" 9", u":"},
        {u"a-c-e", u"!e", u"f"},        {u"a-", u"a", u"-b"},           {u"", u"", u"a"},
    };
    for (const auto& c : cases) {
        const RestrictSet set(c.text);
        // The strings end at a zero code, so that code itself cannot be tried here.
        for (const char16_t* code = c.allowed; *code; ++code) EXPECT_TRUE(set.allows(*code)) << &c - cases;
        for (const char16_t* code = c.refused; *code; ++code) EXPECT_FALSE(set.allows(*code)) << &c - cases;
    }
}

TEST_F(Editing, TypingWrapsAndKeepsTheCaretInView) {
    for (int version : {5, 7, 8, 10}) {
        TextField& f = start("", kWrapped, version);
        type(U"one two three");
        press(Key::kEnter, true);
        type(U"x");
        press(Key::kEnter);
        // lines() puts "|" behind each line but the last. There are four lines, the last one
        // empty, and the field has room for three, so it has to scroll by one to show the caret.
        EXPECT_EQ(lines(), u"one two |three\n|x\n|") << version;
        EXPECT_EQ(f.scroll, 1);
        // Eight are needed for two line breaks, the x and the five letters of "three"; the blank
        // before them stays.
        for (int i = 0; i < 8; ++i) press(Key::kBackspace);
        EXPECT_EQ(lines(), u"one two ") << version;
    }
}

TEST_F(Editing, TypingIsFilteredByFontRestrictAndLength) {
    TextField& f = start("", kLines);
    type(U"a\u00E4");  // the font has no such glyph
    // With the option key held, the letter is not typed.
    player->deliverKeyToFocus({.key = 'a', .option = true});
    setRestrict(f, "a-c");
    // B is taken as b because the set holds that case, and x is dropped. The line break that
    // follows gets through although the set does not name it.
    type(U"Bx");
    press(Key::kEnter);
    f.maxChars = 5;
    // "ab" and the line break fill three of five places, so two of the four letters fit.
    type(U"cccc");
    EXPECT_EQ(state(), "ab\ncc|");
    press(Key::kLeft);
    // Switches to overwriting. The a replaces the c behind the caret, which is possible in a full
    // field; the b then stands at the end, would need a sixth place and is refused.
    press(Key::kInsert);
    type(U"ab");
    EXPECT_EQ(state(), "ab\nca|");

    // A read-only field refuses changes, but its selection still follows the keys.
    start("fixed", kSingle | TextField::kReadOnly);
    type(U"a");
    press(Key::kDelete);
    press(Key::kRight, true);
    EXPECT_EQ(state(), "[f]ixed");
}

TEST_F(Editing, LettersOfTheOtherCaseAreTakenAsTheFieldHasThem) {
    // A letter that is refused is tried in its other case. This also works against an exception:
    // with "^äa" a typed ä becomes Ä. The signs × and ÷ are as far apart in Latin-1 as a capital
    // and its small letter, as are ß and ÿ, but they are no pairs and must not be exchanged.
    const struct {
        const char* allowed;
        std::u32string_view typed;
        const char* text;
        int first = 5;  // version of the movie
    } cases[] = {
        {"A-ZÄÖÜ", U"häöü", "HÄÖÜ|"}, {"a-zäöü", U"HÄÖÜ", "häöü|"}, {"^äa", U"äaÄAß", "ÄAÄAß|"},
        {"×ß", U"÷ÿ×ß", "×ß|"},       {"÷", U"×÷", "÷|"},           {"А-Я", U"да", "ДА|", 6},
        {"Α-Ω", U"αω", "ΑΩ|", 6},     {"Ÿ", U"ÿ", "Ÿ|", 6},
    };
    for (int version : {5, 6, 10}) {
        for (const auto& c : cases) {
            if (version < c.first) continue;
            TextField& f = start("", TextField::kMultiline, version);
            setRestrict(f, utf8ToBytes(c.allowed, version));
            type(c.typed);
            // The "|" is a fixed ending here and does not show the caret, as it does in state().
            EXPECT_EQ(bytesToUtf8(getText(f, 0, f.textLength(), u'\n'), version) + '|', c.text) << version;
        }
    }
}

TEST_F(Editing, TheCaretStandsBeforeOrBehindWhatBelongsTogether) {
    const struct {
        // An empty afterBackspace means that the whole letter goes. Of an e with an accent, which
        // is two codes, just the accent goes.
        const char *letter, *afterBackspace = "";
    } cases[] = {{"\U0001F44D\U0001F3FD"},                        // with a skin colour
                 {"\U0001F1E9\U0001F1EA"},                        // a flag
                 {"\U0001F468\u200D\U0001F469\u200D\U0001F467"},  // a family
                 {"\u2764\uFE0F"},
                 {"1\uFE0F\u20E3"},
                 {"e\u0301", "e"}};
    for (const auto& [letter, afterBackspace] : cases) {
        const std::string text = std::string("a") + letter + letter + "b";
        start(text, 0);
        press(Key::kRight);
        // The first press passes the a, the second the whole first letter, however many codes it
        // has.
        press(Key::kRight);
        EXPECT_EQ(state(), std::string("a") + letter + "|" + letter + "b");
        press(Key::kRight, true);
        EXPECT_EQ(state(), std::string("a") + letter + "[" + letter + "]b");
        // With a selection, the first press just drops it and leaves the caret at its left end. It
        // takes the second one to get before the first letter.
        press(Key::kLeft);
        press(Key::kLeft);
        // Unlike Backspace, Delete takes the whole letter, also the e together with its accent.
        press(Key::kDelete);
        EXPECT_EQ(state(), std::string("a|") + letter + "b");
        press(Key::kRight);
        press(Key::kBackspace);
        EXPECT_EQ(state(), std::string("a") + afterBackspace + "|b");
    }
}

// As each of its letters is typed by itself, there is a place before and behind it, also for the mouse.
TEST_F(Editing, TheCaretStandsBetweenThaiAndLaoLetters) {
    const std::u16string_view texts[][4] = {{u"ไ", u"ที่", u"า", u"กำ"}, {u"ໂ", u"ຫຼ", u"າ", u"ກຳ"}};
    for (const auto& letters : texts) {
        std::u16string text;
        // Offsets between the letters, summed up from their lengths. The second Thai letter is a
        // consonant with two marks, so the first places are 0, 1 and 4, and the caret must not
        // stop at 2 or 3.
        std::vector<int32_t> places = {0};
        for (const std::u16string_view letter : letters) {
            text += letter;
            places.push_back(int32_t(text.size()));
        }
        TextField& f = place({.flags = 0, .width = 400});
        append(text);
        player->setStageFocus(f.displayObject, Player::kFocusByScript);
        setSelection(f, 0, 0);
        std::vector<int32_t> found = {0};
        for (size_t i = 0; i < std::size(letters); ++i) {
            press(Key::kRight);
            found.push_back(f.selectionEnd);
            const double left = getCharX(f, 0, places[i]), right = getCharX(f, 0, places[i + 1]);
            // A fifth of the way into a letter the place before it is nearer, at four fifths the
            // one behind it.
            EXPECT_EQ(caretPositionAt(f, {float(left * 0.8 + right * 0.2), 10}).offset, places[i]);
            EXPECT_EQ(caretPositionAt(f, {float(left * 0.2 + right * 0.8), 10}).offset, places[i + 1]);
        }
        EXPECT_EQ(found, places);
    }
}

// Installed fonts are listed once in a process.
const bool hasEmoji = FcConfigAppFontAddFile(
    nullptr, reinterpret_cast<const FcChar8*>("/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf"));

// The parts of an emoji are wider than what they join to.
TEST_F(Editing, TheMouseFindsLettersBehindJoinedEmoji) {
    ASSERT_TRUE(hasEmoji);
    TextField& f = place({.flags = 0, .width = 400});
    append(u"\U0001F468\u200D\U0001F469\u200D\U0001F467ab");
    // The last two cells are a and b, so this finds the a without counting the codes of the emoji.
    const int32_t a = f.textLength() - 2;
    const double left = getCharX(f, 0, a), right = getCharX(f, 0, a + 1);
    EXPECT_EQ(caretPositionAt(f, {float(left * 0.8 + right * 0.2), 10}).offset, a);
    EXPECT_EQ(caretPositionAt(f, {float(left * 0.2 + right * 0.8), 10}).offset, a + 1);
    EXPECT_EQ(getCharIndexAtPoint(f, (left + right) / 2, 10), a);
}

TEST_F(Editing, SurrogatePairsStayWhole) {
    TextField& f = start("", 0);
    f.maxChars = 5;
    // Each takes two places, so after two of them one place is free. The third is refused as a
    // whole; half of it would be a broken character.
    type(U"\U0001F600\U0001F601\U0001F602");
    press(Key::kLeft);
    EXPECT_EQ(state(), "\U0001F600|\U0001F601");
    press(Key::kBackspace);
    EXPECT_EQ(state(), "|\U0001F601");
    press(Key::kDelete);
    EXPECT_EQ(state(), "|");
    press(Key::kInsert);
    // Overwriting is still on from the key above. The flag is made of two pairs, so with the b it
    // fills the five places exactly.
    for (const char32_t* emoji : {U"\U0001F600b", U"\U0001F1E9\U0001F1EAb"}) {
        // Clears what the round before has left, which is "ab". In the first round the field is
        // empty already.
        setSelection(f, 0, 2);
        press(Key::kDelete);
        type(emoji);
        setSelection(f, 0, 0);
        // One typed letter has to replace the two cells of the emoji, and all four of the flag.
        type(U"a");  // over it
        EXPECT_EQ(state(), "a|b");
    }
}

TEST_F(Editing, Commands) {
    // A movement plus 1 is the same movement with the anchor kept. Without it, a selection is
    // dropped towards the side of the movement: from {4, 1} left goes to 1 and right to 4. Moving
    // up in the first line leads to the start of the text. Deleting the next word stops before the
    // line break, while deleting the previous word from a paragraph's start goes back across the
    // break and takes "cd" with it.
    const struct {
        int anchor, caret, command;
        const char* after;
    } cases[] = {
        {4, 1, kMoveLeft, "a|b cd\nef-gh\ni"},
        {4, 1, kMoveRight, "ab c|d\nef-gh\ni"},
        {0, 0, kMoveLeft + 1, "|ab cd\nef-gh\ni"},
        {4, 4, kMoveDown + 1, "ab c[d\nef-g]h\ni"},
        {10, 10, kMoveDown, "ab cd\nef-gh\ni|"},
        {12, 12, kMoveUp, "ab cd\n|ef-gh\ni"},
        {2, 2, kMoveUp, "|ab cd\nef-gh\ni"},
        {2, 2, kWordRight, "ab cd|\nef-gh\ni"},
        {6, 6, kWordRight + 1, "ab cd\n[ef]-gh\ni"},
        {9, 9, kWordLeft + 1, "ab cd\n]ef-[gh\ni"},
        {7, 7, kLineStart, "ab cd\n|ef-gh\ni"},
        {7, 7, kLineEnd + 1, "ab cd\ne[f-gh]\ni"},
        {7, 7, kParagraphEnd, "ab cd\nef-gh|\ni"},
        {7, 8, kParagraphStart + 1, "ab cd\n[ef]-gh\ni"},
        {7, 8, kTextStart + 1, "[ab cd\nef]-gh\ni"},
        {7, 7, kTextEnd, "ab cd\nef-gh\ni|"},
        {7, 7, kSelectAll, "[ab cd\nef-gh\ni]"},
        {5, 5, kDelete, "ab cd|ef-gh\ni"},
        {7, 1, kBackspace, "a|f-gh\ni"},
        {1, 1, kClear, "a|b cd\nef-gh\ni"},
        {6, 6, kDeleteNextWord, "ab cd\n|-gh\ni"},
        {3, 3, kDeleteNextWord, "ab |\nef-gh\ni"},
        {6, 6, kDeletePreviousWord, "ab |ef-gh\ni"},
        {1, 2, kTypeSpace, "a | cd\nef-gh\ni"},
        {1, 1, 41, "a|b cd\nef-gh\ni"},
    };
    for (const auto& c : cases) {
        TextField& f = start("ab cd\nef-gh\ni", kWrapped, 10);
        setSelection(f, c.anchor, c.caret);
        // The result tells whether the command is known, not whether it has changed something:
        // kClear without a selection changes nothing and gives true, 41 is unknown and gives
        // false.
        EXPECT_EQ(doEditCommand(f, c.command), c.command <= 40);
        EXPECT_EQ(state(), c.after) << c.command;
    }
}

// A wrapped line ends before its blank; what has none, behind its last letter.
TEST_F(Editing, TheCaretStaysInItsWrappedLine) {
    // "abcdefghijklmnop" breaks after 11 letters. Offset 11 already belongs to the second line, so
    // the end of the first is offset 10, before the k. From there one move to the right gives 11,
    // and a typed blank goes in between j and k. With "one two three" the end is 7, before the
    // blank at which the line breaks.
    const struct {
        const char* text;
        int caret;
        std::vector<int> commands;
        const char* after;
    } cases[] = {
        {"one two three", 1, {kLineEnd}, "one two| three"},
        {"one two three", 1, {kLineEnd, kTypeSpace}, "one two | three"},
        {"one two three", 13, {kMoveUp}, "one t|wo three"},
        {"longer one abc abcdefghij", 8, {kMoveDown}, "longer one abc| abcdefghij"},
        {"a to longwords", 13, {kMoveUp}, "a to| longwords"},
        {"abcdefghijklmnop", 3, {kLineEnd, kMoveDown}, "abcdefghijklmnop|"},
        {"abcdefghijklmnop", 3, {kLineEnd, kLineStart}, "|abcdefghijklmnop"},
        {"abcdefghijklmnop", 3, {kLineEnd, kMoveRight}, "abcdefghijk|lmnop"},
        {"abcdefghijklmnop", 3, {kLineEnd, kTypeSpace}, "abcdefghij |klmnop"},
    };
    for (const auto& c : cases) {
        TextField& f = start(c.text, kWrapped, 10);
        setSelection(f, c.caret, c.caret);
        for (const int command : c.commands) doEditCommand(f, command);
        EXPECT_EQ(state(), c.after) << &c - cases;
    }
    start("one two three", kWrapped, 10);
    // This lies to the right of the line's text, and has to give the same place as kLineEnd.
    click(spot(9));
    EXPECT_EQ(state(), "one two| three");
    start("abcdefghijklmnop", kWrapped, 10);
    // The nearest place is the one behind the tenth letter. The End key then has nowhere further
    // to go in this line.
    click({81, 10});
    EXPECT_EQ(caretPosition(field()), (TextPosition{0, 10}));
    press(Key::kEnd);
    EXPECT_EQ(caretPosition(field()), (TextPosition{0, 10}));
}

TEST_F(Editing, MovementsGoWhereTheUserSeesThem) {
    // Mixes blanks, line breaks, a word too long for a line, and characters of three and four
    // bytes in UTF-8, so that lines break in many ways.
    constexpr const char* kUnits[] = {"a",  "word ",        "longer-words ", "\n",
                                      "  ", "\xE4\xB8\x80", "1234567",       "\xF0\x9F\x98\x82"};
    // Starts from its fixed default seed, so a failure comes back in the next run with the same
    // text and steps.
    std::minstd_rand random;
    for (int round = 0; round < 200; ++round) {
        std::string text;
        for (int n = 0; n < 25; ++n) text += kUnits[random() % std::size(kUnits)];
        TextField& f = start(text, TextField::kMultiline | TextField::kWordWrap, 6 + round % 5);
        // Can be taken once for the round, as the steps move the caret but do not change the text.
        const int32_t last = f.lineCount() - 1;
        for (int step = 0; step < 60; ++step) {
            const int32_t line = caretPosition(f).line;
            switch (random() % 5) {
                case 0:
                    moveToLineEnd(f, false, false);
                    EXPECT_EQ(caretPosition(f).line, line);
                    break;
                case 1:
                    moveToLineStart(f, false, false);
                    EXPECT_EQ(caretPosition(f), (TextPosition{line, 0}));
                    break;
                case 2:
                    moveDown(f, false, false);
                    // From the last line there is no way down, so the caret must stay in it.
                    EXPECT_EQ(caretPosition(f).line, std::min(line + 1, last)) << text << "|" << step;
                    break;
                case 3:
                    moveUp(f, false, false);
                    EXPECT_EQ(caretPosition(f).line, std::max(line - 1, 0));
                    break;
                case 4:
                    setSelection(f, 0, 0);
                    // Gets to a random place by single moves, so that the caret starts from where
                    // a user could bring it. The text has at least 25 characters, so the division
                    // is by more than zero.
                    for (int n = random() % f.textLength(); n > 0; --n) moveRight(f, false, false);
                    break;
            }
        }
    }
}

TEST_F(Editing, PagesAndFarMovesOfOlderMovies) {
    TextField& f = start("a\nb\nc\nd\ne\nf\ng\nh");
    press(Key::kPageDown);
    EXPECT_EQ(std::pair(f.scroll, f.selectionEnd), std::pair(3, 6));
    // With the control key the page stays, and the caret goes to the end of its last line, behind
    // the f at 11.
    press(Key::kPageDown, false, true);
    EXPECT_EQ(std::pair(f.scroll, f.selectionEnd), std::pair(3, 11));
    press(Key::kEnd, false, true);
    EXPECT_EQ(std::pair(f.scroll, f.selectionEnd), std::pair(5, 15));
    // The caret goes up by three lines and keeps its column, from behind the h to behind the e.
    // The anchor stays at 15, so it is shown behind the caret.
    press(Key::kPageUp, true);
    EXPECT_EQ(f.scroll, 2);
    EXPECT_EQ(state(), "a\nb\nc\nd\ne]\nf\ng\nh[");
}

TEST_F(Editing, TheClipboardNeverGetsAPassword) {
    // Empties the clipboard, or the menu below would offer to paste as well.
    host::offerClipboard({}, nullptr);
    start("a\nb");
    EXPECT_EQ(player->editMenuState(), kMaySelectAll);
    press(Key::kSelectAllCommand);
    press(Key::kCutCommand);
    EXPECT_EQ(state(), "|");
    EXPECT_EQ(getClipboardText(), "a\nb");

    for (int version : {9, 10}) {
        setClipboardText("x\r\ny");
        start("secret", kSingle | TextField::kPassword, version);
        press(Key::kSelectAllCommand);
        // Cutting and copying are not offered although everything is selected.
        EXPECT_EQ(player->editMenuState(), kMaySelectAll | kMayClear | kMayPaste);
        press(Key::kCopyCommand);
        press(Key::kCutCommand);
        EXPECT_EQ(state(), "[secret]");
        // Shows that the clipboard still holds the old text, as "secret" would come out here
        // otherwise. The field has a single line, so the line break is dropped from "x\r\ny".
        press(Key::kPasteCommand);
        EXPECT_EQ(state(), "xy|");
    }
}

TEST_F(Editing, OldMoviesHoldBytesButTheClipboardUnicode) {
    TextField& f = start("", 0, 5);
    type(U"\u20AC");
    ASSERT_EQ(f.textLength(), 1);
    // The euro sign is one byte in this version, 0x80 as in Windows-1252. Copied as it is, it
    // would reach other programs as a control character.
    EXPECT_EQ(f.cellAt(0)->code, 0x80);
    press(Key::kSelectAllCommand);
    press(Key::kCopyCommand);
    EXPECT_EQ(getClipboardText(), "\u20AC");
}

TEST_F(Editing, TextBesideAPictureIsAsLargeAsTheTextAround) {
    for (int version : {8, 9}) {
        TextField& f = start("a<img src='none'>b<img src='none'>", kSingle | TextField::kHtml, version);
        for (int caret = 0; caret <= 4; ++caret) {
            // Every place is reached from 0, so the format is found anew and not left over from
            // the place before.
            setSelection(f, 0, 0);
            setSelection(f, caret, caret);
            // In twips, so 16 pixels. The markup must be empty, or typed letters would take over
            // the picture.
            EXPECT_EQ(f.defaultFormat.height(), 320) << caret;
            EXPECT_EQ(f.defaultFormat.imageMarkup, "") << caret;
        }
    }
}

TEST_F(Editing, TypingGoesOnInTheFormatAtTheCaret) {
    for (int version : {8, 9}) {
        TextField& f = start("<font color='#FF0000'>a</font>b", kSingle | TextField::kHtml, version);
        press(Key::kRight);
        const std::string same = *getHtmlTextProperty(f);
        setText(f, same, true);  // must not take the font away
        type(U"x");
        ASSERT_EQ(state(), "ax|b");
        // From version 9 on the new letter takes the red of the letter before it; in version 8 it
        // is black. The state above shows that setting the same text has not moved the caret.
        EXPECT_EQ(f.formats[f.cellAt(1)->format].color, version == 9 ? 0xFFFF0000 : 0xFF000000);
    }
}

TEST_F(Editing, ClicksAndDragsSelect) {
    start("one two three\nfour", kWrapped, 10);
    // x is 15, past the middle of the n, so the anchor is at 2, behind it.
    down({spot(1).x + 4, spot(1).y});  // nearer to the next one
    // The second line begins at 8 with "three", so its column 2 is offset 10. Letting the button
    // go elsewhere does not change that.
    player->mouseMove(spot(2, 1).x, spot(2, 1).y);
    up(spot(9, 2));
    EXPECT_EQ(state(), "on[e two th]ree\nfour");
    click(spot(9, 2));
    EXPECT_EQ(state(), "one two three\nfour|");

    // One click sets the caret, the second takes the word, the third the whole paragraph over both
    // of its lines, and a fourth changes nothing.
    const char* const byClicks[] = {"one t|wo three\nfour", "one [two] three\nfour", "[one two three]\nfour",
                                    "[one two three]\nfour"};
    for (const char* expected : byClicks) {
        click(spot(5));
        EXPECT_EQ(state(), expected);
    }
    player->contextClick(spot(1).x, spot(1).y);
    EXPECT_EQ(state(), byClicks[3]);
    // Long enough for the next click to count as the first again.
    host::step(600);
    click(spot(5));
    EXPECT_EQ(state(), byClicks[0]);
}

// Which are not just where they are laid out, as letters do not grow evenly.
TEST_F(Editing, CaretSelectionAndClicksGoByTheShownLettersInEverySize) {
    const std::u16string texts[] = {
        u"im\timmed w", u"\u05D5\u05D9\u05D5\u05DF \u05D5\u05D6\u05D5 \u05D9\u05D5\u05D6\u05D2 im",
        u"if \u05D5\u05D9\u05D4\u05D5\u05DF \u05D5\u05D6\u05D9\u05D5\u05D6\u05D2"};
    for (const std::u16string& text : texts) {
        for (const double scale : {0.7, 1.0, 1.37, 2.0, 3.0}) {
            TextField& f = place({.flags = 0, .width = 120});
            f.defaultFormat.size = -260;
            f.defaultFormat.letterSpacing = 20;
            append(text);
            player->input.focus.object = f.displayObject;
            player->resize(int32_t(120 * scale), int32_t(80 * scale));
            // Sets the selection and the caret's blinking state directly, so that the picture does
            // not depend on the clock. Fields written this way do not cause a repaint, hence
            // invalidate().
            const auto paintSelected = [&](int32_t from, int32_t to, bool caretOn) {
                f.selectionStart = from;
                f.selectionEnd = to;
                f.caretOn = caretOn;
                f.displayObject->invalidate();
                paint();
            };
            // Looks along one row that lies above the letters, so that black can come just from
            // the selection's ground or from the caret. Its columns are those of the window, with
            // xmax included.
            const auto blackColumns = [&](int32_t from, int32_t to) {  // above the letters
                paintSelected(from, to, true);
                Rect black;
                for (int x = 0; x < int(120 * scale); ++x)
                    if (at(x, int(std::lround(2 * scale))) == 0) black.includePoint({x, 0});
                return black;
            };
            // Light grey from smoothed edges still counts as blank; a column is inked from half
            // dark on.
            const auto isBlank = [&](int32_t x) {
                for (int y = 0; y < int(20 * scale); ++y)
                    if ((at(x, y) & 255) < 128) return false;
                return true;
            };
            // The mouse is in pixels of the scaled window, so the point has to be brought into the
            // field's own coordinates first.
            const auto placeAt = [&](int32_t x) {
                return caretPositionAt(f, pointInField(f, {x, int32_t(10 * scale)})).offset;
            };
            for (int32_t offset = 0; offset < f.textLength(); ++offset) {
                SCOPED_TRACE(testing::Message()
                             << "text " << &text - texts << " at " << offset << ", scale " << scale);
                const std::optional<SeenPart> reordered = reorderedLetter(f, 0, offset);
                // Without a result the letter was not reordered and runs to the right.
                const bool runsLeft = reordered && reordered->runsLeft;
                const Rect ground = blackColumns(offset, offset + 1);
                // The caret behind a letter stands on its left side if it runs left. For ground in
                // columns 10 to 17 it is at 10 then, and at 18 otherwise.
                EXPECT_EQ(blackColumns(offset + 1, offset + 1).xmin,
                          runsLeft ? ground.xmin : ground.xmax + 1);
                // Takes away ground and caret, so that just letters are seen. An edge is fine if
                // the column on one side of it is blank.
                paintSelected(0, 0, false);
                for (const int32_t edge : {ground.xmin, ground.xmax + 1})
                    EXPECT_TRUE(isBlank(edge - 1) || isBlank(edge)) << "it cuts through a letter";
                if (ground.width() < 6) continue;  // the mouse has whole pixels
                const int32_t middle = (ground.xmin + ground.xmax + 1) / 2;
                // For ground in columns 10 to 17 the middle is 14, and the mouse is tried at 13
                // and 16. The left half leads before the letter, or behind it if it runs left, and
                // the right half the other way round.
                EXPECT_EQ(placeAt(middle - 1), offset + runsLeft);
                EXPECT_EQ(placeAt(middle + 2), offset + !runsLeft);
            }
        }
    }
}

TEST_F(Editing, LettersThatRunLeftAreTouchedAndMarkedWhereTheyAreSeen) {
    for (const std::string format : {"", "<font letterspacing='2'>"}) {
        TextField& f = start(format + "ab \u05D0\u05D1\u05D2 c", TextField::kHtml);
        int32_t end = getCharBoundaries(f, 0)->xmin;
        // The order in which the letters are seen from left to right: 3, 4 and 5 are Hebrew and
        // stand in reverse.
        for (const int index : {0, 1, 2, 5, 4, 3, 6, 7}) {
            const std::optional<Rect> box = getCharBoundaries(f, index);
            ASSERT_TRUE(box) << index;
            // Each box has to begin exactly where the one before has ended, so there are neither
            // gaps nor overlaps, also with letter spacing.
            EXPECT_EQ(box->xmin, std::exchange(end, box->xmax)) << index;
            const int left = box->xmin / 20, right = box->xmax / 20, y = box->ymin / 20;
            EXPECT_EQ(getCharIndexAtPoint(f, (left + right) / 2, y + 5), index);

            const bool runsLeft = index >= 3 && index <= 5;
            // Clicks at the side where the letter ends, which is the left one for Hebrew, so the
            // caret has to come behind it.
            click({runsLeft ? left : right - 1, y + 5});
            EXPECT_EQ(f.selectionEnd, index + 1);
            paint();
            EXPECT_EQ(at(runsLeft ? left : right, y), 0u) << "the caret, " << index;

            setSelection(f, index, index + 1);
            f.displayObject->invalidate();
            paint();
            // Exactly the columns of this letter's box may be black, and none of its neighbours',
            // although the selection is one range of offsets.
            for (int x = 3; x < 80; ++x)
                EXPECT_EQ(at(x, y) == 0, x >= left && x < right) << index << " at " << x;
        }
        EXPECT_EQ((end - getCharBoundaries(f, 0)->xmin) / 20, getTextWidth(f));
    }
}

// Capitals stand for Hebrew letters.
TEST_F(Editing, LinesWithHebrewReadFromTheirParagraphsSide) {
    // The first letter of a paragraph decides its side: "AB" makes it read from the right, "ab"
    // from the left. A "|" in seen parts the lines. The blank at which a line breaks comes last in
    // reading order, so in Hebrew paragraphs it is the leftmost.
    const struct {
        const char *align, *text, *seen;
    } cases[] = {
        {"left", "AB CD", "DC BA"},
        {"left", "AB <b>C</b> e<i>f</i> 1", "ef 1 C BA"},
        {"left", "ab <b>CD EF</b> GH.", "ab HG FE DC."},
        {"left", "AB\tCD", "DC\tBA"},
        {"right", "ABCD EFGHI JK", " IHGFE DCBA|KJ"},
        {"justify", "AB CD EF GH IJ KL", " HG FE DC BA|LK JI"},
        {"justify", "AB ab cd 12 GH ab. ", " ab cd 12 BA| .ab HG"},
    };
    for (const auto& c : cases) {
        std::string text = "<p align='" + std::string(c.align) + "'>";
        // A is written as the bytes D7 90, the alef in UTF-8, and the next capitals follow it.
        // Tags in the cases must be in small letters, as a capital would be replaced there too.
        for (const char* letter = c.text; *letter; ++letter)
            text += *letter >= 'A' && *letter <= 'Z' ? std::string{'\xD7', char('\x90' + *letter - 'A')}
                                                     : std::string{*letter};
        TextField& f = start(text, TextField::kHtml | TextField::kMultiline | TextField::kWordWrap);
        std::string seen;
        for (int line = 0, index = 0; line < f.lineCount(); ++line) {
            // Sorted by the left edge, so that going through it gives the letters as they are
            // seen. The index goes on from line to line, because it counts in the whole text.
            std::map<int, char> letters;
            int right = 0;
            for (const TextCell& cell : f.line(line).cells) {
                const std::optional<Rect> box = getCharBoundaries(f, index++);
                ASSERT_TRUE(box) << c.text;
                const bool isHebrew = cell.code >= u'\u05D0';
                letters[box->xmin] = char(isHebrew ? 'A' + (cell.code - u'\u05D0') : cell.code);
                right = std::max(right, box->xmax);
            }
            for (const auto& [x, letter] : letters) seen += letter;
            if (line + 1 < f.lineCount()) seen += '|';
            // Justified Hebrew also has to reach the right side, even in its last line. The
            // tolerance is one pixel, in twips.
            if (*c.align != 'l') {
                EXPECT_NEAR(right, f.bounds.xmax - TextField::kGutter, 20) << c.text;
            }
        }
        EXPECT_EQ(seen, c.seen);
    }
}

TEST_F(Editing, ADoubleClickAtAWordsEndSelectsIt) {
    for (int version : {7, 8, 10}) {
        start("one a  two", kWrapped, version);
        // Column 3 is the place between "one" and the blank, 5 the one behind the a. At 6 there
        // are blanks on both sides, so no word is selected.
        const std::pair<int, const char*> cases[] = {
            {3, "[one] a  two"}, {5, "one [a]  two"}, {6, "one a | two"}};
        for (const auto& [column, expected] : cases) {
            // Keeps the clicks of one case from being counted together with those of the case
            // before.
            host::step(600);
            for (int i = 0; i < 2; ++i) click(spot(column));
            EXPECT_EQ(state(), expected) << version;
        }
    }
}

TEST_F(Editing, ClicksOnALinesLastWordStayInItsParagraph) {
    for (int version : {5, 8, 10}) {
        start("one two three\n\nfour five", kWrapped, version);
        for (int i = 0; i < 2; ++i) click(spot(1, 1));
        EXPECT_EQ(state(), "one two [three]\n\nfour five") << version;
        // The third click takes the paragraph from version 10 on; in the older ones tried here the
        // word stays selected.
        click(spot(1, 1));
        EXPECT_EQ(state(), version < 10 ? "one two [three]\n\nfour five" : "[one two three]\n\nfour five");
        host::step(600);
        for (int i = 0; i < 2; ++i) click(spot(3, 2));
        EXPECT_EQ(state(), "one two three\n|\nfour five") << version;
    }
}

TEST_F(Editing, ThaiWordsAreFoundWithoutBlanks) {
    for (int version : {6, 8, 10}) {
        TextField& f = place({.version = version, .flags = TextField::kMultiline});
        append(u"ภาษาไทยง่ายมาก และ\nสนุก");
        // The text begins with four words of 4, 3, 4 and 3 codes without a blank between them, so
        // the third goes from 7 to 11. After the blank at 14 the next word takes 15 to 18.
        const TextRange easy = wordAround(f, 8);
        EXPECT_EQ(std::pair(easy.begin, easy.end), std::pair(7, 11)) << version;
        const TextRange last = wordAround(f, 16);
        EXPECT_EQ(std::pair(last.begin, last.end), std::pair(15, 18)) << version;
        EXPECT_EQ(nextWordEnd(f, 4), 7) << version;
        EXPECT_EQ(previousWordStart(f, 11), 7) << version;
    }
}

TEST_F(Editing, HoldingTheButtonOutsideScrollsALineAtATime) {
    TextField& f = start("a\nb\nc\nd\ne\nf");
    down(spot(0));
    // Below the last shown line, with the button still held.
    player->mouseMove(3, 70);
    for (int expected : {1, 2}) {
        host::step(100);
        player->mouseTargetChanged();
        // A second call at the same time must not scroll again: the pace comes from the clock, not
        // from the number of calls.
        player->mouseTargetChanged();
        EXPECT_EQ(f.scroll, expected);
    }
    EXPECT_EQ(state(), "[a\nb\nc\nd\n]e\nf");
    up({3, 70});
    player->mouseWheel(1, 10, 10);
    EXPECT_EQ(f.scroll, 1);
}

TEST_F(Editing, HoldingTheButtonBesideANarrowFieldScrollsAsFast) {
    TextField& f = place({.flags = 0, .width = 16});
    append(std::u16string(50, u'w'));
    down({3, 10});
    player->mouseMove(18, 10);
    for (int period = 1; period <= 10; ++period) {
        host::step(100);
        player->mouseTargetChanged();
        // The distance must not depend on the width of the field, which has hardly room for one
        // letter here.
        EXPECT_GE(f.hscroll, 16 * period);
    }
}

TEST_F(Editing, TheWheelSkipsNoText) {
    for (const int shown : {1, 2, 3}) {
        // Room for exactly that many lines, plus 4 pixels for the gutters.
        TextField& f = place({.height = 4 + 16 * shown});
        append(u"a\nb\nc\nd\ne\nf\ng\nh");
        int end = shown;
        for (int notch = 0; notch < 8; ++notch) {
            player->mouseWheel(-3, 10, 10);
            // The new first line may at most be the one right after the last line seen. With one
            // line shown, a notch may therefore move by one line and no more.
            EXPECT_LE(f.scroll, end) << shown;
            end = f.scroll + shown;
        }
        EXPECT_EQ(f.scroll, getMaxScroll(f));
        for (int start = f.scroll; start > 0; start = f.scroll) {
            player->mouseWheel(3, 10, 10);
            // Has to stop the test when a notch does not move, as the loop would not end
            // otherwise.
            ASSERT_LT(f.scroll, start);
            // On the way up the new page has to reach down to where the old one began.
            EXPECT_GE(f.scroll + shown, start) << shown;
        }
    }
}

// These have no letter that tells where they are read from.
TEST_F(Editing, TheArrowsGoOnOverEmptyLinesOfHebrewText) {
    TextField& f = start("\n\nאב\n\n\nג\n", TextField::kMultiline);
    // Left means forwards here, so the caret advances by one with every press, over the empty
    // lines as well. The second loop takes the same way back.
    for (int32_t expected = 0; expected < f.textLength(); ++expected, press(Key::kLeft))
        EXPECT_EQ(f.selectionEnd, expected);
    for (int32_t expected = f.textLength(); expected > 0; --expected, press(Key::kRight))
        EXPECT_EQ(f.selectionEnd, expected);
}

// A label that is too long shows where it begins, and scrolls towards its end, as the caret goes with the
// arrows.
TEST_F(Editing, HebrewIsReadFromItsBeginning) {
    for (const char* align : {"left", "right", "center"}) {
        const std::string text =
            "<p align='" + std::string(align) + "'>אבגדהוזחטיכלמנסעפצקרשת אבגדהוזחטיכלמנסעפצקרשת";
        TextField& f = start(text, TextField::kHtml);
        ASSERT_GT(getMaxHScroll(f), 0);
        // Away from the beginning, so that the click below has to move the caret to pass.
        setSelection(f, 5, 5);
        // Hebrew begins at the right edge, so that is offset 0. A click at the left edge, after
        // End has scrolled there, finds the end of the text.
        click({f.textRect.xmax - 1, 10});
        EXPECT_EQ(f.selectionEnd, 0) << align;
        EXPECT_EQ(f.hscroll, 0);
        press(Key::kEnd);
        EXPECT_GT(f.hscroll, 0);
        click({f.textRect.xmin, 10});
        EXPECT_GE(f.selectionEnd, f.textLength() - 1) << align;
        // The length is read anew in each round and grows from 45 to 65 as 20 letters are typed.
        // That leaves 65 presses, enough to get back to 0 from wherever the typing has ended.
        for (int i = 0; i < f.textLength() + 20; ++i) {
            i < 20 ? type(U"א") : press(Key::kRight);
            // Where the caret is seen, which is its place in the line less what is scrolled away.
            const double caret = getCaretX(f, 0, f.selectionEnd) - scrolledBy(f, 0);
            ASSERT_GE(caret, f.textRect.xmin) << i;
            ASSERT_LE(caret, f.textRect.xmax) << i;
        }
        EXPECT_EQ(f.selectionEnd, 0);
        EXPECT_EQ(f.hscroll, 0);
        press(Key::kLeft, true);
        press(Key::kLeft, true);
        EXPECT_EQ(selectedRange(f).end, 2);
        // Drops the selection at its end, 2, so that one step back leads to 1.
        press(Key::kLeft);
        press(Key::kRight);
        EXPECT_EQ(f.selectionEnd, 1);
        // Leads to the end of the first word, which has 22 letters.
        press(Key::kLeft, false, true);
        EXPECT_EQ(f.selectionEnd, 22);
    }
}

TEST_F(Editing, PointsOfScripts) {
    TextField& f = start("ab\ncd");
    const struct {
        double x, y;
        int32_t line, index;
    } cases[] = {{0, 5, -1, -1}, {2, 5, 0, 0}, {9, 5, 0, 0}, {10, 5, 0, 1}, {10, 20, 1, 4}, {40, 45, 1, -1}};
    for (const auto& c : cases) {
        EXPECT_EQ(getLineIndexAtPoint(f, c.x, c.y), c.line) << c.x;
        EXPECT_EQ(getCharIndexAtPoint(f, c.x, c.y), c.index) << c.x;
    }
}

TEST_F(Editing, LinksAreFollowedAlsoWhereNothingCanBeSelected) {
    start("<a href='http://a.example/'>ab</a>c<a href='odfunction:go,x,y'>d</a>",
          kSingle | TextField::kHtml | TextField::kNoSelect, 8,
          "function go(text) { %GetURL2(\"FSCommand:go\", text + this; 0); }\n");
    const auto followed = [&](Point from, Point to) {
        down(from);
        up(to);
        // A click just queues the request, so it has to be processed before taken() can show it.
        player->processLoadRequests();
        return player->taken();
    };
    EXPECT_EQ(followed(spot(0), spot(0)), "browser http://a.example/ ");
    EXPECT_EQ(player->updateCursor(), Player::kPointingHand);
    // Pressed on the a and let go on the b: nothing is followed, although both belong to one link.
    EXPECT_EQ(followed(spot(0), spot(1)), "");
    EXPECT_EQ(followed(spot(2), spot(2)), "");
    EXPECT_EQ(followed(spot(0, 1), spot(0, 1)), "");
    // The function gets all that follows its name as one string, "x,y", and is called on the main
    // timeline, which adds "_level0".
    EXPECT_EQ(followed(spot(3), spot(3)), "FSCommand:go(x,y_level0) ");
}

TEST_F(Editing, TheLinkUnderTheMouseTakesItsStyles) {
    TextField& f =
        start("x<a href='1'>a<font size='16' color='#000001'>b</font></a><a href='2'>c</a>", kSingle, 8,
              "var s = new TextField.StyleSheet();\n"
              "s.parseCSS(\"a:hover {color:#000002} a:active {color:#000003}\"); t.styleSheet = s;\n");
    const auto colors = [&] {
        std::string digits;
        for (const TextCell& cell : f.copyCells(0, 4))
            digits += char('0' + (f.formats[cell.format].color & 15));
        return digits;
    };
    player->mouseMove(spot(1).x, spot(1).y);
    EXPECT_EQ(colors(), "0220");
    down(spot(1));
    EXPECT_EQ(colors(), "0330");
    // Let go over the other link, which now takes the hover colour. The first one returns to its
    // own colours, 0 for the a and 1 for the b from its font tag.
    up(spot(3));
    EXPECT_EQ(colors(), "0012");
    player->mouseMove(110, 70);
    EXPECT_EQ(colors(), "0010");
}

}  // namespace
