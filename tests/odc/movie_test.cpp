/*
 * Builds small movies from source text with odc::buildMovie and compares the results with literal
 * values. The first two tests fix whole files byte for byte, while the table of actions fixes just
 * the end of each file. The last test looks at what the builder returns beside the bytes:
 * expectations with their source lines, steps, input and further files. hex() gives the
 * comparisons readable text.
 */
#include <gtest/gtest.h>

#include "odc/odc.h"

namespace {

std::string hex(const odc::Bytes& bytes) {
    std::string text;
    // Two digits, a blank and the terminating zero fill these four bytes exactly.
    char pair[4];
    for (uint8_t b : bytes) {
        snprintf(pair, sizeof pair, "%02X ", b);
        text += pair;
    }
    return text;
}

TEST(Movie, FilledRectangleByteForByte) {
    // The size field 45 00 00 00 counts the whole file, header included: 69 bytes. A tag head
    // packs code and length into 16 bits, low byte first, so 43 02 is 0x0243 = 9 * 64 + 3, tag 9
    // with three bytes.
    EXPECT_EQ(
        hex(odc::buildMovie(R"(#movie 6 100x100
#tag 9 FF FF FF
#shape square
fill FF0000
M 20 20 L 80 20 L 80 80 L 20 80 Z
#end
#place square - 1
)")
                .bytes),
        "56 4D 5A 06 45 00 00 00 60 00 3E 80 00 3E 80 00 0C 01 00 "
        "43 02 FF FF FF "
        "9F 00 01 00 60 C8 32 00 C8 32 00 01 00 FF 00 00 00 10 15 4C 83 21 E8 4B 0E 94 B0 E8 B5 0E 9B 50 00 "
        "86 06 06 01 00 01 00 00 40 00 00 00 ");
}

TEST(Movie, FrameActionByteForByte) {
    EXPECT_EQ(hex(odc::buildMovie(R"(#movie 6 100x100
%Push(; "hi");
%Trace();
%Stop();
)")
                      .bytes),
              "56 4D 5A 06 23 00 00 00 60 00 3E 80 00 3E 80 00 0C 01 00 "
              "0A 03 96 04 00 00 68 69 00 26 07 00 40 00 00 00 ");
}

// Directly written actions store exactly the operands they are given.
TEST(Movie, ActionsByName) {
    // The two bytes after an action code give the length of its operands: 1E 00 announces the 30
    // bytes of the first Push. There the double 0.5 is stored with its high half first. A source
    // without #movie gets UTF-8 strings, whereas version 5 writes \xE9 as one byte.
    const struct {
        const char *source, *code;
    } kCases[] = {
        {"%Push(; float(1), null, undefined, register(2), false, 0.5, -2, constant(1), constant(300));",
         "96 1E 00 01 00 00 80 3F 02 03 04 02 05 00 06 00 00 E0 3F 00 00 00 00 07 FE FF FF FF 08 01 09 2C "
         "01 "},
        {"%ConstantPool(; 2, 'a', 'b');", "88 06 00 02 00 61 00 62 00 "},
        {"%DefineFunction2(; 'f', 1, 3, 0x2A, 2, 'a', 5);", "8E 0C 00 66 00 01 00 03 2A 00 02 61 00 05 00 "},
        {"%Try(; 5, 1, 2, 3, 7);", "8F 08 00 05 01 00 02 00 03 00 07 "},
        {"%Try(; 1, 1, 2, 0, 'e');", "8F 09 00 01 01 00 02 00 00 00 65 00 "},
        {"%GotoFrame2(; 1);", "9F 01 00 01 "},
        {"%GotoFrame2(; 3, 258);", "9F 03 00 03 02 01 "},
        {"%Jump(; -5);", "99 02 00 FB FF "},
        {"%Call();", "9E 00 00 "},
        {"%raw(; 0x96, 1, 0, 12);", "96 01 00 0C "},
        {"%GotoLabel(; '\\x41\\xE9\\u20AC\\uD83D\\uDE00\\n');",
         "8C 0C 00 41 C3 A9 E2 82 AC F0 9F 98 80 0A 00 "},
        {"#movie 5\n%GotoLabel(; '\\xE9');", "8C 02 00 E9 00 "},
        // Values come first, in one Push as far as they are neighbours.
        {"%Subtract(7, 8);", "96 0A 00 07 07 00 00 00 07 08 00 00 00 0B "},
        {"%GetURL2('u', 't'; 0x42);", "88 06 00 02 00 75 00 74 00 96 04 00 08 00 08 01 9A 01 00 42 "},
    };
    for (const auto& c : kCases) {
        const std::string movie = hex(odc::buildMovie(c.source).bytes);
        const std::string tail = c.code + std::string("00 40 00 00 00 ");  // end of the list, ShowFrame, End
        // Without std::min, a movie shorter than the tail would make the subtraction wrap and
        // substr throw.
        EXPECT_EQ(movie.substr(movie.size() - std::min(movie.size(), tail.size())), tail) << c.source;
    }
}

// Everything a runner needs, also from scripts of clips and further movies, in the order of the source.
TEST(Movie, TellsHowToRunIt) {
    const odc::Movie movie = odc::buildMovie(R"(// A comment may come first.
#movie 8
a();   //= first
#log
#clip c
b();   //~at Line
#end
#file two.zmv
#movie 5
trace("x//= no");   //=  kept blanks 
#end
#frame
/* //= no */
#at 3 key 65
#at 1 mouse 10 20.5 down
//=
)");
    std::string expected;
    for (const odc::Expectation& e : movie.expected)
        expected += std::to_string(e.line) + (e.prefix ? "~" : "=") + e.text + "|";
    EXPECT_EQ(expected, "3=first|6~at Line|10= kept blanks |16=|");
    EXPECT_EQ(movie.steps, 3);
    EXPECT_TRUE(movie.log);
    ASSERT_EQ(movie.input.size(), 2u);
    // Input is sorted by step, so the mouse event of step 1 precedes the key of step 3 that the
    // source names first.
    EXPECT_EQ(movie.input[0].kind, odc::Input::MouseDown);
    EXPECT_EQ(movie.input[0].y, 20.5);
    EXPECT_EQ(movie.input[1].key, 65);
    ASSERT_EQ(movie.files.size(), 1u);
    EXPECT_EQ(movie.files[0].name, "two.zmv");
    EXPECT_EQ(movie.files[0].bytes[3], 5);
}

}  // namespace
