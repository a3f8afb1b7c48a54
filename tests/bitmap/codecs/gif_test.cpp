/*
 * Builds GIF files byte by byte, decodes them and compares the pixels. A file is screen(), then
 * any extension blocks, then image() followed by pack(), joined in that order with +. Palette
 * entry i is blue i, so blues() can state expected pixels by index. Index 9 is the default
 * background and marks the pixels that no image data reached.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "tests/bitmap/codecs/decoded.h"

namespace {

// LZW in sub-blocks. It never clears a full table.
Bytes pack(const Bytes& indexes, int codeSize, bool leadingClear = true) {
    // Code clear empties the table, clear + 1 ends the data and clear + 2 is the first free one;
    // for codeSize 4 these are 16, 17 and 18.
    const int clear = 1 << codeSize;
    std::map<std::pair<int, int>, int> table;
    Bytes bytes;
    int width = codeSize + 1, next = clear + 2, bitCount = 0;
    auto put = [&](int code) {
        for (int i = 0; i < width; ++i, ++bitCount) {
            if (bitCount % 8 == 0) bytes.push_back(0);
            bytes.back() |= (code >> i & 1) << bitCount % 8;
        }
    };
    if (leadingClear) put(clear);
    // The first index is read unchecked, so indexes must not be empty.
    int string = indexes[0];
    for (size_t i = 1; i < indexes.size(); ++i) {
        if (const auto longer = table.find({string, indexes[i]}); longer != table.end()) {
            string = longer->second;
            continue;
        }
        put(string);
        // The check comes before the new entry is added because a decoder's table lags one entry
        // behind. With codeSize 3, once code 15 exists the next code still goes out in 4 bits, and
        // only then does width become 5.
        if (next == 1 << width && width < 12) ++width;
        if (next < 4096) table[{string, indexes[i]}] = next++;
        string = indexes[i];
    }
    put(string);
    put(clear + 1);
    Bytes blocks = {uint8_t(codeSize)};
    for (size_t i = 0; i < bytes.size(); ++i) {
        // Each sub-block opens with its length: 300 bytes become blocks of 255 and 45.
        if (i % 255 == 0) blocks.push_back(uint8_t(std::min<size_t>(bytes.size() - i, 255)));
        blocks.push_back(bytes[i]);
    }
    return blocks + Bytes{0};
}

Bytes word(int value) {
    return {uint8_t(value), uint8_t(value >> 8)};
}

// With 16 colours: number i is blue i.
Bytes screen(int width, int height, uint8_t background = 9) {
    // The low three bits of 0x83 give the palette size, 2 << 3 = 16, which the loop below must
    // fill exactly.
    Bytes file =
        Bytes{'G', 'I', 'F', '8', '9', 'a'} + word(width) + word(height) + Bytes{0x83, background, 0};
    for (uint8_t i = 0; i < 16; ++i) file = file + Bytes{0, 0, i};
    return file;
}

Bytes image(int left, int top, int width, int height, uint8_t flags = 0) {
    return Bytes{0x2C} + word(left) + word(top) + word(width) + word(height) + Bytes{flags};
}

Pixels blues(const Bytes& values) {
    Pixels pixels;
    for (uint8_t value : values) pixels.push_back(0xFF000000 | value);
    return pixels;
}

TEST(Gif, ExpandsLongDataWhoseTableStaysFull) {
    std::mt19937 random(1);
    Bytes indexes;
    while (indexes.size() < 300 * 300)
        indexes.insert(indexes.end(), random() % 50 ? 1 : random() % 200, random() % 16);
    indexes.resize(300 * 300);
    for (bool leadingClear : {true, false})
        EXPECT_EQ(decoded(screen(300, 300) + image(0, 0, 300, 300) + pack(indexes, 4, leadingClear)),
                  blues(indexes));
}

TEST(Gif, PlacesTheFirstImageOnTheScreen) {
    const Bytes ten = pack({0, 1, 2, 3, 4, 5, 6, 7, 8, 10}, 4), four = pack({1, 2, 3, 4}, 3);
    const Bytes comment = {0x21, 0xFE, 2, 'h', 'i', 0};
    auto transparent = [](uint8_t index) { return Bytes{0x21, 0xF9, 4, 1, 0, 0, index, 0}; };
    // Ten interlaced rows arrive in the order 0, 8, 4, 2, 6, 1, 3, 5, 7, 9, so the second index
    // lands in row 8. With two own colours, index 3 wraps round to colour 1.
    const struct {
        const char* what;
        Bytes file;
        Pixels expected;
    } cases[] = {
        {"interlaced", screen(1, 10) + image(0, 0, 1, 10, 0x40) + ten,
         blues({0, 5, 3, 6, 2, 7, 4, 8, 1, 10})},
        {"interlaced, surplus data", screen(1, 3) + image(0, 0, 1, 3, 0x40) + ten, blues({0, 2, 1})},
        {"partly outside", screen(2, 2) + comment + image(1, 0, 2, 2) + four, blues({9, 1, 9, 3})},
        {"few data", screen(3, 2) + image(0, 0, 3, 2) + four, blues({1, 2, 3, 4, 9, 9})},
        {"two images", screen(2, 1) + image(0, 0, 1, 1) + four + image(1, 0, 1, 1) + four, blues({1, 9})},
        {"own colours", screen(4, 1) + image(0, 0, 4, 1, 0x80) + Bytes{0, 0, 50, 0, 0, 60} + four,
         blues({60, 50, 60, 50})},
        {"transparent", screen(3, 1, 2) + transparent(2) + image(0, 0, 2, 1) + four, {0xFF000001, 0, 0}},
        {"no width", screen(1, 1) + image(0, 0, 0, 5) + four, blues({9})},
        {"codes too long", screen(1, 1) + image(0, 0, 1, 1) + Bytes{12, 2, 0, 0, 0}, blues({9})},
        {"no image", screen(1, 1) + Bytes{0x3B}, {}},
        {"bad control block", screen(1, 1) + Bytes{0x21, 0xF9, 3, 0, 0, 0, 0} + image(0, 0, 1, 1) + four, {}},
        {"huge", screen(65535, 65535) + image(0, 0, 1, 1) + four, {}},
    };
    for (const auto& c : cases) EXPECT_EQ(decoded(c.file), c.expected) << c.what;
}

}  // namespace
