// How movies arrive, and what damaged ones get.
#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>

#include "player/core/playback.h"
#include "player/core/stage_view.h"
#include "player/movie/damage.h"
#include "raster/bitmap_surface.h"
#include "tests/player/movie/test_movie.h"

namespace {

// Makes the zlib form of a plain movie. The first eight bytes stay uncompressed: the signature,
// whose first letter becomes C, the version and the length, which still tells the size of the
// unpacked movie.
odc::Bytes compressed(odc::Bytes movie) {
    odc::Bytes out(movie.begin(), movie.begin() + 8);
    out[0] = 'C';
    // compressBound gives the most that the data can take, so compress cannot run out of room.
    out.resize(8 + compressBound(movie.size()));
    // Goes in as the room available and comes back as the bytes written, to which the buffer is
    // then cut.
    uLongf length = out.size() - 8;
    compress(out.data() + 8, &length, movie.data() + 8, movie.size() - 8);
    out.resize(8 + length);
    return out;
}

// Depth 1 is filled in the first frame, depth 2 in the second, and depth 1 is cleared in the
// third. The children therefore read 1:1 at the start and 2:1 at the end, depth before id. The
// tool closes the last frame itself.
constexpr const char* kThreeFrames = R"(#movie 8 100x50 25
#box a 10 10 FF0000
#place a - 1
#frame
#place a - 2
#frame
#remove 1
)";

TEST(MovieStream, PiecesOfAnySize) {
    const odc::Bytes plain = odc::buildMovie(kThreeFrames).bytes;
    for (const odc::Bytes& file : {plain, compressed(plain)}) {
        // Pieces of one byte split every field of the header and of the tags. The last size hands
        // over the file at once.
        for (size_t size : {size_t{1}, size_t{3}, size_t{7}, size_t{64}, file.size()}) {
            TestMovie t;
            t.feed(file, size);
            Movie& m = t.movie();
            EXPECT_EQ(m.framesLoaded(), 3);
            EXPECT_EQ(m.frameCount, 3);
            // 100 by 50 pixels at 20 units to the pixel.
            EXPECT_EQ(m.frameRect, (Rect{0, 2000, 0, 1000}));
            EXPECT_EQ(m.frameRate, 25);
            EXPECT_EQ(m.currentFrame, 0);
            EXPECT_EQ(t.children(), "1:1");
            // The movie keeps its bytes unpacked, with the plain header, so the compressed file
            // has to give the same bytes as the plain one.
            EXPECT_EQ(odc::Bytes(m.bytes->data(), m.bytes->data() + m.bytes->size()), plain);
            // Ending the data after a complete movie must not turn it into a damaged one.
            m.endData();
            EXPECT_FALSE(t.player->playback.badContent);
        }
    }
}

// Frames run as soon as they are there, and not before.
TEST(MovieStream, PlaysWhileItArrives) {
    const odc::Bytes file = odc::buildMovie(kThreeFrames).bytes;
    TestMovie t;
    Movie& m = t.movie();
    // Without this the timeline would go back to the start after its last frame, and the final
    // checks would depend on the number of steps.
    m.state &= ~Timeline::kLoop;
    int shownAt = -1;
    for (size_t i = 0; i < file.size(); ++i) {
        m.pushData(&file[i], 1);
        // Three steps for each byte are far more than the frames need, so a timeline able to run
        // ahead of the data would do so.
        for (int steps = 0; steps < 3; ++steps) m.step();
        // Keeps the index of the byte with which the first frame appeared. It must be above 0, as
        // a single byte cannot hold a frame.
        if (shownAt < 0 && m.currentFrame == 0) shownAt = static_cast<int>(i);
        // The current frame has to be one that is loaded. The max allows for frame 0 before the
        // first frame is counted.
        EXPECT_LT(m.currentFrame, std::max(m.framesLoaded(), 1));
    }
    EXPECT_GT(shownAt, 0);
    EXPECT_EQ(m.currentFrame, 2);
    EXPECT_EQ(t.children(), "2:1");
}

// Movies wait until as much of them has come as there is.
TEST(MovieStream, LengthsThatHeadersDoNotTell) {
    odc::Bytes file = odc::buildMovie(kThreeFrames).bytes;
    const auto size = static_cast<uint32_t>(file.size());
    // Stands for a header that tells no length, the right one and one that is 1000 too high.
    for (const uint32_t declared : {0u, size, size + 1000}) {
        std::memcpy(&file[4], &declared, sizeof declared);
        TestMovie t;
        t.feed(file);
        // While data may still come, the declared length is believed. If it is 0, the total is
        // what has arrived.
        EXPECT_EQ(byteCountsOf(t.movie()).total, declared ? declared : size);
        t.movie().endData();
        // After the end the total is what came, even if the header promised more.
        EXPECT_EQ(byteCountsOf(t.movie()).total, size) << declared;
    }
}

TEST(MovieStream, RecognisesContent) {
    // The kind is told by the first bytes alone. The case with two bytes is too short to be judged
    // while it arrives and is recognised when the data end.
    const struct {
        const char* what;
        std::string bytes;
        Movie::ContentKind kind;
    } kCases[] = {
        {"letter case does not matter", "vmZ\6....", Movie::kMovie},
        {"JPEG", "\xFF\xD8\xFF\xE0 JFIF", Movie::kJpeg},
        {"PNG", "\x89PNG\r\n\x1A\n....", Movie::kPng},
        {"GIF", "GIF89a....", Movie::kGif},
        {"a short file is looked at when it ends", "\xFF\xD8", Movie::kJpeg},
        {"something else", "<html></html>", Movie::kNothing},
        {"nothing", "", Movie::kNothing},
    };
    for (const auto& c : kCases) {
        TestMovie t(odc::Bytes(c.bytes.begin(), c.bytes.end()));
        EXPECT_EQ(t.movie().contentKind, c.kind) << c.what;
        EXPECT_TRUE(t.movie().hasFailed()) << c.what;  // there is no more than the start of each
    }
}

// What the header leaves open, and what the first tag says about the movie.
TEST(MovieStream, Header) {
    odc::Bytes file = odc::buildMovie("#movie 8 10x10\n#tag 69 48 00 00 00\n#frame\n#frame\n").bytes;
    // The rectangle starts at byte 8 with 5 bits for the width of its fields. 10 pixels are 200
    // units, which take 9 bits with the sign, so 5 + 36 = 41 bits fill 6 bytes and the frame rate
    // is at byte 14.
    const size_t rate = 8 + (5 + 4 * 9 + 7) / 8;
    file[3] = 0;
    // Clears the frame rate and the frame count, two bytes each. They have to become 12 and 1, and
    // the version 0 set above becomes 1.
    std::fill(file.begin() + rate, file.begin() + rate + 4, uint8_t{0});
    std::fill(file.begin() + 4, file.begin() + 8, uint8_t{0});
    // Reading stops at the End tag, so these bytes must not count as damage.
    file.insert(file.end(), {1, 2, 3, 4, 5});  // behind the End tag
    TestMovie t(file);
    Movie& m = t.movie();
    EXPECT_EQ(m.version, 1);
    EXPECT_EQ(m.frameRate, 12);
    EXPECT_EQ(m.frameCount, 1);
    EXPECT_TRUE(m.usesOrk2());
    EXPECT_EQ(t.player->stageView.windowMode, WindowMode::kGpu);
    EXPECT_TRUE(m.securityContext->usesOrk2);
    EXPECT_FALSE(t.player->playback.badContent);
}

// Frames that the header promises but the file does not hold must not hold up the timeline.
TEST(MovieStream, FewerFramesThanDeclared) {
    odc::Bytes file = odc::buildMovie("#movie 8 10x10\n#frame\n").bytes;
    // The low byte of the frame count, two bytes behind the rate. The header now promises 9 frames
    // where the file holds 2.
    file[8 + (5 + 4 * 9 + 7) / 8 + 2] = 9;
    TestMovie t(file);
    EXPECT_EQ(t.movie().frameCount, 2);
    // The first frame is shown once the movie is read. One step leads to the second and the next
    // one back to the first, without waiting for seven frames that will not come.
    t.movie().step();
    t.movie().step();
    EXPECT_EQ(t.movie().currentFrame, 0);
}

TEST(MovieStream, DamagedMovies) {
    const odc::Bytes good = odc::buildMovie(kThreeFrames).bytes;
    odc::Bytes cut = good;
    cut.resize(good.size() - 5);
    odc::Bytes cutPacked = compressed(good);
    // Half of the packed file ends within the zlib data.
    cutPacked.resize(cutPacked.size() / 2);
    odc::Bytes badZlib = compressed(good);
    // Turns the first zlib byte from 78 into 77. Its low half names the method, and 8 is the one
    // zlib knows.
    badZlib[8] ^= 0x0F;
    // Ten bytes end within the rectangle, so neither rate nor frame count can be read.
    odc::Bytes headerOnly(good.begin(), good.begin() + 10);
    // A plain movie that is cut does not count as bad at once, since its first frame can play; the
    // test below shows when it does.
    const struct {
        const char* what;
        odc::Bytes file;
        bool badContent;
        bool shows;  // its first frame
    } kCases[] = {
        {"whole", good, false, true},
        {"cut inside a tag", cut, false, true},
        {"cut compressed data", cutPacked, true, false},
        {"not zlib data", badZlib, true, false},
        {"cut inside the header", headerOnly, true, false},
        {"tag longer than the movie", odc::buildMovie("#movie 8 10x10\n#frame\n#tag 300 00").bytes, false,
         true},
    };
    for (const auto& c : kCases) {
        TestMovie t(c.file);
        EXPECT_EQ(t.player->playback.badContent, c.badContent) << c.what;
        EXPECT_EQ(t.movie().currentFrame == 0, c.shows) << c.what;
    }
}

TEST(MovieStream, OneThatBreaksOffPlaysItsWholeFrames) {
    odc::Bytes file = odc::buildMovie("#movie 8 10x10\n#frame +9\n").bytes;
    // Seven bytes are the End tag, two frame tags of two bytes and half of another. Of ten frames
    // seven stay whole.
    file.resize(file.size() - 7);
    TestMovie t(file);
    for (int frame = 0; frame < 7; ++frame) {
        EXPECT_EQ(t.movie().currentFrame, frame);
        // The loss is reported when the timeline comes to it, not while whole frames remain to be
        // played.
        EXPECT_FALSE(t.player->playback.badContent);
        t.movie().step();
    }
    EXPECT_TRUE(t.player->playback.badContent);
    // Compares the beginning alone, as the byte number behind it depends on the size of the file.
    EXPECT_TRUE(damageThatEnds(t.movie()).starts_with("it breaks off at byte "));
}

// Faults inside a tag: the player is told, unless the format makes allowance for them.
TEST(MovieStream, DamagedTags) {
    // In the bad cases a count or flag promises more than the tag holds, or a placement names a
    // missing character. The font name claims 20 hex, or 32 bytes, and has one. The first offset
    // 00 10 of the glyph table is 4096, so the table alone would need that many bytes. Empty
    // definitions, additions to nothing and unknown tags are passed over instead.
    const struct {
        const char *what, *tags;
        bool badContent;
    } kCases[] = {
        {"shape without bounds", "#tag 2 07 00", true},
        {"font name longer than its tag", "#tag 48 07 00 04 00 20 41", true},
        {"font table that does not fit", "#tag 48 07 00 04 00 00 00 10 00 00", true},
        {"glyph table that does not fit", "#tag 10 07 00 00 10 00 00", true},
        {"zones too short",
         "#tag 48 07 00 05 01 00 02 00 06 00 07 00 08 00 00 00 61 00 62 00\n#tag 73 07 00 40 02 01 00", true},
        {"sound information", "#tag 14 07 00 0E 01 00 00 00 01\n#tag 15 07 00 01 00", true},
        {"place without a character", "#tag 26 06 01 00 09 00 00", true},
        {"place that is cut", "#tag 26 06 01 00", true},
        {"edit text without a body", "#tag 37 07 00 08 00", false},
        {"no password for debuggers", "#tag 58\n#tag 64\n#tag 64 00 00\n#tag 63\n#tag 24", false},
        {"a sound, a font and scenes without any",
         "#tag 14 07 00 2E 00 00 00 00\n#tag 48 08 00 00 00 00\n#tag 86", false},
        {"rendering settings too short", "#tag 33 07 00 08 00 00 00\n#tag 74 07 00 40 00", false},
        {"addition to something that is not there",
         "#tag 78 07 00 08 00\n#tag 13 07 00 00 00\n#tag 59 07 00 00", false},
        {"remove, move and tab index where nothing is",
         "#tag 28 05 00\n#tag 26 05 05 00 00\n#tag 66 05 00 01 00", false},
        {"unknown tag", "#tag 55 01 02 03", false},
    };
    for (const auto& c : kCases) {
        TestMovie t("#movie 8 10x10\n" + std::string(c.tags));
        EXPECT_EQ(t.player->playback.badContent, c.badContent) << c.what;
    }
}

// An image that is loaded as a movie gets a stage of its own size with the picture placed on it.
TEST(MovieStream, ImagesBecomeMovies) {
    // 40 by 30 pixels of one colour.
    const odc::Bytes file = {
        'G',  'I',  'F',  '8',  '9',  'a',  40,   0,    30,   0,    0xF0, 0,    0,    0xFF, 0,    0,    0,
        0,    0,    0x2C, 0,    0,    0,    0,    40,   0,    30,   0,    0,    2,    0x21, 0x84, 0x8F, 0xA9,
        0xCB, 0xED, 0x0F, 0xA3, 0x9C, 0xB4, 0xDA, 0x8B, 0xB3, 0xDE, 0xBC, 0xFB, 0x0F, 0x86, 0xE2, 0x48, 0x96,
        0xE6, 0x89, 0xA6, 0xEA, 0xCA, 0xB6, 0xEE, 0x0B, 0xC7, 0xF2, 0x4C, 0x73, 0x05, 0,    0x3B};
    // Pieces of four bytes split the signature and the size fields.
    TestMovie t(file, 4);
    EXPECT_EQ(t.movie().contentKind, Movie::kGif);
    // 40 by 30 pixels at 20 units each.
    EXPECT_EQ(t.movie().frameRect, (Rect{0, 800, 0, 600}));
    // An ASSERT, because the next line follows firstChild.
    ASSERT_EQ(t.children(), "1:1");
    // What is placed is not the bitmap but a character of another kind that has bounds. The bitmap
    // itself is found under id 1 and holds the whole file as its data, still packed.
    const Character* image = t.movie().displayObject->firstChild->character;
    EXPECT_EQ(image->kind, kPlacedBitmapKind);
    EXPECT_EQ(image->shapeBounds, (Rect{0, 800, 0, 600}));
    const Character* bitmap = t.character(1);
    EXPECT_EQ(odc::Bytes(bitmap->data, bitmap->data + bitmap->dataLength), file);
}

}  // namespace
