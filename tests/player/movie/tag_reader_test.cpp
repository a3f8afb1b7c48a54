/*
 * Reads bit fields, byte fields, tag headers and whole records through TagReader and compares them
 * with known values. These come from literals, from a plain bit reader inside the test, or from
 * odc::Writer, whose output is read back in the order it was written. One position runs through
 * successive reads, so a field that takes the wrong number of bits also spoils those after it.
 */
#include "player/movie/tag_reader.h"

#include <gtest/gtest.h>

#include <vector>

#include "odc/writer.h"
#include "raster/color_transform.h"

namespace {

TagReader over(const std::vector<uint8_t>& bytes) {
    return {bytes.data(), 0, static_cast<uint32_t>(bytes.size())};
}

// Bits run on across bytes; a byte field starts at the next byte.
TEST(TagReader, BitsAndBytesMix) {
    const std::vector<uint8_t> bytes = {0b10110011, 0b01111111, 0x34, 0x12, 0b11000000, 'h',
                                        'i',        0,          0xE5, 0x8E, 0x26};
    TagReader r = over(bytes);
    EXPECT_EQ(r.readUBits(3), 0b101u);
    // The five bits 10011 left in the first byte and the 0 on top of the second give 100110, which
    // is 38, or 38 - 64 = -26 when signed.
    EXPECT_EQ(r.readSBits(6), -26);
    // The seven bits left over in the second byte are dropped; 0x34, 0x12 is read low byte first.
    EXPECT_EQ(r.readU16(), 0x1234);
    EXPECT_TRUE(r.readBit());
    EXPECT_STREQ(r.readString(), "hi");
    // Seven bits per byte, lowest group first: 0x65 + (0x0E << 7) + (0x26 << 14) = 624485.
    EXPECT_EQ(r.readV32(), 624485u);
    EXPECT_TRUE(r.atEnd());
    EXPECT_FALSE(r.truncated);
}

TEST(TagReader, BitsOfEveryWidthAtEveryOffset) {
    std::vector<uint8_t> bytes;
    for (int i = 0; i < 64; ++i) bytes.push_back(static_cast<uint8_t>(i * 89 + 23));
    auto bitAt = [&](uint32_t i) { return bytes[i / 8] >> (7 - i % 8) & 1u; };
    for (uint32_t first = 0; first < 8; ++first) {
        for (uint32_t width = 1; width <= 32; ++width) {
            TagReader r = over(bytes);
            r.readUBits(first);
            // Ends before a read that would cross the end, since that would set truncated.
            for (uint32_t at = first; at + width <= bytes.size() * 8; at += width) {
                uint32_t expected = 0;
                for (uint32_t i = 0; i < width; ++i) expected = expected << 1 | bitAt(at + i);
                ASSERT_EQ(r.readUBits(width), expected) << first << " " << width << " " << at;
            }
            EXPECT_FALSE(r.truncated);
        }
    }
}

// Behind the end everything reads 0, whatever is asked for and however often.
TEST(TagReader, NothingBehindTheEnd) {
    const std::vector<uint8_t> bytes = {0xFF, 0xFF, 0xFF};
    const struct {
        const char* what;
        bool (*readsNothing)(TagReader&);
    } kCases[] = {
        {"u16 that is cut",
         [](TagReader& r) { return r.readU8() == 255 && r.readU8() == 255 && !r.readU16(); }},
        {"bits that are cut", [](TagReader& r) { return r.readUBits(20) == 0xFFFFF && r.readUBits(5) == 0; }},
        {"string without end", [](TagReader& r) { return r.readString() == nullptr; }},
        {"colour", [](TagReader& r) { return r.readRgba(true) == 0; }},
        {"more bytes than there are", [](TagReader& r) { return r.skipBytes(0xFFFFFFFF) == nullptr; }},
        {"many fields",
         [](TagReader& r) {
             r.skipBytes(3);
             for (int i = 0; i < 1000; ++i) {
                 if (r.readU32() || r.readUBits(32) || r.readF32() != 0) return false;
             }
             // Failed reads must not move the position on: 1000 rounds of three 4-byte fields
             // would otherwise add 12000 to it.
             return r.position < 20;
         }},
    };
    for (const auto& c : kCases) {
        TagReader r = over(bytes);
        EXPECT_TRUE(c.readsNothing(r)) << c.what;
        EXPECT_TRUE(r.truncated) << c.what;
    }
}

TEST(TagReader, Headers) {
    // The first two bytes, low one first, hold code and length: 0x0243 is 9 << 6 | 3. A length of
    // 63, as in 0x027F, means that the real one follows in four bytes.
    const struct {
        const char* what;
        std::vector<uint8_t> bytes;
        // A body that reaches beyond available may still arrive; one that reaches beyond end never
        // can.
        uint32_t end, available;
        int code;
        uint32_t bodyLength;
    } kCases[] = {
        {"short form", {0x43, 0x02, 1, 2, 3}, 5, 5, 9, 3},
        {"long form of a short tag", {0x7F, 0x02, 1, 0, 0, 0, 7}, 7, 7, 9, 1},
        {"header still arriving", {0x43}, 100, 1, TagReader::kIncomplete, 0},
        {"length still arriving", {0x7F, 0x02, 1, 0}, 100, 4, TagReader::kIncomplete, 0},
        {"body still arriving", {0x43, 0x02, 1, 2}, 100, 4, TagReader::kIncomplete, 0},
        {"body past the end", {0x43, 0x02, 1, 2}, 4, 4, TagReader::kDamaged, 0},
        {"body past the end, known early",
         {0x7F, 0x02, 0xFF, 0xFF, 0xFF, 0xFF},
         100,
         6,
         TagReader::kDamaged,
         0},
        {"half a header at the end", {0x43}, 1, 1, TagReader::kDamaged, 0},
        {"no End tag", {}, 0, 0, 0, 0},
    };
    for (const auto& c : kCases) {
        TagReader r(c.bytes.data(), 0, c.end);
        EXPECT_EQ(r.readTagHeader(c.available), c.code) << c.what;
        if (c.code >= 0) {
            EXPECT_EQ(r.tagEnd - r.position, c.bodyLength) << c.what;
        } else {
            // After a failure the reader is back at the start of the header, which can then be
            // read again when more bytes are there.
            EXPECT_EQ(r.position, 0u) << c.what;
        }
    }
}

TEST(TagReader, Records) {
    odc::Writer w;
    w.rect(-20, 300, 0, 7);
    w.bits(1, 1);  // scale
    // 19 bits are the least that hold 0x20000 as a signed number; 18 end at 0x1FFFF.
    w.bits(5, 19);
    w.bits(19, 0x20000);
    w.bits(19, -0x8000);
    w.bits(1, 1);  // skew
    w.bits(5, 4);
    w.bits(4, 7);
    w.bits(4, -8);
    w.bits(5, 6);
    w.bits(6, -20);
    w.bits(6, 31);
    w.align();
    w.bits(2, 3);  // offsets and multipliers
    w.bits(4, 10);
    for (int value : {256, 128, 0, 64, -255, 0, 255, 1}) w.bits(10, value);
    w.align();
    // A marker behind the padding, which is found only if the records before it took exactly their
    // own bits.
    w.u8(0xAB);

    TagReader r = over(w.bytes);
    Rect rect;
    Matrix m;
    ColorTransform c;
    r.readRect(&rect);
    r.readMatrix(&m);
    r.readColorTransform(&c, true);
    EXPECT_EQ(r.readU8(), 0xAB);
    EXPECT_TRUE(r.atEnd());
    EXPECT_EQ(rect, (Rect{-20, 300, 0, 7}));
    EXPECT_EQ((std::vector<int32_t>{m.a, m.b, m.c, m.d, m.tx, m.ty}),
              (std::vector<int32_t>{0x20000, 7, -8, -0x8000, -20, 31}));
    EXPECT_EQ((std::vector<int>{c.redMultiplier, c.greenMultiplier, c.blueMultiplier, c.alphaMultiplier,
                                c.redOffset, c.greenOffset, c.blueOffset, c.alphaOffset}),
              (std::vector<int>{256, 128, 0, 64, -255, 0, 255, 1}));
}

}  // namespace
