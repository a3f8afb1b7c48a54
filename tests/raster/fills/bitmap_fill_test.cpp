/*
 * Checks bitmap fills against hand-worked colours, against a plain scalar reference and against
 * each other. The usual case builds a BitmapSurface, wraps it in a Fill on a Canvas of some
 * version and reads a row or a pixel straight from the fill's procedures; other cases add shapes
 * and flush the raster. Matrices lead from pixels to texels in 16.16 fixed point, so 65536 is one
 * texel. The version selects the sampling rules, which change at 8 and again at 9. Surfaces have
 * to be filled before they are sampled.
 */
#include "raster/fills/bitmap_fill.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <random>

#include "raster/scan/band_painter.h"
#include "tests/raster/canvas.h"

namespace {

// A pixel to the right adds a to the texel column and b to the row; a pixel down adds c and d.
// With a = 131072 each pixel moves two texels.
Matrix inverse(int32_t a, int32_t b, int32_t c, int32_t d, int32_t tx = 0, int32_t ty = 0) {
    Matrix m;
    m.a = a, m.b = b, m.c = c, m.d = d, m.tx = tx, m.ty = ty;
    return m;
}
const Matrix kUnscaled = inverse(65536, 0, 0, 65536);

// Texel (x, y) of a palette, a 15-bit or a 32-bit bitmap that all hold about the same colours.
void fillSurface(BitmapSurface* s, SurfaceFormat format, int width, int height, std::mt19937* random) {
    BitmapPalette palette;
    palette.count = 256;
    for (uint32_t& c : palette.colors) c = (*random)();
    // ASSERT_TRUE returns from this helper only; the calling test goes on after a failure.
    ASSERT_TRUE(s->create(format, width, height, &palette));
    for (int i = 0; i < s->rowBytes * height; ++i) s->pixels[i] = static_cast<uint8_t>((*random)());
    s->hasAlpha = true;
}

struct Fill {
    // Surface, type, matrix and blend mode go in before chooseSpanProcs, which can even turn the
    // fill into another kind: with a null surface it ends as kSolidFill.
    Fill(Canvas* canvas, BitmapSurface* surface, uint16_t type, const Matrix& m,
         uint8_t blendMode = kBlendOpaque)
        : fill(canvas->newFill(kBitmapFill)), painter(canvas->raster) {
        auto& data = fill->data<BitmapFillData>();
        data.surface = surface;
        data.type = type;
        data.inverse = m;
        fill->blendMode = blendMode;
        fill->chooseSpanProcs();
    }
    // Gives pixels x0 to x1 - 1 of row y. The colours start as zeros, so there is nothing below
    // for the fill to blend with.
    std::vector<ColorQuad> run(int x0, int x1, int y = 0) {
        painter.destY = y;
        std::vector<ColorQuad> colors(x1 - x0);
        fill->colorRunProc(*fill, painter, x0, x1, colors.data());
        return colors;
    }
    // Takes the separate way for single pixels: colorAt leaves its result in the record's own
    // color, which the next call overwrites.
    ColorQuad pixel(int x, int y) {
        painter.destY = y;
        fillKinds[kBitmapFill]->colorAt(*fill, painter, x);
        return fill->color;
    }
    FillColorRecord* fill;
    BandPainter painter;
};

// 32-bit texels that tell their column and row.
void numberTexels(BitmapSurface* s, int width, int height) {
    ASSERT_TRUE(s->create(kSurface32, width, height));
    for (int y = 0; y < height; ++y) {
        auto* row = reinterpret_cast<uint32_t*>(s->pixels + int64_t{y} * s->rowBytes);
        // Blue and green hold the low and high byte of the column, red the row. Column 35768 is
        // 0x8BB8: blue 0xB8, green 0x8B. Columns have to stay below 65536 and rows below 256.
        for (int x = 0; x < width; ++x) row[x] = 0xFF000000 | y << 16 | x;
    }
}
int column(const ColorQuad& c) {
    return c.blue | c.green << 8;
}

TEST(BitmapFill, RepeatsOrStopsAtItsSides) {
    BitmapSurface s;
    numberTexels(&s, 4, 4);
    for (int version : {7, 8}) {
        Canvas canvas(8, 8, 1, kPixels32, version);
        Fill repeating(&canvas, &s, 0x40, kUnscaled);
        const auto run = repeating.run(0, 200);
        for (int x = 0; x < 200; ++x)
            ASSERT_EQ(column(run[x]), x % 4) << "version " << version << " pixel " << x;
        EXPECT_EQ(column(repeating.pixel(7, 5)), 3);
        EXPECT_EQ(repeating.pixel(7, 5).red, 1);

        // Pixel x reads column x - 2, so pixels 0 to 7 ask for -2 to 5, and 0x41 holds them
        // between 0 and 3.
        Fill clipped(&canvas, &s, 0x41, inverse(65536, 0, 0, 65536, -(2 << 16)));
        std::vector<int> columns;
        for (const ColorQuad& c : clipped.run(0, 8, 1)) columns.push_back(column(c));
        // The older rule takes what lies outside on the right from one pixel further on.
        EXPECT_EQ(columns, (std::vector<int>{0, 0, 0, 1, 2, 3, 3, 3})) << "version " << version;
    }
    // Backwards.
    Canvas canvas(8, 8, 1, kPixels32, 7);
    const auto run = Fill(&canvas, &s, 0x40, inverse(-65536, 0, 0, 65536, 3 << 16)).run(0, 12);
    for (int x = 0; x < 3; ++x) EXPECT_EQ(column(run[x]), 3 - x);
}

TEST(BitmapFill, OldRightEndsShowTheNextTexel) {
    BitmapSurface s;
    numberTexels(&s, 8, 1);
    // Texels of half a pixel's width: the pixel that ends the bitmap is seen one step earlier.
    auto columns = [&](int version) {
        Canvas canvas(8, 8, 1, kPixels32, version);
        std::vector<int> out;
        for (const ColorQuad& c : Fill(&canvas, &s, 0x41, inverse(131072, 0, 0, 65536)).run(0, 5))
            out.push_back(column(c));
        return out;
    };
    // Pixel x starts at column 2x. Version 7 reads that column, but pixel 3 already shows 7
    // instead of 6. Version 8 reads from the middle of the two covered texels, at 2x + 1, and
    // holds 9 at 7.
    EXPECT_EQ(columns(7), (std::vector<int>{0, 2, 4, 7, 7}));
    EXPECT_EQ(columns(8), (std::vector<int>{1, 3, 5, 7, 7}));
}

TEST(BitmapFill, ReadsHalfSizeCopiesFromVersion9) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 16, 16));
    auto* pixels = reinterpret_cast<uint32_t*>(s.pixels);
    // Each row repeats two black and two grey texels. Version 8 reads a single texel, two columns
    // in, which is grey 128. Version 9 reads the copies: 8 texels wide they alternate 0 and 128, 4
    // wide they are all 64.
    for (int i = 0; i < 256; ++i) pixels[i] = i % 4 < 2 ? 0xFF000000 : 0xFF808080;
    const Matrix quarter = inverse(262144, 0, 0, 262144);
    auto firstColor = [&](int version) {
        Canvas canvas(8, 8, 1, kPixels32, version);
        return Fill(&canvas, &s, 0x40, quarter).run(0, 1)[0].red;
    };
    EXPECT_EQ(firstColor(8), 128);
    EXPECT_EQ(firstColor(9), 64);
    EXPECT_EQ(s.halfLevel->halfLevel->width, 4);
    EXPECT_EQ(s.halfLevel->halfLevel->halfLevel, nullptr);
}

TEST(BitmapFill, SmoothsFractionsOfAPixelFromVersion8) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 4, 4));
    auto* pixels = reinterpret_cast<uint32_t*>(s.pixels);
    for (int i = 0; i < 16; ++i) pixels[i] = i % 2 ? 0xFFFFFFFF : 0xFF000000;
    for (int version : {7, 8}) {
        Canvas canvas(8, 8, 1, kPixels32, version);
        canvas.raster.qualityFlags = Raster::kSmoothBitmaps;
        const Matrix halfPixel = inverse(65536, 0, 0, 65536, 0x18000);
        // At 1.5 the pixel lies half on white column 1 and half on black column 2, which smooths
        // to 127. Version 7 does not smooth at this scale and shows column 1. With 0x42, version 8
        // adds half a texel instead, reaches 2.0 and shows black.
        EXPECT_EQ(Fill(&canvas, &s, 0x40, halfPixel).run(0, 1)[0].red, version == 7 ? 255 : 127);
        EXPECT_EQ(Fill(&canvas, &s, 0x42, halfPixel).run(0, 1)[0].red, version == 7 ? 255 : 0)
            << "not smoothed";
        EXPECT_EQ(Fill(&canvas, &s, 0x40, kUnscaled).run(0, 2)[1].red, 255);
    }
}

// The rules of the samplers, one texel and one lane after the other.
class Model {
  public:
    Model(const BitmapSurface& s, int version, const Matrix& m) : s_(s), version_(version), m_(m) {}

    int lane(uint32_t argb, int i) const { return argb >> 8 * i & 255; }
    // Wraps x and y, so that smooth can ask for the column after the last and get the first.
    // Neither may be negative, because % would keep the sign.
    uint32_t texel(int64_t x, int64_t y, bool oldWidening) const {
        const uint8_t* row = s_.pixels + (y % s_.height) * s_.rowBytes;
        x %= s_.width;
        if (s_.format == kSurface32) return reinterpret_cast<const uint32_t*>(row)[x];
        if (s_.format == kPalette8) return s_.palette->colors[row[x]];
        const int p = reinterpret_cast<const uint16_t*>(row)[x];
        // This 255 becomes alpha after three shifts by 8. Five bits c widen to c * 8 + 7, so 31
        // gives 255; zero stays 0, except under the older smoothing, where it gives 7.
        uint32_t out = 255;
        for (int shift : {10, 5, 0}) {
            const int c = p >> shift & 31;
            out = out << 8 | (c || oldWidening ? c * 8 + 7 : 0);
        }
        return out;
    }
    ColorQuad smooth(int64_t u, int64_t v) const {
        const int64_t x = u >> 16, y = v >> 16;
        const bool old = version_ < 8, fast = !old && s_.format == kSurface32;
        const uint32_t t[4] = {texel(x, y, old), texel(x + 1, y, old), texel(x, y + 1, old),
                               texel(x + 1, y + 1, old)};
        int w[4], out[4];
        // Fractions are cut to eighths below version 8, to 128ths for 32-bit texels from version 8
        // on, and to 256ths for the other formats.
        const int bits = old ? 3 : fast ? 7 : 8, whole = 1 << bits;
        const int fx = (u & 0xFFFF) >> (16 - bits), fy = (v & 0xFFFF) >> (16 - bits);
        const int exact[4] = {(whole - fx) * (whole - fy), fx * (whole - fy), (whole - fx) * fy, fx * fy};
        if (old) {
            // Rounded eighths can miss the sum of 8, so the largest takes the difference. With
            // both fractions 2, exact is 36, 12, 12, 4 and rounds to 5, 2, 2, 1; that is 10, so
            // the 5 becomes 3.
            int largest = 0, sum = 0;
            for (int k = 0; k < 4; ++k) {
                w[k] = (exact[k] + 4) / 8;
                sum += w[k];
                if (w[k] > w[largest]) largest = k;
            }
            w[largest] += 8 - sum;
        } else if (!fast) {
            // Three weights are cut off and the last takes the rest, so the sum is 256 and an even
            // area keeps its colour. With both fractions 1 they are 254, 0, 0 and 2.
            for (int k = 0; k < 3; ++k) w[k] = exact[k] / 256;
            w[3] = 256 - w[0] - w[1] - w[2];
        }
        for (int i = 0; i < 4; ++i) {
            int sum = 0;
            // On the fast way each texel's share is cut off before the sum. 257 widens 255 to
            // 65535, and 65535 * 16384 still fits an int; shifted it is 16383, and divided by 64
            // it is 255 again.
            for (int k = 0; k < 4; ++k)
                sum += fast ? lane(t[k], i) * 257 * exact[k] >> 16 : lane(t[k], i) * w[k];
            out[i] = old ? sum / 8 : fast ? sum / 64 : sum / 256;
        }
        return {uint16_t(out[0]), uint16_t(out[1]), uint16_t(out[2]), uint16_t(out[3])};
    }
    // Pixels 0 to count - 1 of a row.
    std::vector<ColorQuad> run(int y, int count, bool isSmooth) const {
        auto product = [](int64_t p, int64_t q) { return p * q - ((p < 0) != (q < 0)); };
        const int64_t row = int64_t{y} * 65536;
        int64_t u = ((product(0, m_.a) + product(row, m_.c) + 0x8000) >> 16) + m_.tx;
        int64_t v = ((product(0, m_.b) + product(row, m_.d) + 0x8000) >> 16) + m_.ty;
        // From version 8 the sample moves to the middle of what the pixel covers. With a = 131072
        // and c = 0, cover is two texels: the offset is 65536 unsmoothed, and 32768 smoothed, half
        // a texel less because neighbours are mixed in. Negative steps move the corner too.
        if (version_ >= 8) {
            auto offset = [&](double p, double q) {
                const double corner = std::min({0.0, p, q}), cover = std::sqrt(p * p + q * q);
                return int64_t(corner + std::nearbyint(isSmooth ? -(65536 - cover) / 2 : cover / 2));
            };
            u += offset(m_.a, m_.c);
            v += offset(m_.b, m_.d);
        }
        auto wrap = [](int64_t p, int64_t step, int size) {
            // One unit short of the full side, so the largest result still lies in the last texel:
            // for 4 texels it is 262143, column 3. Going backwards, 0 becomes that far end, which
            // shows the last column and not the first.
            const int64_t period = int64_t{size} * 65536 - 1;
            p = (p % period + period) % period;
            return p == 0 && step < 0 ? period : p;
        };
        std::vector<ColorQuad> colors;
        for (int i = 0; i < count; ++i, u += m_.a, v += m_.b) {
            u = wrap(u, m_.a, s_.width);
            v = wrap(v, m_.b, s_.height);
            // Unsmoothed 15-bit texels keep zero at 0 in older versions too, hence the false.
            const uint32_t t = texel(u >> 16, v >> 16, false);
            colors.push_back(isSmooth ? smooth(u, v)
                                      : ColorQuad{uint16_t(lane(t, 0)), uint16_t(lane(t, 1)),
                                                  uint16_t(lane(t, 2)), uint16_t(lane(t, 3))});
        }
        return colors;
    }

  private:
    const BitmapSurface& s_;
    int version_;
    Matrix m_;
};

TEST(BitmapFill, EverySamplerFollowsItsRule) {
    std::mt19937 random(5);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (SurfaceFormat format : {kPalette8, kSurface15, kSurface32}) {
        for (int round = 0; round < 200; ++round) {
            // These versions lie on both sides of the change at 8 but stop before 9, where
            // half-size copies come in, which Model does not have.
            const int version = pick(6, 8);
            BitmapSurface s;
            fillSurface(&s, format, pick(2, 9), pick(2, 9), &random);
            Canvas canvas(8, 8, 1, kPixels32, version);
            canvas.raster.qualityFlags = round & 1 ? uint32_t{Raster::kSmoothBitmaps} : 0;
            // Always turned, so that the unscaled case does not come up.
            auto factor = [&] { return pick(100, 200000) * (pick(0, 1) ? 1 : -1); };
            const Matrix m =
                inverse(factor(), factor(), factor(), factor(), pick(0, 1 << 20), pick(-1 << 20, 1 << 20));
            Fill fill(&canvas, &s, 0x40, m);
            const int y = pick(0, 100);
            ASSERT_EQ(fill.run(0, 50, y), Model(s, version, m).run(y, 50, round & 1))
                << "format " << format << " version " << version << " smooth " << (round & 1);
        }
    }
}

TEST(BitmapFill, OlderProcessorsSampleTheSame) {
    std::mt19937 random(6);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 2000; ++round) {
        BitmapSurface s;
        fillSurface(&s, kSurface32, pick(2, 60), pick(2, 60), &random);
        s.lock();
        BitmapSampling sampling;
        sampling.surface = &s;
        sampling.smooth = sampling.version8Rules = true;
        // From one place in the bitmap to another.
        const int count = pick(1, 100), u = pick(0, (s.width << 16) - 1), v = pick(0, (s.height << 16) - 1);
        sampling.inverse.a = (pick(0, (s.width << 16) - 1) - u) / count;
        sampling.inverse.b = (pick(0, (s.height << 16) - 1) - v) / count;
        std::vector<ColorQuad> colors[2];
        for (bool hasAvx2 : {false, true}) {
            colors[hasAvx2].resize(count);
            smoothSampler(sampling, false, hasAvx2 && __builtin_cpu_supports("avx2"))(sampling, {u, v}, count,
                                                                                      colors[hasAvx2].data());
        }
        ASSERT_EQ(colors[0], colors[1]) << s.width << " by " << s.height;
    }
}

TEST(BitmapFill, AveragesWhatAPixelCovers) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 3, 3));  // odd sides: no half-size copies
    auto* pixels = reinterpret_cast<uint32_t*>(s.pixels);
    // Black, white and transparent. An opaque blend counts the first two, so red is 255 / 2 = 127;
    // a normal one counts all three, which gives alpha 2 * 255 / 3 = 170 and red 255 / 3 = 85.
    const uint32_t row[3] = {0xFF000000, 0xFFFFFFFF, 0};
    for (int i = 0; i < 9; ++i) pixels[i] = row[i % 3];
    Canvas canvas(8, 8, 1, kPixels32, 8);
    canvas.raster.qualityFlags = Raster::kSmoothBitmaps | Raster::kHighQualityReduction;
    const Matrix m = inverse(3 << 16, 0, 0, 3 << 16);
    // Offset and footprint: from 1 to 4 in both directions. Columns 1, 2, 0 (and the first hair of 1) count.
    const ColorQuad opaque = Fill(&canvas, &s, 0x40, m).run(0, 1)[0];
    EXPECT_EQ(opaque.alpha, 254) << "transparent texels are left out";
    EXPECT_NEAR(opaque.red, 127, 2);
    const ColorQuad translucent = Fill(&canvas, &s, 0x40, m, kBlendNormal).run(0, 1)[0];
    EXPECT_NEAR(translucent.alpha, 170, 2);
    EXPECT_NEAR(translucent.red, 85, 2);

    std::fill(pixels, pixels + 9, 0x00000000);
    EXPECT_EQ(Fill(&canvas, &s, 0x40, m, kBlendNormal).run(0, 1)[0], ColorQuad());
}

TEST(BitmapFill, SmallPicturesShowEveryTexel) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 401, 401));
    for (int i = 0; i < 401 * 401; ++i)
        reinterpret_cast<uint32_t*>(s.pixels)[i] = i % 401 & 1 ? 0xFFFFFFFF : 0xFF000000;
    Canvas canvas(8, 8, 1, kPixels32, 9);
    canvas.raster.qualityFlags = Raster::kSmoothBitmaps | Raster::kHighQualityReduction;
    // A pixel covers 40 by 40 texels, half of them white, so the mean is 127.5 wherever it begins.
    Fill f(&canvas, &s, 0x41, inverse(40 << 16, 0, 0, 40 << 16));
    for (const ColorQuad& c : f.run(0, 9, 3)) EXPECT_NEAR(c.red, 127, 4) << "stripes of one texel";
    EXPECT_NEAR(f.pixel(5, 3).red, 127, 4);
}

TEST(BitmapFill, PaintsNothingWithoutPixels) {
    Canvas canvas(4, 1, 1);
    canvas.raster.setBackground(1, 2, 3);
    BitmapSurface empty, gone;
    numberTexels(&gone, 2, 2);
    for (BitmapSurface* s : {static_cast<BitmapSurface*>(nullptr), &empty}) {
        // A null surface and one that was never created both end as a solid fill of zero colour,
        // which must leave the background as it is.
        Fill f(&canvas, s, 0x40, kUnscaled);
        EXPECT_EQ(f.fill->kind, kSolidFill);
        EXPECT_EQ(f.fill->color, ColorQuad());
        canvas.addRect(0, 0, 4, 1, f.fill);
    }
    Fill f(&canvas, &gone, 0x40, kUnscaled, kBlendNormal);
    canvas.addRect(0, 0, 4, 1, f.fill);
    gone.release();  // while the fill waits to be painted
    canvas.raster.flush();
    EXPECT_EQ(canvas.at(2, 0), 0xFF030201u);
}

// Also where it is opaque for a while, and where two meet between pixels.
TEST(BitmapFill, OverlaysAnUnscaledBitmapLikeAnyOther) {
    constexpr int kWidth = 300, kHeight = 3, kStretch = 60;
    std::mt19937 random(9);
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, kWidth, kHeight));
    auto* pixels = reinterpret_cast<uint32_t*>(s.pixels);
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const bool isOpaque = i / kStretch % 2 || i % 5 == 0;
        // Each colour is drawn from 0 to alpha, as premultiplied colours require; alpha + 1 also
        // keeps the divisor above zero.
        const uint32_t alpha = isOpaque ? 255 : i % 7 == 0 ? 0 : random() % 256;
        pixels[i] =
            alpha << 24 | random() % (alpha + 1) << 16 | random() % (alpha + 1) << 8 | random() % (alpha + 1);
    }
    for (const int scale : {1, 2, 4}) {
        std::vector<uint32_t> painted[2];
        // With d = 1 the column drifts by at most 299 / 65536 of a texel, too little to reach
        // another one.
        for (int d : {0, 1}) {
            Canvas canvas(kWidth, kHeight, scale, kPixels32, 7);
            canvas.raster.setBackground(90, 120, 250);
            // Strips of 30 pixels meet a quarter into a pixel, and their upper and lower parts
            // meet in the middle of row 1.
            for (int x = 0; x + 1 < kWidth; x += kStretch / 2) {
                const double end = std::min(x + kStretch / 2, kWidth - 1), cut = 1.5;
                for (const bool below : {false, true}) {
                    // A unit step a hair off takes the way of scaled bitmaps, to the same texels.
                    Fill f(&canvas, &s, 0x41, inverse(65536 + d, 0, 0, 65536, 0, 0x100), kBlendNormal);
                    canvas.addRect(x + 0.25, below ? cut : 0, end + 0.25, below ? kHeight : cut, f.fill);
                }
            }
            canvas.raster.flush();
            // Leaves out the last column, of which the strips cover only a quarter.
            for (int i = 0; i < (kWidth - 1) * kHeight; ++i)
                painted[d].push_back(canvas.at(i / kHeight, i % kHeight));
        }
        EXPECT_EQ(painted[0], painted[1]) << scale;
    }
}

TEST(BitmapFill, WideBitmapsAndExtremeMatrices) {
    BitmapSurface wide;
    numberTexels(&wide, 40000, 1);
    Canvas canvas(64, 64, 1, kPixels32, 8);
    // INT32_MAX is just under 32768 texels, and the half texel of version 8 carries it over. Pixel
    // 3000 then reads 32768 + 3000 = 35768, a place beyond signed 32 bits.
    EXPECT_EQ(column(Fill(&canvas, &wide, 0x41, inverse(65536, 0, 0, 65536, INT32_MAX)).run(3000, 3001)[0]),
              35768);

    std::mt19937 random(2);
    const int32_t extremes[] = {INT32_MIN, INT32_MAX, -65536, 0, 1, 65536, 1 << 20};
    // Two draws in three take an extreme, the rest a random word. No colours are compared below:
    // the rounds only have to get through painting.
    auto any = [&] { return random() % 3 ? extremes[random() % 7] : static_cast<int32_t>(random()); };
    for (int round = 0; round < 600; ++round) {
        BitmapSurface s;
        const SurfaceFormat format = static_cast<SurfaceFormat>(random() % 6);
        fillSurface(&s, format, 1 + random() % 5, 1 + random() % 5, &random);
        const PixelFormat pixels[] = {kPixels15, kPixels32, kPixels32Alpha};
        Canvas c(40, 3, 1 << random() % 3, pixels[random() % 3], 6 + random() % 5);
        c.raster.qualityFlags = random() & 5;
        Fill f(&c, &s, 0x40 | random() % 4, inverse(any(), any(), any(), any(), any(), any()), random() & 1);
        c.add({0, 0, 40, 0.3, 39, 3, 0.6, 2.5}, f.fill);
        c.raster.flush();
    }
}

}  // namespace
