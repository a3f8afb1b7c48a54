/*
 * Builds PNG files byte by byte and compares what decoded() makes of them with pixels computed
 * from the same samples. Rows go through filtered(), then packed(), then chunk(), and follow the
 * signature and first chunk from header(). One test covers the pixel formats with random samples,
 * one the loss in saving translucent colours, and one the handling of odd, damaged or missing
 * chunks.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "bitmap/data/pixel.h"
#include "tests/bitmap/codecs/decoded.h"

namespace {

Bytes big(uint32_t v) {
    return {uint8_t(v >> 24), uint8_t(v >> 16), uint8_t(v >> 8), uint8_t(v)};
}

Bytes chunk(const char* type, const Bytes& data) {
    const Bytes body = Bytes(type, type + 4) + data;
    // The length counts the data alone, while the checksum covers the type as well.
    return big(data.size()) + body + big(crc32(0, body.data(), body.size()));
}

Bytes header(int width, int height, uint8_t type, uint8_t depth, bool interlaced = false) {
    return Bytes{0x89, 'P', 'N', 'G', 13, 10, 26, 10} +
           chunk("IHDR", big(width) + big(height) + Bytes{depth, type, 0, 0, interlaced});
}

Bytes packed(const Bytes& rows, int level = 6) {
    // On the way in, size is the room in the buffer; on the way out it is the length used, to
    // which the buffer is then cut.
    uLongf size = compressBound(rows.size());
    Bytes out(size);
    compress2(out.data(), &size, rows.data(), rows.size(), level);
    out.resize(size);
    return out;
}

Bytes filtered(int filter, const Bytes& row, const Bytes& above, size_t pixelBytes) {
    Bytes out = {uint8_t(filter)};
    for (size_t i = 0; i < row.size(); ++i) {
        // Neighbours are taken from the unfiltered bytes, and those beyond the left or upper edge
        // count as 0.
        const int a = i >= pixelBytes ? row[i - pixelBytes] : 0, b = above.empty() ? 0 : above[i];
        const int c = i >= pixelBytes && !above.empty() ? above[i - pixelBytes] : 0, p = a + b - c;
        const int paeth = abs(p - a) <= abs(p - b) && abs(p - a) <= abs(p - c) ? a
                          : abs(p - b) <= abs(p - c)                           ? b
                                                                               : c;
        // Index 5 is no filter that PNG defines. It predicts 0, so a row marked with 5 is expected
        // to decode as if unfiltered. Differences wrap around at 256: a byte 5 with prediction 11
        // is stored as 250.
        const int predictions[] = {0, a, b, (a + b) / 2, paeth, 0};
        out.push_back(uint8_t(row[i] - predictions[filter]));
    }
    return out;
}

// A picture of random samples, with random filters.
void expectRoundTrip(int type, int depth, bool interlaced, int width, int height) {
    // Indexed by colour type; the zeros stand at types that do not exist.
    constexpr int kChannels[] = {1, 0, 3, 1, 2, 0, 4};
    const int channels = kChannels[type];
    std::mt19937 random(width);
    std::vector<uint32_t> samples(width * height * channels);
    // Keeps the top bits of the random number, so each sample fits its depth exactly.
    for (uint32_t& sample : samples) sample = random() >> (32 - depth);

    Bytes rows;
    // Left, top and the steps across and down. Without interlacing a single pass visits every
    // pixel.
    std::vector<std::array<int, 4>> passes = {{0, 0, 1, 1}};
    if (interlaced)
        passes = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                  {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};
    for (const auto [left, top, stepX, stepY] : passes) {
        Bytes above;
        // A pass that starts right of the picture must write nothing, not even filter bytes. At
        // width 1 this drops the passes that start at columns 4, 2 and 1.
        for (int y = top; y < height && left < width; y += stepY) {
            Bytes row;
            for (int x = left, bit = 0; x < width; x += stepX) {
                for (int i = 0; i < channels * depth; ++i, ++bit) {
                    if (bit % 8 == 0) row.push_back(0);
                    const uint32_t sample = samples[(y * width + x) * channels + i / depth];
                    // Samples are packed from the highest bit down, and bit runs on through the
                    // row, so small samples share a byte and 16-bit ones come out high byte first.
                    row.back() |= (sample >> (depth - 1 - i % depth) & 1) << (7 - bit % 8);
                }
            }
            // The distance to the left neighbour is in whole bytes: 6 for three channels of 16
            // bits, and 1 where several pixels share a byte.
            rows = rows + filtered(random() % 6, row, above, (depth + 7) / 8 * channels);
            above = row;
        }
    }
    Bytes palette;
    // Red and blue both tell the index, so a wrong entry shows. The palette goes into every file
    // here, though only type 3 is expected to use it.
    for (int i = 0; i < 256; ++i) palette = palette + Bytes{uint8_t(i), 7, uint8_t(~i)};

    Pixels expected;
    for (size_t i = 0; i < samples.size(); i += channels) {
        auto byte = [&](int c) {
            // Stretches small samples over the full range, so 2 bits give 0, 85, 170 and 255; of
            // 16 bits the high byte counts.
            return depth == 16 ? samples[i + c] >> 8 : samples[i + c] * 255 / ((1 << depth) - 1);
        };
        const uint32_t alpha = type & 4 ? byte(channels - 1) : 255;
        auto color = [&](int c) { return (byte(type & 2 ? c : 0) * alpha + 127) / 255; };
        expected.push_back(type == 3 ? 0xFF000700 | samples[i] << 16 | (255 - samples[i])
                                     : alpha << 24 | color(0) << 16 | color(1) << 8 | color(2));
    }
    EXPECT_EQ(decoded(header(width, height, type, depth, interlaced) + chunk("PLTE", palette) +
                      chunk("IDAT", packed(rows)) + chunk("IEND", {})),
              expected)
        << "type " << type << " depth " << depth << " interlaced " << interlaced << " width " << width;
}

TEST(Png, DecodesEveryKindOfPixelWithEveryFilter) {
    constexpr std::pair<int, int> kKinds[] = {{0, 1}, {0, 2},  {0, 4},  {0, 8}, {0, 16},
                                              {2, 8}, {2, 16}, {3, 1},  {3, 2}, {3, 4},
                                              {3, 8}, {4, 8},  {4, 16}, {6, 8}, {6, 16}};
    for (const auto& [type, depth] : kKinds) {
        // Side 1 leaves some passes empty, and the odd sides make rows of small samples end inside
        // a byte.
        for (int side : {1, 3, 21}) {
            expectRoundTrip(type, depth, false, side, side + 2);
            expectRoundTrip(type, depth, true, side, side);
        }
    }
}

// Nearly all, however often a picture is saved and opened again.
TEST(Png, TranslucentColoursStayAsTheyAre) {
    Pixels all;
    Bytes row = {0};
    for (uint32_t alpha = 1; alpha < 255; ++alpha) {
        for (uint32_t red = 0; red <= alpha; ++red) {
            all.push_back(makePixel(alpha, red, 0, 0));
            // Saving divides by alpha and opening multiplies again, and both round. Of the 32639
            // pairs of alpha and red, fewer than a tenth may come back changed.
            const uint32_t saved = unmultiplyPixel(all.back());
            row = row + Bytes{uint8_t(redOf(saved)), 0, 0, uint8_t(alpha)};
        }
    }
    const Pixels opened = decoded(header(int(all.size()), 1, 6, 8) + chunk("IDAT", packed(row)));
    ASSERT_EQ(opened.size(), all.size());
    size_t changed = 0;
    for (size_t i = 0; i < all.size(); ++i) changed += opened[i] != all[i];
    EXPECT_LT(changed, all.size() / 10);
}

TEST(Png, FollowsItsChunks) {
    auto data = [](const Bytes& rows) { return chunk("IDAT", packed(rows)); };
    const Bytes gray = header(2, 1, 0, 8), twoGrays = data({0, 255, 128});
    const Pixels asTheyAre = {0xFFFFFFFF, 0xFF808080};
    // Level 0 stores the bytes as they are after 2 bytes of zlib header and 5 of block header, so
    // a cut at 9 falls just behind the first row, {0, 9}.
    const Bytes stored = packed({0, 9, 0, 8}, 0);
    Bytes spoiled = chunk("IDAT", {stored.begin() + 9, stored.end()});
    // The last byte belongs to the checksum. The second row is then lost and expected as opaque
    // black, while the first survives.
    spoiled.back() ^= 1;
    const struct {
        const char* what;
        Bytes file;
        // Empty where the file must be refused. Two results are less obvious: a 16-bit key matches
        // by high bytes alone, so 0x0109 fits 0x0102, and an index beyond the palette gives a
        // transparent pixel.
        Pixels expected;
    } cases[] = {
        {"no end", gray + twoGrays, asTheyAre},
        {"empty and surplus data", gray + chunk("IDAT", {}) + data({0, 255, 128, 1, 2, 3}), asTheyAre},
        {"gamma", gray + chunk("gAMA", big(45455)) + twoGrays, {0xFFFEFEFE, 0xFF7F7F7F}},
        {"grey key", header(2, 1, 0, 1) + chunk("tRNS", {0, 1}) + data({0, 0x80}), {0, 0xFF000000}},
        {"key of 16 bits",
         header(2, 1, 2, 16) + chunk("tRNS", {1, 2, 3, 4, 5, 6}) +
             data({0, 1, 9, 3, 9, 5, 9, 2, 2, 4, 4, 6, 6}),
         {0, 0xFF020406}},
        {"palette with alpha",
         header(3, 1, 3, 8) + chunk("PLTE", {255, 0, 0, 0, 0, 9}) + chunk("tRNS", {128}) + data({0, 0, 1, 2}),
         {0x80800000, 0xFF000009, 0}},
        {"wrong sum",
         header(1, 2, 0, 8) + chunk("IDAT", {stored.begin(), stored.begin() + 9}) + spoiled,
         {0xFF090909, 0xFF000000}},
        {"no palette", header(2, 1, 3, 8) + twoGrays, {}},
        {"bad key", gray + chunk("tRNS", {1}) + twoGrays, {}},
        {"bad data", gray + chunk("IDAT", {1, 2, 3}), {}},
        {"no data", gray + chunk("IEND", {}) + twoGrays, {}},
        {"bad depth", header(2, 1, 2, 4) + twoGrays, {}},
        {"huge", header(0x7FFFFFFF, 3, 6, 16) + twoGrays, {}},
    };
    for (const auto& c : cases) EXPECT_EQ(decoded(c.file), c.expected) << c.what;
}

}  // namespace
