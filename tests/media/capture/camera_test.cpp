#include <gtest/gtest.h>

#include "media/sound/mixer/media_state.h"
#include "player/movie/movie.h"
#include "security/storage/storage_state.h"
#include "tests/media/capture/pictures.h"
#include "tests/media/sound/stage.h"
#include "vm1/ork1_machine.h"

namespace {

// With the camera `cam` and, in the first machine, the video object `screen` of 64 by 48.
std::string movie(const std::string& script, bool isSecondMachine = false) {
    // Both texts trace the same words, "active:" and the bare status code, so one expected trace
    // can serve both machines. The script comes last in both, which lets a test end it with lines
    // such as #frame that belong to the movie and not to the script.
    if (isSecondMachine) {
        return R"(#movie 10 550x400 50 od3
            var cam:Camera = Camera.get(), screen:Video = new Video(64, 48);
            addChild(screen);
            cam.addEventListener("activity", function(e) { trace("active:" + e.activating); });
            cam.addEventListener("status", function(e) { trace(e.code); });
)" + script + "\n";
    }
    // stop() holds the movie on its first frame, so a test that adds a second frame gets there by
    // its own gotoAndStop(2). level() exists in this text alone, because call() reaches functions
    // of the first machine.
    return R"(#movie 8 550x400 50
#tag 60 $video 00 00 40 00 30 00 00 00
#place video screen 2
        stop();
        var cam = Camera.get();
        cam.onActivity = function(on) { trace("active:" + on); };
        cam.onStatus = function(info) { trace(info.code); };
        function level() { trace(cam.activityLevel); }
)" + script +
           "\n";
}

class CameraTest : public testing::Test {
  protected:
    CameraTest() {
        std::filesystem::remove_all(host::folder(host::Folder::kData));  // what the user has allowed
        // "Desk" is the one that Camera.get() picks here although it has number 1, so a default
        // that was simply number 0 would show up in the expected names.
        host::setCameras({"Vfw driver", "Desk", "Door"});
    }
    // The list belongs to the host and not to a Stage; without this a later test would still find
    // these cameras.
    ~CameraTest() override { host::setCameras({}); }

    static SettingsManager& settingsOf(Stage& stage) { return StorageState::of(*stage.player).settings; }
    // Looks the function up by name in the root movie of the first machine, so it is of no use for
    // an od3 movie. It goes by stage.player, which a test may exchange for the player of another
    // window.
    static void call(Stage& stage, const char* function) {
        stage.player->ork1->callHandler(stage.player->rootMovie->scriptObject, function);
    }
    static uint32_t pixel(Stage& stage, int x, int y) {
        const host::Pixels& frame = host::frame(stage.player->window());
        // rowBytes counts bytes and data counts pixels of four bytes, hence the division. The mask
        // drops the top byte, so that colours compare without it.
        return frame.data[y * frame.rowBytes / 4 + x] & 0xFFFFFF;
    }
    // The fields of showQuarters() that stand on the screen; "" when something else does.
    static std::string quartersOn(Stage& stage) {
        std::string seen;
        // One point in each corner of the 64 by 48 video, 8 pixels from its edges and so well away
        // from the borders between the quarters. The order is top left, top right, bottom left,
        // bottom right.
        for (const auto& [x, y] : {std::pair(8, 8), {56, 8}, {8, 40}, {56, 40}}) {
            for (int i = 0; i < 4; ++i) {
                const uint32_t difference = pixel(stage, x, y) ^ kQuarters[i];
                // Only the top two bits of red, green and blue have to agree, which leaves room
                // for small changes of colour on the way. A point that matches no quarter adds
                // nothing, so "0123" means that the four quarters stand in their right places, and
                // a swapped pair would give "1032" or the like.
                if (!(difference & 0xC0C0C0)) seen += char('0' + i);
            }
        }
        return seen;
    }
};

TEST_F(CameraTest, scriptsGetAndSetIt) {
    const std::string show =
        R"( function show() { trace([cam.width, cam.height, cam.fps, cam.bandwidth, cam.quality,
        cam.keyFrameInterval, cam.motionLevel, cam.motionTimeout, cam.loopback].join("/")); }
)";
    // The expected values are the ones after limiting. A mode of 330 by 250 becomes 317 by 240:
    // the height goes down to 240 and the width follows the asked shape, 240 * 330 / 250 = 316.8.
    // A key frame interval of 99 becomes 48 and one of 0 becomes 1, a motion level of 101 becomes
    // 100, and a width of 10000 becomes 4096. Camera.get('1') is another object than the default
    // one although both mean "Desk", and a name instead of a number gives null.
    const std::pair<const char*, const char*> cases[] = {
        {"trace(Camera.names); trace([cam.name, cam.index, cam.muted, cam.activityLevel, cam.currentFps]); "
         "show();",
         "Vfw driver,Desk,Door Desk,1,true,-1,0 160/120/15/16384/0/15/50/2000/false "},
        {"trace([cam == Camera.get(), cam == Camera.get('1'), Camera.get('2').name, Camera.get('3') == null, "
         "Camera.get('Door') == null]);",
         "true,false,Door,true,true "},
        {"cam.setMode(330, 250, 10); cam.setQuality(-5, 120); cam.setKeyFrameInterval(99); "
         "cam.setMotionLevel(101, -7); cam.setLoopback(true); show();",
         "317/240/10/0/100/48/100/0/true "},
        {"cam.setMode(320, 240, 24.6, false); cam.setQuality(0, 0); cam.setKeyFrameInterval(0); "
         "cam.setMotionLevel(0, 300); show();",
         "320/240/24.6/16384/0/1/0/300/false "},
        {"cam.setMode(0, -3, NaN); show(); cam.setMode(10000, 1, 1000000); show();",
         "1/1/0/16384/0/15/50/2000/false 4096/1/10000/16384/0/15/50/2000/false "},
    };
    for (const auto& [script, trace] : cases) {
        // The limits and the way values are printed have to be the same in both machines, so there
        // is one expected text for the two.
        for (const bool isSecondMachine : {false, true}) {
            EXPECT_EQ(Stage(movie(show + script, isSecondMachine)).trace(), trace)
                << script << isSecondMachine;
        }
    }
    // movie() would not do here, since it puts handlers on the camera at once, and without a
    // device Camera.get() gives null.
    host::setCameras({});
    EXPECT_EQ(Stage("trace(Camera.get()); trace(Camera.names.length);").trace(), "null 0 ");
}

TEST_F(CameraTest, choosesAmongTheModesThatWereAskedFor) {
    const std::vector<CameraMode> modes = {{640, 480, 30}, {320, 240, 5}, {160, 120, 30}};
    // The last field of the request tells whether the size counts more than the rate. For 320 by
    // 240 at 30 a second, true picks 320 by 240 at 5, and false picks 160 by 120 at 30. The width
    // and height expected are those of the frame that is handed on: 600 by 300 is cut from a mode
    // of 640 by 480, while 160 by 120 is not enlarged to the size asked for.
    const struct {
        CameraRequest request;
        CameraMode mode;
        int width, height;
    } cases[] = {
        {{320, 240, 5, true}, {320, 240, 5}, 320, 240},     // just so
        {{320, 240, 30, true}, {320, 240, 5}, 320, 240},    // the size counts more
        {{320, 240, 30, false}, {160, 120, 30}, 160, 120},  // the rate does
        {{600, 300, 30, true}, {640, 480, 30}, 600, 300},  {{320, 120, 5, true}, {320, 240, 5}, 320, 120},
    };
    for (const auto& c : cases) {
        const CameraMode mode = chooseCameraMode(modes, c.request);
        const CameraFrameSize size = cameraFrameSize(mode, c.request);
        EXPECT_EQ(mode, c.mode) << c.request.width << " " << c.request.framesPerSecond;
        EXPECT_EQ(size.width, c.width);
        EXPECT_EQ(size.height, c.height);
    }
}

TEST_F(CameraTest, showsItsPictureWhileTheUserAllowsIt) {
    for (const bool isSecondMachine : {false, true}) {
        for (const char* loopback : {"false", "true"}) {
            SCOPED_TRACE(std::string(loopback) + (isSecondMachine ? " od3" : ""));
            // A motion level of 100 keeps "active:" lines out of the trace, so that it holds
            // nothing but the two status codes checked at the end.
            Stage stage(movie("cam.setMotionLevel(100); cam.setQuality(0, 90); cam.setLoopback(" +
                                  std::string(loopback) + "); screen.attachVideo(cam);",
                              isSecondMachine));
            showQuarters();
            stage.play(200);
            EXPECT_TRUE(settingsOf(stage).isPanelShown());
            // An empty box means that no camera is open. Attaching the camera has brought up the
            // settings panel, but the device has to stay closed until the user has answered.
            EXPECT_EQ(host::cameraSize(), host::Box());

            settingsOf(stage).decideDevices(true);
            stage.play(100);
            EXPECT_EQ(host::cameraSize(), (host::Box{.w = 160, .h = 120}));
            // Shown again because the device was not yet open at the first showing.
            showQuarters();
            stage.play(100);
            EXPECT_EQ(quartersOn(stage), "0123");

            settingsOf(stage).decideDevices(false);
            stage.play(100);
            EXPECT_EQ(host::cameraSize(), host::Box());
            EXPECT_EQ(stage.trace(), "Camera.Unmuted Camera.Muted ");
        }
    }
}

// The middle of a wide picture fills the frame.
TEST_F(CameraTest, fitsPicturesOfOtherShapes) {
    host::Pixels picture;
    std::vector<uint32_t> pixels;
    // Red holds the column, green the row and blue a constant 7, so an expected pixel tells where
    // it was taken from: 0x060107 is column 6 of row 1.
    for (int i = 0; i < 16 * 4; ++i) pixels.push_back(uint32_t(i % 16) << 16 | uint32_t(i / 16) << 8 | 7);
    // Set after the loop, since the picture keeps a bare pointer into the vector, and push_back
    // may move its contents.
    picture = {pixels.data(), 16, 4, 64};
    auto rowOf = [&](const CameraMode& mode, const CameraFrameSize& size, int y) {
        CameraFrame frame(picture, mode, size);
        std::vector<uint32_t> row(size_t(size.width));
        frame.fetchRow(0, y, size.width, row.data());
        return row;
    };
    // A picture of 16 by 4 in a square mode loses (16 - 4) / 2 = 6 columns on either side, which
    // leaves columns 6 to 9.
    EXPECT_EQ(rowOf({4, 4, 1}, {4, 4}, 1),
              (std::vector<uint32_t>{0xFF060107, 0xFF070107, 0xFF080107, 0xFF090107}));
    // Here the mode is cut once more: the middle 2 by 2 of those 4 by 4 pixels begins one further
    // in, at column 7 and row 1.
    EXPECT_EQ(rowOf({4, 4, 1}, {2, 2}, 0), (std::vector<uint32_t>{0xFF070107, 0xFF080107}));
    EXPECT_EQ(rowOf({4, 1, 1}, {4, 1}, 0),  // four pixels each way become one
              (std::vector<uint32_t>{0xFF010107, 0xFF050107, 0xFF090107, 0xFF0D0107}));
}

TEST_F(CameraTest, tellsOfMotion) {
    for (const bool isSecondMachine : {false, true}) {
        Stage stage(movie("cam.setMotionLevel(20, 500); screen.attachVideo(cam);", isSecondMachine));
        settingsOf(stage).decideDevices(true);
        // Plays 20 ms for a picture, so 50 of them are one second. Still pictures all show stripe
        // 0. Taking the trace also empties it, so that each call returns just what its own
        // pictures have caused.
        auto look = [&](int frames, bool isMoving) {
            for (int i = 0; i < frames; ++i) {
                showStripes(isMoving ? i : 0);
                stage.play(20);
            }
            return stage.trace();
        };
        EXPECT_EQ(look(50, true), "Camera.Unmuted active:true ");
        if (!isSecondMachine) {
            call(stage, "level");
            EXPECT_GT(std::stoi(stage.trace()), 20);
        }
        // 20 still pictures last 400 ms, less than the timeout of 500 that the script has set, so
        // nothing is told yet. The next 20 bring it to 800 ms, and the silence is reported once.
        EXPECT_EQ(look(20, false), "");
        EXPECT_EQ(look(20, false), "active:false ");
        EXPECT_EQ(look(20, true), "active:true ");
    }
}

// At 15 a second, every second of 30 pictures a second is taken.
TEST_F(CameraTest, keepsToItsRate) {
    Stage stage(movie("screen.attachVideo(cam); function rate() { trace(cam.currentFps); }"));
    settingsOf(stage).decideDevices(true);
    stage.play(20);
    // 60 pictures 33 ms apart come at about 30 a second and last nearly two seconds, long enough
    // for a count of frames per second to settle.
    for (int i = 0; i < 60; ++i) {
        showStripes(i);
        stage.play(33);
    }
    // Throws away the status and activity lines so far; std::stod() needs the number to stand
    // first in the text.
    stage.trace();
    call(stage, "rate");
    EXPECT_NEAR(std::stod(stage.trace()), 15, 1);
}

TEST_F(CameraTest, isOpenOnlyWhileSomethingShowsIt) {
    // The three ways in which a video can stop showing the camera: it is detached, the timeline
    // removes it on frame 2, or the whole movie goes. The camera object itself is still held by a
    // variable in the first two, so it is not the script's reference that keeps the device open.
    for (const char* end : {"screen.attachVideo(null)", "gotoAndStop(2)", "unloadMovie(_root)"}) {
        Stage stage(movie(R"(
            screen.attachVideo(cam);
            function change() { cam.setMode(320, 240, 5); }
            function end() { )" +
                          std::string(end) + "; }\n#frame\n#remove 2\n"));
        settingsOf(stage).decideDevices(true);
        stage.play(40);
        EXPECT_EQ(host::cameraSize(), (host::Box{.w = 160, .h = 120}));
        call(stage, "change");
        stage.play(40);
        // A change of mode has to reach a device that is already open, without the video being
        // attached again.
        EXPECT_EQ(host::cameraSize(), (host::Box{.w = 320, .h = 240}));
        call(stage, "end");
        stage.play(200);
        EXPECT_EQ(host::cameraSize(), host::Box()) << end;
    }
}

// It has another number then.
TEST_F(CameraTest, goesOnWhenItIsPluggedInAgain) {
    Stage stage(movie("screen.attachVideo(cam);"));
    settingsOf(stage).decideDevices(true);
    stage.play(100);
    // "Desk" goes away from place 1 and comes back at place 2 behind "Door", so a device
    // remembered by its place would now be the wrong one.
    host::setCameras({"Vfw driver", "Door"});
    stage.play(2000);
    EXPECT_EQ(host::cameraSize(), host::Box());
    host::setCameras({"Vfw driver", "Door", "Desk"});
    stage.play(1100);
    showQuarters();
    stage.play(100);
    EXPECT_EQ(quartersOn(stage), "0123");
}

// One that comes later gets the next number, wherever the system has it; those in use keep theirs.
TEST_F(CameraTest, findsWhatIsPluggedInLater) {
    for (const bool isSecondMachine : {false, true}) {
        host::setCameras({});
        // movie() asks for the camera right at the start, when there is none yet, so these texts
        // leave it to look(), which tries again every 100 ms.
        const std::string look = isSecondMachine ? R"(#movie 10 550x400 50 od3
            var screen:Video = new Video(64, 48);
            addChild(screen);
            setInterval(function() { look(); }, 100);
)"
                                                 : R"(#movie 8 550x400 50
#tag 60 $video 00 00 40 00 30 00 00 00
#place video screen 2
            stop();
            setInterval(function() { look(); }, 100);
)";
        Stage stage(look + R"(
            var cam = null, seen = "";
            function look() {
                if (!cam && (cam = Camera.get())) screen.attachVideo(cam);
                var now = Camera.names + (cam ? ":" + cam.index + cam.name : "");
                if (now != seen) trace(seen = now);
            }
)");
        stage.play(300);
        host::setCameras({"Desk"});
        stage.play(1200);
        settingsOf(stage).decideDevices(true);
        stage.play(200);
        host::setCameras({"Door", "Desk"});
        stage.play(1200);
        host::setCameras({"Door"});
        stage.play(1200);
        // While no device is there, the text equals the empty `seen` and nothing is traced. "Door"
        // stands before "Desk" in the system's list but gets number 1. Unplugging "Desk" adds no
        // line, because its name and number stay.
        EXPECT_EQ(stage.trace(), "Desk:0Desk Desk,Door:0Desk ") << isSecondMachine;
        host::setCameras({"Door", "Desk"});
        stage.play(1200);
        showQuarters();
        stage.play(100);
        EXPECT_EQ(quartersOn(stage), "0123") << isSecondMachine;
    }
}

// What the user chooses in the settings panel takes the place of the default device, with its settings.
TEST_F(CameraTest, followsTheUsersChoice) {
    Stage stage(movie("cam.setMode(320, 240, 10); function name() { trace([cam.name, cam.width]); }"));
    // The choice is stored before the notice, so that the notice finds it. `cam` was "Desk" and
    // keeps its width of 320 under the new name.
    settingsOf(stage).store.put("defaultcamera", "Door");
    MediaState::of(*stage.player).cameras.defaultDeviceChanged();
    call(stage, "name");
    EXPECT_EQ(stage.trace(), "Door,320 ");
    settingsOf(stage).store.put("defaultcamera", "");
}

// Another one helps out while a cable is loose.
TEST_F(CameraTest, isTheUsersChoiceAgainWhenThatComesBack) {
    host::setCameras({"Desk", "Door"});
    Stage stage(movie(R"(
        function look() {
            cam = Camera.get();
            screen.attachVideo(cam);
            trace(cam.name);
        }
)"));
    // look() asks for the default afresh after each change, with no play() between, so the new
    // list has to be noticed by Camera.get() itself.
    for (const std::vector<std::string>& plugged :
         std::vector<std::vector<std::string>>{{"Desk", "Door"}, {"Door"}, {"Desk", "Door"}}) {
        host::setCameras(plugged);
        call(stage, "look");
    }
    EXPECT_EQ(stage.trace(), "Desk Door Desk ");
    settingsOf(stage).store.put("defaultcamera", "");
}

// Whatever comes beside it, even the one that the user has once chosen.
TEST_F(CameraTest, isTheMoviesDefaultWhileItIsThereAndInUse) {
    for (const bool isSecondMachine : {false, true}) {
        host::setCameras({"Desk"});
        Stage stage(movie(R"(
            var seen = "";
            screen.attachVideo(cam);
            function look() {
                var now = cam.name + "/" + Camera.get().name;
                if (now != seen) trace(seen = now);
            }
            setInterval(look, 100);
)",
                          isSecondMachine));
        settingsOf(stage).store.put("defaultcamera", "Door");
        // `cam` keeps the name "Desk" throughout; the second name moves. It stays "Desk" when
        // "Door" arrives beside it, becomes "Door" and then "Hall" as those before it vanish, does
        // not change while nothing is plugged in, and returns to "Desk" at the end.
        for (const std::vector<std::string>& plugged : std::vector<std::vector<std::string>>{
                 {"Desk"}, {"Hall", "Desk", "Door"}, {"Hall", "Door"}, {"Hall"}, {}, {"Desk", "Hall"}}) {
            host::setCameras(plugged);
            stage.play(200);
        }
        EXPECT_EQ(stage.trace(), "Desk/Desk Desk/Door Desk/Hall Desk/Desk ") << isSecondMachine;
        settingsOf(stage).store.put("defaultcamera", "");
    }
}

// The driver of another one may take its time.
TEST_F(CameraTest, holdsUpNoMovieWhileItIsAway) {
    Stage stage(movie(R"(
        screen.attachVideo(cam);
        var last = getTimer();
        onEnterFrame = function() {
            if (getTimer() - last > 200) trace("late");
            last = getTimer();
        };
)"));
    settingsOf(stage).decideDevices(true);
    stage.play(200);
    // 300 ms are more than the 200 that the movie allows between two frames, so a search that made
    // the player wait would trace "late".
    host::setCameras({"Door"}, 300);
    stage.play(5000);
    EXPECT_EQ(stage.trace(), "Camera.Unmuted ");
    EXPECT_EQ(host::cameraSize().w, 0);
    host::setCameras({"Door", "Desk"}, 300);
    stage.play(1500);
    EXPECT_EQ(host::cameraSize().w, 160);
}

// Each window numbers the devices in the order in which it has found them.
TEST_F(CameraTest, isSharedByWindowsThatKnowItByOtherNumbers) {
    host::setCameras({"Desk"});
    Stage stage(movie(R"(
        for (var i = 0; i < Camera.names.length; ++i) {
            if (Camera.names[i] == "Desk") screen.attachVideo(Camera.get(i));
        }
        trace(Camera.names);
)"));
    settingsOf(stage).decideDevices(true);
    stage.play(100);
    host::setCameras({"Door", "Desk"});
    // Kept because the helpers go by stage.player, which is about to become the second window; the
    // pixels of the first are checked at the end.
    StandalonePlayer* const first = stage.player;
    StandalonePlayer* const second =
        stage.application.open(first->securityContextOfRoot()->urlRecord().text.text());
    stage.player = second;
    // The answer given in the first window does not open the camera for the second, which has to
    // be allowed too and tells of it with its own Camera.Unmuted.
    settingsOf(stage).decideDevices(true);
    stage.play(100);
    showQuarters();
    stage.play(200);
    EXPECT_EQ(stage.trace(), "Desk Camera.Unmuted Door,Desk Camera.Unmuted ");
    EXPECT_EQ(quartersOn(stage), "0123");
    stage.player = first;
    EXPECT_EQ(quartersOn(stage), "0123");
}

// Many have the same name.
TEST(DevicePlace, isThatOfTheSameDeviceWhateverComesBeforeIt) {
    // Static, because the function handed to update() captures nothing and could not use a local
    // variable.
    static std::vector<std::string> plugged;
    DeviceNames names;
    auto update = [&](const std::vector<std::string>& now) {
        plugged = now;
        names.update([](bool) { return plugged; });
    };
    update({"Webcam", "Webcam"});
    // The two cameras of the same name keep numbers 0 and 1 and are now found at places 1 and 2,
    // while "Desk" gets number 2 although it stands first.
    update({"Desk", "Webcam", "Webcam"});
    EXPECT_EQ(names.at(0).in(plugged), 1);
    EXPECT_EQ(names.at(1).in(plugged), 2);
    EXPECT_EQ(names.at(2).in(plugged), 0);
    EXPECT_EQ(names.at(1).in({"Desk", "Webcam"}), 1);  // the other one has gone
    EXPECT_EQ(names.at(1).in({"Desk"}), -1);           // none is there
}

}  // namespace
