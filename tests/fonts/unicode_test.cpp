/*
 * Checks the Unicode tables and the algorithms built on them: case mapping, composition, line
 * breaking and bidirectional levels, together with locales and fixed-point arithmetic. Line
 * breaking and bidi work on lists of classes, so the tests first map characters to classes or read
 * class names from a file. The two conformance tests read Unicode's data files from the system and
 * count the cases they check, so that a missing file cannot pass unnoticed.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <sstream>

#include "fonts/fix11.h"
#include "fonts/unicode/bidi.h"
#include "fonts/unicode/line_break.h"

namespace fonts {
namespace {

using namespace Unicode;

// Some of these values changed in later Unicode versions, where ')' has a line break class of its
// own, U+0E40 no longer joins the next character and U+231A is wide. Tables made from newer data
// would fail here.
TEST(Unicode, PropertiesAreThoseOfTheOldVersion) {
    EXPECT_EQ(graphemeClass(0xAC00), GraphemeClass::kLV);
    EXPECT_EQ(graphemeClass(0xAC01), GraphemeClass::kLVT);
    EXPECT_EQ(graphemeClass(0x94D), GraphemeClass::kVirama);
    EXPECT_EQ(graphemeClass(0xE40), GraphemeClass::kPrepend);
    EXPECT_EQ(lineBreakClass(')'), LineBreakClass::kCL);
    EXPECT_EQ(lineBreakClass(0x11A8), LineBreakClass::kJT);
    EXPECT_EQ(script(0x10280), Script::kLycian);
    EXPECT_EQ(script('1'), Script::kCommon);
    EXPECT_EQ(eastAsianWidth(0x231A), EastAsianWidth::kNeutral);
    EXPECT_EQ(eastAsianWidth(0x3042), EastAsianWidth::kWide);
    EXPECT_EQ(joiningType(0x64E), JoiningType::kTransparent);
    EXPECT_EQ(joiningType(kNonJoiner), JoiningType::kNone);
    // Unicode itself counts U+E0100 among the default ignorables, but here variation selectors
    // beyond the basic plane are told apart from them.
    EXPECT_TRUE(isVariationSelector(0xE0100) && !isDefaultIgnorable(0xE0100) &&
                isDefaultIgnorable(kSoftHyphen));
    // One past the last code point: the lookup must give the zero class and not read beyond its
    // tables.
    EXPECT_EQ(bidiClass(0x110000), BidiClass(0));
    EXPECT_EQ(mirror('('), U')');
}

TEST(Unicode, CaseCompositionAndSurrogates) {
    const Locale &root = Locale::root(), &turkish = Locale::parse("tr");
    // Results are strings because one character can become several, as ß becomes SS. The titlecase
    // letter U+01C5 has both an upper and a lower form, and the dotted i depends on the language.
    EXPECT_EQ(toUpper(U'ß', root) + toUpper(0x1C5, root) + toUpper('i', root) + toUpper('i', turkish),
              U"SSǄIİ");
    EXPECT_EQ(toLower(0x1C5, root) + toLower('I', turkish) + toLower(0x130, root), U"ǆıi\u0307");

    // The whole sequence has to end up as one character, or there is no value, shown here as 0.
    // Three marks combine step by step: U+1100 and U+1161 give U+AC00, and U+11A8 makes it U+AC01.
    // U+0958 is expected although normalization form C never composes it.
    const std::pair<const char32_t*, char32_t> compositions[] = {
        {U"U\u0308\u0301", 0x1D7},       {U"A\u030A", 0xC5},        {U"\u0915\u093C", 0x958},
        {U"\u1100\u1161\u11A8", 0xAC01}, {U"\uAC00\u11A8", 0xAC01}, {U"AB", 0}};
    for (const auto& [sequence, composite] : compositions)
        EXPECT_EQ(compose(sequence).value_or(0), composite);

    // The first call takes the pair and moves the index to 2. The second finds no character, but
    // steps over both stray halves and stops at 'A', index 4, so a caller can go on from there.
    const std::u16string text = {0xD83D, 0xDE00, 0xDC00, 0xDC01, 'A'};
    size_t index = 0;
    EXPECT_EQ(nextCodePoint(text, index), U'\U0001F600');
    EXPECT_FALSE(nextCodePoint(text, index));
    EXPECT_EQ(index, 4u);
}

TEST(Unicode, FirstLineBreak) {
    // The number is the index where the next line starts, so spaces stay on the line before: "ab
    // cd" gives 3. The flag is true for a forced break and also for the end of the text, as in
    // "US$". U+FFFC may end a line even before a space.
    const std::pair<std::u32string, LineBreak> cases[] = {
        {U"ab cd", {3, false}},    {U"a\r\nb", {3, true}},
        {U"a\r b", {2, true}},     {U"  ab", {2, false}},
        {U"a(b", {1, false}},      {U"a !", {3, true}},
        {U"\uFFFC a", {1, false}}, {U"\u1100\u1161\u11A8", {3, true}},
        {U"C++ x", {4, false}},    {U"US$", {3, true}},
        {U"N° 5", {3, false}},     {U"e\u0301% of", {4, false}},
        {U"a $5", {2, false}},     {U"一$5", {1, false}}};
    for (const auto& [text, expected] : cases) {
        std::vector<LineBreakClass> classes;
        for (const char32_t c : text) classes.push_back(lineBreakClass(c));
        EXPECT_EQ(findLineBreak(classes, 0), expected) << testing::PrintToString(text);
    }
}

TEST(Locale, NamesAndParents) {
    // Both '-' and '_' separate the parts, and a part that is not known, such as "posix", is
    // passed over. Names are case-sensitive, so "EN" falls back to the default.
    const std::pair<const char*, Tag> cases[] = {{"zh-Hant-TW", tag("ZHT ")},
                                                 {"zh_SG", tag("ZHS ")},
                                                 {"en-US-posix", tag("ENG ")},
                                                 {"", kDefaultLanguage},
                                                 {"EN", kDefaultLanguage}};
    for (const auto& [name, expected] : cases) EXPECT_EQ(Locale::parse(name).openTypeTag, expected) << name;
    // Addresses can be compared because parsing the same name again gives the same object. The
    // chain of parents ends with null, two steps above "zh".
    EXPECT_EQ(Locale::parse("zh_HK").parent(), &Locale::parse("zh"));
    EXPECT_EQ(Locale::parse("zh").parent()->parent(), nullptr);
}

TEST(Fix11, RoundsHalvesUpwardAndSaturates) {
    // The numbers have 11 fraction bits, so 2048 is one. 1 * 1024 / 2048 is a half and goes up to
    // 1, while minus a half goes up to 0. A product too large for 32 bits stops at the limit, and
    // division by zero gives the limit with the sign of the dividend. 15 / -2 is -7.5 and becomes
    // -7.
    const std::pair<int32_t, int32_t> cases[] = {{fix11Mul(1, 1024), 1},
                                                 {fix11Mul(-1, 1024), 0},
                                                 {fix11Mul(1 << 30, 1 << 30), INT32_MAX},
                                                 {fix11MulDiv(-2048, 2048, 6144), -683},
                                                 {fix11MulDiv(-1, 2048, 0), INT32_MIN},
                                                 {fix11MulDiv(5, 3, 2), 8},
                                                 {fix11MulDiv(5, 3, -2), -7}};
    for (const auto& [got, expected] : cases) EXPECT_EQ(got, expected);
}

// Unicode's own cases, without those for later rules and for what is left to the line.
TEST(Bidi, AgreesWithTheConformanceFile) {
    using enum BidiClass;
    const std::map<std::string, BidiClass> known = {{"AL", kAL},   {"AN", kAN}, {"BN", kBN}, {"CS", kCS},
                                                    {"EN", kEN},   {"ES", kES}, {"ET", kET}, {"L", kL},
                                                    {"NSM", kNSM}, {"ON", kON}, {"R", kR},   {"WS", kWS}};
    std::ifstream file("/usr/share/unicode/BidiTest.txt");
    std::string line, levels, word;
    int checked = 0;
    while (std::getline(file, line)) {
        // The levels hold for all the cases after them until the next such line, which has no
        // semicolon and so is skipped as a case below.
        if (line.starts_with("@Levels:")) levels = line.substr(8);
        const size_t semicolon = line.find(';');
        if (semicolon == line.npos || line[0] == '#' || line.find_first_of("IDF") != line.npos) continue;
        std::vector<BidiClass> classes;
        std::istringstream names(line.substr(0, semicolon));
        while (names >> word && known.contains(word)) classes.push_back(known.at(word));
        // The stream fails only after the last name was read. If it is still good, the loop
        // stopped at a class not in the map, and the case is left out.
        if (names) continue;
        for (const uint8_t paragraph : {0, 1}) {
            // The shift binds tighter than the mask: bit 2 asks for paragraph level 0 and bit 4
            // for level 1. Bit 1, for a direction found from the text, is not tried.
            if (!(std::stoi(line.substr(semicolon + 1)) & 2 << paragraph)) continue;
            std::istringstream expected(levels);
            for (const int level : resolveBidiLevels(classes, paragraph))
                ASSERT_TRUE(expected >> word && (word == "x" || word == std::to_string(level)))
                    << line << levels;
            ++checked;
        }
    }
    // An absent file would give no lines and leave the count at 0, which fails here.
    EXPECT_GT(checked, 45000);
}

// Lines of code points, paragraph direction, its level, levels, and more.
TEST(Bidi, PairsOfBracketsAgreeWithTheConformanceFile) {
    std::ifstream file("/usr/share/unicode/BidiCharacterTest.txt");
    std::string line;
    int checked = 0;
    while (std::getline(file, line)) {
        if (line.empty() || line[0] == '#') continue;
        std::istringstream fields(line);
        std::string codes, direction, paragraph, expected, word;
        // The direction is read only to get past it, since the next field already gives the level
        // that follows from it.
        for (std::string* field : {&codes, &direction, &paragraph, &expected})
            std::getline(fields, *field, ';');
        std::u32string text;
        std::vector<BidiClass> classes;
        bool hasControls = false;
        for (std::istringstream list(codes); list >> word;) {
            text += char32_t(std::stoul(word, nullptr, 16));
            classes.push_back(bidiClass(text.back()));
            // The range takes in the paragraph separator and the embedding, override and isolate
            // controls.
            hasControls |= text.back() >= 0x2029 && text.back() < 0x2070;
        }
        if (hasControls) continue;
        // The text goes along with the classes, since a bracket and its partner cannot be told
        // from the class alone.
        const std::vector<uint8_t> levels = resolveBidiLevels(classes, uint8_t(std::stoi(paragraph)), text);
        std::istringstream list(expected);
        // Levels of white space are not compared, as they can depend on where the line ends.
        for (size_t i = 0; i < text.size() && list >> word; ++i)
            ASSERT_TRUE(word == "x" || classes[i] == BidiClass::kWS || word == std::to_string(levels[i]))
                << line;
        ++checked;
    }
    EXPECT_GT(checked, 100);
}

TEST(Bidi, EmbeddingsOverridesAndTabs) {
    using enum BidiClass;
    using Levels = std::vector<uint8_t>;
    // The tab between the two letters falls back to the paragraph level. In the next case the
    // override makes L behave like R, at level 1, until the PDF closes it.
    EXPECT_EQ(resolveBidiLevels({kR, kS, kR}, 0), (Levels{1, 0, 1}));
    EXPECT_EQ(resolveBidiLevels({kRLO, kL, kPDF, kL}, 0), (Levels{1, 1, 0, 0}));
    // Right-to-left embeddings take the levels 1, 3, 5 and so on, up to 61 at the 31st, so the
    // last two of the 33 have no effect. The first two PDFs only cancel those, and the R at index
    // 36 is still at 61. The third closes a real embedding, and the R at index 38 drops to 59.
    std::vector<BidiClass> deep(33, kRLE);
    deep.insert(deep.end(), {kR, kPDF, kPDF, kR, kPDF, kR});
    const Levels levels = resolveBidiLevels(deep, 0);
    EXPECT_EQ((Levels{levels[33], levels[36], levels[38]}), (Levels{61, 61, 59}));
}

}  // namespace
}  // namespace fonts
