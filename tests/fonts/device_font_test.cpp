#include "fonts/device_font.h"

#include <gtest/gtest.h>

TEST(FontNames, GenericNamesStandForFamilies) {
    const std::pair<const char*, const char*> cases[] = {
        {"_SANS", "Helvetica"},
        {"_sans ", "_sans "},
        {"_明朝", "ヒラギノ明朝 Pro W3"},
        {"_\x96\xBE\x92\xA9", "ヒラギノ明朝 Pro W3"},
    };
    for (const auto& [name, family] : cases) EXPECT_EQ(mapGenericFontName(name), family);
}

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
    ASSERT_NE(sans, serif);
    const std::string tooLong(300, 'x');
    const std::pair<std::string_view, host::FontId> cases[] = {{"_sans", sans},
                                                               {"Nowhere,,Helvetica,Courier", sans},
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

TEST(DeviceFont, OnlyTheAscentGrowsForAGenericName) {
    const DeviceFont font{findDeviceFont("Helvetica"), 12};
    const DeviceFont::Metrics plain = font.metrics("Helvetica", 240), generic = font.metrics("_sans", 240);
    EXPECT_EQ(plain.ascent, 11);
    EXPECT_EQ(plain.descent, 3);
    EXPECT_EQ(generic.ascent, 15);
    EXPECT_EQ(generic.descent, 3);
    EXPECT_EQ(generic.halfHeight, 7);
}
