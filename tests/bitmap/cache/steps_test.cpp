// What is painted step by step must be what is painted from nothing, whatever scripts of the second machine
// set: much of it is what it was, and nothing that did change may be missed.

#include <algorithm>
#include <cstdlib>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "player/core/lifetime.h"
#include "tests/display/drawing/picture_test.h"

namespace {

// The small shapes that the random movies and most of the hand-written ones put on their
// timelines. Places are worked out from their sizes, red 20 by 14 and blue 12 by 22. The ring has
// a line and no fill, so a mask that is switched to it by character=ring covers no area.
const std::string kShapes = R"(
#box red 20 14 FF0000
#box blue 12 22 0000FF
#shape ring
line 3 008080
E 10 10 9 7
#end
)";

// A timeline with masks that plays by itself.
const std::string kScene = kShapes + R"(
#clip scene
#place red - 1 3 3 clip=3
#place blue - 2 8 0
#place ring - 6
#frame
#move 1 x=9
#remove 6
#frame
#place red - 6 20 20
#move 1 character=ring
#end
#class scene Scene
dynamic class Scene extends MovieClip {}
)";

// Each choice comes from pick(), so the same seed gives the same script run, which
// expectWholePictures() needs for its two passes. The seed is a Number because the product can
// pass 32 bits. With random(1) it starts at 7919, and the first call, pick(5) in the first card's
// make(), gives 7919 * 16807 = 133094633 and so 3. Texts are off for that seed, so case 3 falls
// through to default and makes a Sprite. The record in drawings lets again() clear a drawing and
// fill in the very same rectangles.
const std::string kScript = R"(
function pick(n:int):int { seed = (seed * 16807) % 2147483647; return seed % n; }
var map:BitmapData = new BitmapData(16, 16, false, 0x8080), picture:BitmapData = new BitmapData(12, 12, true, 0xFF00FF00);
var all:Array = [], moving:DisplayObject;
var drawings:Dictionary = new Dictionary();  // the rectangles in each
function draw(g:Graphics):void {
    if (!drawings[g] || pick(2)) { g.clear(); drawings[g] = []; }
    drawings[g].push([[0xFF0000, 0xFF, 0xFF00, 0xC0C000][pick(4)], pick(9), pick(9), 4 + pick(20), 4 + pick(20)]);
    fill(g, drawings[g][drawings[g].length - 1]);
}
function fill(g:Graphics, r:Array):void { g.beginFill(r[0]); g.drawRect(r[1], r[2], r[3], r[4]); }
function make():DisplayObject {
    switch (pick(5)) {
    case 0: var shape:Shape = new Shape(); draw(shape.graphics); return shape;
    case 1: return new Bitmap(picture);
    case 2: return new Scene();
    case 3: if (texts) { var t:TextField = new TextField(); t.width = 30; t.height = 20; write(t); return t; }
    default: var sprite:Sprite = new Sprite(); if (pick(3)) draw(sprite.graphics); return sprite;
    }
}
function write(t:TextField):void {
    var f:TextFormat = new TextFormat("_sans", 8 + 4 * pick(3), [0xFF0000, 0xFF][pick(2)], pick(2));
    switch (pick(11)) {
    case 0: case 1: t.text = ["abc", "de fg", "x"][pick(3)]; break;
    case 2: t.htmlText = ["<b>abc</b>", "<font color='#00FF00'>a</font>bc"][pick(2)]; break;
    case 3: case 4: t.setTextFormat(f); break;
    case 5: t.autoSize = ["none", "left", "center", "right"][pick(4)]; break;
    case 6: t.border = pick(2); break;
    case 7: t.wordWrap = pick(2); break;
    case 8: t.textColor = pick(0xFFFFFF); break;
    case 9: t.replaceText(0, 1, "Q"); break;
    case 10: t.replaceText(t.length, t.length, "z"); t.scrollH = pick(5); break;
    }
}
function writeAgain(t:TextField):void {
    if (!t.length) return;
    var text:String = t.text, f:TextFormat = t.getTextFormat();
    t.text = pick(2) ? "" : text; t.text = text; t.setTextFormat(f); t.autoSize = t.autoSize;
}
function any():DisplayObject { return all[pick(all.length)]; }
function container():DisplayObjectContainer {
    var o:DisplayObject = any();
    return o is Sprite && stage.contains(o) && pick(4) ? Sprite(o) : home;
}
function filter():Object {
    switch (pick(6)) {
    case 0: return new BlurFilter(6, 3, 3);
    case 1: return new DropShadowFilter(5, 70, 0, 0.8, 5, 5, 1, 2);
    case 2: return new GlowFilter(255, 1, 4, 4, 2, 1, true);
    case 3: return new DisplacementMapFilter(map, new Point(pick(4), 0), 1, 2, 20, 20, "color", 0, 0.5);
    case 4: return new ColorMatrixFilter([0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 1, 0]);
    default: return new DropShadowFilter(3, 45, 0, 1, 0, 0);
    }
}
// Sets what is there already, in the way of a script that does so in each frame.
function again(o:DisplayObject):void {
    o.x = o.x; o.y = o.y; o.scaleX = o.scaleX; o.scaleY = o.scaleY; o.rotation = o.rotation;
    o.alpha = o.alpha; o.visible = o.visible; o.blendMode = o.blendMode; o.cacheAsBitmap = o.cacheAsBitmap;
    o.opaqueBackground = o.opaqueBackground; o.scrollRect = o.scrollRect; o.scale9Grid = o.scale9Grid;
    o.transform.colorTransform = o.transform.colorTransform; o.filters = o.filters; o.mask = o.mask;
    if (o.transform.matrix3D) { o.z = o.z; o.rotationY = o.rotationY; } else if (pick(3)) o.transform.matrix = o.transform.matrix;
    if (o.parent == home && pick(2)) home.setChildIndex(o, home.getChildIndex(o));
    if (o is TextField) writeAgain(TextField(o));
    var g:Graphics = o is Sprite ? Sprite(o).graphics : o is Shape ? Shape(o).graphics : null;
    if (g && drawings[g]) { g.clear(); for each (var r:Array in drawings[g]) fill(g, r); }
}
function change(o:DisplayObject):void {
    var here:DisplayObjectContainer = o.parent, m:Matrix, c:ColorTransform;
    if (o is TextField && pick(2)) write(TextField(o));
    switch (pick(36)) {
    case 0: case 1: o.x = pick(40); break;
    case 2: o.y += pick(5) - 2; break;
    case 3: o.visible = pick(4) > 0; break;
    case 4: o.alpha = [0, 0, 0.5, 1][pick(4)]; break;
    case 5: case 6: o.cacheAsBitmap = pick(3) > 0; break;
    case 7: case 8: o.filters = [[], [filter()], [filter()], [filter(), filter()]][pick(4)]; break;
    case 9: case 10: o.scrollRect = pick(4) ? new Rectangle(pick(9) - 4, pick(9) - 4, 30, 20) : null; break;
    case 11: o.opaqueBackground = pick(3) ? null : 0xFFFF00; break;
    case 12: case 13: o.mask = pick(3) ? any() : null; break;
    case 14: case 15: case 16: if (here == home) home.setChildIndex(o, pick(home.numChildren)); break;
    case 17: if (here == home) home.addChild(o); break;
    case 18: if (here && here.numChildren > 1) here.swapChildrenAt(pick(here.numChildren), pick(here.numChildren)); break;
    case 19: if (here && !pick(2)) { here.removeChild(o); if (pick(2)) here.addChild(o); } break;
    case 20: var to:DisplayObjectContainer = container(); if (to != o && !(o is Sprite && Sprite(o).contains(to))) to.addChild(o); break;
    case 21: o.scaleX = [1, 2, -1][pick(3)]; break;
    case 22: o.width = 10 + 5 * pick(3); break;
    case 23: m = o.transform.matrix; if (m) { m.tx = pick(30); if (!pick(3)) m.a = 2; o.transform.matrix = m; } break;
    case 24: c = new ColorTransform(); c.alphaMultiplier = pick(2); c.redOffset = 100 * pick(2); c.alphaOffset = 90 * pick(2); o.transform.colorTransform = c; break;
    case 25: o.blendMode = ["normal", "layer", "multiply", "erase", "alpha", "invert"][pick(6)]; break;
    case 26: if (o is Sprite) draw(Sprite(o).graphics); else if (o is Shape) draw(Shape(o).graphics); break;
    case 27: map.fillRect(new Rectangle(pick(8), pick(8), 8, 8), pick(0xFFFFFF)); for each (o in all) o.filters = o.filters; break;
    case 28: picture.fillRect(new Rectangle(pick(9), pick(9), 4, 4), 0xFF000000 | pick(0xFFFFFF)); break;
    case 29: if (o is Sprite) o.scale9Grid = pick(2) ? new Rectangle(5, 5, 4, 4) : null; break;
    case 30: case 31:
        if (!space) break;
        switch (pick(5)) {
        case 0: o.z = 100 * pick(4); break;
        case 1: o.rotationY = 30 * pick(4); break;
        case 2: o.rotationX = 30 * pick(4); break;
        case 3: o.transform.matrix = new Matrix(1, 0, 0, 1, pick(30), pick(20)); break;
        case 4: if (o.transform.matrix3D) o.transform.matrix3D.appendTranslation(1, 0, 10 * pick(3)); break;
        }
        break;
    case 32: moving = any(); if (pick(3)) { moving.cacheAsBitmap = true; moving.filters = []; moving.mask = any(); } break;
    case 33: new BitmapData(30, 30).draw(pick(2) ? any() : home); break;
    default: var made:DisplayObject = make(); all.push(made); container().addChild(made);
    }
}
var home:Sprite = new Sprite(), cards:Array = [];
addChild(home);
// Something may stand out of it.
function addCard():void {
    var c:Sprite = new Sprite(), badge:DisplayObject = make();
    draw(c.graphics); c.x = pick(40); c.y = pick(30); c.rotationY = 30 * pick(4);
    c.addChild(badge); badge.x = pick(20); if (pick(3)) badge.z = -10 * pick(4);
    if (pick(2)) c.filters = [filter()]; else c.blendMode = ["layer", "multiply", "normal"][pick(3)];
    home.addChild(c); cards.push(c); all.push(c, badge);
}
function turn(c:Sprite):void {
    switch (pick(6)) {
    case 0: c.rotationY += 10; break;
    case 1: c.z += 5; break;
    case 2: if (c.parent) c.parent.addChild(c); break;
    case 3: if (c.numChildren) c.getChildAt(0).z = pick(4) * 10; break;
    case 4: draw(c.graphics); break;
    case 5: for (var n:int = home.numChildren; n > 0; n--) home.addChild(home.removeChildAt(pick(n))); break;
    }
}
if (space) for (var k:int = 0; k < 2; k++) addCard();
for (var i:int = 0; i < 7; i++) { var first:DisplayObject = make(); all.push(first); first.x = pick(40); first.y = pick(30); container().addChild(first); }
addEventListener("enterFrame", function(e:Event):void {
    if (moving) moving.x = (moving.x + 1) % 40;
    if (space) turn(cards[pick(2)]);
    for (var n:int = pick(3); n >= 0; n--) {
        try { change(any()); } catch (error:Error) {}
        if (pick(2)) try { again(any()); } catch (error:Error) {}
    }
});
)";

// A movie goes through the same steps in each test: a new player, its size, the movie, the layout,
// then one next() for each frame. play() does all of these and ends with a next() of its own.
// Tests that count frames from the very start, or that hand over the movie's bytes in parts, take
// the steps one by one instead.
class StepsTest : public PictureTest {
  protected:
    // The seed sets the two switches as well as the choices. Odd seeds put things in space, and
    // multiples of 3 allow texts, so six seeds in a row meet all four combinations: 1 has space
    // without texts, 2 has neither, 3 has both and 6 has texts alone. The variables must stand
    // before kScript, which reads them while it builds its first objects. A seed of 0 would make
    // pick() return 0 for ever.
    static std::string random(int seed) {
        return "#movie 10 80x60 12 od3\n" + kScene +
               "stage.quality = 'low';\nstage.scaleMode = 'noScale';\n"
               "var seed:Number = " +
               std::to_string(seed * 7919) + ", space:Boolean = " + (seed % 2 ? "true" : "false") +
               ", texts:Boolean = " + (seed % 3 ? "false" : "true") + ";\n" + kScript;
    }
    // A new player for each movie keeps the objects and pictures of the last one out of the next.
    // The window has the size of the stage, 80 by 60, so that a stage unit is one pixel and tests
    // can use stage coordinates in at(). The first frame after the layout is played here already,
    // so n further calls of next() make n + 1.
    void play(const std::string& movie) {
        player.reset(new PicturePlayer(&globals));
        player->resize(80, 60);
        player->show(movie);
        player->recalcLayout();
        next();
    }
    // Clearing what was shown before the frame means that player->shown afterwards tells about
    // this frame alone, and an empty one means that nothing was painted in it. The due time is set
    // back so that the frame is played now, however little time has passed since the last one.
    void next() {
        player->shown.clear();
        player->lifetime.frameDue = 0;
        player->playFrame();  // which ends with the picture
    }
    // Row by row, so index i is the pixel at i % 80, i / 80, and expectWholePictures() turns an
    // index back into a place in that way. The size is fixed to 80 by 60, so tests that resize the
    // window read at() themselves.
    std::vector<uint32_t> pixels() const {
        std::vector<uint32_t> all;
        for (int i = 0; i < 80 * 60; ++i) all.push_back(at(i % 80, i / 80));
        return all;
    }
    // Drops the kept pictures without touching what the script has set: a bitmap cache stays with
    // its object and loses just its surfaces, so the object still counts as cached and has to be
    // painted again. The render caches and surface bounds of the display list go too, or the next
    // frame could still build on an earlier one.
    void forgetAllPictures() {
        DisplayObject* root = player->displayList.stageRoot;
        for (DisplayObject* object = root; object; object = object->nextInTree(root)) {
            // An object that has no picture of its own has no cache here.
            if (object->ext->bitmapCache) object->ext->bitmapCache->releaseSurfaces();
        }
        player->displayList.freeAllRenderCaches();
        player->displayList.resetSurfaceBounds();
    }
    // Plays the movie twice. The first pass forgets all pictures before each frame and records
    // what is painted then; the second lets the player keep what it likes and must come to the
    // same pixels, frame by frame. The movie must therefore do the same in both runs: its choices
    // may hang on a fixed seed or a frame count, not on the clock or on chance.
    void expectWholePictures(const std::string& movie, int frames) {
        std::vector<std::vector<uint32_t>> wanted;
        // The pass from nothing has to come first, since the other one reads the pictures that it
        // leaves in wanted.
        for (const bool fromNothing : {true, false}) {
            play(movie);
            for (int frame = 0; frame < frames; ++frame) {
                // This comes before the frame, so that the script's changes and the painting of
                // the frame both start without a kept picture.
                if (fromNothing) forgetAllPictures();
                next();
                const std::vector<uint32_t> got = pixels();
                // Stored before the comparison below, so wanted[frame] exists in both passes. The
                // first pass compares a picture with its own copy and cannot fail there.
                if (fromNothing) wanted.push_back(got);
                // The first pixel that differs, or got.size() if none does. An index of 1625, say,
                // is reported as 25,20, because 20 rows of 80 make 1600.
                const size_t i = std::ranges::mismatch(got, wanted[frame]).in1 - got.begin();
                // The message is put together only on a failure, when i is below the size, so
                // got[i] is not read past the end. The assertion leaves this function at once:
                // later frames would mostly repeat the same difference. The caller goes on unless
                // it asks HasFailure().
                ASSERT_EQ(i, got.size()) << "frame " << frame << ", at " << i % 80 << "," << i / 80 << ": "
                                         << std::hex << got[i] << " for " << wanted[frame][i] << " in\n"
                                         << movie;
            }
        }
    }
};

// It loads itself, and shows the content beside the Loader.
TEST_F(StepsTest, UnloadedContentThatStillShowsStaysWhole) {
    // The movie loads its own bytes, and the copy inside the Loader takes the first branch: a
    // cached clip with a red box over 30..70 by 20..50. The outer one moves that content to itself
    // and lays a blue cover over 50..60 by 35..45. At step 3 the Loader is emptied while its
    // content still stands on the stage, and at step 6 the cover goes to the corner and bares what
    // was below it.
    play(R"(#movie 10 80x60 12 od3
var kept:Sprite = new Sprite(), red:Shape = new Shape(), cover:Shape = new Shape();
red.graphics.beginFill(0xFF0000); red.graphics.drawRect(0, 0, 40, 30);
cover.graphics.beginFill(0xFF); cover.graphics.drawRect(0, 0, 10, 10); cover.x = 50; cover.y = 35;
function show(e:Event):void { addChild(loader.content); addChild(cover); addEventListener("enterFrame", step); }
function step(e:Event):void { if (++steps == 3) loader.unloadAndStop(); if (steps == 6) cover.x = cover.y = 0; }
var loader:Loader = new Loader(), steps:int = 0;
if (parent is Loader) {
    kept.addChild(red); kept.x = 30; kept.y = 20; kept.cacheAsBitmap = true; addChild(kept);
} else {
    loader.contentLoaderInfo.addEventListener("complete", show);
    loader.loadBytes(loaderInfo.bytes);
}
)");
    // Loading takes some frames before show() starts the steps, and six steps are needed after
    // that.
    for (int frame = 0; frame < 12; ++frame) next();
    // The cover has arrived at the corner, which shows that the steps were reached and the next
    // check is not passed too early.
    EXPECT_EQ(at(5, 5), 0xFFu);
    // This place was under the cover until step 6, so its red has to be painted after the content
    // was unloaded.
    EXPECT_EQ(at(55, 40), 0xFF0000u);
}

// What a script sets in each frame though it is there already.
TEST_F(StepsTest, WhatIsSetToTheValueThatItHasIsNotPaintedAnew) {
    // Ends inside an open handler, to which the test adds one setter and the closing brackets, so
    // the setter runs in each frame. What a setter names must be made here, once: m, c, grid,
    // frame, view and pixels stay the same objects from frame to frame. The clip flat has a z and
    // a rotationY, for the setters that concern things in space.
    const std::string objects3 = R"(
var s:Sprite = new Sprite(), other:Shape = new Shape(), flat:Sprite = new Sprite(), t:TextField = new TextField();
s.graphics.beginFill(0xFF0000); s.graphics.drawRect(0, 0, 20, 20); s.filters = [new DropShadowFilter()];
other.graphics.beginFill(0xFF); other.graphics.drawRect(0, 0, 10, 20);
flat.graphics.beginFill(0xFF00); flat.graphics.drawRect(0, 0, 10, 20); flat.x = 40; flat.z = 50;
flat.scaleX = 1.3; flat.rotationY = 33;
t.text = "abc"; t.y = 30; t.textColor = 0xFF;
var pixels:BitmapData = new BitmapData(9, 9), picture:Bitmap = new Bitmap(pixels), video:Video = new Video(9, 9);
var view:PerspectiveProjection = new PerspectiveProjection();
view.fieldOfView = 70;
for each (var o:DisplayObject in [s, other, flat, t, picture, video]) addChild(o);
stage.focus = s;
var grid:Rectangle = new Rectangle(5, 5, 5, 5), frame:Rectangle = new Rectangle(2, 2, 15, 15);
var m:Matrix = new Matrix(0.9, 0.1, 0.2, 1.1, 100, 50), c:ColorTransform = new ColorTransform(0.5, 1, 1, 1, 30);
addEventListener("enterFrame", function(e:Event):void { )";
    // The same for the first machine, again with the handler left open. Its clips are drawn by
    // lines, since it has no drawRect, and get their masks, colours and focus by other calls. The
    // clip s has an onPress because a clip without a button handler does not take the focus.
    // Variables without var, such as f in some setters, live on the timeline and so last from one
    // frame to the next.
    const std::string objects2 = R"(
F = zindo.filters; R = zindo.geom.Rectangle; M = zindo.geom.Matrix; C = zindo.geom.ColorTransform;
function make(name, depth) {
    var c = createEmptyMovieClip(name, depth);
    c.beginFill(0xFF0000); c.lineTo(20, 0); c.lineTo(20, 20); c.lineTo(0, 20); c.endFill();
    return c;
}
s = make("s", 1); other = make("other", 2);
s.filters = [new F.DropShadowFilter()];
color = new Color(s);
createTextField("t", 3, 0, 30, 50, 20);
t.text = "abc";
s.onPress = function() {};
Selection.setFocus(s);
onEnterFrame = function() { )";
    // Lines that both machines understand. A line may change something on its first run, and may
    // even change it and put it back within one run, as the one with 'xyz' does; what counts is
    // that each later run ends where the one before it ended. A line that toggles or adds up does
    // not belong here.
    const std::vector<std::string> both{
        "s.opaqueBackground = 0xFFFF00",
        "s.opaqueBackground = null",
        "s.scrollRect = null",
        "s.scale9Grid = null",
        "s.cacheAsBitmap = true",
        "s.blendMode = 'multiply'",
        "s.filters = s.filters",
        "s.filters = []",
        "t.text = 'abc'",
        "t.text = 'xyz'; t.text = 'abc'",
        "t.htmlText = '<b>Score</b>: 5'",
        "t.text = 'abc'; var f = t.getTextFormat(); f.size = 15; f.italic = true; t.setTextFormat(f)",
        "t.replaceText(0, 2, 'ab')",
        "t.textColor = 0xFF",
        "t.setTextFormat(t.getTextFormat())",
        "t.setNewTextFormat(t.getNewTextFormat())",
        "t.border = t.wordWrap = t.multiline = t.embedFonts = false",
        "t.borderColor = t.backgroundColor = 0xFF00",
        "t.type = 'dynamic'",
        "t.autoSize = 'none'",
        "t.condenseWhite = false; t.mouseWheelEnabled = true",
        "t.maxChars = 0",
        "t.antiAliasType = 'normal'; t.gridFitType = 'none'; t.thickness = 20; t.sharpness = 30",
        "t.styleSheet = null",
    };
    // Not const, because the common lines are added to it below. Some setters go through a
    // calculation that has to come out the same again: s.width = 33 on a drawing 20 wide makes
    // scaleX 1.65, and the next frame must find 1.65 once more.
    std::vector<std::string> forOd3{
        "s.x = 1; s.y = 2",
        "t.scrollV = 1",
        "s.scaleX = 0.7; s.scaleY = 1.1",
        "s.rotation = 33",
        "s.width = 33",
        "s.height = 17",
        "s.alpha = 0.3",
        "s.visible = true",
        "s.transform.matrix = m",
        "s.transform.colorTransform = c",
        "s.scrollRect = frame",
        "s.scale9Grid = grid",
        "s.mask = other",
        "s.mask = null",
        "other.graphics.clear(); other.graphics.beginFill(0xFF); other.graphics.drawRect(0, 0, 10, 20)",
        "setChildIndex(s, 0)",
        "addChild(t)",
        "swapChildren(s, s)",
        "flat.x = 40; flat.z = 50; flat.scaleX = 1.3; flat.rotationY = 33",
        "flat.transform.matrix3D = flat.transform.matrix3D",
        "stage.quality = 'low'",
        "stage.scaleMode = 'noScale'",
        "stage.align = 'TL'",
        "stage.stageFocusRect = false",
        "stage.colorCorrection = 'default'",
        "t.alwaysShowSelection = true; t.setSelection(1, 2)",
        "picture.bitmapData = pixels",
        "video.smoothing = true; video.clear()",
        "root.transform.perspective = view",
        "root.transform.perspective.fieldOfView = 60",
        "root.transform.perspective.projectionCenter = new Point(9, 9)",
    };
    // The two lines with f.blurX /= 2 are the exception, as they do bring a new value in each
    // frame: 0.9 becomes 0.45, then 0.225, and so on. Such a blur stays below one pixel and must
    // not cause any painting either.
    std::vector<std::string> forOd2{
        "s._x = 1; s._y = 2",
        "t.scroll = 1",
        "t.html = true; t.variable = 'text'; text = ''; text = '<b>abc</b>'",
        "t.styleSheet = new TextField.StyleSheet()",
        "Selection.setFocus(t); Selection.setSelection(0, 2)",
        "if (!f) f = new F.BlurFilter(0.9, 0.9); f.blurX /= 2; f.blurY = f.blurX; s.filters = [f]",
        "if (!f) f = new F.GlowFilter(255, 1, 0.9, 0.9); f.blurX /= 2; f.blurY = f.blurX; s.filters = [f]",
        "s._xscale = 70; s._yscale = 110",
        "s._rotation = 33",
        "s._width = 33",
        "s._height = 17",
        "s._alpha = 30",
        "s._visible = true",
        "s.transform.matrix = new M(0.9, 0.1, 0.2, 1.1, 100, 50)",
        "s.transform.colorTransform = new C(0.5, 1, 1, 1, 30)",
        "s.scrollRect = new R(2, 2, 15, 15)",
        "s.scale9Grid = new R(5, 5, 5, 5)",
        "color.setRGB(0x123456)",
        "color.setTransform({ra: 50, rb: 12})",
        "with (other) { clear(); beginFill(0xFF); moveTo(0, 0); lineTo(9, 0); lineTo(0, 9); endFill(); }",
        "s.setMask(other)",
        "s.setMask(null)",
        "s.swapDepths(1)",
        "s._focusrect = false",
        "_focusrect = false",
        "_quality = 'LOW'",
        "_highquality = 0",
        "Stage.scaleMode = 'noScale'",
        "Stage.align = 'TL'",
    };
    // Pointers, so that the lists themselves grow and the address tells which machine is meant.
    for (auto* list : {&forOd2, &forOd3}) {
        list->insert(list->end(), both.begin(), both.end());
        for (const std::string& setter : *list) {
            // Each setter gets its own player, or what an earlier one had set would decide whether
            // this one changes anything. These are the steps of play() without its first frame.
            player.reset(new PicturePlayer(&globals));
            player->resize(80, 60);
            // The closing brackets fit the two openings: the second machine has a function as an
            // argument of addEventListener, the first one an assignment to onEnterFrame.
            player->show(list == &forOd3 ? "#movie 10 80x60 12 od3\n" + objects3 + setter + "; });\n"
                                         : "#movie 9 80x60 12\n" + objects2 + setter + "; };\n");
            player->recalcLayout();
            // The first of these frames may paint, since the movie appears and the setter may
            // bring its value for the first time. As next() clears shown, the check below sees the
            // fourth frame alone, when all has long been set.
            for (int frame = 0; frame < 4; ++frame) next();
            EXPECT_TRUE(player->shown.empty())
                << (list == &forOd3 ? "second" : "first") << " machine: " << setter;
        }
    }
}

// What scripts have added has no depth of its own, and stands in no mask layer. The letters of a text, a
// black box each, run beside the sides of its background.
TEST_F(StepsTest, CellsTouchInAScaledWindowWhereTheirContentWasAdded) {
    // Twelve cells of 12 by 14 without gaps, four in a row, fill 5..53 by 5..47. All are black:
    // every third one is an opaque bitmap and the others are texts with black letters on black.
    // The cells 0, 5 and 10 are not cached, so that cached and uncached ones meet at common edges.
    // A seam between two cells would let the background through.
    play(R"(#movie 10 80x60 12 od3
#tag 48 $font 80 01 01 46 01 00 04 00 1F 00 10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 00 02 00 00 00 00 58 02 00 00 00
function text():TextField {
    var made:TextField = new TextField();
    made.width = 12;
    made.height = 14;
    made.embedFonts = made.background = true;
    made.backgroundColor = 0;
    made.setNewTextFormat(new TextFormat("F", 9, 0));
    made.text = "A";
    return made;
}
for (var i:int = 0; i < 12; i++) {
    var cell:Sprite = new Sprite();
    cell.addChild(i % 3 ? text() : new Bitmap(new BitmapData(12, 14, false, 0)));
    cell.x = 5 + i % 4 * 12;
    cell.y = 5 + int(i / 4) * 14;
    cell.cacheAsBitmap = i % 5 != 0;
    addChild(cell);
}
)");
    // These widths scale the stage by 0.9, 1.1 and 1.375, so the edges between cells fall inside
    // pixels. At 88 the second column starts at 17 * 1.1 = 18.7.
    for (const int width : {72, 88, 110}) {
        player->resize(width, width * 3 / 4);
        next();
        // Stays one stage unit inside the block of cells, since its outer edge may mix with the
        // background. For a width of 88 the block covers 5.5 to 58.3 across and 5.5 to 51.7 down,
        // and the loops run from 7 to 56 and from 7 to 49. The same start serves both directions
        // because the block begins at 5 in both.
        const int first = 6 * width / 80 + 1, right = 52 * width / 80, bottom = 46 * width / 80;
        for (int y = first; y < bottom; ++y) {
            for (int x = first; x < right; ++x)
                ASSERT_EQ(at(x, y) & 0xFFFFFF, 0u) << width << ": " << x << "," << y;
        }
    }
}

// It stands out of the box, which the picture is shown up to.
TEST_F(StepsTest, ATextKeepsItsBorderOnABoxInAScaledWindow) {
    // Reads one row and one column of the window as text, so that a failure shows where a border
    // has gone. The row lies at stage height 20 and crosses all three panels; the column at 12
    // crosses the first one, which spans 5..21.
    const auto bordersAt = [this](int width) {
        const int row = 20 * width / 80, column = 12 * width / 80;
        std::string across, down;
        // The green part tells the border from the rest: yellow has 255 there and the black border
        // 0. Pixels in which the two mix count as border below 128.
        for (int x = 0; x < width; ++x) across += (at(x, row) >> 8 & 255) < 128 ? '|' : '.';
        for (int y = 0; y < width * 3 / 4; ++y) down += (at(column, y) >> 8 & 255) < 128 ? '-' : '.';
        return across + " " + down;
    };
    // The panels start at 5, 28.3 and 51.6, so their edges meet the pixels at different fractions.
    // At a width of 88 these are 5.5, 31.13 and 56.76.
    for (const int width : {72, 83, 88, 100, 110}) {
        std::string seen[2];
        for (const bool isKept : {false, true}) {
            // The two runs differ in cacheAsBitmap alone, and the uncached one is the measure for
            // the other.
            play("#movie 10 80x60 12 od3\nvar isKept:Boolean = " + std::string(isKept ? "true" : "false") +
                 R"(;
for (var i:int = 0; i < 3; i++) {
    var panel:Sprite = new Sprite(), text:TextField = new TextField();
    panel.graphics.beginFill(0xFFFF00);
    panel.graphics.drawRect(0, 0, 16, 30);
    text.width = 16;
    text.height = 30;
    text.border = true;
    panel.addChild(text);
    panel.x = 5 + i * 23.3;
    panel.y = 8;
    panel.cacheAsBitmap = isKept;
    addChild(panel);
}
)");
            // The window changes after play() has shown the movie at its own size, so a kept panel
            // has to follow from a picture made for another scale.
            player->resize(width, width * 3 / 4);
            next();
            seen[isKept] = bordersAt(width);
        }
        EXPECT_EQ(seen[true], seen[false]) << width;
    }
}

// And what a script does change in a text is seen at once.
TEST_F(StepsTest, ATextShowsEachChangeOfItsLooks) {
    // The text has a first line for wrapping and more lines than a field 30 high shows, so that
    // wordWrap and the scroll position make a visible difference. The doubled backslashes leave
    // the line breaks to the script.
    const std::string text = "t.text = 'abc def ghi jkl\\nxyz\\nabc\\nabc'; t.textColor = 0xFF0000; ";
    // Indexed by od3, as are the endings below: the first machine at 0, the second at 1. The
    // handler turns the variable on over in each frame, so any two frames in a row run a change
    // with different values.
    const std::string kStarts[] = {
        "#movie 9 80x60 12\ncreateTextField('t', 1, 0, 0, 50, 30); t.multiline = true; " + text +
            "on = false; onEnterFrame = function() { on = !on; ",
        "#movie 10 80x60 12 od3\nvar t:TextField = new TextField(), on:Boolean = false;\n"
        "addChild(t); t.width = 50; t.height = 30; t.multiline = true; " +
            text + "addEventListener('enterFrame', function(e:Event):void { on = !on; "};
    const std::string kEnds[] = {" };\n", " });\n"};
    // Each line must look different for the two values of on, and must do so each time, not just
    // the first. Some set the text as well, so that a change is not lost between two settings of
    // the text.
    for (const std::string change : {
             "t.border = on;",
             "t.text = on ? 'abc' : 'abd';",
             "t.htmlText = on ? '<b>abc</b>' : 'abc';",
             "t.text = 'abc'; t.htmlText = on ? '<i>abc</i>' : '<p align=\"right\">abc</p>';",
             "t.text = 'abc'; t.textColor = on ? 0xFF : 0; t.text = 'abcd';",
             "t.background = on; t.backgroundColor = 0xFFFF;",
             "t.border = true; t.borderColor = on ? 0xFF : 0;",
             "t.background = true; t.backgroundColor = on ? 0xFF : 0;",
             "t.textColor = on ? 0xFF : 0;",
             "t.wordWrap = on;",
             "t.password = on;",
             "t.scroll = t.scrollV = on ? 1 : 2;",
             "var f = t.getTextFormat(); f.size = on ? 20 : 10; t.setTextFormat(f);",
             "var f = t.getTextFormat(); f.leftMargin = on ? 20 : 0; t.setTextFormat(f);",
             "t.border = true; t.type = 'input'; t.autoSize = 'left'; "
             "var f = t.getNewTextFormat(); f.size = on ? 20 : 10; t.setNewTextFormat(f);",  // the caret's
                                                                                             // room
             "t.alwaysShowSelection = true; t.setSelection(0, on ? 2 : 3);",
         }) {
        for (const bool od3 : {false, true}) {
            // The first machine sets a selection through its Selection object, so this line has no
            // meaning there.
            if (!od3 && change.find("setSelection") != change.npos) continue;
            const std::string scroll = "t.scroll = ";
            std::string line = change;
            // The second machine calls the property scrollV, so the first assignment is cut off:
            // "t.scroll = t.scrollV = on ? 1 : 2;" becomes "t.scrollV = on ? 1 : 2;".
            if (od3 && line.starts_with(scroll)) line.erase(0, scroll.size());
            player.reset(new PicturePlayer(&globals));
            player->resize(80, 60);
            player->show(kStarts[od3] + line + kEnds[od3]);
            player->recalcLayout();
            // After three frames the text stands in one of its two looks, and the fourth must
            // bring the other.
            for (int frame = 0; frame < 3; ++frame) next();
            const std::vector<uint32_t> before = pixels();
            next();
            EXPECT_NE(pixels(), before) << (od3 ? "second" : "first") << " machine: " << line;
        }
    }
}

// Which another movie brings.
TEST_F(StepsTest, ATextThatIsSetAgainShowsInAFontThatHasComeSince) {
    // A movie that has nothing but a font, tied to the class Letters. The other movie asks for
    // that class by name once it has loaded this one, and registers it.
    const std::string font = R"(#movie 10 80x60 12 od3
#tag 48 $font 80 01 01 46 01 00 04 00 1F 00 10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 00 02 00 00 00 00 58 02 00 00 00
#class font Letters
package { public class Letters extends Font {} }
)";
    // The movie as decimal numbers, each with a comma, to be set into an array of the second
    // script, which writes them into a ByteArray. No file is needed for the load in this way.
    std::string bytes;
    for (const uint8_t byte : odc::buildMovie(font).bytes) bytes += std::to_string(byte) + ",";
    // Without play(), whose extra frame would upset the count: the load is started at step 4, and
    // the first check has to come before it.
    player.reset(new PicturePlayer(&globals));
    player->resize(80, 60);
    player->show(R"(#movie 10 80x60 12 od3
var t:TextField = new TextField(), loader:Loader = new Loader(), movie:ByteArray = new ByteArray(), steps:int = 0;
t.embedFonts = true;
addChild(t);
addEventListener("enterFrame", function(e:Event):void {
    t.htmlText = "<font face='F' size='40' color='#0000FF'>A</font>";
    if (++steps == 4) loader.loadBytes(movie);
});
loader.contentLoaderInfo.addEventListener("complete", function(e:Event):void {
    Font.registerFont(loader.contentLoaderInfo.applicationDomain.getDefinition("Letters") as Class);
});
for each (var byte:int in [)" +
                 bytes + "]) movie.writeByte(byte);\n");
    player->recalcLayout();
    // At most three steps have run, so the load has not begun. The text wants an embedded font F
    // that is not there yet, and none of its blue may be seen.
    for (int frame = 0; frame < 3; ++frame) next();
    EXPECT_EQ(cells(10, {{0xFF, 'B'}}).find('B'), std::string::npos);
    // Enough frames for step 4, the load and the registration after it. The script sets the same
    // HTML throughout, so the text must be laid out anew because of the font, although its value
    // has not changed.
    for (int frame = 0; frame < 8; ++frame) next();
    EXPECT_NE(cells(10, {{0xFF, 'B'}}).find('B'), std::string::npos);
}

// Or which its own movie brings later, also where the script sets the very same text.
TEST_F(StepsTest, ATextThatIsSetAgainLooksAsIfItsFontHadBeenThereFromTheStart) {
    // The font stands in a later frame than the one in which the scripts stop, so it can arrive
    // while the timeline rests. It is appended to each movie, which keeps its bytes at the end of
    // the file.
    const std::string font =
        "#frame +3\n#tag 48 $font 80 01 01 46 03 00 08 00 08 00 08 00 23 00 10 16 00 00 00 00 1F A0 00 1F C0 "
        "1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 42 63 00 02 00 00 00 00 58 02 58 02 58 02 00 00 "
        "00 00 00\n";
    // The first movie sets the very same text in each frame. The second sets 'A' and then 'ABc',
    // so its value changes within the frame and is back at the end.
    for (const std::string movie : {
             "#movie 8 80x60 12\ncreateTextField('t', 1, 0, 0, 80, 60); stop(); t.embedFonts = true;\n"
             "t.setNewTextFormat(new TextFormat('F', 20)); onEnterFrame = function() { t.text = 'ABc'; };\n",
             "#movie 10 80x60 12 od3\nvar t:TextField = new TextField(); stop(); t.embedFonts = true; "
             "addChild(t);\n"
             "t.setNewTextFormat(new TextFormat('F', 20));\n"
             "addEventListener('enterFrame', function(e:Event):void { t.text = 'A'; t.text = 'ABc'; });\n",
         }) {
        player.reset(new PicturePlayer(&globals));
        player->resize(80, 60);
        // Handing the bytes over in two parts lets the scripts run while the font is still
        // incomplete. The full length is given first, so the movie counts as still loading after
        // the first part.
        const odc::Bytes bytes = odc::buildMovie(movie + font).bytes;
        Movie& root = *player->openLevel(0);
        const size_t first = bytes.size() - 20;  // within the font
        root.setTotalBytes(static_cast<int32_t>(bytes.size()));
        root.pushData(bytes.data(), static_cast<uint32_t>(first));
        player->recalcLayout();
        // Frames with the font missing, in which the text is laid out and painted without it.
        for (int frame = 0; frame < 6; ++frame) next();
        const std::vector<uint32_t> before = pixels();
        // The rest starts exactly where the first part ended; then the load is reported as
        // complete.
        root.pushData(bytes.data() + first, static_cast<uint32_t>(bytes.size() - first));
        root.loadComplete(true);
        for (int frame = 0; frame < 3; ++frame) next();
        const std::vector<uint32_t> got = pixels();
        // Makes sure that the font did change the picture. Without this check, a text that ignores
        // the font in both runs would pass the comparison below.
        EXPECT_NE(got, before) << movie;
        // The measure is the same movie when all of it is there before its first frame.
        play(movie + font);
        next();
        EXPECT_EQ(got, pixels()) << movie;
    }
}

// What scrolls below its mask is kept whole until it gets a filter, which follows the mask's outline.
TEST_F(StepsTest, AShadowOnWhatHasScrolledShowsInThePictureAroundIt) {
    // The pane is masked to 20 by 20 and goes up by one pixel in steps 1 to 5, to y = -5, while
    // its cached picture is kept. At step 8 it gets a hard red shadow, 10 to the right.
    player.reset(new PicturePlayer(&globals));
    player->resize(80, 60);
    player->show(R"(#movie 10 80x60 12 od3
var group:Sprite = new Sprite(), pane:Sprite = new Sprite(), frame:Shape = new Shape(), steps:int = 0;
pane.graphics.beginFill(0xFF); pane.graphics.drawRect(0, 0, 60, 50);
frame.graphics.beginFill(0); frame.graphics.drawRect(0, 0, 20, 20);
addChild(group); group.addChild(pane); addChild(frame);
group.cacheAsBitmap = pane.cacheAsBitmap = true; pane.mask = frame;
addEventListener("enterFrame", function(e:Event):void {
    if (++steps < 6) pane.y--;
    if (steps == 8) pane.filters = [new DropShadowFilter(10, 0, 0xFF0000, 1, 0, 0)];
});
)");
    player->recalcLayout();
    // Two frames more than the eight steps need, so that the picture with the shadow has been
    // painted.
    for (int frame = 0; frame < 10; ++frame) next();
    EXPECT_EQ(at(10, 10), 0xFFu);
    // The shadow of the masked square covers 10..30, and the pane hides it up to 20, which leaves
    // red at 20..30. A shadow of the whole pane, 60 wide, would show only beyond x = 60, and this
    // place would stay empty.
    EXPECT_EQ(at(25, 10), 0xFF0000u);
}

// In the plane, and with parts in space. No edge is smoothed: how two such edges mix depends on whether a
// picture was copied between them.
TEST_F(StepsTest, GiveTheWholePicture) {
    // Each seed costs 2 passes of 60 frames. With ZINDO_GC set, to whatever value, two seeds have
    // to do: one in space and one in the plane.
    const int seeds = getenv("ZINDO_GC") ? 2 : 60, frames = 60;
    // In each frame the script makes one to three changes, since it counts from pick(3) down to 0,
    // and after about half of them it sets an object to what it is already. Errors that a change
    // throws are caught there, so the run goes on in both passes alike. The loop ends at the first
    // seed that fails, as its whole movie is printed.
    for (int seed = 1; seed <= seeds && !HasFailure(); ++seed) expectWholePictures(random(seed), frames);
}

// However a script has come there.
TEST_F(StepsTest, WhatIsTheSameLooksTheSame) {
    // Left open inside a switch over the number of the frame, so that a way can put its steps at
    // chosen frames. The objects are made once here, but only card is on the stage; the ways add
    // the others.
    const std::string start = "#movie 10 80x60 12 od3\n" + kShapes + R"(
stage.quality = 'low';
var card:Sprite = new Sprite(), panel:Sprite = new Sprite(), photo:Sprite = new Sprite(), badge:Sprite = new Sprite(), n:int;
for each (var s:Sprite in [photo, badge]) { s.graphics.beginFill(s == photo ? 0xFF0000 : 0xFF); s.graphics.drawRect(0, 0, 20, 15); }
addChild(card);
addEventListener('enterFrame', function(e:Event):void { switch (++n) { case 1: )";
    // A way does first in frame 1 and then in frame 3, with a frame painted in between, whereas
    // atOnce reaches the same state within frame 1. The two must end with the same parents, the
    // same order of children and the same properties, or the pictures would differ with good
    // reason. Setting z to 0 matters too: it puts an object in space although it does not move.
    const struct {
        std::string first, then, atOnce;
    } kWays[] = {
        // What holds something in space comes onto a turned card
        {"panel.addChild(photo); photo.rotationX = 30; card.rotationY = 20;", "card.addChild(panel);",
         "card.addChild(panel); panel.addChild(photo); card.rotationY = 20; photo.rotationX = 30;"},
        // What has stood out of the card leaves it to the rest
        {"card.addChild(photo); card.addChild(badge); card.rotationY = 20; badge.z = -9; photo.scaleY = 1.5;",
         "addChild(badge);",
         "card.addChild(photo); addChild(badge); card.rotationY = 20; badge.z = -9; photo.scaleY = 1.5;"},
        {"card.addChild(photo); card.addChild(badge); card.rotationY = 20; badge.z = -9; photo.scaleY = 1.5;",
         "card.removeChild(badge);", "card.addChild(photo); card.rotationY = 20; photo.scaleY = 1.5;"},
        // A mask that was to be seen on a card with things in space
        {"card.addChild(photo); card.addChild(badge); card.rotationY = 10; photo.z = 0;",
         "photo.mask = badge;",
         "card.addChild(photo); card.addChild(badge); photo.mask = badge; card.rotationY = 10; photo.z = 0;"},
    };
    for (const auto& way : kWays) {
        const std::string end = " } });\n";
        play(start + way.first + " break; case 3: " + way.then + end);
        // With the frame in play() this makes five, so the change of frame 3 has been painted and
        // had time to settle.
        for (int frame = 0; frame < 4; ++frame) next();
        const std::vector<uint32_t> got = pixels();
        // Here all is set in the first frame, and one more is enough.
        play(start + way.atOnce + end);
        next();
        EXPECT_EQ(got, pixels()) << way.first << way.then;
    }
}

// Where such movies once left traces.
TEST_F(StepsTest, GiveTheWholePictureInSmallMovies) {
    // The pieces of the movies below: a timeline may stand between od3 and script, the cases for
    // single frames follow, and end closes switch, function and call. The clip s is empty and on
    // no stage until a case adds or draws it. As draw() does not clear, it belongs in a case that
    // runs once.
    const std::string od3 = "#movie 10 80x60 12 od3\n" + kShapes, script = R"(
stage.quality = 'low';
var s:Sprite = new Sprite(), n:int;
function draw():void { s.graphics.beginFill(0xFF00); s.graphics.drawRect(0, 0, 10, 10); }
addEventListener('enterFrame', function(e:Event):void { switch (++n) { )",
                      end = " } });\n";
    // Each movie holds the few steps that matter, some by script and some by the timeline alone.
    // One closes the switch itself and opens switch (0) for end to close, so that its
    // BitmapData.draw() runs in each frame, outside the cases. Another moves s by 1 in a parent
    // scaled to 0.75, from 22.5 to 23.25, 24 and so on, so that its edges meet the pixels
    // differently from frame to frame.
    const std::string kMovies[] = {
        // A mask of a timeline that a script puts elsewhere among its siblings
        od3 +
            "#clip pair\n#place red - 1 16 13 clip=5\n#place blue - 3 34 13\n#place red - 6 0 24\n#end\n"
            "#place pair pair 1\n" +
            script + "case 2: pair.setChildIndex(pair.getChildAt(0), 2);" + end,
        // and one that becomes a drawing without areas, which covers nothing
        "#movie 9 80x60 12\n" + kShapes +
            "#place red - 1 0 0 clip=2\n#place blue - 2 30 20\n#frame +2\n"
            "#move 1 character=ring\n#frame\nstop();\n",
        // What a script has added comes below a mask when the timeline goes back
        od3 +
            "#clip loop\n#place red - 1 12 13 clip=2\n#frame +2\n#place blue - 6 39 9\n#end\n"
            "#place loop loop 1\n" +
            script + "case 2: draw(); loop.addChild(s);" + end,
        // What is masked in a grid leaves the place that it has without the grid
        od3 +
            "#clip loop\n#place blue - 3 31 0 clip=6\n#frame +2\n#place red - 6 32 6\n#end\n#place loop loop "
            "1\n" +
            script + "case 1: loop.scale9Grid = new Rectangle(3, 3, 10, 8); loop.scaleX = 0.5;" + end,
        // A text that was drawn wider into a bitmap keeps its size on the stage
        od3 + "#text t 1 4 10 40 20\n" + script +
            "case 1: addChild(s); t.text = 'W'; t.autoSize = 'right'; break; case 3: new BitmapData(80, "
            "60).draw(t, new Matrix(2)); draw(); break; case 4: s.scaleX = s.scaleY = 6; s.alpha = 0.3;" +
            end,
        // and its place, when it is aligned otherwise after that
        od3 + "#text t 1 30 10 40 20\n" + script +
            "case 1: t.text = 'Wolf'; t.autoSize = 'center'; break; case 3: new BitmapData(80, "
            "60).draw(t, new Matrix(2)); break; case 4: t.autoSize = 'left';" +
            end,
        // and how far it is scrolled
        od3 + "#text t 1 30 10 40 20\n" + script +
            "case 1: t.text = 'Wolf Wolf\\nWolf\\nWolf'; t.type = 'input'; t.scrollH = 21; t.scrollV = 3; "
            "break; "
            "case 3: new BitmapData(80, 60).draw(t, new Matrix(3, 0, 0, 2)); new BitmapData(80, "
            "60).draw(t);" +
            end,
        // The caret has room again when a style sheet goes
        od3 + "#text t 1 30 10 40 20\n" + script +
            "case 1: t.text = 'Wolf'; t.type = 'input'; t.autoSize = 'center'; t.border = true; t.styleSheet "
            "= "
            "new StyleSheet(); break; case 3: t.styleSheet = null; break; case 5: t.text = t.text;" +
            end,
        // The object of its variable is another one, which gets what it said from the start
        "#movie 8 80x60 12\n#tag 37 $field 68 00 06 40 00 00 C8 00 88 48 \"user.name\" 00 \"i\" 00\n"
        "#place field f 1 5 5\nuser = {name: 'Wolf'};\n#frame +2\nuser = {};\n#frame +2\nstop();\n",
        // A mask that lies on no stage, in a clip that plays
        od3 +
            "#clip part\n#place red - 1\n#end\n#clip loop\n#place part - 6\n#frame\n#end\n#class loop "
            "Loop\n" +
            "dynamic class Loop extends MovieClip {}\nvar around:Sprite = new Sprite(), loop:Loop = new "
            "Loop(), cover:Shape = new Shape();\n" +
            script +
            "case 1: draw(); addChild(s); around.addChild(loop); loop.addChild(cover); s.mask = cover; "
            "cover.graphics.beginFill(0); cover.graphics.drawRect(0, 0, 4, 9); break; case 4: case 5: loop.x "
            "+= 3;" +
            end,
        // The frame of the focus: around what was empty, and what is too small for it
        od3 + script +
            "case 1: addChild(s); stage.focus = s; break; case 3: draw(); break; case 5: s.scaleX = 0;" + end,
        // The frame of the focus in a cached clip that has faded away, in another one
        od3 + script +
            "case 1: var outer:Sprite = new Sprite(), inner:Sprite = new Sprite(); addChild(outer); "
            "outer.addChild(inner); inner.addChild(s); draw(); outer.cacheAsBitmap = inner.cacheAsBitmap = "
            "true; inner.alpha = 0; stage.focus = s; break; case 4: stage.focus = null;" +
            end,
        // A grid that comes to a cached clip in another one, whose edge it moves by a pixel
        od3 + "#clip panel\n#place red - 1 8 21\n#end\n#place panel panel 1\n" + script +
            "case 1: addChild(s); s.addChild(panel); panel.scaleX = 0.5; panel.cacheAsBitmap = true; break; "
            "case 3: s.cacheAsBitmap = true; break; case 5: panel.scale9Grid = new Rectangle(5, 5, 4, 4);" +
            end,
        // Something leaves a stretched panel with a grid: what stays is stretched otherwise in the same box
        "#movie 10 80x60 12\n" + kShapes +
            "#shape star\nfill FF00C0\nM 0 0 L 24 4 10 20 Z\n#end\n"
            "#clip panel\n#place ring - 5 0 24\n#place star - 4 4 0 rotate=30\n#place red - 1 26 25\n"
            "#frame\n#remove 5\n#end\n#place panel panel 1 17 0\n_quality = 'LOW';\n"
            "panel._width = 40; panel.scale9Grid = new zindo.geom.Rectangle(5, 5, 4, 4);\n",
        // The same, just before the panel is drawn into a bitmap
        od3 +
            "#clip panel\n#place red - 5 19 22\n#place blue - 1 8 5\n#frame +3\n#move 1 character=ring\n"
            "#frame\nstop();\n#end\n#place panel panel 1\n" +
            script +
            "case 1: panel.scaleY = 1.3; panel.scale9Grid = new Rectangle(5, 5, 4, 4); } "
            "new BitmapData(80, 60).draw(panel); switch (0) { case 1:" +
            end,
        // A cached panel with a grid moves in what is shown smaller: its sides do not jump to and fro
        od3 + script +
            "case 1: var around:Sprite = new Sprite(); addChild(around); around.addChild(s); draw(); "
            "around.scaleX = 0.75; s.x = 30; s.cacheAsBitmap = true; s.scale9Grid = new Rectangle(3, 3, 4, "
            "4); "
            "break; default: s.x++;" +
            end,
        // What is cached and below a mask on the stage scrolls on a turned card
        od3 + script +
            "case 1: var cover:Shape = new Shape(), photo:Shape = new Shape(); addChild(s); "
            "s.addChild(photo); "
            "photo.graphics.beginFill(0xFF0000); photo.graphics.drawRect(7, 0, 20, 16); s.x = 8; s.y = 16; "
            "s.rotationY = 10; photo.cacheAsBitmap = true; addChild(cover); photo.mask = cover; "
            "cover.graphics.beginFill(0); cover.graphics.drawRect(0, 5, 22, 20); break; "
            "case 4: s.scrollRect = new Rectangle(4, -3, 30, 20);" +
            end,
        // What is put together in space, below a mask on a card that turns
        od3 + "var card:Sprite = new Sprite();\n" + script +
            "case 1: var world:Sprite = new Sprite(), cover:Shape = new Shape(); addChild(world); "
            "world.addChild(s); draw(); s.scaleX = s.scaleY = 4; s.z = 10; world.z = 0; world.blendMode = "
            "'layer'; addChild(card); card.addChild(cover); cover.graphics.beginFill(0); "
            "cover.graphics.drawRect(17, 11, 22, 14); world.mask = cover; break; case 3: card.rotationY = "
            "30;" +
            end,
    };
    // The last numbered case is 5, so eight frames after the one in play() paint each step and a
    // few frames beyond it, and bring short timelines back to their start. A movie that fails does
    // not keep the others from being tried.
    for (const std::string& movie : kMovies) expectWholePictures(movie, 8);
}

}  // namespace
