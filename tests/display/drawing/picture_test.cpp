// What movies look like: the stage of 80 by 60 pixels as one letter for each cell of 10 pixels.
#include "tests/display/drawing/picture_test.h"

#include <zlib.h>

#include <algorithm>

#include "display/display_list.h"
#include "display/drawing/draw_context.h"

namespace {

// The lookup in cells is exact, so a colour that is one step off shows as '?'. The lower-case
// letters are half-transparent mixtures: red over white gives FF8080, 'r', and blue over that
// gives 8040BF, 'p', since each channel is the mean of the two.
const std::map<uint32_t, char> kLetters = {{0xFFFFFF, '.'}, {0xFF0000, 'R'}, {0x00FF00, 'G'}, {0x0000FF, 'B'},
                                           {0xFFFF00, 'Y'}, {0x00FFFF, 'C'}, {0xFF00FF, 'M'}, {0x000000, 'K'},
                                           {0xFF8080, 'r'}, {0x8080FF, 'b'}, {0x8040BF, 'p'}};

constexpr char kBoxes[] = R"(#movie 8 80x60 12
#box red 40 40 FF0000
#box green 40 40 00FF00
#box blue 40 40 0000FF
#box small 20 20 FFFF00
#shape frame
fill FF0000
M 0 0 L 40 0 40 40 0 40 Z
M 10 10 L 30 10 30 30 10 30 Z
#end
#shape empty
#end
#clip both
#place red - 1 0 0
#place blue - 2 20 0
#end
)";

// A font with one glyph, a square, and a text that uses two.
constexpr char kText[] = R"(
#tag 48 $font 80 01 01 46 01 00 04 00 1F 00 10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 00 02 00 00 00 00 58 02 00 00 00
#tag 33 $text 80 00 00 32 00 00 00 25 80 00 02 10 8F $font FF 00 00 FF C8 00 58 02 20 03 03 00 96 10 25 80 00 00 87 00 00 FF FF 00 00 E8 03 01 00 00 00 00
#place text - 1 0 0
)";

std::string closeText() {  // the second glyph begins halfway in the first
    std::string text = kText;
    // Both byte pairs are five characters long, so the tag keeps its length. The first pair has to
    // stay in kText: were it missing, find would give npos and replace would throw.
    return text.replace(text.find("00 96"), 5, "00 32");
}

// This uses the box red without defining it, so a movie has to do that before this text. The clips
// nine and plain hold the same things, and sides draws the same picture as a single shape. Only
// nine and key get a tag 78, so plain shows what scaling does without one.
const std::string kNine = R"(
#box bar 20 40 00FF00
#clip nine
#place red - 1 0 0
#place bar - 2 10 0
#end
#tag 78 $nine 58 C8 4B 03 21 2C 00
#clip plain
#place red - 1 0 0
#place bar - 2 10 0
#end
#shape sides
fill FF0000
M 0 0 L 10 0 10 40 0 40 Z
M 30 0 L 40 0 40 40 30 40 Z
fill 00FF00
M 10 0 L 30 0 30 40 10 40 Z
#end
#button key sides sides sides red
#end
#tag 78 $key 58 C8 4B 03 21 2C 00
)";

struct Case {
    const char* name;
    std::string movie;
    const char* picture;
};

class MoviePicture : public PictureTest, public testing::WithParamInterface<Case> {};

TEST_P(MoviePicture, isAsExpected) {
    show(kBoxes + GetParam().movie);
    // A raw string here begins with a line break, hence the one put in front. The cells are looked
    // at in their middles, at x = 5, 15 and so on to 75, so an edge that is off by a pixel or two
    // goes unseen.
    EXPECT_EQ("\n" + cells(10, kLetters), GetParam().picture);
    // A right picture is not enough: anything in the player's log fails the case too.
    EXPECT_EQ(player->log, "");
}

// The pictures follow from the numbers in the movies. In maskCoversItsDepths, clip=15 on depth 10
// reaches depths 11 to 15, so the box on 16 shows whole. In morphHalfWay, 32768 is half of 65536:
// the left edge goes from 0 to 40 and stands at 20, the right one from 20 to 80 and stands at 50,
// the lower one from 20 to 40 and stands at 30. In blendModes, adding green turns red into yellow
// and blue into cyan. The names become parts of test names, so they must be unique and without
// spaces.
INSTANTIATE_TEST_SUITE_P(
    Display, MoviePicture,
    testing::Values(
        Case{"depths", "#place red - 5 10 10\n#place green - 3 0 0\n#place small - 9 40 40\n", R"(
GGGG....
GRRRR...
GRRRR...
GRRRR...
.RRRYY..
....YY..
)"},
        Case{"maskCoversItsDepths",
             "#place frame - 10 10 10 clip=15\n#place blue - 11 0 0\n#place green - 15 40 0\n"
             "#place small - 16 0 0\n",
             R"(
YY......
YYBBG...
.B..G...
.B..G...
........
........
)"},
        // What the inner mask covers shows in both; what follows it in the outer one only.
        Case{"maskInMask",
             "#place red - 1 0 0 clip=9\n#place green - 2 20 20 clip=5\n#place blue - 3 0 0 scale=2\n"
             "#place small - 6 0 0 \n#place small - 10 60 40\n",
             R"(
YY......
YY......
..BB....
..BB....
......YY
......YY
)"},
        Case{"clipAsMask", "#place both - 1 10 10 clip=2\n#place green - 2 0 0 scale=2\n", R"(
........
.GGGGGG.
.GGGGGG.
.GGGGGG.
.GGGGGG.
........
)"},
        Case{"emptyMaskCoversNothing", "#place empty - 1 clip=5\n#place red - 2 0 0\n", R"(
RRRR....
RRRR....
RRRR....
RRRR....
........
........
)"},
        // Each part by itself, or the whole at once.
        Case{"layerFadesAsAWhole",
             "#place both - 1 0 0 alpha=0.5\n#place both - 2 0 40 alpha=0.5 blend=layer\n", R"(
rrppbb..
rrppbb..
rrppbb..
rrppbb..
rrbbbb..
rrbbbb..
)"},
        Case{"blendModes",
             "#place both - 1 0 0\n#place green - 2 10 0 scale=1,0.25 blend=add\n"
             "#place small - 3 0 10 scale=3,0.5 blend=multiply\n"
             "#place small - 4 0 20 scale=3,0.5 blend=difference\n#place small - 5 0 30 scale=4,0.5 "
             "blend=invert\n",
             R"(
RYCCCB..
RRKKKK..
GG......
CCYYYYKK
........
........
)"},
        Case{"morphHalfWay",
             "#morph m\nfill FF0000\nM 0 0 L 20 0 20 20 0 20 Z\n#to\nM 40 0 L 80 0 80 40 40 40 Z\n#end\n"
             "#place m - 1 0 0 ratio=32768\n#place m - 2 0 20\n",
             R"(
..RRR...
..RRR...
RRRRR...
RR......
........
........
)"},
        // A glyph that the font does not have neither shows nor takes room.
        Case{"embeddedText", kText, R"(
........
.RR.RR..
.RR.RR..
BB......
BB......
........
)"},
        Case{"glyphsThatOverlap", closeText(), R"(
........
.RRR....
.RRR....
BB......
BB......
........
)"},
        Case{"scale9Button", kNine + "#place key - 1 0 20 scale=2,1\n", R"(
........
........
RGGGGGGR
RGGGGGGR
RGGGGGGR
RGGGGGGR
)"},
        // The grid leaves 10 pixels on each side, and half of what there is when that is less.
        Case{"scale9",
             kNine + "#place nine - 1 0 0 scale=2,0.5\n#place plain - 2 0 20 scale=2,0.5\n"
                     "#place nine - 3 30 40 scale=1,0.5\n#place nine - 4 10 40 scale=0.25,0.5\n",
             R"(
RGGGGGGR
RGGGGGGR
RRGGGGRR
RRGGGGRR
.R.RGGR.
.R.RGGR.
)"},
        // A knob that lies beside its panel leaves the borders as they are.
        Case{"scale9WithKnob",
             kNine + "#clip panel\n#place red - 1 0 0\n#place bar - 2 10 0\n#place small - 3 40 0\n#end\n"
                     "#tag 78 $panel 58 C8 4B 03 21 2C 00\n#place panel - 1 0 20 scale=1.5,1\n",
             R"(
........
........
RGGGGRYY
RGGGGRYY
RGGGGR..
RGGGGR..
)"}),
    [](const auto& info) { return info.param.name; });

// --- Exact colours

TEST_F(PictureTest, gradientsRunFromColourToColour) {
    show(R"(#movie 8 80x60 12
#shape line
fill linear 0 0 80 0 FF0000 0000FF
M 0 0 L 80 0 80 20 0 20 Z
#end
#shape round
fill radial 40 40 20 FFFFFF 000000
E 40 40 20 20
#end
#place line - 1
#place round - 2
)");
    for (int x = 0; x < 80; x += 13) {
        // The colour is taken at the middle of the pixel, (x + 0.5) / 80 of the way, which in
        // whole numbers is (2x + 1) / 160. For x = 13 that is 27 * 255 / 160 = 43 of blue, and 212
        // of red.
        const int blue = (x * 2 + 1) * 255 / 160;
        EXPECT_NEAR(at(x, 10) & 255, blue, 2) << x;
        EXPECT_NEAR(at(x, 10) >> 16, 255 - blue, 2) << x;
    }
    // White falls to black over 20 pixels, 12.75 levels for each, so r = 10 should give 255 - 127
    // = 128. One channel is enough for a grey.
    for (int r = 1; r < 20; r += 3) EXPECT_NEAR(at(40 + r, 40) & 255, 255 - r * 255 / 20, 3) << r;
}

// In its own size a bitmap is shown pixel for pixel, wherever it lies.
TEST_F(PictureTest, bitmapsSnapToPixels) {
    show(R"(#movie 8 80x60 12
#tag 36 $bits 05 02 00 02 00 78 9C FB FF 9F 81 E1 3F 18 32 FC 07 02 06 00 4A C5 08 F8
#tag 70 06 10 01 00 $bits 10 84 00
)");
    // With cells of one pixel a row is 80 letters and a line break, so row n begins at 81 * n. A
    // bitmap that lay between pixels would mix its colours with white and show as '?', or spill
    // into the third row.
    std::string pixels = cells(1, kLetters);
    EXPECT_EQ(pixels.substr(0, 6), "...RG.");
    EXPECT_EQ(pixels.substr(81, 6), "...BY.");
    EXPECT_EQ(pixels.substr(162, 6), "......");
}

// A grid moves and widens what is in it; all that is seen of that is painted anew.
TEST_F(PictureTest, stretchedShapesLeaveNothingBehind) {
    show("#movie 8 80x60 12\n#box red 40 40 FF0000\n" + kNine + "#place nine - 1 0 0 scale=2,1\n");
    EXPECT_EQ(cells(10, kLetters).substr(0, 9), "RGGGGGGR\n");
    // Without the bar the red box has to fill the strip where the widened bar was, from 10 to 70,
    // and not just the bar's own 20 pixels.
    player->child(1)->removeChildAtDepth(2);
    paint();
    EXPECT_EQ(cells(10, kLetters).substr(0, 9), "RRRRRRRR\n");

    // What is gone no longer holds the borders of the others apart.
    show("#movie 8 80x60 12\n#box red 40 40 FF0000\n" + kNine + "#place nine - 1 0 0 scale=2,1\n");
    // The bar alone reaches from 10 to 30 and is simply doubled, to 20 and 60. Were the red box
    // still counted, the bar would keep its borders and show from 10 to 70.
    player->child(1)->removeChildAtDepth(1);
    paint();
    EXPECT_EQ(cells(10, kLetters).substr(0, 9), "..GGGG..\n");

    // A mask in it is not.
    show(kBoxes + std::string(R"(
#box edge 10 40 000000
#clip nine
#place edge - 1 0 0 clip=2
#place red - 2 0 0
#end
#tag 78 $nine 58 C8 4B 03 21 2C 00
#place nine - 1 0 0 scale=2,1
)"));
    // The mask is 10 pixels wide and doubles to 20. Treated as a border of the grid it would have
    // stayed at 10 and left one R.
    EXPECT_EQ(cells(10, kLetters).substr(0, 9), "RR......\n");
    DisplayObject& mask = *player->child(1)->firstChild;
    // Positions are in twentieths of a pixel, so this is 30 pixels, which the scale of 2 makes 60.
    // The field is written directly, so invalidate has to follow for the change to be painted.
    mask.matrix.tx = 30 * 20;
    mask.invalidate();
    paint();
    EXPECT_EQ(cells(10, kLetters).substr(0, 9), "......RR\n");
}

// --- At every size of the window

// What touches on the stage does in the window: no light line shows between the parts of a dark area.
TEST_F(PictureTest, WhatTouchesLeavesNoLineAtAnySize) {
    constexpr int kWidth = 320, kHeight = 240;
    // The order is xmin, xmax, ymin, ymax. The cells cover 260 by 198 pixels from about (20, 13)
    // on, so this leaves at least two stage pixels on each side, which also takes up the rounding
    // when it is scaled to a window.
    constexpr Rect kDark = {23, 278, 16, 208};  // inside of the board
    const std::string start = R"(#movie 8 320x240
#box part 26 18 204080
#clip Part
#place part - 1
#end
board = createEmptyMovieClip("board", 1); board._x = 20.35; board._y = 13.15;
bitmap = new zindo.display.BitmapData(26, 18, false, 0x204080);
function box(c, w, h) { c.beginFill(0x204080); c.lineTo(w, 0); c.lineTo(w, h); c.lineTo(0, h); c.lineTo(0, 0); }
function clip(x, y) { var c = board.createEmptyMovieClip("c" + n++, n); c._x = x; c._y = y; return c; }
function part(x, y, scale) { board.attachMovie("Part", "p" + n++, n, {_x: x, _y: y, _xscale: scale}); }
n = 0;
for (x = 0; x < 260; x += 26) for (y = 0; y < 198; y += 18) {
)";
    // Each of these runs inside the loops that start leaves open, and the brace added below closes
    // them. Together the passes have to fill the cells of 26 by 18 pixels without a gap, or the
    // test would find light that is no seam.
    for (const char* const each : {
             "part(x, y, 100);",
             "part(x, y, 50); part(x + 13, y, 50);",
             "row = clip(0, y); row.attachMovie('Part', 'p', 1, {_x: x});",
             "clip(x, y).attachBitmap(bitmap, 1, 'auto', n % 2);",
             "m = clip(x, y); box(m, 26, 18); c = clip(0, 0); box(c, 300, 200); c.setMask(m);",
             "board.createTextField('t', n++, x, y, 26, 18); board.t.background = true;"
             "board.t.backgroundColor = 0x204080; board.t._name = 'done';",
             "board._x = 20; board._y = 13;"  // in its own size a field stands on whole pixels
             "if ((x + y) / 2 % 2) { part(x, y, 100); } else { board.createTextField('t', n++, x, y, 26, 18);"
             "board.t.background = true; board.t.backgroundColor = 0x204080; board.t._name = 'done'; }",
             "c = clip(x, y); box(c, 13, 18); c.scale9Grid = new zindo.geom.Rectangle(3, 3, 5, 5); c._width "
             "= 26;",
             "c = clip(x, y); box(c, 90, 90); c.scrollRect = new zindo.geom.Rectangle(0, 0, 26, 18);",
         }) {
        // An exact fit stretches width and height independently, and the loops below rely on that
        // when they scale kDark by each of them separately. The movie is loaded once and then only
        // resized.
        show(start + each + "\n}\n", kWidth, kHeight, {StageMode::kExactFit});
        // The first three sizes stretch one side only. The others keep 4 to 3, from 256 x 192 to
        // 704 x 528, and so go through scales both below and above 1.
        std::vector<Point> sizes = {{kWidth, 277}, {kWidth, 350}, {411, kHeight}};
        for (int width = 256; width <= 704; width += 32) sizes.push_back({width, width * kHeight / kWidth});
        for (const Point size : sizes) {
            player->resize(size.x, size.y);
            paint();
            int lightest = 0;
            for (int y = kDark.ymin * size.y / kHeight; y < kDark.ymax * size.y / kHeight; ++y)
                for (int x = kDark.xmin * size.x / kWidth; x < kDark.xmax * size.x / kWidth; ++x)
                    lightest = std::max(lightest, int(at(x, y) >> 16));
            // Red is the darkest channel of 204080, so light from the white stage shows in it
            // most. White adds up to 223 levels to its 0x20; the limit allows two, so a seam with
            // even 2 percent of white fails.
            EXPECT_LE(lightest, 0x22) << each << " at " << size.x << " x " << size.y;
        }
    }
}

// --- Fills far from the corner of the stage

// Its left half is red, the right one blue.
std::string photoTag() {
    constexpr int kSide = 200;
    std::vector<uint8_t> pixels;
    for (int i = 0; i < kSide * kSide; ++i) {
        const bool isLeft = i % kSide < kSide / 2;
        pixels.insert(pixels.end(), {255, uint8_t(isLeft ? 255 : 0), 0, uint8_t(isLeft ? 0 : 255)});
    }
    std::vector<uint8_t> packed(compressBound(pixels.size()));
    // On the way in this is the room in the buffer, on the way out the length of the packed data.
    // Only that many bytes may go into the tag; compressBound has made the room large enough for
    // the worst case.
    uLongf size = packed.size();
    compress(packed.data(), &size, pixels.data(), pixels.size());
    // These bytes are fixed and do not follow kSide, so both have to be changed together.
    std::string tag = "#tag 36 $photo 05 C8 00 C8 00";
    for (size_t i = 0; i < size; ++i) {
        char byte[4];
        std::snprintf(byte, sizeof byte, " %02X", packed[i]);
        tag += byte;
    }
    return tag + "\n";
}

int largestPart(uint32_t a, uint32_t b) {
    auto apart = [&](int shift) { return std::abs(int(a >> shift & 255) - int(b >> shift & 255)); };
    // The result is the largest difference in a single channel, not a sum: 102030 and 112530 are 5
    // apart.
    return std::max({apart(0), apart(8), apart(16)});
}

TEST_F(PictureTest, SmallPicturesAndGradientsLookTheSameEverywhere) {
    // The far copies end 10 pixels before the edges of the stage of 1200 by 700, so none of them
    // is cut off.
    constexpr int kRight = 1180, kDown = 680, kSize = 10;
    const char* const fills[] = {
        "linear 0 0 2 0 FF0000 0000FF",      "linear 1 1 4 5 FF0000 0000FF 00FF00 spread=reflect",
        "linear 5 0 5.05 0 FF0000 0000FF",  // a hard border
        "radial 5 5 2 FFFFFF FF0000 0000FF", "bitmap photo 0 0 0.02",
        "bitmap photo 0 0 0.05 clip",        "bitmap photo 0 0 0.05 clip hard",
    };
    for (const char* const version : {"7", "8", "10"}) {
        for (const char* const fill : fills) {
            // Version 7 has no spread modes, so that fill is left out there.
            if (*version == '7' && std::string(fill).find("spread") != std::string::npos) continue;
            std::string movie = std::string("#movie ") + version + " 1200x700 12\n" + photoTag() +
                                "#shape s tag=32\nfill " + fill + "\nM 0 0 L 10 0 10 10 0 10 Z\n#end\n";
            int depth = 0;
            for (const int x : {0, kRight})
                for (const int y : {0, kDown})
                    movie += "#place s - " + std::to_string(++depth) + " " + std::to_string(x) + " " +
                             std::to_string(y) + "\n";
            show(movie, 1200, 700);
            int most = 0, range = 0;
            for (int y = 0; y < kSize; ++y) {
                for (int x = 0; x < kSize; ++x) {
                    const uint32_t near = at(x, y);
                    // This measures how much the near copy varies in itself. Without it four blank
                    // squares would agree perfectly and pass.
                    range = std::max(range, largestPart(near, at(0, 0)));
                    for (const uint32_t far :
                         {at(kRight + x, y), at(x, kDown + y), at(kRight + x, kDown + y)})
                        most = std::max(most, largestPart(near, far));
                }
            }
            EXPECT_LE(most, 2) << version << ": " << fill;
            EXPECT_GE(range, 100) << version << ": " << fill << " shows all its colours";
            // The next movie starts in a fresh player. It is built before the old one goes, so for
            // a moment both use the same globals.
            player = std::make_unique<PicturePlayer>(&globals);
        }
    }
}

// --- Masks that scripts set

class ScriptMask : public PictureTest {
  protected:
    void SetUp() override {
        // Two halves of one shape share an edge; the clip's shapes overlap.
        show(std::string(kBoxes).append(R"(
#shape halves
fill 00FFFF
M 0 0 L 20 0 20 20 0 20 Z
fill FF00FF
M 20 0 L 40 0 40 20 20 20 Z
#end
#clip mask
#place halves - 1 0 0
#place small - 2 10 10
#end
#place blue - 1 0 0 scale=2
#place red - 2 10 10
#place mask - 3 20 20
)"));
    }
    // Both are looked up anew on every call, so neither may be used once its object has been
    // removed.
    DisplayObject& masked() { return *player->child(2); }
    DisplayObject& mask() { return *player->child(3); }
};

TEST_F(ScriptMask, coversTheUnionOfWhatIsInIt) {
    const std::string before = cells(10, kLetters);
    ASSERT_TRUE(masked().setMask(&mask()));
    paint();
    // The red box ends at 50, which cuts the halves there. The small box lies over them from 30 to
    // 50 and reaches 10 pixels further down, hence the narrower last row. If overlaps cancelled
    // out, the second red row would keep only its first cell.
    const char* const covered = R"(BBBBBBBB
BBBBBBBB
BBRRRBBB
BBRRRBBB
BBBRRBBB
BBBBBBBB
)";
    EXPECT_EQ(cells(10, kLetters), covered);
    // Marking only the mask must not change what it lets through when the picture is painted
    // again.
    mask().invalidate();
    paint();
    EXPECT_EQ(cells(10, kLetters), covered);

    // What is in the mask shows again once it is none any more.
    masked().setMask(nullptr);
    paint();
    EXPECT_EQ(cells(10, kLetters), before);
}

TEST_F(ScriptMask, canGoAwayBeforeWhatItMasks) {
    masked().setMask(&mask());
    paint();
    player->rootMovie->displayObject->removeChildAtDepth(3);
    paint();
    // This point lies outside the removed mask and was blue before; the next one lies inside it.
    // Both are red only if the box shows whole again and nothing of the mask is left over it.
    EXPECT_EQ(at(15, 15), 0xFF0000u);
    EXPECT_EQ(at(45, 45), 0xFF0000u);
}

}  // namespace
