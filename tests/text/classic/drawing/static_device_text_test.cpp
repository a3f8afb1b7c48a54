#include "text/classic/drawing/static_device_text.h"

#include "tests/display/drawing/picture_test.h"

namespace {

// A red "H" of 40 pixels with its baseline at 40, in a font of one glyph.
std::string movie(const std::string& glyph, const std::string& info, const std::string& options) {
    return "#movie 8 80x60 12\n#tag 10 $font 02 00 " + glyph + "\n#tag 13 $font " + info +
           " 48\n#tag 11 $text 80 00 00 32 00 00 00 25 80 00 08 10 8F $font FF 00 00 00 00 20 03 20 03 01 00 "
           "01 "
           "90 00\n#place text - 1 " +
           options + "\n";
}

class StaticDeviceText : public PictureTest {
  protected:
    Rect ink(uint32_t color) const {
        Rect found;
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 80; ++x)
                if (at(x, y) == color) found.includePoint({x, y});
        return found;
    }
};

constexpr char kNoOutline[] = "10 00", kSans[] = "05 5F 73 61 6E 73 10";

TEST_F(StaticDeviceText, StandsOnItsBaselineInItsTransformedColour) {
    show(movie(kNoOutline, kSans, "10 5 color=0,1,1,1,0,0,255,0"));
    const Rect letter = ink(0x0000FF);
    const Rect expected{14, 34, 18, 44};
    EXPECT_TRUE(Rect::nearlyEqualRaw(&letter.xmin, &expected.xmin, 1, 4))
        << letter.xmin << ' ' << letter.xmax << ' ' << letter.ymin << ' ' << letter.ymax;
    EXPECT_EQ(at(24, 42), 0xFFFFFFu);  // between its legs
}

TEST_F(StaticDeviceText, NeedsAnInstalledWesternFontAndAnUprightText) {
    for (const std::string& source :
         {movie(kNoOutline, "02 51 51 10", "0 0"), movie(kNoOutline, "05 5F 73 61 6E 73 20", "0 0"),
          movie(kNoOutline, kSans, "20 0 rotate=10")}) {
        show(source);
        EXPECT_TRUE(ink(0xFF0000).isEmpty()) << source;
    }
}

TEST_F(StaticDeviceText, OutlinesOfTheMovieComeFirst) {
    show(movie("10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00", kSans,
               "0 0"));
    EXPECT_EQ(at(14, 37), 0xFF0000u);  // a box
}

}  // namespace
