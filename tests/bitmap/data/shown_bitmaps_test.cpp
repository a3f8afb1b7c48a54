/*
 * Plays small movies whose scripts create bitmaps, and checks the painted stage as letters, one
 * for each cell of 20 by 20 pixels. play() loads the script and shows its first frame; each next()
 * advances one frame, runs its scripts and paints, so the expectations follow the #frame marks in
 * order. The later tests put a budget on the memory a movie may hold and watch bitmaps being
 * refused or photos being dropped and decoded again. The last one loads a picture file in place of
 * a movie.
 */
#include <zlib.h>

#include <fstream>
#include <iomanip>
#include <sstream>
#include <utility>

#include "bitmap/data/bitmap_data.h"
#include "display/display_list.h"
#include "memory/plain_account.h"
#include "player/core/playback.h"
#include "tests/display/drawing/picture_test.h"

// Bitmaps of scripts on the stage, and the stage's objects drawn into them.

namespace {

class ShownBitmaps : public PictureTest {
  protected:
    // Each further frame runs with next().
    void play(const std::string& script) {
        show("#movie 9 80x60 12\nvar BitmapData = zindo.display.BitmapData, Matrix = zindo.geom.Matrix;\n" +
             script);
        // The scripts have to run before paint(), or the picture would show the stage without
        // their changes.
        player->runQueuedScripts();
        paint();
    }
    void next() {
        player->rootMovie->gotoFrame(player->rootMovie->currentFrame + 1);
        player->runQueuedScripts();
        paint();
    }
    std::string picture() const {
        return cells(20, {{0xFFFFFF, '.'}, {0xFF0000, 'r'}, {0x00FF00, 'g'}, {0x0000FF, 'b'}});
    }
};

TEST_F(ShownBitmaps, AnAttachedOneFollowsItsPixels) {
    play(R"(
var bitmap = new BitmapData(40, 20, true, 0xFFFF0000), holder = createEmptyMovieClip("holder", 1);
holder.attachBitmap(bitmap, 1);
holder._x = 20.3;
#frame
bitmap.setPixel32(10, 10, 0x800000FF);
#frame
bitmap.dispose();
)");
    EXPECT_EQ(picture(), ".rr.\n....\n....\n");
    EXPECT_EQ(at(20, 0), 0xFF0000u) << "snapped to whole pixels";
    next();
    // Half transparent blue over white: red and green keep 255 * 128 / 256 = 127, and blue gets
    // 128 + 127 = 255.
    EXPECT_EQ(at(30, 10), 0x7F7FFFu);
    ASSERT_EQ(player->shown.size(), 1u);
    // A change of one pixel may repaint only its close surroundings, not the 40 by 20 pixels of
    // the whole bitmap.
    EXPECT_LE(player->shown[0].width(), 9);
    next();
    EXPECT_EQ(picture(), "....\n....\n....\n");
}

TEST_F(ShownBitmaps, UnscaledOnesKeepTheirOrderMaskAndColours) {
    play(R"(
#box green 80 20 00FF00
#box small 20 20 000000
#clip window
#place small - 1
#end
#clip front
#place green - 1
#end
#place green - 1
function place(depth, x, y, color) {
    var holder = createEmptyMovieClip("c" + depth, depth);
    holder.attachBitmap(new BitmapData(40, 40, true, color), 1);
    holder._x = x;
    holder._y = y;
    return holder;
}
place(1, -20, 0, 0xFFFF0000);
place(2, 40, 20, 0xFFFF0000).setMask(attachMovie("window", "window", 3, {_x: 40, _y: 20}));
new Color(place(4, 60, 0, 0xFFFF0000)).setRGB(0xFF);
place(5, 0, 0, 0);
attachMovie("front", "front", 6, {_x: -60, _y: 20});
)");
    // The movie's own green band lies below all that the script makes. Red at -20 covers the first
    // cell of two rows, the mask leaves the second red one a single cell, setRGB turns the third
    // blue, the empty one hides nothing, and the front band covers the first cell of row two.
    EXPECT_EQ(picture(), "rggb\ng.rb\n....\n");
}

TEST_F(ShownBitmaps, SnappingAndSmoothingAreTheScriptsChoice) {
    play(R"(
var bitmap = new BitmapData(2, 1, false, 0);
bitmap.setPixel(1, 0, 0xFF);
function place(row, snapping, smoothing) {
    var holder = createEmptyMovieClip("c" + row, row);
    holder.attachBitmap(bitmap, 1, snapping, smoothing);
    holder._xscale = holder._yscale = 1000;
    holder._x = 0.5;
    holder._y = row * 20;
}
place(0, "auto", false);
place(1, "ALWAYS", true);
)");
    // Scaled tenfold at x = 0.5, the unsnapped bitmap covers half of column 0, which therefore is
    // not fully black.
    EXPECT_NE(at(0, 5), 0u);
    EXPECT_EQ(at(9, 5), 0u);
    // Snapping moves the left edge from 0.5 to 1, so column 0 stays white and column 1 is black
    // right away.
    EXPECT_EQ(at(0, 25), 0xFFFFFFu);
    EXPECT_EQ(at(1, 25), 0u);
    // Black meets blue at x = 11, where smoothing mixes them; only the blue channel differs, so
    // the value itself can be compared with one half.
    EXPECT_NEAR(at(11, 25), 0x80, 0x30);
}

TEST_F(ShownBitmaps, SmallCopiesFollowToo) {
    play(R"(
var bitmap = new BitmapData(160, 80, false, 0xFF0000), holder = createEmptyMovieClip("holder", 1);
holder.attachBitmap(bitmap, 1, "auto", true);
holder._xscale = holder._yscale = 25;
#frame
bitmap.fillRect({x: 80, y: 0, width: 80, height: 80}, 0xFF);
)");
    next();
    // At a quarter of its size the bitmap covers 40 by 20 pixels, and the fill from x = 80 must
    // reach the cell from x = 20.
    EXPECT_EQ(picture(), "rb..\n....\n....\n");
}

// Whether they stand alone, in a picture or in a drawing, are hidden meanwhile or drawn between two changes.
TEST_F(ShownBitmaps, AllThatShareOneFollowEachPixel) {
    play(R"(
var bitmap = new BitmapData(20, 20, false, 0xFF0000), copy = new BitmapData(80, 20, false, 0xFFFFFF), row = createEmptyMovieClip("row", 1);
for (var i = 0; i < 4; i++) row.createEmptyMovieClip("c" + i, i)._x = i * 20;
for (var i = 0; i < 3; i++) row["c" + i].attachBitmap(bitmap, 1);
row.c1.cacheAsBitmap = true;
row.c2._visible = false;
var pen = row.c3;
pen.beginBitmapFill(bitmap);
pen.lineTo(20, 0); pen.lineTo(20, 20); pen.lineTo(0, 20); pen.endFill();
function paint(from, to, color) {
    for (var y = from; y < to; y++) for (var x = 0; x < 20; x++) bitmap.setPixel(x, y, color);
}
#frame
paint(0, 10, 0xFF);
copy.draw(row);
paint(10, 20, 0xFF);
copy.draw(row);
createEmptyMovieClip("seen", 2)._y = 20;
seen.attachBitmap(copy, 1);
#frame
row.c2._visible = true;
#frame
paint(10, 20, 0xFF00);
paint(0, 10, 0xFF00);
)");
    EXPECT_EQ(picture(), "rr.r\n....\n....\n");
    next();
    // The second row shows the copy. Both halves must be blue there, so the draw between the two
    // changes may not make the later one go unnoticed.
    EXPECT_EQ(picture(), "bb.b\nbb.b\n....\n");
    next();
    // The clip hidden during both changes appears with the current pixels, while the copy keeps
    // what was drawn into it without that clip.
    EXPECT_EQ(picture(), "bbbb\nbb.b\n....\n");
    next();
    EXPECT_EQ(picture(), "gggg\nbb.b\n....\n");
}

TEST_F(ShownBitmaps, FillsRepeatOrStretchTheirSidesAndFollowInDuplicates) {
    play(R"(
var bitmap = new BitmapData(40, 20, false, 0xFF0000);
bitmap.fillRect({x: 20, y: 0, width: 20, height: 20}, 0xFF);
function band(pen) {
    pen.lineTo(80, 0);
    pen.lineTo(80, 20);
    pen.lineTo(0, 20);
    pen.endFill();
}
createEmptyMovieClip("tiled", 1).beginBitmapFill(bitmap);
band(tiled);
tiled.duplicateMovieClip("twin", 2)._y = 20;
createEmptyMovieClip("clamped", 3).beginBitmapFill(bitmap, new Matrix(2, 0, 0, 1, 20, 0), false);
band(clamped);
clamped._y = 40;
#frame
tiled.removeMovieClip();
bitmap.floodFill(0, 0, 0xFF00);
#frame
bitmap.dispose();
)");
    // The matrix doubles the width and moves the bitmap to x = 20: red reaches from 20 to 60, then
    // blue. Left of 20 the first column is stretched, which gives rrrb, whereas the default
    // repeats.
    EXPECT_EQ(picture(), "rbrb\nrbrb\nrrrb\n");
    next();
    // The duplicate follows the bitmap even though the clip it was copied from is gone. The flood
    // fill reaches only the red half.
    EXPECT_EQ(picture(), "....\ngbgb\ngggb\n");
    next();
    EXPECT_EQ(picture(), "....\n....\n....\n");
}

// On the stage the source is turned green by its colour transform and its mask leaves only the
// cell at x = 20. Drawn into a bitmap, it appears without its own position, colours and blend
// mode.
TEST_F(ShownBitmaps, AClipIsDrawnFromItsOwnSpaceAndTheStageNoticesNothing) {
    play(R"(
#box red 40 20 FF0000
#box small 20 20 000000
#clip window
#place small - 1
#end
#clip band
#place red - 1
#end
#clip source
#place band band 1
#place window window 2 20 0
#end
#place source source 1 0 40 color=0,0,0,1,0,255,0,0 blend=darken
source.band.setMask(source.window);
var bitmap = new BitmapData(80, 40, true, 0), unseen = bitmap.clone();
attachBitmap(bitmap, 1);
#frame
unseen.draw(source);
#frame
bitmap.draw(source);
source._visible = false;
bitmap.draw("/source", new Matrix(1, 0, 0, 2, 40, 0), new zindo.geom.ColorTransform(0, 1, 1, 1, 0, 0, 255, 0),
            "normal", {x: 0, y: 20, width: 80, height: 20});
#frame
source._visible = true;
source._x = 20;
)");
    EXPECT_EQ(picture(), "....\n....\n.g..\n");
    next();
    // The first draw goes into a bitmap that is not on the stage, so nothing may be repainted. A
    // full repaint then proves that the clip itself was left unchanged.
    EXPECT_TRUE(player->shown.empty());
    player->displayList.invalidateAll();
    paint();
    EXPECT_EQ(picture(), "....\n....\n.g..\n");
    next();
    // The first draw leaves red at 20,0. The second, made while the clip is hidden, is moved by
    // 40, stretched to 40 rows and made blue, and its clip rectangle keeps only rows 20 to 39.
    EXPECT_EQ(picture(), ".r..\n...b\n....\n");
    next();
    EXPECT_EQ(picture(), ".r..\n...b\n..g.\n");
}

TEST_F(ShownBitmaps, ABitmapThatIsDrawnIntoItselfIsReadAsItWas) {
    play(R"(
var bitmap = new BitmapData(20, 60, false, 0xFF);
bitmap.fillRect({x: 0, y: 0, width: 20, height: 20}, 0xFF0000);
attachBitmap(bitmap, 1);
bitmap.draw(this, new Matrix(1, 0, 0, 1, 0, 20));
)");
    // Red moves down by one cell and blue lands below it. Reading rows that were already
    // overwritten would carry the red on into the third cell.
    EXPECT_EQ(picture(), "r...\nr...\nb...\n");
}

TEST_F(ShownBitmaps, NothingIsDrawnOfAClipWithContentOfAnotherDomain) {
    globals.getOptionFlags().set(true);  // local movies are held to their sandbox
    play(R"(
#tag 69 01 00 00 00
#box red 20 20 FF0000
#place red - 1
var bitmap = new BitmapData(20, 20, false, 0xFF), holder = createEmptyMovieClip("holder", 1);
holder.attachBitmap(bitmap, 1);
#frame
holder._x = bitmap.draw(this) == -5 ? 20 : 40;
)");
    Movie* foreign = player->openLevel(1);
    foreign->url.set("http://elsewhere.example/other.zmv");
    const odc::Bytes bytes = odc::buildMovie("#movie 9\n").bytes;
    foreign->pushData(bytes.data(), uint32_t(bytes.size()));
    foreign->loadComplete(true);
    // From here one child of the stage belongs to a movie from another address. The script puts
    // the holder at 20 only if draw() returns -5, and the blue cell there also shows that the
    // pixels were not touched.
    player->child(1)->timeline = foreign;
    next();
    EXPECT_EQ(picture(), "rb..\n....\n....\n");
}

// Lets the movie hold so many more megabytes than it does.
class Budget {
  public:
    // The limit is what the movie holds now plus the given megabytes, so it doesn't depend on what
    // the player itself needs. The scope is declared first and is therefore open before the bytes
    // are read.
    Budget(GC* gc, int64_t megabytes)
        : work_(gc),
          usual_(std::exchange(PlainAccount::budget, PlainAccount::of(gc).bytes() + (megabytes << 20))) {}
    // The budget is shared by all tests of the process, so the former value has to come back.
    ~Budget() { PlainAccount::budget = usual_; }

  private:
    const PlainAccount::Scope work_;
    const int64_t usual_;
};

TEST_F(ShownBitmaps, AreRefusedWhereTheMovieWouldHoldTooMuch) {
    const Budget budget(player->gc, 80);
    auto another = [&] { return BitmapData::blank(*player, 1024, 1024, true); };  // 4 MiB
    std::vector<std::shared_ptr<BitmapData>> bitmaps;
    // The refused attempt stays in the vector as a null pointer and is counted too. Twenty
    // pictures of 4 MiB would fill the 80 exactly, so at most 19 succeed.
    while (bitmaps.size() < 40 && bitmaps.emplace_back(another())) {
    }
    EXPECT_GE(bitmaps.size(), 15u);
    EXPECT_LE(bitmaps.size(), 20u);
    // Room comes back in two ways, by dispose() on a bitmap that is still held and by dropping the
    // last reference. Two new ones then fit, and a third does not.
    bitmaps[0]->dispose();
    bitmaps[1] = nullptr;
    EXPECT_TRUE((bitmaps[0] = another()) && (bitmaps[1] = another()));
    EXPECT_FALSE(another());
    player->gc->step();
    EXPECT_FALSE(player->playback.badContent) << "it can go on with what it has";
}

// The tag's code and content: a picture of 1024 by 1024 pixels in one colour, 4 MiB when it is decoded.
std::string photo(uint32_t rgb) {
    // Swapping the bytes puts them in memory as 0, red, green, blue on a little-endian machine.
    const std::vector<uint32_t> pixels(1 << 20, __builtin_bswap32(rgb));
    std::vector<uint8_t> packed(1 << 16);
    uLongf size = packed.size();
    EXPECT_EQ(compress(packed.data(), &size, reinterpret_cast<const uint8_t*>(pixels.data()), 4 << 20), Z_OK);
    std::ostringstream text;
    text << std::hex << "05 00 04 00 04";
    // The width has to be set for each byte, as a stream forgets it after one output; the cast
    // prints a number instead of a character.
    for (size_t i = 0; i < size; ++i) text << ' ' << std::setw(2) << std::setfill('0') << int(packed[i]);
    return text.str();
}

TEST_F(ShownBitmaps, PhotosThatNothingShowsMakeRoomForOthersAndComeBackAsTheyWere) {
    constexpr int kPhotos = 24;
    // Red rises by 10 with each photo up to 230, so each frame can be told by its colour.
    const auto colorOf = [](int i) { return uint32_t(0x0A0000 * i + 0xFF); };
    std::ostringstream album;
    album << "#movie 9 80x60 12\n" << std::hex;
    for (int i = 0; i < kPhotos; ++i) {
        const std::string name = "p" + std::to_string(i), drawing = "d" + std::to_string(i);
        album << "#tag 20 $" << name << ' ' << photo(colorOf(i)) << "\n#shape " << drawing << "\nfill bitmap "
              << name << "\nM 0 0 L 20 0 20 20 0 20 Z\n#end\n";
    }
    for (int i = 0; i < kPhotos; ++i) {
        const std::string number = std::to_string(i);
        if (i) album << "#frame\n#remove 1\n#remove 2\n";
        album << "#place p" << number << " - 1 20 0\n#place d" << number << " - 2\n";
    }
    // All 24 photos need 96 MiB decoded, more than twice the budget, though each frame shows only
    // one.
    const Budget budget(player->gc, 40);
    show(album.str());
    // After one pass through the album, frames 1, 12 and 0 return to photos that may have been
    // dropped meanwhile.
    for (const int frame :
         {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 1, 12, 0}) {
        goTo(frame);
        // The first point lies in the shape filled with the photo, the second in the photo placed
        // directly; both uses must get it back.
        EXPECT_EQ(at(10, 10), colorOf(frame)) << frame;
        EXPECT_EQ(at(50, 30), colorOf(frame)) << frame;
        player->gc->step();
        ASSERT_FALSE(player->playback.badContent) << frame;
    }
}

TEST_F(ShownBitmaps, APictureFileIsAMovie) {
    std::ifstream in(PICTURES "/halves.jpg", std::ios::binary);
    const std::vector<uint8_t> file(std::istreambuf_iterator<char>(in), {});
    Movie* movie = player->openLevel(0);
    movie->setTotalBytes(int32_t(file.size()));
    movie->pushData(file.data(), uint32_t(file.size()));
    movie->loadComplete(true);
    player->resize(16, 16);
    paint();
    // The colours are one step off pure red and blue, as decoded from the JPEG.
    EXPECT_EQ(cells(8, {{0xFE0000, 'r'}, {0x0000FE, 'b'}}), "rb\nrb\n");
}

}  // namespace
