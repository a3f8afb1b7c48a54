/*
 * Checks the growing text buffer and the byte-wise text helpers beside it. The buffer cases stress
 * arguments that point into the buffer's own storage, buffers without text, and sizes near the
 * 32-bit limit. The helper cases compare results with values worked out independently in the test.
 */
#include "foundation/strings/char_buffer.h"

#include <gtest/gtest.h>

#include <string>

#include "foundation/strings/byte_text.h"

TEST(CharBuffer, GrowsFromItsOwnText) {
    CharBuffer b = CharBuffer::fromCString("abc");
    // The source lies in the buffer being grown, so its bytes must survive a reallocation. Ten
    // doublings make 1024 copies of "abc".
    for (int i = 0; i < 10; i++) b.append(b.text());
    std::string expected;
    for (int i = 0; i < 1024; i++) expected += "abc";
    EXPECT_EQ(b.text(), expected);
    // Source and target overlap: three bytes from offset 1 of "abcabc..." are "bca".
    b.assignN(b.text() + 1, 3);
    EXPECT_STREQ(b.text(), "bca");
    b.assign(b.text() + 1);
    EXPECT_STREQ(b.text(), "ca");
    for (char c : std::string("xyz")) b.appendChar(c);
    EXPECT_STREQ(b.text(), "caxyz");
}

TEST(CharBuffer, WithoutBytes) {
    CharBuffer none, empty = CharBuffer::fromCString(""), copy = none;
    EXPECT_STREQ(none.text(), "");
    EXPECT_TRUE(none.equalsBuffer(empty) && copy.equals(nullptr) && empty.equals(""));
    none.truncate(0);
    none.append(nullptr);
    none.append("x");
    EXPECT_STREQ(none.text(), "x");
    none = copy;
    EXPECT_TRUE(none.isEmpty());
}

TEST(CharBuffer, KeepsItsTextWhenItCannotGrow) {
    CharBuffer b = CharBuffer::fromCString("kept");
    EXPECT_FALSE(b.reserve(UINT32_MAX));
    // Adding 4294967293 to the four bytes present would wrap to 1 in 32-bit arithmetic and make
    // the request look tiny.
    b.appendN("x", UINT32_MAX - 2);
    EXPECT_STREQ(b.text(), "kept");
}

TEST(CharBuffer, Formats) {
    CharBuffer b;
    // A bare number is a field width: %2 pads 7 to 07 but leaves 123 whole, while %3 cuts "Sunday"
    // to three letters.
    b.format("%d %i %u %x|%s|%c%%%ld %2:%2:%2 %3.", -5, int8_t(-1), -1, -1, "te%sxt", 'c', 1LL << 40, 7, 12,
             123, "Sunday");
    EXPECT_STREQ(b.text(), "-5 -1 4294967295 ffffffff|te%sxt|c%1099511627776 07:12:123 Sun.");
    b.format("%p %p", reinterpret_cast<void*>(0xABCD0), 16u);
    EXPECT_STREQ(b.text(), "0xabcd0 0x10");
    // Wrong calls print nothing instead of reading what is not there.
    const char* null = nullptr;
    // In turn: a null text, a number for %s, a text for %d, a missing argument and a lone percent
    // sign at the end.
    b.format("[%s][%s][%d][%s]%", null, 5, "text");
    EXPECT_STREQ(b.text(), "[][][][]");
    b.assign("own text");
    // Both arguments must show the text as it was before the call, although the call appends to
    // that same storage.
    b.appendFormat("|%s|%s", b.text(), b.text());
    b.format("<%s>", b.text());
    EXPECT_STREQ(b.text(), "<own text|own text|own text>");
}

TEST(CharBuffer, AppendsIntegers) {
    CharBuffer b;
    // Written as a difference because 2147483648 does not fit an int before the minus sign
    // applies.
    b.appendInt(-2147483647 - 1);
    b.appendInt(-1, 16);
    b.appendInt(35, 36);
    // Bases 1 and 37 lie outside 2 to 36 and add nothing to the text.
    b.appendInt(5, 1);
    b.appendInt(5, 37);
    EXPECT_STREQ(b.text(), "-2147483648ffffffffz");
}

TEST(ByteText, ComparesWithoutCase) {
    struct Case {
        const char *a, *b;
        int order;
    };
    // The order is the difference of the first unequal bytes after folding to lower case, with the
    // end counting as 0: "ab" against "A" gives 'b'. Bytes outside A to Z are not folded, so "["
    // and "{" differ.
    const Case cases[] = {{"Key", "kEY", 0},     {"a", "B", 'a' - 'b'},         {"ab", "A", 'b'},
                          {"[", "{", '[' - '{'}, {"\xC4", "\xE4", 0xC4 - 0xE4}, {"a", "_", 'a' - '_'}};
    for (const Case& t : cases) {
        EXPECT_EQ(compareNoCase(t.a, t.b), t.order) << t.a;
        EXPECT_EQ(equalsNoCase(t.a, t.b), t.order == 0) << t.a;
    }
    // A null text equals nothing, not even another null.
    EXPECT_FALSE(equalsNoCase(nullptr, nullptr) || stringsEqual("a", nullptr, true) ||
                 stringsEqual("a", "A", true));

    EXPECT_STREQ(matchPrefixNoCase("FSCommand:quit", "fscommand:"), "quit");
    EXPECT_EQ(matchPrefixNoCase("FSC", "fscommand:"), nullptr);
}

TEST(ByteText, HexadecimalDigits) {
    // The range covers a char passed as a negative number as well as an unsigned byte.
    for (int c = -128; c < 256; c++) {
        int expected = c >= '0' && c <= '9'   ? c - '0'
                       : c >= 'a' && c <= 'f' ? c - 'a' + 10
                       : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                              : -1;
        ASSERT_EQ(hexDigitValue(c), expected) << c;
    }
}
