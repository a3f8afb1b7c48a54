/*
 * Checks how a list of font names leads to an installed font, and that measuring and laying out
 * text in it agrees with the platform's own layout. Widths and glyphs are compared with what the
 * host returns during the test, while mapped names, line heights and the metrics of generic fonts
 * are fixed values. The machine must offer Helvetica and Times Roman as two different fonts.
 */
#include "fonts/device_font.h"

#include <gtest/gtest.h>

// Case does not matter, but a trailing space does: such a name comes back as it is. The Japanese
// family is found both by a UTF-8 name and by one whose bytes are not UTF-8.
TEST(FontNames, GenericNamesStandForFamilies) {
    const std::pair<const char*, const char*> cases[] = {
        {"_SANS", "Helvetica"},
        {"_sans ", "_sans "},
        {"_明朝", "ヒラギノ明朝 Pro W3"},
        {"_\x96\xBE\x92\xA9", "ヒラギノ明朝 Pro W3"},
    };
    for (const auto& [name, family] : cases) EXPECT_EQ(mapGenericFontName(name), family);
}

// Sizes are in twips, twenty to a point, so the step between 139 and 140 lies at 7 points. A
// negative size or a name that is not generic leaves the height alone.
TEST(FontNames, GenericFontsStandHigherByTheirSize) {
    const struct {
        const char* name;
        int32_t value, twips, expected;
    } cases[] = {{"_sans", 10, 240, 14},  {"_typewriter", 10, 160, 10}, {"_serif", 11, 100, 13},
                 {"Arial", 10, 240, 10},  {"_sans", 10, 139, 10},       {"_sans", 10, 140, 12},
                 {"_sans", 10, -240, 10}, {"_sans", 100, 9000, 116}};
    for (const auto& c : cases)
        EXPECT_EQ(adjustGenericLineHeight(c.name, c.value, c.twips), c.expected) << c.name << c.twips;
}

TEST(FontNames, TheFirstInstalledNameCountsElseTheDefault) {
    const host::FontId sans = findDeviceFont("Helvetica"), serif = findDeviceFont("Times Roman");
    ASSERT_NE(sans, host::kNoFont);
    // Times Roman is the default, so if both were one font, a name that was found and a search
    // that failed would look the same.
    ASSERT_NE(sans, serif);
    const std::string tooLong(300, 'x');
    const std::pair<std::string_view, host::FontId> cases[] = {
        {"_sans", sans},
        {"Nowhere,,Helvetica,Courier", sans},
        {"Nowhere , Helvetica ", sans},
        {"Nowhere, _SANS", sans},
        {"Nowhere,_typewriter", findDeviceFont("Courier")},
        {"Nowhere", serif},
        {"", serif},
        {tooLong, serif}};
    for (const auto& [names, font] : cases) EXPECT_EQ(chooseDeviceFont({names}), font) << names;
}

TEST(DeviceFont, RememberedMeasuresAreThePlatformsOwn) {
    const std::u16string texts[] = {u"AVATAR fit, déjà vu", u"Привет e\u0301", std::u16string(1500, u'Ж'),
                                    u""};
    // So many sizes that all that was remembered is dropped in between.
    for (int size = 8; size < 300; ++size) {
        const DeviceFont font{findDeviceFont("Helvetica"), size, size & 3};
        for (const std::u16string& text : texts) {
            const host::TextLine line =
                host::layoutText(font.id, size, font.style, text.data(), static_cast<int>(text.size()));
            // The first call may measure afresh and the second may answer from memory, so both are
            // compared with the host's result.
            ASSERT_EQ(font.measure(text), line.width) << size;
            ASSERT_EQ(font.measure(text), line.width) << size;
            const auto glyphs = font.layOut(text);
            ASSERT_EQ(glyphs.size(), line.glyphs.size());
            for (size_t i = 0; i < glyphs.size(); ++i) {
                ASSERT_EQ(glyphs[i].glyph, line.glyphs[i].glyph);
                ASSERT_EQ(glyphs[i].x, line.glyphs[i].x);
            }
        }
    }
}

// Most fonts lack it; that of another one would stand out.
TEST(DeviceFont, AHyphenThatBreaksNoLineIsOneOfTheFont) {
    const DeviceFont font{findDeviceFont("Liberation Sans"), 20};
    const auto glyphs = font.layOut(u"e\u2011mail"), same = font.layOut(u"e\u2010mail");
    ASSERT_EQ(glyphs.size(), same.size());
    for (size_t i = 0; i < glyphs.size(); ++i) {
        EXPECT_EQ(glyphs[i].font, same[0].font);
        EXPECT_EQ(glyphs[i].glyph, same[i].glyph);
        EXPECT_EQ(glyphs[i].at, same[i].at);
    }
}

// They are as high as the fonts that authors measured, whatever is installed for them.
TEST(DeviceFont, GenericFontsHaveHeightsOfTheirOwn) {
    const struct {
        const char* names;
        int points, ascent, descent, halfHeight, version = 10;
    } cases[] = {
        {"Helvetica", 12, 11, 3, 7},   {"_sans", 12, 12, 3, 6},          {"_serif", 12, 12, 3, 6},
        {"_typewriter", 12, 12, 3, 6}, {"Nowhere, _sans", 12, 12, 3, 6}, {"Helvetica,_sans", 12, 11, 3, 7},
        {"_sans", 8, 9, 2, 4},         {"_sans", 24, 21, 6, 12},         {"_sans", 72, 65, 17, 36},
        {"_sans", 12, 9, 3, 6, 5}};
    for (const auto& c : cases) {
        // "_sans" maps to Helvetica, so the font alone cannot tell the two apart. The names are
        // therefore passed again to metrics: at 12 points one has an ascent of 11 and the other of
        // 12. In a list, the name that was found decides.
        const DeviceFont font{chooseDeviceFont({c.names}), c.points};
        const DeviceFont::Metrics metrics = font.metrics(c.names, c.points * 20, c.version);
        EXPECT_EQ(metrics.ascent, c.ascent) << c.names << c.points;
        EXPECT_EQ(metrics.descent, c.descent) << c.names << c.points;
        EXPECT_EQ(metrics.halfHeight, c.halfHeight) << c.names << c.points;
    }
}
