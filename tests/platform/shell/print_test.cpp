// What comes out of the printer, read by Ghostscript and held against the window.
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <sstream>
#include <thread>

#include "platform/headless/closing.h"
#include "platform/headless/state.h"
#include "platform/shell/menus/menus.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "tests/platform/shell/program_test.h"
#include "tests/support/waiting.h"

namespace {

// Prints small movies on a headless host and checks the pages that come out. A movie is built from
// text and opened, then the menu or a script in it starts a job, and the resulting PostScript is
// turned into pictures to compare with the window, with other pages or with expected colours. The
// fixture holds the application and the player, while answers to the print dialog, shown messages
// and printed documents pass through the host. An answer must therefore be queued before whatever
// starts the job, and fetching the documents empties the host's list for the next job.
constexpr int kSide = 200;  // of the movies, in pixels

// Both sides of a comparison, the window and a rendered page, are brought into this form. Pixels
// lie row by row from the top without padding, each as red, green and blue from 0 to 255, so the
// vector has to hold width * height entries.
struct Picture {
    int width = 0, height = 0;
    std::vector<std::array<int, 3>> pixels;
    // No range is checked here: x and y must lie within the picture. The row is widened to size_t
    // before the multiplication, so that pages rendered at a high zoom are indexed without
    // overflow.
    const std::array<int, 3>& at(int x, int y) const { return pixels[size_t(y) * width + x]; }
};

// Copies the first window's frame, so that a test can keep the result and compare it with what the
// window shows later on. Requires that a window is open.
Picture ofWindow() {
    const host::Pixels& frame = host::frame(host::window(0));
    Picture picture{frame.width, frame.height, {}};
    for (int y = 0; y < frame.height; ++y) {
        for (int x = 0; x < frame.width; ++x) {
            // A row may be longer than its visible pixels, so rows are stepped by rowBytes,
            // divided by 4 because a pixel is one 32-bit word. The shifts below take red from bits
            // 16 to 23, green from 8 to 15 and blue from 0 to 7; the top byte is dropped.
            const uint32_t argb = frame.data[y * frame.rowBytes / 4 + x];
            picture.pixels.push_back({int(argb >> 16 & 255), int(argb >> 8 & 255), int(argb & 255)});
        }
    }
    return picture;
}

// The pages of a document with the movie as large as in its window: it lies at the top and is as wide as the
// page.
std::vector<Picture> rendered(const std::string& document, int zoom = 1) {
    // The names are the same for each call, so a later call overwrites the script and pictures of
    // an earlier one. Callers keep the returned pictures, not the files.
    const std::string base = host::folder(host::Folder::kTemporary) + "/page";
    // The stream is a temporary that is closed at the end of this statement. That flushes the
    // document to disk before Ghostscript is started on it.
    std::ofstream(base + ".ps") << document;
    constexpr int kPaperWidth = 595;
    // Old pictures are deleted first, since the loop below takes as many pages as it finds and
    // would count those left by a longer document. The resolution makes the paper's 595 points
    // zoom * 200 pixels wide: at zoom 1 that is about 24.2 dots per inch and a picture of 200 by
    // 283, at zoom 3 a point is very nearly a pixel.
    const std::string command =
        "rm -f " + base + "*.ppm; gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=ppmraw -r" +
        std::to_string(zoom * kSide * 72.0 / kPaperWidth) +
        " -dDEVICEWIDTHPOINTS=595 -dDEVICEHEIGHTPOINTS=842 -dFIXEDMEDIA -dTextAlphaBits=4"
        " -dGraphicsAlphaBits=4 -o '" +
        base + "%d.ppm' " + base + ".ps";
    // The shell returns the status of its last command, so this is Ghostscript's result and not
    // that of the deletion. A failure is noted but does not stop here; the caller then sees too
    // few pages.
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::vector<Picture> pages;
    // Ghostscript numbers its files from 1, and the first number without a file ends the document.
    // This is the way out of the loop, so a document without pages gives an empty vector.
    for (int page = 1;; ++page) {
        std::ifstream file(base + std::to_string(page) + ".ppm", std::ios::binary);
        std::string format, line;
        if (!(file >> format)) return pages;
        // The reference stays good only until the next page is appended, which happens after this
        // one has been read to its end.
        Picture& picture = pages.emplace_back();
        while ((file >> std::ws).peek() == '#') std::getline(file, line);
        // The header's largest value is read to get past it and is not used: the bytes are taken
        // as 0 to 255.
        int most;
        file >> picture.width >> picture.height >> most;
        // Exactly one character of white space stands between header and pixels. It is taken by
        // hand because skipping white space would also swallow first pixels whose bytes happen to
        // look like it.
        file.get();
        picture.pixels.resize(size_t(picture.width) * picture.height);
        for (auto& pixel : picture.pixels)
            for (int& part : pixel) part = file.get();
    }
}

// The largest difference between blocks of 8 by 8 pixels: a shift of a pixel and a half gives 70, a lost
// shape more.
int difference(const Picture& a, const Picture& b, int side = kSide) {
    constexpr int kBlock = 8;
    int largest = 0;
    // Only whole blocks are compared. A side of 200 makes 25 of them in a row; a side of 565 makes
    // 70, which leaves the last 5 pixels out.
    for (int top = 0; top + kBlock <= side; top += kBlock) {
        for (int left = 0; left + kBlock <= side; left += kBlock) {
            int sums[3] = {};
            for (int y = top; y < top + kBlock; ++y)
                for (int x = left; x < left + kBlock; ++x)
                    for (int part = 0; part < 3; ++part) sums[part] += a.at(x, y)[part] - b.at(x, y)[part];
            // The division drops the remainder, so a result of 0 still allows a block's
            // differences to add up to 63 in one colour.
            for (const int sum : sums) largest = std::max(largest, std::abs(sum) / (kBlock * kBlock));
        }
    }
    return largest;
}

// Counts the places where the word begins. The search goes on one character after each hit, not
// after the whole word, so that words which share a newline at their ends, as those that some
// tests look for do, are both counted.
int count(const std::string& text, const char* word) {
    int found = 0;
    for (size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) ++found;
    return found;
}

// Members are built in the order in which they are declared, before the constructor's body runs:
// the application first, then the traces that refer to it, and the menu bar last. GoogleTest makes
// a new fixture for each test, so no application is carried from one test to the next.
struct Print : testing::Test {
    Print() { installMenuBar(); }
    // Builds the movie and lets the host run for 200 milliseconds, which is enough for movies of
    // three or four frames to reach their stop(). Scripts that print at once do so within this
    // call, so their answer has to be queued before it. Each call writes the same file name and
    // replaces the player that is remembered.
    void open(const std::string& source, odc::Language language = odc::Language::kOd2) {
        player = application.open(makeMovie("print.zmv", source, language).c_str());
        host::step(200);
    }
    // The answer goes first because the dialog is asked while the menu command is carried out. The
    // first argument of 0 accepts with an upright page; the pages are texts in pairs, from and to,
    // and an empty list leaves the choice as it is. An empty string comes back unless exactly one
    // document was printed, so a test can compare the result without checking the number itself.
    std::string printByMenu(const std::vector<std::string>& pages = {}) {
        host::answer(0, pages);
        host::sendMenu(host::window(0), kFileMenu, 4);
        const std::vector<std::string> documents = host::printed();
        return documents.size() == 1 ? documents[0] : "";
    }
    // Of the only document; else there are none.
    static std::vector<Picture> printedPages(int zoom = 1) {
        // The host's list is taken here, so the documents cannot be fetched a second time. Static,
        // since nothing of the fixture is needed: the host alone knows what was printed.
        const std::vector<std::string> documents = host::printed();
        return documents.size() == 1 ? rendered(documents[0], zoom) : std::vector<Picture>();
    }

    // Declared before the traces, which take a reference to it, and therefore destroyed after
    // them.
    Application application;
    Traces traces{application};
    StandalonePlayer* player = nullptr;
};

// Each scene is printed by the menu, which makes the movie as wide as the paper, so page and
// window can be compared pixel by pixel at zoom 1. After that the test makes sure that printing
// has not changed the window and that the document does not depend on the screen's density.
TEST_F(Print, LooksAsInTheWindow) {
    // Put before the scripts of those scenes that need filled squares. A square is drawn from the
    // sprite's own origin and the sprite is returned, so the scene can move, turn or mask it
    // afterwards. The text ends with a newline, so the scene's own lines can follow directly.
    const std::string box = R"(function box(color, size, parent) {
  var made = parent.addChild(new Sprite());
  made.graphics.beginFill(color);
  made.graphics.drawRect(0, 0, size, size);
  return made;
}
)";
    // A source mixes lines that begin with #, which describe shapes, clips and frames, with lines
    // of script. Scenes that name no language are built for the first machine; the header with the
    // stage of 200 by 200 is added in the loop and must not be given here.
    const struct {
        const char* what;
        std::string source;
        odc::Language language = odc::Language::kOd2;
    } scenes[] = {
        {"shapes that share an edge, a hole, curves",
         "#shape s\nfill FF8000\nM 20 20 L 100 20 L 100 100 L 20 100 Z\nM 40 40 L 40 80 L 80 80 L 80 40 Z\n"
         "fill 0060C0\nM 100 20 L 180 20 L 180 100 L 100 100 Z\nfill 008040\nE 100 150 70 35\n#end\n#place s "
         "- 1\n"},
        {"lines, joined and capped in all ways",
         "#shape s\nline 9 C00000\nM 20 20 L 90 30 L 40 70\nline 9 0000C0 join=miter cap=square\n"
         "M 120 20 L 180 30 L 130 70\nline 7 008000 join=bevel cap=none\nM 20 120 Q 100 60 180 140 L 60 "
         "180\n#end\n"
         "#place s - 1\n"},
        {"gradients and a turned bitmap through a hole",
         "#shape g\nfill linear 0 0 90 0 FF0000 0000FF\nM 0 0 L 90 0 L 90 90 L 0 90 Z\nM 30 30 L 30 60 L 60 "
         "60 L 60 30 Z\n"
         "fill radial 150 45 45 FFFFFF 006000\nM 105 0 L 195 0 L 195 90 L 105 90 Z\n#end\n#place g - "
         "1\n#clip c\n"
         "#end\n#place c c 2 100 110\nvar b = new zindo.display.BitmapData(40, 40, true, 0);\n"
         "b.fillRect(new zindo.geom.Rectangle(0, 0, 40, 20), 0xFF00A0A0);\nc.attachBitmap(b, 1); c._rotation "
         "= 30;\n"
         "c._xscale = c._yscale = 150;\n"},
        {"masks of a timeline and of a script, a scroll rectangle",
         "#box red 80 80 D00000\n#box blue 80 80 0000D0\n#shape e\nfill 000000\nE 40 40 30 20\n#end\n#clip "
         "m\n#place e - 1\n"
         "#end\n#place m - 1 10 10 clip=2\n#place red - 2 10 10\n#clip a\n#place blue - 1\n#end\n#place a a "
         "5 110 10\n"
         "#place m n 6 110 10\n#clip r\n#place red - 1\n#place blue - 2 40 40\n#end\n#place r r 7 10 110\n"
         "a.setMask(n); r.scrollRect = new zindo.geom.Rectangle(20, 20, 50, 50);\n"},
        {"text in a font of the device",
         "#text t 1 10 10 180 80\nt.text = 'Print \xC3\x84'; t.border = true;\nvar f = new "
         "TextFormat('_sans', 36, "
         "0x003080);\n"
         "t.setTextFormat(f);\n"},
        {"a mask that is a text in a font of the device",
         "#box red 180 180 D00000\n#clip a\n#place red - 1\n#end\n#place a a 1 10 10\n#clip m\n"
         "#text t 1 30 30 90 60\n#end\n#place m m 2\nm.t.text = 'Mask'; a.setMask(m);\n"},
        {"text lines in fonts of the movie and of the device, turned, with a graphic, and as a mask",
         R"(#tag 91 $font 04 "Sans" 00 @/usr/share/fonts/opentype/cantarell/Cantarell-Regular.otf
var own = new FontDescription("Sans", "normal", "normal", "embeddedCFF"), device = new FontDescription("_sans");
function add(content, x, y, rotation = "rotate0") {
  var line = new TextBlock(content, null, null, rotation).createTextLine(null, 200);
  line.x = x; line.y = y;
  return addChild(line);
}
var box = new Shape();
box.graphics.beginFill(0x008040);
box.graphics.drawRect(0, 0, 30, 20);
add(new GroupElement(new <ContentElement>[new TextElement("Lines", new ElementFormat(own, 34, 0x003080)),
    new GraphicElement(box, 30, 20, new ElementFormat(own, 34))]), 10, 40);
add(new TextElement("small letters", new ElementFormat(own, 13, 0xA00000)), 10, 65);
add(new TextElement("Device", new ElementFormat(device, 34, 0x003080)), 10, 105);
add(new TextElement("Down", new ElementFormat(device, 30, 0x800080)), 165, 70, "rotate90");
var bar = new Sprite();
bar.graphics.beginFill(0xFFC080);  // pale: what clips is a little wider on paper
bar.graphics.drawRect(0, 120, 200, 70);
addChild(bar).mask = add(new TextElement("Mask", new ElementFormat(own, 60)), 5, 180);
)",
         odc::Language::kOd3},
        {"objects that have left their parents' planes, with what is in them",
         box + R"(for (var i = 0; i < 4; i++) {
  var outer = box(0xC00000, 80, this), inner = box(0x0000C0, 40, outer);
  outer.x = 10 + i % 2 * 100; outer.y = 10 + int(i / 2) * 100;
  inner.x = inner.y = 20;
  if (i != 1) outer.rotationY = 40;
  if (i > 0) inner.rotationX = 40;
  if (i == 3) outer.scrollRect = new Rectangle(10, 10, 60, 60);
}
)",
         odc::Language::kOd3},
        {"what has its mask in another plane",
         box +
             R"(var card = addChild(new Sprite()), below = box(0xC00000, 90, this), beside = box(0x0000C0, 90, this);
card.x = 20; card.y = 10; card.rotationY = 60;
below.mask = box(0, 70, card);
beside.x = 100; beside.y = 100;
beside.mask = box(0, 70, this);
beside.mask.x = beside.mask.y = 110; beside.mask.rotationX = 60;
box(0x008040, 30, this).x = 160;
)",
         odc::Language::kOd3},
        {"lines with gradients, lines that keep their width, and hairlines", R"(#shape s
line 12 linear 20 0 180 0 FF0000 0000FF
M 20 30 Q 100 90 180 30
line 8 006000 scale=none
M 20 100 L 180 100
line 0.05 000000
M 20 120 L 180 120
M 20 140 L 180 140
#end
#place s - 1
)"},
        {"what shows others through it, with a text on top", R"(#box bar 30 180 208040
#shape sun
fill radial 50 50 50 FF8000 FF800000
E 50 50 50 50
#end
#box pane 90 80 C00000
#clip group
#place pane - 1
#place bar - 2 60 0
#end
#place bar - 1 20 10
#place bar - 2 120 10
#place sun - 3 0 10
#place sun - 4 100 10 blend=3
#place group - 5 10 110 alpha=0.5
#place pane - 6 110 110 scale=0.6 filter=shadow:000000,8,8,45,12,1,1
#text t 7 20 130 160 40
t.text = "On top";
t.setTextFormat(new TextFormat("_sans", 30, 0));
)"},
        {"a filter of an old movie on what is as large as the paper",
         "#box bar 260 100 0060C0\n#clip c\n#place bar - 1\n#end\n#place bar - 1 0 180\n"
         "#place c - 2 -30 40 filter=blur:40,40,8\n"},
        {"a shadow on what is much wider than the paper",
         "#box bar 2800 60 0060C0\n#clip c\n#place bar - 1\n#end\n#place bar - 1 0 180\n"
         "#place c - 2 -1300 40 filter=shadow:000000FF,4,4,90,40,1,1\n"},
        {"texts that fill their fields, are cut off, or have been scrolled", R"(#text a 1 5 5 90 190
#text b 2 105 5 50 20
#text c 3 160 5 35 20
#text d 4 105 60 90 40
#text e 5 105 120 60 24
for (var name in {a: 1, b: 1, c: 1, d: 1, e: 1}) {
    this[name].border = true;
    this[name].setNewTextFormat(new TextFormat("_sans", 14, 0));
}
a.wordWrap = a.multiline = d.multiline = true;
a.text = "This text fills its field to the last line, and no word of it may be lost when it is printed.";
a._height = a.textHeight + 4;
b.text = "Wide words in a cell";
c.text = "Next";
for (var i = 1; i < 20; i++) d.text += "line " + i + "\n";
d.scroll = 9;
e.text = "Words that have gone to the left";
e.hscroll = e.maxhscroll;
)"},
        {"a ring as a mask, spots on each other as a mask, and a filter that reckons in pixels",
         R"(function shape(color) {
  var made = addChild(new Shape()) as Shape;
  made.graphics.beginFill(color);
  return made;
}
var disc = shape(0x008040), ring = shape(0), edges = shape(0x0000C0);
disc.graphics.drawRect(0, 0, 110, 110);
ring.graphics.drawCircle(55, 55, 50);
ring.graphics.drawCircle(80, 55, 28);
ring.graphics.drawRect(70, 30, -30, 50);
disc.mask = ring;
var seen = shape(0xC00000), spots = shape(0);
seen.graphics.drawRect(120, 0, 80, 110);
spots.graphics.drawRect(125, 5, 40, 60);
spots.graphics.drawRect(130, 10, 20, 20);
spots.graphics.beginFill(0);
spots.graphics.drawRect(190, 30, -50, 60);
seen.mask = spots;
edges.graphics.drawRect(120, 120, 60, 60);
edges.filters = [new ConvolutionFilter(9, 1, [1, 0, 0, 0, 0, 0, 0, 0, 1], 2)];
)",
         odc::Language::kOd3},
        {"leaves on each other as a mask, drawn in either direction with two curves each",
         R"(var seen = addChild(new Shape()), leaves = addChild(new Sprite());
seen.graphics.beginFill(0xC00000);
seen.graphics.drawRect(0, 0, 200, 200);
for (var side = -50; side <= 50; side += 100) {
  with (leaves.addChild(new Shape())) {
    graphics.beginFill(0);
    graphics.moveTo(100, 20);
    graphics.curveTo(100 + side, 100, 100, 180);
    graphics.curveTo(100 - side, 100, 100, 20);
  }
}
seen.mask = leaves;
)",
         odc::Language::kOd3},
        {"a shape that has grown, and a shadow that lies far off, in space",
         "#morph m\nfill 0000C0\nM 0 0 L 30 0 L 30 30 L 0 30 Z\n#to\n"
         "M 0 0 L 90 0 L 90 90 L 0 90 Z\n#end\n#clip grown\n#place m - 1 ratio=60000\n#end\n"
         R"(#place grown g 1 10 10
var card = addChild(new Sprite()), box = card.addChild(new Shape());
box.graphics.beginFill(0xC00000);
box.graphics.drawRect(0, 0, 40, 40);
box.filters = [new DropShadowFilter(60, 45, 0, 1, 8, 8, 1)];
card.x = card.y = 100;
card.rotationX = g.rotationY = 10;
graphics.beginFill(0x008040);
graphics.drawRect(150, 10, 40, 40);
)",
         odc::Language::kOd3},
        {"backgrounds of masked things, which are cut only where no picture is kept",
         box + R"(for (var i = 0; i < 4; i++) {
  var seen = box(0xC00000, 70, this), hole = box(0, 40, this);
  seen.x = 20 + i % 2 * 100; seen.y = 20 + int(i / 2) * 100;
  hole.x = seen.x + 20; hole.y = seen.y + 20;
  seen.mask = hole;
  seen.opaqueBackground = 0x0080FF;
  seen.cacheAsBitmap = i > 0;
  hole.cacheAsBitmap = i > 1;
}
seen.graphics.clear();  // the last one's background reaches further than what is in it
box(0xC00000, 10, seen);
with (box(0xC00000, 10, seen)) x = y = 40;
seen.x = 150;
seen.rotation = 45;
)",
         odc::Language::kOd3},
        {"a column and a mask that go on far beyond the paper", box + R"(var seen = box(0x0000C0, 180, this);
for (var x = 0; x <= 100; x += 100) {
  var far = addChild(new Shape());
  far.graphics.beginFill(0xC00000);
  far.graphics.moveTo(x, -11000);
  far.graphics.lineTo(x + 40, -11000);
  far.graphics.lineTo(x + 90, 11000);
  far.graphics.lineTo(x + 50, 11000);
}
seen.mask = far;
)",
         odc::Language::kOd3},
        {"mask layers with nothing in them, or only lines",
         "#clip empty\n#end\n#shape lines\nline 3 000000\nM 0 0 L 200 0\n#end\n#box b 80 80 0000C0\n"
         "#place empty e 1 clip=2\n#place b - 2 10 10\n#place lines - 3 clip=4\n#place b - 4 110 110\n"},
    };
    // The window is closed at the end of each round, so that window 0 is the one of the scene at
    // hand.
    for (const auto& scene : scenes) {
        open((scene.language == odc::Language::kOd3 ? "#movie 10 200x200 20\n" : "#movie 8 200x200 20\n") +
                 std::string(scene.source),
             scene.language);
        // Taken before anything is printed, as it serves twice: as the model for the page and as
        // the state to which the window has to return.
        const Picture screen = ofWindow();
        const std::string document = printByMenu();
        const std::vector<Picture> pages = rendered(document);
        ASSERT_EQ(pages.size(), 1u) << scene.what;
        // The limit leaves room for edges that Ghostscript smooths in another way, but lies below
        // the 70 that a shift of a pixel and a half gives.
        EXPECT_LE(difference(pages[0], screen), 50) << scene.what;
        // A page that consists of one big picture could look right as well. The operator on a line
        // of its own is taken as the sign that the drawing has reached the printer as paths.
        EXPECT_NE(document.find("\nNP\n"), std::string::npos) << scene.what << ": as paths";
        // Gives the movie time to show a frame after the job, since something left changed by
        // printing may come to light only when the window is drawn again.
        host::step(100);
        EXPECT_LE(difference(ofWindow(), screen), 0) << scene.what << ": the window afterwards";
        host::setScreenDensity(2);
        // The whole text is compared, not the rendered page: at two dots per pixel the document
        // has to be the same to the last character. EXPECT_TRUE keeps a failure from writing out
        // two long documents.
        EXPECT_TRUE(printByMenu() == document) << scene.what << ": from a scaled screen";
        // The density belongs to the host and would otherwise still be 2 when the next scene's
        // window is compared with its page.
        host::setScreenDensity(1);
        host::sendClose(host::window(0));
    }
}

// A page is rendered with 8 by 8 dots for each pixel of the window, and the dot in the middle of
// each is compared with a grey that is worked out by a formula. This finds single pixels that are
// lost, doubled or smeared, which the comparison by blocks would let through.
TEST_F(Print, PicturesKeepEachOfTheirPixels) {
    constexpr int kZoom = 8;
    // Black and white bars and squares of two pixels, and the corner of a small photo.
    const struct {
        const char *what, *source;
        // Restates what the scene's script draws. In the barcode a bar is 2 pixels wide, so x / 2
        // is its number: at x = 2 that is 1, 1 % 7 is less than 3 and the bar is black; at x = 4
        // it is 2, 4 % 7 is not, and it is white. The enlarged photo has the middle of column k at
        // 40 * k + 20, so x = 60 gives 60 and x = 100 gives 120.
        std::function<int(int x, int y)> grey;  // of a pixel in the window
        int tolerance = 0;
    } scenes[] = {
        {"a barcode",
         "var b = new zindo.display.BitmapData(97, 1, false, 0xFFFFFF);\n"
         "for (var x = 0; x < 97; x++) if (x * x % 7 < 3) b.setPixel(x, 0, 0);\n"
         "this.createEmptyMovieClip('c', 1); c.attachBitmap(b, 1); c._xscale = 200; c._yscale = 20000;\n",
         [](int x, int) { return x >= 194 || x / 2 * (x / 2) % 7 >= 3 ? 255 : 0; }},
        {"a fill that repeats",
         "var b = new zindo.display.BitmapData(4, 4, false, 0xFFFFFF);\n"
         "b.fillRect(new zindo.geom.Rectangle(0, 0, 2, 2), 0); b.fillRect(new zindo.geom.Rectangle(2, 2, 2, "
         "2), 0);\n"
         "beginBitmapFill(b); lineTo(200, 0); lineTo(200, 200); lineTo(0, 200); endFill();\n",
         [](int x, int y) { return (x / 2 + y / 2) % 2 * 255; }},
        {"a photo, enlarged",
         "var b = new zindo.display.BitmapData(5, 5, false, 0);\n"
         "for (var x = 0; x < 5; x++) for (var y = 0; y < 5; y++) b.setPixel(x, y, 0x010101 * 60 * x);\n"
         "this.createEmptyMovieClip('c', 1); c.attachBitmap(b, 1, 'auto', true); c._xscale = c._yscale = "
         "4000;\n",
         [](int x, int) { return std::clamp(60 * (x - 20) / 40, 0, 240); }, 8},
    };
    for (const auto& scene : scenes) {
        open("#movie 8 200x200 20\n" + std::string(scene.source));
        // The scenes draw in grey only, which is why it is enough to look at one colour of the
        // page below.
        const std::string document = printByMenu();
        const std::vector<Picture> pages = rendered(document, kZoom);
        ASSERT_EQ(pages.size(), 1u) << scene.what;
        // One image for the whole scene: a picture that is cut into several could still have the
        // right pixels at this zoom.
        EXPECT_EQ(count(document, "/ImageMatrix"), 1) << scene.what << ": viewers show where two meet";
        int wrong = 0;
        // Samples 199 by 199 pixels; the last column and row are left out. For x = 10 the dot at
        // 10 * 8 + 4 = 84 is read, as far as possible from the neighbouring pixels.
        for (int y = 0; y < kSide - 1; ++y)
            for (int x = 0; x < kSide - 1; ++x)
                wrong += std::abs(pages[0].at(x * kZoom + kZoom / 2, y * kZoom + kZoom / 2)[0] -
                                  scene.grey(x, y)) > scene.tolerance;
        EXPECT_EQ(wrong, 0) << scene.what;
        host::sendClose(host::window(0));
    }
}

// Reads the widths from the document itself, as lines this thin cannot be measured in a rendered
// page. The stage has as many pixels as the paper has points, so a pixel of the movie is a point,
// and the clip's scale of 0.1 makes a line of 20 two points wide: 2 * 4.17 is rounded to 8 dots.
TEST_F(Print, LinesAreAsThinAsOnPaper) {
    // Ten times as large as they show.
    open(R"(#movie 8 595x842 20
#clip staff
#shape s
line 1 000000
M 0 100 L 900 100
line 4 000000
M 0 200 L 900 200
line 20 000000
M 0 300 L 900 300
line 0.05 000000
M 0 400 L 900 400
#end
#place s - 1
lineStyle(0.5, 0); moveTo(0, 600); lineTo(900, 600);
lineStyle(2, 0); moveTo(0, 700); lineTo(900, 700);
#end
#place staff - 1 scale=0.1
)");
    std::istringstream lines(printByMenu());
    std::string widths;
    // Takes the text before the first blank of each line that sets a width, which relies on the
    // number standing at the beginning of that line.
    for (std::string line; std::getline(lines, line);)
        if (line.find(" setlinewidth") != line.npos) widths += line.substr(0, line.find(' ')) + " ";
    // The lines of 0.5 and 0.05 are expected at 4 dots, about a point, and so are not made thinner
    // by the scale. The line of 1 would be 0.4 dots and is kept at 1, the least that is set here;
    // those of 2 and 4 come to 0.8 and 1.7 and are rounded to 1 and 2.
    EXPECT_EQ(widths, "4 1 1 2 8 4 ") << "dots, of which a point has 4.17; the clip's own lines come first";
}

// One column of 760 pixels is printed three times: on a single page, cut into four strips of 190,
// and in the same strips as pictures. The first gives the number of outlines to expect in total,
// the last shows what each strip has to look like.
TEST_F(Print, WhatGoesOnOverManyPagesIsCutAmongThem) {
    // Follows from the script below, 760 / 190, and has to be changed together with it.
    constexpr int kPages = 4;
    const struct {
        const char *what, *fill;  // the clip c with its field t
    } contents[] = {
        {"device fonts, kept as a picture",
         "c.t.setNewTextFormat(new TextFormat('_sans', 15, 0)); c.cacheAsBitmap = true; c.t.text = "
         "lines('Letters, jg\xC3\x84 ');"},
        {"fonts of the movie",
         "c.t.embedFonts = true; c.t.setNewTextFormat(new TextFormat('F', 15, 0)); c.t.text = lines('ABA');"},
        {"turned, in fonts of the movie",
         "c.t.embedFonts = true; c.t.setNewTextFormat(new TextFormat('F', 15, 0)); c.t.text = lines('ABA');"
         "c.t._rotation = 90; c.t._x = 760; turned = true;"},
        {"a drawing",
         "c.t._visible = false;\n"
         "for (var y = 5; y < 750; y += 20) { c.lineStyle(3, 0); c.moveTo(10, y); c.lineTo(150, y + 15);\n"
         "c.lineStyle(); c.beginFill(0x8000); c.moveTo(160, y); c.lineTo(190, y); c.lineTo(175, y + 15);\n"
         "c.endFill(); }"},
    };
    // The script chooses by its own counter of clicks what it prints, so the order of the three
    // documents is fixed by the order of the clicks. The turned field runs sideways, hence its
    // strips are cut along x instead of y.
    for (const auto& content : contents) {
        SCOPED_TRACE(content.what);
        open(std::string(R"(#movie 9 200x200 20
#tag 48 $font 80 01 01 46 03 00 08 00 08 00 08 00 23 00 10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 42 63 00 02 00 00 00 00 58 02 58 02 58 02 00 00 00 00 00
#clip text
#text t 1 0 0 200 760
#end
#place text c 1
c.t.multiline = true;
var turned = false, clicks = 0;
function lines(words) {
  var all = "";
  for (var i = 0; i < 300; i++) all += words + "\n";
  return all;
}
_root.onMouseDown = function() {
  var job = new PrintJob(), height = clicks ? 190 : 760;
  job.start();
  for (var at = 0; at < 760; at += height)
    job.addPage("c", turned ? {xMin: at, xMax: at + height, yMin: 0, yMax: 200} : {xMin: 0, xMax: 200, yMin: at, yMax: at + height},
                {printAsBitmap: clicks == 2});
  job.send();
  clicks++;
};
)") + content.fill +
             "\n");
        std::string documents[3];  // all on a page, on several pages, these as pictures
        // Walks through the array by reference, so each click fills the next entry. The dialog is
        // asked once per job and needs its answer anew each time.
        for (std::string& document : documents) {
            host::answer(0, {});
            host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
            const std::vector<std::string> printed = host::printed();
            ASSERT_EQ(printed.size(), 1u);
            document = printed[0];
        }
        const int outlines = count(documents[0], " MT\n");
        EXPECT_GT(outlines, 50);
        // Strips that each carried the whole column would have four times the outlines of the
        // single page. Half as many again is allowed, since what lies across a cut belongs to two
        // pages.
        EXPECT_LT(count(documents[1], " MT\n"), outlines * 3 / 2);
        // At zoom 3 a point is about a pixel, so a strip of 200 by 190 points fills nearly the
        // whole square of 200 pixels that is compared.
        const std::vector<Picture> pages = rendered(documents[1], 3), pictures = rendered(documents[2], 3);
        ASSERT_EQ(pages.size(), size_t(kPages));
        for (int page = 0; page < kPages; ++page)
            EXPECT_LE(difference(pages[size_t(page)], pictures[size_t(page)]), 60) << page;
        host::sendClose(host::window(0));
    }
}

// The colour in the middle of each page.
std::string colorsOf(const std::string& document) {
    // A letter per page, in the order of the pages: white is asked for first, as it has much red
    // as well, and anything dark gives a question mark. This suits pages that are filled, as by
    // the menu or the action. With a script's addPage a pixel is a point, so a clip of 200 reaches
    // only 67 pixels across and the middle is paper.
    std::string colors;
    for (const Picture& page : rendered(document)) {
        const auto& [red, green, blue] = page.at(kSide / 2, kSide / 2);
        colors += red > 128 ? (green > 128 ? 'w' : 'r') : green > 128 ? 'g' : blue > 128 ? 'b' : '?';
    }
    return colors;
}

// Red, green and blue, a frame each.
constexpr const char* kThreeFrames =
    "#box r 200 200 FF0000\n#box g 200 200 00FF00\n#box b 200 200 0000FF\n#place r - 1\n#frame%s\n#move 1 "
    "character=g\n"
    "#frame%s\n#move 1 character=b\nstop();\n";

// The two arguments go directly after the #frame of the second and third frame. They can be a
// label such as " #p", or begin with a newline and add a line of their own to that frame. The
// buffer takes 299 characters, of which the frames need about 140; longer arguments would be cut
// off.
std::string threeFrames(const char* second = "", const char* third = "") {
    char text[300];
    std::snprintf(text, sizeof text, kThreeFrames, second, third);
    return text;
}

// Without labels there is one page, with the third frame at which the movie has stopped. With
// labels in either case of the letter, the second and third frame become the pages, and the first
// is left out although it is there.
TEST_F(Print, TheMenuPrintsTheFrameThatIsShownOrThoseThatAreLabelled) {
    open("#movie 8 200x200 20\n" + threeFrames());
    EXPECT_EQ(colorsOf(printByMenu()), "b");
    // The answer of -1 dismisses the dialog. The command is sent by hand here, because printByMenu
    // would queue an answer that accepts.
    host::answer(-1, {});
    host::sendMenu(host::window(0), kFileMenu, 4);
    EXPECT_TRUE(host::printed().empty()) << "cancelled";
    host::sendClose(host::window(0));

    open("#movie 8 200x200 20\n" + threeFrames(" #p", " #P"));
    // Drops messages from before, so that the comparison two lines on sees just the one dialog.
    host::shown();
    EXPECT_EQ(colorsOf(printByMenu()), "gb");
    EXPECT_EQ(host::shown(), std::vector<std::string>{"Print\nPages: 1 to 2"});
    // Page numbers count the labelled frames, not the frames of the movie: page 2 is the third
    // frame and therefore blue.
    EXPECT_EQ(colorsOf(printByMenu({"2", "2"})), "b");
    EXPECT_EQ(colorsOf(printByMenu({"1", "2", "2", "2"})), "b") << "of several ranges";
    // Counted from 0, so this is the third frame, where stop() has left the movie before the pages
    // were gone through.
    EXPECT_EQ(player->rootMovie->currentFrame, 2);
}

// The movie prints from its second frame, so the answer is given before it is opened. The range 7
// to 7 asks for a page that the movie does not have, and no document comes out.
TEST_F(Print, AKeptPictureStaysWholeWhenItsClipHasNoneOfTheWantedPages) {
    host::answer(0, {"1", "1", "7", "7"});
    open(R"(#movie 8 200x200 20
#box red 60 60 C00000
#box blue 20 20 0000C0
#clip c
#place red - 1
#end
#place c c 1 120 120
c.cacheAsBitmap = true;
#frame
getURL("print:#bmovie", "c");
#frame
#place blue - 2 140 140
#frame
#remove 2
stop();
)");
    EXPECT_TRUE(host::printed().empty());
    // The blue square lay over this place, from 140 to 160, and has been removed after the job.
    // What appears again must be the clip's kept picture with its red, which would be missing if
    // the printing without pages had left that picture empty.
    EXPECT_EQ(ofWindow().at(150, 150), (std::array{0xC0, 0, 0}));
}

// The movie stands in its third frame. The page before it shows the sheet as the script has left
// it, red and not the blue with which it began; the first has the cover instead and the last has
// nothing, hence green, red and white.
TEST_F(Print, WhatOtherPagesLackStaysAsTheUserHasLeftIt) {
    for (const odc::Language language : {odc::Language::kOd2, odc::Language::kOd3}) {
        const bool isOd2 = language == odc::Language::kOd2;
        // Only the first machine has these handlers. They make it audible when the sheet is taken
        // away or brought back for a page, which must happen without the movie's scripts hearing
        // of it.
        const std::string handler = isOd2 ? "#on load unload\ntrace('load or unload');\n#end\n" : "";
        // A clip made by a script, whose line of 40 pixels shows in the window. Its depth makes it
        // a candidate for removal when other frames are visited, so both its picture and its
        // silence are checked.
        const std::string placed =  // among the depths of the timeline
            isOd2 ? "createEmptyMovieClip('own', -16000);\nown.lineStyle(40, 0);\nown.lineTo(9, 0);\n"
                    "own.onUnload = function() { trace('unload'); };\n"
                  : "";
        open(R"(#movie 9 200x200 20
#clip sheet
#text t 1 0 0 200 200
t.background = true; t.backgroundColor = 0x0000FF;
#end
#box cover 200 200 00FF00
#frame +0 #p
#place cover - 1
#frame #p
#remove 1
#place sheet s 1
)" + handler + R"(#frame
stop();
s.t.backgroundColor = 0xFF0000;
)" + placed + R"(#frame #p
#remove 1
)",
             language);
        const Picture screen = ofWindow();
        // Throws away what the handlers have said while the movie was opened, so that anything
        // found later comes from printing.
        traces.take();
        EXPECT_EQ(colorsOf(printByMenu()), "grw");
        host::step(100);
        EXPECT_EQ(difference(ofWindow(), screen), 0);
        EXPECT_EQ(traces.take(), "");
        host::sendClose(host::window(0));
    }
}

// The pages are compared with windows that have really gone to those frames. The script first
// removes, raises, moves and masks some of what the timeline has placed, which is where going
// through the frames for printing could differ from playing them.
TEST_F(Print, EachPageIsWhatTheWindowWouldShowThereAndTheFormStaysAsItIs) {
    const struct {
        std::string script;
        odc::Language language;
    } movies[] = {
        {"hint.swapDepths(100); hint.removeMovieClip(); below.swapDepths(above); below._x = 30;\n"
         "createEmptyMovieClip('own', 7).lineStyle(40, 0xC000C0); own.lineTo(0, 200);\n"
         "onMouseDown = function() { gotoAndStop(1 + Math.floor(_xmouse / 50)); };\n",
         odc::Language::kOd2},
        {"removeChild(hint); addChild(below).x = 30; above.mask = addChildAt(new Shape(), 0);\n"
         "above.mask.graphics.beginFill(0); above.mask.graphics.drawRect(0, 0, 100, 200);\n"
         "stage.addEventListener('mouseDown', function() { gotoAndStop(1 + int(mouseX / 50)); });\n",
         odc::Language::kOd3}};
    // The movie stops in its second frame, so the job has to go back for one page and ahead for
    // two, starting from what the script has changed.
    for (const auto& [script, language] : movies) {
        const std::string source = R"(#movie 9 200x200 20
#box r 100 60 FF0000
#box g 60 100 00C000
#box b 100 100 0000FF
#button knob g r r g
#end
#button lamp b b b b
#end
#clip red
#place r - 1
#text inner 2 0 0 50 50
#end
#clip blue
#place b - 1
#end
#clip panel
#place knob - 1
#end
#frame +0 #p
#place red below 2
#place blue above 3 50 50
#place red hint 4 0 140
#place red - 8 -40 110
#frame #p
stop();
below.inner.background = true;
)" + script + R"(#frame #p
#move 4 x=100
#place panel - 5 140 0
#place knob - 6 140 100
#frame #p
#remove 3
#place blue above 3
#move 6 character=lamp
#move 8 character=blue
)";
        open(source, language);
        const Picture screen = ofWindow();
        const std::string document = printByMenu();
        // Printing a second time shows whether the first job has left anything behind that does
        // not yet show in the window.
        EXPECT_TRUE(printByMenu() == document);
        host::step(100);
        EXPECT_EQ(difference(ofWindow(), screen), 0);
        const std::vector<Picture> pages = rendered(document);
        ASSERT_EQ(pages.size(), 4u);
        // Each page gets a movie of its own, opened anew, so that its frame is reached directly
        // from the second and not by way of the frames checked before. A click at 25, 75, 125 or
        // 175 sends it to frame 1, 2, 3 or 4, as the script divides by 50 and adds 1.
        for (int page = 0; page < 4; ++page) {
            host::sendClose(host::window(0));
            open(source, language);
            host::sendMouse(host::window(0), {host::MouseInput::kDown, page * 50 + 25, 195, 1});
            host::step(100);
            EXPECT_LE(difference(pages[size_t(page)], ofWindow()), 50) << page + 1;
        }
        host::sendClose(host::window(0));
    }
}

// The first two pages are white because the script has removed the clip, and moving it in the
// second frame must not bring it back. The third frame removes and places it anew, under the same
// name and depth, and that one has to show in red.
TEST_F(Print, WhatAnotherPageBringsAnewShowsThereThoughItsLikeHasBeenRemoved) {
    for (const auto& [script, language] :
         {std::pair("hint.swapDepths(100); hint.removeMovieClip();\n", odc::Language::kOd2),
          {"removeChild(hint);\n", odc::Language::kOd3}}) {
        open(std::string(R"(#movie 9 200x200 20
#box r 200 200 FF0000
#clip red
#place r - 1
#end
#frame +0 #p
#place red hint 1
stop();
)") + script + "#frame #p\n#move 1 x=1\n#frame #p\n#remove 1\n#place red hint 1\n",
             language);
        EXPECT_EQ(colorsOf(printByMenu()), "wwr");
        host::sendClose(host::window(0));
    }
}

// The script raises the blue clip above the red box. They overlap by 18 by 4 pixels, from 125 to
// 143 across and from 72 to 76 down, so an order that is restored wrongly can be seen there: the
// block at 128, 72 would have half its pixels wrong, which gives 127.
TEST_F(Print, WhatPagesMoveIsBackInItsPlaceAmongWhatScriptsHaveRaised) {
    open(R"(#movie 9 200x200 20
#box r 90 40 FF0000
#box b 40 40 0000FF
#clip blue
#place b - 1
#end
#frame +0 #p
#text t 1 0 0 60 30
#place blue - 4 125 36
gotoAndStop(2);
#frame #p
#place r - 7 53 72
#remove 1
addChild(getChildAt(0));
#frame #p
#move 7 x=87
)",
         odc::Language::kOd3);
    const Picture screen = ofWindow();
    // The red box begins at 53, 72 in the second frame. Finding it here makes sure that the script
    // has gone on to that frame before the job, which otherwise would have nothing to put back.
    EXPECT_EQ(screen.at(60, 80), (std::array{255, 0, 0}));
    EXPECT_NE(printByMenu(), "");
    host::step(100);
    EXPECT_EQ(difference(ofWindow(), screen), 0);
}

// By then all frames have been run, and what has left before a page need not come again.
TEST_F(Print, PagesLookTheSameWhenTheyArePrintedAgain) {
    // Shared by the two movies in which a blue sprite from a script lies over a green box from the
    // timeline. Their further frames change only what the timeline has placed.
    const std::string withChild = R"(#movie 9 200x200 20
#box r 200 200 FF0000
#box g 200 200 00FF00
#frame +0 #p
#place g - 5
with (addChild(new Sprite())) { graphics.beginFill(0x0000FF); graphics.drawRect(0, 0, 200, 200); }
stop();
)";
    const struct {
        const char* what;
        std::string source;
        const char* colors;
        odc::Language language;
    } movies[] = {
        {"two in one depth, of which one goes", R"(#movie 5 200x200 20
#box r 200 200 FF0000
#box g 200 200 00FF00
#frame +0 #p
#place r - 1
stop();
#frame #p
#tag 26 06 01 00 $g 00
#frame #p
#tag 28 01 00
#frame #p
#tag 28 01 00
#tag 26 06 01 00 $g 00
)",
         "rrrg", odc::Language::kOd2},
        {"what a script has added, and others below it", withChild + R"(#frame #p
#place g - 4
#frame #p
#remove 5
#place r - 3
#frame #p
#remove 4
)",
         "bbbb", odc::Language::kOd3},
        {"what a script has added, and pages that begin anew above it", withChild + R"(#frame #p
#remove 5
#place r - 3
#frame #p
#remove 3
#place r - 1
#place g - 2
#frame #p
#remove 2
)",
         "brgr", odc::Language::kOd3},
    };
    for (const auto& movie : movies) {
        open(movie.source, movie.language);
        // The same window prints twice. The first round goes through frames that the movie has not
        // shown yet, the second through frames already visited, and both have to give the same
        // letters.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(colorsOf(printByMenu()), movie.colors) << movie.what;
        host::sendClose(host::window(0));
    }
}

#ifndef ZINDO_ADDRESS_SANITIZER  // which keeps what is freed for a while
// Outside the test because the sink for traces is a plain function that returns nothing, so it has
// to leave its result where the test can find it.
int64_t megabytesInUse;
// Has the signature of a trace sink, so a script can have the memory measured at a moment of its
// choosing by tracing something. The arguments are not used.
void noteMemory(void*, const char*) {
    int64_t all, resident;
    std::ifstream("/proc/self/statm") >> all >> resident;
    // The second number in statm is resident memory in pages of memory, here taken as 4 KiB. There
    // are 256 of those in a megabyte, hence the shift by 8: 25600 pages give 100.
    megabytesInUse = resident >> 8;
}

// Goes through 100 frames with 60 new text fields in each, 6000 in all, within one job. Memory
// must not grow with the number of pages, which it would if the fields of pages already drawn were
// kept until the end.
TEST_F(Print, ALongReportTakesTheMemoryOfAPage) {
    constexpr int kPages = 100, kFields = 60;
    std::string frames;
    for (int i = 0; i < kPages * kFields; ++i) {
        const std::string depth = std::to_string(i % kFields + 1);
        // From the second page on, each field is preceded by the removal of the one that had its
        // depth on the page before, and the first of a page also begins a new frame. For i = 60
        // this is the frame and the removal at depth 1, for i = 61 only the removal at depth 2.
        if (i >= kFields) frames += (i % kFields ? "#remove " : "#frame\n#remove ") + depth + "\n";
        frames += "#text f" + depth + " " + depth + " 0 0 90 20\n";
    }
    // The script has the number of pages as a number of its own, which must agree with kPages. It
    // traces after the last page but before send(), so the measurement falls while the job is
    // still open.
    open(
        "#movie 9 200x200 20\nstop();\n"
        "stage.addEventListener('mouseDown', function(e:*):void { var job:PrintJob = new PrintJob();\n"
        "job.start();\n"
        "for (var i:int = 1; i <= 100; i++) job.addPage(MovieClip(root), null, null, i);\n"
        "trace('ends'); job.send(); });\n" +
            frames,
        odc::Language::kOd3);
    host::answer(0, {});
    application.globals.traceSink = noteMemory;
    // Measured by hand once the movie is open, so that loading its 6000 fields is not counted as
    // part of the job.
    noteMemory(nullptr, "");
    const int64_t before = megabytesInUse;
    host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
    EXPECT_EQ(host::printed().size(), 1u);
    EXPECT_LT(megabytesInUse, before + 50);
}
#endif

// The form stands in its first frame, where two fields have been filled by script. Printing its
// pages in the order 2, 1, 3, 2 makes the job leave and return to that frame several times, and
// the fields have to come through as the same objects with the same text.
TEST_F(Print, AFormThatPrintsItsPagesKeepsWhatIsWrittenInIt) {
    const std::string form = R"(#movie 9 200x200 20
#clip part
#text inner 1 0 0 90 20
#end
#clip form
stop();
#text who 1 0 0 90 20
#place part p 2
#frame
#remove 1
#remove 2
#text who 1 0 50 90 20
#place part p 3
#frame
#remove 1
#end
#place form form 1
)";
    // The shared script calls page() and frame(), which each language defines in its own way. In
    // the second machine addPage gives no result to be joined by &&, so its page() returns true by
    // itself.
    const struct {
        std::string source;
        odc::Language language;
    } movies[] = {{form + "function page(n) { return job.addPage(form, null, null, n); }\n"
                          "function frame() { return form._currentframe; }\n"
                          "_root.onMouseDown = printAll;\n",
                   odc::Language::kOd2},
                  {form + "import zindo.printing.*;\nvar job;\n"
                          "function page(n) { job.addPage(form, null, null, n); return true; }\n"
                          "function frame() { return form.currentFrame; }\n"
                          "stage.addEventListener('mouseDown', function(e) { printAll(); });\n",
                   odc::Language::kOd3}};
    for (const auto& movie : movies) {
        // For its first click the script asks twice about frame, object and texts, before and
        // after send(), so that a form which is put right only at the end of the job would be
        // noticed.
        open(movie.source + R"(
var field = form.who;
form.who.text = "Anna";
form.p.inner.text = "Berlin";
var byItself = true;
function printAll() {
    job = new PrintJob();
    job.start();
    if (byItself) {
        trace(page(2) && page(1) && page(3) && page(2));
        told();
    } else {
        form.gotoAndStop(2);
        job.addPage(form);
        form.gotoAndStop(3);
        job.addPage(form);
    }
    job.send();
    byItself ? told() : trace(frame());
    byItself = false;
}
function told() { trace([frame(), form.who == field, form.who.text, form.p.inner.text]); }
)",
             movie.language);
        for (const char* told :
             {"true 1,true,Anna,Berlin 1,true,Anna,Berlin ", "2 " /* the script has turned the pages */}) {
            host::answer(0, {});
            host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 150, 1});
            host::sendMouse(host::window(0), {host::MouseInput::kUp, 50, 150, 1});
            host::step(200);
            EXPECT_EQ(traces.take(), told);
            EXPECT_EQ(host::printed().size(), 1u);
        }
        host::sendClose(host::window(0));
    }
}

// The four frames each trace their number while the movie is opened. From then on two jobs go
// through frames again, one by the menu for the labelled frames and one by a script for frame 2,
// and no number may be heard another time.
TEST_F(Print, NoScriptOfAFrameRunsForAPageNorAfterwards) {
    const std::string frames =
        "trace(1);\n#frame #p\ntrace(2);\n#frame #p\ntrace(3);\n#frame\ntrace(4);\nstop();\n";
    // Cut off in the middle of the call, so that each language can put in its own way of naming
    // the main timeline.
    const std::string job = "var job = new PrintJob(); job.start(); job.addPage(";
    const struct {
        std::string source;
        odc::Language language;
    } movies[] = {{"_root.onMouseDown = function() { " + job + "0, null, null, 2); job.send(); };\n",
                   odc::Language::kOd2},
                  {"import zindo.printing.*;\nstage.addEventListener('mouseDown', function(e) { " + job +
                       "MovieClip(root), null, null, 2); job.send(); });\n",
                   odc::Language::kOd3}};
    for (const auto& movie : movies) {
        open("#movie 9 200x200 20\n" + movie.source + frames, movie.language);
        EXPECT_EQ(traces.take(), "1 2 3 4 ");
        EXPECT_NE(printByMenu(), "");
        host::answer(0, {});
        host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
        EXPECT_EQ(host::printed().size(), 1u);
        // Leaves time for scripts that might have been put off until after the job rather than
        // left out.
        host::step(200);
        EXPECT_EQ(traces.take(), "");
        host::sendClose(host::window(0));
    }
}

// When a movie traces something.
void closeWindow(void*, const char*) {
    // Asks for the close instead of closing on the spot, because a trace arrives from the midst of
    // a script that belongs to this very window.
    host::closeLater(host::window(0), 0);
}

// Each movie is printed twice, the second time with its window being closed during the job, and
// the two documents must be equal. The window may go only after the job has been finished with all
// its pages.
TEST_F(Print, PagesAreWholeThoughTheirWindowIsClosedMeanwhile) {
    std::string shapes;
    // Ten rows of ten dots, 20 pixels apart and each in its own depth: dot 37 goes to 140, 60 at
    // depth 38. The many clips give each page something to do and something to lose.
    for (int i = 0; i < 100; ++i)
        shapes += "#place dot - " + std::to_string(i + 1) + " " + std::to_string(i % 10 * 20) + " " +
                  std::to_string(i / 10 * 20) + "\n";
    const struct {
        const char* what;
        std::string source;
        odc::Language language;
    } movies[] = {
        {"by the menu", "stop();\n", odc::Language::kOd2},
        {"by a script",
         "_root.onMouseDown = function() { var job = new PrintJob(); job.start(); trace('started');\n"
         "for (var i = 0; i < 3; i++) { job.addPage(0); for (var n = 0; n < 5000; n++); }\n"
         "job.send(); };\n",
         odc::Language::kOd2},
        {"by a script of the second machine",
         "stage.addEventListener('mouseDown', function(e:*):void { var job:PrintJob = new PrintJob();\n"
         "job.start(); trace('started');\nfor (var i:int = 0; i < 3; i++) {\n"
         "job.addPage(MovieClip(root)); for (var end:int = getTimer() + 350; getTimer() < end;); }\n"
         "job.send(); });\n",
         odc::Language::kOd3}};
    for (const auto& movie : movies) {
        SCOPED_TRACE(movie.what);
        open("#movie 9 200x200 20\n#box b 9 9 0060C080\n#clip dot\n#place b - 1 5 5\n#end\n" + shapes +
                 movie.source,
             movie.language);
        // The movie for the menu has no script that traces, so it is told apart by its source and
        // is closed in another way below.
        const bool isByMenu = movie.source == "stop();\n";
        // Real time has to pass, as the scripts linger between their pages so that the close falls
        // due while the job is open.
        host::useRealClock(true);
        std::vector<std::string> documents;
        for (const bool closes : {false, true}) {
            host::answer(0, {});
            // Asked for before the command is sent, so that the request is already waiting when
            // the pages are drawn. In the other movies the trace of 'started' does this, through
            // the sink set on the next line.
            if (closes && isByMenu) closeWindow(nullptr, "");
            application.globals.traceSink = closes ? closeWindow : nullptr;
            if (isByMenu)
                host::sendMenu(host::window(0), kFileMenu, 4);
            else
                host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
            for (std::string& document : host::printed()) documents.push_back(std::move(document));
        }
        host::useRealClock(false);
        // Both documents must have arrived before they are compared, since front() and back() of a
        // single one would be the same string.
        ASSERT_EQ(documents.size(), 2u);
        EXPECT_TRUE(documents.front() == documents.back());
        host::step(10);
        EXPECT_FALSE(host::window(0));
    }
}

// The note repeats practically without end, while a second thread keeps fetching sound and the
// main thread draws five pages as pictures. Sound must go on being made although the movie's own
// thread is busy.
TEST_F(Print, MusicPlaysOnWhilePagesAreDrawn) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
import zindo.printing.*;
#tag 14 $note 0E FF FF FF 7F 00 10 00 10 00 10 00 10
#class note Note
package { public class Note extends Sound {} }
var job = new PrintJob();
job.start();
new Note().start(0, int.MAX_VALUE);
stage.addEventListener("mouseDown", function(e:*):void {
  for (var i = 0; i < 5; i++) job.addPage(MovieClip(root), null, new PrintJobOptions(true));
  job.send();
});
)",
         odc::Language::kOd3);
    // Discards what was heard before the listener began, so that only the time of the job is
    // judged.
    host::heard();
    std::jthread listener([](std::stop_token end) {
        while (!end.stop_requested()) host::pullSound();
    });
    host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
    // Assigning an empty thread asks the old one to stop and waits for it, so nothing is added any
    // more when the samples are fetched below.
    listener = {};
    EXPECT_EQ(host::printed().size(), 1u);
    const std::vector<int16_t> heard = host::heard();
    // The sound is meant to have the same value from beginning to end. A gap filled with silence
    // would bring in other samples and lower the count.
    EXPECT_EQ(std::ranges::count(heard, 0x1000), std::ssize(heard));
}

// The script adds a page, leaves its job open and later falls into an endless loop, in which it
// asks for the close by tracing. The window must go nonetheless, and the page that was added must
// be printed without a send().
TEST_F(Print, AJobThatStaysOpenKeepsNoWindow) {
    host::answer(0, {});
    open(R"(#movie 9 200x200 20
import zindo.printing.*;
import zindo.utils.setTimeout;
var job = new PrintJob(), page = new Sprite();
job.start();
job.addPage(page);
setTimeout(function() { trace("never ends"); for (;;) {} }, 300);
)",
         odc::Language::kOd3);
    // Raised so far that the limit for long scripts cannot be what ends the loop. The timer waits
    // 300 milliseconds and opening takes 200, so there is time to set this and the sink before the
    // loop begins.
    player->scriptRun.scriptTimeout = 1'000'000'000;
    application.globals.traceSink = closeWindow;
    host::useRealClock(true);
    EXPECT_TRUE(playUntil([] { return !host::window(0); }));
    host::useRealClock(false);
    host::step(100);
    EXPECT_EQ(host::printed().size(), 1u) << "what there is";
}

// A limit of 0 bytes on the size of files makes each write to a file fail, much as on a full disk.
// There has to be no document but a message, after the print dialog that comes first in the list.
TEST_F(Print, AFullDiskIsTold) {
    open("#movie 8 200x200 20\n" + threeFrames());
    host::shown();
    // By default the signal for a file beyond its limit ends the process. When it is ignored, the
    // write fails with an error instead, which the program can report.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered. The hard one is kept, as an ordinary process could not raise
    // it again afterwards.
    const rlimit full{0, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const std::string document = printByMenu();
    // Put back before anything is checked, because the limit holds for the whole process and would
    // also hit whatever the test program itself writes to files.
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(document, "");
    const std::vector<std::string> shown = host::shown();
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_NE(shown[1].find("could not be printed"), std::string::npos) << shown[1];
}

// As print servers do, which go by the comments: the last page first.
std::string turnedRound(const std::string& document) {
    // A document can be taken apart like this only if each page stands on its own: one that needs
    // something set up by an earlier page comes out wrong when the order is reversed. At least one
    // page and a trailer must be there.
    EXPECT_TRUE(document.starts_with("%!PS-Adobe-3.0\n"));
    std::vector<size_t> begins;
    // The newline before the comment is part of what is found, so each piece brings its own line
    // break. The colon and blank keep comments that merely begin with the same letters, such as
    // %%Pages:, from being taken for a page.
    for (size_t at = 0; (at = document.find("\n%%Page: ", at)) != document.npos; ++at) begins.push_back(at);
    const size_t end = document.find("\n%%Trailer");
    std::string turned = document.substr(0, begins.front());
    // Runs from the last page to the first. A piece ends where the one after it in the document
    // begins, and the last ends at the trailer: with pages at 100, 300 and 500 and the trailer at
    // 700, the pieces are 500 to 700, 300 to 500 and 100 to 300.
    for (size_t page = begins.size(), next = end; page-- > 0; next = begins[page])
        turned += document.substr(begins[page], next - begins[page]);
    return turned + document.substr(end);
}

// Prints three areas for each of the four ways to turn the paper, then renders the document with
// its pages reversed. The sheet stays 595 by 842 in the document; only what the script is told,
// and how the drawing lies on the sheet, follow the turn.
TEST_F(Print, PrintServersFindThePagesAndTheirSheets) {
    for (const int turns : {0, 1, 2, 3}) {
        SCOPED_TRACE(turns);
        const bool isLandscape = turns % 2;
        // The first argument is the number of quarter turns chosen in the dialog. The odd ones lay
        // the paper on its side, so the script is told 842 by 595.
        host::answer(turns, {});
        open("#movie 9 200x200 20\n#clip c\n" + threeFrames() + R"(#end
#place c c 1
var job = new PrintJob();
job.start();
trace(job.paperWidth + " " + job.paperHeight + " " + job.orientation);
for (var i = 1; i <= 3; i++) job.addPage("c", {xMin: 0, xMax: 180 + i * 10, yMin: 0, yMax: 100}, null, i);
job.send();
)");
        EXPECT_EQ(traces.take(), isLandscape ? "842 595 landscape " : "595 842 portrait ");
        const std::vector<std::string> documents = host::printed();
        ASSERT_EQ(documents.size(), 1u);
        EXPECT_NE(documents[0].find("\n%%BoundingBox: 0 0 595 842 \n"), std::string::npos);
        // The count is compared with a truth value: the comment is expected once for a single
        // quarter turn and not at all otherwise, not even for three.
        EXPECT_EQ(count(documents[0], "\n%%Orientation: Landscape\n"), turns == 1);
        const std::vector<Picture> pages = rendered(turnedRound(documents[0]));
        ASSERT_EQ(pages.size(), 3u);
        constexpr std::array kWhite{255, 255, 255};
        // The third frame comes first, as the pages have been turned round: blue, green, red.
        constexpr std::array<std::array<int, 3>, 3> kColors{{{0, 0, 255}, {0, 255, 0}, {255, 0, 0}}};
        for (size_t page = 0; page < pages.size(); ++page) {
            const Picture& sheet = pages[page];
            const int right = sheet.width - 1, bottom = sheet.height - 1;
            // Takes a place as the reader of the page sees it and finds it on the sheet. With one
            // turn the left edge of the page lies along the bottom of the sheet, so on a sheet of
            // 200 by 283 the place 60, 30 is read at 30, 222.
            auto at = [&](int x, int y) {  // as the page is read
                return turns == 0   ? sheet.at(x, y)
                       : turns == 1 ? sheet.at(y, bottom - x)
                       : turns == 2 ? sheet.at(right - x, bottom - y)
                                    : sheet.at(right - y, x);
            };
            EXPECT_EQ(at(2, 2), kColors[page]);
            EXPECT_EQ(at(60, 30), kColors[page]);
            // The areas are 100 points high, which is 33.6 pixels, so the colour ends between 30
            // and 36. Across, the clip's 200 points end at 67 pixels, which puts 72 outside even
            // for the widest area.
            EXPECT_EQ(at(60, 36), kWhite);
            EXPECT_EQ(at(72, 30), kWhite);
        }
        host::sendClose(host::window(0));
    }
}

// Each turn, of a page that is as wide as high, moves its corners on by one.
Picture turnedBack(const Picture& page, int side, int quarters) {
    // Starts from a copy, so that whatever lies outside the square keeps its old pixels.
    Picture back = page;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            int fromX = x, fromY = y;
            // The exchange moves fromX into fromY and hands out the old fromY, which makes the new
            // fromX, so no third variable is needed. With a side of 565 the place 10, 20 is read
            // from 544, 10 after one quarter, and the corner 0, 0 from 564, 0, then 564, 564, then
            // 0, 564.
            for (int i = 0; i < quarters; ++i) fromX = side - 1 - std::exchange(fromY, fromX);
            back.pixels[size_t(y) * back.width + x] = page.at(fromX, fromY);
        }
    }
    return back;
}

// Prints one sheet in four directions, first as a drawing and then as a picture, and turns the
// pages back to compare them with the first. Page number modulo 4 is the number of quarter turns,
// since the pictures begin again at page 4.
TEST_F(Print, TextsInFontsOfTheDeviceTurnWithTheirPage) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
import zindo.printing.*;
var sheet = new Sprite(), field = new TextField(), label = new TextField(), job = new PrintJob();
sheet.graphics.beginFill(0xFFFFFF);
sheet.graphics.drawRect(0, 0, 560, 560);
field.setNewTextFormat(new TextFormat("_sans", 60, 0x003080, null, null, true));
field.x = 40; field.y = 30; field.width = 480; field.height = 300;
field.multiline = field.wordWrap = field.border = field.background = true;
field.backgroundColor = 0xFFE0A0;
for (var i = 0; i < 12; i++) field.text += "MMMMMMMMMMMMM".substr(i) + "\n";
field.scrollV = 4;
label.autoSize = "left";
label.setNewTextFormat(new TextFormat("_serif", 60));
label.x = 40; label.y = 400;
label.text = "Grows itself";
sheet.addChild(field);
sheet.addChild(label);
job.start();
for each (var asBitmap in [false, true]) {
  for (var quarters = 0; quarters < 4; quarters++) {
    sheet.rotation = 90 * quarters;
    job.addPage(sheet, null, new PrintJobOptions(asBitmap));
  }
}
job.send();
trace(field.scrollV);
)",
         odc::Language::kOd3);
    // Printing must leave the field scrolled to the line where the script had put it.
    EXPECT_EQ(traces.take(), "4 ");
    const std::vector<Picture> pages = printedPages(3);
    ASSERT_EQ(pages.size(), 8u);
    // At zoom 3 there are 600 pixels to 595 points, so 560 points take 564.7.
    constexpr int kPage = 565;  // pixels that 560 points take
    // Turns a page back by the wrong amount on purpose. If even this stayed within the limit, the
    // comparisons below could not tell a text that has turned from one that has not.
    EXPECT_GT(difference(pages[0], turnedBack(pages[1], kPage, 2), kPage), 60) << "there is something to see";
    for (int page = 1; page < 8; ++page)
        EXPECT_LE(difference(pages[0], turnedBack(pages[size_t(page)], kPage, page % 4), kPage), 80) << page;
}

TEST_F(Print, NothingOfADarkStageShowsAtTheEdgesOfAPage) {
    // Sizes whose pages are no whole dots, of drawings and pictures. The light one lets what is below shine
    // through, so that a part of its page is a picture.
    host::answer(0, {});
    // Four sizes with three kinds each make 12 pages, in the order size * 3 + kind: page 7 is the
    // third size, 333 by 217, with the half transparent layer. Kind 2 is printed as a picture as a
    // whole.
    open(R"(#movie 10 200x200 20
#tag 9 00 00 00
import zindo.printing.*;
var job = new PrintJob(), sizes = [[400.95, 500], [500, 300.9], [333, 217], [560, 801]];
job.start();
for each (var size in sizes) {
  for (var kind = 0; kind < 3; kind++) {
    var sheet = new Sprite();
    sheet.graphics.beginFill(0xFFFFFF);
    sheet.graphics.drawRect(0, 0, size[0], size[1]);
    if (kind == 1) {
      sheet.graphics.beginFill(0xFFFFFF, 0.5);
      sheet.graphics.drawRect(0, 0, size[0], size[1]);
    }
    job.addPage(sheet, null, new PrintJobOptions(kind == 2));
  }
}
job.send();
)",
         odc::Language::kOd3);
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u);
    for (const int zoom : {12, 5}) {  // in print, and where viewers smooth the edges
        const std::vector<Picture> pages = rendered(documents[0], zoom);
        ASSERT_EQ(pages.size(), 12u);
        for (size_t page = 0; page < pages.size(); ++page) {
            // Paper and sheets are white, so anything darker comes from the stage showing through
            // at an edge. The darkest pixel is looked for, as a line one dot wide would vanish in
            // an average.
            int darkest = 255;
            for (const auto& pixel : pages[page].pixels) darkest = std::min(darkest, pixel[0]);
            EXPECT_GT(darkest, 230) << page << " at " << zoom;
        }
    }
}

// Here the script prints while the movie is opened, and does not call send(). The second job
// object gets undefined from start(), and a page for a clip that does not exist fails and makes
// the following page fail too, yet the two pages before it are printed.
TEST_F(Print, ScriptsPrintClipsPageByPage) {
    host::answer(0, {});
    open("#movie 9 200x200 20\n#clip c\n" + threeFrames() + R"(#end
#place c c 1
var a = new PrintJob(), b = new PrintJob();
trace(a.paperWidth + " " + b.start());
trace(a.start() + " " + a.paperWidth + " " + a.pageHeight + " " + a.orientation);
trace(a.addPage("c", null, null, 2) + " " + a.addPage(c, {xMin: 0, xMax: 50, yMin: 0, yMax: 50}, {printAsBitmap: true}, 1));
trace(a.addPage("nothing") + " " + a.addPage(c));
)");
    EXPECT_EQ(traces.take(), "0 undefined true 595 842 portrait true true false false ");
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u) << "what was added before the failure is printed";
    const std::vector<Picture> pages = rendered(documents[0]);
    ASSERT_EQ(pages.size(), 2u);
    // A pixel is a point, so 200 pixels are a third of the paper.
    EXPECT_EQ(pages[0].at(60, 60), (std::array{0, 255, 0}));
    // The clip's 200 points end at 67.2 pixels. The area of 50 points on the second page ends at
    // 16.8, which the places 10 and 20 below enclose.
    EXPECT_EQ(pages[0].at(70, 60), (std::array{255, 255, 255}));
    EXPECT_EQ(pages[1].at(10, 10), (std::array{255, 0, 0}));
    EXPECT_EQ(pages[1].at(20, 10), (std::array{255, 255, 255}));
}

// The mask is no child of what is printed but stands in another sprite beside it, so it has to be
// fetched for the page. Both are kept as bitmaps, which is where the mask's transparency counts
// and not just its outline.
TEST_F(Print, WhatIsPrintedIsMaskedSoftlyByWhatStandsBesideIt) {
    host::answer(0, {});
    open(R"(#movie 9 200x200 20
function box(parent, alpha) {
  var made = parent.addChild(new Sprite());
  made.graphics.beginFill(0xFF0000, alpha);
  made.graphics.drawRect(0, 0, 200 * alpha, 200);
  made.cacheAsBitmap = true;
  return made;
}
var photo = box(this, 1), job = new PrintJob();
photo.mask = box(addChild(new Sprite()), 0.6);
job.start();
job.addPage(photo);
job.send();
)",
         odc::Language::kOd3);
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u);
    const Picture page = rendered(documents[0])[0];
    // The mask lets 0.6 of the red through, so 0.4 of the white paper remains in green, which is
    // 102. It is 200 * 0.6 = 120 points wide or 40 pixels, so the paper at 50 is untouched.
    EXPECT_NEAR(page.at(20, 30)[1], 255 * 0.4, 2);
    EXPECT_EQ(page.at(50, 30), (std::array{255, 255, 255}));
}

// No frame is shown between setting the rectangle and adding the page, so the page has to work out
// the new rectangle itself. It is 200 by 100 points, 67 by 33.6 pixels, and starts at its corner
// although the drawing begins 100 before it.
TEST_F(Print, APageIsAsLargeAsTheScrollRectangleThatItsScriptHasJustSet) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
import zindo.printing.*;
var list = new Sprite(), job = new PrintJob();
list.graphics.beginFill(0xFF0000);
list.graphics.drawRect(300, 300, 500, 500);
list.scrollRect = new Rectangle(400, 400, 200, 100);
job.start();
job.addPage(list);
job.addPage(list);
job.send();
)",
         odc::Language::kOd3);
    const std::vector<Picture> pages = printedPages();
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[0].at(60, 30), (std::array{255, 0, 0}));
    EXPECT_EQ(pages[0].at(60, 40), (std::array{255, 255, 255}));
    // The second page is added in the same state and must not differ because the first has already
    // been drawn.
    EXPECT_EQ(difference(pages[0], pages[1]), 0);
}

// The row is printed in its own size from its own corner. The list's scale of 0.5 and the 10
// points by which the row is set in from the corner of the scroll rectangle must not count: 200 by
// 100 points end at 67 and 33.6 pixels.
TEST_F(Print, WhatStandsInAScrolledListBeginsAtTheCornerOfItsPage) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
import zindo.printing.*;
var list = addChild(new Sprite()), row = list.addChild(new Sprite()), job = new PrintJob();
row.graphics.beginFill(0xFF0000);
row.graphics.drawRect(0, 0, 200, 100);
row.x = 30;
row.y = 500;
list.scaleX = list.scaleY = 0.5;
list.scrollRect = new Rectangle(20, 490, 300, 200);
job.start();
job.addPage(row);
job.send();
)",
         odc::Language::kOd3);
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u);
    const Picture page = rendered(documents[0])[0];
    for (const auto& [x, y] : {std::pair(1, 1), {65, 31}})
        EXPECT_EQ(page.at(x, y), (std::array{255, 0, 0})) << x;
    for (const auto& [x, y] : {std::pair(69, 1), {1, 36}})
        EXPECT_EQ(page.at(x, y), (std::array{255, 255, 255})) << x;
}

// Two equal sheets are made, one in a sprite that is on no stage and one in a pane in a room,
// which the places then hide, cut, turn or colour. Pages come in pairs, first the lone sheet and
// then the one in the pane, and the two of a pair have to agree.
TEST_F(Print, WhatStandsInOtherThingsPrintsAsIfItStoodAlone) {
    constexpr uint8_t kTab = 0x30, kEnter = 0x24;
    // Each hides, cuts or changes the sheet in the window, which is in the pane, as that is in the room.
    const struct {
        const char *what, *source;
    } places[] = {
        {"a scrolled pane in a scrolled pane, and nothing of it seen",
         "pane.scrollRect = new Rectangle(30, 700, 50, 50); room.scrollRect = new Rectangle(0, 300, 9, 9);"},
        {"a mask, and a soft one",
         "pane.mask = box(room, 0, 0, 20, 20); room.mask = box(this, 0, 0, 20, 20, 0, 0.5);\n"
         "room.cacheAsBitmap = room.mask.cacheAsBitmap = true;"},
        {"a turned clip in a smaller one that scrolls",
         "pane.rotation = 90; room.scaleX = room.scaleY = 0.5; room.scrollRect = new Rectangle(500, 0, 50, "
         "50);"},
        {"mirrored and stretched clips, in a grid",
         "pane.scaleX = -2; room.scaleY = 3; room.scale9Grid = new Rectangle(20, 20, 20, 20);"},
        {"what is filtered, and kept", "pane.filters = [new BlurFilter(20, 20)]; room.cacheAsBitmap = true;"},
        {"what is blended, faded and coloured",
         "pane.blendMode = 'multiply'; pane.alpha = 0.3;\n"
         "room.transform.colorTransform = new ColorTransform(0, 1, 1);"},
        {"what is hidden, and faded away", "pane.visible = false; room.alpha = 0;"},
        {"what is in space", "pane.rotationY = 60; room.x = 500;"},
        {"what is squeezed to nothing, and seen from its side", "pane.scaleX = 0; room.rotationY = 90;"},
        {"a mask of something else", "box(this, 0, 0, 9, 9).mask = pane;"},
        {"others below and on top of it",
         "pane.opaqueBackground = 0xC000;\n"
         "for each (var popup in [box(pane, 0, 0, 200, 200), box(room, 0, 0, 200, 200)]) {\n"
         "popup.opaqueBackground = 0xC0C0; popup.filters = [new BlurFilter()]; popup.blendMode = "
         "'invert';\n}"},
    };
    for (const auto& place : places) {
        SCOPED_TRACE(place.what);
        host::answer(0, {});
        open(std::string(R"(#movie 10 200x200 20
import zindo.printing.*;
function box(parent, x, y, width, height, color = 0, alpha = 1) {
  var made = parent.addChild(new Sprite());
  made.graphics.beginFill(color, alpha);
  made.graphics.drawRect(x, y, width, height);
  return made;
}
function sheetIn(parent) {
  var sheet = box(parent, 0, 0, 150, 260, 0xFFF0C0), field = sheet.addChild(new TextField());
  box(sheet, 10, 10, 60, 40, 0xC00000).filters = [new DropShadowFilter(8, 45, 0, 1, 6, 6)];
  box(sheet, 80, 10, 60, 40, 0x0000C0, 0.5).tabEnabled = true;
  box(sheet, 100, 30, 40, 40, 0x00C0C0).blendMode = "multiply";
  box(sheet, 10, -220, 50, 400, 0x008000).scrollRect = new Rectangle(0, -140, 30, 60);
  box(sheet, 60, 80, 80, 60, 0x800080).mask = box(sheet, 70, 90, 30, 30);
  var turned = box(sheet, 0, 0, 30, 30, 0x808000);
  turned.graphics.lineStyle(0, 0);
  turned.graphics.lineTo(90, 30);
  turned.x = 40; turned.y = 160; turned.rotation = 30; turned.cacheAsBitmap = true;
  field.setNewTextFormat(new TextFormat("_sans", 20));
  field.text = "Order"; field.x = 10; field.y = 210; field.height = 40;
  sheet.x = 13; sheet.y = 17;
  return sheet;
}
var room = addChild(new Sprite()), pane = room.addChild(new Sprite()), job = new PrintJob();
var sheets = [sheetIn(new Sprite()), sheetIn(pane)];
stage.addEventListener("keyDown", function(e) {
  if (e.keyCode == 9) return;
  job.start();
  for each (var asBitmap in [false, true])
    for each (var area in [null, new Rectangle(20, 5, 120, 250)])
      for each (var sheet in sheets) job.addPage(sheet, area, new PrintJobOptions(asBitmap));
  job.send();
});
)") + place.source,
             odc::Language::kOd3);
        // The key is let through without printing, as the script returns for it. The focus frame
        // that then shows in the window must not get onto the pages.
        host::sendKey(host::window(0), {.key = kTab});  // a frame shows where the focus is
        host::step(100);
        const Picture screen = ofWindow();
        host::sendKey(host::window(0), {.key = kEnter});
        const std::vector<Picture> pages = printedPages(3);
        // Two ways to print, two areas and two sheets make 8. The traces are added to the message,
        // as an error in the script would be the likely cause of missing pages.
        ASSERT_EQ(pages.size(), 8u) << traces.take();
        for (size_t page = 0; page < pages.size(); page += 2)
            EXPECT_LE(difference(pages[page], pages[page + 1], 400), 40) << page;
        // Printing looks at the sheet without its surroundings, so the test also checks that
        // hiding, masks and turns are in force again in the window.
        host::step(100);
        EXPECT_EQ(difference(ofWindow(), screen), 0) << "the window afterwards";
        host::sendClose(host::window(0));
    }
}

// Each case adds a clip twice: once without an area, so that the page has to find its own
// beginning, and once with the area that is expected. The two pages must then be equal, which
// states the expected corner in plain numbers.
TEST_F(Print, APageBeginsWhereAMaskLetsItsContentThrough) {
    const std::string movie = R"(#movie 10 200x200 20
#box paper 150 900 FFF0C0
#box line 100 20 0000C0
#box hole 150 100 000000
#clip form
#place paper - 1
#place line - 2 10 10
#place line - 3 30 540
#end
#clip pane
#place hole - 1
#end
#clip panel
#place hole - 1 10 20 clip=2
#place form f 2 10 -500
#place line - 3 10 150
#end
#shape edge
line 2 000000
M 20 20 L 100 20
#end
#clip framed
#place edge - 1 clip=2
#place form - 2 10 10
#end
#clip nested
#place hole - 1 10 20 clip=5
#place line - 2 10 20 clip=3
#place form - 3 10 -500
#place form - 4 10 -500
#end
#place form f 1 20 -500
#place pane m 2 20 20
#place panel p 3
#place framed e 4
#place nested n 5
var job = new PrintJob();
job.start();
)";
    // The two languages differ only in how an area is handed over. The numbers are in the
    // coordinates of the clip: with the form at 20, -500 and the mask at 20, 20 the mask begins at
    // 0, 520 in the form, and it is 150 by 100.
    const std::string od2 = R"(
function add(clip, x, y, width, height) {
  job.addPage(clip);
  job.addPage(clip, {xMin: x, xMax: x + width, yMin: y, yMax: y + height});
}
)",
                      od3 = R"(
function add(clip, x, y, width, height) {
  job.addPage(clip);
  job.addPage(clip, new zindo.geom.Rectangle(x, y, width, height));
}
)";
    // Hard masks, layers and masks of pixels move the beginning of the page, while a mask that
    // scrolls, a layer of lines and whole backgrounds leave it where the content begins. A blur of
    // 8 reaches 4 pixels further, so 520 and 100 become 516 and 108.
    const struct {
        const char* what;
        std::string source;
        odc::Language language;
    } masks[] = {
        {"its own", od2 + "f.setMask(m); add(f, 0, 520, 150, 100);", odc::Language::kOd2},
        {"its own, in the second machine", od3 + "f.mask = m; add(f, 0, 520, 150, 100);",
         odc::Language::kOd3},
        {"its own, over a list that has scrolled to lines that begin further right",
         od3 + R"(var list = addChild(new Sprite());
for each (var at in [0, 60]) {
  var line = list.addChild(new Sprite());
  line.graphics.beginFill(0xC0);
  line.graphics.drawRect(at, at && 530, 60, 20);
}
list.x = 20; list.y = -480; list.mask = m;
add(list, 0, 500, 120, 50);
)",
         odc::Language::kOd3},
        {"none, and a hidden part that keeps a margin free", od3 + R"(var card = addChild(new Sprite());
for each (var at in [0, 50]) {
  var part = card.addChild(new Sprite());
  part.graphics.beginFill(0xC0);
  part.graphics.drawRect(at, at, 20, 20);
  part.visible = at > 0;
}
add(card, 0, 0, 70, 70);
)",
         odc::Language::kOd3},
        {"its own, over what a script has put into space",
         od3 + "f.mask = m; f.rotationY = 0; add(f, 0, 520, 150, 100);", odc::Language::kOd3},
        {"one beside the turned pane that it stands in", od3 + R"(var pane = addChild(new Sprite());
pane.addChild(f);
pane.rotationY = 60;
f.mask = m;
add(f, 20, 520, 130, 100);
)",
         odc::Language::kOd3},
        {"a layer over it", od2 + "add(p.f, 0, 520, 150, 100);", odc::Language::kOd2},
        {"a layer over what is in it", od3 + "add(p, 10, 20, 150, 150);", odc::Language::kOd3},
        {"a layer that goes on after one in it has ended", od2 + "add(n, 10, 20, 150, 100);",
         odc::Language::kOd2},
        {"a layer over what is in a panel that has turned in space",
         od3 + "p.rotationY = 360; add(p, 10, 20, 150, 150);", odc::Language::kOd3},
        {"none, and a part that stands in space, as does the turned pane around all",
         od3 + R"(var pane = addChild(new Sprite()), card = pane.addChild(new Sprite());
card.addChild(f);
f.x = f.y = f.rotationY = 0;
pane.rotationZ = 30;
add(card, 0, 0, 150, 900);
)",
         odc::Language::kOd3},
        {"one that scrolls, which does not count",
         od3 +
             "f.mask = m; m.scrollRect = new zindo.geom.Rectangle(140, 90, 10, 10); add(f, 0, 0, 150, 900);",
         odc::Language::kOd3},
        {"one that holds a part that scrolls", od3 + R"(var hole = addChild(new Sprite());
hole.addChild(m);
m.scrollRect = new zindo.geom.Rectangle(140, 90, 10, 10);
f.mask = hole;
add(f, 0, 0, 150, 900);
)",
         odc::Language::kOd3},
        {"a layer over it, in a panel that is turned", od2 + "p._rotation = 31; add(p.f, 0, 520, 150, 100);",
         odc::Language::kOd2},
        {"a layer of lines, which covers nothing", od2 + "add(e, 10, 10, 150, 900);", odc::Language::kOd2},
        {"a layer above a background, which shows whole",
         od3 + "p.opaqueBackground = 0xC0FFC0; add(p, 10, -500, 150, 900);", odc::Language::kOd3},
        {"none, and a turned background that reaches further than what is in it",
         od3 + R"(var card = addChild(new Sprite());
card.rotation = 45;
card.opaqueBackground = 0xC0FFC0;
for each (var at in [0, 80]) {
  var corner = card.addChild(new Sprite());
  corner.graphics.beginFill(0xC0);
  corner.graphics.drawRect(at, at, 20, 20);
}
add(card, 0, 0, 100, 100);
)",
         odc::Language::kOd3},
        {"one that leaves the background whole",
         od3 + "f.mask = m; f.cacheAsBitmap = m.cacheAsBitmap = true; f.opaqueBackground = 0xC0FFC0;\n"
               "add(f, 0, 0, 150, 900);",
         odc::Language::kOd3},
        {"one in a card that has turned in space", od3 + R"(var pane = addChild(new Sprite()),
    card = pane.addChild(new Sprite());
card.addChild(f);
card.addChild(m);
f.mask = m;
card.rotationY = 0;
add(pane, 20, 20, 150, 100);
)",
         odc::Language::kOd3},
        {"one of pixels",
         od3 + "f.mask = m; f.cacheAsBitmap = m.cacheAsBitmap = true; add(f, 0, 520, 150, 100);",
         odc::Language::kOd3},
        {"one with soft edges, which reach further",
         od3 + "f.mask = m; f.cacheAsBitmap = true; m.filters = [new zindo.filters.BlurFilter(8, 8, 1)];\n"
               "add(f, 0, 516, 150, 108);",
         odc::Language::kOd3},
        {"one of pixels, below a filter that reaches further",
         od3 + "f.mask = m; m.cacheAsBitmap = true; f.filters = [new zindo.filters.BlurFilter(8, 8, 1)];\n"
               "add(f, 0, 516, 150, 108);",
         odc::Language::kOd3},
    };
    for (const auto& mask : masks) {
        SCOPED_TRACE(mask.what);
        host::answer(0, {});
        // The case's script follows the start() at the end of the shared movie, and send() is
        // added here. A case therefore only arranges its clips and calls add().
        open(movie + mask.source + "\njob.send();\n", mask.language);
        const std::vector<Picture> pages = printedPages();
        ASSERT_EQ(pages.size(), 2u) << traces.take();
        EXPECT_EQ(difference(pages[0], pages[1]), 0);
        // Two empty pages would be equal as well, so one of the blue lines has to be seen on the
        // page.
        EXPECT_TRUE(std::ranges::count(pages[0].pixels, std::array{0, 0, 0xC0}));
        host::sendClose(host::window(0));
    }
}

// A loaded movie has a stage of its own, here 200 by 100, with things parked outside it. The cases
// move, turn, scale, mask or scroll the movie, and as before each prints it once without an area
// and once with the expected one.
TEST_F(Print, ALoadedMovieFillsItsPageWhereverItStands) {
    // Its list goes on below its stage, and beside it.
    const std::string section = R"(#movie 9 200x100 20
#box red 40 20 C00000
#box blue 40 20 0000C0
#place red - 1
#place blue - 2 160 80
#place blue - 3 90 300
#place blue - 4 500 40
#place blue - 5 -150 0
#place red - 6 -60 0
#clip drawer
#place red - 1
#end
#place drawer drawer 7 -60 70
#clip cover
#place drawer hole 1
#end
#place cover cover 8 600 40 clip=9
#place blue - 9 600 40
#place red - 10 -60 50 clip=11
#place red - 11 0 50
)";
    // The click calls printAll through a function of its own, so a case may define another
    // printAll, as the last one does. The movie is loaded when the page is opened, and printing
    // waits for the click, when it is there.
    const std::string od2 = R"(#movie 9 200x200 20
#box hole 200 60 000000
#clip mask
#place hole - 1
#end
#clip holder
#end
#place holder s 1
#place mask m 2
function add(clip, x, y, width, height) {
  job.addPage(clip);
  job.addPage(clip, {xMin: x, xMax: x + width, yMin: y, yMax: y + height});
}
function printAll() {
  job = new PrintJob();
  job.start();
  addAll();
  job.send();
}
_root.onMouseDown = function() { printAll(); };
s.loadMovie("section.zmv");
)",
                      od3 = R"(#movie 10 200x200 20
import zindo.printing.*;
var l = addChild(new Loader()), job;
l.load(new URLRequest("section.zmv"));
stage.addEventListener("mouseDown", function(e) {
  job = new PrintJob();
  job.start();
  addAll(l.content);
  job.send();
});
function add(clip, x, y, width, height) {
  job.addPage(clip);
  job.addPage(clip, new Rectangle(x, y, width, height));
}
)";
    // Moved or turned, the movie prints its stage; scrolled away from it, the part that is in
    // view. At a scale of 200 and a y of -520 the view begins at 520 / 2 = 260 in the movie's own
    // pixels. What is hidden, faded away or used as a mask outside the stage must not draw the
    // page's beginning towards it.
    const struct {
        const char* what;
        std::string source;
        odc::Language language;
    } places[] = {
        {"moved and scaled",
         od2 + "function addAll() { s._x = 150; s._y = 30; s._xscale = 50; add(s, 0, 0, 200, 100); }",
         odc::Language::kOd2},
        {"turned, in a clip that stands elsewhere",
         od3 + "function addAll(s) { l.x = 90; s.x = 70; s.rotation = 90; add(s, 0, 0, 200, 100); }",
         odc::Language::kOd3},
        {"turned upwards, with a drawer below it",
         od3 + "function addAll(s) { s.rotation = -90; add(s, 0, 0, 200, 100); }", odc::Language::kOd3},
        {"in a level",
         od2 + "loadMovieNum('section.zmv', 5);\n"
               "function addAll() { _level5._x = 150; add(5, 0, 0, 200, 100); }",
         odc::Language::kOd2},
        {"below a mask that shows a part of its stage",
         od2 + "function addAll() { s._x = 50; s._y = 30; m._x = 50; m._y = 70; s.setMask(m);\n"
               "add(s, 0, 40, 200, 60); }",
         odc::Language::kOd2},
        {"below a mask that also shows what is parked before its stage",
         od2 + "function addAll() { s._x = 100; s._y = 30; m._xscale = 200; m._y = 70; s.setMask(m);\n"
               "s.drawer._visible = false; add(s, 0, 40, 200, 60); }",
         odc::Language::kOd2},
        {"below a mask that also shows where a menu that has faded away is parked",
         od2 + "function addAll() { s._x = 100; s._y = 30; m._xscale = 200; m._y = 70; s.setMask(m);\n"
               "s.drawer._alpha = 0; add(s, 0, 40, 200, 60); }",
         odc::Language::kOd2},
        {"below a mask that also shows where a drawer waits behind a soft edge",
         od2 + "function addAll() { s._x = 100; s._y = 30; m._xscale = 200; m._y = 70; s.setMask(m);\n"
               "s.drawer.setMask(s.cover.hole); s.drawer.cacheAsBitmap = s.cover.hole.cacheAsBitmap = true;\n"
               "add(s, 0, 40, 200, 60); }",
         odc::Language::kOd2},
        {"below a mask that also shows where masks are parked before its stage",
         od2 + "function addAll() { s._x = 100; s._y = 30; m._xscale = 200; m._y = 70; s.setMask(m);\n"
               "s.createEmptyMovieClip('e', 20).setMask(s.drawer); add(s, 0, 40, 200, 60); }",
         odc::Language::kOd2},
        {"scrolled below a mask, beyond its stage",
         od2 + "function addAll() { s._y = -280; s.setMask(m); add(s, 0, 280, 200, 60); }",
         odc::Language::kOd2},
        {"scrolled below a mask, to what lies before its stage",
         od2 + "function addAll() { s._x = 150; m._xscale = 50; s.setMask(m); add(s, -150, 0, 100, 60); }",
         odc::Language::kOd2},
        {"scrolled below a mask, to what shows through a hidden part of a layer",
         od2 + "function addAll() { s._x = -560; s.cover.hole._visible = false; s.setMask(m);\n"
               "add(s, 560, 0, 80, 60); }",
         odc::Language::kOd2},
        {"scrolled by its page alone, beyond its stage",
         od2 + "function addAll() { s._y = -260; add(s, 0, 260, 200, 100); }", odc::Language::kOd2},
        {"scrolled sideways", od2 + "function addAll() { s._x = -400; add(s, 400, 0, 200, 100); }",
         odc::Language::kOd2},
        {"dragged out of the window",
         od2 + "function addAll() { s._x = -50; s._y = -30; add(s, 0, 0, 200, 100); }", odc::Language::kOd2},
        {"enlarged, and scrolled",
         od2 + "function addAll() { s._xscale = s._yscale = 200; s._y = -520; add(s, 0, 260, 200, 100); }",
         odc::Language::kOd2},
        {"turned, and scrolled",
         od3 + "function addAll(s) { s.rotation = -90; s.x = -260; s.y = 200; add(s, 0, 260, 200, 100); }",
         odc::Language::kOd3},
        {"scrolled in its frame",
         od3 + "function addAll(s) { s.x = 50; s.scrollRect = new Rectangle(60, 290, 90, 40);\n"
               "add(s, 0, 0, 90, 40); }",
         odc::Language::kOd3},
        {"moved, by the action",
         od2 + "var x = 150;\nfunction printAll() { s._x = x; x = 0; getURL('print:', 's'); }",
         odc::Language::kOd2},
    };
    for (const auto& place : places) {
        SCOPED_TRACE(place.what);
        // The movie to be loaded has to exist before the one that loads it is opened. It is built
        // for the language of the case.
        makeMovie("section.zmv", section, place.language);
        open(place.source, place.language);
        std::vector<Picture> pages;
        // Most cases deliver both pages at the first click, and the loop then ends. The last case
        // prints one page per click, first with the movie at 150 and then at 0, so the second
        // click gives the page to compare with.
        for (int click = 0; click < 2 && pages.size() < 2; ++click) {
            host::answer(0, {});
            host::sendMouse(host::window(0), {host::MouseInput::kDown, 5, 195, 1});
            host::step(100);
            for (const std::string& document : host::printed())
                for (Picture& page : rendered(document)) pages.push_back(std::move(page));
        }
        ASSERT_EQ(pages.size(), 2u) << traces.take();
        EXPECT_EQ(difference(pages[0], pages[1]), 0);
        // Blue occurs both on the movie's stage and in its parked parts, so this rules out empty
        // pages, and the comparison above has to tell which part was printed.
        EXPECT_TRUE(std::ranges::count(pages[0].pixels, std::array{0, 0, 0xC0}));
        host::sendClose(host::window(0));
    }
}

// The sheet is 1608 wide at a scale of 0.37, which gives 594.96 points, the whole width of the
// paper. Areas as low as 7 pixels, which is 2.6 points, must not come out narrower because of
// rounding.
TEST_F(Print, ShortPagesOfAScaledListAreAsWideAsTheOthers) {
    // A filter that reckons in pixels has a picture of larger ones.
    for (const std::string filter : {"", "new zindo.filters.ConvolutionFilter(1, 1, [1])"}) {
        SCOPED_TRACE(filter);
        host::answer(0, {});
        open(R"(#movie 9 200x200 20
#box sheet 1608 3000 C00000
#clip list
#place sheet - 1
#end
#place list list 1 scale=0.37
list.filters = [)" +
             filter + R"(];
var job = new PrintJob(), rows = [2275, 50, 20, 7];
job.start();
for (var i = 0; i < rows.length; i++) job.addPage("list", {xMin: 0, xMax: 1608, yMin: 0, yMax: rows[i]});
job.send();
)");
        constexpr int kZoom = 3;
        const std::vector<Picture> pages = printedPages(kZoom);
        ASSERT_EQ(pages.size(), 4u);
        for (const Picture& page : pages) {
            // Only the first row of pixels is counted, as the lowest area is less than three
            // pixels high at this zoom. It must be red over 600 pixels, give or take one.
            const auto end = page.pixels.begin() + page.width;
            EXPECT_NEAR(std::count(page.pixels.begin(), end, std::array{0xC0, 0, 0}), kZoom * kSide, 1);
        }
        host::sendClose(host::window(0));
    }
}

// The bars reach from -10 to 570, so the form is 580 wide before the script stretches it to the
// page. Its right bar then has to touch the right edge, which fails if the part left of the origin
// is not reckoned with.
TEST_F(Print, AFormThatItsScriptHasMadeAsWideAsThePageFillsIt) {
    const std::string form = R"(#movie 9 200x200 20
#box bar 20 40 C00000
#clip part
#place bar - 1 -10 0
#end
#clip form
#place part - 1
#place part - 2 560 0
#end
#place form form 1
var job = new PrintJob();
job.start();
)";
    for (const auto& [resize, language] : {std::pair("form._width = job.pageWidth;", odc::Language::kOd2),
                                           {"form.width = job.pageWidth;", odc::Language::kOd3}}) {
        host::answer(0, {});
        open(form + resize + "\njob.addPage(form);\njob.send();\n", language);
        constexpr int kZoom = 10;  // a point takes three pixels
        const std::vector<Picture> pages = printedPages(kZoom);
        ASSERT_EQ(pages.size(), 1u) << traces.take();
        // Two dots from the right edge, and 50 down, where the bar's 40 points are still well in
        // view.
        EXPECT_EQ(pages[0].at(kZoom * kSide - 2, kSide / 4), (std::array{0xC0, 0, 0}));
        host::sendClose(host::window(0));
    }
}

// The same field is printed plainly, blended, and with a filter that shows nothing. The last two
// need a picture, in which a thin line at the edge can easily be cut off or come out fainter.
TEST_F(Print, FramesOfFieldsAreWholeWhereTheirPageIsAPicture) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
var job = new PrintJob();
job.start();
for (var i = 0; i < 3; i++) {
  var sheet = new Sprite(), field = sheet.addChild(new TextField());
  field.border = true;
  field.x = field.y = 10; field.width = 80; field.height = 24;
  if (i == 1) field.blendMode = "multiply";
  if (i == 2) field.filters = [new DropShadowFilter(0, 0, 0, 0)];
  job.addPage(sheet, new Rectangle(0, 0, 100, 50));
}
job.send();
)",
         odc::Language::kOd3);
    // The field goes from 10 to 34 points, so its middle is at 22, which is pixel 44 here. Equal
    // strips above and below it hold half of the frame each.
    constexpr int kZoom = 6, kMiddle = 22 * kZoom * kSide / 595;
    const std::vector<Picture> pages = printedPages(kZoom);
    ASSERT_EQ(pages.size(), 3u);
    for (const Picture& page : pages) {
        double upper = 0, lower = 0;  // ink
        for (int y = 0; y < 2 * kMiddle; ++y)
            for (int x = 0; x < page.width; ++x) (y < kMiddle ? upper : lower) += 255 - page.at(x, y)[0];
        // The sides of the frame count equally in both halves, so an uneven ratio means that the
        // line at the top or at the bottom has lost ink.
        EXPECT_NEAR(lower / upper, 1, 0.1);
    }
}

// A card that is squeezed and one that is turned in space are each printed without and with an
// area. A page shows a thing by its own coordinates, so the four pages have to agree: the squares
// end at 180 by 160, whatever the card looks like in the window.
TEST_F(Print, WhatIsInSpaceLiesWholeOnItsPageAndFlat) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
function card() {
  var made = addChild(new Sprite());
  for each (var x in [0, 120]) { made.graphics.beginFill(x ? 0xC0 : 0xC00000); made.graphics.drawRect(x, x, 60, 40); }
  made.x = 70; made.y = 30;
  return made;
}
var narrow = card(), turned = card(), job = new PrintJob();
narrow.scaleX = 0.5;
turned.rotationY = 60;
job.start();
for each (var each in [narrow, turned]) {
  job.addPage(each);
  job.addPage(each, new zindo.geom.Rectangle(0, 0, 180, 160));
}
job.send();
)",
         odc::Language::kOd3);
    const std::vector<Picture> pages = printedPages(3);
    ASSERT_EQ(pages.size(), 4u) << traces.take();
    for (size_t page = 1; page < pages.size(); ++page)
        EXPECT_LE(difference(pages[page], pages[0]), 20) << page;
}

// Prints the same form once from the stage and once without any parent. Its parts are turned in
// space, and the page without a stage must not lose what would be found by way of one.
TEST_F(Print, ThingsInSpaceAreNotCutWhereTheirFormIsOnNoStage) {
    host::answer(0, {});
    open(R"(#movie 10 200x200 20
function form() {
  var made = new Sprite();
  for (var i = 0; i < 2; i++) {
    var card = made.addChild(new Shape());
    card.graphics.beginFill(i ? 0xC00000 : 0xC0);
    card.graphics.drawRect(0, 0, 80, 80);
    card.x = 20 + i * 60; card.y = 20 + i * 90; card.rotationY = 50; card.rotationX = 30;
  }
  return made;
}
var job = new PrintJob();
job.start();
job.addPage(addChild(form()));
job.addPage(form());
job.send();
)",
         odc::Language::kOd3);
    const std::vector<Picture> pages = printedPages(3);
    ASSERT_EQ(pages.size(), 2u) << traces.take();
    // At zoom 3 the side of 600 pixels is the full width of the paper, so parts cut off far to the
    // right would be seen too.
    EXPECT_LE(difference(pages[0], pages[1], 600), 20);
}

// The field shows the variable called name. It is set and printed in one go, without a frame
// between, so the page has to bring the field up to date itself, both when text comes and when it
// goes.
TEST_F(Print, APageShowsTheVariablesThatItsScriptHasJustSet) {
    host::answer(0, {});
    open(R"(#movie 8 200x200 20
#text t 1 0 0 200 40 name
var job = new PrintJob();
job.start();
name = "Anna";
job.addPage(0);
name = "";
job.addPage(0);
job.send();
)");
    const std::vector<Picture> pages = printedPages();
    ASSERT_EQ(pages.size(), 2u);
    // Counts dark pixels, which is enough to tell written text from none.
    const auto ink = [](const Picture& page) {
        return std::ranges::count_if(page.pixels, [](const auto& pixel) { return pixel[0] < 128; });
    };
    EXPECT_GT(ink(pages[0]), 0);
    EXPECT_EQ(ink(pages[1]), 0);
}

// Before start() the job has no paper width and no orientation, and while it is open making
// another throws error 2141. It may stay open without send(), but after 15 seconds it is closed
// from outside and its page is printed.
TEST_F(Print, JobsOfTheSecondMachineMayWaitButNotForLong) {
    constexpr int kLongestPause = 15000;
    host::answer(0, {});
    open(R"(#movie 9 200x200 20
import zindo.printing.*;
import zindo.utils.setTimeout;
var job = new PrintJob(), late = null;
trace(job.paperWidth, job.orientation, job.start(), job.paperWidth, job.orientation);
try { new PrintJob(); } catch (e) { trace(e.errorID); }
var s = new Sprite();
s.graphics.beginFill(0xFF0000);
s.graphics.drawRect(0, 0, 100, 100);
job.addPage(s, new Rectangle(50, 0, 100, 100));
setTimeout(function():void { try { job.addPage(s); } catch (e) { trace(e.errorID); } }, 16000);
)",
         odc::Language::kOd3);
    EXPECT_EQ(traces.take(), "0 null true 595 portrait 2141 ");
    EXPECT_TRUE(host::printed().empty());
    host::step(kLongestPause);
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u);
    // Together with the 200 milliseconds of opening this passes the timer's 16 seconds. The job is
    // over by then, so adding a page throws error 2057.
    host::step(1000);
    EXPECT_EQ(traces.take(), "2057 ") << "it has ended";
    const std::vector<Picture> pages = rendered(documents[0]);
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].at(10, 10), (std::array{255, 0, 0}));
    // The area begins at 50 and the square ends at 100, so 50 points or 16.8 pixels of red are
    // left at the page's edge.
    EXPECT_EQ(pages[0].at(20, 10), (std::array{255, 255, 255}));
}

// The page shows the form's first frame, and the script then turns to the second and writes in it
// while the job is still open. When the job runs out after 15 seconds, it must not put the form
// back to where it stood when the page was added.
TEST_F(Print, AJobThatIsLeftOpenDoesNotTurnBackTheFormOfItsUser) {
    host::answer(0, {});
    open(R"(#movie 9 200x200 20
#clip form
stop();
#frame
#text who 1 0 0 90 20
#end
#place form form 1
import zindo.printing.*;
import zindo.utils.setTimeout;
var job = new PrintJob();
job.start();
job.addPage(form);
form.gotoAndStop(2);
setTimeout(function() { form.who.text = "Anna"; }, 1000);
setTimeout(function() { trace(form.currentFrame, form.who.text); }, 16000);
)",
         odc::Language::kOd3);
    // Long enough for the end of the job and for the timer at 16 seconds, which reports frame and
    // text after it.
    host::step(17000);
    EXPECT_EQ(host::printed().size(), 1u);
    EXPECT_EQ(traces.take(), "2 Anna ");
}

// The second frame also moves its box to 300, out of the stage. Each page is fitted to its own
// frame, so green still fills the second one, for drawings and for pictures alike.
TEST_F(Print, TheActionPrintsAllFramesOfAClip) {
    for (const std::string action : {"print", "printAsBitmap"}) {
        SCOPED_TRACE(action);
        host::answer(0, {});
        open("#movie 6 200x200 20\n#clip c\n" + threeFrames("\n#move 1 x=300") +
             "#end\n#place c c 1\n%GetURL(; \"" + action + ":#bframe\", \"c\");\n");
        const std::vector<std::string> documents = host::printed();
        ASSERT_EQ(documents.size(), 1u);
        EXPECT_EQ(colorsOf(documents[0]), "rgb") << "each page is filled by what its frame shows";
        host::sendClose(host::window(0));
    }
}

// The pages of one clip share one scale and one place. In the case with the title the dot of 20 by
// 20 leaves the middle of its page white; were that page fitted to the dot, the letter would be a
// question mark.
TEST_F(Print, AllPagesOfAClipAreWholeWhateverItShows) {
    const struct {
        const char *shown, *frames, *colors;
    } clips[] = {
        {"nothing", "stop();\n#frame #p\n#place red - 1 50 0\n#frame #p\n#move 1 character=green\n", "rg"},
        {"a title, which is a page itself, while others have parts behind masks",
         "#frame +0 #p\n#place dot - 1\nstop();\n#frame #p\n#place red - 2 50 0\n"
         "#frame #p\n#place green - 3 50 0 clip=4\n#place blue - 4 -900 0 scale=10\n",
         "wrb"},
        {"a slide as large as the stage, while another has something parked beside it",
         "#frame +0 #p\n#place green - 1 0 0\n#place green - 2 50 0\nstop();\n"
         "#frame #p\n#place red - 3 300 0\n",
         "gg"},
        {"a small slide, while parts of another and all of a third have yet to come in",
         "#frame +0 #p\n#place green - 1 0 0\nstop();\n#frame #p\n#place red - 3 300 0\n#frame #p\n#remove "
         "1\n",
         "ggw"},
    };
    for (const auto& clip : clips) {
        SCOPED_TRACE(clip.shown);
        host::answer(0, {});
        // The clip stands at -100, -100 in a site at 100, 100, so the two cancel out in the
        // window. A page that reckoned with only one of them would be shifted by 100.
        open(std::string("#movie 6 200x200 20\n#box dot 20 20 000000\n#box red 150 200 FF0000\n"
                         "#box green 150 200 00FF00\n#box blue 150 200 0000FF\n#clip c\n") +
             clip.frames +
             "#end\n#clip site\n#place c c 1 -100 -100\n#end\n#place site site 1 100 100\n"
             "%GetURL(; \"print:\", \"site.c\");\n");
        const std::vector<std::string> documents = host::printed();
        ASSERT_EQ(documents.size(), 1u);
        EXPECT_EQ(colorsOf(documents[0]), clip.colors);
        host::sendClose(host::window(0));
    }
}

// The clip's frames belong to the library's file and not to the movie that shows it, so printing
// has to find its shapes there. The library is written first, because the movie asks for it as
// soon as it is opened.
TEST_F(Print, AClipFromASharedLibraryPrints) {
    makeMovie("library.zmv", "#movie 6\n#clip c\n" + threeFrames() + "#end\n");
    host::answer(0, {});
    open(
        "#movie 6 200x200 20\n#tag 57 \"library.zmv\" 00 01 00 $c \"c\" 00\n#place c c 1\n"
        "%GetURL(; \"print:\", \"c\");\n");
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u);
    EXPECT_EQ(colorsOf(documents[0]), "rgb");
}

}  // namespace
