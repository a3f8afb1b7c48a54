/*
 * Checks the conversion of planar YUV pictures to 32-bit pixels, for whole frames and for single
 * spans. A Picture owns tight planes and poses as a decoder's handle, so that frame() can pass it
 * straight to the converter. Expected values come from tables, from the scalar kernels or from a
 * converted frame, and marker values in some output buffers reveal a missed or stray write.
 */
#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "media/video/common/codec.h"
#include "tests/media/video/kernel_sets.h"

namespace {

// Planes without a byte to spare, so that the sanitizer sees any read beside them.
struct Picture : CodecHandle {
    // Chroma sizes round up, so 75 columns have 38 chroma samples. The planes point into the
    // vectors below, which must keep their size from here on.
    Picture(int columns, int rows, bool hasAlpha = false)
        : y(columns * rows), u((columns + 1) / 2 * ((rows + 1) / 2)), v(u.size()), a(y.size()) {
        width = lumaStride = alphaStride = columns;
        height = rows;
        chromaStride = (columns + 1) / 2;
        planes = {y.data(), u.data(), v.data(), hasAlpha ? a.data() : nullptr};
    }
    void randomise() {
        // Seeded by the size, so a failing case repeats.
        std::mt19937 random(uint32_t(width * 100 + height));
        for (auto* plane : {&y, &u, &v, &a}) std::ranges::generate(*plane, [&] { return uint8_t(random()); });
    }
    std::vector<uint32_t> frame() const {
        std::vector<uint32_t> pixels(y.size(), 0xDEAD);
        const BitmapDescriptor bitmap = {RgbFormat::kArgb32, width, height, width * 4, pixels.data()};
        EXPECT_EQ(yuvConvertFrame(*this, &bitmap), YuvResult::kOk);
        return pixels;
    }

    std::vector<uint8_t> y, u, v, a;
};

TEST(Rgb, FactorsOfEveryMatrix) {
    using Factors = std::array<int, 6>;
    const struct {
        int matrix;
        // Luma gain is in 128ths, chroma in 64ths. Limited range stretches 219 steps to 255, and
        // 128 * 255 / 219 rounds to 149.
        Factors limited, full;
    } cases[] = {{0, {16, 149, 102, 129, 52, 25}, {0, 128, 90, 113, 46, 22}},
                 {1, {16, 149, 115, 135, 34, 14}, {0, 128, 101, 119, 30, 12}},
                 {2, {16, 149, 115, 133, 35, 17}, {0, 128, 101, 117, 31, 15}},
                 {3, {16, 149, 102, 130, 52, 24}, {0, 128, 90, 114, 46, 21}},
                 {7, {16, 149, 102, 129, 52, 25}, {0, 128, 90, 113, 46, 22}}};
    for (const auto& [matrix, limited, full] : cases) {
        for (const bool fullRange : {false, true}) {
            const YuvFactors f = yuvFactors(YuvMatrix(matrix), fullRange);
            EXPECT_EQ((Factors{f.lumaOffset, f.lumaGain128, f.crToR64, f.cbToB64, f.crToG64, f.cbToG64}),
                      fullRange ? full : limited);
        }
    }
}

TEST(Rgb, ColoursByFormula) {
    // Fractions are dropped and results clamped. In the last case luma gives (126 - 16) * 149 /
    // 128 = 128.05; red, 128.05 + 127 * 102 / 64, exceeds 255, green, 128.05 - 127 * 52 / 64 + 128
    // * 25 / 64 = 74.86, becomes 0x4A, and blue falls below 0.
    const struct {
        bool fullRange;
        uint8_t y, u, v;
        uint32_t colour;
    } cases[] = {{false, 16, 128, 128, 0xFF000000},  {false, 0, 128, 128, 0xFF000000},
                 {false, 235, 128, 128, 0xFFFEFEFE}, {true, 0, 128, 128, 0xFF000000},
                 {false, 81, 90, 240, 0xFFFE0000},   {false, 126, 0, 255, 0xFFFF4A00}};
    for (const auto& test : cases) {
        Picture picture(1, 1);
        picture.factors = yuvFactors(YuvMatrix::kBt601, test.fullRange);
        picture.y[0] = test.y, picture.u[0] = test.u, picture.v[0] = test.v;
        EXPECT_EQ(picture.frame()[0], test.colour) << int(test.y);
    }
}

// Colours are capped at the alpha, not scaled by it: grey 128 stays 0x80 under alpha 200 and
// becomes 1 under alpha 1.
TEST(Rgb, NoColourExceedsItsAlpha) {
    Picture picture(2, 2, true);
    std::ranges::fill(picture.y, 126);
    picture.u[0] = picture.v[0] = 128;
    std::ranges::copy(std::array{0, 1, 200, 255}, picture.a.begin());
    EXPECT_EQ(picture.frame(), (std::vector<uint32_t>{0, 0x01010101, 0xC8808080, 0xFF808080}));
}

TEST(Rgb, EveryKernelSetGivesTheSamePixels) {
    for (const int width : {31, 32, 33, 47, 66, 1001}) {
        // Bit 0 of the variant adds alpha, bit 1 picks full range and bit 2 the matrix.
        for (int variant = 0; variant < 8; variant++) {
            Picture picture(width, 33, variant & 1);
            picture.factors = yuvFactors(YuvMatrix(variant >> 2), variant & 2);
            picture.randomise();
            std::vector<uint32_t> first;
            withEveryKernelSet([&] {
                // The scalar set runs first and so provides the reference.
                if (first.empty()) first = picture.frame();
                EXPECT_EQ(picture.frame(), first) << width << " wide, variant " << variant;
            });
        }
    }
}

TEST(Rgb, SpansAreCutFromTheFrameAndBlackOutsideIt) {
    Picture picture(75, 3);
    picture.randomise();
    const std::vector<uint32_t> frame = picture.frame();
    for (const int x : {-1, 0, 1, 6, 73, 74, 75}) {
        for (const int y : {-1, 1, 2, 3}) {
            std::vector<uint32_t> span(80), expected(80, 0xFF000000);
            // A span that starts left of the picture is black throughout, even where it would
            // reach into it.
            for (int i = 0; x >= 0 && y >= 0 && y < 3 && x + i < 75; i++) expected[i] = frame[y * 75 + x + i];
            // Positions are 16.16 fixed point. With 0xC000 added, x = -1 becomes -0.25, which must
            // round down to -1 and not to 0.
            yuvConvertScanline(&picture, x * 0x10000 + 0xC000, y * 0x10000, 80, span.data());
            EXPECT_EQ(span, expected) << x << ", " << y;
        }
    }
}

TEST(Rgb, WritesOnlyWhereItMay) {
    Picture picture(40, 4);
    std::vector<uint32_t> pixels(4, 7);
    BitmapDescriptor bitmap = {RgbFormat::kRgb555, 3, 1, 12, pixels.data()};
    EXPECT_EQ(yuvConvertFrame(picture, &bitmap), YuvResult::kUnsupportedFormat);
    EXPECT_EQ(yuvConvertFrame(picture, nullptr), YuvResult::kOk);
    bitmap.format = RgbFormat::kArgb32;
    EXPECT_EQ(yuvConvertFrame(CodecHandle(), &bitmap), YuvResult::kOk);
    yuvConvertScanline(nullptr, 0, 0, 4, pixels.data());
    EXPECT_EQ(pixels, std::vector<uint32_t>(4, 7));

    yuvConvertFrame(picture, &bitmap);  // smaller than the picture
    EXPECT_NE(pixels[2], 7u);
    EXPECT_EQ(pixels[3], 7u);
}

}  // namespace
