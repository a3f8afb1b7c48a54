/*
 * Turns text into a short string of glyph numbers and pen positions, so that one comparison covers
 * glyph choice, order and placement. The fixture's characters() gives each character a font,
 * shaped() runs the analysis and shaping steps, and picture() sets the result on one line and
 * prints it. Tests that need special formats change the run between characters() and shaped(),
 * since shaping reads them. The last two tests look at the run itself: where the cursor may stop,
 * and how many entries remain after case mapping and shaping.
 */
#include <gtest/gtest.h>

#include "tests/fonts/text_fixture.h"

namespace fonts::test {
namespace {

// "glyph@x,y" from left to right, for text of one direction.
std::string picture(GlyphRun run) {
    // The trailing part starts at the end of the run, so it is empty and spaces at the end are
    // placed like other glyphs. The run is a copy, so the caller's run keeps its state.
    LineFinisher::orderLine(run, 0, run.count(), run.count(), 0);
    std::string text;
    for (int i = 0; i < run.count(); ++i) {
        // Right-to-left runs are read from the back, which keeps the printed positions going from
        // left to right. The first glyph decides for the whole run, so text of mixed direction
        // would be printed in the wrong order. An empty run never gets here.
        const GlyphRecord& glyph = run[run[0].isRightToLeft() ? run.count() - 1 - i : i];
        text += (i ? " " : "") + std::to_string(glyph.code) + "@" + std::to_string(glyph.penX);
        if (glyph.penY) text += "," + std::to_string(glyph.penY);
    }
    // The error is kept in the run rather than thrown, so a failed step anywhere before this shows
    // up as a picture that matches no expected glyphs.
    return failed(run.error) ? "error" : text;
}

std::string picture(std::u16string_view text, const char* path) {
    return picture(shaped(characters(text, font(path))));
}

// The expected glyphs are those of `hb-shape --no-glyph-names --remove-default-ignorables`.
TEST(Shaping, AgreesWithHarfBuzz) {
    // Positions show both substitution and spacing. In "office" glyph 5044 stands for "ffi", so
    // four glyphs cover six letters; with U+200C after the first f, that f stays alone as 73 and
    // 5042 covers only "fi". A number after the comma is a vertical offset, left out when it is
    // zero. Most expectations hold for the installed version of a font only, as glyph numbers may
    // move when a font is rebuilt.
    const std::tuple<const char*, const char16_t*, const char*> cases[] = {
        {kSans, u"office AVA To",
         "82@0 5044@1253 70@3233 72@4359 3@5619 36@6270 57@7540 36@8810 3@10211 55@10862 82@11765"},
        {kSans, u"q̣́ x̂", "84@0 724@1160,-429 690@1135 3@1300 91@1951 691@3073"},
        {kSans, u"ê\u0323i\u0301e\u0323\u0302", "2501@0 175@1260 2501@1829"},
        {kSans, u"of\u200Cfice", "82@0 73@1253 5042@1974 70@3264 72@4390"},
        {kSans, u"سلام", "1390@0 5366@1268 5293@2490"},
        {kSans, u"العربية", "5262@0 5358@1098 5259@1716 5288@2286 5318@3416 5337@4404 1365@5028"},
        {kSans, u"مُحَمَّد", "5284@0 6020@1113,-350 5342@1075 1399@2347,-200 5278@2259 1400@3619,-350 5341@3581"},
        {kSans, u"بلا", "5366@0 5259@1222"},
        {kMono, u"صينيّة", "3151@0 1154@1172,-280 3247@1233 3235@2466 3247@3699 3190@4932"},
        {kSans, u"שָׁלוֹם", "1332@0 1306@1359 1324@1359 1331@1917 1305@3081 1314@3081 1344@3081"},
        {kCantarell, u"Waffle fjord AVATAR",
         "223@0 244@980 311@1492 490@1832 287@2450 1109@2978 311@3198 341@3538 370@3784 409@4351 280@4728 "
         "1109@5298 1@5518 222@6144 1@6747 187@7373 1@7939 165@8565"},
        {kCantarell, u"Привет", "514@0 606@699 596@1270 586@1849 591@2374 608@2902"},
        {kHindi, u"हिन्दी", "368@0 362@266 541@793 343@1187 369@1728"},
        {kHindi, u"क्षत्रिय", "520@0 368@657 593@923 352@1462"},
        {kHindi, u"कर्मों", "326@0 351@749 674@1328"},
        {kHindi, u"विद्यार्थी", "368@0 358@266 639@809 367@1524 342@1790 577@2475"},
        {kHindi, u"स्पिडवर्ड्स", "549@0 557@266 347@789 338@1325 358@1956 534@2499 361@3130 513@3777,1"},
        {kHindi, u"राष्ट्र", "353@0 367@436 650@702 516@1175,-110"},
        {kHindi, u"ज़्यादा", "562@0 352@599 367@1195 343@1461 367@2002"},
        {kHindi, u"श्रृंखला", "517@0 372@709 307@711,-2 327@709 355@1534 367@2261"},
        {kHindi, u"क्\u200Cष", "326@0 382@499,-19 360@749"},
        {kHindi, u"महान्", "351@0 362@579 367@1106 345@1372 382@1957"},
        {kTelugu, u"పోర్ట్", "654@0 732@907 760@1447"},
        {kTelugu, u"టెక్స్ట్\u200Cకు", "536@0 706@742 783@1215 822@1558 801@2100"},
        {kTelugu, u"మీట్\u200D\u200Cకు", "514@0 716@963 801@1703"},
        {kTelugu, u"అక్షర", "308@0 790@677 348@1188"},
        {kKannada, u"ನಲ್ಲಿ", "86@0 649@702"},
        {kKannada, u"ಮೊದಲು", "417@0 84@1512 95@2244 107@3007"},
        {kKannada, u"ಈಸ್ಟ್", "56@0 543@992 619@1828"},
        {kOdia, u"ଦ୍ୱାରା", "38@0 314@710 57@710 47@956 57@1701"},
        {kSinhala, u"පරීක්\u200Dෂණ", "49@0 205@676 138@1279 41@2515"},
        {kSinhala, u"ක්\u200Dෂේත්\u200Dර", "74@0 137@710 302@1946"},
        {kSinhala, u"ධර්\u200Dම", "46@0 504@740"},
        {kThai, u"น้ำ", "234@0 282@594 278@574 259@668"},
        {kThai, u"ที่ปู่", "232@0 262@691 277@691 236@691 331@1228 266@1327"},
        {kThai, u"ญู่ป้า", "336@0 331@800 266@800 236@800 332@1237 259@1436"},
        {kJapanese, u"か\u3099", "608@0"},
        {kThai, u"ภาษาไทย", "241@0 259@712 250@1150 259@1816 273@2254 232@2703 243@3394"},
    };
    for (const auto& [path, text, expected] : cases) EXPECT_EQ(picture(text, path), expected);
}

TEST(Shaping, TextsThatLookAlike) {
    constexpr char16_t kHalfPairs[] = {0xDE00, 'a', 0xD83D, 0};
    // Both texts must give the same glyphs at the same places. CR LF together count as a single
    // space, and ignorable characters leave neither a glyph nor a gap.
    const std::tuple<const char*, const char16_t*, const char16_t*> cases[] = {
        {kSans, u"a\tb\r\n", u"a b "},         {kSans, u"a\u00AD\u0001b\uFE00", u"ab"},
        {kSans, u"\u202E(\u202C", u")"},       {kSans, kHalfPairs, u"\uFFFDa\uFFFD"},
        {kSans, u"ب\u200D", u"\uFE91"},        {kThai, u"ก่ำ", u"กํ่า"},
        {kJapanese, u"a\u2011b", u"a\u2010b"}, {kHindi, u"क\u2011क", u"क-क"}};
    for (const auto& [path, text, same] : cases)
        EXPECT_EQ(picture(text, path), picture(same, path)) << picture(same, path);
}

// Fonts of the first Indic convention have other tags for the same scripts.
TEST(Shaping, OldScriptTagsGiveTheSameWords) {
    // A copy, because the tag is overwritten below and the cached bytes serve the other tests.
    std::vector<uint8_t> file = fileBytes(kHindi);
    constexpr std::string_view kNewTag = "dev2";
    // Changing the first letter makes the tag unknown to the shaper, which then has to find the
    // script under another tag. It also makes the next search pass over this place, so the loop
    // moves on without advancing the iterator itself.
    for (auto at = file.begin();
         (at = std::search(at, file.end(), kNewTag.begin(), kNewTag.end())) != file.end();)
        *at = 'D';
    FontError error = FontError::kNone;
    const std::unique_ptr<SfntFont> old = SfntFont::open(error, file);
    for (const char16_t* text : {u"क्र्य", u"चन्द्र्", u"राष्ट्र", u"कर्म", u"वर्क्"})
        EXPECT_EQ(picture(shaped(characters(text, *old))), picture(text, kHindi));
}

// Formats that belong between two characters sit on the boundary before the second one: boundary 1
// parts f from i, boundary 3 parts A from V. Without the ligature f and i are glyphs 73 and 76.
// Without kerning A takes 2691 - 1290 = 1401 units before V, against 7540 - 6270 = 1270 in the
// first test.
TEST(Shaping, FormatsSwitchFeatures) {
    GlyphRun plain = characters(u"fiAV", font(kSans));
    plain.boundary(1).ligatureLevel = LigatureLevel::kMinimum;
    plain.boundary(3).kerning = Kerning::kOff;
    EXPECT_EQ(picture(shaped(plain)), "73@0 76@721 36@1290 57@2691");

    // The same digit twice, so only the format of the second one can make the glyphs differ.
    GlyphRun digits = characters(u"11", font(kCantarell));
    digits[1].digitCase = DigitCase::kOldStyle;
    digits = shaped(digits);
    EXPECT_NE(digits[0].code, digits[1].code);

    // The steps are called one by one because the rotation has to be resolved after the analysis
    // and before shaping, where shaped() leaves no gap. The bracket must then get another glyph
    // than the font's plain one for that character.
    GlyphRun vertical = characters(u"「a", font(kJapanese));
    vertical[0].rotation = vertical[1].rotation = Rotation::kAuto;
    TextAnalysis::analyse(vertical, 0);
    TextAnalysis::resolveRotation(vertical, Rotation::kQuarter, Rotation::kNone);
    Shaping::shapeRun(vertical, nullptr);
    EXPECT_NE(vertical[0].code, font(kJapanese).glyphFor(vertical.error, U'「'));
    EXPECT_EQ(vertical[1].rotation, Rotation::kNone);

    // U+2005 is a quarter of an em wide. The font size equals the units per em, so the advance can
    // be compared with design units directly.
    EXPECT_EQ(shaped(characters(u"\u2005", font(kHindi)))[0].xAdvance, font(kHindi).unitsPerEm() / 4);
}

TEST(TextAnalysis, AtomsAndWords) {
    using Indices = std::vector<uint32_t>;
    // Boundaries count UTF-16 units, leave out 0 and include the end of the text. In the first
    // case CR LF is one step from 1 to 3, e with its accent goes to 5, and the surrogate pair to
    // 7. With wordsOnly set, the apostrophe in "don't" and the point in "3.5" do not split a word,
    // but the final point in "a." does.
    const std::tuple<const char16_t*, bool, Indices> cases[] = {
        {u"a\r\ne\u0301\U0001F600", false, {1, 3, 5, 7}},
        {u"क्\u200Dकिक", false, {5, 6}},
        {u"\u1100\u1161\u11A8เกก", false, {3, 5, 6}},
        {u"don't 3.5 a.", true, {5, 6, 9, 10, 11, 12}},
        {u"a\u00ADb_1 a.1", true, {5, 6, 7, 8, 9}}};
    for (const auto& [text, wordsOnly, expected] : cases) {
        GlyphRun run = characters(text, font(kSans));
        TextAnalysis::analyse(run, 0);
        Indices found;
        for (auto at = run.nextBoundary(0, wordsOnly); at; at = run.nextBoundary(*at, wordsOnly))
            found.push_back(*at);
        EXPECT_EQ(found, expected);
        // Stepping back from the second boundary must give the first, so each case needs at least
        // two. At the start there is nothing to step back to.
        EXPECT_EQ(run.previousBoundary(expected[1], wordsOnly), expected[0]);
        EXPECT_FALSE(run.previousBoundary(0, wordsOnly));
    }
}

// This would take minutes if each edit moved the rest of the run.
TEST(GlyphRun, ManyEditsInOnePass) {
    std::u16string text;
    for (int i = 0; i < 50000; ++i) text += u"ß\u200D";
    GlyphRun run = characters(text, font(kSans));
    // Each ß becomes two letters and its joiner stays, which makes 50000 * 3 = 150000.
    EXPECT_EQ(TextAnalysis::applyCase(run, 0, run.count(), TextAnalysis::CaseMapping::kUpper), 150000);
    // Shaping drops the joiners, which leaves the 100000 letters S.
    EXPECT_EQ(shaped(std::move(run)).count(), 100000);
}

}  // namespace
}  // namespace fonts::test
