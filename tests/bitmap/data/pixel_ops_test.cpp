/*
 * Checks the pixel operations against simple models that compute one pixel at a time. In the
 * Transfers tests, deal() draws pictures, a rectangle and a point, expected() applies the model to
 * a copy of the destination, and only then does the real operation run, since it overwrites what
 * the model reads. The remaining tests use fixed values for far coordinates, the cutting of
 * rectangles and the colour transform, and compare results with and without worker threads.
 */
#include "bitmap/data/pixel_ops.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "bitmap/data/color_ops.h"
#include "foundation/worker_pool.h"
#include "tests/bitmap/data/test_pictures.h"

namespace {

// Calls channel with the shifts 0, 8, 16 and 24, that is blue, green, red and alpha, and puts the
// results together.
uint32_t byChannel(auto channel) {
    uint32_t pixel = 0;
    for (int shift = 0; shift < 32; shift += 8) pixel |= uint32_t(channel(shift)) << shift;
    return pixel;
}

// Empty outside the picture, which is how the models clip without computing any rectangle.
std::optional<uint32_t> pixelIn(const RasterTarget& picture, int x, int y) {
    if (x < 0 || y < 0 || x >= picture.width() || y >= picture.height()) return {};
    return *pixelAddress(picture, x, y);
}

// Random pictures, rectangles and points, often outside, and often with the destination as the source.
class Transfers : public testing::Test {
  protected:
    // Both ends are included.
    int between(int low, int high) { return low + int(random() % (high - low + 1)); }
    Picture picture() {
        const int width = between(1, 24), height = between(1, 8);
        return randomPicture(random, width, height, between(0, 2));
    }
    void deal() {
        destination = picture();
        other = picture();
        source = between(0, 2) ? other.get() : destination.get();
        const Point corner{between(-3, 8), between(-3, 3)};
        // The order is xmin, xmax, ymin, ymax. Sizes start at -1, so empty and inverted rectangles
        // come up too. Braces evaluate from left to right, which keeps the random sequence the
        // same everywhere.
        rect = {corner.x, corner.x + between(-1, 30), corner.y, corner.y + between(-1, 9)};
        point = {between(-3, 8), between(-3, 3)};
    }
    // model(source pixel, destination pixel, place in the rectangle) for each pixel that both pictures have.
    Pixels expected(const std::function<uint32_t(uint32_t, uint32_t, Point)>& model) const {
        // Results go into this copy while the model reads the untouched pictures. So where source
        // and destination are the same picture, an overlapping transfer must act as if the source
        // had been copied first.
        Pixels pixels = pixelsOf(*destination);
        for (int y = 0; y < rect.height(); ++y) {
            for (int x = 0; x < rect.width(); ++x) {
                const auto s = pixelIn(*source, rect.xmin + x, rect.ymin + y);
                const auto d = pixelIn(*destination, point.x + x, point.y + y);
                if (!s || !d) continue;
                // An opaque destination keeps full alpha whatever the model returns.
                pixels[(point.y + y) * destination->width() + point.x + x] =
                    model(*s, *d, {x, y}) | (isTransparent(*destination) ? 0 : kOpaque);
            }
        }
        return pixels;
    }
    // For operations defined on colours not multiplied by alpha: both pixels are divided first,
    // and storedPixel() brings the result into the form of the destination.
    Pixels expectedStraight(auto model) const {
        return expected([&](uint32_t s, uint32_t d, Point) {
            return storedPixel(*destination, model(unmultiplyPixel(s), unmultiplyPixel(d)));
        });
    }
    Transfer transfer() { return {*source, *destination, rect, point}; }

    static constexpr int kRounds = 2000;
    // A fixed seed, and a fresh fixture for each test, make the round printed on failure
    // repeatable.
    std::mt19937 random{1};
    Picture destination, other;
    const RasterTarget* source;
    Rect rect;
    Point point;
};

TEST_F(Transfers, CopyPixels) {
    for (int round = 0; round < kRounds; ++round) {
        deal();
        const Picture mask = picture();
        // The third mask is the destination itself, so the mask too must be read as it was before
        // the copy.
        const RasterTarget* const masks[] = {nullptr, mask.get(), destination.get()};
        const CopyOptions options{bool(between(0, 1)), masks[round % 3], {between(-2, 4), between(-2, 2)}};
        const Pixels wanted = expected([&](uint32_t s, uint32_t d, Point at) {
            if (options.alpha) {
                const auto m =
                    pixelIn(*options.alpha, options.alphaPoint.x + at.x, options.alphaPoint.y + at.y);
                // Where the mask has no pixel, nothing is copied.
                if (!m) return d;
                // Scaling shifts by 8 instead of dividing by 255, so even alpha 255 would turn 255
                // into 254. Hence a full mask pixel skips it.
                if (*m < kOpaque) s = byChannel([&](int i) { return (s >> i & 255) * (*m >> 24) >> 8; });
            }
            if (options.copyAlpha && isTransparent(*destination)) return s;
            // The factor 256 - alpha makes both ends exact: alpha 0 gives 256 * d >> 8 = d, and
            // alpha 255 gives d >> 8 = 0, leaving the source.
            return byChannel(
                [&](int i) { return (s >> i & 255) + ((256 - (s >> 24)) * (d >> i & 255) >> 8); });
        });
        copyPixels(*source, *destination, rect, point, options);
        ASSERT_EQ(pixelsOf(*destination), wanted) << round;
    }
}

TEST_F(Transfers, CopyChannelAndMerge) {
    // Indexed by channel flag: 1, 2, 4 and 8 are red, green, blue and alpha. From -1, for no
    // single channel, the value 0 is copied.
    constexpr int kShiftOfChannel[] = {-1, 16, 8, -1, 0, -1, -1, -1, 24};
    for (int round = 0; round < kRounds; ++round) {
        deal();
        const int from = between(0, 8), to = 1 << between(0, 3);
        Pixels wanted = expectedStraight([&](uint32_t s, uint32_t d) {
            const uint32_t value = kShiftOfChannel[from] < 0 ? 0 : s >> kShiftOfChannel[from] & 255;
            return byChannel([&](int i) { return i == kShiftOfChannel[to] ? value : d >> i & 255; });
        });
        copyChannel(transfer(), from, to);
        ASSERT_EQ(pixelsOf(*destination), wanted) << round;

        // Indexed by shift / 8, so blue comes first, while merge() takes red first. Green at 0
        // keeps the destination and red at 256 takes the source whole, which pins both ends of the
        // range.
        const uint32_t m[] = {uint32_t(between(0, 256)), 0, 256, uint32_t(between(0, 256))};
        // Computed anew, because copyChannel() has changed the destination, which may also be the
        // source.
        wanted = expectedStraight([&](uint32_t s, uint32_t d) {
            return byChannel(
                [&](int i) { return ((s >> i & 255) * m[i / 8] + (d >> i & 255) * (256 - m[i / 8])) / 256; });
        });
        merge(transfer(), {m[2], m[1], m[0], m[3]});
        ASSERT_EQ(pixelsOf(*destination), wanted) << round;
    }
}

TEST_F(Transfers, Threshold) {
    for (int round = 0; round < kRounds; ++round) {
        deal();
        const ThresholdTest test{ThresholdTest::Operation(round % 6), uint32_t(random()), 0x80008001,
                                 0x12345678, bool(between(0, 1))};
        int count = 0;
        const Pixels wanted = expected([&](uint32_t s, uint32_t d, Point) {
            // Both sides are masked before they are compared.
            const uint32_t a = s & test.mask, b = test.threshold & test.mask;
            const bool holds[] = {(a < b), (a > b), a == b, a != b, a <= b, a >= b};
            // Counts the pixels that pass, not those written: with copySource the others are
            // written too.
            count += holds[test.operation];
            return holds[test.operation] ? test.color : test.copySource ? s : d;
        });
        ASSERT_EQ(threshold(transfer(), test), count);
        ASSERT_EQ(pixelsOf(*destination), wanted) << round;
    }
}

TEST_F(Transfers, Scroll) {
    for (int round = 0; round < kRounds; ++round) {
        deal();
        source = destination.get();
        rect = boundsOf(*source);
        // Pixels that nothing is scrolled onto keep their old value, as expected() skips places
        // without a source.
        const Pixels wanted = expected([](uint32_t s, uint32_t, Point) { return s; });
        scrollPixels(*destination, point.x, point.y);
        ASSERT_EQ(pixelsOf(*destination), wanted) << round;
    }
}

TEST(PixelOps, FarCoordinatesDoNotWrapAround) {
    const Picture picture = pictureOf(2, true, {1, 2, 3, 4});
    scrollPixels(*picture, INT32_MIN, 0);
    scrollPixels(*picture, 0, INT32_MAX);
    // This rectangle is wider than 32 signed bits can tell, and adding its width to the point
    // would overflow as well.
    EXPECT_EQ(copyPixels(*picture, *picture, {INT32_MIN, INT32_MAX, 0, 2}, {INT32_MAX, 0}), Rect());
    EXPECT_EQ(pixelsOf(*picture), Pixels({1, 2, 3, 4}));
    // From INT32_MIN to INT32_MIN + 1 is a move by one, so the 1 at the top left lands at the
    // bottom right.
    EXPECT_EQ(copyPixels(*picture, *picture, {INT32_MIN, INT32_MAX, 0, 1}, {INT32_MIN + 1, 1}),
              (Rect{1, 2, 1, 2}));
    EXPECT_EQ(pixelsOf(*picture), Pixels({1, 2, 3, 1}));
}

TEST(PixelOps, SubtractsRectangles) {
    Rect parts[4];
    // Takes the first rectangle out of the second and gives the rest as left, right, above.
    // Nothing is left below, because the hole reaches past row 10.
    ASSERT_EQ(subtractRect({2, 4, 3, 20}, {0, 10, 0, 10}, parts), 3);
    EXPECT_EQ(std::vector(parts, parts + 3),
              (std::vector<Rect>{{0, 2, 0, 10}, {4, 10, 0, 10}, {2, 4, 0, 3}}));
    EXPECT_EQ(subtractRect({0, 10, 0, 10}, {2, 4, 3, 5}, parts), 0);
    // Ends are exclusive, so rectangles that meet at x = 2 share no pixel and the second comes
    // back whole.
    ASSERT_EQ(subtractRect({0, 2, 0, 10}, {2, 4, 3, 5}, parts), 1);
    EXPECT_EQ(parts[0], (Rect{2, 4, 3, 5}));
}

TEST(PixelOps, ColorTransformTakesItsThreeWays) {
    const struct {
        const char* what;
        // Multipliers count in 256ths: 128 turns 0x81 into 0x40. Offsets apply to colours not
        // multiplied by alpha: in the case "tables", red 0x40 under alpha 0x40 is full red, and
        // becomes 0x7F when alpha rises by 63 to 0x7F.
        ColorTransform transform;
        bool transparent;
        uint32_t before, after;
    } cases[] = {
        {"alpha alone", {.alphaMultiplier = 128}, true, 0x81FF4002, 0x407F2001},
        {"alpha alone, above 1", {.alphaMultiplier = 512}, true, 0x40201000, 0x40201000},
        {"alpha alone, below 0", {.alphaMultiplier = -1}, true, 0x40201000, 0},
        {"opaque stays so", {.alphaMultiplier = 128}, false, 0xFFFF4002, 0xFF7F2001},
        {"arithmetic",
         {.redMultiplier = -256, .redOffset = 255, .blueOffset = 300},
         false,
         0xFF104002,
         0xFFEF40FF},
        {"tables", {.alphaOffset = 63, .greenOffset = 128}, true, 0x40400000, 0x7F7F4000},
        {"nothing from nothing", {.alphaOffset = 255}, true, 0, 0},
    };
    for (auto c : cases) {
        const Picture picture = pictureOf(2, c.transparent, {c.before, c.before});
        // Has to follow the setting of the fields, which is why the loop takes each case by value.
        c.transform.updateFlags();
        // The rectangle starts at column 1 and reaches beyond the picture, so the first pixel must
        // stay and the second change.
        colorTransform(*picture, {1, 5, -1, 5}, c.transform);
        EXPECT_EQ(pixelsOf(*picture), Pixels({c.before, c.after})) << c.what;
    }
}

TEST(PixelOps, ThreadsDoNotShow) {
    WorkerPool pool(4, false);
    ColorTransform transform{.redMultiplier = 100, .blueOffset = 9};
    transform.updateFlags();
    auto result = [&](WorkerPool* workers) {
        std::mt19937 random(1);
        const Picture picture = randomPicture(random, 1001, 703, true),
                      mask = randomPicture(random, 900, 700, true);
        // The picture is copied onto itself, first down and to the left, then up and to the right,
        // so that threads working on separate parts could overwrite pixels that others still need.
        copyPixels(*picture, *picture, boundsOf(*picture), {-3, 5}, {.copyAlpha = false, .workers = workers});
        copyPixels(*picture, *picture, boundsOf(*picture), {2, -1},
                   {.alpha = mask.get(), .workers = workers});
        colorTransform(*picture, {1, 1000, 2, 700}, transform, workers);
        return pixelsOf(*picture);
    };
    // Compared inside EXPECT_TRUE so that a failure does not print some 700000 pixels.
    EXPECT_TRUE(result(&pool) == result(nullptr));
}

}  // namespace
