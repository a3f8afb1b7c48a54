/*
 * Paints small movies that hold one static text in a font of one glyph, and judges the pixels.
 * movie() writes the description of the movie, show() loads and paints it, and ink() and columns()
 * read the painted surface back, so they tell nothing before a paint. The letters come from an
 * installed font in most cases, so their places are compared loosely or by the gaps between them.
 */
#include "text/classic/drawing/static_device_text.h"

#include "tests/display/drawing/picture_test.h"

namespace {

// In a font of one glyph, red, with the baseline at 40. By default: an "H" of 40 pixels.
std::string movie(const std::string& glyph, const std::string& info, const std::string& options,
                  const std::string& letters = "20 03 01 00 01 90") {
    return "#movie 8 80x60 12\n#tag 10 $font 02 00 " + glyph + "\n#tag 13 $font " + info +
           " 48\n#tag 11 $text 80 00 00 32 00 00 00 25 80 00 08 10 8F $font FF 00 00 00 00 20 03 " + letters +
           " 00\n#place text - 1 " + options + "\n";
}

class StaticDeviceText : public PictureTest {
  protected:
    // Counts exact matches, so blended pixels at a letter's edge are left out. Without a match the
    // rectangle stays empty.
    Rect ink(uint32_t color) const {
        Rect found;
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 80; ++x)
                if (at(x, y) == color) found.includePoint({x, y});
        return found;
    }
    std::vector<int> columns() const {  // where something begins
        const RasterTarget& surface = *player->rendering.presentationSurface;
        std::vector<int> found;
        bool isBlank = true;
        for (int x = 0; x < surface.width(); ++x) {
            bool isInked = false;
            for (int y = 0; y < surface.height(); ++y) isInked |= at(x, y) != 0xFFFFFF;
            // Letters that touch count as one: ink in columns 3, 4 and 8 gives {3, 8}.
            if (isInked && isBlank) found.push_back(x);
            isBlank = !isInked;
        }
        return found;
    }
};

constexpr char kNoOutline[] = "10 00", kSans[] = "05 5F 73 61 6E 73 10";

TEST_F(StaticDeviceText, StandsOnItsBaselineInItsTransformedColour) {
    // Red times 0 and blue plus 255 turn the red text into 0x0000FF.
    show(movie(kNoOutline, kSans, "10 5 color=0,1,1,1,0,0,255,0"));
    const Rect letter = ink(0x0000FF);
    // The baseline at 40 is moved down by 5, so row 44 is the last one above it.
    const Rect expected{14, 34, 18, 44};
    EXPECT_TRUE(Rect::nearlyEqualRaw(&letter.xmin, &expected.xmin, 1, 4))
        << letter.xmin << ' ' << letter.xmax << ' ' << letter.ymin << ' ' << letter.ymax;
    EXPECT_EQ(at(24, 42), 0xFFFFFFu);  // between its legs
}

// Whatever font draws them, and however wide the text is drawn.
TEST_F(StaticDeviceText, LettersStandWhereTheMovieHasSetThem) {
    constexpr char kTwoOf16Pixels[] = "40 01 02 00 02 58 00 02 58";  // 30 pixels from one to the next
    show(movie(kNoOutline, kSans, "0 0", kTwoOf16Pixels));
    std::vector<int> begins = columns();
    ASSERT_EQ(begins.size(), 2u);
    EXPECT_EQ(begins[1] - begins[0], 30);

    show(movie(kNoOutline, kSans, "0 0 scale=2,1", kTwoOf16Pixels));
    begins = columns();
    ASSERT_EQ(begins.size(), 2u);
    EXPECT_NEAR(begins[1] - begins[0], 60, 1);
    const Rect letters = ink(0xFF0000);
    // Only the width is doubled, so the height stays that of the unscaled letters.
    EXPECT_NEAR(letters.ymax - letters.ymin, 11, 1);
    EXPECT_GT(letters.xmax, 75);  // the second is 20 pixels wide, and cut off
}

// In an enlarged window, where most of them lie between two pixels.
TEST_F(StaticDeviceText, LettersMoveTogether) {
    constexpr char kFour[] = "F0 00 04 00 00 F1 00 00 F7 00 00 FD 00 00 F1";
    for (const char* quality : {"LOW", "HIGH"}) {
        show(movie(kNoOutline, kSans, "0 0", kFour), 100, 75);
        player->setQuality(quality);
        std::vector<int> atFirst;
        // The window is 1.25 times the movie's size, so a twip moves the text by a sixteenth of a
        // pixel.
        for (int32_t x = 0; x < kTwipsPerPixel; ++x) {
            player->child(1)->matrix.tx = x;
            player->child(1)->invalidate();
            paint();
            std::vector<int> begins = columns();
            ASSERT_EQ(begins.size(), 4u);
            // The copy in first is needed because the loop sets begins[0] to 0 at once. What
            // remains are gaps, which no shift may change.
            for (const int first = begins[0]; int& begin : begins) begin -= first;
            if (x == 0) atFirst = begins;
            EXPECT_EQ(begins, atFirst) << quality << ' ' << x;
        }
    }
}

TEST_F(StaticDeviceText, MissingFontsHaveAStandIn) {
    // These differ in their last byte, and with each of them something red must appear.
    for (const char* info : {"02 51 51 10", "02 51 51 20", "02 51 51 00"}) {
        show(movie(kNoOutline, info, "0 0"));
        EXPECT_FALSE(ink(0xFF0000).isEmpty()) << info;
    }
    show(movie(kNoOutline, kSans, "20 0 rotate=10"));  // only an upright text can be drawn
    EXPECT_TRUE(ink(0xFF0000).isEmpty());
}

TEST_F(StaticDeviceText, OutlinesOfTheMovieComeFirst) {
    // The same device font is named as above, but the glyph's own outline has to win.
    show(movie("10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00", kSans,
               "0 0"));
    EXPECT_EQ(at(14, 37), 0xFF0000u);  // a box
}

}  // namespace
