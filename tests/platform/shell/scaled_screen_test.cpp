// On a screen with several pixels for each of the window's.
#include "player/core/stage_view.h"
#include "tests/platform/shell/program_test.h"

namespace {

// A text that is written in, pictures that were made once, lines, filters and scripts that ask where things
// are.
constexpr const char* kOd2 = R"(#movie 8 120x100 20
#box b 30 20 4080C0
#shape s
line 0 FF0000
M 3 3 L 110 40
line 3 008000
M 110 40 Q 60 90 110 60
fill radial 0 0 20 FFFFFF 0000FF
line none
E 90 30 18 12
#end
#clip ball
#place s - 1 scale=0.4
#place b - 2 5 5
#end
#clip art
#place s - 1
#end
#place art art 1
#place b card 2 10 60 rotate=12 filter=blur:4,4,2 cache=1
#clip under
#place s - 1 5 5 scale=0.5 clip=3
#place b - 2 10 5 scale=2
#end
#place under under 4 60 5
#place ball ball 3 50 50 cache=1
#text t 5 5 5 60 20
t.type = "input";
t.text = "Hamburg";
Selection.setFocus("t");
function sum(picture) {
  var all = 0;
  for (var y = 0; y < 100; y += 3) for (var x = 0; x < 120; x += 3) all = (all * 31 + picture.getPixel32(x, y)) % 1000003;
  return all;
}
function at(e) {
  trace([e, Math.round(_xmouse), Math.round(_ymouse), Math.round(ball._xmouse), art.hitTest(_xmouse, _ymouse, true)]);
}
onMouseMove = function() { at("move"); };
onMouseDown = function() { at("down"); trace(Selection.getCaretIndex()); };
ball.onRelease = function() { at("ball"); };
ball.useHandCursor = true;
function hits(clip) {
  var all = 0;
  for (var x = 0; x < 120; x++) for (var y = 0; y < 100; y++) if (clip.hitTest(x, y, true)) all += x + y * 120;
  return all;
}
function tell() {
  trace([hits(under), hits(art)]);
  var m = ball.transform.concatenatedMatrix;
  trace([Stage.width, Stage.height, Math.round(m.a * 1000), m.tx, m.ty]);
  trace(art.transform.pixelBounds);
  var seen = new zindo.display.BitmapData(120, 100, true, 0);
  seen.draw(_root);
  trace(sum(seen));
}
tell();
)";

// What is traced here has to reveal a shift as well as a change of size. Therefore hits() adds x +
// y * 120 for a point that is hit, a different number for each point, such as 243 for (3, 2), and
// the sum over the bitmap multiplies by 31 before each pixel, so that their order counts. The disc
// is measured without and with its mask. The three forms are gone again before the picture is
// drawn.
constexpr const char* kOd3 = R"(#movie 10 120x100 20
var card:Sprite = new Sprite();
card.graphics.lineStyle(1, 0xFF0000);
card.graphics.beginFill(0x8080FF);
card.graphics.drawRoundRect(0, 0, 40, 30, 9);
card.x = 60; card.y = 40; card.rotation = 20;
card.filters = [new DropShadowFilter(3)];
addChild(card);
var door:Sprite = new Sprite();
door.graphics.beginFill(0x408000);
door.graphics.drawRect(0, 0, 30, 40);
door.x = 10; door.y = 30; door.rotationY = 40;
addChild(door);
var text:TextField = new TextField();
text.width = 70; text.height = 24; text.text = "Weimar";
text.type = "input";
addChild(text);
stage.focus = text;
text.setSelection(1, 3);
function at(e:MouseEvent):void {
  trace(e.type, e.stageX, e.stageY, e.target == card, e.target == door, card.hitTestPoint(e.stageX, e.stageY, true));
}
stage.addEventListener("mouseMove", at);
stage.addEventListener("click", at);
trace(stage.stageWidth, stage.stageHeight, stage.fullScreenWidth);
var ring:Shape = new Shape(), disc:Shape = new Shape(), hole:Shape = new Shape();
ring.graphics.lineStyle(0, 0);
ring.graphics.drawCircle(60, 50, 33.3);
disc.graphics.beginFill(0);
disc.graphics.drawEllipse(10, 15, 66, 47);
disc.rotation = 7;
hole.graphics.beginFill(0);
hole.graphics.drawCircle(40, 40, 25.5);
for each (var form:Shape in [ring, disc, hole]) addChild(form);
function hits(shape:Shape):int {
  var all:int = 0;
  for (var x:int = 0; x < 120; ++x)
    for (var y:int = 0; y < 100; ++y) all += int(shape.hitTestPoint(x, y, true)) * (x + y * 120);
  return all;
}
trace(hits(ring), hits(disc));
disc.mask = hole;
trace(hits(disc));
for each (form in [ring, disc, hole]) removeChild(form);
var toWindow:Matrix = card.transform.concatenatedMatrix;
trace(toWindow.a.toFixed(5), toWindow.c.toFixed(5), toWindow.tx, toWindow.ty, card.transform.pixelBounds);
var seen:BitmapData = new BitmapData(120, 100, true, 0);
seen.draw(this);
var sum:uint = 0;
for each (var pixel:uint in seen.getVector(seen.rect)) sum = sum * 31 + pixel;
trace(sum);
)";

// The pixels lie row by row without padding, width * height of them, with the top byte cleared.
// The cursor is the one after the last move in play().
struct Seen {
    std::string traces;
    std::vector<uint32_t> pixels;
    int width, height;
    host::Cursor cursor;
};

// What the user does at places of the movie's own window, in one that is enlarged, or wider.
Seen play(const char* source, odc::Language language, int density, int enlarged,
          StageMode::Scale scale = StageMode::kShowAll, int width = 120) {
    // The density is set before the application exists, so that the window is opened on such a
    // screen. It outlives the application and is therefore set back to 1 at the end.
    host::setScreenDensity(density);
    Application application;
    Traces traces(application);
    // The temporary string with the path lives until the end of this statement, and so for the
    // whole of open(). Each run writes m.zmv anew.
    StandalonePlayer* const player = application.open(makeMovie("m.zmv", source, language).c_str());
    host::Window* const window = host::window(0);
    host::step(100);
    if (scale != StageMode::kShowAll) player->setStageMode({scale});
    // Sizes are in units of the window, not in pixels. With enlarged = 2 the window itself becomes
    // 240x200; with density = 2 it stays 120x100 and only its frame has 240x200 pixels.
    host::sendSize(window, width * enlarged, 100 * enlarged);
    // Takes places in the movie and multiplies them by the enlargement only, since the mouse, too,
    // is given in units of the window. The button is 0 for a move and 1 for a press or a release.
    const auto send = [&](host::MouseInput::Kind kind, int x, int y) {
        const int button = kind != host::MouseInput::kMove;
        host::sendMouse(window, {.kind = kind, .x = x * enlarged, .y = y * enlarged, .button = button});
    };
    // In kOd3, (70, 60) lies on the card: 10 and 20 from its corner, turned back by 20 degrees, is
    // about (16, 15) within 40x30. (30, 12) lies in the text field of 70x24 at the origin.
    for (const auto& [x, y] : {std::pair(20, 50), {70, 60}, {90, 29}, {30, 12}}) {
        send(host::MouseInput::kMove, x, y);
        send(host::MouseInput::kDown, x, y);
        send(host::MouseInput::kUp, x, y);
    }
    host::step(100);
    // One more move after the last step, without a press. Traces and cursor are read straight
    // after it, so they include what the move itself has caused.
    send(host::MouseInput::kMove, 74, 62);
    Seen seen{traces.take(), {}, 0, 0, host::cursor(window)};
    const host::Pixels& shown = host::frame(window);
    seen.width = shown.width;
    seen.height = shown.height;
    // A row may be longer in memory than it is wide, so rows are found by rowBytes, which counts
    // bytes and is divided by 4 for an index of pixels.
    for (int y = 0; y < shown.height; ++y)
        for (int x = 0; x < shown.width; ++x)
            seen.pixels.push_back(shown.data[y * shown.rowBytes / 4 + x] & 0xFFFFFF);
    host::setScreenDensity(1);
    return seen;
}

// Pixels are compared with those of a window enlarged by the same factor, traces with those of the
// small window on a plain screen. A script must thus see no difference while the picture gains
// detail.
TEST(ScaledScreen, ShowsAsMuchAsALargerWindowAndTellsScriptsAsMuchAsASmallOne) {
    for (const auto& [source, language] :
         {std::pair(kOd2, odc::Language::kOd2), {kOd3, odc::Language::kOd3}}) {
        SCOPED_TRACE(source);
        for (const int density : {2, 3}) {
            const Seen usual = play(source, language, 1, 1), large = play(source, language, 1, density),
                       scaled = play(source, language, density, 1),
                       unscaled = play(source, language, density, 1, StageMode::kNoScale);
            EXPECT_EQ(scaled.width, 120 * density);
            EXPECT_EQ(scaled.height, 100 * density);
            // Comparing within EXPECT_TRUE keeps a failure from printing the values of vectors
            // that hold 48000 pixels and more.
            EXPECT_TRUE(scaled.pixels == large.pixels);
            // Without scaling, a movie keeps its size in units of the window, not in pixels, so it
            // has to fill the denser frame just as well.
            EXPECT_TRUE(unscaled.pixels == large.pixels);
            EXPECT_EQ(scaled.traces, usual.traces);
            EXPECT_EQ(unscaled.traces, usual.traces);
            EXPECT_EQ(scaled.cursor, usual.cursor);
            // A window of 131 leaves 11 units beside the movie. Half of that is 5.5, which is no
            // whole unit, but 11 whole pixels at density 2. Rounding in pixels must not change the
            // places that scripts are told.
            EXPECT_EQ(play(source, language, density, 1, StageMode::kShowAll, 131).traces,
                      play(source, language, 1, 1, StageMode::kShowAll, 131).traces);
        }
    }
}

// The line is 4 thick and stands at x = 6 in a chart that is stretched five times. Its middle
// comes to 30, and as its thickness does not scale it covers 28 to 32; if it did, it would cover
// 20 to 40. The script counts hits before it changes a chart for its case, so it traces 4 for each
// of the five.
TEST(ScaledScreen, LinesThatDoNotScaleAreAsThickAsAllAroundThem) {
    // Plainly, in a kept picture, through a grid, in space, and in a bitmap, which knows no screen.
    const char* const source = R"(#movie 10 120x100 20
for (var i:int = 0; i < 5; i++) {
  var chart:Sprite = new Sprite();
  chart.graphics.lineStyle(4, 0xFF0000, 1, false, "none", "none");
  chart.graphics.moveTo(6, 0); chart.graphics.lineTo(6, 20);
  chart.y = i * 20;
  chart.scaleX = 5;
  addChild(chart);
  var hits:int = 0;
  for (var x:int = 0; x < 60; x++) hits += int(chart.hitTestPoint(x, i * 20 + 10, true));
  trace(hits);
  if (i == 1) chart.cacheAsBitmap = true;
  if (i == 2) { chart.graphics.beginFill(0xFFFFFF, 0); chart.graphics.drawRect(2, 0, 8, 20); chart.scale9Grid = new Rectangle(4, 5, 4, 10); }
  if (i == 3) { chart.scaleX = 1; chart.z = 0.001; }
  if (i == 4) {
    var seen:BitmapData = new BitmapData(60, 20);
    seen.draw(chart, chart.transform.matrix);
    removeChild(chart);
    var shown:Bitmap = new Bitmap(seen);
    shown.y = 80;
    addChild(shown);
  }
}
)";
    // Counts pure red along the middle of each chart, at 10, 30, 50, 70 and 90, and divides by the
    // density to get back to units: 8 red pixels at density 2 make 4. Blended pixels at an edge
    // are not counted.
    const auto widths = [&](int density) {
        const Seen seen = play(source, odc::Language::kOd3, density, 1);
        EXPECT_EQ(seen.traces, "4 4 4 4 4 ");
        std::vector<long> all;
        for (int row = 10; row < 100; row += 20) {
            const auto from = seen.pixels.begin() + row * density * seen.width;
            all.push_back(std::count(from, from + seen.width, 0xFF0000u) / density);
        }
        return all;
    };
    const std::vector<long> usual = widths(1);
    // Only the plain line is held to a fixed number. The other charts are held to what they show
    // at density 1.
    EXPECT_EQ(usual[0], 4);
    EXPECT_EQ(widths(2), usual);
}

// The movie takes the focus back in every frame, as the presses that play() sends all land beside
// the button, which covers 5 to 45 by 70 to 90.
TEST(ScaledScreen, TheFrameOfTheFocusCoversAsMuchAsElsewhere) {
    // Plainly, within something in space, and beside more that is.
    for (const std::string around : {"", "door.z = 0;", "door.z = 0; lamp.z = 0;"}) {
        const auto framed = [&](int density) {
            const std::string source = R"(#movie 10 120x100 20
var door:Sprite = new Sprite(), push:Sprite = new Sprite(), lamp:Sprite = new Sprite();
push.graphics.beginFill(0x0000FF);
push.graphics.drawRect(5, 70, 40, 20);
push.buttonMode = true;
door.addChild(push);
door.addChild(lamp);
addChild(door);
addEventListener("enterFrame", function(e:Event):void { stage.focus = push; });
)" + around;
            const Seen seen = play(source.c_str(), odc::Language::kOd3, density, 1);
            // Each unit is density * density pixels, so the yellow area is divided by the square:
            // 896 pixels at density 2 count as 224.
            return std::ranges::count(seen.pixels, 0xFFFF00u) / (density * density);
        };
        // Along the inside of the 40x20 button, a frame one unit thick would cover 800 - 38 * 18 =
        // 116 units and one of two units 800 - 36 * 16 = 224. More than 200 therefore asks for
        // about two.
        EXPECT_GT(framed(1), 200) << around;
        EXPECT_NEAR(framed(2), framed(1), 5) << around;  // corners of pictures are smoothed
    }
}

// The same point is looked up in the frame, where it is multiplied by the density, and clicked in
// the window, where it is not. Both must lead to the red box.
TEST(ScaledScreen, APartOfTheStageFillsItAndIsClickedWhereItIsSeen) {
    for (const int density : {1, 2}) {
        host::setScreenDensity(density);
        Application application;
        Traces traces(application);
        StandalonePlayer* const player = application.open(makeMovie("part.zmv", R"(#movie 10 120x100 20
#box red 10 10 FF0000
#place red - 1 20 20
stage.fullScreenSourceRect = new Rectangle(10, 10, 64, 32);
stage.addEventListener("mouseDown", function(e:MouseEvent):void { trace(e.stageX, e.stageY); });
)",
                                                                    odc::Language::kOd3)
                                                              .c_str());
        host::Window* const window = host::window(0);
        host::step(100);
        // The source rectangle is for the full screen, so the window has to change over, and a
        // step has to pass, before its box and frame are read.
        player->fullScreen.set(true);
        host::step(100);
        const host::Box screen = host::screenBox(window);
        ASSERT_EQ(screen.w, 1280);  // twenty times as wide as the part, which lies between two bars
        // The part is 64x32 and starts at (10, 10). Twenty times enlarged it is 640 high, which
        // leaves the bars above and below. The middle of the box, (25, 25), is 15 from the corner
        // of the part and so lies at 300 across and 300 below the upper bar.
        const int top = (screen.h - 640) / 2, x = 15 * 20, y = top + 15 * 20;
        const host::Pixels& shown = host::frame(window);
        EXPECT_EQ(shown.width, screen.w * density);
        EXPECT_EQ(shown.data[y * density * shown.rowBytes / 4 + x * density] & 0xFFFFFF, 0xFF0000u);
        host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = x, .y = y, .button = 1});
        EXPECT_EQ(traces.take(), "25 25 ");
        host::setScreenDensity(1);
    }
}

// Each house is 100 wide in a plan scaled by 0.02, so only 2 units on the stage, at a fractional
// place. House 1 spans about 70.44 to 72.44 by 57.41 to 59.41 and is met at x 71 and 72, y 58 and
// 59. For every move the script compares hitTestPoint with the target of the event and counts
// where they disagree.
TEST(ScaledScreen, TheMouseHitsWhatIsShownSmallWhereScriptsFindIt) {
    for (const int density : {2, 3}) {
        host::setScreenDensity(density);
        Application application;
        Traces traces(application);
        application.open(makeMovie("plan.zmv", R"(#movie 10 120x100 20
var plan:Sprite = Sprite(addChild(new Sprite())), hits:int = 0, wrong:int = 0;
plan.scaleX = plan.scaleY = 0.02;
for (var i:int = 0; i < 200; i++) {
  var house:Sprite = Sprite(plan.addChild(new Sprite()));
  house.graphics.beginFill(0x4080C0);
  house.graphics.drawRect(i % 97 - 50, i % 89 - 50, 100, 100);
  house.x = i * 3571 % 6000 + i * 0.15;
  house.y = i * 7919 % 5000 + i * 0.35;
}
stage.addEventListener("mouseMove", function(e:MouseEvent):void {
  var isThere:Boolean = plan.hitTestPoint(e.stageX, e.stageY, true);
  hits += int(isThere);
  wrong += int(isThere != (e.target != stage));
});
stage.addEventListener("mouseDown", function(e:MouseEvent):void { trace(hits > 700, wrong); });
)",
                                   odc::Language::kOd3)
                             .c_str());
        host::Window* const window = host::window(0);
        host::step(100);
        // Visits each whole unit of the stage once, whatever the density, as the script counts
        // moves and not pixels.
        for (int y = 0; y < 100; ++y)
            for (int x = 0; x < 120; ++x)
                host::sendMouse(window, {.kind = host::MouseInput::kMove, .x = x, .y = y});
        // The press makes the script tell its counts. 200 houses with four points each give at
        // most about 800 hits, so more than 700 shows that the moves did meet houses and that 0
        // disagreements mean something.
        host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = 1, .y = 1, .button = 1});
        EXPECT_EQ(traces.take(), "true 0 ") << density;
        host::setScreenDensity(1);
    }
}

}  // namespace
