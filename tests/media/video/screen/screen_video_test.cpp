/*
 * Decodes hand-built Screen Video frames and compares the pixels that fetchRow() returns. Frames
 * with header byte 0x26 may also use a palette, cover a band of rows or be compressed against an
 * earlier block. What a frame means depends on those before it, so the tests feed several frames
 * in order to one codec.
 */
#include <gtest/gtest.h>

#include "media/video/screen/screen_video_codec.h"
#include "tests/media/pipeline/media_files.h"

namespace {

// The column goes to bits 16 and up, the row to bits 8 to 15 and their product below, so that a
// misplaced pixel shows.
uint32_t pattern(int x, int y) {
    return uint32_t(x << 16 | y << 8 | (x * y & 255));
}

uint32_t pixelOf(const ScreenVideoCodec& codec, int x, int y) {
    uint32_t pixel;
    codec.fetchRow(x, y, 1, &pixel);
    return pixel;
}

TEST(ScreenVideo, givesEveryPixelBack) {
    ScreenVideoCodec codec;
    // None of these sizes divides 100 or 70, so edge blocks are cut off, and a block of 256 covers
    // the whole picture.
    for (const int block : {16, 64, 256}) {
        ASSERT_TRUE(codec.decode(asBytes(screenFrame(100, 70, pattern, block))));
        ASSERT_EQ(std::pair(codec.width(), codec.height()), std::pair(100, 70));
        for (int y = 0; y < 70; ++y) {
            uint32_t row[100];
            codec.fetchRow(3, y, 97, row);
            for (int x = 3; x < 100; ++x) ASSERT_EQ(row[x - 3], 0xFF000000 | pattern(x, y)) << x << " " << y;
        }
    }
}

TEST(ScreenVideo, keepsBlocksUntilTheGridChanges) {
    ScreenVideoCodec codec;
    codec.decode(asBytes(screenFrame(17, 1, pattern)));
    // The empty record leaves the left 16 pixels as they were. The second block is pixel 16 alone,
    // its bytes in the order blue, green, red, so 1, 2, 3 read back as 0x030201.
    EXPECT_TRUE(codec.decode(asBytes(screenHeader(0x23, 17, 1) + counted("") + counted(packed("\1\2\3")))));
    EXPECT_EQ(pixelOf(codec, 15, 0), 0xFF0F0000);
    EXPECT_EQ(pixelOf(codec, 16, 0), 0xFF030201);
    // Blocks of 32 change the grid, so the empty record has nothing to keep and the pixel turns
    // black.
    EXPECT_TRUE(codec.decode(asBytes(screenHeader(0x23, 17, 1, 32) + counted(""))));
    EXPECT_EQ(pixelOf(codec, 15, 0), 0xFF000000);
}

std::string packedAgainst(const std::string& dictionary, const std::string& bytes) {
    std::string out(200, 0);
    z_stream stream{};
    // Negative window bits give raw deflate without header or checksum, so nothing in the data
    // names the dictionary. It must be set before deflate() runs.
    deflateInit2(&stream, 9, Z_DEFLATED, -15, 9, 0);
    deflateSetDictionary(&stream, asBytes(dictionary).data(), uInt(dictionary.size()));
    stream.next_in = const_cast<Bytef*>(asBytes(bytes).data());
    stream.avail_in = uInt(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = uInt(out.size());
    // One call has to finish the stream, so the result must fit the 200 bytes.
    deflate(&stream, Z_FINISH);
    deflateEnd(&stream);
    return out.substr(0, stream.total_out);
}

// One column of four pixels. Each case follows a whole block; its colours are listed from the bottom.
TEST(ScreenVideo, version2) {
    const std::string whole = fromHex("010101 020202 030303 040404"),
                      moved = whole.substr(3) + whole.substr(0, 3);
    // A byte below 0x80 is a palette index; otherwise two bytes hold 15 bits: 0xFC1F has red 31,
    // green 0 and blue 31, hence F800F8. The palette is 128 colours of 3 bytes, 3 + 381 = 384.
    const std::string indexes = fromHex("05 7F FC1F 00"),
                      palette = counted(packed(fromHex("AABBCC") + std::string(381, 0)));
    auto frame = [](const std::string& flags, const std::string& block) {
        return screenHeader(0x26, 1, 4) + flags + counted(block);
    };
    // A literal "\0" would turn into an empty string. This byte serves as the flags of a frame and
    // of a block.
    const std::string plain(1, 0);
    // In a block's flags 0x10 selects indexes, 1 means primed, 2 keeps the block from becoming the
    // base for later ones, and 4 announces a band by its first row and row count.
    const struct {
        const char* what;
        std::vector<std::string> frames;
        const char* colors;  // null: the last frame is refused
    } cases[] = {
        {"unchanged", {frame(plain, "")}, "010101020202030303040404"},
        {"palette and 15 bits", {frame(plain, "\x10" + packed(indexes))}, "FFFFFFEEEEEEF800F8000000"},
        {"its own palette", {frame("\1" + palette, "\x10" + packed(indexes))}, "000000000000F800F8AABBCC"},
        {"a short palette",
         {frame("\1" + counted(packed("abc")), "\x10" + packed(indexes))},
         "FFFFFFEEEEEEF800F8000000"},
        {"primed", {frame(plain, "\1" + packedAgainst(whole, moved))}, "020202030303040404010101"},
        {"primed by what was sent whole, not by the frame before",
         {frame(plain, "\2" + packed(std::string(12, 9))), frame(plain, "\1" + packedAgainst(whole, moved))},
         "020202030303040404010101"},
        {"primed indexes",
         {frame(plain, "\x10" + packed(indexes)),
          frame(plain, "\x11" + packedAgainst(indexes, indexes.substr(1) + "\5"))},
         "EEEEEEF800F8000000FFFFFF"},
        {"a band", {frame(plain, "\4\1\2" + packed(std::string(6, 9)))}, "010101090909090909040404"},
        {"a damaged band", {frame(plain, "\4\1\2??")}, "010101000000000000040404"},
        {"a band of no rows",
         {frame(plain, "\2" + packed(moved)), frame(plain, "\4\1" + plain)},
         "010101020202030303040404"},
        {"short data", {frame(plain, plain + packed("\7\7\7"))}, "070707000000000000000000"},
        {"a second image", {frame("\2", "") + counted(plain + packed(moved))}, "020202030303040404010101"},
        {"a band beyond the block", {frame(plain, "\4\3\2" + packed(moved))}, nullptr},
        {"an unknown depth", {frame(plain, "\x08" + packed(moved))}, nullptr},
        {"damaged data", {frame(plain, plain + "??")}, nullptr},
        {"a record beyond the frame", {screenHeader(0x26, 1, 4) + plain + number(9, 2) + "?"}, nullptr},
        {"primed without a whole block", {screenHeader(0x26, 2, 2) + plain + counted("\1?")}, nullptr},
        {"no frame type", {screenHeader(0x06, 1, 4) + plain + counted("")}, nullptr},
        {"no width", {screenHeader(0x26, 0, 4) + plain + counted("")}, nullptr},
    };
    for (const auto& c : cases) {
        ScreenVideoCodec codec;
        // This gives later blocks something to build on. The verdict that counts is the last
        // frame's.
        bool isAccepted = codec.decode(asBytes(frame(plain, plain + packed(whole))));
        for (const std::string& each : c.frames) isAccepted = codec.decode(asBytes(each));
        ASSERT_EQ(isAccepted, c.colors != nullptr) << c.what;
        if (!isAccepted) continue;
        std::string colors;
        // Row 3 is the bottom one, since fetchRow() counts from the top.
        for (int y = 3; y >= 0; --y) colors += number(pixelOf(codec, 0, y), 3);
        EXPECT_EQ(toHex(asBytes(colors)), c.colors) << c.what;
    }
}

}  // namespace
