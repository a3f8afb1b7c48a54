/*
 * Checks how a BitmapSurface sizes its rows, reads its pixel formats, samples between pixels and
 * keeps smaller copies of itself. Tests write the pixels directly, lock the surface and then
 * compare sampled colours packed as 0xAARRGGBB. Nearest sampling takes whole pixels, the other
 * samplers take 16.16 fixed point. Half levels are pictures of their own and follow a change only
 * when they are refreshed.
 */
#include "raster/bitmap_surface.h"

#include <gtest/gtest.h>

#include "raster/raster_target.h"
#include "raster/scan/destination.h"

namespace {

// Fills a surface with 0xFF000000 | value(x, y).
template <class Value>
void fill(BitmapSurface* s, Value value) {
    for (int y = 0; y < s->height; ++y)
        for (int x = 0; x < s->width; ++x)
            reinterpret_cast<uint32_t*>(s->pixels + y * s->rowBytes)[x] = 0xFF000000 | value(x, y);
}

uint32_t nearest(const BitmapSurface& s, int x, int y) {
    return packPixel32(s.sampleNearest(x, y));
}

constexpr int64_t k1 = 0x10000;

}  // namespace

TEST(BitmapSurface, SizesOfRows) {
    // Rows are rounded up to 4 bytes, or to 16 with align16: 33 pixels of 1 bit need 5 bytes and
    // take 8, while 5 pixels of 32 bits take 20 or 32.
    struct {
        SurfaceFormat format;
        int width;
        bool align16;
        int rowBytes;
    } cases[] = {{kPalette1, 33, false, 8}, {kPalette2, 17, false, 8}, {kPalette4, 9, false, 8},
                 {kPalette8, 5, false, 8},  {kSurface15, 3, false, 8}, {kSurface32, 5, false, 20},
                 {kSurface32, 5, true, 32}, {kPalette1, 1, true, 16}};
    for (const auto& c : cases) {
        BitmapSurface s;
        ASSERT_TRUE(s.create(c.format, c.width, 2, nullptr, c.align16));
        EXPECT_EQ(s.rowBytes, c.rowBytes) << c.format;
    }
    BitmapSurface s;
    EXPECT_FALSE(s.create(kSurface32, 0, 5));
    // 70000 * 70000 pixels of 4 bytes do not fit in 32 bits, nor does a row of INT32_MAX pixels,
    // so create has to refuse both.
    EXPECT_FALSE(s.create(kSurface32, 70000, 70000));
    EXPECT_FALSE(s.create(kSurface32, INT32_MAX, 1));
    EXPECT_EQ(s.pixels, nullptr);
}

TEST(BitmapSurface, ReadsAllFormats) {
    // Three colours are in use; the indices 3 and 200 below lie beyond them and must read as 0.
    const BitmapPalette colors{3, {0xFF000000, 0xFF112233, 0x80402010, 0}};
    // Pixels narrower than a byte start at its top bit. In the 15-bit row the channel values 31, 1
    // and 0 become 255, 15 and 0.
    struct {
        SurfaceFormat format;
        std::vector<uint8_t> row;
        std::vector<uint32_t> pixels;
    } cases[] = {
        {kPalette1,
         {0b01000000, 0b10000000},
         {0xFF000000, 0xFF112233, 0xFF000000, 0xFF000000, 0xFF000000, 0xFF000000, 0xFF000000, 0xFF000000,
          0xFF112233}},
        {kPalette2, {0b00011011}, {0xFF000000, 0xFF112233, 0x80402010, 0}},
        {kPalette4, {0x12}, {0xFF112233, 0x80402010}},
        {kPalette8, {2, 200}, {0x80402010, 0}},
        {kSurface15, {0x00, 0x7C, 0x21, 0x00}, {0xFFFF0000, 0xFF000F0F}},
        {kSurface32, {1, 2, 3, 4}, {0x04030201}},
    };
    for (const auto& c : cases) {
        BitmapSurface s;
        ASSERT_TRUE(s.create(c.format, int(c.pixels.size()), 1, &colors));
        std::copy(c.row.begin(), c.row.end(), s.pixels);
        s.lock();
        for (int x = 0; x < s.width; ++x) EXPECT_EQ(nearest(s, x, 0), c.pixels[x]) << c.format << " " << x;
        EXPECT_EQ(s.hasAlpha, c.format <= kPalette8);
    }
    BitmapPalette oneUsed = colors;
    // Only the colours in use decide about alpha, and the first one is opaque.
    oneUsed.count = 1;
    BitmapSurface s;
    ASSERT_TRUE(s.create(kPalette8, 1, 1, &oneUsed));
    EXPECT_FALSE(s.hasAlpha);
}

TEST(BitmapSurface, LocksAndViews) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 4, 4));
    s.lock();
    s.lock();
    s.unlock();
    // Locks are counted, so the first of two unlocks leaves the pixels reachable.
    EXPECT_EQ(s.lockedPixels, s.pixels);
    s.unlock();
    EXPECT_EQ(s.lockedPixels, nullptr);

    SoftwareSurface target(4, 4, kPixels32Alpha);
    ASSERT_TRUE(target.allocate());
    // The order is left, right, top, bottom; clipped to the target this covers columns 2 and 3 of
    // row 0.
    target.fillRect({2, 9, -5, 1}, 0x12345678);
    s.initView(&target, 4, 4);
    s.unlock();
    EXPECT_TRUE(s.hasAlpha);
    EXPECT_EQ(nearest(s, 3, 0), 0x12345678u);
    EXPECT_EQ(nearest(s, 1, 0), 0u);
    EXPECT_EQ(nearest(s, 3, 1), 0u);
}

TEST(BitmapSurface, SamplesBetweenAndBeyondPixels) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 4, 4));
    fill(&s, [](int x, int y) { return x * 64 << 8 | y * 64; });  // green by column, blue by row
    s.lock();
    // Positions outside are pulled to the edge, here to column 0 and row 3, whose blue is 3 * 64 =
    // 0xC0.
    EXPECT_EQ(nearest(s, -5, 1000), 0xFF0000C0u);
    struct {
        int64_t x, y;
        uint32_t color;
    } cases[] = {
        {k1, k1, 0xFF004040},
        {k1 + k1 / 2, k1, 0xFF006040},
        {k1, k1 + k1 / 4, 0xFF004050},
        {-k1 / 2, 2 * k1, 0xFF000080},  // nothing of the second column shows left of the first
        {-9 * k1, -k1 / 4, 0xFF000000},
        {3 * k1 + k1 / 2, 0, 0xFF00C000},
        {90000 * k1, 90000 * k1, 0xFF00C0C0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(packPixel32(s.sampleBilinear(c.x, c.y)), c.color) << c.x << " " << c.y;
        // With a footprint of one pixel, filtering has to agree with the bilinear result.
        EXPECT_EQ(packPixel32(s.sampleFiltered(c.x, c.y, k1, k1, true, 32)), c.color) << c.x << " " << c.y;
    }
    // Reduced, it is the mean of what a pixel covers.
    const ColorQuad mean = s.sampleFiltered(0, 0, 4 * k1 - 1, 4 * k1 - 1, true, 32);
    // The four columns hold 0, 64, 128 and 192, and their mean is 96.
    EXPECT_NEAR(mean.green, 96, 1);
    EXPECT_NEAR(mean.blue, 96, 1);
    // Transparent pixels count only where the fill is translucent.
    reinterpret_cast<uint32_t*>(s.pixels)[0] = 0;
    // For an opaque fill the clear pixel is left out of the alpha; in the next check it is
    // averaged in and pulls the alpha down.
    EXPECT_GT(s.sampleFiltered(0, 0, 2 * k1 - 1, k1 + 1, true, 32).alpha, 250);
    EXPECT_LT(s.sampleFiltered(0, 0, 2 * k1 - 1, k1 + 1, false, 32).alpha, 200);
}

TEST(BitmapSurface, HalfLevelsFollowChanges) {
    BitmapSurface odd, s;
    ASSERT_TRUE(odd.create(kSurface32, 7, 8));
    odd.buildHalfLevel();
    EXPECT_EQ(odd.halfLevel, nullptr);

    ASSERT_TRUE(s.create(kSurface32, 8, 8));
    fill(&s, [](int x, int) { return x * 16; });
    s.buildHalfLevel();
    s.halfLevel->buildHalfLevel();
    auto at = [](BitmapSurface& level, int x, int y) {
        return reinterpret_cast<uint32_t*>(level.pixels + y * level.rowBytes)[x];
    };
    // Columns 6 and 7 hold 96 and 112, mean 104 = 0x68. One level further, columns 4 to 7 give 88
    // = 0x58.
    EXPECT_EQ(at(*s.halfLevel, 3, 3), 0xFF000068u);
    EXPECT_EQ(at(*s.halfLevel->halfLevel, 1, 1), 0xFF000058u);
    fill(&s, [](int, int) { return 0x202020; });
    s.refreshHalfLevels(6, 8, 6, 8);
    EXPECT_EQ(at(*s.halfLevel, 3, 3), 0xFF202020u);
    // This lies outside the refreshed rectangle, so it keeps the old mean of 0 and 16 although the
    // pixels under it have changed.
    EXPECT_EQ(at(*s.halfLevel, 0, 0), 0xFF000008u);
    EXPECT_NE(at(*s.halfLevel->halfLevel, 1, 1), 0xFF000058u);
    s.release();
    EXPECT_EQ(s.halfLevel, nullptr);
}
