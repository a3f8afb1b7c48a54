/*
 * Encodes small pictures in memory with libjpeg and checks what the decoder makes of them. A
 * Recipe goes through encode(), the bytes go to decoded(), and the pixels are compared with
 * colours worked out by hand, with another form of the same data, or with deblockedSlowly(). That
 * one decodes with libjpeg itself and filters one sample at a time through smoothed(), first along
 * the row and then down the column.
 */
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "tests/bitmap/codecs/decoded.h"

namespace {

struct Recipe {
    int width = 37, height = 21;
    J_COLOR_SPACE space = JCS_RGB;
    Bytes flat = {};  // one pixel for all, in place of waves
    bool progressive = false;
    Bytes marker = {};        // number 14
    Bytes* tables = nullptr;  // gets them in place of the picture
};

Bytes encode(const Recipe& recipe) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    // Given a null pointer and size 0, the library allocates the buffer and sets both variables
    // when the stream ends. So they can be read only after write(), and the buffer is ours to
    // free.
    auto written = [&](auto write) {
        uint8_t* bytes = nullptr;
        unsigned long size = 0;
        jpeg_mem_dest(&jpeg, &bytes, &size);
        write();
        const Bytes copy(bytes, bytes + size);
        free(bytes);
        return copy;
    };
    jpeg.image_width = recipe.width;
    jpeg.image_height = recipe.height;
    jpeg.in_color_space = recipe.space;
    jpeg.input_components = recipe.space == JCS_GRAYSCALE ? 1 : recipe.space == JCS_CMYK ? 4 : 3;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, recipe.flat.empty() ? 30 : 100, TRUE);
    if (recipe.progressive) jpeg_simple_progression(&jpeg);
    // Writing the tables marks them as sent, and jpeg_start_compress() with FALSE leaves such
    // tables out. So this has to come first, and the file that follows has no tables of its own.
    if (recipe.tables) *recipe.tables = written([&] { jpeg_write_tables(&jpeg); });
    const Bytes file = written([&] {
        jpeg_start_compress(&jpeg, !recipe.tables);
        if (!recipe.marker.empty())
            jpeg_write_marker(&jpeg, JPEG_APP0 + 14, recipe.marker.data(), recipe.marker.size());
        Bytes row(recipe.width * jpeg.input_components);
        for (int y = 0; y < recipe.height; ++y) {
            for (size_t i = 0; i < row.size(); ++i) {
                const int x = i / jpeg.input_components, c = i % jpeg.input_components;
                // Column 0 is a flat 128 and the swing grows by 4.5 a column, so that column 36
                // would reach 128 ± 162 and is clamped. One picture thus has both calm and harsh
                // block borders.
                const double wave = 128 + x * 4.5 * std::sin((x + y * c) / 5.0 + y / 4.0);
                row[i] = recipe.flat.empty() ? uint8_t(std::clamp(wave, 0.0, 255.0)) : recipe.flat[c];
            }
            uint8_t* samples = row.data();
            jpeg_write_scanlines(&jpeg, &samples, 1);
        }
        jpeg_finish_compress(&jpeg);
    });
    jpeg_destroy_compress(&jpeg);
    return file;
}

// Deblocking, one sample at a time. `at` gives the samples of a line that has borders at multiples of 8.
int smoothed(auto at, int position, int strength) {
    // The nearest border decides: position 11 belongs to border 8 with i = 3, position 12 to
    // border 16 with i = -4.
    const int border = (position + 4) & ~7, i = position - border, limit = std::min(strength / 4, 127);
    auto s = [&](int k) { return at(border + k); };
    int equal = 0, sum = s(i) + 4;
    for (int k = -4; k < 3; ++k) equal += s(k) == s(k + 1);
    for (int k = -3; k <= 3; ++k) sum += s(i + k);
    // Of the 7 neighbouring pairs around the border at least 6 are equal, so the area is flat and
    // takes an average of 8 parts, its own sample counting twice. The limit plays no part here.
    if (equal >= 6) return sum >> 3;
    const int d = (3 * (s(0) - s(-1)) + s(-2) - s(1) + 4) >> 3;
    // The correction grows with the step up to the limit, then shrinks to nothing at twice the
    // limit, which spares real edges. With limit 10, d = 6 gives 6, d = 14 gives 6 and d = 25
    // gives 0.
    const int ramp = abs(d) < limit ? d : abs(d) < 2 * limit ? (d < 0 ? -1 : 1) * (2 * limit - abs(d)) : 0;
    return std::clamp(s(i) + (i == -1 ? ramp : i == 0 ? -ramp : 0), 0, 255);
}

Pixels deblockedSlowly(const Bytes& file, int strength) {
    jpeg_decompress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, file.data(), file.size());
    jpeg_read_header(&jpeg, TRUE);
    // Keeps libjpeg from converting to RGB, since the filter works on the stored components. It
    // has to be set between reading the header and starting.
    jpeg.out_color_space = jpeg.jpeg_color_space;
    jpeg_start_decompress(&jpeg);
    const int width = jpeg.output_width, height = jpeg.output_height, components = jpeg.output_components;
    Bytes samples(width * height * components);
    for (uint8_t* row = samples.data(); jpeg.output_scanline < jpeg.output_height; row += width * components)
        jpeg_read_scanlines(&jpeg, &row, 1);
    auto steps = [&](int i) {
        return std::reduce(jpeg.quant_tbl_ptrs[i]->quantval, jpeg.quant_tbl_ptrs[i]->quantval + 64, 0);
    };
    // The sum of 64 steps over 64 * 256 makes strength 256 stand for the mean step: a sum of 1280
    // gives 20. The tables belong to the decompressor, so this precedes its destruction.
    const int luma = strength * steps(0) / 16384,
              chroma = components == 3 ? strength * (luma + steps(1)) / 16384 : 0;
    jpeg_destroy_decompress(&jpeg);

    auto value = [&](int c, int x, int y) {
        auto across = [&](int row) {
            const uint8_t* line = &samples[std::clamp(row, 0, height - 1) * width * components + c];
            return smoothed([&](int k) { return line[std::clamp(k, 0, width - 1) * components]; }, x,
                            c ? chroma : luma);
        };
        return c < components ? smoothed(across, y, c ? chroma : luma) : 128;
    };
    Pixels pixels;
    for (int i = 0; i < width * height; ++i) {
        const int y = value(0, i % width, i / width), cb = value(1, i % width, i / width),
                  cr = value(2, i % width, i / width);
        // Each constant subtracted is 128 times the factors beside it, so cb = cr = 128, as
        // value() gives for a missing component, leaves plain grey.
        pixels.push_back(0xFF000000 | std::clamp(y + ((cr * 91881 - 11760768) >> 16), 0, 255) << 16 |
                         std::clamp(y - ((cb * 22554 + cr * 46802 - 8877568) >> 16), 0, 255) << 8 |
                         std::clamp(y + ((cb * 116130 - 14864640) >> 16), 0, 255));
    }
    return pixels;
}

// The CMYK samples count as inverted, each colour being scaled by the last one: 255 * 128 / 255 is
// 0x80 and 100 * 128 / 255 is 0x32.
TEST(Jpeg, GivesTheColoursOfEachSpace) {
    EXPECT_EQ(decoded(encode({1, 1, JCS_GRAYSCALE, {0x40}})), Pixels{0xFF404040});
    EXPECT_EQ(decoded(encode({1, 1, JCS_RGB, {254, 0, 0}})), Pixels{0xFFFE0000});
    EXPECT_EQ(decoded(encode({1, 1, JCS_CMYK, {255, 100, 0, 128}}), {.deblocking = 256}), Pixels{0xFF803200});
}

TEST(Jpeg, TakesTablesAndDataInAllTheFormsThatMoviesHave) {
    Bytes tables;
    const Bytes whole = encode({}), bare = encode({.tables = &tables}), prefix = {0xFF, 0xD9, 0xFF, 0xD8};
    const Pixels expected = decoded(whole);
    // A failed decoding gives no pixels, so without this check two failures would pass as equal.
    ASSERT_EQ(expected.size(), 37u * 21);
    EXPECT_EQ(decoded(bare, {.tables = tables}), expected);
    EXPECT_EQ(decoded(tables + bare), expected);
    EXPECT_EQ(decoded(prefix + bare, {.tables = prefix + tables}), expected);
    EXPECT_EQ(decoded(whole, {.tables = encode({.flat = {1, 2, 3}})}), expected);
    EXPECT_EQ(decoded(encode({.progressive = true})), expected);
    EXPECT_EQ(imageSize(bare).height, 21);
    EXPECT_EQ(decoded(bare), Pixels());
    EXPECT_EQ(decoded(tables), Pixels());
    const Pixels cut = decoded({whole.begin(), whole.end() - 30});
    ASSERT_EQ(cut.size(), expected.size());
    EXPECT_EQ(cut[0], expected[0]);
}

TEST(Jpeg, AlphaLimitsTheColoursUnlessSomeIsMissing) {
    // Colours are capped by alpha, not multiplied: 0x40 under alpha 0x20 becomes 0x20, under 0x80
    // it stays. With one alpha for two pixels the alphas are ignored altogether.
    const Bytes file = encode({2, 1, JCS_GRAYSCALE, {0x40}}), alphas = {0x20, 0x80};
    for (size_t count : {1, 2}) {
        Bytes packed(64);
        uLongf size = packed.size();
        compress(packed.data(), &size, alphas.data(), count);
        EXPECT_EQ(decoded(file, {.alpha = packed}),
                  count == 2 ? Pixels({0x20202020, 0x80404040}) : decoded(file));
    }
}

TEST(Jpeg, DeblocksAsStronglyAsMovieAndPictureAsk) {
    for (const Recipe& recipe :
         {Recipe{}, Recipe{1, 1}, Recipe{16, 8}, Recipe{44, 36, JCS_GRAYSCALE}, Recipe{13, 29}}) {
        const Bytes file = encode(recipe);
        for (uint32_t strength : {1, 40, 256, 9000})
            EXPECT_EQ(decoded(file, {.deblocking = strength}), deblockedSlowly(file, strength))
                << recipe.width;
    }
    // The marker asks for 80 and the option scales it in 256ths: 80 * 128 / 256 = 40.
    const Bytes marked = encode({.marker = {'Z', 'i', 'n', 'd', 'o', 0, 0, 0, 80}});
    EXPECT_EQ(decoded(marked), deblockedSlowly(marked, 80));
    EXPECT_EQ(decoded(marked, {.deblocking = 128}), deblockedSlowly(marked, 40));
    EXPECT_EQ(decoded(encode({.marker = {'Z', 'i', 'n', 'd', 'o', 0, 1, 0, 80}})), decoded(encode({})));
}

}  // namespace
