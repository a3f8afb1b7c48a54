/*
 * Checks the conversions between UTF-8, UTF-16 and older encodings, together with character set
 * names and letter case. One test sends the code points through both directions, and others feed
 * malformed input, buffers too small for the result and encodings that need a platform hook. The
 * hook is a global pointer, so the test that sets it has to clear it again.
 */
#include "foundation/strings/utf.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "foundation/strings/letter_case.h"

namespace {

std::u16string decoded(const std::string& bytes) {
    std::unique_ptr<char16_t[]> s(utf8ToUtf16Alloc(bytes.c_str()));
    return s.get();
}

// An encoding that cannot be converted gives no text, shown here as "(none)".
std::string converted(const std::string& text, int encoding) {
    OwnedText s = convertToUtf8(text.c_str(), encoding);
    return s ? s.get() : "(none)";
}

}  // namespace

TEST(Utf, EveryCharacterComesBack) {
    for (uint32_t code = 1; code <= 0x10FFFF; code++) {
        // D800 to DFFF are reserved for the halves of pairs and are no characters of their own, so
        // the loop jumps over them.
        if (code == 0xD800) code = 0xE000;
        char16_t units[2] = {char16_t(code), 0}, back[2];
        if (code >= 0x10000) {
            // For U+1F600 the offset is F600; its upper ten bits, 3D, give D83D, and the lower
            // ten, 200, give DE00.
            units[0] = char16_t(0xD800 + ((code - 0x10000) >> 10));
            units[1] = char16_t(0xDC00 + (code & 0x3FF));
        }
        char bytes[4];
        int length = utf16CharToUtf8(units[0], units[1], bytes, bytes + 4);
        ASSERT_EQ(length, code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4);
        ASSERT_EQ(utf8SequenceLength(uint8_t(bytes[0])), length);
        // Four bytes are offered whatever the character needs; the return value must count just
        // those that belong to it.
        ASSERT_EQ(utf8CharToUtf16(bytes, 4, &back[0], &back[1]), length) << code;
        ASSERT_TRUE(back[0] == units[0] && back[1] == units[1]) << code;
        // With one byte too few, nothing may be reported as written, not even part of a character.
        ASSERT_EQ(utf16CharToUtf8(units[0], units[1], bytes, bytes + length - 1), 0);
    }
}

TEST(Utf, MalformedInput) {
    // A sequence that is cut short, too long or out of range gives one U+FFFD as a whole, while FF
    // and FE, which cannot start one, give one each. The character after the damage is kept.
    const std::pair<std::string, std::u16string> cases[] = {
        {"a\x80z", u"a\xFFFDz"},         {"\xE2\x82z", u"\xFFFDz"},  // cut short by another character
        {"\xE2\x82", u"\xFFFD"},                                     // and by the end
        {"\xC0\xAF", u"\xFFFD"},                                     // longer than needed
        {"\xED\xA0\x80", u"\xFFFD"},                                 // half of a pair
        {"\xF4\x90\x80\x80", u"\xFFFD"},                             // above the last character
        {"\xFF\xFE", u"\xFFFD\xFFFD"},
    };
    for (const auto& [bytes, units] : cases) EXPECT_EQ(decoded(bytes), units);

    // Half a pair without its partner turns into U+FFFD, and the "z" behind it must not be taken
    // for the second half.
    OwnedText lone = utf16ToUtf8Alloc(u"a\xD800z\xDC00");
    EXPECT_STREQ(lone.get(), "a\xEF\xBF\xBDz\xEF\xBF\xBD");
    char16_t first, second;
    EXPECT_EQ(utf8CharToUtf16("a", 0, &first, &second), 0);
}

TEST(Utf, NeverWritesBeyondItsRoom) {
    // The four characters need 1, 2, 3 and 4 bytes, so whole characters end at 1, 3, 6 and 10.
    const std::u16string units = u"a\u00E9\u20AC\xD83D\xDE00";
    const std::string bytes = "a\u00E9\u20AC\U0001F600";
    for (size_t room = 0; room <= 10; room++) {
        // The extra # lies just past the allowed room and shows a write that goes too far.
        std::string out(room + 1, '#');
        size_t written = utf16ToUtf8(units.data(), units.size(), out.data(), room);
        EXPECT_EQ(written, room < 1 ? 0 : room < 3 ? 1 : room < 6 ? 3 : room < 10 ? 6 : 10) << room;
        EXPECT_EQ(out.substr(written), std::string(room + 1 - written, '#'));
    }
    for (size_t room = 0; room <= 5; room++) {
        std::u16string out(room + 1, u'#');
        size_t written = utf8ToUtf16(bytes.data(), bytes.size(), out.data(), room);
        // The last character needs two units; with room for 4, three are used and the pair is left
        // out rather than split.
        EXPECT_EQ(written, room == 4 ? 3 : room) << room;
        EXPECT_EQ(out.substr(written), std::u16string(room + 1 - written, u'#'));
    }
}

TEST(Utf, ConvertsOtherEncodings) {
    using namespace std::string_literals;
    EXPECT_EQ(converted("\x80 \xE9 \x81", kEncodingWindows1252), "\u20AC \u00E9 \u0081");
    // The s suffix keeps the zero bytes inside the literal. The two at the end form the zero unit
    // that stops the conversion, as no length is passed.
    EXPECT_EQ(converted("\0A\xD8\x3D\xDE\0\0\0"s, kEncodingUtf16Big), "A\U0001F600");
    EXPECT_EQ(converted("A\0\x3D\xD8\0\xDE\0\0"s, kEncodingUtf16Little), "A\U0001F600");
    // Of three bytes the last is half a unit and is dropped.
    OwnedText odd = convertToUtf8("\0A\0"s.c_str(), kEncodingUtf16Big, 3);
    EXPECT_STREQ(odd.get(), "A");
    EXPECT_EQ(converted("x", 932), "(none)");
    // The Cyrillic letter and the emoji have no place in Windows-1252; each becomes one question
    // mark, however many bytes it had.
    OwnedText latin = convertFromUtf8("\u20AC\u00E9\u0416\U0001F600", kEncodingWindows1252);
    EXPECT_STREQ(latin.get(), "\x80\xE9??");

    platformConvertToUtf8 = [](const char*, int encoding) {
        return convertToUtf8(encoding == 932 ? "hook" : "other", kEncodingUtf8);
    };
    EXPECT_EQ(converted("x", 932), "hook");
    // Left in place, the hook would make the "(none)" check above fail on a repeated run.
    platformConvertToUtf8 = nullptr;
}

TEST(Utf, NamesOfCharacterSets) {
    EXPECT_EQ(codePageOfCharset("Shift_JIS"), 932);
    EXPECT_EQ(codePageOfCharset("x-SJIS"), 932);
    EXPECT_EQ(codePageOfCharset("UTF-8"), 65001);
    EXPECT_EQ(codePageOfCharset("utf-16BE"), 1201);
    EXPECT_EQ(codePageOfCharset("iso-8859-1"), 28591);
    for (const char* unknown : {"", "utf", "utf-", "big5 big5-hkscs", "klingon"}) {
        EXPECT_EQ(codePageOfCharset(unknown), -1) << unknown;
    }
    EXPECT_EQ(codePageOfCharset(nullptr), -1);
}

TEST(Utf, LetterCase) {
    // Pairs are compared unit by unit. ÿ has its capital outside Latin-1, at U+0178, while U+1E9E
    // and the hyphen must stay unchanged.
    const std::u16string small = u"a\u00E9\u00FF\u0133\u0436\u1E9E-\uFF5A";
    const std::u16string large = u"A\u00C9\u0178\u0132\u0416\u1E9E-\uFF3A";
    for (size_t i = 0; i < small.size(); i++) {
        EXPECT_EQ(upperCaseOf(small[i]), large[i]);
        EXPECT_EQ(lowerCaseOf(large[i]), small[i]);
    }
    int lower = 0, upper = 0;
    // The counter is wider than 16 bits; a char16_t would wrap to 0 and the loop would not end.
    // The totals expose a mapping that is gained or lost.
    for (uint32_t unit = 0; unit < 0x10000; unit++) {
        upper += upperCaseOf(char16_t(unit)) != unit;
        lower += lowerCaseOf(char16_t(unit)) != unit;
    }
    EXPECT_EQ(upper, 707);
    EXPECT_EQ(lower, 735);
}
