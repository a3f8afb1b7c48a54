// Characters that movies take from each other, and bitmaps without loss.
#include <gtest/gtest.h>
#include <zlib.h>

#include "player/core/playback.h"
#include "player/movie/lossless_bitmap.h"
#include "raster/bitmap_surface.h"
#include "tests/player/movie/test_movie.h"

namespace {

// Supplies a movie that imports characters and a library that exports one of them, `clip`. The
// tests decide when, and whether, the library arrives.
class Imports : public testing::Test {
  protected:
    static odc::Bytes importer() {
        // The tool places characters by name only.
        return odc::buildMovie(
                   "#movie 8 10x10\n#frame\n#tag 57 6C 69 62 00 02 00 09 00 63 6C 69 70 00 08 00 6E 6F 00\n"
                   "#tag 26 06 01 00 09 00 00\n#frame\n")
            .bytes;
    }
    // The library is created in the importer's player and gets all its data at once, so it is
    // complete when it is handed to `finishImport`.
    static Movie* library(Player& player) {
        const odc::Bytes bytes = odc::buildMovie("#movie 8 10x10\n#clip clip\n#frame\n#end\n").bytes;
        Movie* movie = Movie::create(&player);
        movie->pushData(bytes.data(), static_cast<uint32_t>(bytes.size()));
        movie->endData();
        return movie;
    }
};

// While an import is open, only the frame before it counts as loaded and the playhead stays at 0.
TEST_F(Imports, FramesWaitForThem) {
    TestMovie t(importer());
    Movie& m = t.movie();
    EXPECT_TRUE(m.isImporting());
    EXPECT_EQ(m.framesLoaded(), 1);
    m.step();
    EXPECT_EQ(m.currentFrame, 0);

    Movie* source = library(*t.player);
    m.finishImport(source);
    // No data came in between: frames that had arrived already were only held back and count as
    // soon as the import ends.
    EXPECT_EQ(m.framesLoaded(), 3);
    m.step();
    ASSERT_NE(t.character(9), nullptr);
    // An imported character still belongs to the library, though the importer finds it under its
    // own number 9.
    EXPECT_EQ(t.character(9)->movie, source);
    EXPECT_EQ(t.character(9)->kind, kSpriteKind);
    // The library has nothing for number 8, which stays empty and is no error.
    EXPECT_EQ(t.character(8), nullptr);
    EXPECT_EQ(m.findExport("clip"), t.character(9));
    EXPECT_FALSE(t.player->playback.badContent);
}

// What scripts ask of the playhead while it cannot go there comes out as when they ask later.
TEST_F(Imports, JumpsWaitForThem) {
    using Calls = void (*)(Movie&);
    // Frames count from 0, so 2 is the last one and 9 lies past the end. The longer cases check
    // that a later call changes or replaces a jump that is still waiting.
    constexpr Calls kCalls[] = {
        [](Movie& m) { m.gotoFrame(2); },
        [](Movie& m) { m.gotoFrame(2), m.play(); },
        [](Movie& m) { m.gotoFrame(9); },
        [](Movie& m) { m.gotoFrame(2), m.gotoFrame(0); },
        [](Movie& m) { m.gotoFrame(2), m.gotoFrame(1), m.play(), m.stop(); },
    };
    // Joins the frame and the playing flag, so that one comparison covers both: frame 2 without
    // the flag gives `2 rests`.
    const auto stateOf = [](const Movie& m) {
        return std::to_string(m.currentFrame) + (m.state & Timeline::kPlaying ? " plays" : " rests");
    };
    for (const Calls& calls : kCalls) {
        TestMovie early(importer()), late(importer());
        calls(early.movie());
        // Repeated steps must neither carry out the waiting jump nor lose it.
        for (int i = 0; i < 3; ++i) early.movie().step();
        EXPECT_EQ(early.movie().currentFrame, 0);
        early.movie().finishImport(library(*early.player));
        // The early movie needs one step to carry out what waited. The late one gets none, as its
        // jumps take effect within the calls.
        early.movie().step();
        late.movie().finishImport(library(*late.player));
        calls(late.movie());
        // The difference of the pointers is the index of the failing case.
        EXPECT_EQ(stateOf(early.movie()), stateOf(late.movie())) << &calls - kCalls;
        EXPECT_EQ(early.children(), late.children());
    }
    TestMovie t;
    const odc::Bytes bytes = importer();
    t.feed({bytes.begin(), bytes.end() - 4});  // the last frame has not arrived
    t.movie().gotoFrame(2);
    t.movie().finishImport(nullptr);
    // Frame 2 was asked for, but only 0 and 1 are there, so the jump ends on the last frame that
    // has arrived.
    t.movie().step();
    EXPECT_EQ(t.movie().currentFrame, 1);
}

// A null library ends the wait as well. All 3 frames become available, and placing a character
// that never came does not mark the content as bad.
TEST_F(Imports, FailureDoesNotHoldUpTheMovie) {
    TestMovie t(importer());
    t.movie().finishImport(nullptr);
    EXPECT_EQ(t.movie().framesLoaded(), 3);
    t.movie().step();  // places what is missing
    EXPECT_EQ(t.movie().currentFrame, 1);
    EXPECT_FALSE(t.player->playback.badContent);
}

// The importer has to be set before the data is pushed, since the import is met while reading. A
// movie that waited for its own importer would never go on, so this one does not wait and has its
// 3 frames at once.
TEST_F(Imports, MoviesThatImportFromEachOther) {
    TestMovie t(importer());
    Movie* other = Movie::create(t.player.get());
    other->importer = &t.movie();
    const odc::Bytes bytes = importer();
    other->pushData(bytes.data(), static_cast<uint32_t>(bytes.size()));
    EXPECT_FALSE(other->isImporting());
    EXPECT_EQ(other->framesLoaded(), 3);
}

// Compresses the content behind the head, decodes both and writes the pixels as text in the order
// alpha, red, green, blue. A single opaque pixel of 1, 2, 3 gives `opaque FF010203`.
std::string pixels(const std::vector<uint8_t>& head, std::vector<uint8_t> content, bool withAlpha) {
    std::vector<uint8_t> data = head;
    // `compress` takes the room available in `length` and leaves the size used there, so the
    // buffer is first made for the worst case and then cut.
    uLongf length = compressBound(content.size());
    data.resize(head.size() + length);
    compress(data.data() + head.size(), &length, content.data(), content.size());
    data.resize(head.size() + length);
    BitmapSurface surface;
    decodeLosslessBitmap(data.data(), static_cast<uint32_t>(data.size()), withAlpha, &surface);
    // A refused bitmap leaves the surface without pixels, which must be noticed before it is
    // locked.
    if (!surface.pixels) return "none";
    std::string out = surface.hasAlpha ? "alpha" : "opaque";
    surface.lock();
    for (int y = 0; y < surface.height; ++y) {
        for (int x = 0; x < surface.width; ++x) {
            char text[32];
            const ColorQuad c = surface.sampleNearest(x, y);
            snprintf(text, sizeof text, " %02X%02X%02X%02X", c.alpha, c.red, c.green, c.blue);
            out += text;
        }
    }
    surface.unlock();
    return out;
}

// In the first case 2 colours are followed by rows padded to 4 bytes. Row 0, 1 gives both colours;
// row 1, 9 gives the second one and, as 9 is past the palette, a clear pixel. Without alpha the
// leading 7 of a 32 bit pixel is ignored and FF is shown; with alpha it is kept. Missing data
// leaves clear pixels, but 32767 by 16383 pixels from 4 bytes are refused.
TEST(LosslessBitmap, Formats) {
    const struct {
        const char* what;
        std::vector<uint8_t> head, content;
        bool withAlpha;
        const char* expected;
    } kCases[] = {
        {"palette",
         {3, 2, 0, 2, 0, 1},
         {1, 2, 3, 255, 0, 0, 0, 1, 0, 0, 1, 9, 0, 0},
         false,
         "opaque FF010203 FFFF0000 FFFF0000 00000000"},
        {"palette with alpha", {3, 1, 0, 1, 0, 0}, {1, 2, 3, 128, 0, 0, 0, 0}, true, "alpha 80010203"},
        {"15 bits, rows of 4 bytes",
         {4, 1, 0, 2, 0},
         {0x7C, 0x00, 9, 9, 0x03, 0xFF, 9, 9},
         false,
         "opaque FFFF0000 FF00FFFF"},
        {"32 bits", {5, 2, 0, 1, 0}, {7, 1, 2, 3, 7, 4, 5, 6}, false, "opaque FF010203 FF040506"},
        {"32 bits with alpha", {5, 2, 0, 1, 0}, {255, 1, 2, 3, 7, 4, 5, 6}, true, "alpha FF010203 07040506"},
        {"data too short", {5, 2, 0, 1, 0}, {255, 1, 2, 3}, true, "alpha FF010203 00000000"},
        {"unknown format", {6, 1, 0, 1, 0}, {0, 0, 0, 0}, true, "none"},
        {"no height", {5, 1, 0, 0, 0}, {0, 0, 0, 0}, true, "none"},
        {"far more pixels than data", {5, 0xFF, 0x7F, 0xFF, 0x3F}, {0, 0, 0, 0}, true, "none"},
    };
    for (const auto& c : kCases) EXPECT_EQ(pixels(c.head, c.content, c.withAlpha), c.expected) << c.what;
}

}  // namespace
