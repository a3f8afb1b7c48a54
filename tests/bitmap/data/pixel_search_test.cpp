/*
 * Checks flood fill, the search for the bounds of a colour and the hit tests on small pictures
 * built in memory. The random rounds run a simple second fill beside the real one and compare
 * pixels and bounds; the hit tests use fixed pixels whose values lie right on the limits.
 */
#include "bitmap/data/pixel_search.h"

#include <gtest/gtest.h>

#include "tests/bitmap/data/test_pictures.h"

TEST(PixelSearch, FloodFillReachesWhatJoinsTheSeedAndBoundsFindIt) {
    std::mt19937 random(1);
    for (int round = 0; round < 500; ++round) {
        const int width = 1 + random() % 20, height = 1 + random() % 20;
        Pixels pixels(width * height);
        for (uint32_t& pixel : pixels) pixel = random() % 3 == 0;
        const Picture picture = pictureOf(width, true, pixels);
        const Point seed{int(random() % width), int(random() % height)};

        const uint32_t old = pixels[seed.y * width + seed.x];
        Rect bounds;
        for (std::vector<Point> waiting = {seed}; !waiting.empty();) {
            const auto [x, y] = waiting.back();
            waiting.pop_back();
            // Only the four direct neighbours join. Pixels start as 0 or 1, so one that has become
            // 0x302 never equals old again and the loop ends.
            if (x < 0 || y < 0 || x >= width || y >= height || pixels[y * width + x] != old) continue;
            pixels[y * width + x] = 0x302;
            bounds.unionWith({x, x + 1, y, y + 1}, &bounds);
            waiting.insert(waiting.end(), {{x - 1, y}, {x + 1, y}, {x, y - 1}, {x, y + 1}});
        }
        ASSERT_EQ(floodFill(*picture, seed, 0x302), bounds);
        ASSERT_EQ(pixelsOf(*picture), pixels);
        // 0x300 under the mask 0xF00 and a set bit 2 each mark just the filled pixels; bit 4 is
        // set in none, which must give the zero rectangle.
        ASSERT_EQ(getColorBoundsRect(*picture, 0xF00, 0x300, true), bounds);
        ASSERT_EQ(getColorBoundsRect(*picture, 2, 0, false), bounds);
        ASSERT_EQ(getColorBoundsRect(*picture, 4, 4, true), (Rect{0, 0, 0, 0}));
    }
}

TEST(PixelSearch, FloodFillFinishesADottedField) {
    Pixels pixels(200 * 2000);
    // Ones stand where row and column are both odd, so the zeros form a single connected grid of
    // 300000 pixels.
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = i % 2 && i / 200 % 2;
    const Picture picture = pictureOf(200, true, pixels);
    floodFill(*picture, {0, 0}, 2);
    EXPECT_EQ(getColorBoundsRect(*picture, ~0u, 0, true), (Rect{0, 0, 0, 0}));
}

TEST(PixelSearch, HitTestsDifferAtTheirLimits) {
    const Picture faint = pictureOf(3, true, {0, 0x80000000, 0x80800000}),
                  solid = pictureOf(1, false, {kOpaque});
    const Point at{10, 20};
    EXPECT_FALSE(hitTestPoint({*faint, 0, at}, at));
    // This covers only the pixel of alpha 0 that the point test has just missed: at threshold 0
    // the rectangle test accepts it.
    EXPECT_TRUE(hitTestRect({*faint, 0, at}, {0, 11, 0, 21}));
    // Columns 11 and 12 both have alpha 128, yet at threshold 128 only the one with some colour is
    // hit.
    EXPECT_FALSE(hitTestPoint({*faint, 128, at}, {11, 20}));
    EXPECT_TRUE(hitTestPoint({*faint, 128, at}, {12, 20}));
    EXPECT_FALSE(hitTestPoint({*faint, 0, at}, {12, 21}));
    // The opaque picture is one pixel at 10,20, but its right and bottom edges still count for a
    // point, unlike for the rectangle below.
    EXPECT_TRUE(hitTestPoint({*solid, 255, at}, {11, 21}));
    EXPECT_FALSE(hitTestRect({*solid, 0, at}, {11, 30, 0, 30}));
    EXPECT_TRUE(hitTestBitmap({*solid, 255, {11, 20}}, {*faint, 128, at}));
    EXPECT_FALSE(hitTestBitmap({*solid, 0, {11, 20}}, {*faint, 129, at}));
    // INT32_MAX + 3 would wrap round to the other picture's columns and report a false overlap.
    EXPECT_FALSE(hitTestBitmap({*faint, 0, {INT32_MAX, 0}}, {*faint, 0, {INT32_MIN, 0}}));
}
