// The program as its user meets it: windows, input and the end.
#include <dlfcn.h>
#include <epoxy/egl.h>
#include <signal.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "memory/region.h"
#include "memory/sanitizers.h"
#include "platform/shell/projector.h"
#include "platform/shell/window_surface.h"
#include "player/core/devices.h"
#include "player/core/rendering.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "security/storage/storage_state.h"
#include "tests/net/test_server.h"
#include "tests/platform/shell/program_test.h"
#include "tests/shader/present/card_picture.h"
#include "text/classic/editing/clipboard_text.h"
#include "vm1/object/ork1_object.h"

namespace {

// At 100 frames a second this traces once in each frame, which lets a trace sink count frames and
// act from within a running script.
constexpr const char* kTracesFrames =
    "#movie 8 10x10 100\n_root.onEnterFrame = function() { trace('frame'); };\n";

class WindowTest : public testing::Test {
  protected:
    // What was shown before is taken and dropped, so that a test can compare the whole list with
    // what it has caused itself.
    void SetUp() override { host::shown(); }
};

TEST_F(WindowTest, OpensAtTheMoviesSizeAndPlays) {
    Application application;
    // The name holds a blank and a number sign, which mean something else in an address. The title
    // must still show the path as it is.
    StandalonePlayer* player =
        application.open(makeMovie("a b#.zmv",
                                   "#movie 8 123x77 20\n#tag 9 FF 80 00\n#box b 20 20 0000FF\n"
                                   "#place b - 1 10 10\n#frame +9\n")
                             .c_str());
    ASSERT_TRUE(player);
    ASSERT_TRUE(host::window(0));
    EXPECT_EQ(host::frame(host::window(0)).width, 123);
    EXPECT_EQ(host::frame(host::window(0)).height, 77);
    EXPECT_EQ(player->title(), host::folder(host::Folder::kTemporary) + "/a b#.zmv");
    // A frame lasts 50 ms at 20 a second, so 255 ms bring five changes and the movie stands at
    // frame 5, counted from zero. The remaining 5 ms keep the test off the exact moment of a
    // change.
    host::step(255);
    EXPECT_EQ(player->rootMovie->currentFrame, 5);

    // The frame is asked for anew at each call, because it may be another one after the window has
    // changed its size.
    auto pixel = [](int x, int y) {
        const host::Pixels& shown = host::frame(host::window(0));
        return shown.data[y * shown.rowBytes / 4 + x] & 0xFFFFFF;
    };
    // The box covers 10 to 30 in both directions, so (5, 5) shows the background and (20, 20) the
    // box.
    EXPECT_EQ(pixel(5, 5), 0xFF8000u);
    EXPECT_EQ(pixel(20, 20), 0x0000FFu);

    // Twice the size in both directions: the box now covers 20 to 60, and (50, 50), which was
    // background before, lies in it.
    host::sendSize(host::window(0), 246, 154);  // the movie grows with its window
    EXPECT_EQ(pixel(50, 50), 0x0000FFu);
    EXPECT_EQ(pixel(240, 150), 0xFF8000u);
    // These proportions are not the movie's. The player's rectangle and its surface must still
    // follow the window and not the scaled movie.
    host::sendSize(host::window(0), 300, 200);
    EXPECT_EQ(player->windowRect().width(), 300);
    EXPECT_TRUE(player->rendering.presentationSurface &&
                player->rendering.presentationSurface->width() == 300);
}

TEST_F(WindowTest, AMovieMayComeThroughAPipe) {
    const std::string pipe = host::folder(host::Folder::kTemporary) + "/pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const std::string movie = makeMovie("piped.zmv", "#movie 8 123x77 20\ntrace('plays ' + _url);");
    // Each source is a shell command whose output goes into the pipe. The second sends 30 bytes,
    // pauses and sends the rest; tail counts from one, so +31 continues exactly where head
    // stopped. `hasRoom` tells whether files may be written during the opening.
    const struct {
        std::string source, trace, problem;
        bool hasRoom = true;
    } cases[] = {{"cat " + movie, "plays file://" + pipe + " ", ""},
                 {"(head -c 30 " + movie + "; sleep 0.1; tail -c +31 " + movie + ")",
                  "plays file://" + pipe + " ", ""},
                 {"echo 'no movie at all'", "", "It is no movie."},
                 {"cat " + movie, "", "It is a pipe or device. Save it as a file.", false}};
    // A write beyond the file size limit raises this signal, which ends a program by default. When
    // it is ignored the write only fails, much as on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit becomes zero. The hard one stays, so the usual limit can be set again
    // without special rights.
    const rlimit none = {0, usual.rlim_max};
    for (const auto& c : cases) {
        // Opening a pipe for writing waits until somebody opens it for reading, so the writer
        // needs a thread of its own. It must also end with success, even where the movie is
        // refused.
        std::thread writer([&] { EXPECT_EQ(system((c.source + " >" + pipe).c_str()), 0); });
        Application application;
        Traces traces(application);
        std::string problem;
        // The limit holds for the whole process, so it is set around the opening only. It concerns
        // regular files and does not hinder what goes through the pipe.
        setrlimit(RLIMIT_FSIZE, c.hasRoom ? &usual : &none);  // as on a full disk
        application.open(pipe.c_str(), &problem);
        setrlimit(RLIMIT_FSIZE, &usual);
        // The thread refers to the case and to the pipe's name, and an std::thread that was not
        // joined would end the program when it is destroyed.
        writer.join();
        host::step(100);
        EXPECT_EQ(problem, c.problem);
        EXPECT_EQ(traces.take(), c.trace) << c.source;
    }
}

TEST_F(WindowTest, ALargeMovieIsScaledIntoTheScreen) {
    // Two movies that are too wide and one that is too high, so that each side of the screen is
    // the limit once.
    for (const auto& [width, height] : {std::pair(3840, 1000), {6000, 1500}, {1000, 5000}}) {
        Application application;
        // The blue box covers the left half of the movie and at least its top, where the pixels
        // are read. The place of its edge shows whether the picture was scaled or merely cut off.
        const std::string whole = std::to_string(width) + "x" + std::to_string(height),
                          half = std::to_string(width / 2) + " 1000";
        ASSERT_TRUE(application.open(
            makeMovie("large.zmv", "#movie 8 " + whole + "\n#box b " + half + " 0000FF\n#place b - 1\n")
                .c_str()));
        host::step(100);
        const host::Pixels& shown = host::frame(host::window(0));
        const host::Box screen = host::screenBox(nullptr);
        const bool isWide = width > height;
        // The side that limits gets the screen's size and the other follows the movie's
        // proportions. On a screen 1920 wide, 3840 by 1000 would become 1920 by 500; on one 1080
        // high, 1000 by 5000 would become 217 by 1080.
        ASSERT_EQ(shown.width, isWide ? screen.w : screen.h * width / height + 1) << whole;
        EXPECT_EQ(shown.height, isWide ? screen.w * height / width : screen.h) << whole;
        // Read in the top row, five pixels to each side of the middle, so that a softened edge
        // between the halves does not matter.
        EXPECT_EQ(shown.data[shown.width / 2 - 5] & 0xFFFFFF, 0x0000FFu) << whole;
        EXPECT_EQ(shown.data[shown.width / 2 + 5] & 0xFFFFFF, 0xFFFFFFu) << whole;
    }
}

TEST_F(WindowTest, TheDesktopMayFillTheScreenAndEndThat) {
    Application application;
    Traces traces(application);
    // The listener asks for full screen again as soon as it is left. Its traces show whether that
    // has had an effect, since another change would call it again.
    StandalonePlayer* const player = application.open(makeMovie("film.zmv", R"(#movie 10 100x100 20
        stage.addEventListener("fullScreen", function(e:*):void {
          trace(e.fullScreen, stage.displayState);
          if (!e.fullScreen) stage.displayState = "fullScreen";  // what the user has left stays left
        });)",
                                                                odc::Language::kOd3)
                                                          .c_str());
    host::Window* const window = host::window(0);
    host::step(100);
    // Full screen and the screen kept awake belong together. The two lambdas are not opposites: if
    // only one of the two conditions holds, neither is true.
    const auto isWatched = [&] { return player->isFullScreen() && host::isScreenKeptAwake(); };
    const auto isOver = [&] { return !player->isFullScreen() && !host::isScreenKeptAwake(); };
    EXPECT_TRUE(isOver());
    player->fullScreen.set(true);
    EXPECT_TRUE(isWatched());
    // Here the desktop ends full screen, not the program. The movie's answer comes within this
    // call, so the next line would already see full screen again if it were granted.
    host::sendFullScreen(window, false);
    EXPECT_TRUE(isOver());
    EXPECT_EQ(host::frame(window).width, 100);
    // Exactly two events: entering and leaving. A third would mean that the listener's request was
    // fulfilled.
    EXPECT_EQ(traces.take(), "true fullScreen false normal ");
    host::sendKey(window, {.key = 0x6D});
    EXPECT_EQ(host::shown().back(), "menu bar");

    host::sendFullScreen(window, true);
    EXPECT_TRUE(isWatched());
    // A paused movie lets the screen sleep although it still fills it, and keeps it awake again
    // after it resumes. Both are seen after a further step.
    player->pause();
    host::step(100);
    EXPECT_FALSE(host::isScreenKeptAwake());
    player->resume();
    host::step(100);
    EXPECT_TRUE(isWatched());
    // A hidden window lets the screen sleep at once, without a step in between. It is shown again
    // before it is closed, so that the last expectation tests the closing.
    host::sendSeen(window, false);
    EXPECT_FALSE(host::isScreenKeptAwake());
    host::sendSeen(window, true);
    host::sendClose(window);
    EXPECT_FALSE(host::isScreenKeptAwake());
}

TEST_F(WindowTest, AMinimisedMovieGoesOnUnpainted) {
    Application application;
    StandalonePlayer* const player = application.open(
        makeMovie(
            "moves.zmv",
            "#movie 8 100x100 50\n#box blue 10 100 0000FF\n#clip c\n#place blue - 1\n#end\n#place c b 1\n"
            "b.onEnterFrame = function() { if (this._x < 80) this._x += 10; };\nstop();\n")
            .c_str());
    ASSERT_TRUE(player);
    host::Window* const window = host::window(0);
    // The index is used as it is, so this looks at the top row, which the box reaches with its
    // height of 100.
    auto isBlue = [&](int x) { return (host::frame(window).data[x] & 0xFFFFFF) == 0x0000FF; };
    host::sendSeen(window, false);
    // Asking for the redrawn boxes also takes them, so what was painted up to now does not count
    // below.
    host::redrawn(window);
    // The clip moves ten pixels in each frame of 20 ms and reaches 80 after eight frames, or 160
    // ms. It has long arrived when the window is seen again.
    host::step(1000);
    EXPECT_TRUE(host::redrawn(window).empty());
    host::sendSeen(window, true);
    // The ten pixels from 80 on are blue and the start is empty. No step lies between, so the
    // picture must be painted when the window becomes visible.
    EXPECT_TRUE(isBlue(85) && !isBlue(5));
    EXPECT_FALSE(host::redrawn(window).empty());
}

// The display gets what looks otherwise, a line of the caret's height for one, and nothing old stays there.
TEST_F(WindowTest, ADisplayGetsOnlyWhatChangesWhileTheUserWrites) {
    // Both movies hold the same field with the caret at 26, the end of the text: fifteen
    // characters in the first line, the line break and ten in the second.
    const struct {
        odc::Language language;
        const char* source;
    } movies[] = {{odc::Language::kOd2, R"(#movie 8 400x200 50
#text t 5 10 10 380 50
t.type = "input";
t.multiline = t.wordWrap = t.border = true;
t.text = "Hamburg, Weimar\nand Berlin";
Selection.setFocus("t");
Selection.setSelection(26, 26);
stop();
)"},
                  {odc::Language::kOd3, R"(#movie 10 400x200 50
var t:TextField = new TextField();
t.x = t.y = 10; t.width = 380; t.height = 50;
t.type = "input";
t.multiline = t.wordWrap = t.border = true;
t.text = "Hamburg, Weimar\nand Berlin";
addChild(t);
stage.focus = t;
t.setSelection(26, 26);
)"}};
    // One and a half times the interval of the caret, so at least one change falls into each such
    // step.
    const int blinkMs = host::caretMs() * 3 / 2;  // one, whenever the last one was
    const auto key = [](uint8_t key, uint32_t modifiers = 0) {
        return host::KeyInput{.key = key, .modifiers = modifiers};
    };
    // Thirteen inputs: letters, a blank, a line break and keys that delete, move or, with Shift,
    // select. `letter` and `left` have names because they are also tried alone first.
    const host::KeyInput letter = {.key = 0x00, .text = "a"}, left = key(0x7B),
                         keys[] = {letter,
                                   {.key = 0x0D, .text = "W"},
                                   {.key = 0x31, .text = " "},
                                   {.key = 0x24, .text = "\r"},
                                   key(0x33),
                                   left,
                                   key(0x7C),
                                   key(0x7D),
                                   key(0x7E),
                                   key(0x73),
                                   key(0x77),
                                   key(0x7B, host::kShift),
                                   key(0x7E, host::kShift)};
    for (const auto& [language, source] : movies) {
        for (const int density : {1, 2}) {
            SCOPED_TRACE(std::string(source, 10) + " on a screen of density " + std::to_string(density));
            // The density is set before the movie is opened, so its window begins with it, and is
            // set back to 1 at the end of the round for what follows.
            host::setScreenDensity(density);
            Application application;
            StandalonePlayer* const player =
                application.open(makeMovie("writes.zmv", source, language).c_str());
            host::Window* const window = host::window(0);
            host::step(100);
            const host::Pixels& frame = host::frame(window);
            const size_t size = size_t(frame.width) * frame.height;
            // This copy plays the part of the screen. It starts with the whole picture and later
            // gets only the boxes that the window reports.
            std::vector<uint32_t> display(frame.data, frame.data + size);
            // What was painted before is in the copy already, so its boxes are dropped.
            host::redrawn(window);
            // How many of the window's pixels the display got.
            const auto show = [&] {
                int sent = 0;
                // Each box is copied row by row into the display. Rows are counted in pixels of
                // the frame's width, so this relies on frames without a gap between their rows.
                for (const host::Box& box : host::redrawn(window)) {
                    sent += box.w * box.h;
                    for (int y = box.y; y < box.y + box.h; ++y)
                        std::copy_n(frame.data + y * frame.width + box.x, box.w,
                                    display.data() + y * frame.width + box.x);
                }
                // A pixel that changed outside the reported boxes is still old in the copy and
                // fails here.
                EXPECT_TRUE(std::equal(display.begin(), display.end(), frame.data));
                // Boxes are in pixels of the screen, of which density 2 has four for one of the
                // movie. Dividing by the square gives both densities the same bounds.
                return sent / (density * density);
            };
            constexpr int kLine = 20;  // at most so high
            host::step(blinkMs);
            const int caret = show();
            // A caret that appears or goes may cost a column one pixel wide and at most a line
            // high, thus no more than 20.
            EXPECT_TRUE(caret > 0 && caret <= kLine) << caret;
            // A letter at the end of the text and a step back change little more than one sign and
            // the caret, so a square of a line's height is enough. Repainting the whole field
            // would cost 380 times 50.
            for (const host::KeyInput& input : {letter, left}) {
                host::sendKey(window, input);
                const int sent = show();
                EXPECT_TRUE(sent > 0 && sent <= kLine * kLine) << sent;
            }
            // A fixed start gives the same inputs in each run, so a failure can be repeated with
            // the step number that it reports.
            uint32_t random = 1;
            for (int i = 0; i < 100; ++i) {
                random = random * 1103515245 + 12345;
                // The upper half is used because the low bits of such a generator repeat after
                // short periods. The first value is 1103527590, whose upper half is 16838; modulo
                // 16 that is 6, the seventh key.
                const uint32_t choice = random >> 16;
                // Thirteen of the sixteen remainders choose a key, the other three drag the mouse.
                if (choice % 16 < std::size(keys)) {
                    host::sendKey(window, keys[choice % 16]);
                } else {
                    // The ranges are 15 to 384 and 15 to 184. The button goes down inside the
                    // field, but the drag may end below it, which selects text beyond what the
                    // mouse passes.
                    const int x = int(choice >> 4) % 370 + 15, y = int(choice >> 7) % 170 + 15;
                    host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = x, .y = 20, .button = 1});
                    host::sendMouse(window, {.x = x / 2, .y = y});
                    host::sendMouse(window, {.kind = host::MouseInput::kUp, .x = x / 2, .y = y, .button = 1});
                }
                // About every fifth step lets the caret blink, so its changes mix with those of
                // the text.
                if (choice % 5 == 0) host::step(blinkMs);
                player->updateWindow();  // a caret may wait for the next frame
                show();
                // Now the whole picture is painted again and compared with what the single changes
                // had left. If they had left anything old, the full painting would change those
                // pixels and report them.
                player->displayList.invalidateAll();
                player->updateWindow();
                EXPECT_EQ(show(), 0) << "something old stayed after step " << i;
            }
            host::sendClose(window);
            host::setScreenDensity(1);
        }
    }
}

// Mesa's renderer stands in for a graphics card, which only the last setting allows.
TEST_F(WindowTest, AGraphicsCardShowsTheSamePicture) {
    // `attributes` is the first byte of the tag in which the movie asks for a way of showing it.
    // `anyRenderer` permits the software renderer as a card, and `logged` is what the log must
    // contain, or null if it must not mention the GPU.
    struct Case {
        const char *name, *attributes;
        bool anyRenderer;
        const char* logged;
        int density = 1;  // of the screen
    };
    constexpr Case kCases[] = {
        {"plain.zmv", "00", true, nullptr},           {"refused.zmv", "40", false, nullptr},
        {"direct.zmv", "20", true, nullptr},          {"gpu.zmv", "40", true, "Filling rect"},
        {"dense direct.zmv", "20", true, nullptr, 2}, {"dense gpu.zmv", "40", true, "Filling rect", 2}};
    // The first case, painted without a card, gives the picture that the others must match.
    std::vector<uint32_t> expected;
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        host::setScreenDensity(test.density);
        Application application;
        // The settings are made before the movie is opened, as its first painting already depends
        // on them.
        application.globals.config.overrideGpuValidation = test.anyRenderer;
        application.globals.config.logGpu = true;
        application.globals.config.gpuLogOutputFileName = std::string(test.name) + ".txt";
        StandalonePlayer* player = application.open(
            makeMovie(test.name,
                      std::string("#movie 8 120x80 20\n#tag 69 ") + test.attributes +
                          " 00 00 00\n#box red 40 40 C03020\n#box blue 30 30 0000FF80\n#place red - 1 10 10\n"
                          "#place blue - 2 30 20 blend=multiply\n#frame\n#move 2 x=60\n#frame +20\n")
                .c_str());
        ASSERT_TRUE(player);
        // At 20 frames a second this passes the second frame, in which the blue box moves. The
        // comparison thus includes a picture that was changed and not only painted once.
        host::step(200);
        // Divided by the density, so that each case ends with 240 by 160 pixels of the screen: 120
        // by 80 points at density 2. Otherwise the pictures could not be compared pixel by pixel.
        host::sendSize(host::window(0), 240 / test.density, 160 / test.density);
        host::step(100);
        const host::Pixels& shown = host::frame(host::window(0));
        std::vector<uint32_t> pixels;
        for (int y = 0; y < shown.height; ++y)
            for (int x = 0; x < shown.width; ++x)
                pixels.push_back(shown.data[y * shown.rowBytes / 4 + x] & 0xFFFFFF);
        if (expected.empty()) expected = pixels;
        ASSERT_EQ(pixels.size(), expected.size());
        int farthest = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            farthest = std::max(farthest, farthestChannel(pixels[i], expected[i]));
        // Blending and edges may be rounded differently on a card, so a channel may differ by up
        // to 2.
        EXPECT_LE(farthest, 2);

        PlatformPath folder;
        ASSERT_TRUE(application.globals.getLogsFolder(folder));
        // Each case writes a log under its own name, so lines of another case cannot be found
        // here.
        std::ifstream file(std::string(folder.utf8()) + "/" + test.name + ".txt");
        const std::string lines((std::istreambuf_iterator<char>(file)), {});
        // Works in both directions: an expected text must be found, and without one the word GPU
        // must be missing. So "refused.zmv", which asks for the card without permission for this
        // renderer, must not get as far as logging it.
        EXPECT_EQ(lines.find(test.logged ? test.logged : "GPU") != std::string::npos, test.logged != nullptr);
    }
    host::setScreenDensity(1);
}

TEST_F(WindowTest, ObjectsFollowTheBitmapThatTheirShadersRead) {
    Application application;
    // One bitmap is read in two ways: by a shader that fills the left half and by a blend shader
    // on the right one. Later only the bitmap is changed, neither of the objects, so they must
    // notice that themselves.
    ASSERT_TRUE(application.open(makeMovie("shaded.zmv", R"(#movie 10 40x20 20 od3
#shader copies
in float2 f0.xy _OutCoord
texture 0 4 source
out float4 f1 color
linear f1 f0.xy 0
#end
#shader blends
in float2 f0.xy _OutCoord
texture 0 4 below
texture 1 4 above
texture 2 4 source
out float4 f1 color
linear f1 f0.xy 2
#end
var bitmap:BitmapData = new BitmapData(40, 20, false, 0xFF0000), shader:Shader = new Shader(copies());
shader.data.source.input = bitmap;
graphics.beginShaderFill(shader);
graphics.drawRect(0, 0, 20, 20);
var blended:Bitmap = new Bitmap(new BitmapData(20, 20)), blend:Shader = new Shader(blends());
blended.x = 20;
addChild(blended);
blend.data.source.input = bitmap;
blended.blendShader = blend;
#frame +5
bitmap.fillRect(bitmap.rect, 0x00FF00);
stop();
)")
                                     .c_str()));
    // The times add up, so the pictures are taken at 100 and at 500 ms. The bitmap turns green
    // five frames, or 250 ms, after the start, which lies between them.
    for (const auto& [time, color] : {std::pair(100, 0xFF0000u), std::pair(400, 0x00FF00u)}) {
        host::step(time);
        // Column 5 belongs to the filled shape, column 30 to the blended bitmap that begins at 20.
        for (int x : {5, 30}) EXPECT_EQ(host::frame(host::window(0)).data[x] & 0xFFFFFF, color) << x;
    }
}

TEST_F(WindowTest, TheUserCanKeepTheGraphicsCardOutOfFullScreen) {
    Application application;
    application.globals.config.overrideGpuValidation = application.globals.config.forceGpuBlend = true;
    StandalonePlayer* player =
        application.open(makeMovie("full.zmv",
                                   "#movie 8 60x40 20\n#box red 20 20 FF0000\n#place red - 1 0 0 cache=1\n"
                                   "#frame +9\n")
                             .c_str());
    ASSERT_TRUE(player);
    // Changes the mode, gives the player time to set up its surface for it and tells whether that
    // surface draws on the card.
    auto isOnCard = [&](bool inFullScreen) {
        player->fullScreen.set(inFullScreen);
        host::step(100);
        return player->rendering.presentationSurface && player->rendering.presentationSurface->gpuTarget();
    };
    EXPECT_TRUE(isOnCard(true));
    EXPECT_TRUE(isOnCard(false));
    // The stored choice concerns full screen only: the next two lines expect software there and
    // the card still in the window.
    StorageState::of(*player).settings.store.put("safefullscreen", Ork1Atom::boolean(true));
    EXPECT_FALSE(isOnCard(true));
    EXPECT_TRUE(isOnCard(false));
    player->stageView.colorCorrection = 1;  // which software alone knows
    EXPECT_FALSE(isOnCard(false));
}

TEST_F(WindowTest, AFailingGraphicsCardLeavesThePictureToSoftware) {
    Application application;
    application.globals.config.overrideGpuValidation = true;
    StandalonePlayer* player =
        application.open(makeMovie("failing.zmv",
                                   "#movie 8 60x40 20\n#tag 69 40 00 00 00\n#box red 40 40 FF0000\n"
                                   "#place red - 1\n#frame +3\n#move 1 x=20\n#frame\nstop();\n")
                             .c_str());
    // The movie asks for the card itself, and the test goes on only if it really has it; otherwise
    // there would be nothing to fail.
    ASSERT_TRUE(player);
    host::step(100);
    ASSERT_TRUE(player->rendering.presentationSurface->gpuTarget());
    // The display is taken from the current context, so this must come before the context is given
    // up.
    const EGLDisplay display = eglGetCurrentDisplay();
    // LeakSanitizer follows no pointers of a driver that has gone.
    dlopen("libgallium_dri.so", RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
    // EGL keeps a context alive as long as it is current, even after its display has been ended.
    // It is therefore released first, so that the end takes effect.
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglTerminate(display);
    // The box moves by 20 only after the card has gone, so the new picture needs a painting that
    // can no longer use it.
    host::step(500);
    ASSERT_TRUE(player->rendering.presentationSurface);
    EXPECT_FALSE(player->rendering.presentationSurface->gpuTarget());
    const host::Pixels& shown = host::frame(host::window(0));
    // The box of 40 has moved from 0 to 20: column 10 is now empty and column 50 red. Before the
    // move it was the other way round, so an old picture would fail.
    EXPECT_EQ(shown.data[10] & 0xFFFFFF, 0xFFFFFFu);
    EXPECT_EQ(shown.data[50] & 0xFFFFFF, 0xFF0000u);
}

TEST_F(WindowTest, MissingAndBrokenFilesOpenNothing) {
    Application application;
    const std::string folder = host::folder(host::Folder::kTemporary);
    std::ofstream(folder + "/text") << "this is no movie";
    std::ofstream(folder + "/cut") << "CMZ\x08xxxx";
    std::ofstream(folder + "/empty");
    std::ofstream(folder + "/picture") << "\x89PNG\r\n\x1A\n";
    // Two kinds of bad content are told apart: what does not begin like a movie or picture is no
    // movie, and what begins like one but does not go on is damaged. The empty path counts as a
    // missing file.
    const std::pair<std::string, const char*> cases[] = {
        {"", "There is no such file."},
        {"/no/such/movie.zmv", "There is no such file."},
        {folder, "It is a folder."},
        {folder + "/text", "It is no movie."},
        {folder + "/empty", "It is no movie."},
        {folder + "/cut", "It is damaged."},
        {folder + "/picture", "It is damaged."},
        {"gopher://host/x", "This address cannot be loaded."}};
    for (const auto& [path, reason] : cases) {
        std::string problem;
        EXPECT_FALSE(application.open(path.c_str(), &problem));
        EXPECT_EQ(problem, reason) << path;
    }

    // The folder in which the program was started may be deleted.
    const std::filesystem::path start = std::filesystem::current_path(), gone = folder + "/gone";
    std::filesystem::create_directory(gone);
    std::filesystem::current_path(gone);
    std::filesystem::remove(gone);
    std::string problem;
    EXPECT_FALSE(application.open("x.zmv", &problem));
    EXPECT_EQ(problem, "There is no such file.");
    // An answer that is not empty is a reason for failure. Writing relative to the deleted folder
    // must give one and not throw.
    EXPECT_NE(writeProjector("x.app", {}, ""), "");
    std::filesystem::current_path(start);
    // None of the failed openings may leave a window behind.
    EXPECT_FALSE(host::window(0));
}

TEST_F(WindowTest, NothingPlaysWhereNobodyKnowsWhatIsForbidden) {
    namespace fs = std::filesystem;
    // The movie itself may play. Only the administrator's settings, which might forbid something,
    // decide below.
    const std::string movie = makeMovie("free.zmv", "#movie 8 50x50 20\nstop();");
    const fs::path folder = host::folder(host::Folder::kAdministrator);
    // Why the movie does not play for a user to whom `closed` is closed; root may read all.
    const auto problem = [&](const fs::path& closed) {
        // The rights are remembered and given back right after the application is made, so only
        // its start meets the closed path. The movie is opened afterwards and can be read again.
        const fs::perms before = fs::status(closed).permissions();
        fs::permissions(closed, fs::perms::none);
        // Linux checks file access by this separate user number, and a change from root to another
        // user also takes away root's right to pass over permissions. The call returns the former
        // number, which is set again below.
        const int user = setfsuid(1);
        Application application;
        setfsuid(uid_t(user));
        fs::permissions(closed, before);
        std::string reason;
        const bool plays = application.open(movie.c_str(), &reason);
        // The movie must play exactly when no reason is given: a refusal without a reason fails,
        // and so does a reason beside a playing movie.
        EXPECT_EQ(plays, reason.empty());
        return reason;
    };
    // The message names the file in small letters, whatever letter case the file has on the disk.
    const auto unreadable = [](const fs::path& file) {
        return "The administrator's settings in " + file.string() + " cannot be read: Permission denied.";
    };
    // Others may pass through the folder but not list it, which is enough for the changed user to
    // reach a path that he knows.
    fs::permissions(host::folder(host::Folder::kTemporary), fs::perms(0711));
    EXPECT_EQ(problem(movie), "");  // there are no settings
    fs::create_directory(folder);
    // If the folder cannot be entered, nobody can tell whether there are settings in it. That
    // counts as settings that cannot be read, not as none.
    EXPECT_EQ(problem(folder), unreadable(folder / "bvs.cfg"));
    EXPECT_EQ(problem(movie), "");
    // From here on the folder is open to others, so that only the rights of the file itself
    // matter.
    fs::permissions(folder, fs::perms(0755));
    for (const char* name : {"BVS.cfg", "bvs.cfg"}) {  // the file counts in any letter case
        std::ofstream(folder / name) << "FullScreenDisable = yes";
        EXPECT_EQ(problem(folder / name), unreadable(folder / "bvs.cfg"));
        fs::remove(folder / name);
    }
    // Opening a pipe for reading would wait for a writer, and here none comes. The program must
    // start all the same, and the movie plays.
    mkfifo((folder / "bvs.cfg").c_str(), 0644);  // nobody writes to it
    EXPECT_EQ(problem(movie), "");
    // Removed, so that later tests find no settings of an administrator.
    fs::remove_all(folder);
}

TEST_F(WindowTest, ProjectorsAreClosedToWhomMoviesAre) {
    const std::string movie = makeMovie("mine.zmv", "#movie 8 50x50 20\nstop();");
    // The expected mode gives the owner all rights, and others reading and running where the movie
    // may be read and the mask allows it. With a movie of 0640 and a mask of 022 that makes 0750.
    // Nobody else gets the right to write, even with the mask 002.
    const struct {
        mode_t mask;
        int movieMode, mode;
    } cases[] = {{022, 0644, 0755},
                 {002, 0444, 0755},
                 {022, 0640, 0750},
                 {022, 0644, 0750},  // in the place of the closed one
                 {077, 0644, 0700}};
    std::string projector;
    // The order of the cases counts, as each writes over the projector of the one before. The
    // fourth has the mask and movie mode of the first, yet ends at 0750, because the file that it
    // replaces was closed to others.
    for (const auto& [mask, movieMode, mode] : cases) {
        std::filesystem::permissions(movie, std::filesystem::perms(movieMode));
        // The mask belongs to the whole process, so it is changed only while the projector is
        // written.
        const mode_t before = umask(mask);
        EXPECT_EQ(writeProjectorOf(movie, &projector), "");
        umask(before);
        EXPECT_EQ(int(std::filesystem::status(projector).permissions()), mode);
    }
    const uintmax_t size = std::filesystem::file_size(projector);
    // No file of this name was written: it must lead to the movie in small letters. The equal size
    // shows that the same movie is in the projector, and once only.
    EXPECT_EQ(writeProjectorOf(std::filesystem::path(movie).replace_filename("MINE.zmv"), &projector), "");
    EXPECT_EQ(std::filesystem::file_size(projector), size);  // the same movie, in any letter case
}

TEST_F(WindowTest, TheUserReadsWhichMovieIsMissing) {
    Application application;
    application.open(makeMovie("first.zmv", "#movie 8 50x50 20\nloadMovieNum('gone.zmv', 0);").c_str());
    // The name of the missing movie goes to the error output, so this is captured while the
    // request is tried. The movie asks for it in level 0, its own place.
    testing::internal::CaptureStderr();
    host::step(500);
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.find("cannot play " + host::folder(host::Folder::kTemporary) + "/gone.zmv: "), told.npos)
        << told;
}

// Whoever has changed the stage: a listener of the second machine finds all as it does by itself.
TEST_F(WindowTest, CodeKnowsItsOwnVersionInCallsFromTheOtherMachine) {
    // In its fourth frame the older movie changes the scale mode, which sends a resize event to
    // the listener of the newer one. That listener then runs inside a call from the other machine.
    makeMovie("old.zmv", "#movie 8 50x50 20\n#frame +3\nStage.scaleMode = 'noScale'; stop();");
    Application application;
    Traces traces(application);
    // look() gives values that depend on the version of the code that asks: the stage's width and
    // whether a Dictionary and a Vector survive being written and read. The listener traces them
    // at once and again from a timer, when no foreign call is around it.
    application.open(makeMovie("new.zmv", R"(#movie 10 100x80 20
        stage.scaleMode = "showAll";
        function look():Array {
          var values:ByteArray = new ByteArray();
          values.writeObject(new Dictionary());
          values.writeObject(new <int>[7]);
          values.position = 0;
          return [stage.stageWidth, values.readObject() is Dictionary, values.readObject()];
        }
        stage.addEventListener("resize", function(e:Event):void {
          trace(look());
          setTimeout(function():void { trace(look()); }, 10);
        });
        var loader:Loader = addChild(new Loader()) as Loader;
        loader.load(new URLRequest("old.zmv"));)",
                               odc::Language::kOd3)
                         .c_str());
    host::sendSize(host::window(0), 200, 160);
    // The window has grown before the older movie acts, and what that has caused is dropped.
    traces.take();
    host::step(500);
    // The first trace comes from within the foreign call, the second from the timer, and both must
    // be the same. The width of 200 is that of the window, as the stage is no longer scaled.
    EXPECT_EQ(traces.take(), "200,true,7 200,true,7 ");
}

TEST_F(WindowTest, TheProgramEndsWithItsLastWindow) {
    const std::string broken = host::folder(host::Folder::kTemporary) + "/broken";
    std::ofstream(broken) << "this is no movie";
    const std::string good = makeMovie("good.zmv", kTracesFrames);
    // If no movie can be opened the program ends at once, and with 1.
    EXPECT_EQ(Application().run({broken, "/no/such/file"}), 1);

    // Static, because the trace sink is a plain function pointer and cannot capture. It is set to
    // zero again in case the test runs more than once in a process.
    static int frames;
    frames = 0;
    Application application;
    application.globals.traceSink = [](void*, const char*) {
        // The fifth trace closes the first window and the tenth the other, which is by then the
        // first.
        if (++frames % 5 == 0) host::sendClose(host::window(0));
    };
    // One movie that cannot be opened does not spoil the result as long as others play.
    EXPECT_EQ(application.run({broken, good, good}), 0);
    // Fewer than ten traces would mean that the program ended with the first window and not with
    // the last.
    EXPECT_GE(frames, 10);
}

// Else a job that nobody watches never ends. Who opens a movie himself keeps his window.
TEST_F(WindowTest, AMovieWithoutAFirstFrameKeepsNoProgram) {
    const std::string good = makeMovie("good.zmv", "#movie 8 10x10 20\n#frame +1\nstop();");
    std::ifstream file(good, std::ios::binary);
    const std::string movie{std::istreambuf_iterator<char>(file), {}};
    // The pattern contains a zero byte, so its length is given. Where it lies the movie is cut:
    // before it for a movie without any frame, three bytes later for one with a single frame.
    const size_t frameEnd = movie.find(std::string("\x40\0", 2));
    ASSERT_NE(frameEnd, movie.npos);
    const auto cut = [&](const char* name, size_t length) {
        const std::string path = host::folder(host::Folder::kTemporary) + "/" + name;
        std::ofstream(path, std::ios::binary) << movie.substr(0, length);
        return path;
    };
    const std::string empty = cut("empty.zmv", frameEnd), oneFrame = cut("one.zmv", frameEnd + 3);
    TestServer server;
    const std::string site = "http://a.localhost:" + std::to_string(server.port), missing = site + "/missing";
    // The server announces 2000 bytes and sends only those before the first frame, so the loading
    // breaks off. The address below stays silent instead, so nobody can know yet whether a frame
    // will come.
    server.set("a.localhost/cut",
               "HTTP/1.1 200 OK\r\nContent-Length: 2000\r\n\r\n" + movie.substr(0, frameEnd));
    server.set("a.localhost/slow", TestServer::kSilence);

    // What one run of the program needs: the movies that it is given, how many windows are
    // expected to stay, and a counter for the timer that watches it. The timer gets a pointer to
    // it, so it must stay in place until the timer is stopped.
    struct Run {
        std::vector<std::string> movies;
        int windowsLeft;
        std::string opened = {};  // by the user
        Application* application = nullptr;
        int ms = 0, found = 0;

        void tick() {
            // The short sleep gives threads of the program real time to work between the ticks.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Opened from within the running program, like a user would do it, not given at its
            // start.
            if (++ms == 1 && !opened.empty()) application->open(opened.c_str());
            int open = 0;
            while (host::window(open)) ++open;
            // Nothing is judged before tick 500, so windows that wrongly close have time to do so.
            // After that the test waits while too many are open, but no longer than 20000 ticks.
            if (ms < 500 || (open > windowsLeft && ms < 20000)) return;
            // Closing what is left both counts it and ends the program, which would otherwise go
            // on with its windows.
            for (; host::window(0); ++found) host::sendClose(host::window(0));
        }
    } runs[] = {{{missing}, 0},       {{site + "/cut"}, 0},  {{empty}, 0},    {{missing, empty}, 0},
                {{missing, good}, 1}, {{site + "/slow"}, 1}, {{oneFrame}, 1}, {{good}, 2, missing}};
    for (Run& run : runs) {
        SCOPED_TRACE(run.movies[0]);
        Application application;
        run.application = &application;
        // Started before the program runs, as run returns only when that has ended.
        host::Timer* const timer = host::startTimer(
            1, 1, [](void* self) { static_cast<Run*>(self)->tick(); }, &run);
        // The comparison gives 1 or 0: a program whose windows have all gone without a frame ends
        // with 1, one in which a window stayed until it was closed with 0.
        EXPECT_EQ(application.run(run.movies), run.windowsLeft == 0);
        EXPECT_EQ(run.found, run.windowsLeft);
        host::stopTimer(timer);
    }
}

TEST_F(WindowTest, LevelsPlayOnAboveAMovieWithoutAFrame) {
    const std::string empty = makeMovie("empty.zmv", "#movie 8 10x10 20");
    std::filesystem::resize_file(empty, std::filesystem::file_size(empty) - 4);  // its frame and its end
    makeMovie("above.zmv", "#movie 8 10x10 20\n#frame +5\nfscommand('quit');");
    // The shell replaces itself by the movie without a frame and puts another one above it. Only
    // that one can end the program, with its command after five frames.
    const std::string shell = makeMovie(
        "shell.zmv", "#movie 8 10x10 20\nloadMovieNum('empty.zmv', 0); loadMovieNum('above.zmv', 1);");
    Application application;
    bool isStuck = false;
    // A guard for the case that the upper level stands still: after 20000 ms it notes so and ends
    // the program. The long interval keeps it from firing again.
    host::Timer* const timer = host::startTimer(
        20000, 1e6,
        [](void* stuck) {
            *static_cast<bool*>(stuck) = true;
            host::quit();
        },
        &isStuck);
    application.run({shell});
    EXPECT_FALSE(isStuck);
    host::stopTimer(timer);
}

TEST_F(WindowTest, KeysAndMouseReachTheMovie) {
    // Static, because the trace sink below cannot capture anything.
    static Player* player;
    static std::string heard;
    heard.clear();
    Application application;
    application.globals.traceSink = [](void*, const char* line) {
        const bool inUserAction = player->devices.inUserAction;
        // The line's last character is its line break and is left out. An exclamation mark tells
        // that the script ran as the answer to an action of the user.
        heard += std::string(line, std::strlen(line) - 1) + (inUserAction ? "! " : " ");
    };
    player = application.open(makeMovie("keys.zmv", R"(#movie 10 100x100
        function tell(e:*):void {
          if (e is KeyboardEvent) trace((e.type == "keyDown" ? "+" : "-") + e.keyCode);
          else trace(e.type + (e is MouseEvent ? "@" + e.stageX + "," + e.stageY + "," + e.delta + (e.shiftKey ? ",Shift" : "") : ""));
        }
        var box:Sprite = addChild(new Sprite()) as Sprite;
        box.graphics.beginFill(0);
        box.graphics.drawRect(20, 20, 10, 10);
        box.addEventListener("mouseWheel", function(e:*):void { trace("over the box"); });
        for each (var type in ["mouseMove", "mouseDown", "mouseUp", "mouseWheel", "mouseLeave", "keyDown", "keyUp", "deactivate", "resize"]) {
          stage.addEventListener(type, tell);
        }
        )",
                                        odc::Language::kOd3)
                                  .c_str());
    ASSERT_TRUE(player);
    host::Window* window = host::window(0);
    // Hands over what was heard and leaves an empty text for the next part.
    auto take = [] { return std::exchange(heard, {}); };

    host::sendMouse(window, {.kind = host::MouseInput::kMove, .x = 5, .y = 6});
    host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = 5, .y = 6, .button = 1});
    host::sendMouse(window, {.kind = host::MouseInput::kUp, .x = 7, .y = 8, .button = 1});
    host::sendMouse(window, {.kind = host::MouseInput::kWheel, .x = 7, .y = 8, .wheel = -3});
    host::sendMouse(window, {.kind = host::MouseInput::kLeave});
    // Pressing and releasing count as actions of the user, while moving, turning the wheel and
    // leaving do not. The wheel's -3 arrives unchanged.
    EXPECT_EQ(take(), "mouseMove@5,6,0 mouseDown@5,6,0! mouseUp@7,8,0! mouseWheel@7,8,-3 mouseLeave ");
    // After a menu the wheel may come before the mouse has moved.
    host::sendMouse(window, {.kind = host::MouseInput::kWheel, .x = 25, .y = 25, .wheel = 1});
    EXPECT_EQ(take(), "over the box mouseWheel@25,25,1 ");

    // It hears after a dialog that the mouse has gone.
    host::sendMouse(window, {.kind = host::MouseInput::kMove, .x = 5, .y = 6});
    // While a dialog is open the movie must hear nothing, so the leaving is held back.
    player->beginModal();
    host::sendMouse(window, {.kind = host::MouseInput::kLeave});
    player->endModal();
    EXPECT_EQ(take(), "mouseMove@5,6,0 ");
    // The event that was held back comes only with this step, not from endModal itself.
    host::step(100);
    EXPECT_EQ(take(), "mouseLeave ");

    host::sendKey(window, {.key = 0x00, .text = "a"});
    host::sendKey(window, {.key = 0x00, .text = "a", .down = false});
    // A repeated key is told as a further press.
    host::sendKey(window, {.key = 0x7B, .repeat = true});
    host::sendKey(window, {.key = 0x38});  // Shift
    host::sendKey(window, {.key = 0x3A});  // Alt alone says nothing
    host::sendKey(window, {.key = 0x08, .modifiers = host::kCtrl, .text = "c", .repeat = true});
    // Four keys are heard with the codes of the movie, 65 for the letter and 37 for the arrow. Alt
    // and the repeated Ctrl+C leave no trace.
    EXPECT_EQ(take(), "+65! -65! +37! +16! ");

    host::sendActive(window, false);
    // Without scaling a new window size changes the stage, which is why the movie hears of it. The
    // order of the two events is that of their causes.
    player->setStageMode({StageMode::kNoScale});
    host::sendSize(window, 120, 100);
    EXPECT_EQ(take(), "deactivate resize ");
}

// Who cannot hold two keys at once has the desktop keep a modifier for the next key or click.
TEST_F(WindowTest, AKeptModifierLastsAsLongAsWhatItCameWith) {
    const struct {
        odc::Language language;
        const char* source;
    } movies[] = {{odc::Language::kOd2, R"(#movie 8 100x100 50
#box face 90 90 0000FF
#button b face face face face
#end
#place b button 1
function tell(what) {
  trace(what + (Key.isDown(Key.SHIFT) ? "+Shift" : "") + (Key.isDown(Key.CONTROL) ? "+Ctrl" : ""));
}
Key.addListener({onKeyDown: function() { tell("keyDown"); }, onKeyUp: function() { tell("keyUp"); }});
Mouse.addListener({onMouseDown: function() { tell("mouseDown"); }, onMouseUp: function() { tell("mouseUp"); }});
button.onRelease = function() { tell("click"); };
)"},
                  {odc::Language::kOd3, R"(#movie 10 100x100 50
#box face 90 90 0000FF
#button b face face face face
#end
#place b button 1
function tell(e:*):void { trace(e.type + (e.shiftKey ? "+Shift" : "") + (e.ctrlKey ? "+Ctrl" : "")); }
for each (var type in ["keyDown", "keyUp", "mouseDown", "mouseUp", "click"]) stage.addEventListener(type, tell);
)"}};
    constexpr uint8_t kZ = 0x06, kCtrlKey = 0x37;
    for (const auto& movie : movies) {
        SCOPED_TRACE(int(movie.language));
        Application application;
        Traces traces(application);
        ASSERT_TRUE(application.open(makeMovie("kept.zmv", movie.source, movie.language).c_str()));
        host::Window* const window = host::window(0);
        // Sends the modifiers along with the key itself, so that press and release can differ in
        // them, as they do when the desktop has let a kept modifier go in between.
        const auto key = [&](uint8_t key, uint32_t modifiers, bool down) {
            host::sendKey(window, {.key = key, .modifiers = modifiers, .down = down});
        };
        const auto click = [&](host::MouseInput::Kind kind, uint32_t modifiers) {
            host::sendMouse(window, {.kind = kind, .x = 5, .y = 6, .button = 1, .modifiers = modifiers});
        };
        host::step(100);
        // The mouse is over the button before anything is clicked, and traces of this move are
        // dropped.
        host::sendMouse(window, {.x = 5, .y = 6});
        traces.take();
        key(kZ, host::kCtrl, true);
        // The release comes without the modifier, yet the movie must still see it, because the key
        // had been pressed with it. The click with Shift works the same way, and the plain click
        // after it shows that nothing remains.
        key(kZ, 0, false);
        click(host::MouseInput::kDown, host::kShift);
        click(host::MouseInput::kUp, 0);
        click(host::MouseInput::kDown, 0);
        click(host::MouseInput::kUp, 0);
        EXPECT_EQ(
            traces.take(),
            "keyDown+Ctrl keyUp+Ctrl mouseDown+Shift mouseUp+Shift click+Shift mouseDown mouseUp click ");

        // One that is held ends with its own key.
        key(kCtrlKey, host::kCtrl, true);
        key(kZ, host::kCtrl, true);
        // Here the Ctrl key was pressed itself, so its own release ends the modifier although the
        // other key is still down. The two releases are therefore told without it.
        key(kCtrlKey, 0, false);
        key(kZ, 0, false);
        EXPECT_EQ(traces.take(), "keyDown+Ctrl keyDown+Ctrl keyUp keyUp ");
    }
}

// Once by itself, and once as the answer to a key, which types nothing then.
TEST_F(WindowTest, TheFrameOfTheFocusGoesWithItsObject) {
    constexpr const char* kMovie = R"(#movie 10 100x50 50
#box face 20 20 0000FF
#button b face face face face
#end
#place b button 1 10 10
stop();
button.addEventListener("click", function(e:*):void { LEAVE });
#frame
#remove 1
stop();
)";
    constexpr uint8_t kTab = 0x30, kEnter = 0x24;
    // The button goes in two ways: the timeline takes it away in the second frame, or the script
    // removes it directly.
    for (const std::string leave : {"gotoAndStop(2);", "removeChild(button);"}) {
        SCOPED_TRACE(leave);
        std::string source = kMovie;
        source.replace(source.find("LEAVE"), 5, leave);
        Application application;
        ASSERT_TRUE(application.open(makeMovie("focus.zmv", source, odc::Language::kOd3).c_str()));
        host::Window* const window = host::window(0);
        // Column 10 in row 12 is the left edge of the button, which lies at 10, 10. The index
        // relies on rows of exactly 100 pixels, the width of the movie.
        const auto pixel = [&] { return host::frame(window).data[12 * 100 + 10] & 0xFFFFFF; };
        host::step(100);
        host::sendKey(window, {.key = kTab});
        host::step(100);
        // Tab gives the focus to the button, and the edge shows the yellow of its frame.
        EXPECT_EQ(pixel(), 0xFFFF00u);
        // Enter clicks the button that has the focus, and its listener makes it disappear.
        host::sendKey(window, {.key = kEnter});
        host::sendKey(window, {.key = kEnter, .down = false});
        host::step(100);
        // White means that both the button and its frame have gone. Left alone, the frame would be
        // yellow, the button blue.
        EXPECT_EQ(pixel(), 0xFFFFFFu);
    }
}

TEST_F(WindowTest, AHeldKeyClicksAButtonOnce) {
    const struct {
        const char* script;
        odc::Language language;
    } movies[] = {
        {"button.onRelease = function() { trace('click'); };", odc::Language::kOd2},
        {"button.addEventListener('click', function(e:*):void { trace('click'); });", odc::Language::kOd3}};
    constexpr uint8_t kTab = 0x30, kEnter = 0x24;
    for (const auto& movie : movies) {
        SCOPED_TRACE(movie.script);
        Application application;
        Traces traces(application);
        ASSERT_TRUE(application.open(makeMovie("held.zmv",
                                               "#movie 9 100x50 50\n#box face 20 20 0000FF\n"
                                               "#button b face face face face\n#end\n#place b button 1\n" +
                                                   std::string(movie.script),
                                               movie.language)
                                         .c_str()));
        host::Window* const window = host::window(0);
        host::step(100);
        host::sendKey(window, {.key = kTab});
        // Two presses with three repeats each make eight key events that go down. Only the first
        // of each press may click, so two clicks are expected.
        for (int press = 0; press < 2; ++press) {
            host::sendKey(window, {.key = kEnter});
            for (int i = 0; i < 3; ++i) host::sendKey(window, {.key = kEnter, .repeat = true});
            host::sendKey(window, {.key = kEnter, .down = false});
        }
        EXPECT_EQ(traces.take(), "click click ");
    }
}

// It stays down for a moment, and the next page has its "Next" there, or a field.
TEST_F(WindowTest, AHeldKeyDoesNothingToWhatItHasOpened) {
    // The version is put in front later. The first button frees its place, removes itself and
    // hands the focus to the second while the key is still down. A clip with code for the blank
    // and for x opens a text field instead.
    constexpr const char* kMovie = R"( 100x100 50
#box face 20 20 0000FF
#clip b
#place face - 1
#end
#place b first 1
#place b second 2 50 0
#clip keys
#end
#place keys keys 3
#on key=32
_root.write();
#end
#on key=120
_root.write();
#end
first.onPress = function() {
  trace("first");
  this.swapDepths(9);
  this.removeMovieClip();
  Selection.setFocus(second);
};
second.onPress = function() { trace("second"); };
function write() {
  if (!t) createTextField("t", 5, 0, 30, 90, 60);
  t.type = "input";
  t.onChanged = function() { trace(escape(this.text)); };
  Selection.setFocus(t);
}
)";
    const host::KeyInput tab = {.key = 0x30}, enter = {.key = 0x24}, space = {.key = 0x31, .text = " "},
                         x = {.key = 0x07, .text = "x"};
    for (const char* version : {"#movie 6", "#movie 8", "#movie 9"}) {
        SCOPED_TRACE(version);
        Application application;
        Traces traces(application);
        ASSERT_TRUE(application.open(makeMovie("held.zmv", std::string(version) + kMovie).c_str()));
        host::Window* const window = host::window(0);
        // One press, three repeats and the release. The input is a copy, so the caller's key keeps
        // its flags, and the result is what was traced during this hold.
        const auto hold = [&](host::KeyInput input) {
            host::sendKey(window, input);
            input.repeat = true;
            for (int i = 0; i < 3; ++i) host::sendKey(window, input);
            input.repeat = input.down = false;
            host::sendKey(window, input);
            return traces.take();
        };
        host::step(100);
        hold(tab);
        // The second button has the focus after the first event, but the repeats of the same key
        // must not press it. Only the next hold, a new press, does.
        EXPECT_EQ(hold(enter), "first ");
        EXPECT_EQ(hold(enter), "second ");
        EXPECT_EQ(hold(space), "second ") << "and types nothing";
        // The letter alone is traced, so the blank of the hold before is not in the field, though
        // the field has got the focus by it.
        host::sendKey(window, {.key = 0x2D, .text = "n"});
        EXPECT_EQ(traces.take(), "n ") << "the field has the focus";
    }
    Application application;  // by code that a clip has for the key
    Traces traces(application);
    ASSERT_TRUE(application.open(makeMovie("held.zmv", std::string("#movie 8") + kMovie).c_str()));
    host::step(100);
    // x opens the field and is not written into it. The blank finds the field with the focus and
    // is written, so its code stands alone in the trace.
    for (const host::KeyInput& key : {x, space}) host::sendKey(host::window(0), key);
    EXPECT_EQ(traces.take(), "%20 ") << "a field that has the focus already is written to";
}

// A page that opens on a key begins with an empty field. Keys that press no button go where their handlers
// have put the focus.
TEST_F(WindowTest, AKeyThatPressesAButtonTypesNothing) {
    // The word HANDLER is replaced by the event under test. Escaping makes blanks and line breaks
    // visible in the traces, and the field takes several lines, so that Enter can write something.
    constexpr const char *kFirst = R"(#movie 8 100x100 50
#box face 20 20 0000FF
#button b face face face face
#end
#place b next 1
function open() {
  createTextField("t", 5, 0, 30, 90, 60);
  t.type = "input";
  t.multiline = true;
  t.onChanged = function() { trace(escape(this.text)); };
  Selection.setFocus(t);
}
next.HANDLER = open;
Key.addListener({onKeyDown: function() { if (Key.getCode() == 78) open(); }});
)",
                         *kSecond = R"(#movie 10 100x100 50
#box face 20 20 0000FF
#button b face face face face
#end
#place b next 1
function open(e:*):void {
  var t:TextField = addChild(new TextField()) as TextField;
  t.type = "input";
  t.multiline = true;
  t.addEventListener("change", function(e:*):void { trace(escape(t.text)); });
  stage.focus = t;
}
next.addEventListener("HANDLER", open);
stage.addEventListener("keyDown", function(e:*):void { if (e.keyCode == 78) open(e); });
)";
    const struct {
        odc::Language language;
        const char *source, *handler;
        // Whether the key presses the button by this event. With "keyDown" the button merely hears
        // of the key, which then goes to the field that has just got the focus.
        bool isHandled = true;
    } movies[] = {{odc::Language::kOd2, kFirst, "onPress"},
                  {odc::Language::kOd2, kFirst, "onRelease"},
                  {odc::Language::kOd3, kSecond, "click"},
                  {odc::Language::kOd3, kSecond, "keyDown", false}};
    const host::KeyInput tab = {.key = 0x30}, letter = {.key = 0x2D, .text = "n"},
                         keys[] = {{.key = 0x31, .text = " "}, {.key = 0x24}, {.key = 0x4C}};
    for (const auto& movie : movies) {
        for (const host::KeyInput& key : keys) {
            SCOPED_TRACE(std::string(movie.handler) + " by " + std::to_string(key.key));
            std::string source = movie.source;
            source.replace(source.find("HANDLER"), 7, movie.handler);
            Application application;
            Traces traces(application);
            ASSERT_TRUE(application.open(makeMovie("next.zmv", source, movie.language).c_str()));
            host::Window* const window = host::window(0);
            // The key may be held for some repeats; the changes of the flags stay in the copy.
            const auto press = [&](host::KeyInput input, int repeats = 0) {
                host::sendKey(window, input);
                input.repeat = true;
                for (int i = 0; i < repeats; ++i) host::sendKey(window, input);
                input.repeat = input.down = false;
                host::sendKey(window, input);
            };
            host::step(100);
            press(tab);
            // Where the button is pressed even repeats must write nothing. Without a press there
            // are none, so that exactly one sign is expected.
            press(key, movie.isHandled ? 3 : 0);
            // The two keys without text write a line break, which is %0D when escaped.
            const std::string typed = key.text.empty() ? "%0D" : "%20";
            EXPECT_EQ(traces.take(), movie.isHandled ? "" : typed + " ");
            press(key);
            // The field has the focus now and the second press is written. In the last case the
            // sign of the first press is there already, so the text holds two: "%20%20" for the
            // blank.
            EXPECT_EQ(traces.take(), (movie.isHandled ? typed : typed + typed) + " ");
        }
        Application application;
        Traces traces(application);
        // The source is used with HANDLER as it stands, so the button has no working event. The
        // letter N opens the field through the listener for keys and is then written into it.
        ASSERT_TRUE(application.open(makeMovie("note.zmv", movie.source, movie.language).c_str()));
        host::step(100);
        host::sendKey(host::window(0), letter);
        EXPECT_EQ(traces.take(), "n ");
    }
}

TEST_F(WindowTest, AWordOfAnInputMethodArrivesInOnePiece) {
    // Five characters fit into each field: two from the first word and three from the second. In
    // UTF-8 these are thirteen bytes, so a limit that counted bytes would cut them.
    const std::string words[] = {R"(#movie 8 100x100
        createTextField("t", 1, 0, 0, 90, 20);
        t.type = "input";
        t.maxChars = 5;
        t.onChanged = function() { trace(this.text); };
        Selection.setFocus(t);
        )",
                                 R"(#movie 10 100x100
        var t:TextField = addChild(new TextField()) as TextField;
        t.type = "input";
        t.maxChars = 5;
        t.addEventListener("textInput", function(e:*):void { trace("+" + e.text); });
        t.addEventListener("change", function(e:*):void { trace(t.text); });
        stage.focus = t;
        )"};
    // One trace for each word, not for each sign. In the second movie the event with the new text
    // comes before the change, marked by a plus.
    const char* const heard[] = {"да да好你い ", "+да да +好你い да好你い "};
    // The number chooses the script, the expected traces and the language, so the three must stand
    // in the same order.
    for (int i = 0; i < 2; ++i) {
        Application application;
        Traces traces(application);
        ASSERT_TRUE(application.open(makeMovie("word.zmv", words[i], odc::Language(i)).c_str()));
        host::Window* window = host::window(0);
        host::sendKey(window, {.text = "да"});
        // The key is that of the blank, as when it confirms a word. The text given with it counts,
        // not the key's own sign.
        host::sendKey(window, {.key = 0x31, .text = "好你い"});
        // The release carries the same text, which must not be written a second time.
        host::sendKey(window, {.key = 0x31, .text = "好你い", .down = false});
        EXPECT_EQ(traces.take(), heard[i]);
    }
}

// Who writes and clicks, or meets a script that turns to the next field, keeps the syllable he was at.
TEST_F(WindowTest, AWordThatIsBeingComposedStaysInItsField) {
    constexpr const char* kFirst = R"(#movie 8 100x100
function field(name, depth) {
  createTextField(name, depth, 0, 30 * depth, 90, 20);
  this[name].type = "input";
  this[name].onChanged = function() { trace(name + ":" + this.text); };
}
field("a", 1);
field("b", 2);
Selection.setFocus(a);
onMouseDown = function() { Selection.setFocus(b); trace(a.text + "," + b.text); };
Key.addListener({onKeyDown: function() { b.removeTextField(); Selection.setFocus(a); trace(a.text); }});
)";
    constexpr const char* kSecond = R"(#movie 10 100x100
function field(name:String):TextField {
  var t:TextField = addChild(new TextField()) as TextField;
  t.type = "input";
  t.addEventListener("change", function(e:*):void { trace(name + ":" + t.text); });
  return t;
}
var a:TextField = field("a"), b:TextField = field("b");
stage.focus = a;
stage.addEventListener("mouseDown", function(e:*):void { stage.focus = b; trace(a.text + "," + b.text); });
stage.addEventListener("keyDown", function(e:*):void { removeChild(b); stage.focus = a; trace(a.text); });
)";
    // `heard` is expected after the click, `heardOfRemoved` after the key. The languages differ in
    // when a change is told: in the first the script sees the new text before the field reports
    // it, in the second the report comes first.
    const struct {
        const char* source;
        odc::Language language;
        const char *heard, *heardOfRemoved;
    } movies[] = {{kFirst, odc::Language::kOd2, "서울, a:서울 ", "서울 "},
                  {kSecond, odc::Language::kOd3, "a:서울 서울, ", "b:울 서울 "}};
    constexpr uint8_t kF1 = 0x7A;
    for (const auto& movie : movies) {
        SCOPED_TRACE(movie.source);
        Application application;
        Traces traces(application);
        ASSERT_TRUE(application.open(makeMovie("composed.zmv", movie.source, movie.language).c_str()));
        host::Window* const window = host::window(0);
        // The word is only being composed and not yet confirmed when the mouse button goes down
        // and the script moves the focus. It must end up in the first field and not in the second.
        host::compose(window, "서울");
        host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = 99, .y = 99, .button = 1});
        EXPECT_EQ(traces.take(), movie.heard);

        // The second field has the focus now. The syllable that it is composing belongs to it, so
        // the first field must still hold just its own word when the second is removed.
        host::compose(window, "울");
        host::sendKey(window, {.key = kF1});  // takes its field away
        // The first movie no longer hears of the removed field, the second is told its last
        // change. In both the text of the first field is unchanged.
        EXPECT_EQ(traces.take(), movie.heardOfRemoved);
    }
}

TEST_F(WindowTest, InputMethodsKnowWhereTheCaretIs) {
    // Fonts and rounding may shift the caret by a pixel or two. Its width is not compared.
    const auto isNear = [](host::Box a, host::Box b) {
        return std::abs(a.x - b.x) < 3 && std::abs(a.y - b.y) < 3 && std::abs(a.h - b.h) < 3;
    };
    // A clip that is kept as a bitmap is drawn in another way, but the caret must be reported at
    // the same place.
    for (const bool isCached : {false, true}) {
        Application application;
        ASSERT_TRUE(application.open(makeMovie("caret.zmv", R"(#movie 8 200x200
createEmptyMovieClip("c", 1);
c._x = 10;
c.createTextField("t", 1, 20, 40, 100, 34);
c.t.type = "input";
c.t.multiline = true;
c.t.text = "one\ntwo\nthree\n";
Selection.setFocus(c.t);
Selection.setSelection(0, 0);
c.cacheAsBitmap = )" + std::string(isCached ? "true;" : "false;"))
                                         .c_str()));
        host::Window* const window = host::window(0);
        host::step(100);
        const host::Box first = host::caret(window);
        // The clip's 10, the field's 20 and a margin of 2 make 32 across; 40 and the same margin
        // make 42 down.
        EXPECT_TRUE(isNear(first, {32, 42, 0, 14})) << first.x << "," << first.y << " " << first.h;
        constexpr uint8_t kDown = 0x7D;
        // The text ends with a line break, so three steps down lead to an empty fourth line. The
        // field has room for two lines only and scrolls, which puts the caret into the second
        // visible one: 42 and 14 make 56.
        for (int i = 0; i < 3; ++i) host::sendKey(window, {.key = kDown});
        const host::Box last = host::caret(window);  // the lines above have scrolled away
        EXPECT_TRUE(isNear(last, {32, first.y + first.h, 0, first.h})) << last.x << "," << last.y;
        for (const int wheel : {3, -3}) {
            // The wheel scrolls the text but does not move the caret, so the reported place stays.
            host::sendMouse(window, {.kind = host::MouseInput::kWheel, .x = 50, .y = 50, .wheel = wheel});
            EXPECT_TRUE(isNear(host::caret(window), last)) << "also where its line has scrolled away";
        }

        host::sendSize(window, 400, 400);
        host::step(100);
        const host::Box larger = host::caret(window);
        // The window has twice the movie's size, and with it the place and height double: 32
        // becomes 64.
        EXPECT_TRUE(isNear(larger, {64, 2 * last.y, 0, 2 * last.h})) << larger.x << "," << larger.y;
        host::setScreenDensity(2);
        // The size is sent again with the same numbers, now on a denser screen. The caret is told
        // in the window's units, so it stays where it was.
        host::sendSize(window, 400, 400);
        host::step(100);
        const host::Box denser = host::caret(window);
        EXPECT_TRUE(isNear(denser, larger)) << denser.x << "," << denser.y << " " << denser.h;
        host::setScreenDensity(1);
    }
}

// Signs that the system has made with keys of another meaning: accents, keypads, input methods.
TEST_F(WindowTest, AFieldGetsTheSignThatTheSystemHasMade) {
    Application application;
    Traces traces(application);
    ASSERT_TRUE(application.open(makeMovie("signs.zmv", R"(#movie 8 100x100
createTextField("t", 1, 0, 0, 90, 20);
t.type = "input";
Selection.setFocus(t);
Key.addListener({onKeyDown: function() { trace(Key.getCode()); },
                 onKeyUp: function() { trace(t.text); t.text = ""; }});
)")
                                     .c_str()));
    constexpr uint8_t kSpace = 0x31, kReturn = 0x24, kKeypadPoint = 0x41;
    // `text` is what the system made of the key and decides what is written; the key code comes
    // from the key alone. For "32   " the trace is the code, a blank, the written blank and
    // another blank.
    const struct {
        uint8_t key;
        const char *text, *heard;
    } cases[] = {
        {kSpace, " ", "32   "},           {kSpace, "'", "32 ' "},
        {kSpace, "\u00A0", "32 \u00A0 "}, {kKeypadPoint, ",", "110 , "},
        {kReturn, "\u263A", "0 \u263A "}, {kReturn, "\u597D\u3044", "0 \u597D\u3044 "},
        {0x0D, "\u0446", "87 \u0446 "},   {host::kNoKey, "%", "0 % "},
    };
    for (const auto& c : cases) {
        host::sendKey(host::window(0), {.key = c.key, .text = c.text});
        // The release traces the field's text and empties it, so each case starts with an empty
        // field.
        host::sendKey(host::window(0), {.key = c.key, .text = c.text, .down = false});
        EXPECT_EQ(traces.take(), c.heard);
    }
}

TEST_F(WindowTest, ADraggedClipStaysUnderTheMouseWhenTheWindowGrows) {
    Application application;
    Traces traces(application);
    // Pressing the mouse anywhere starts the drag without centring, so the distance between mouse
    // and clip at that moment must be kept.
    ASSERT_TRUE(application.open(makeMovie("drag.zmv", R"(#movie 8 100x100 50
#box b 20 20 FF0000
#clip c
#place b - 1
#end
#place c c 1 10 10
onMouseDown = function() { c.startDrag(); };
onMouseUp = function() { trace(c._x + "," + c._y); };
)")
                                     .c_str()));
    host::Window* window = host::window(0);
    host::step(50);
    host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = 15, .y = 15, .button = 1});
    // The window doubles in the middle of the drag, so from here on two of its pixels are one of
    // the movie.
    host::sendSize(window, 200, 200);
    host::sendMouse(window, {.kind = host::MouseInput::kMove, .x = 60, .y = 80});
    host::step(50);
    host::sendMouse(window, {.kind = host::MouseInput::kUp, .x = 60, .y = 80, .button = 1});
    // The clip was at 10 and the mouse at 15, a distance of 5. The new place 60, 80 is 30, 40 in
    // the movie, and less 5 each that gives 25, 35.
    EXPECT_EQ(traces.take(), "25,35 ");
}

TEST_F(WindowTest, AClosedPlayerGoesWhenNothingOfItRuns) {
    static StandalonePlayer* player;
    static int frames;
    frames = 0;
    Application application;
    // The sink is a plain function, so it gets the application through its context and the player
    // from a static variable.
    application.globals.traceSinkContext = &application;
    application.globals.traceSink = [](void* program, const char*) {  // the movie closes its own window
        // The player is closed while its own script is still running, so it must not be destroyed
        // before that script has returned.
        if (++frames == 3) static_cast<Application*>(program)->close(*player);
    };
    player = application.open(makeMovie("one.zmv", kTracesFrames).c_str());
    ASSERT_TRUE(player);
    host::step(200);
    // In 200 ms a movie of 100 frames a second would trace far more often. Three shows that no
    // script runs after the closing.
    EXPECT_EQ(frames, 3);
    EXPECT_FALSE(host::window(0));
}

TEST_F(WindowTest, AMovieThatUsesUpTheMemoryEndsAlone) {
    std::string doubling = "#clip c0\n#end\n";
    // Each clip holds the one before it twice, so c1 has two of c0, c2 four and c40 two to the
    // power of 40. The file stays small, but no memory holds all these clips.
    for (int i = 1; i <= 40; ++i) {
        const std::string place = "#place c" + std::to_string(i - 1);
        doubling += "#clip c" + std::to_string(i) + "\n" + place + " - 1\n" + place + " - 2\n#end\n";
    }
    // Three ways to use up memory: an array that grows, a list that only a local variable holds,
    // and clips that the timeline places. Each begins in the second frame.
    const std::string greedy[] = {"#frame\na = []; while (true) a.push({x: 1, y: 2});\n",
                                  "#frame\nfunction f() { var l; for (;;) l = {next: l}; }\nf();\n",
                                  doubling + "#frame\n#place c40 - 1\n"};
    // What is used and what is left make up the limit as it was, which is set again after each
    // round.
    const uint32_t allPages = region::collectedPagesInUse() + region::collectedPagesLeft();
    for (const std::string& source : greedy) {
        SCOPED_TRACE(source.substr(0, 20));
        Application application;
        // This one also asks for memory in each frame, so it would suffer, too, if the limit ended
        // more than the movie that caused it.
        const char* modest =
            "#movie 8 9x9 50\nonEnterFrame = function() { for (var i = 0; i < 99; ++i) l = {next: l}; };";
        StandalonePlayer* other = application.open(makeMovie("modest.zmv", modest).c_str());
        const uint32_t before = region::collectedPagesInUse();
        // The limit lies 48 megabytes above what is used now, converted into pages. Without it the
        // greedy movies would need long to fail.
        region::limitCollectedPages(before + (48 << 20) / region::kPageSize);
        StandalonePlayer* player =
            application.open(makeMovie("greedy.zmv", "#movie 8 9x9 1\n" + source).c_str());
        // The greedy movie has one frame a second, so its second frame comes after 1000 ms and
        // within this step. It is not stopped while it is being opened.
        host::step(1500);
        // Only the greedy movie is unloaded, which its missing header shows; the other one keeps
        // its own.
        EXPECT_FALSE(player->rootMovie->headerRead());
        EXPECT_TRUE(other->rootMovie->headerRead());
        // Of a list one stray word on the stack may keep any part; a tree of clips falls apart.
        if (source.starts_with("#clip")) {
            EXPECT_LT(region::collectedPagesInUse(), before + (8 << 20) / region::kPageSize);
        }
        region::limitCollectedPages(allPages);
    }
}

TEST_F(WindowTest, ScriptsShowChangesAtOnceAndFillTheClipboard) {
    Application application;
    // With one frame a second the picture hardly changes by itself, so what is seen soon after an
    // event must come from the event. The first move hides the clip silently, later ones ask for
    // an update.
    application.open(makeMovie("event.zmv", R"(#movie 8 50x50 1
#box b 50 50 0000FF
#clip c
#place b - 1
#end
#place c c 1
System.setClipboard("one");
System.setClipboard("two", 2);
onMouseMove = function() {
    c._visible = false;
    onMouseMove = function() { showRedrawRegions(true, 0x00FF00); updateAfterEvent(); };
};
)")
                         .c_str());
    // After this the next frame is about 900 ms away, more than the rest of the test takes.
    host::step(1100);
    // The call with the further argument leaves the clipboard as it was.
    EXPECT_EQ(getClipboardText(), "one");
    // Reads on the diagonal: the number is both row and column.
    auto pixel = [](int at) {
        return host::frame(host::window(0)).data[at * host::frame(host::window(0)).rowBytes / 4 + at] &
               0xFFFFFF;
    };
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kMove, .x = 1});
    // The clip is hidden already, but nobody has asked for an update, so the old picture stays.
    EXPECT_EQ(pixel(25), 0x0000FFu);
    // While further moves wait, the picture does, too, but not for long.
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kMove, .x = 2, .moreMoves = true});
    EXPECT_EQ(pixel(25), 0x0000FFu);
    // No frame falls into these 100 ms, so it is the postponed update that shows the change.
    host::step(100);
    EXPECT_EQ(pixel(25), 0xFFFFFFu);
    // The corner has the colour that the script chose for marking redrawn regions.
    EXPECT_EQ(pixel(0), 0x00FF00u);
}

#ifndef ZINDO_ADDRESS_SANITIZER  // which keeps what is freed for a while
TEST_F(WindowTest, WhileAMovieIsPausedTheMemoryOfItsLastPicturesGoesBack) {
    Application application;
    application.open(makeMovie("paused.zmv", "#movie 8 99x99 20").c_str())->pause();
    static const auto megabytesInUse = [] {
        int64_t all, resident;
        std::ifstream("/proc/self/statm") >> all >> resident;
        // The second number in this file counts resident pages. With pages of 4 kilobytes, 256
        // make a megabyte, hence the shift by eight.
        return resident >> 8;
    };
    static const int64_t before = megabytesInUse();
    // The string is filled and so really takes up its 200 megabytes, and is destroyed at the end
    // of the statement.
    std::string(200 << 20, 'x').clear();
    // What was freed still belongs to the process at first. The test would show nothing if it went
    // back at once.
    EXPECT_GT(megabytesInUse(), before + 150);
    EXPECT_TRUE(host::stepUntil([](void*) { return megabytesInUse() < before + 50; }, nullptr, 20000));
}
#endif

TEST_F(WindowTest, AStillMovieSleepsBetweenItsFrames) {
    Application application;
    Traces traces(application);
    // The first call takes the count so far, so the second one returns only the firings of this
    // step.
    const auto firingsIn = [](int ms) {
        host::firings();
        host::step(ms);
        return host::firings();
    };
    StandalonePlayer* const player = application.open(makeMovie("still.zmv", R"(#movie 8 99x99 20
#text field 4 10 10 40 20
onMouseDown = function() {
    var start = getTimer();
    setTimeout(function() { trace(getTimer() - start); }, 120);
};
field.type = "input";
)")
                                                          .c_str());
    host::step(500);
    // Twenty frames in a second need twenty firings; one more is allowed at the edge of the step.
    EXPECT_LE(firingsIn(1000), 21);
    host::sendSeen(host::window(0), false);
    EXPECT_LE(firingsIn(1000), 21);
    host::sendSeen(host::window(0), true);
    player->pause();
    host::step(100);
    EXPECT_LE(firingsIn(1000), 21);
    player->resume();

    // What an event starts wakes it in time: on the next of the ten ticks that a frame has.
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kDown, .x = 80, .y = 80, .button = 1});
    host::step(200);
    const std::string passed = traces.take();
    // Ten ticks in a frame of 50 ms are one in 5 ms, so the 120 ms may become 125 at most.
    // Comparing texts works here because the numbers in question all have three digits.
    EXPECT_TRUE(passed >= "120 " && passed <= "125 ") << passed;
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kDown, .x = 15, .y = 15, .button = 1});
    // This click gives the field the focus. Ten seconds have 200 frames, so more than 215 firings
    // must include those of the caret.
    EXPECT_GT(firingsIn(10000), 215) << "the caret blinks";
}

TEST_F(WindowTest, CommandsOfMovies) {
    Application application;
    StandalonePlayer* player = application.open(makeMovie("c.zmv", "#movie 8 10x10\n").c_str());
    ASSERT_TRUE(player);
    // Prefix and command are understood in any letter case, and "yes", "true", "0" and "false" as
    // switches.
    EXPECT_TRUE(player->handleFSCommand("fscommand:AllowScale", "false"));
    EXPECT_EQ(player->stageView.stageMode.scale, StageMode::kNoScale);
    EXPECT_TRUE(player->handleFSCommand("FSCommand:allowscale", "yes"));
    EXPECT_EQ(player->stageView.stageMode.scale, StageMode::kShowAll);
    EXPECT_TRUE(player->handleFSCommand("FSCommand:showmenu", "0") && !player->stageView.showMenu);
    EXPECT_TRUE(player->handleFSCommand("FSCommand:TRAPALLKEYS", "true") && player->trapsAllKeys);
    EXPECT_TRUE(player->handleFSCommand("FSCommand:fullscreen", "toggle") && player->isFullScreen());
    // Exactly one message, so the commands before have shown nothing.
    EXPECT_EQ(host::shown(), std::vector<std::string>{"Press Escape to leave full screen"});
    host::sendKey(host::window(0), {.key = 0x35});  // Escape leaves it, whatever the movie does
    EXPECT_FALSE(player->isFullScreen());
    // After Escape the movie cannot go back to full screen by itself. The same command works again
    // once the user has clicked.
    player->handleFSCommand("FSCommand:fullscreen", "true");
    EXPECT_FALSE(player->isFullScreen());
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kDown, .button = 1});
    player->handleFSCommand("FSCommand:fullscreen", "true");
    EXPECT_TRUE(player->isFullScreen());
    player->handleFSCommand("FSCommand:fullscreen", "false");
    application.globals.config.fullScreenDisable = true;
    // Another click, so that the refusal below comes from the setting and not from a missing
    // action of the user.
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kDown, .button = 1});
    player->handleFSCommand("FSCommand:fullscreen", "true");
    EXPECT_FALSE(player->isFullScreen());
    // False tells the caller that the command is not one for the player, either by its name or
    // because the prefix is missing.
    EXPECT_FALSE(player->handleFSCommand("FSCommand:nonsense", ""));
    EXPECT_FALSE(player->handleFSCommand("quit", ""));
}

TEST_F(WindowTest, ATrustedOd3MovieCommandsItsPlayer) {
    Application application;
    application.globals.getOptionFlags().set(0);  // no local sandboxes, as for a program with its own movie
    // Here the command goes the whole way from the script to the player, while the test before
    // calls the player directly.
    const std::string source = "#movie 10 100x100\nfscommand('fullscreen', 'true');\n";
    StandalonePlayer* player =
        application.open(makeMovie("command.zmv", source, odc::Language::kOd3).c_str());
    ASSERT_TRUE(player);
    host::step(300);
    EXPECT_TRUE(player->isFullScreen());
}

TEST_F(WindowTest, MoviesStartOnlyProgramsOfTheCommandFolder) {
    namespace fs = std::filesystem;
    const fs::path home = host::folder(host::Folder::kApplication), folder = home / "fscommand";
    fs::create_directory(folder);
    // Each program leaves a file with its own name and ".ran" beside it, so it can be seen whether
    // it was started. One has a blank in its name and one lies outside the folder.
    for (const fs::path& program : {folder / "Tool_1.sh", folder / "a b", home / "outside"}) {
        std::ofstream(program) << "#!/bin/sh\n: > \"$0.ran\"\n";
        fs::permissions(program, fs::perms::owner_all);
    }
    // This file lies in the right folder but has no permission to run.
    std::ofstream(folder / "notes.txt") << "no program";

    Application application;
    StandalonePlayer* player = application.open(makeMovie("e.zmv", "#movie 8 10x10\n").c_str());
    ASSERT_TRUE(player);
    // Refused are paths that lead out of the folder, absolute ones, a name with a blank, empty and
    // missing names, and a file that cannot be run.
    for (const char* refused : {"../outside", "/bin/true", "a b", "", "..", "missing", "notes.txt"})
        EXPECT_FALSE(player->handleFSCommand("FSCommand:exec", refused)) << refused;
    // The command names the program in small letters, while the file has a capital one.
    ASSERT_TRUE(player->handleFSCommand("FSCommand:Exec", "tool_1.sh"));
    // The program runs by itself, so its file is awaited for up to 6000 times 10 ms, a minute, and
    // usually found much sooner.
    for (int i = 0; i < 6000 && !fs::exists(folder / "Tool_1.sh.ran"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(fs::exists(folder / "Tool_1.sh.ran"));
}

TEST(FitPicture, LeavesBarsOnTwoSides) {
    // Twice as wide as high, the first picture grows five times to 1000 by 500. The 500 rows that
    // remain are shared by two bars of 250, the second of which begins at 750. The other picture
    // has its bars at the left and right.
    FittedPicture wide = fitPicture(200, 100, 1000, 1000), tall = fitPicture(100, 200, 1000, 1000);
    EXPECT_EQ(wide.place, (host::Box{0, 250, 1000, 500}));
    EXPECT_EQ(wide.bars[1], (host::Box{0, 750, 1000, 250}));
    EXPECT_EQ(tall.place, (host::Box{250, 0, 500, 1000}));
    EXPECT_EQ(tall.bars[0], (host::Box{0, 0, 250, 1000}));
}

}  // namespace
