// How the stage lies in the window, and which parts of it are painted again.
#include <algorithm>
#include <cstdlib>
#include <random>

#include "display/display_list.h"
#include "display/drawing/draw_context.h"
#include "display/graphics.h"
#include "display/placement_record.h"
#include "player/calls/api.h"
#include "player/core/rendering.h"
#include "player/movie/character.h"
#include "tests/display/drawing/picture_test.h"

namespace {

// --- Layout

using enum StageMode::Scale;
using enum StageMode::Alignment;

// A row of the table further down: a window, the way the stage is fitted into it, and the place
// where the stage must then be found.
struct Layout {
    StageMode mode;
    int32_t width, height;
    // The order is xmin, xmax, ymin, ymax in pixels of the window, with the upper ends left out:
    // {60, 140, 0, 60} is 80 wide and 60 high.
    Rect stage;  // where the 80 by 60 pixels of the stage are, cut to the window
};

class StageLayout : public PictureTest, public testing::WithParamInterface<Layout> {};

// A red box fills the whole stage, so the rectangle around all red pixels is where the stage lies.
// It must be the same one with and without smoothed edges.
TEST_P(StageLayout, placesTheStage) {
    const Layout& layout = GetParam();
    for (const char* quality : {"HIGH", "LOW"}) {
        show("#movie 8 80x60 12\n#box all 80 60 FF0000\n#place all - 1\n", layout.width, layout.height,
             layout.mode);
        player->setQuality(quality);
        paint();
        Rect red;
        for (int y = 0; y < layout.height; ++y) {
            for (int x = 0; x < layout.width; ++x) {
                // Each red pixel widens the rectangle by its own unit square. A pixel of a mixed
                // colour does not count, so a stage whose edge falls between two pixels comes out
                // too small and fails.
                if (at(x, y) == 0xFF0000) red.unionWith({x, x + 1, y, y + 1}, &red);
            }
        }
        EXPECT_EQ(red.xmin, layout.stage.xmin) << quality;
        EXPECT_EQ(red.xmax, layout.stage.xmax) << quality;
        EXPECT_EQ(red.ymin, layout.stage.ymin) << quality;
        EXPECT_EQ(red.ymax, layout.stage.ymax) << quality;
    }
}

// In 200 by 120, kShowAll takes the smaller of the factors 2.5 and 2, which gives 160 by 120 and
// leaves 40 columns for the alignment to place. With left and right both set, left wins. In 160 by
// 60, kNoBorder takes the larger factor, 2, so the stage is 120 high and the window cuts it to 60.
// kExactFit scales each axis by itself, here by 0.5 and 2. kNoScale in 200 by 100 leaves 120 and
// 40 over, halved to 60 and 20 when centred.
INSTANTIATE_TEST_SUITE_P(
    Display, StageLayout,
    testing::Values(Layout{{kShowAll}, 80, 60, {0, 80, 0, 60}},                            //
                    Layout{{kShowAll}, 200, 60, {60, 140, 0, 60}},                         //
                    Layout{{kShowAll, kLeft}, 200, 120, {0, 160, 0, 120}},                 //
                    Layout{{kShowAll, kRight}, 200, 120, {40, 200, 0, 120}},               //
                    Layout{{kShowAll, kLeft | kRight}, 200, 120, {0, 160, 0, 120}},        //
                    Layout{{kShowAll, kTop}, 160, 200, {0, 160, 0, 120}},                  //
                    Layout{{kShowAll, kBottom}, 160, 200, {0, 160, 80, 200}},              //
                    Layout{{kNoBorder}, 160, 60, {0, 160, 0, 60}},                         //
                    Layout{{kExactFit}, 40, 120, {0, 40, 0, 120}},                         //
                    Layout{{kNoScale}, 200, 100, {60, 140, 20, 80}},                       //
                    Layout{{kNoScale, kLeft | kTop}, 200, 100, {0, 80, 0, 60}},            //
                    Layout{{kNoScale, kRight | kBottom}, 200, 100, {120, 200, 40, 100}}),  //
    [](const auto& info) { return "n" + std::to_string(info.index); });

// Working out the layout again must not mark anything for painting when its result is the same,
// nor when the layout is locked.
TEST_F(PictureTest, anUnchangedLayoutPaintsNothing) {
    show("#movie 8 80x60 12\n#box all 80 60 FF0000\n#place all - 1\n");
    player->recalcLayout();
    paint();
    EXPECT_TRUE(player->shown.empty());
    player->displayList.layoutLocked = true;
    // Half the size of the stage: without the lock this window would ask for another scale and so
    // for a new picture.
    player->window = {0, 40, 0, 30};
    player->recalcLayout();
    paint();
    EXPECT_TRUE(player->shown.empty());
}

// --- Repainting

class Repainting : public PictureTest {
  protected:
    // Row by row from the surface that is presented. The result is a copy, so it outlasts the next
    // painting and can be compared with it.
    std::vector<uint32_t> pixels() const {
        std::vector<uint32_t> all;
        const RasterTarget& s = *player->rendering.presentationSurface;
        for (int y = 0; y < s.height(); ++y)
            for (int x = 0; x < s.width(); ++x) all.push_back(at(x, y));
        return all;
    }
    // The colour of a gradient depends by one step on where its painting begins.
    static bool looksSame(uint32_t a, uint32_t b) {
        // Goes through the three colour bytes and leaves the top byte out. A byte may differ by up
        // to 3: 0x3060E0 and 0x3363DD look the same, 0x3060E0 and 0x3460E0 do not.
        for (int shift = 0; shift < 24; shift += 8) {
            if (std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 3) return false;
        }
        return true;
    }
    // The picture as it is, and as it is when everything is painted anew.
    void expectComplete(const std::string& where) {
        // The order matters: the picture made of partial paintings is copied first, as the full
        // painting below goes over the same surface.
        const std::vector<uint32_t> partial = pixels();
        // Kept bitmaps go as well. Otherwise the full painting could copy an outdated one, and
        // both pictures would agree on the same mistake.
        player->displayList.freeAllRenderCaches();
        player->displayList.invalidateAll();
        paint();
        EXPECT_TRUE(std::ranges::equal(partial, pixels(), looksSame)) << where;
    }
    // Turned and scaled by chance, the object moves, and `last` of all so far.
    template <class Pick>
    void expectCompleteOnTheMove(DisplayObject& object, Pick pick, Point last, int round) {
        // A reference, so what is changed here changes the object itself. Nothing is painted for
        // it until invalidate is called, which therefore follows each change.
        Matrix& m = object.matrix;
        if (pick(0, 1)) {
            // From -1.5 to 1.5 in hundredths for each of the four parts, so the object may also be
            // mirrored, slanted or pressed almost flat.
            auto factor = [&] { return pick(-150, 150) / 100.0; };
            m.set(factor(), factor(), factor(), factor(), m.tx, m.ty, m.isFloat);
        }
        object.invalidate();
        paint();
        // In twentieths of a pixel: 15 pixels to the right, 15 down, then `last`. The steps add
        // up, so with {-600, -600} the object ends 15 pixels left of and above its start. Each
        // step has to clear the old place as well as fill the new one.
        for (const Point by : {Point{300, 0}, {0, 300}, last}) {
            m.tx += by.x;
            m.ty += by.y;
            object.invalidate();
            paint();
            expectComplete(std::to_string(round));
        }
    }
};

// Five boxes of 20 by 20, one in the middle and four near the corners. Frame 1 changes nothing,
// frame 2 moves the middle one by 4 pixels, frame 3 moves all five, and frame 4 takes the middle
// one away. The test that follows relies on these numbers.
constexpr char kMoving[] = R"(#movie 8 400x300 12
#box spot 20 20 FF0000
#place spot - 1 0 0
#place spot - 2 100 100
#place spot - 3 360 0
#place spot - 4 0 260
#place spot - 5 360 260
#frame +1
#frame +1
#move 2 x=104
#frame +1
#move 1 x=2
#move 2 x=108
#move 3 x=358
#move 4 x=2
#move 5 x=358
#frame +1
#remove 2
)";

TEST_F(Repainting, onlyWhatChanged) {
    show(kMoving, 400, 300);
    // The first painting covers the whole stage in one rectangle. `shown` holds what the latest
    // painting brought to the window, so it is empty after one that had nothing to do.
    EXPECT_EQ(player->shown, (std::vector<Rect>{{0, 400, 0, 300}}));
    paint();
    EXPECT_TRUE(player->shown.empty());
    goTo(1);
    EXPECT_TRUE(player->shown.empty());

    goTo(2);
    ASSERT_EQ(player->shown.size(), 1u);
    // The box went from 100..120 to 104..124, and one rectangle has to hold both places. The next
    // two checks allow it at most 4 pixels more on each side.
    const Rect moved{100, 124, 100, 120};
    EXPECT_TRUE(player->shown[0].contains(moved));
    EXPECT_TRUE(Rect({96, 128, 96, 124}).contains(player->shown[0]));

    // Four rectangles at most: the two that lie nearest to each other share one.
    goTo(3);
    EXPECT_LE(player->shown.size(), 4u);
    // Parts that overlap are counted twice, which only makes the check stricter. Joining boxes
    // from opposite corners would cover nearly the whole stage and go over half of its 120000
    // pixels.
    int32_t area = 0;
    for (const Rect& r : player->shown) area += r.width() * r.height();
    EXPECT_LT(area, 400 * 300 / 2);
    expectComplete("five at once");

    goTo(4);
    ASSERT_EQ(player->shown.size(), 1u);
    // Only the old place is left to clear: the box stood at 108 since frame 3.
    EXPECT_TRUE(player->shown[0].contains({108, 128, 100, 120}));
    EXPECT_LT(player->shown[0].width(), 30);
}

TEST_F(Repainting, linesOfAStretchedShapeReachBeyondItsBounds) {
    for (const char* version : {"7", "8"}) {
        show(std::string("#movie ") + version + R"( 120x60 12
#shape bar tag=32
line 4 FF0000
M 0 0 L 10 0
#end
#place bar - 1 30 20 scale=5,1
#frame
#move 1 y=45
)",
             120, 60);
        // Proves that the line is thicker than that: y=25 lies 5 pixels from its middle and is
        // red. Moving the bar must then clear the full thickness, not just the stretched bounds.
        EXPECT_EQ(at(50, 25), 0xFF0000u) << version;
        goTo(1);
        expectComplete(version);
    }
}

// Lines may grow with the width or the height of what they are in. A turn changes neither.
TEST_F(Repainting, linesThatFollowOneAxisStayWideWhenTurned) {
    for (const char* axis : {"x", "y"}) {
        for (const char* turn : {"", "rotate=45", "rotate=90", "rotate=135", "scale=-1,1", "scale=1,-1"}) {
            show(std::string("#movie 8 100x100 12\n#shape bar tag=83\nline 6 FF0000 cap=none scale=") + axis +
                     "\nM -20 0 L 20 0\n#end\n#place bar - 1 50 50 " + turn + "\n",
                 100, 100);
            // Blue is 255 in the white ground and 0 in the red line, so each pixel adds the share
            // of it that the line covers, and a half covered one adds about 0.5. The sum is the
            // area of the bar in any position: 40 long times 6 thick is 240.
            double area = 0;
            for (const uint32_t pixel : pixels()) area += (255 - (pixel & 255)) / 255.0;
            EXPECT_NEAR(area, 40 * 6, 15) << axis << turn;
        }
    }
}

// A hairline takes the row of pixels below its place, where something else may move.
TEST_F(Repainting, keepsHairlines) {
    // The lower edge of the frame is at y=30 and the spot starts at y=31, right under the row that
    // the hairline takes. It then sinks 5 pixels in 20 frames, so most of its places lie between
    // whole pixels and the edge of the repainted part keeps falling differently beside the line.
    for (const char* version : {"7", "8", "9"}) {
        show(std::string("#movie ") + version + R"( 120x60 12
#shape frame
line 0 FF0000
M 10 10 L 110 10 110 30 10 30 Z
#end
#box spot 10 10 0000FF
#place frame - 1
#place spot - 2 50 31
#move 2 y=36 over=20
#frame +21
)",
             120, 60);
        for (int frame = 1; frame < 21; ++frame) {
            goTo(frame);
            expectComplete(std::string("version ") + version + ", frame " + std::to_string(frame));
        }
    }
}

// The cells of a 9-slice grid are rounded by themselves, which shows where pixels are not divided.
TEST_F(Repainting, keepsTheRimOfAGridAtLowQuality) {
    // A stage of 100 in a window of 144 is scaled by 1.44, so the edges of the cells seldom fall
    // on whole pixels.
    show(
        "#movie 9 100x100 12\n#clip panel\n#end\n#box spot 10 10 0000FF\n#place panel - 1\n#place spot - 2 0 "
        "90\n",
        144, 144);
    player->setQuality("LOW");
    DisplayObject &panel = *player->child(1), &spot = *player->child(2);
    Graphics& drawing = Graphics::of(panel);
    drawing.beginFill(SolidPaint(0xFF0000, 100));
    // A square of 60 pixels, as 20 units make one. The grid set below leaves borders of 10 pixels
    // at the left and top and of 20 at the right and bottom.
    for (Point corner : {Point{0, 0}, {1200, 0}, {1200, 1200}, {0, 1200}, {0, 0}}) drawing.lineTo(corner);
    panel.setScale9Grid({200, 800, 200, 800});
    // Steps of 7 units are about half a pixel of the window (7 / 20 * 1.44 = 0.504), so the rim
    // meets many different fractions.
    for (int32_t place = 0; place < 300; place += 7) {
        panel.matrix.ty = place;
        panel.invalidate();
        paint();
        // The spot touches the lower rim at 1200 and lies 1.5 pixels of the stage below it at
        // 1230. The panel stays still here, so its rim is painted again only as far as the area of
        // the spot reaches into it.
        for (int32_t below = 1200; below < 1240; below += 10) {
            spot.matrix.ty = place + below;
            spot.invalidate();
            paint();
            expectComplete(std::to_string(place) + ", " + std::to_string(below));
        }
    }
}

// Pictures that scripts change. Each test builds its objects in frame 0, changes them in later
// frames and reads single pixels of row 5 to see what was painted.
class ScriptedRepainting : public Repainting {
  protected:
    // With a function that makes a red rectangle.
    void play(const std::string& script) {
        // The function box stands before the script of the test and belongs to the same frame. It
        // makes a Sprite unless another class is given, always 10 high with its corner at 0, 0.
        show(R"(#movie 10 200x40 12 od3
function box(width:int, kind:Class = null):* {
  var made:* = kind ? new kind() : new Sprite();
  made.graphics.beginFill(0xFF0000);
  made.graphics.drawRect(0, 0, width, 10);
  return made;
}
)" + script,
             200, 40);
    }
    // Going to the frame queues its scripts, they run next, and only then is there something new
    // to paint. Painted earlier, the picture would miss what the scripts did.
    void enter(int32_t frame) {
        player->rootMovie->gotoFrame(frame);
        api_calls::executeQueued(*player);
        paint();
    }
    // Row 5 is the middle of the boxes, away from their upper and lower edges. Exactly red is
    // asked for, so x should not lie on an edge either.
    bool isRed(int x) const { return at(x, 5) == 0xFF0000; }
};

// States that do not show decide, too, how a button is stretched.
TEST_F(ScriptedRepainting, followsTheHiddenStatesOfAButtonWithAGrid) {
    play(R"(
var up:Shape = box(20, Shape), button:SimpleButton = new SimpleButton(up, up, up, up);
button.scale9Grid = new Rectangle(5, 3, 10, 4);
button.scaleX = 2;
addChild(button);
#frame
button.overState = box(60, Shape);
stop();
)");
    // At first all states are 20 wide, so the button ends at 40. With a hidden state of 60 the
    // button measures 120 when doubled. The grid keeps 5 at the left and 45 at the right, its
    // middle grows from 10 to 70, and the visible shape now ends at 80, beyond x=60.
    EXPECT_FALSE(isRed(60));
    enter(1);
    EXPECT_TRUE(isRed(60));
}

TEST_F(ScriptedRepainting, leavesAButtonAloneThatGetsTheStateItHas) {
    play(R"(
var up:Sprite = box(20), button:SimpleButton = new SimpleButton(up, up, up, up);
addChild(button);
#frame
button.upState = up;
#frame
button.upState = box(30);
stop();
)");
    enter(1);
    // Setting the state that is already there must cost no painting at all. Frame 2 is the
    // counterpart: another shape has to appear, and x=25 lies beyond the old width of 20 but
    // within the new one of 30.
    EXPECT_TRUE(player->shown.empty());
    enter(2);
    EXPECT_TRUE(isRed(25));
}

// On no stage it stands at the corner of this one, and its picture is not kept up to date.
TEST_F(ScriptedRepainting, followsAMaskThatLeavesTheStage) {
    play(R"(
var masked:Sprite = box(100), around:Sprite = new Sprite(), hole:Sprite = box(20);
around.x = 40;
addChild(masked);
addChild(around).addChild(hole);
masked.mask = hole;
masked.cacheAsBitmap = hole.cacheAsBitmap = true;
#frame
around.removeChild(hole);
stop();
)");
    // The hole stands at 40 because of what it is in, and opens 40..60. Taken out of there it
    // keeps its own x of 0 and opens 0..20, so the two checks swap.
    EXPECT_TRUE(isRed(50) && !isRed(10));
    enter(1);
    EXPECT_TRUE(isRed(10) && !isRed(50));
}

// A script's picture of a mask leaves marks on what it masks, in another panel here.
TEST_F(ScriptedRepainting, followsWhatIsMaskedAfterAPictureOfItsMask) {
    play(R"(
var row:Sprite = new Sprite(), panel:Sprite = new Sprite(), photo:Sprite = box(20), around:Sprite = new Sprite();
addChild(row).addChild(panel).addChild(photo);
row.addChild(around).addChild(photo.mask = box(100));
#frame
new BitmapData(50, 50).draw(around);
#frame
photo.x = 40;
stop();
)");
    // Both frames are entered one after the other, so that the picture is taken and the window
    // painted before the photo moves. Its mask is 100 wide, so the photo at 40..60 must show in
    // full and its old place be cleared.
    enter(1);
    enter(2);
    EXPECT_TRUE(isRed(50) && !isRed(10));
}

// On no stage a mask moves with all that lies around it.
TEST_F(ScriptedRepainting, followsAMaskOnNoStageAfterPicturesOfMasks) {
    play(R"(
var sheet:Sprite = new Sprite(), row:Sprite = new Sprite(), photo:Sprite = box(100), hole:Sprite = box(20);
addChild(photo).mask = hole;
sheet.addChild(row).addChild(hole);
row.mask = addChild(box(100));
#frame
new BitmapData(50, 50).draw(row.mask);
#frame
sheet.x = 40;
new BitmapData(50, 50).draw(hole);
stop();
)");
    // The hole opens 0..20 of the photo at first. Frame 2 moves the outermost sprite around it by
    // 40, so 40..60 must open, though neither that sprite nor the hole is on the stage and each
    // frame also draws a mask into a bitmap.
    enter(1);
    enter(2);
    EXPECT_TRUE(isRed(50) && !isRed(10));
}

// They are drawn in its plane, and the parts of the window say nothing there.
TEST_F(ScriptedRepainting, keepsTextsThatMaskWhatStandsInSpace) {
    play(R"(
#tag 48 $font 80 01 01 46 03 00 08 00 08 00 08 00 23 00 10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 42 63 00 02 00 00 00 00 58 02 58 02 58 02 00 00 00 00 00
var spot:Shape = box(10, Shape), masked:Sprite = box(100), text:TextField = new TextField();
addChild(spot);
text.width = 100;
text.text = "A";
addChild(masked).mask = masked.addChild(text);
masked.z = 1;
#frame
text.embedFonts = true;
text.multiline = true;
text.setNewTextFormat(new TextFormat("F", 10));
text.text = "AAAA\nAAAA\nAAAA\nAAAA\nAAAA\nAAAA\nAAAA\nAAAA";
masked.graphics.drawRect(0, 10, 100, 90);
masked.rotationX = -60;
#frame
spot.y = 30;
stop();
)");
    EXPECT_TRUE(isRed(90)) << "all of a text in a font of the device is open";
    // Frame 1 changes the text to eight lines of an embedded font and tilts what it masks. Frame 2
    // then moves only the small spot, so just a part of the window is painted while the tilted
    // area and its mask stay as they are.
    enter(1);
    enter(2);
    expectComplete("lines of letters");
}

TEST_F(Repainting, whatIsHiddenCostsNothing) {
    show(kMoving, 400, 300);
    DisplayObject& spot = *player->child(2);
    spot.flags &= ~DisplayObject::kVisible;
    // The first painting after hiding still has one rectangle, where the box has to vanish. The
    // second call finds it hidden before and after, so there is nothing to paint.
    spot.invalidate();
    paint();
    EXPECT_EQ(player->shown.size(), 1u);
    EXPECT_EQ(at(110, 110), 0xFFFFFFu);
    spot.invalidate();
    paint();
    EXPECT_TRUE(player->shown.empty());
}

// Smoothed borders may reach a little beyond the bounds that are known.
TEST_F(Repainting, keepsTheTipsOfDrawings) {
    show(
        "#movie 8 80x60 12\n#clip leaf\n#end\n#box spot 4 4 0000FF\n#place leaf - 1 4 12\n#place spot - 2\n");
    Graphics& drawing = Graphics::of(*player->child(1));
    drawing.beginFill(SolidPaint(0xFF0000, 60));
    // Two curves between 0, 0 and 600, 600 make a leaf with a sharp tip at each end. On the stage
    // the lower tip is at 34, 42. Its fill is translucent, so painting a spot twice without
    // clearing it would show.
    drawing.curveTo({600, 0}, {600, 600});
    drawing.curveTo({0, 600}, {0, 0});
    DisplayObject& spot = *player->child(2);
    spot.matrix.ty = 800;
    // The left edge of the spot goes from 38 to 36, at the height of the tip, and so stops 2
    // pixels beside it.
    for (int32_t x = 760; x > 700; x -= 20) {
        spot.matrix.tx = x;
        spot.invalidate();
        paint();
        expectComplete(std::to_string(x));
    }
}

TEST_F(Repainting, showsLinesThatAWiderWindowUncovers) {
    // The window first ends at x=80: one piece of the line crosses that edge, and the last one,
    // from 300 to 390, lies wholly beyond it. Pieces left out of the small picture must come back
    // when the window grows.
    const std::string road = "#shape road\nline 4 FF0000\nM 10 30 L 60 30 300 30 390 30\n#end\n";
    show("#movie 8 80x60 12\n" + road + "#place road - 1\n", 80, 60,
         {StageMode::kNoScale, StageMode::kLeft | StageMode::kTop});
    player->resize(400, 60);
    paint();
    EXPECT_EQ(at(350, 30), 0xFF0000u);
    expectComplete("");
}

// Where a curve turns back sharply, its line runs on into a tip.
TEST_F(Repainting, keepsTheTipsOfLinesThatTurnBack) {
    const std::string hook = "line 3 FF0000\nM 0 1 L 12 6 Q 26 8 2 5\n";
    // What is drawn, without its closing line, and what is added to the placement of it.
    struct Case {
        std::string curve, place;
    };
    // The same hook as two kinds of shape, a curve pressed flat, a thin mitred corner, and a morph
    // whose end is the hook 10 pixels further right. In the mitred one the sides rise 1 on 20, so
    // the tip is about 20 times as long as half the line is wide. That is below the limit of 30,
    // so it is not cut, and it reaches 0.5 pixel beyond the corner.
    const Case cases[] = {
        {"#shape bent tag=22\n" + hook, ""},
        {"#shape bent tag=83\n" + hook, ""},
        {"#shape bent tag=83\nline 10 FF0000\nM 0 0 Q 10 15 4 30\n", "scale=2,0.1"},
        {"#shape bent tag=83\nline 0.05 FF0000 join=miter miter=30\nM 0 0 L 20 1 0 2\n", ""},
        {"#morph bent\n" + hook + "#to\nM 10 1 L 22 6 Q 36 8 12 5\n", "ratio=32768"},
    };
    for (const char* version : {"7", "8", "10"}) {
        for (const Case& c : cases) {
            show(std::string("#movie ") + version + " 120x90 12\n" + c.curve +
                     "#end\n#place bent - 1 40 30 " + c.place +
                     "\n#frame\n#move 1 y=60\n#frame\n#move 1 x=80\n",
                 120, 90);
            // Frame 1 moves the shape down by 30 and frame 2 to the right by 40. A tip outside the
            // area that is cleared would stay behind at the old place.
            for (int frame = 1; frame < 3; ++frame) {
                goTo(frame);
                expectComplete(std::string(version) + "\n" + c.curve);
            }
        }
    }
}

TEST_F(Repainting, keepsAllOfDrawnLines) {
    // Sizes are in twentieths of a pixel, so the drawings span 1, 5 or 50 pixels.
    constexpr int kSizes[] = {20, 100, 1000}, kLimits[] = {0x100, 0x300, 0x2000};
    // The seed is fixed so that a failing round can be run again. The generator gives the same
    // numbers everywhere, but the distribution may differ between standard libraries, so a round
    // names the same drawing only with the same library. One more call of pick changes everything
    // after it.
    std::mt19937 random(11);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 300; ++round) {
        show(std::string("#movie ") + (pick(0, 2) ? "9" : "7") +
                 " 160x160 12\n#clip leaf\n#end\n#place leaf - 1 80 80\n",
             160, 160);
        player->setQuality(pick(0, 3) ? "HIGH" : "LOW");
        DisplayObject& leaf = *player->child(1);
        Graphics& drawing = Graphics::of(leaf);
        const int cap = pick(0, 2), joint = pick(0, 2), scaling = pick(0, 3);
        // Scaling takes bits 1 and 2, the joint bits 4 and 5, and the cap is written twice, from
        // bit 6 and from bit 8, for both ends of the line. Scaling 3, joint 2 and cap 1 give 6 +
        // 32 + 64 + 256 = 0x166. A width of 0 is drawn too.
        drawing.lineStyle(pick(0, 40), 0xFF0000, 100,
                          static_cast<uint16_t>(scaling << 1 | joint << 4 | cap << 6 | cap << 8),
                          kLimits[pick(0, 2)]);
        const int size = kSizes[pick(0, 2)], noise = size / 20;
        auto point = [&] { return Point{pick(-size / 2, size / 2), pick(-size / 2, size / 2)}; };
        Point at = point();
        drawing.moveTo(at);
        for (int i = pick(1, 3); i > 0; --i) {
            const Point control = point();
            // How far the line comes back from the control point to where it started, in percent.
            // From 100 with the control at 200 and back = 75 it ends at 200 - 75 = 125, give or
            // take the noise. Such near reversals make the long, narrow tips that are hard to
            // bound.
            const int back = pick(0, 100);
            at = {control.x + (at.x - control.x) * back / 100 + pick(-noise, noise),
                  control.y + (at.y - control.y) * back / 100 + pick(-noise, noise)};
            if (pick(0, 3)) {
                drawing.curveTo(control, at);
            } else {
                drawing.lineTo(at);
            }
        }
        expectCompleteOnTheMove(leaf, pick, {-600, -600}, round);
    }
}

// Flat ones, too, at every quality, and what they mask.
TEST_F(Repainting, keepsAllOfDrawnAreas) {
    // From a fifth of a pixel to 80 pixels. Width and height are chosen apart, so an area can be
    // 80 long and a fifth of a pixel high.
    constexpr int kSizes[] = {4, 40, 400, 1600};
    constexpr const char* kQualities[] = {"LOW", "MEDIUM", "HIGH"};
    std::mt19937 random(12);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 300; ++round) {
        show(std::string("#movie ") + (pick(0, 1) ? "9" : "7") +
                 " 160x160 12\n#clip leaf\n#end\n#box ground 160 160 0000FF\n#place ground - 1\n#place leaf "
                 "- 2 "
                 "80 80\n",
             160, 160);
        player->setQuality(kQualities[pick(0, 2)]);
        DisplayObject& leaf = *player->child(2);
        // In about a quarter of the rounds the leaf is not painted itself but cuts the blue
        // ground, so its moves must repaint the ground.
        if (pick(0, 3) == 0) player->child(1)->setMask(&leaf);
        Graphics& drawing = Graphics::of(leaf);
        const int width = kSizes[pick(0, 3)], height = kSizes[pick(0, 3)];
        auto point = [&] { return Point{pick(-width / 2, width / 2), pick(-height / 2, height / 2)}; };
        drawing.beginFill(SolidPaint(0xFF0000, 100));
        drawing.moveTo(point());
        for (int i = pick(2, 6); i > 0; --i) {
            // Taken before the call, because the order in which arguments are worked out is not
            // fixed, and the two points could change places.
            const Point control = point();
            drawing.curveTo(control, point());
        }
        drawing.endFill();
        // -630 and -610 are 31.5 and 30.5 pixels, so the last move also shifts the drawing by half
        // a pixel against the grid.
        expectCompleteOnTheMove(leaf, pick, {-630, -610}, round);
    }
}

// Two boxes and a star; what follows ends the clip that holds a pair of them.
const std::string kPieces = R"(#movie 8 120x90 12
#box red 30 30 E04030
#box blue 30 30 3060E0
#shape star
fill linear 0 0 40 0 FFE000 FF400080
line 1.5 203040
M 20 0 L 25 15 40 15 28 25 32 40 20 30 8 40 12 25 0 15 15 15 Z
#end
#clip pair
#place red - 1
#place star - 2 10 10
)";

// Partial pictures never differ from whole ones, whatever the timeline does.
TEST_F(Repainting, leavesNoTraces) {
    // The first lines end the pair, which thereby gets a timeline of its own. Of the main one,
    // frame 6 takes away the blue box, frame 13 the pair that masks depths up to 4, and frame 14
    // puts a star there as the mask.
    show(kPieces + R"(#frame +2
#move 2 x=20 rotate=40
#end
#place blue - 1 5 5
#place pair - 2 40 20 clip=4
#place star - 3 45 22
#place red - 4 60 30 alpha=0.5
#place star - 9 70 40 blend=multiply
#move 2 x=50 rotate=90 over=12
#move 3 scale=1.7 rotate=-33 over=12
#move 9 x=10 y=5 over=12
#move 4 alpha=1 over=5
#frame +6
#remove 1
#frame +7
#remove 2
#frame +1
#place star - 2 40 20 clip=4
)",
         230, 170);
    for (int frame = 1; frame < 15; ++frame) {
        player->rootMovie->gotoFrame(frame);
        // gotoFrame moves only the main timeline here, so clips with more than one frame are
        // stepped by hand. The pair thus changes inside while it serves as a mask.
        for (DisplayObject* o = player->rootMovie->displayObject->firstChild; o; o = o->nextSibling) {
            if (o->hasOwnTimeline() && o->timeline->frameCount > 1) o->timeline->step();
        }
        paint();
        expectComplete("frame " + std::to_string(frame));
    }
    // The jumps cross the removals in both directions: 14 to 3 brings back the box and the first
    // mask, 0 to 14 drops them again in one go.
    for (int frame : {13, 14, 3, 9, 8, 0, 14, 6, 5}) {
        goTo(frame);
        expectComplete("back and forth to frame " + std::to_string(frame));
    }
}

// A picture that is copied parts the shapes around it, wherever it is itself.
TEST_F(Repainting, edgesMeetAlikeBesideAPicture) {
    // The red box is only 3 pixels wide at this scale and crosses the picture by 3 and 2.5 pixels
    // a frame. Each step repaints a small part, whose borders cut through the smoothed edges of
    // the stars beside the cached pair.
    show(kPieces + R"(#end
#place star - 1 5.3 5.1 scale=1.5
#place pair - 2 80 50 cache=1
#place star - 3 9.7 8.4 scale=1.5 rotate=3
#place red - 4 0 0 scale=0.1
#move 4 x=60 y=50 over=20
#frame +20
)",
         120, 90);
    for (int frame = 1; frame < 20; ++frame) {
        goTo(frame);
        expectComplete(std::to_string(frame));
    }
}

// A mask covers up to the first that lies too high, also what a script has put behind that one.
TEST_F(Repainting, followsWhatComesUnderAMask) {
    for (bool byTimeline : {true, false}) {
        show(kPieces + R"(#end
#place red - 1 0 0 clip=2
#place red - 2 10 10
#place star - 3 60 40
#place blue - 4 20 20
)",
             120, 90);
        DisplayObject& root = *player->rootMovie->displayObject;
        root.addChildAt(player->child(4), 3);
        paint();
        // The blue box covers 20..50 and the mask only 0..30, so this pixel is blue just as long
        // as the star parts the box from the mask.
        EXPECT_EQ(at(45, 45), 0x3060E0u);
        // Both ways of removing the star must repaint the blue box, which did not change itself
        // but now falls under the mask.
        if (byTimeline) {
            root.removeChildAtDepth(3);
        } else {
            root.removeChild(player->child(3), false);
        }
        paint();
        EXPECT_EQ(at(45, 45), 0xFFFFFFu);
        expectComplete(byTimeline ? "by the timeline" : "by a script");
    }
}

// It lies as if it stood at the stage's corner.
TEST_F(Repainting, followsAMaskThatIsOnNoStage) {
    show(kPieces + "#end\n#place blue - 1 0 0 scale=3\n#place pair - 2 40 20\n", 120, 90);
    // The objects are looked up while the mask is still on the stage. The references go on being
    // used after it is taken off, so the removal must not destroy it.
    DisplayObject &masked = *player->child(1), &mask = *player->child(2), &inner = *mask.firstChild;
    player->rootMovie->displayObject->removeChild(&mask, false);
    masked.setMask(&mask);
    paint();
    // The red box in the mask covers 40..70 from y=20 on, so 45 is open and 38 is not.
    EXPECT_EQ(at(45, 21), 0x3060E0u);
    EXPECT_EQ(at(38, 21), 0xFFFFFFu);
    for (int step = 0; step < 6; ++step) {
        // Even steps move the mask, odd ones the box in it, by 10 pixels each. After six steps the
        // box has gone 60 to the left, and x=45 is closed.
        DisplayObject& moved = step % 2 ? inner : mask;
        moved.matrix.tx -= 200;
        moved.invalidate();
        paint();
        expectComplete(std::to_string(step));
    }
    EXPECT_EQ(at(45, 21), 0xFFFFFFu);

    masked.setMask(&inner);  // what it is in still moves it
    paint();
    for (int step = 0; step < 8; ++step) {
        // The bits of the step choose who moves: 1 the star beside the mask, 2 the clip around
        // both, 4 the mask itself. Step 5 moves the star and the mask, step 0 nothing, so all
        // eight combinations occur.
        DisplayObject* const changes[] = {inner.nextSibling, &mask, &inner};
        for (int i = 0; i < 3; ++i) {
            if (!(step >> i & 1)) continue;
            changes[i]->matrix.tx += 200;
            changes[i]->invalidate();
        }
        paint();
        expectComplete("inside, " + std::to_string(step));
    }
}

// The same for what scripts do: masks that come, move, lose what is in them or hide, above all.
TEST_F(Repainting, leavesNoTracesOfScripts) {
    isDrawnOnCard = false;  // it would paint what this test must find unpainted
    constexpr int kRuns = 8, kSteps = 200;
    constexpr size_t kMostObjects = 40;
    // Each run is seeded with its own number, so it can be repeated alone. The first failure ends
    // everything, as later pictures would only repeat it.
    for (int run = 0; run < kRuns && !HasFailure(); ++run) {
        std::mt19937 random(run);
        // From 0 to n - 1, so n must not be 0. The remainder is used instead of a distribution,
        // which keeps the sequence the same with every standard library.
        auto pick = [&](size_t n) { return static_cast<int>(random() % n); };
        show(kPieces + R"(#end
#clip nest
#place pair - 1 5 5
#place blue - 2 20 0
#end
#place pair - 2 40 20
#place nest - 3 45 22
#place star - 9 70 40
)",
             120, 90);
        DisplayList& list = player->displayList;
        DisplayObject& root = *player->rootMovie->displayObject;
        // One random change. Cases that return leave it to the called function to mark what must
        // be painted, and the comparison afterwards shows whether it did. Cases that break have
        // only changed the object, and share the invalidate at the end.
        auto change = [&](const std::vector<DisplayObject*>& all) {
            DisplayObject& object = *all[pick(all.size())];
            DisplayObject* other = all[pick(all.size())];
            switch (pick(11)) {
                case 0: {
                    PlacementRecord record;
                    record.character = player->rootMovie->dictionary.find(1 + pick(5));
                    record.depth = 1 + pick(20);
                    record.matrix.tx = pick(1600);
                    record.matrix.ty = pick(1000);
                    record.flags = PlacementRecord::kClipDepth;
                    // In one of four placements the object becomes a mask for up to 7 depths above
                    // its own: depth 5 and a pick of 3 reach to 8.
                    if (!pick(4)) record.clipDepth = record.depth + pick(8);
                    // Keeps the tree from growing without end. It is checked before placing, and a
                    // nest brings five objects at once, so 39 may become 44.
                    if (all.size() < kMostObjects)
                        list.placeCharacter(object.isClip() ? &object : &root, record);
                    return;
                }
                case 1:
                    if (&object != &root) object.parent->removeChildAtDepth(object.depth);
                    return;
                case 2:
                    if (&object != &root)
                        list.swapDepths(object.parent, object.depth, object.parent, pick(20));
                    return;
                case 3:
                    if (!pick(3)) other = nullptr;
                    // An object and its mask must not lie in one another, nor be the same. Without
                    // a second object the mask is taken off.
                    if (!other ||
                        !(other->isSelfOrDescendantOf(&object) || object.isSelfOrDescendantOf(other)))
                        object.setMask(other);
                    return;
                case 4:
                    // Changes nothing that shows, but searching must not disturb what the next
                    // partial painting relies on.
                    list.objectUnderPoint({pick(120), pick(90)});
                    return;
                case 5:  // as the second script machine does
                    if (&object == &root || !other->isClip()) return;
                    if (pick(3)) return other->addChildAt(&object, pick(4));
                    return object.parent->removeChild(&object, false);
                case 6:
                    // Comes first because the next line writes a whole number into `a`, which is
                    // meant for the fixed-point form.
                    object.matrix.toFixed();
                    object.matrix.a = pick(3) * 32768;  // from time to time without extent
                    break;
                case 7:
                    // The root is left out, as nothing would show any more once it is hidden.
                    if (&object != &root) object.flags ^= DisplayObject::kVisible;
                    break;
                case 8:
                    object.setBlendMode(static_cast<uint8_t>(1 + pick(8)));
                    break;
                default:
                    object.matrix.tx += pick(400) - 200;
                    object.matrix.ty += pick(400) - 200;
                    object.decomposeMatrix();
            }
            object.invalidate();
        };
        for (int step = 0; step < kSteps && !HasFailure(); ++step) {
            // Collected anew for every step, since the last change may have destroyed objects and
            // old pointers to them would dangle. The root is the first entry, so the list is never
            // empty.
            std::vector<DisplayObject*> all;
            for (DisplayObject* o = &root; o; o = o->nextInTree(&root)) all.push_back(o);
            change(all);
            paint();
            expectComplete("run " + std::to_string(run) + ", step " + std::to_string(step));
        }
    }
}

}  // namespace
