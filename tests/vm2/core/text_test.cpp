/*
 * Strings are checked here from their encoding to the memory they share. Conversions between UTF-8
 * and UTF-16 run over tables of odd input, and joined and cut texts are compared with
 * std::u16string copies after each step. One test lets the collector run while only a small part
 * of a long text is still in use, and the last pins the output of the formatting writer.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/vm2/support/test_machine.h"
#include "vm2/core/print_writer.h"
#include "vm2/core/string.h"

namespace ork2 {
namespace {

TEST(Ork2Text, MalformedUtf8IsTakenByteByByte) {
    const std::pair<std::string_view, Text> cases[] = {
        {"\xC3\xA9\xE2\x82\xAC", u"\xE9\x20AC"},
        {"\xF0\x9F\x98\x80", u"\xD83D\xDE00"},
        {"\xC3\x41", u"\xC3\x41"},          // no continuation
        {"\xC0\x80\x80", u"\xC0\x80\x80"},  // overlong, and stray
        {"\xF0\x9F\x98", u"\xF0\x9F\x98"},  // cut short
        {"\xED\xA0\x80", u"\xD800"},
    };
    TestMachine machine;
    for (const auto& [bytes, units] : cases)
        EXPECT_EQ(String::fromUTF8(machine.core().gc, bytes)->view(), units) << bytes;
}

TEST(Ork2Text, OnlyLoneSurrogatesAreLostInUtf8) {
    const std::pair<Text, std::string_view> cases[] = {
        {u"\xD83D\xDE00", "\xF0\x9F\x98\x80"},
        {u"\xD800z", "\xEF\xBF\xBDz"},
        {u"\xDC00", "\xEF\xBF\xBD"},
        {u"z\xD800", "z\xEF\xBF\xBD"},
    };
    TestMachine machine;
    for (const auto& [units, bytes] : cases)
        EXPECT_EQ(String::fromChars(machine.core().gc, units)->toUTF8(), bytes);

    // The writer works in pieces, and must not cut a pair between two.
    std::u16string pairs = u"z";
    // The single "z" puts each pair at an odd place, so a cut after any even number of units would
    // fall inside a pair.
    for (int i = 0; i < 3000; ++i) pairs += u"\xD83D\xDE00";
    StringBuffer out(machine.core());
    out.writeText(pairs);
    EXPECT_EQ(out.toString()->view(), pairs);
}

// Texts that grow share their blocks. None may write into another.
TEST(Ork2Text, JoiningLeavesAllOtherTextsAsTheyAre) {
    TestMachine machine;
    constexpr size_t kTexts = 12, kLongest = 3000;
    std::u16string expected[kTexts];
    String* texts[kTexts];
    for (String*& text : texts) text = String::fromChars(machine.core().gc, u"");
    std::minstd_rand random;
    for (int step = 0; step < 60000; ++step) {
        // Both may be the same text, which then grows in place of itself; otherwise two texts
        // start from the same letters and may both be extended later.
        const size_t to = random() % kTexts, from = random() % kTexts;
        const std::u16string piece(random() % 20, char16_t(u'a' + step % 26));
        String* const added = String::fromChars(machine.core().gc, piece);
        // Adding in front and behind are mixed, as a shared block could be overwritten at either
        // end.
        const bool inFront = random() % 2;
        texts[to] = inFront ? String::concat(added, texts[from]) : String::concat(texts[from], added);
        expected[to] = inFront ? piece + expected[from] : expected[from] + piece;
        if (expected[to].size() > kLongest) {
            // The text is longer than 3000 here and the start is below 3000, so at least two
            // letters remain.
            const auto start = static_cast<uint32_t>(random() % kLongest);
            texts[to] = texts[to]->substring(start);
            expected[to].erase(0, start);
        }
        // All texts are compared, not just the new one, since a wrong write would show in another
        // text that shares the block.
        for (size_t i = 0; i < kTexts; ++i) ASSERT_EQ(texts[i]->view(), expected[i]) << step;
    }
}

// The collector takes most words for numbers where a long text is concerned, but not the place of its last
// part.
TEST(Ork2Text, APartKeepsTheLongTextThatItIsIn) {
    TestMachine machine;
    // Sixteen letters double until there are 1048576. The last twenty of the joined text are "39"
    // and the eighteen letters before it, and once s is null only this part refers to the block.
    machine.run(
        "package { public var part:String; } var s:String = '0123456789abcdef';"
        "while (s.length < 1000000) s += s; part = (s + 39).substr(-20); s = null");
    machine.core().gc->collect();
    EXPECT_EQ(machine.run("trace(part)"), "ef0123456789abcdef39\n");
}

TEST(Ork2Text, TheWriterFormatsAndKeepsItsColumn) {
    TestMachine machine;
    OrkCore& core = machine.core();
    StringBuffer out(core);
    out.format("%2:%A%q %d %f %a %t\nabc\t", 7, 0xBEEF, -5, 0.5, core.names.xml->atom(),
               core.traits.mathClass);
    // The first line is longer than ten already, so the padding shows that a line break starts the
    // column anew. The decimal is cut, not rounded: 2.789 gives 2.7.
    out.padToColumn(10).writeString(nullptr).writeString(core.names.null).writeOneDecimal(2.789);
    EXPECT_EQ(out.bytes(), "07:0000BEEF -5 0.5 \"xml\" class Math\nabc\t   null 2.7");
}

}  // namespace
}  // namespace ork2
