/*
 * Checks the arithmetic on single premultiplied pixels and the compositing of whole rows. Expected
 * values come from the formulas written out per channel or from constants worked out by hand, so a
 * change of rounding by one step fails.
 */
#include "bitmap/data/pixel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "bitmap/data/pixel_rows.h"

TEST(Pixel, ScalingRoundsAsNamedInEveryChannel) {
    for (uint32_t c = 0; c < 256; ++c) {
        for (uint32_t a = 0; a < 256; ++a) {
            const uint32_t pixel = makePixel(c, 255, 0, c);
            auto expected = [&](auto f) { return makePixel(f(c), f(255), 0, f(c)); };
            // The three roundings differ: for v = 1 and a = 128 the nearest gives 255 / 255 = 1,
            // the one that rounds down 128 / 255 = 0, and 256ths take 129 / 256 = 0.
            ASSERT_EQ(scalePixelAlpha(pixel, a), expected([a](uint32_t v) { return (v * a + 127) / 255; }));
            ASSERT_EQ(scalePixelAlphaDown(pixel, a), expected([a](uint32_t v) { return v * a / 255; }));
            ASSERT_EQ(scalePixelBy256ths(pixel, a + 1),
                      expected([a](uint32_t v) { return v * (a + 1) / 256; }));
        }
    }
}

TEST(Pixel, ColoursAboveTheirAlphaStopAtWhite) {
    EXPECT_EQ(unmultiplyPixel(0x01010101), 0x01FFFFFFu);
    EXPECT_EQ(unmultiplyPixel(0x80800000), 0x80FF0000u);
    EXPECT_EQ(unmultiplyPixel(0x1000FF00), 0x1000FF00u);
    // The source's alpha is 16, so 240 / 256 of what is below remains: 0x10 becomes 0x0F, while
    // green would be 255 + 239 and stops at 255.
    EXPECT_EQ(pixelOver(0x1000FF00, 0xFF10FF10), 0xFF0FFF0Fu);
    EXPECT_EQ(pixelOver(0x00FFFFFF, 0x80102030), 0x80102030u);
}

TEST(Pixel, RowsAreCompositedByTheirFormulaInAllForms) {
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        // Lengths run from 0 to 40. As 41 and 3 share no factor, 123 rounds bring each length
        // together with opaque, empty and mixed sources.
        std::vector<uint32_t> source(round % 41), below(source.size()), expected;
        for (size_t x = 0; x < source.size(); ++x) {
            const int sort = round % 3 == 2 ? random() % 3 : round % 3;
            source[x] = sort == 0 ? random() | kOpaque : sort == 1 ? random() & ~kOpaque : random();
            below[x] = random();
            expected.push_back(0);
            for (int shift = 0; shift < 32; shift += 8) {
                const uint32_t s = source[x] >> shift & 255, d = below[x] >> shift & 255;
                const uint32_t over = std::min(s + ((256 - alphaOf(source[x])) * d >> 8), 255u);
                // A source of alpha 0 leaves the pixel below as it is, even if its colour channels
                // are not zero.
                expected.back() |= (alphaOf(source[x]) ? over : d) << shift;
            }
        }
        for (auto* form : {rowOverPlain, rowOver}) {
            std::vector<uint32_t> row = below;
            form(source.data(), row.data(), row.size());
            ASSERT_EQ(row, expected) << (form == rowOver ? "the best form" : "the plain form");
        }
    }
}
