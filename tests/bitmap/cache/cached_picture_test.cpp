/*
 * Checks that objects with kept pictures look as if they were drawn anew, and that the pictures
 * are really kept while they hold. CacheTest plays a small script movie, step() or call() runs one
 * of its functions and paints, and the test then reads the window as rows of letters or pixel by
 * pixel. Marks put into a surface show whether it was redrawn, and forgetting all pictures gives
 * the window that painting in steps must match. SpaceTest adds objects moved in depth, and the
 * last tests build their movies from random numbers with fixed seeds.
 */
#include "bitmap/cache/cached_picture.h"

#include "bitmap/cache/perspective_settings.h"
#include "bitmap/data/pixel.h"
#include "display/display_list.h"
#include "tests/display/drawing/picture_test.h"
#include "vm1/ork1_machine.h"

namespace {

// Tests count in cells of 10 pixels: Red fills two by two of them and Blue one. Blob has a round
// outline, for the cases where straight sides would hide something.
const std::string kShapes = R"(
#box red 20 20 FF0000
#box blue 10 10 0000FF
#shape blob
fill 00A000C0
E 10 8 9.3 7.1
#end
#clip Red
#place red - 1
#end
#clip Blue
#place blue - 1
#end
#clip Blob
#place blob - 1
#end
)";

// Holds one movie at a time. The usual order is play(), then step() or call(), then a look at the
// pixels. The functions that reach into a cache expect the picture in question to belong to the
// first child of the root movie.
class CacheTest : public PictureTest {
  protected:
    // Functions of the script named step1, step2 and so on are called by step().
    void play(const std::string& source, int version = 9) {
        // Each play() begins with a new player and with step1 as the next step, so that one test
        // can show several movies without traces of the one before.
        player.reset(new PicturePlayer(&globals));
        steps_ = 0;
        show("#movie " + std::to_string(version) + " 80x60\n" + kShapes +
             "F = zindo.filters; R = zindo.geom.Rectangle;\n" + source);
    }
    // Painting follows each call, so a call is one visible change and pictures are brought up to
    // date between any two of them.
    void call(const std::string& name) {
        player->ork1->callMethod(player->rootMovie->scriptObject, name.c_str());
        paint();
    }
    void step() { call("step" + std::to_string(++steps_)); }

    // One letter stands for a cell of 10 by 10 pixels, so a window of 80 by 60 gives 6 rows of 8
    // letters. A colour that is not in the list, such as a faded red, shows as a question mark in
    // the expected rows.
    std::string picture() const {
        return cells(10, {{0xFFFFFF, '.'}, {0xFF0000, 'R'}, {0xFF, 'B'}, {0, 'k'}, {0xFF00, 'G'}});
    }
    // A row is 8 letters and a line end, 9 characters, which holds only while the window is 80
    // wide.
    std::string topRows(int count) const { return picture().substr(0, 9 * count); }
    // Row by row from the top, so that pixel i lies at i % width, i / width.
    std::vector<uint32_t> pixels() const {
        const int width = player->window.width(), height = player->window.height();
        std::vector<uint32_t> all;
        for (int i = 0; i < width * height; ++i) all.push_back(at(i % width, i / width));
        return all;
    }
    // The first child is the lowest in depth. A test that wants to mark another object's picture
    // has to place that one lowest.
    CachedPicture& cache() { return CachedPicture::of(*player->rootMovie->displayObject->firstChild); }

    // A pixel of the cache's surface that no drawing would leave as it is.
    static constexpr uint32_t kMark = 0xFF00FF00;
    void mark(int x, int y) {
        *pixelAddress(*cache().surface, x, y) = kMark;
        isDrawnOnCard = false;  // a card's copy does not have it
    }
    bool isMarked(int x, int y) { return *pixelAddress(*cache().surface, x, y) == kMark; }

    // Goes through the whole tree from the stage down, marks each kept picture as out of date and
    // resets the bounds of the window's surface. Nothing is drawn here, so callers paint
    // afterwards.
    void forgetAllPictures() {
        DisplayObject* root = player->displayList.stageRoot;
        for (DisplayObject* object = root; object; object = object->nextInTree(root)) {
            if (object->ext->bitmapCache) object->ext->bitmapCache->maskChanged = true;
        }
        player->displayList.resetSurfaceBounds();
    }
    // What has been painted step by step must be what is painted from nothing.
    void expectWholePicture(const std::string& when) {
        // The window has to be read before the pictures are forgotten, since the second paint
        // overwrites it. Afterwards all pictures are fresh, so a caller that wants to test older
        // ones must make a few changes before the next comparison.
        const std::vector<uint32_t> got = pixels();
        forgetAllPictures();
        paint();
        const std::vector<uint32_t> wanted = pixels();
        const int width = player->window.width();
        const size_t i = std::ranges::mismatch(got, wanted).in1 - got.begin();
        // ASSERT leaves only this function, which is why callers with loops ask HasFailure() too.
        // The index equals the size when no pixel differs.
        ASSERT_EQ(i, got.size()) << when << ", at " << i % width << "," << i / width << ": " << std::hex
                                 << got[i] << " for " << wanted[i];
    }

  private:
    int steps_ = 0;
};

TEST_F(CacheTest, FiltersComeFromTagsAndFollowTheTimeline) {
    // Red is two cells wide and its shadow lies 10 pixels to the right, so one black cell shows
    // beside it. The button's shadow is 20 pixels away and shows in full. In the second frame the
    // distance is -10 and the shadow comes out on the left, with Red one cell further right. Going
    // back to frame 0 must bring back the first filter too.
    play(R"(
#button Key red red red red
#end
#place Red a 1 filter=shadow:000000FF,1,1,0,10,1,33
#place Key b 2 40 0 filter=shadow:0000FFFF,1,1,0,20,1,33
#frame
#move 1 x=10 filter=shadow:00FF00FF,1,1,0,-10,1,33
#frame
#move 1 color=0,0,0,1,0,0,255,0
stop();
)");
    EXPECT_EQ(topRows(1), "RRk.RRBB\n");
    goTo(1);
    EXPECT_EQ(topRows(1), "GRR.RRBB\n");
    goTo(2);
    EXPECT_EQ(topRows(1), "BBB.RRBB\n");  // colours work on the result
    goTo(0);
    EXPECT_EQ(topRows(1), "RRk.RRBB\n");
}

TEST_F(CacheTest, APictureIsKeptWhileItHolds) {
    // The steps that keep the picture are a move to half a pixel, hiding and showing, an empty
    // list of filters and a child that moves by one pixel. For the child only its surroundings are
    // repaired. A change of scale, even by a tenth of a percent, needs a new drawing.
    play(R"(
a = attachMovie("Red", "a", 1, {cacheAsBitmap: true});
a.attachMovie("Blue", "b", 1, {_x: 8, _y: 8});
function step1() { a._x = 30.5; a._visible = false; }
function step2() { a._visible = true; a.b._x = 9; a.filters = []; }
function step3() { a._xscale = 99.9; }
)");
    mark(0, 0);
    step();
    step();
    EXPECT_TRUE(isMarked(0, 0));
    // The mark at 0,0 of the surface shows in the window where the object is, at 30 and not at
    // 30.5, as a kept picture is copied to whole pixels.
    EXPECT_EQ(at(30, 0), 0x00FF00u);  // on whole pixels
    EXPECT_EQ(at(38, 12), 0xFF0000u);
    EXPECT_EQ(at(39, 12), 0x0000FFu);
    step();
    EXPECT_FALSE(isMarked(0, 0));
    EXPECT_EQ(at(30, 5) >> 16, 0xFFu);
    // At 30.5 the red covers half of pixel 30, which leaves about half of the white in its blue
    // part.
    EXPECT_NEAR(at(30, 5) & 255, 128, 2);  // drawn anew where it really is
}

TEST_F(CacheTest, AScrollRectangleClipsAndMovesWithAndWithoutASurface) {
    // The value goes into the script as text, and the same rows are expected with and without a
    // surface.
    for (std::string cached : {"false", "true"}) {
        play(R"(
a = createEmptyMovieClip("a", 1);
a.attachMovie("Red", "r", 1);
a.attachMovie("Blue", "b", 2, {_x: 30, _y: 10});
a._x = 10;
a.scrollRect = new R(0, 0, 30, 20);
a.cacheAsBitmap = )" +
             cached + R"(;
function step1() { a.scrollRect = new R(10, 0, 30, 20); }
function step2() { a.opaqueBackground = 0; }
function step3() { a.scrollRect = null; a.opaqueBackground = null; }
)");
        EXPECT_EQ(topRows(3), ".RR.....\n.RR.....\n........\n") << cached;
        if (cache().hasSurface()) mark(15, 0);
        step();
        // The window on the clip stays at x 10 and is 30 wide, while its content moves left by 10.
        // Red shows its right half there, and Blue comes from 30 to 10 + 30 - 10 = 30.
        EXPECT_EQ(topRows(3), ".R......\n.R.B....\n........\n") << cached;
        // The mark moved from 15 to 5 with the content. The surface was scrolled and not drawn
        // again.
        EXPECT_TRUE(!cache().hasSurface() || isMarked(5, 0));
        // Hits must follow the scrolling. Blue lies 30 pixels inside its parent, which is 600
        // twips.
        EXPECT_EQ(player->displayList.objectUnderPoint({35, 15})->parent->matrix.tx, 600);
        EXPECT_FALSE(player->displayList.objectUnderPoint({5, 5}));  // scrolled out
        step();
        EXPECT_EQ(topRows(3), ".Rkk....\n.RkB....\n........\n") << cached;
        step();
        EXPECT_EQ(topRows(3), ".RR.....\n.RR.B...\n........\n") << cached;
    }
}

TEST_F(CacheTest, TurnedBackgroundsAndScrollRectanglesKeepTheirShape) {
    for (std::string cached : {"false", "true"}) {
        play(R"(
around = createEmptyMovieClip("around", 1);
a = around.attachMovie("Red", "a", 1, {_x: 40, _rotation: 45, opaqueBackground: 0});
a.attachMovie("Blue", "b", 1, {_x: 30, _y: 30});
around.cacheAsBitmap = a.cacheAsBitmap = )" +
             cached + R"(;
function step1() { a.scrollRect = new R(0, 0, 15, 40); }
function step2() { a.scrollRect = null; }
)");
        // The clip is turned by 45 degrees about 40,0, so its square stands on a corner. Its
        // background covers 40 by 40 units because Blue reaches that far. The point 20,28 lies at
        // about 5.7,33.9 in the clip, outside Red but on the background, and 15,5 lies left of it.
        EXPECT_EQ(at(40, 14), 0xFF0000u) << cached;
        EXPECT_EQ(at(20, 28), 0u);
        EXPECT_EQ(at(15, 5), 0xFFFFFFu);
        step();
        EXPECT_EQ(at(20, 28), 0u) << cached;
        // This point is about 18.4 units across in the clip and the scroll rectangle ends at 15,
        // so it is white. An upright box around the turned rectangle would have included it.
        EXPECT_EQ(at(50, 16), 0xFFFFFFu);
        EXPECT_TRUE(player->displayList.objectUnderPoint({40, 10}));
        // The hit test has to use the turned rectangle as well: 49,15 lies about 17 units across,
        // again beyond 15.
        EXPECT_FALSE(player->displayList.objectUnderPoint({49, 15}));
        step();
        EXPECT_EQ(at(40, 49), 0x0000FFu) << cached;
    }
}

// Though letters may stand out of it.
TEST_F(CacheTest, ABackgroundEndsWithTheTextField) {
    // The third text ends the assignment and adds a statement of its own, so that the field also
    // gets a filter and with it a picture inside the clip's.
    for (const std::string cached : {"false", "true", "true; a.t.filters = [new F.ColorMatrixFilter()]"}) {
        play(R"(
a = createEmptyMovieClip("a", 1);
a.createTextField("t", 1, 20, 10, 40, 30);
a.t.setNewTextFormat(new TextFormat("_serif", 24, 0, false, true));
a.t.text = "Wolf";
a.opaqueBackground = 0xFF0000;
a.cacheAsBitmap = )" +
             cached + ";");
        EXPECT_EQ(at(20, 10), 0xFF0000u) << cached;
        // The field reaches from 20 to 60, so both columns are 2 pixels outside it.
        for (const int x : {18, 62}) EXPECT_EQ(at(x, 12), 0xFFFFFFu) << cached << x;
    }
}

TEST_F(CacheTest, ACachedMaskFadesACachedObjectAndCutsOthers) {
    play(R"(
a = attachMovie("Red", "a", 1, {cacheAsBitmap: true});
m = attachMovie("Blue", "m", 2, {_x: 10, _alpha: 50, cacheAsBitmap: true});
a.setMask(m);
function step1() { m._y = 10; }
function step2() { m.cacheAsBitmap = false; }
function step3() { m.cacheAsBitmap = true; a.cacheAsBitmap = false; m._x = 0; }
function step4() { a.cacheAsBitmap = true; a._x = 20; a.setMask(a.attachMovie("Blue", "n", 1, {cacheAsBitmap: true})); }
)");
    // Both are cached, so the mask's alpha counts: half of the red is let through, and the white
    // below leaves about 128 in blue.
    EXPECT_EQ(topRows(2), ".?......\n........\n");
    EXPECT_NEAR(at(15, 5) & 255, 128, 2);
    step();
    EXPECT_EQ(topRows(2), "........\n.?......\n");
    step();
    // Without its own picture the mask is a mere outline, and its alpha no longer matters.
    EXPECT_EQ(topRows(2), "........\n.R......\n");
    step();
    // The other way round: the mask is cached but the object is not, and again only the outline
    // cuts.
    EXPECT_EQ(topRows(2), "........\nR.......\n");
    step();
    // Now the object's own child is its mask, and red shows at full strength as that child is not
    // faded. The former mask is an ordinary clip again and shows itself as a faded blue at 0,10.
    EXPECT_EQ(topRows(2), "..R.....\n?.......\n");
}

TEST_F(CacheTest, WhatWasInAMaskShowsItsOwnMasksAgain) {
    play(R"(
#clip Window
#place blue - 1 0 0 clip=2
#place red - 2
#end
a = attachMovie("Red", "a", 1);
m = createEmptyMovieClip("m", 2);
w = m.attachMovie("Window", "w", 1, {_x: 30, _y: 20});
function step1() { a.setMask(m); }
function step2() { w.cacheAsBitmap = true; }
function step3() { a.setMask(null); }
)");
    // Inside Window, Blue masks the second box, so only one red cell of it is seen. While m serves
    // as a mask and w gets a picture of its own, that inner mask may not be lost for the time
    // after.
    const std::string before = topRows(3);
    EXPECT_EQ(before, "RR......\nRR......\n...R....\n");
    for (int i = 0; i < 3; ++i) step();
    EXPECT_EQ(topRows(3), before);
}

// A soft mask lets through as much as it would alone, whatever fades it and the picture together.
TEST_F(CacheTest, WhatFadesAMaskAndItsPictureCountsOnce) {
    play(R"(
p = createEmptyMovieClip("p", 1);
a = p.attachMovie("Red", "a", 1, {cacheAsBitmap: true});
q = p.createEmptyMovieClip("q", 2);
m = q.attachMovie("Blue", "m", 1, {cacheAsBitmap: true});
a.setMask(m);
p._alpha = 50;
function step1() { p.cacheAsBitmap = true; }
function step2() { p.blendMode = "layer"; }
function step3() { p.cacheAsBitmap = false; }
function step4() { p._alpha = 100; m._alpha = 50; }
function step5() { m._alpha = 100; q._alpha = 50; }
function step6() { p._alpha = 50; }
)");
    for (int steps = 0; steps <= 6; ++steps) {
        if (steps) step();
        // Up to step 5 just one thing in the tree is at 50 percent at any time, be it the group,
        // the mask or the clip around the mask, and the red stays at half: 128 of white. In the
        // last step the group and the clip around the mask are both at half, which leaves a
        // quarter of the red and 191 of white.
        EXPECT_NEAR(at(5, 5) & 255, steps < 6 ? 128 : 191, 2) << steps;
        EXPECT_EQ(at(15, 5), 0xFFFFFFu);
    }
}

TEST_F(CacheTest, AClipIsDrawnIntoABitmapThoughItsMaskIsAroundIt) {
    // The clip lies inside the clip that masks it. Drawn alone into a bitmap it must come out
    // whole, although on the stage nothing of it is seen until the mask goes.
    play(R"(
m = createEmptyMovieClip("m", 1);
m.attachMovie("Red", "a", 1).setMask(m);
m.a.cacheAsBitmap = true;
bitmap = new zindo.display.BitmapData(30, 10, false, 0);
bitmap.draw(m.a);
createEmptyMovieClip("shown", 2).attachBitmap(bitmap, 1);
function step1() { m.a.setMask(null); shown._x = 40; }
)");
    // The bitmap is black and 30 wide, and Red covers 20 of it. The cells therefore come from the
    // bitmap only.
    EXPECT_EQ(topRows(2), "RRk.....\n........\n");
    step();
    EXPECT_EQ(topRows(2), "RR..RRk.\nRR......\n");
}

// Outlines for one mask are no outlines for the other, whose surface may be another one.
TEST_F(CacheTest, AMaskMayLieInAMask) {
    // outer masks the large blue clip and includes inner at x 30, so blue shows there as well as
    // in the first two columns. inner is at the same time the mask of a, of which only x 36 to 40
    // is seen. The letters take that cell for blue, hence the separate look at 37.
    play(R"(
#place Red outer 1 0 0 clip=2
#place Blue masked 2
masked._xscale = masked._yscale = 400;
outer.attachMovie("Blue", "inner", 1, {_x: 30});
a = attachMovie("Red", "a", 3, {_x: 36, cacheAsBitmap: true});
a.setMask(outer.inner);
)");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(topRows(2), "BB.B....\nBB......\n") << i;
        EXPECT_EQ(at(37, 5), 0xFF0000u) << i;
        // The second round paints the same scene again, so that outlines left from the first paint
        // could show.
        player->displayList.invalidateAll();
        paint();
    }
}

TEST_F(CacheTest, WhatAMaskCoversFollowsThePicturesAroundItAndInIt) {
    // a is 60 wide, and what is seen of it depends on clips elsewhere in the tree. Moving m
    // carries its child n, the mask, to x 20. In step 2 all of m is the mask, with p inside n at x
    // 30, and p also masks b. When n goes, only o at x 50 is left to let red through.
    play(R"(
a = attachMovie("Red", "a", 1, {_xscale: 300});
m = createEmptyMovieClip("m", 2);
m.attachMovie("Blue", "n", 1);
m.attachMovie("Blue", "o", 2, {_x: 30});
a.setMask(m.n);
function step1() { m.cacheAsBitmap = true; m._x = 20; }
function step2() {
    m.cacheAsBitmap = false;
    m.n.cacheAsBitmap = true;
    a.setMask(m);
    attachMovie("Red", "b", 3, {_y: 40}).setMask(m.n.attachMovie("Blue", "p", 2, {_x: 10}));
}
function step3() { m.n.removeMovieClip(); }
)");
    EXPECT_EQ(topRows(1), "R..B....\n");
    for (const char* row : {"..R..B..\n", "..RR.R..\n", ".....R..\n"}) {
        step();
        EXPECT_EQ(topRows(1), row);
    }
}

TEST_F(CacheTest, AClipInItsOwnMaskIsSeenInThePictureOfAnotherOne) {
    // The masks cross here: n covers a and lies in m, while m covers b and b lies in n. To put the
    // picture of n together, m has to be followed without ending in a circle. The half faded d
    // lies on the opaque red of n, so the soft mask is still full there.
    play(R"(
m = attachMovie("Red", "m", 1);
n = m.attachMovie("Red", "n", 1);
b = n.attachMovie("Blue", "b", 2, {_x: 5});
n.attachMovie("Blue", "c", 3, {_x: 5});
n.attachMovie("Blue", "d", 4, {_x: 8, _alpha: 50});
a = attachMovie("Red", "a", 2);
a.cacheAsBitmap = n.cacheAsBitmap = true;
a.setMask(n);
b.setMask(m);
function step1() { b._x = 4; }
)");
    // b moves by a single pixel, so that the pictures that contain it have to be repaired, not
    // only made. All 20 columns must stay plain red.
    step();
    for (int x = 0; x < 20; ++x) EXPECT_EQ(at(x, 0), 0xFF0000u) << x;
}

TEST_F(CacheTest, ABackgroundStaysInTheBlendGroupAroundIt) {
    // In the group, the black background covers Blue first, and black added to the red below
    // changes nothing. If the background were painted outside the group, the row would be black,
    // and without it the first cell would be magenta.
    play(R"(
attachMovie("Red", "below", 1);
group = createEmptyMovieClip("group", 2);
group.blendMode = "add";
group.attachMovie("Blue", "covered", 1);
a = group.createEmptyMovieClip("a", 2);
a.scrollRect = new R(0, 0, 20, 10);
a.opaqueBackground = 0;
)");
    EXPECT_EQ(topRows(1), "RR......\n");
}

// Its own drawing has the clip's colours in itself while it is alone, and together with children.
TEST_F(CacheTest, AFadedBlendedClipLooksTheSameHoweverItsChildrenCameAndWent) {
    // The same clip is drawn in different ways, with and without a child, and 60 percent must
    // count once in each. Red at 60 percent leaves 255 times 0.4, that is 102, of the white.
    play(R"(
a = createEmptyMovieClip("a", 1);
a.beginFill(0xFF0000); a.lineTo(40, 0); a.lineTo(40, 40); a.lineTo(0, 40);
a._alpha = 60;
a.blendMode = "layer";
function step1() { a.attachMovie("Blue", "b", 1, {_x: 10}); }
function step2() { a.b._x = 20; }
function step3() { a.b.removeMovieClip(); }
)");
    for (int i = 0; i < 3; ++i) {
        step();
        // The pixels after the step are taken first and then compared with a paint in which no
        // picture is kept.
        const std::vector<uint32_t> inSteps = pixels();
        forgetAllPictures();
        paint();
        EXPECT_TRUE(pixels() == inSteps) << i;
        EXPECT_NEAR(at(5, 5) & 255, 102, 1) << i;
    }
}

TEST_F(CacheTest, APictureIsBlendedAndMaskedAsAWhole) {
    // The shadow belongs to the picture that is masked. Red reaches from 10 to 30 and its shadow
    // on to 50, and the mask lets through 20 to 40: one red and one black cell.
    play(R"(
#place red - 1 20 0 clip=2
#place Red masked 2 10 0 filter=shadow:000000FF,1,1,0,20,1,33
#place blue - 3 0 20
#place Red added 4 0 20 cache=1 blend=8
)");
    EXPECT_EQ(topRows(2), "..Rk....\n..Rk....\n");
    // Red added to Blue gives magenta. Had the cached picture been laid on without its blend mode,
    // this would be plain red.
    EXPECT_EQ(at(5, 25), 0xFF00FFu);
}

TEST_F(CacheTest, WhatIsTooLargeIsDrawnDirectly) {
    // Red is 20 pixels wide, so 15000 percent makes 3000 pixels and 16000 makes 3200. The shadow
    // falls 10 pixels down, so its absence shows as a white fourth row.
    const std::string source = R"(
a = attachMovie("Red", "a", 1, {_xscale: 15000, _y: 10, cacheAsBitmap: true});
attachMovie("Blue", "beside", 2, {_y: 50, cacheAsBitmap: true});
function step1() { a.filters = [new F.DropShadowFilter(10, 90, 0, 1, 0, 0)]; }
function step2() { a._xscale = 16000; }
function step3() { a._xscale = 100; }
)";
    play(source, 9);
    step();
    step();
    // In version 9 the shadow is left out and the message comes once, although two steps are too
    // large. The object itself is still drawn in full.
    EXPECT_EQ(player->taken(), "message 99 ");
    EXPECT_EQ(topRows(4), "........\nRRRRRRRR\nRRRRRRRR\n........\n");
    step();
    // Once it is small enough the filter works again, without being set anew.
    EXPECT_EQ(topRows(4), "........\nRR......\nRR......\nkk......\n");
    play(source, 10);
    step();
    // In version 10 a width of 3000 still gets its shadow.
    EXPECT_EQ(topRows(4), "........\nRRRRRRRR\nRRRRRRRR\nkkkkkkkk\n");
}

TEST_F(CacheTest, WhatTheWindowEnlargesKeepsItsFiltersAndSoftMasks) {
    const std::string source = R"(
a = createEmptyMovieClip("a", 1);
a.attachMovie("Red", "strip", 1, {_xscale: 10000, _yscale: 50});
for (i = 0; i < 100; i++) a.attachMovie("Blue", "b" + i, 2 + i, {_x: i * 20 + 1 * (i % 3), _yscale: 50});
function step1() { a.filters = [new F.DropShadowFilter(10, 90, 0, 1, 0, 0)]; }
function step2() { a._x = -1310; }
function step3() { a.b66._y = 5; }
function step4() { view = createEmptyMovieClip("view", 0); view.createEmptyMovieClip("in", 1); a.removeMovieClip();
                   a = view.in.attachMovie("Red", "a", 1, {_xscale: 10000}); a.attachMovie("Blue", "b", 1, {_x: 14});
                   a.filters = [new F.DropShadowFilter(10, 90, 0, 1, 0, 0)];
                   view.cacheAsBitmap = true; view.scrollRect = new R(0, 0, 80, 40); }
function step5() { view.scrollRect = new R(1390, 0, 80, 40); }
function step6() { view.scrollRect = new R(1440, 0, 80, 40); }
function step7() { a.filters = []; a.cacheAsBitmap = true; view.scrollRect = null;
                   m = createEmptyMovieClip("m", 2); m.beginFill(0, 40); m.lineTo(2000, 0); m.lineTo(2000, 15); m.lineTo(0, 15);
                   m.cacheAsBitmap = true; a.setMask(m); }
function step8() { m._x = -1960; }
)";
    // One text for each scale, with the rows of all eight steps joined. The cells grow with the
    // window, so equal texts mean that the stage looks the same at any size.
    std::vector<std::string> seen;
    for (const int scale : {1, 2, 3}) {
        play(source);
        // The strip is 2000 stage pixels long and becomes 6000 at the largest scale. The steps
        // move it far to the left, change a child, look at it through scroll rectangles near its
        // end, and finally cover it with a faded mask whose end comes into view at 40.
        player->resize(80 * scale, 60 * scale);
        std::string all;
        for (int i = 0; i < 8; ++i) {
            step();
            all += cells(10 * scale, {{0xFFFFFF, '.'}, {0xFF0000, 'R'}, {0xFF, 'B'}, {0, 'k'}}) + "\n";
        }
        // No message may come: enlarging the window does not make an object too large for its
        // filters.
        EXPECT_EQ(player->taken(), "") << scale;
        seen.push_back(all);
    }
    EXPECT_EQ(seen[1], seen[0]);
    EXPECT_EQ(seen[2], seen[0]);
}

// What has been drawn and filtered of it stays while it scrolls.
TEST_F(CacheTest, ALargeMapInALargerWindowIsDrawnOnlyWhereItComesIntoSight) {
    // go() keeps the map within bounds that leave it larger than the window on both axes. The
    // random numbers come from the seed alone, so a failure can be repeated with the seed in its
    // message. The seed also decides on the ground below the boxes and, by its rest modulo 3, on
    // the filters.
    const std::string source = R"(
function pick(n) { seed = (seed * 16807) % 2147483647; return seed % n; }
sort = seed % 3;
map = createEmptyMovieClip("map", 1);
if (seed % 2) { map.beginFill(0x80FF80); map.lineTo(1400, 0); map.lineTo(1400, 1000); map.lineTo(0, 1000); map.endFill(); }
for (n = 0; n < 500; n++) map.attachMovie(pick(2) ? "Red" : "Blue", "c" + n, n, {_x: pick(1380), _y: pick(980), cacheAsBitmap: pick(9) == 0});
map.filters = [[new F.DropShadowFilter(4, 45, 0, 1, 5, 5)], [new F.BlurFilter(6, 4, 2)],
               [new F.DropShadowFilter(9, 200, 0, 1, 0, 0), new F.GlowFilter(0xFFFF00, 1, 4, 4)]][sort];
function go(x, y) { map._x = Math.min(20, Math.max(-1350, map._x + x)); map._y = Math.min(20, Math.max(-960, map._y + y)); }
function right() { go(-7, 0); }
function jump() { go(pick(90) - 50, pick(50) - 28); if (pick(3) == 0) map["c" + pick(500)]._x += 3; }
)";
    // With ZINDO_GC set one seed is enough, otherwise six run, so that each choice of filters
    // comes twice.
    for (int seed = 1; seed <= (getenv("ZINDO_GC") ? 1 : 6); ++seed) {
        play("seed = " + std::to_string(seed) + ";" + source);
        player->resize(240, 180);
        paint();
        const int width = cache().surface->width();
        const bool isFilteredInParts = seed % 3 != 2;  // it has one filter
        for (int i = 0; i < 90 && isFilteredInParts; ++i) {
            // The mark is put into the middle of the surface and the map moves 7 pixels left.
            // Where the mark ends up depends on how the surface is scrolled, so the whole row is
            // searched, and one mark that is left proves that the picture was not made anew.
            mark(width / 2, 5);
            call("right");
            int marks = 0;
            for (int x = 0; x < width; ++x) marks += isMarked(x, 5);
            ASSERT_GT(marks, 0) << "seed " << seed << ", step " << i;
        }
        // The marks are wrong pixels and would spoil the comparisons that follow.
        forgetAllPictures();
        for (int step = 0; step < 60 && !HasFailure(); ++step) {
            call("jump");
            expectWholePicture("seed " + std::to_string(seed) + ", step " + std::to_string(step));
            // The comparison has just made all pictures anew. Three jumps without one let them be
            // scrolled and repaired several times before the next look.
            for (int k = 0; k < 3; ++k) call("jump");
        }
    }
}

TEST_F(CacheTest, BeyondTheLimitOfAllPicturesObjectsAreDrawnDirectly) {
    // The limit of 4608 bytes holds two pictures of 24 by 24 at 4 bytes a pixel. A Red needs at
    // least 20 times 20 times 4, which is 1600 bytes, so three would take 4800 and cannot fit.
    const int64_t usual = std::exchange(CachedPicture::mostBytes, 2 * 24 * 24 * 4);
    play("for (i = 0; i < 4; i++) attachMovie('Red', 'a' + i, i, {_x: i * 20, cacheAsBitmap: true});\n");
    // All four must be seen, whether they have a picture or not.
    EXPECT_EQ(topRows(2), "RRRRRRRR\nRRRRRRRR\n");
    int kept = 0;
    for (DisplayObject* each = player->rootMovie->displayObject->firstChild; each; each = each->nextSibling)
        kept += CachedPicture::of(*each).surface != nullptr;
    EXPECT_EQ(kept, 2);
    // The limit belongs to the class and not to this movie, so the tests that follow would keep
    // it.
    CachedPicture::mostBytes = usual;
}

TEST_F(CacheTest, FiltersGrowWithTheWindow) {
    play("attachMovie('Blue', 'a', 1).filters = [new F.DropShadowFilter(10, 0, 0, 1, 1, 1)];");
    player->resize(160, 120);
    paint();
    // At twice the size Blue is two cells wide, and the distance of its shadow has doubled with
    // it. Unchanged, the distance of 10 pixels would leave only one black cell.
    EXPECT_EQ(picture().substr(0, 6), "BBkk..");
}

// Each was drawn with another phase, and those that leave the picture come back on its other side.
TEST_F(CacheTest, TilesOfAMapLeaveNoLinesInALargerWindow) {
    // Six tiles of 20 make 120 across, and a tile that is more than 20 left of the stage goes back
    // in at the right by 120. The 80 by 60 of the stage stay covered all the time, so any light
    // comes from a seam.
    play(R"(
map = createEmptyMovieClip("map", 1);
for (n = 0; n < 30; n++) map.attachMovie("Red", "t" + n, n, {_x: n % 6 * 20, _y: int(n / 6) * 20, cacheAsBitmap: true});
function move() {
  map._x -= 3;
  map._y = -(2 - map._y) % 11;
  for (n = 0; n < 30; n++) if (map["t" + n]._x + map._x < -20) map["t" + n]._x += 120;
}
)");
    for (const int width : {92, 110, 137, 171}) {
        player->resize(width, width * 3 / 4);
        for (int step = 0; step < 12; ++step) {
            call("move");
            // Red has no blue in it and the white behind has 255. The highest blue value in the
            // window is therefore the lightest seam.
            int lightest = 0;
            for (int i = 0; i < width * (width * 3 / 4); ++i)
                lightest = std::max(lightest, int(at(i % width, i / width) & 255));
            EXPECT_EQ(lightest, 0) << width << ", step " << step;
        }
    }
}

// What closes the sides of opaque tiles, wherever these lie, leaves all others alone.
TEST_F(CacheTest, TilesInALargerWindowLookAsWithoutACache) {
    // Builds one board of 12 cells at the given window width and returns the blue parts of its
    // inner area. The edges of the board are left out, as only the seams between the cells are
    // compared. On a black ground, empty clips stand between the cells and each second cell is
    // drawn in an inner clip, so that touching tiles are found in that case too.
    const auto board = [&](const std::string& ground, const std::string& cell, bool isKept, int width) {
        play("ground = " + ground +
             "; beginFill(ground); lineTo(80, 0); lineTo(80, 60); lineTo(0, 60); endFill();\n"
             "function draw(color, alpha, from, to) {\n"
             "  cell.beginFill(color, alpha); cell.moveTo(from, from); cell.lineTo(to, from);\n"
             "  cell.lineTo(to, to); cell.lineTo(from, to); cell.lineTo(from, from); cell.endFill();\n"
             "}\n"
             "isKept = " +
             std::to_string(isKept) + R"(;
for (n = 0; n < 12; n++) {
  cell = createEmptyMovieClip("c" + n, n * 2);
  cell._x = n % 4 * 18 + 3;
  cell._y = int(n / 4) * 18 + 3;
  if (!ground) createEmptyMovieClip("piece" + n, n * 2 + 1);
  if (!ground && n % 2) cell = cell.createEmptyMovieClip("inner", 1);
  cell.cacheAsBitmap = isKept;
  )" + cell + "}");
        player->resize(width, width * 3 / 4);
        paint();
        std::vector<int> inside;
        for (int y = width / 10; y < width * 6 / 10; ++y)
            for (int x = width / 10; x < width * 8 / 10; ++x) inside.push_back(int(at(x, y) & 255));
        return inside;
    };
    // The largest difference allowed between a kept and a plain board, out of 255. Some has to be
    // allowed because kept pictures lie on whole pixels.
    constexpr int kSeen = 40;
    // Each pair is a ground colour and the drawing of one cell. The cells have plain sides, an
    // inset square, faint outlines that reach over the side, or a half transparent rim. Only the
    // first two are opaque up to their edge, and closing a seam must not thicken the lines or rims
    // of the others.
    for (const auto& [ground, cell] : {std::pair("0", "draw(0xFFFFFF, 100, 0, 18);"),
                                       {"0", "draw(0xFFFFFF, 100, 0, 18); draw(0xC0C0FF, 100, 1, 17);"},
                                       {"0xFFFFFF", "cell.lineStyle(1, 0, 20); draw(0xFFFFFF, 100, 0, 18);"},
                                       {"0xFFFFFF", "cell.lineStyle(2, 0, 50); draw(0xFFFFFF, 100, 0, 18);"},
                                       {"0xFFFFFF", "draw(0, 25, 0, 18); draw(0xFFFFFF, 100, 1, 17);"}}) {
        for (const int width : {83, 92, 107, 110, 137, 171}) {
            const std::vector<int> plain = board(ground, cell, false, width),
                                   kept = board(ground, cell, true, width);
            int most = 0;
            for (size_t i = 0; i < plain.size(); ++i) most = std::max(most, std::abs(plain[i] - kept[i]));
            EXPECT_LT(most, kSeen) << cell << " " << width;
        }
    }
}

// Boxes of any size that touch have no light between them, and those with a gap of a pixel always have one,
// however they have come there, and whether they are kept or not.
TEST_F(CacheTest, BoxesTouchOrDoNotInAScaledWindow) {
    // Black boxes stand on white. Where they touch, a pixel may be at most 8 to count as black.
    // With a gap of one stage pixel up to 60 counts as black, so what is left as light is clearly
    // a gap.
    constexpr uint32_t kRounding = 8, kOfAGap = 60;
    const std::string source = R"(
function pick(n) { seed = (seed * 16807) % 2147483647; return seed % n; }
beginFill(0xFFFFFF); lineTo(80, 0); lineTo(80, 60); lineTo(0, 60); endFill();
map = createEmptyMovieClip("map", 1);
map._x = 5 + pick(20) / 20; map._y = 5 + pick(20) / 20;
w = 9 + pick(5) / 4; h = 9 + pick(5) / 4;
for (n = 0; n < 20; n++) {
    c = map.createEmptyMovieClip("c" + n, n * 2);
    if (pick(3) == 0) map.createEmptyMovieClip("piece" + n, n * 2 + 1);
    c._x = n % 5 * (w + gap); c._y = int(n / 5) * (h + gap);
    if (pick(2)) c = c.createEmptyMovieClip("inner", 1);
    r = pick(3) ? 0 : 1.5;
    c.beginFill(0); c.moveTo(r, 0); c.lineTo(w - r, 0); c.curveTo(w, 0, w, r); c.lineTo(w, h - r);
    c.curveTo(w, h, w - r, h); c.lineTo(r, h); c.curveTo(0, h, 0, h - r); c.lineTo(0, r); c.curveTo(0, 0, r, 0);
    if (pick(4) == 0) c.filters = [new F.ColorMatrixFilter()];
    c.cacheAsBitmap = pick(4) != 0;
}
function move() { map._x = 5 + pick(40) / 20; map._y = 5 + pick(40) / 20; }
)";
    for (int seed = 1; seed <= (getenv("ZINDO_GC") ? 2 : 60); ++seed) {
        for (const int gap : {0, 1}) {
            // The factor spreads the seeds, which would otherwise give similar first numbers. gap
            // goes into the script and is added to the width and height of each box.
            play("seed = " + std::to_string(seed * 7919) + "; gap = " + std::to_string(gap) + ";" + source);
            const int width = std::array{83, 88, 92, 100, 110, 137, 160, 171}[seed % 8];
            player->resize(width, width * 3 / 4);
            for (int step = 0; step < 4; ++step) {
                call("move");
                // Through the second row and column of boxes, from ground to ground
                for (const bool isDown : {false, true}) {
                    std::string changes;
                    // A quarter of the width is stage position 20. The map begins between 5 and 7
                    // and a box is 9 to 10 wide, so this line runs through the second row or
                    // column for all seeds.
                    const int line = width / 4;
                    for (int i = 0; i < (isDown ? width * 3 / 4 : width); ++i) {
                        const uint32_t pixel = isDown ? at(line, i) : at(i, line);
                        const char seen = (pixel & 255) <= (gap ? kOfAGap : kRounding) ? 'k' : '.';
                        if (changes.empty() || changes.back() != seen) changes += seen;
                    }
                    // Equal neighbours are joined into one letter, so touching boxes give light,
                    // dark, light. With gaps, the 5 columns and 4 rows each show as a dark run of
                    // their own.
                    const std::string wanted = gap ? (isDown ? ".k.k.k.k." : ".k.k.k.k.k.") : ".k.";
                    ASSERT_EQ(changes, wanted) << "seed " << seed << ", width " << width << ", step " << step
                                               << (isDown ? " down" : "");
                }
            }
        }
    }
}

// It stands between its fields in depth.
TEST_F(CacheTest, APieceThatMovesLeavesNoLinesOnABoardInAScaledWindow) {
    for (const std::string isKept : {"true", "false"}) {
        // The piece has depth 13, between fields 6 and 7, so it passes below some fields and above
        // others. It moves by parts of a pixel in a window scaled by 1.1, and each step repairs
        // the place it left.
        play(R"(
for (n = 0; n < 20; n++) {
    c = createEmptyMovieClip("c" + n, n * 2);
    c._x = 5 + n % 5 * 14; c._y = 5 + int(n / 5) * 12;
    c.beginFill(0); c.lineTo(14, 0); c.lineTo(14, 12); c.lineTo(0, 12); c.endFill();
    c.cacheAsBitmap = )" +
             isKept +
             R"(;
}
piece = attachMovie("Blob", "piece", 13, {_x: 8, _y: 8, cacheAsBitmap: true});
function move() { piece._x += 2.3; piece._y += 1.4; }
function hide() { piece._visible = false; }
)");
        player->resize(88, 66);
        for (int step = 0; step < 15; ++step) call("move");
        call("hide");
        // The board covers 5 to 75 by 5 to 53 on the stage, which is 5.5 to 82.5 by 5.5 to 58.3
        // here. All whole pixels inside must be black again, without a seam or a rest of the
        // piece.
        for (int y = 6; y < 58; ++y) {
            for (int x = 6; x < 82; ++x) ASSERT_EQ(at(x, y), 0u) << isKept << ": " << x << "," << y;
        }
    }
}

// Which is copied while nothing but kept boxes is in it.
TEST_F(CacheTest, ALargeMapLeavesNoLinesInAScaledWindowWhateverIsInIt) {
    for (const std::string other : {"", "map.c45.cacheAsBitmap = false;", "map.c45.blendMode = 'layer';"}) {
        // The 12 by 10 boxes cover 96 by 70. Twelve moves take away 4.2 and 2.4, so the stage
        // stays covered and each pixel has to be black.
        play(R"(
map = createEmptyMovieClip("map", 1);
for (n = 0; n < 120; n++) {
    c = map.createEmptyMovieClip("c" + n, n);
    c._x = n % 12 * 8; c._y = int(n / 12) * 7;
    c.beginFill(0); c.lineTo(8, 0); c.lineTo(8, 7); c.lineTo(0, 7); c.endFill();
    c.cacheAsBitmap = true;
}
function move() { map._x -= 0.35; map._y -= 0.2; }
)" + other);
        player->resize(523, 392);
        for (int step = 0; step < 12; ++step) {
            call("move");
            const std::vector<uint32_t> all = pixels();
            ASSERT_EQ(std::ranges::count(all, 0u), std::ssize(all)) << other << " step " << step;
        }
    }
}

// What moves in it alone, or comes into it, leaves all around as it was painted.
TEST_F(CacheTest, PartsOfALargeMapArePaintedAsAllOfItInAScaledWindow) {
    // Neighbours have opposite colours, so a seam that closes in a partial paint but not in a full
    // one, or on the other side, changes pixels.
    play(R"(
map = createEmptyMovieClip("map", 1);
for (n = 0; n < 120; n++) {
    c = map.createEmptyMovieClip("c" + n, n);
    c._x = n % 12 * 8; c._y = int(n / 12) * 7;
    c.beginFill(n % 2 ? 0xFF : 0xFFFF00); c.lineTo(8, 0); c.lineTo(8, 7); c.lineTo(0, 7); c.endFill();
    c.cacheAsBitmap = true;
}
function movePiece() { map.c45._x += 0.35; }
function scroll() { map._x -= 0.35; map._y -= 0.2; }
function bringBall() { map.attachMovie("Blob", "ball", 200, {_x: 30, _y: 20}); }
)");
    player->resize(523, 392);
    paint();
    for (const std::string act : {"movePiece", "scroll", "movePiece", "bringBall", "movePiece", "scroll"}) {
        call(act);
        const std::vector<uint32_t> got = pixels();
        // Only the bounds of the window's surface are reset. The kept pictures of the boxes stay,
        // so this compares a partial with a full paint of the same pictures.
        player->displayList.resetSurfaceBounds();
        paint();
        const std::vector<uint32_t> wanted = pixels();
        const size_t i = std::ranges::mismatch(got, wanted).in1 - got.begin();
        EXPECT_EQ(i, got.size()) << act << ", at " << i % 523 << "," << i / 523;
    }
}

TEST_F(CacheTest, APanelStaysAsWideWhileItSlidesInAScaledWindow) {
    for (const int width : {64, 88, 110, 137}) {
        // The panel's sides lie on parts of a pixel and it moves by 0.3, so its place within the
        // pixels differs from step to step. If each side were rounded for itself, the width would
        // jump by a pixel.
        play(R"(
beginFill(0xFFFFFF); lineTo(80, 0); lineTo(80, 60); lineTo(0, 60); endFill();
a = createEmptyMovieClip("a", 1);
a.beginFill(0); a.moveTo(0.5, 0); a.lineTo(40.3, 0); a.lineTo(40.3, 40); a.lineTo(0.5, 40); a.endFill();
a.cacheAsBitmap = true;
function move() { a._x += 0.3; }
)");
        player->resize(width, width * 3 / 4);
        double least = width, most = 0;
        for (int step = 0; step < 20; ++step) {
            call("move");
            double dark = 0;
            // The darkness of one row is added up as a width in pixels. At window width 88 the
            // panel should measure about 39.8 times 1.1, or 43.8, wherever it is.
            for (int x = 0; x < width * 3 / 4; ++x) dark += (255 - int(at(x, width / 4) & 255)) / 255.0;
            least = std::min(least, dark);
            most = std::max(most, dark);
        }
        EXPECT_LT(most - least, 0.3) << width;
    }
}

// What comes to the side of one, or leaves it, changes that as if it had been there at first.
TEST_F(CacheTest, SidesOfBoxesFollowTheirContentInALargerWindow) {
    // The six cached clips each hold four drawings, a text field and sometimes a drawing of their
    // own. change() picks one and clears, redraws, hides, shifts or outlines something in it. Much
    // of this lies at the clip's sides, which decides how its edge has to be treated. Colours can
    // be half transparent and corners round, so a side may be closed one moment and open the next.
    const std::string source = R"(
function pick(n) { seed = (seed * 16807) % 2147483647; return seed % n; }
function box(c, x, y, w, h) {
    var r = pick(3) ? 0 : 4;
    c.beginFill([0xFF0000, 0xFF, 0, 0xFFFF00][pick(4)], pick(4) ? 100 : 50);
    c.moveTo(x + r, y); c.lineTo(x + w, y); c.lineTo(x + w, y + h - r); c.curveTo(x + w, y + h, x + w - r, y + h);
    c.lineTo(x, y + h); c.lineTo(x, y + r); c.curveTo(x, y, x + r, y); c.endFill();
}
cells = [];
for (n = 0; n < 6; n++) {
    c = createEmptyMovieClip("c" + n, n);
    c._x = 3 + n % 3 * 24; c._y = 3 + int(n / 3) * 27;
    c.cacheAsBitmap = true;
    if (pick(4)) box(c, 0, 0, 23, 26);
    for (k = 0; k < 4; k++) c.createEmptyMovieClip("p" + k, k);
    c.createTextField("t", 9, 3, 3, 20, 20);
    cells.push(c);
}
function change() {
    var c = cells[pick(6)], p = c["p" + pick(4)];
    switch (pick(8)) {
    case 0: p.clear(); break;
    case 1: case 2: p.clear(); box(p, pick(2) * 12, pick(2) * 13, 11 + pick(2) * 12, 13 + pick(2) * 13); break;
    case 3: p._visible = !p._visible; break;
    case 7: p.clear(); box(p, 1, 1, 21, 24); break;
    case 4: p._x = pick(3) - 1; break;
    case 5: c.t.text = ["", "abcd", "M"][pick(3)]; break;
    case 6: p.lineStyle(pick(3), 0xFF, pick(2) ? 100 : 30); box(p, 0, 0, 23, 26); break;
    }
}
)";
    for (int seed = 1; seed <= (getenv("ZINDO_GC") ? 2 : 40); ++seed) {
        const std::string background = R"(
            g = createEmptyMovieClip("ground", -1);
            g.beginFill(0x80C0); g.lineTo(80, 0); g.lineTo(80, 60); g.lineTo(0, 60); g.endFill();
            g.cacheAsBitmap = true;)";
        // One seed in four gets a cached ground below the cells, so that the gaps are filled by
        // another kept picture and not by the empty stage.
        play("seed = " + std::to_string(seed * 7919) + ";" + source + (seed % 4 ? "" : background));
        const int width = std::array{88, 100, 110, 120, 160, 171}[seed % 6];
        player->resize(width, width * 3 / 4);
        paint();
        for (int step = 0; step < 40 && !HasFailure(); ++step) {
            call("change");
            expectWholePicture("seed " + std::to_string(seed) + ", step " + std::to_string(step));
        }
    }
}

// As a clock and a health bar do.
TEST_F(CacheTest, WhatChangesAtOppositeSidesLeavesTheMiddleInALargerWindow) {
    // The two small drawings lie in the top left and the bottom right corner of the scene. A
    // single box around both changes would take in the whole picture, with the middle.
    play(R"(
scene = createEmptyMovieClip("scene", 1);
scene.beginFill(0xFF8000); scene.lineTo(80, 0); scene.lineTo(80, 60); scene.lineTo(0, 60); scene.endFill();
scene.cacheAsBitmap = true;
for (i = 0; i < 2; i++) scene.createEmptyMovieClip("p" + i, i);
n = 0;
function change() {
    n++;
    for (i = 0; i < 2; i++) {
        p = scene["p" + i]; p._x = i * 72; p._y = i * 52;
        p.clear(); p.beginFill(n * 1234567); p.lineTo(8, 0); p.lineTo(8 - n % 3, 8); p.lineTo(0, 8); p.endFill();
    }
}
function slide() { scene._x += 0.3; change(); }
)");
    player->resize(320, 240);
    paint();
    // The window is four times as large as the stage, so this is the middle of the scene's
    // surface. Repainting there would remove the mark.
    mark(160, 120);
    for (const char* const way : {"change", "slide"}) {
        for (int step = 0; step < 5; ++step) call(way);
        // After "slide" the scene has also moved by 1.2 pixels of the window in each step, and
        // even then the middle is kept.
        EXPECT_TRUE(isMarked(160, 120)) << way;
    }
}

TEST_F(CacheTest, AChangeInAFilteredPictureKeepsItsPhase) {
    // The clip moves by half a pixel and back while its child moves for good. The filtered picture
    // was made at one place within the pixel grid and is repaired at another, and must match a new
    // one at the old place to the last bit.
    play(R"(
a = attachMovie("Blob", "a", 1, {_x: 20.25, _y: 10.75, _rotation: 20, _xscale: 250, _yscale: 250, _alpha: 80});
a.attachMovie("Blob", "b", 1, {_x: 3, _y: 3, _xscale: 30, _yscale: 30});
a.filters = [new F.DropShadowFilter(3, 70, 0, 1, 5, 5, 1, 4)];
function step1() { a._x += 0.5; a.b._x += 4.3; }
function step2() { a._x -= 0.5; }
)");
    step();
    step();
    const std::vector<uint32_t> inSteps = pixels();
    forgetAllPictures();
    paint();
    EXPECT_TRUE(pixels() == inSteps);
}

TEST_F(CacheTest, AMapBelowItsMaskIsKeptWholeUnlessMuchMovesBesideWhatIsSeen) {
    // The map is 400 wide, but its mask shows only 20 by 20 of it. Keeping just that part is
    // cheaper for one frame, and keeping all of it pays when the map scrolls.
    play(R"(
map = createEmptyMovieClip("map", 1);
map.attachMovie("Red", "ground", 1, {_xscale: 2000, _yscale: 1000});
for (i = 0; i < 4; i++) map.attachMovie("Blue", "b" + i, 2 + i, {_x: 80 + i * 90, _y: 20 + i * 50});
map.cacheAsBitmap = true;
map.setMask(attachMovie("Red", "view", 2));
function scroll() { map._x--; }
function live() { scroll(); for (i = 0; i < 4; i++) map["b" + i]._x++; }
)");
    // Runs the function for some frames and tells whether the surface has grown beyond what is
    // seen. Each result depends on the frames before it, so the order of the checks below matters.
    const auto isWhole = [&](const char* name, int frames) {
        for (int i = 0; i < frames; ++i) call(name);
        return cache().surface->width() > 300;
    };
    EXPECT_FALSE(isWhole("scroll", 1));
    EXPECT_TRUE(isWhole("scroll", 1));
    // The children beside the mask move in each frame, and a whole picture would have to be
    // repaired for things that nobody sees.
    EXPECT_FALSE(isWhole("live", 2));
    EXPECT_FALSE(isWhole("scroll", 3));  // it takes longer now
    EXPECT_TRUE(isWhole("scroll", 1));
    EXPECT_FALSE(isWhole("live", 2));
    // Even many more frames do not bring the whole picture back while the children keep moving.
    EXPECT_FALSE(isWhole("live", 7));
    EXPECT_EQ(topRows(3), "RR......\nRR......\n........\n");
}

TEST_F(CacheTest, WildValuesDoNoHarm) {
    // v and w go through the six values at different speeds, so 36 calls meet all pairs. The other
    // divisors switch the rectangle, filters, background, position and scale on and off in
    // changing combinations. step1 puts everything back to plain values.
    play(R"(
a = createEmptyMovieClip("a", 1);
a.beginFill(0xFF0000); a.lineTo(10, 0); a.lineTo(10, 10); a.lineTo(0, 10);
wild = [0, NaN, -1e9, 1e9, 1e5, -5];
n = 0;
function next() {
    var v = wild[n % 6], w = wild[int(n / 6) % 6];
    a.scrollRect = n % 5 ? new R(v, w, w, v) : null;
    a.filters = n % 4 ? [new F.BevelFilter(v, w, 0, 1, 0, 1, v, w), new F.DropShadowFilter(w, v)] : [];
    a.opaqueBackground = n % 3 ? v : null;
    a._x = n % 7 ? 0 : w;
    a._xscale = n % 11 ? 100 : v;
    a._rotation = n++ % 2 * 30;
}
function step1() { a.scrollRect = a.opaqueBackground = null; a.filters = []; a._x = a._rotation = 0; a._xscale = 100; }
)");
    for (int i = 0; i < 80; ++i) {
        call("next");
        // The hit test runs through the same rectangles and matrices, so it gets each of the wild
        // values as well. Its result does not matter here.
        player->displayList.objectUnderPoint({5, 5});
    }
    step();
    // After all this the square must show as it did at first, so no wild value has stayed behind
    // in a picture or a bound.
    EXPECT_EQ(topRows(2), "R.......\n........\n");
}

// --- In space

class SpaceTest : public CacheTest {
  protected:
    // From the eye to the stage, in twips: so far behind the stage all is half as large.
    static constexpr float kEyeDistance = 800 / 0.520567f;

    // Takes a path of instance names from the root movie. It must lead to a clip that exists, as
    // the result is used without a check.
    DisplayObject& named(const char* path) {
        return *player->ork1->findTarget(player->rootMovie, path)->displayObject;
    }
    // Puts the object into a plane of its own, takes what lies around it along, and moves the
    // plane away from the eye. The moves add up, and a negative distance brings it nearer. With 0
    // nothing moves, but the object is now painted by way of its plane, so tests use that to
    // compare both ways. The state in space is changed directly, hence the call of invalidate().
    void moveBack(const char* path, float twips) {
        make3D(named(path));
        takeAlongIntoSpace(named(path));
        Cache3DState::of(named(path)).matrix.appendTranslation(0, 0, twips);
        named(path).invalidate();
        paint();
    }
};

// One of them lies in a plane that moves.
TEST_F(SpaceTest, AMaskAndWhatItCoversAreRepaintedWhereTheyAreSeen) {
    for (std::string masks : {"big.setMask(a.small)", "a.small.setMask(big)"}) {
        for (const bool hasInnerPlane : {false, true}) {
            play(R"(
big = attachMovie("Red", "big", 1, {_x: 25, _y: 5, _xscale: 200, _yscale: 200});
a = createEmptyMovieClip("a", 2);
a.attachMovie("Blue", "b", 1);
a.attachMovie("Blue", "small", 2, {_x: 20, _xscale: 200, _yscale: 200});
)" + masks + ";\n");
            if (hasInnerPlane) moveBack("a.b", 0);
            // The distances add up to 0, 400 and 1400 twips. At each one the area to repaint has
            // to be worked out from where the mask and the masked clip are seen, not from their
            // places in the flat clip.
            for (const float further : {0.f, 400.f, 1000.f}) {
                moveBack("a", further);
                const std::vector<uint32_t> inSteps = pixels();
                forgetAllPictures();
                paint();
                EXPECT_TRUE(pixels() == inSteps) << masks << hasInnerPlane << further;
            }
        }
    }
}

// Also when only one of the two is there, or something beside or in them, and whatever changes then. What has
// filters is put together first.
TEST_F(SpaceTest, SoftMasksStaySoft) {
    constexpr uint32_t kHalfRed = 0xFF8080;
    const std::string filter = ".filters = [new F.BlurFilter(0, 0, 1)];";
    // Each case names what is put into space and, if anything, a statement that gives a filter to
    // the clip around it. The objects are the clip with both parts, the masked photo, a badge
    // beside it and a badge in it.
    const std::pair<std::vector<const char*>, std::string> kCases[] = {
        {{"a"}, ""},
        {{"a.photo"}, ""},
        {{"a.badge"}, ""},
        {{"a", "a.badge"}, ""},
        {{"a", "a.badge"}, "a" + filter},
        {{"a", "a.photo.badge"}, ""},
        {{"a", "a.photo.badge"}, "a.photo" + filter},
        {{"a.photo", "a.photo.badge"}, "a.photo" + filter},
    };
    for (const auto& [inSpace, filtered] : kCases) {
        SCOPED_TRACE(std::string(inSpace.back()) + " " + filtered);
        play(R"(
a = createEmptyMovieClip("a", 1);
a.attachMovie("Red", "photo", 1, {_xscale: 400, _yscale: 400, cacheAsBitmap: true});
a.createEmptyMovieClip("mask", 2).attachMovie("Blue", "b", 1, {_x: 10, _xscale: 200, _alpha: 50});
a.mask.cacheAsBitmap = true;
a.photo.setMask(a.mask);
a.attachMovie("Blue", "badge", 3, {_x: 50, _y: 40});
a.photo.attachMovie("Blue", "badge", 3, {_x: 17, _y: 10, _xscale: 10, _yscale: 10});
function step1() { a.mask._y = 20; }
function step2() { a.mask.b._alpha = 100; }
function step3() { a.mask._alpha = 50; }
function step4() { a.mask.b._x = 0; }
function step5() { a.photo._x = 10; }
function step6() { a._x = 20; }
)" + filtered);
        // All stay at distance 0, so the same places can be checked in each case.
        for (const char* const object : inSpace) moveBack(object, 0);
        const auto isHalf = [&](int x, int y) {
            EXPECT_NEAR(int(at(x, y) >> 8 & 255), int(kHalfRed >> 8 & 255), 3) << x << "," << y;
            EXPECT_EQ(at(x, y) >> 16, kHalfRed >> 16) << x << "," << y;
        };
        // The mask covers 10 to 30 at half strength, so 15 shows half red, and 5 and 35 show the
        // white of the stage.
        isHalf(15, 5);
        EXPECT_EQ(at(5, 5), 0xFFFFFFu);
        EXPECT_EQ(at(35, 5), 0xFFFFFFu);
        const int steps = inSpace.size() > 1 ? 4 : 6;  // the first machine moves nothing in space
        for (int i = 1; i <= steps; ++i) {
            step();
            const std::vector<uint32_t> inSteps = pixels();
            forgetAllPictures();
            paint();
            EXPECT_TRUE(pixels() == inSteps) << i;
            // After step 2 the mask is at full strength, so half red is not expected there. Step 3
            // fades the clip around it instead. Step 6 moves everything by 20, which takes the
            // point from 15 to 35.
            if (i != 2) isHalf(i < 6 ? 15 : 35, 25);
        }
    }
}

// Whatever it masks, which may be turned along with it.
TEST_F(SpaceTest, AMaskInSpaceOpensWhatIsSeenThroughIt) {
    for (const std::string looks :
         {"", "photo.cacheAsBitmap = true;", "photo.filters = [new F.BlurFilter(0, 0)];"}) {
        for (const std::string mask :
             {"", "m.cacheAsBitmap = true;", "m.filters = [new F.BlurFilter(0, 0)];"}) {
            for (const auto& inSpace :
                 std::vector<std::vector<const char*>>{{}, {"a"}, {"a.photo"}, {"a", "a.badge"}}) {
                SCOPED_TRACE(looks + mask + (inSpace.empty() ? "" : inSpace.back()));
                // The mask begins exactly in the middle of the stage, at 40,30, and is 40 wide.
                // Depth draws things towards the middle, so this corner stays where it is and only
                // the size changes.
                play(R"(
a = createEmptyMovieClip("a", 1);
photo = a.createEmptyMovieClip("photo", 1);
photo.beginFill(0xFF0000); photo.lineTo(80, 0); photo.lineTo(80, 60); photo.lineTo(0, 60);
a.attachMovie("Blue", "badge", 2, {_x: 70});
m = a.createEmptyMovieClip("m", 3);
m.attachMovie("Blue", "b", 1, {_xscale: 400, _yscale: 400});
m._x = 40; m._y = 30;
photo.setMask(m);
)" + looks + mask);
                for (const char* const object : inSpace) moveBack(object, 0);
                EXPECT_EQ(picture().substr(27), "....RRRR\n....RRRR\n....RRRR\n");
                moveBack("a.m", kEyeDistance);
                // At this distance the mask is half as large, 20 by 20, and opens two columns and
                // two rows. The badge in the corner is not masked and stays.
                EXPECT_EQ(picture(), ".......B\n........\n........\n....RR..\n....RR..\n........\n");
                // Hits follow what is seen: 55,45 lies in the smaller opening, and 65,45 lies only
                // in the one before.
                EXPECT_EQ(player->displayList.objectUnderPoint({55, 45}), &named("a.photo"));
                EXPECT_FALSE(player->displayList.objectUnderPoint({65, 45}));
                moveBack("a.m", -kEyeDistance / 2);
                // Half the distance is left, so the size is two thirds: 40 becomes about 26.7 and
                // the opening ends near 67 and 57.
                EXPECT_EQ(picture().substr(27), "....RRR.\n....RRR.\n....RRR.\n");
            }
        }
    }
}

// It follows the outline that the mask leaves, wherever the two lie.
TEST_F(SpaceTest, AShadowFollowsTheMask) {
    // The holder is where the mask hangs in the tree, including inside the clip that it masks.
    // Soft masks are cached and hard ones are not, and "plain" leaves out the shadow.
    for (const std::string holder : {"a", "a.other", "a.photo", "_root"}) {
        for (const std::string kind : {"soft", "hard", "soft, plain", "hard, plain"}) {
            for (const auto& inSpace : std::vector<std::vector<const char*>>{
                     {}, {"a"}, {"a", "a.badge"}, {"a.photo"}, {"a", "a.photo"}, {"a.badge"}}) {
                SCOPED_TRACE(holder + " " + kind + " " + (inSpace.empty() ? "" : inSpace.back()));
                // globalToLocal turns the stage position 10,0 into the holder's own units, so the
                // mask lies at the same place whatever holds it. The small square at negative
                // coordinates is off the stage and gives the clip a drawing of its own beside its
                // children.
                play("function holder() { return " + holder + "; }\nkind = '" + kind + R"(';
a = createEmptyMovieClip("a", 1);
a.beginFill(0); a.moveTo(-8, -8); a.lineTo(0, -8); a.lineTo(0, 0); a.lineTo(-8, 0); a.endFill();
a.attachMovie("Red", "photo", 1, {_x: 10, cacheAsBitmap: true});
a.attachMovie("Blue", "badge", 2, {_x: 50});
a.createEmptyMovieClip("other", 3)._x = 10;
m = holder().attachMovie("Blue", "m", 9, {cacheAsBitmap: kind.indexOf("soft") == 0});
a.photo.setMask(m);
point = {x: 10, y: 0};
m._parent.globalToLocal(point);
m._x = point.x;
if (kind.indexOf("plain") < 0) a.photo.filters = [new F.DropShadowFilter(10, 0, 0, 1, 0, 0)];
function step1() { m._y = 10; }
)");
                for (const char* const object : inSpace) moveBack(object, 0);
                // The mask leaves 10 to 20 of the red, and the shadow falls 10 to the right of
                // that remaining part. Were it made from the whole photo, it would begin at 40.
                const std::string row = kind.ends_with("plain") ? "R." : "Rk";
                EXPECT_EQ(topRows(2), "." + row + "..B..\n........\n");
                step();
                EXPECT_EQ(topRows(2), ".....B..\n." + row + ".....\n");
            }
        }
    }
}

TEST_F(SpaceTest, AMaskCutsAPlainBackground) {
    for (const std::string cached : {"true", "false"}) {
        for (const char* const inSpace : {"", "a", "a.photo"}) {
            // The background reaches from Red over the gap to the child at 40. The mask has two
            // openings: one on Red and one at 30,10, where only the black background lies. Both
            // have to show, whatever is in space.
            play(R"(
a = createEmptyMovieClip("a", 1);
a.attachMovie("Red", "photo", 1, {opaqueBackground: 0});
a.photo.attachMovie("Blue", "b", 1, {_x: 40});
a.photo.setMask(a.createEmptyMovieClip("m", 2));
a.m.attachMovie("Blue", "b", 1, {_x: 10});
a.m.attachMovie("Blue", "c", 2, {_x: 30, _y: 10});
a.m.cacheAsBitmap = )" +
                 cached + ";\n");
            if (*inSpace) moveBack(inSpace, 0);
            EXPECT_EQ(topRows(2), ".R......\n...k....\n") << cached << " " << inSpace;
        }
    }
}

TEST_F(SpaceTest, AMaskLayerCoversWhatHasLeftItsPlane) {
    // The mask belongs to the timeline here and covers only depth 2, so badge must stay whole at x
    // 10 + 30 = 40, even when it has a plane of its own.
    play(R"(
#clip Card
#place Blue m 1 0 0 clip=2
#place Red photo 2
#place Blue badge 3 30 0
#end
#place Card a 1 10 0
function step1() { a.m._x = 10; }
function step2() { a.m._alpha = 0; a.filters = [new F.DropShadowFilter(10, 90, 0, 1, 0, 0)]; }
function step3() { a.m._x = 0; }
)");
    moveBack("a", 0);
    for (const char* const inSpace : {"a", "a.badge"}) {
        moveBack(inSpace, 0);
        EXPECT_EQ(topRows(2), ".R..B...\n........\n") << inSpace;
    }
    // A mask layer with alpha 0 still cuts, as the second row of results shows. The shadow falls
    // 10 down and follows the part that the mask leaves, and moves with it in the last step.
    for (const char* const rows : {"..R.B...\n........\n", "..R.B...\n..k.k...\n", ".R..B...\n.k..k...\n"}) {
        step();
        EXPECT_EQ(topRows(2), rows);
    }
}

// A card that is nothing but what is in it, in a section that its page shows smaller and elsewhere.
TEST_F(SpaceTest, SoftMasksLieInTheirPlane) {
    // The page halves everything and begins at 20. The mask's box at 40, 20 wide and 20 high, is
    // therefore seen from 40 to 50 and down to 10. The badge is off to the side and only makes the
    // card hold a second plane.
    play(R"(
page = createEmptyMovieClip("page", 1);
page._x = 20; page._xscale = page._yscale = 50;
card = page.createEmptyMovieClip("card", 1);
card.attachMovie("Red", "photo", 1, {_xscale: 400, _yscale: 400, cacheAsBitmap: true});
card.createEmptyMovieClip("mask", 2).attachMovie("Blue", "b", 1, {_x: 40, _xscale: 200, _yscale: 200, _alpha: 50});
card.mask.cacheAsBitmap = true;
card.photo.setMask(card.mask);
card.attachMovie("Blue", "badge", 3, {_x: 70, _y: 80});
)");
    moveBack("page.card", 0);
    moveBack("page.card.badge", 0);
    // Half red leaves about half of the white in green. The other three points are left of, right
    // of and below the mask, each within the photo.
    EXPECT_NEAR(int(at(45, 5) >> 8 & 255), 0x80, 3);
    EXPECT_EQ(at(25, 5), 0xFFFFFFu);
    EXPECT_EQ(at(54, 5), 0xFFFFFFu);
    EXPECT_EQ(at(45, 14), 0xFFFFFFu);
}

// Though what is in it stands apart there, and all is put together for its filters or as a layer.
TEST_F(SpaceTest, ADrawingIsSeenInItsPlane) {
    for (const std::string looks : {"", "a.filters = [new F.BlurFilter(0, 0)];", "a.blendMode = 'layer';"}) {
        play(R"(
a = createEmptyMovieClip("a", 1);
a.beginFill(0xFF0000); a.moveTo(-20, -30); a.lineTo(80, -30); a.lineTo(80, 30); a.lineTo(-20, 30);
a.attachMovie("Blue", "b", 1, {_x: 40, _y: 10, _xscale: 200, _yscale: 200});
)" + looks);
        moveBack("a", kEyeDistance);
        const std::string flat = picture();
        // At half size towards the middle, -20 to 80 becomes 10 to 60 and -30 to 30 becomes 0 to
        // 30. So parts of the drawing that were off the stage come into view, and a picture cut at
        // the flat stage would miss them.
        EXPECT_EQ(flat, ".RRRRR..\n.RRRRR..\n.RRRBR..\n........\n........\n........\n") << looks;
        // With a plane of its own, the child stands apart from the drawing. At distance 0 within
        // its parent it must look as before.
        moveBack("a.b", 0);
        EXPECT_EQ(picture(), flat) << looks;
        EXPECT_EQ(player->displayList.objectUnderPoint({12, 12}), &named("a")) << looks;
        EXPECT_FALSE(player->displayList.objectUnderPoint({72, 12})) << looks;
    }
}

// Only what is seen of it is drawn, and without the filters where they need all that is in it.
TEST_F(SpaceTest, WhatIsVeryLargeShowsWhereItIs) {
    for (const bool hasInnerPlane : {false, true}) {
        std::vector<std::string> seen;
        // The same scene with three widths, the last a million pixels. All three go far beyond the
        // right side of the stage, so the results have to agree.
        for (const char* const width : {"2000", "9000", "1e6"}) {
            play(std::string("width = ") + width + R"(;
a = createEmptyMovieClip("a", 1);
a._x = 20; a._y = 10;
b = a.createEmptyMovieClip("b", 1);
function draw(left, right) {
    b.clear(); b.beginFill(0xFF0000);
    b.moveTo(left, 0); b.lineTo(right, 0); b.lineTo(right, 30); b.lineTo(left, 30);
}
draw(0, width);
a.attachMovie("Blue", "c", 2, {_x: 20, _y: 20});
a.filters = [new F.BlurFilter(0, 0)];
function step1() { a.c._x = 40; }
function step2() { draw(20 - width, 20); }
function step3() { draw(0, 20); }
)");
            if (hasInnerPlane) moveBack("a.b", 0);
            // Ten twips are too little to change the letters, but the plane no longer lies exactly
            // in the stage.
            moveBack("a", 10);
            std::string all = picture();
            for (int x = 5; x < 80; x += 10) {
                const DisplayObject* const hit = player->displayList.objectUnderPoint({x, 15});
                all += hit == &named("a.b") ? 'b' : '.';
            }
            for (int i = 0; i < 3; ++i) {
                step();
                all += "\n" + picture();
            }
            seen.push_back(all);
        }
        // The smallest width is checked against known rows first. Otherwise three equally empty
        // pictures would pass the comparisons below.
        EXPECT_NE(seen[0].find("..RRRRRR\n..RRBRRR\n........\n"), std::string::npos) << seen[0];
        EXPECT_NE(seen[0].find("..bbbbbb"), std::string::npos) << seen[0];
        EXPECT_EQ(seen[1], seen[0]) << hasInnerPlane;
        EXPECT_EQ(seen[2], seen[0]) << hasInnerPlane;
    }
}

TEST_F(SpaceTest, WhatIsVeryLargeIsNotSeenWhenItHasLeft) {
    play(R"(
a = createEmptyMovieClip("a", 1);
a.beginFill(0xFF0000); a.lineTo(1e5, 0); a.lineTo(1e5, 20); a.lineTo(0, 20);
)");
    moveBack("a", 0);
    EXPECT_EQ(topRows(1), "RRRRRRRR\n");
    // The drawing is 1e5 pixels wide, and ten million twips are 500000 pixels, so it lies wholly
    // left of the stage. The first paint has to remove what was there, and the second begins from
    // nothing.
    Cache3DState::of(named("a")).matrix.appendTranslation(-1e7, 0, 0);
    named("a").invalidate();
    for (int i = 0; i < 2; ++i) {
        paint();
        EXPECT_EQ(topRows(1), "........\n") << i;
        forgetAllPictures();
    }
}

// On a road to the horizon, which has fewer pixels when it is very long.
TEST_F(SpaceTest, TextsKeepTheirShapeOnWhatIsVeryLarge) {
    // The last column that holds dark text, once for each length of the road. The letters stay the
    // same, so a difference comes only from the size at which the plane's picture is made.
    std::vector<int> ends;
    for (const char* const length : {"1000", "12000"}) {
        play(std::string("length = ") + length + R"(;
a = createEmptyMovieClip("a", 1);
a._y = 55;
a.beginFill(0xFF0000); a.lineTo(2, 0); a.lineTo(2, -length); a.lineTo(0, -length);
a.createTextField("t", 1, 5, -25, 75, 25);
a.t.text = "HHHHHH";
)");
        moveBack("a", 0);
        Cache3DState::of(named("a")).setRotationAndScale({{-75, 0, 0}, {1, 1, 1}});
        named("a").invalidate();
        paint();
        int end = 0;
        for (int i = 0; i < 80 * 60; ++i) {
            // The road and the stage both have full red, so a low red part can only be a letter.
            if ((at(i % 80, i / 80) >> 16) < 0xB0) end = std::max(end, i % 80);
        }
        ends.push_back(end);
    }
    EXPECT_GT(ends[0], 40);
    // The long road's picture is coarser, so a few pixels of difference are allowed, but the text
    // may not be squeezed or stretched.
    EXPECT_NEAR(ends[1], ends[0], 6);
}

TEST_F(SpaceTest, WhatComesAfterTheStageWasDrawnIntoABitmapIsSeen) {
    // The drawing into a bitmap goes through the whole tree, with a mask that has something in
    // space in it. It must not leave anything behind that keeps a clip added later from being
    // painted.
    play(R"(
m = attachMovie("Red", "m", 1);
m.attachMovie("Blue", "inSpace", 1);
a = createEmptyMovieClip("a", 2);
a.attachMovie("Red", "masked", 1).setMask(m);
function step1() { new zindo.display.BitmapData(80, 60).draw(_root); }
function step2() { a.attachMovie("Blue", "late", 2, {_x: 30}); }
)");
    moveBack("m.inSpace", 0);
    step();
    step();
    EXPECT_EQ(topRows(1), "RR.B....\n");
}

TEST_F(SpaceTest, TheFocusFrameGoesWithItsObject) {
    constexpr uint32_t kYellow = 0xFFFF00;
    // The frame is painted apart from the object it surrounds, so each step checks that it
    // follows: through moves of the parent and of the object, through a parent that gets and loses
    // its picture, and through pictures of the whole movie.
    play(R"(
a = createEmptyMovieClip("a", 1);
a.attachMovie("Red", "b", 1).onPress = function() {};
function step1() { a._x = 10; a.cacheAsBitmap = true; }
function step2() { a._x = 20; }
function step3() { a.b._y = 10; }
function step4() { a.cacheAsBitmap = false; }
function step5() { _root.cacheAsBitmap = true; }
function step6() { _root._x = 10; }
)");
    player->setStageFocus(&named("a.b"), Player::kFocusByKey);
    paint();
    // Looks for yellow just inside the corner and red further in, then compares with a paint from
    // nothing, which shows whether an old frame was left anywhere.
    auto expectFrameAt = [&](int x, int y) {
        EXPECT_EQ(at(x + 1, y + 1), kYellow) << x << "," << y;
        EXPECT_EQ(at(x + 5, y + 5), 0xFF0000u) << x << "," << y;
        const std::vector<uint32_t> inSteps = pixels();
        forgetAllPictures();
        paint();
        EXPECT_TRUE(pixels() == inSteps) << x << "," << y;
    };
    expectFrameAt(0, 0);
    // The fourth place is the same as the third, as step 4 only takes away the parent's picture.
    for (const Point place : {Point{10, 0}, {20, 0}, {20, 10}, {20, 10}}) {
        step();
        expectFrameAt(place.x, place.y);
    }
    moveBack("a.b", kEyeDistance);
    EXPECT_EQ(at(21, 11), 0xFFFFFFu);
    // Moved back to half size, the corner at 20,10 goes halfway to the middle at 40,30, to 30,20.
    expectFrameAt(30, 20);
    moveBack("a", 0);  // seen through this one, and then in a picture around both
    for (const int x : {30, 40}) {
        step();
        expectFrameAt(x, 20);
    }
}

TEST_F(SpaceTest, WhatIsFurtherAwayIsSmallerAndNearerToTheMiddle) {
    play(R"(
a = attachMovie("Red", "a", 1, {_xscale: 200, _yscale: 200});
a.attachMovie("Blue", "b", 1, {_x: 10});
function step1() { a.b._y = 10; }
function step2() { _root.cacheAsBitmap = true; _root._x = 40; }
)");
    const std::string flat = picture();
    moveBack("a", 0);
    EXPECT_EQ(picture(), flat);
    moveBack("a", kEyeDistance);
    // Red was 40 by 40 at the corner. Halved towards 40,30 it covers 20 to 40 by 15 to 35, so 19
    // is outside and 22,17 inside.
    EXPECT_EQ(at(19, 25), 0xFFFFFFu);
    EXPECT_EQ(at(22, 17), 0xFF0000u);
    EXPECT_EQ(at(35, 20), 0x0000FFu);
    EXPECT_EQ(player->displayList.objectUnderPoint({35, 20})->parent, &named("a.b"));
    EXPECT_FALSE(player->displayList.objectUnderPoint({18, 20}));
    Rect bounds;
    // The same box in twips: 20 to 40 pixels across and 15 to 35 down, times 20. A pixel of
    // tolerance is allowed on each of the four sides.
    const Rect expected{400, 800, 300, 700};
    named("a").boundsInParent(&bounds, false, false);
    EXPECT_TRUE(Rect::nearlyEqualRaw(&bounds.xmin, &expected.xmin, 20, 4));
    step();
    EXPECT_EQ(at(35, 20), 0xFF0000u);
    EXPECT_EQ(at(35, 30), 0x0000FFu);
    step();  // the movie, with the eye before it
    // The movie moved 40 to the right and everything in it moved by just as much, from 20 to 60
    // and from 35 to 75. If the eye had stayed, the perspective would have changed too.
    EXPECT_EQ(at(58, 25), 0xFFFFFFu);
    EXPECT_EQ(at(75, 30), 0x0000FFu);
    EXPECT_EQ(player->displayList.objectUnderPoint({75, 30})->parent, &named("a.b"));
    // One distance back and three forward put the object beyond the eye, where it may not appear,
    // mirrored or otherwise.
    moveBack("a", -3 * kEyeDistance);  // behind the eye
    EXPECT_EQ(picture().find_first_not_of(".\n"), std::string::npos);
}

TEST_F(SpaceTest, ChildrenHaveDepthsOfTheirOwnAndAreFilteredAsTheyAreSeen) {
    play(R"(
a = createEmptyMovieClip("a", 1);
a.beginFill(0x00FF00); a.lineTo(10, 0); a.lineTo(10, 10); a.lineTo(0, 10);
a.attachMovie("Blue", "b", 1, {_x: 10});
a.createEmptyMovieClip("between", 2).attachMovie("Red", "c", 1, {_y: 10});
function step1() { a.filters = [new F.DropShadowFilter(10, 0, 0, 1, 0, 0)]; }
function step2() { a._visible = false; a.filters = []; }
)");
    moveBack("a", 0);
    moveBack("a.between.c", kEyeDistance);
    // The clip between has become part of space only because its child was moved. Otherwise the
    // child's depth would be lost on the way to a.
    EXPECT_TRUE(named("a.between").has3DTransform());
    EXPECT_EQ(topRows(4), "GB......\n........\n..R.....\n........\n");
    EXPECT_EQ(player->displayList.objectUnderPoint({25, 25})->parent, &named("a.between.c"));
    step();
    // The shadow follows each part as it is seen: to the right of the drawing with b, and to the
    // right of the small red box in its distance.
    EXPECT_EQ(topRows(4), "GBk.....\n........\n..Rk....\n........\n");
    // Takes back the earlier move, so Red is 20 by 20 again and its shadow moves along with its
    // new side.
    moveBack("a.between.c", -kEyeDistance);
    EXPECT_EQ(topRows(4), "GBk.....\nRRk.....\nRRk.....\n........\n");
    step();
    EXPECT_EQ(picture().find_first_not_of(".\n"), std::string::npos);
}

TEST(PerspectiveSettings, TheStageFillsTheFieldOfView) {
    const PerspectiveSettings settings;
    EXPECT_EQ(settings.center, (FloatPoint{250, 250}));
    // Half of the default width is 250, and 250 divided by 0.520567 is 480.25. The surface has 4
    // pixels for each unit, so the focal length is divided by 4 to compare.
    EXPECT_NEAR(settings.onSurface(4, {1000, 1000}, Matrix()).focalLength / 4, 480.25, 0.01);
}

// --- At random

// Groups in each other, with fades, cached pictures and soft masks of all kinds, made at random. One such
// group and what lies below it look the same in whatever they are put together.
TEST_F(CacheTest, AGroupLooksTheSameHoweverItIsShown) {
    // The seed alone decides what is built, so all ways show the same group. way then changes only
    // how the stage clip is put together: as a layer, cached, through a shadow without any
    // strength, with the group's own cache turned over, or drawn into a bitmap that is shown in
    // its place.
    const std::string script = R"(
function pick(n) { seed = (seed * 16807) % 2147483647; return seed % n; }
function box(around, mode) {
    var clip = around.createEmptyMovieClip("b", around.getNextHighestDepth());
    clip.beginFill([0xFF0000, 0xFF, 0xFF00, 0][pick(4)], [100, 60, 30, 0][pick(4)]);
    var x = 10 * pick(5), y = 10 * pick(4), right = x + 10 + 10 * pick(4), bottom = y + 10 + 10 * pick(3);
    clip.moveTo(x, y); clip.lineTo(right, y); clip.lineTo(right, bottom); clip.lineTo(x, bottom); clip.lineTo(x, y);
    clip.blendMode = mode;
    return clip;
}
function group(around, depth) {
    var clip = around.createEmptyMovieClip("g" + depth, around.getNextHighestDepth());
    clip.blendMode = "layer";
    clip._alpha = [100, 100, 50][pick(3)];
    for (var n = 2 + pick(3); n > 0; n--) {
        if (depth && !pick(2)) group(clip, depth - 1); else box(clip, modes[pick(modes.length)]);
    }
    clip.cacheAsBitmap = !pick(3);
    if (clip.cacheAsBitmap && depth < 3 && pick(2)) {
        var mask = box(around, "normal");
        mask.cacheAsBitmap = true;
        clip.setMask(mask);
    }
    return clip;
}
modes = ["normal", "normal", "multiply", "subtract", "invert", "alpha", "erase"];
stage = createEmptyMovieClip("stage", 1);
box(stage, "normal");
shown = group(stage, 3);
switch (way) {
case 1: stage.blendMode = "layer"; break;
case 2: stage.cacheAsBitmap = true; break;
case 3: stage.filters = [new F.DropShadowFilter(3, 45, 0, 0, 2, 2)]; break;
case 4: shown.cacheAsBitmap = !shown.cacheAsBitmap; break;
case 5:
    bitmap = new zindo.display.BitmapData(80, 60, true, 0);
    bitmap.draw(stage);
    stage._visible = false;
    createEmptyMovieClip("copy", 2).attachBitmap(bitmap, 1);
}
)";
    // Different ways round different numbers of times, so each colour part may be off by 6 of 255.
    // A part that is missing or blended twice is far beyond that.
    constexpr int kWays = 6, kRounding = 6;
    for (int seed = 1; seed <= (getenv("ZINDO_GC") ? 3 : 60); ++seed) {
        std::vector<uint32_t> wanted;
        for (int way = 0; way < kWays; ++way) {
            play("seed = " + std::to_string(seed * 7919) + "; way = " + std::to_string(way) + ";" + script);
            const std::vector<uint32_t> got = pixels();
            // The first way, with nothing around the group, is the measure for the other five.
            if (way == 0) wanted = got;
            for (size_t i = 0; i < got.size(); ++i) {
                for (const int shift : {0, 8, 16}) {
                    ASSERT_NEAR(got[i] >> shift & 255, wanted[i] >> shift & 255, kRounding)
                        << "seed " << seed << ", way " << way << ", at " << i % 80 << "," << i / 80 << ": "
                        << std::hex << got[i] << " for " << wanted[i];
                }
            }
        }
    }
}

// Nested pictures, masks and scroll rectangles that a script changes at random. What is painted step by step
// must be what is painted from nothing. All moves are by whole pixels, so that pictures keep their phase.
// No edge is smoothed: how two such edges mix depends on whether a picture was copied between them.
TEST_F(CacheTest, ChangesPaintedOneByOneGiveTheWholePicture) {
    // change() picks one of 22 cases and some cases weigh more because they come several times.
    // Without blends, case 20 falls through and adds a clip as the last number does. Blobs come
    // only where quality is LOW, so that round outlines are not smoothed either. Clips that were
    // removed stay in the list, so later changes may hit them and do nothing.
    const std::string script = R"(
function pick(n) { seed = (seed * 16807) % 2147483647; return seed % n; }
clips = [];
smooth = seed % 3;
if (!smooth) _quality = "LOW";
function add() {
    var around = clips.length && pick(3) ? clips[pick(clips.length)] : _root;
    var depth = around.getNextHighestDepth();
    if (blends && pick(2)) {
        var drawn = around.createEmptyMovieClip("c" + seed, depth);
        if (drawn) draw(drawn, 10 + pick(30));
        if (drawn) clips.push(drawn);
        return;
    }
    var clip = around.attachMovie(["Red", "Blue", "Blob"][pick(smooth ? 2 : 3)], "c" + seed, depth, {_x: pick(30), _y: pick(20)});
    if (clip) clips.push(clip);
}
function draw(c, height) {
    c.clear(); c.beginFill(0xFF00FF); c.lineTo(9, 0); c.lineTo(9, height); c.lineTo(0, height);
}
function filter() {
    return [new F.BlurFilter(6, 3, 4), new F.DropShadowFilter(5, 70, 0, 0.8, 5, 5, 1, 2), new F.GlowFilter(255, 1, 4, 4, 2, 1, true),
            new F.BevelFilter(2), new F.ConvolutionFilter(3, 3, [1, 0, 2, 0, 1, 0, -1, 0, 0], 3, 0, false)][pick(5)];
}
function change(c) {
    switch (pick(22)) {
    case 0: case 1: case 2: case 3: c._x = pick(30); break;
    case 4: case 5: c._y += pick(5) - 2; break;
    case 6: c._visible = pick(4) > 0; break;
    case 7: c._alpha = 40 + 20 * pick(4); break;
    case 8: c.cacheAsBitmap = pick(3) > 0; break;
    case 9: case 10: c.filters = [[], [filter()], [filter()], [filter(), filter()]][pick(4)]; break;
    case 11: case 12: case 13: c.scrollRect = pick(4) ? new R(pick(9) - 4, pick(9) - 4, 40, 30) : null; break;
    case 14: c.opaqueBackground = pick(3) ? null : 0xFFFF00; break;
    case 15: c.setMask(pick(2) ? clips[pick(clips.length)] : null); break;
    case 16: if (!pick(3)) c.removeMovieClip(); break;
    case 17: c.swapDepths(pick(4)); break;
    case 18: c._xscale = pick(3) ? 100 : 200; break;
    case 19: draw(c, pick(30)); break;
    case 20: if (blends) { c.blendMode = ["normal", "layer", "multiply"][pick(3)]; break; }
    default: add();
    }
}
for (var i = 0; i < 7; i++) add();
function next() { for (var n = pick(3); n >= 0; n--) change(clips[pick(clips.length)]); }
)";
    // These have masks that are scrolled, carried or faded by others, or that decide a background's size.
    std::vector<int> seeds{185, 258, 281, 482, 624, 1258, 1830, 3002};
    for (int seed = 1; seed <= 30; ++seed) seeds.push_back(seed);
    // Seeds from here on also use blend modes and clips drawn by the script. The earlier ones keep
    // their series of random numbers, as blends is asked before pick() is called.
    constexpr int kFirstWithBlends = 5050;
    for (int seed = 0; seed < 30; ++seed) seeds.push_back(kFirstWithBlends + seed);
    // The two that stay are the first of the chosen seeds, 185 and 258.
    if (getenv("ZINDO_GC")) seeds.resize(2);
    for (int seed : seeds) {
        std::vector<std::vector<uint32_t>> wanted;
        // The first round fills wanted, with all pictures forgotten before each frame. The second
        // plays the same changes and lets pictures grow old over all 80 frames, unlike a
        // comparison that repaints in between.
        for (bool fromNothing : {true, false}) {
            play("seed = " + std::to_string(seed * 7919) +
                     "; blends = " + std::to_string(seed >= kFirstWithBlends) + ";" + script,
                 8 + seed % 2);
            for (size_t frame = 0; frame < 80; ++frame) {
                // This has to come before call(), which changes the clips and paints in one go.
                if (fromNothing) forgetAllPictures();
                call("next");
                if (fromNothing) wanted.push_back(pixels());
                const std::vector<uint32_t> got = pixels();
                const size_t i = std::ranges::mismatch(got, wanted[frame]).in1 - got.begin();
                ASSERT_EQ(i, got.size())
                    << "seed " << seed << ", frame " << frame << ", at " << i % 80 << "," << i / 80 << ": "
                    << std::hex << got[i] << " for " << wanted[frame][i];
            }
        }
    }
}

}  // namespace
