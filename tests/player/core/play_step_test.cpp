// The frame: what it does in which order, when it does nothing, and how it keeps time.
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <vector>

#include "foundation/clock.h"
#include "foundation/interval_timers.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"
#include "platform/host/loop.h"
#include "platform/shell/file_system.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "tests/player/core/test_player.h"

namespace {

// These are global because the trace sinks here are lambdas without captures. They outlive a test,
// so SetUp empties them.
std::string steps;
std::vector<uint64_t> frames;  // when they were played; microseconds

void note(const char* what) {
    steps += steps.empty() ? "" : " ";
    steps += what;
}

struct TimerNote : TimerCallback {
    Result call(int32_t) override {
        note("timer");
        return Result::kDone;
    }
    bool finish() override { return true; }
    bool mayCancel(const SecurityContext*) const override { return true; }
};

constexpr char kMovie[] = R"(#movie 8 10x10 12
onEnterFrame = function() { trace("frame"); };
#frame +3
)";

class PlayStepTest : public PlayerTest {
  protected:
    void SetUp() override {
        // The fixture's sink records when a trace comes and drops its text. As the movie traces
        // once a frame, the size of frames is the number of frames played.
        globals.traceSink = [](void*, const char*) { frames.push_back(readMicroseconds()); };
        player->show(kMovie);
        // The clock counts microseconds. A second is far more than the 83,333 of a frame at 12 a
        // second, so the next playFrame finds one due.
        host::moveClock(1'000'000);
        steps.clear();
        frames.clear();
    }

    // As the window does it: ten ticks for each frame.
    void play(int ms) {
        // The tick is in microseconds and the timer wants milliseconds: 8333 becomes 8.333 at 12
        // frames a second. playFrame runs at every tick and has to decide itself whether a frame
        // is due. The tick is read once, so a new rate must be set before play().
        host::Timer* timer = host::startTimer(
            0, player->tick / 1000.0, [](void* p) { static_cast<Player*>(p)->playFrame(); }, player.get());
        host::step(ms);
        host::stopTimer(timer);
    }
    void setRate(double rate) {
        player->rootMovie->framePeriod = 1000 / rate;
        player->setFrameRate();
    }
};

TEST_F(PlayStepTest, DoesItsWorkInOrder) {
    globals.traceSink = [](void*, const char* text) { note(text); };
    static PlatformFileSystem files;
    globals.init(files);
    // The process number keeps tests that run side by side from writing the same file.
    const std::string guest = testing::TempDir() + "guest" + std::to_string(getpid());
    const odc::Bytes bytes = odc::buildMovie("#movie 8 10x10 12\n").bytes;
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before the movie loads it.
    std::ofstream(guest).write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    player->show(R"(#movie 8 10x10 12
onEnterFrame = function() { trace("actions"); };
loader = new MovieClipLoader();
loader.onLoadInit = function() { trace("loaded"); };
loader.loadClip("file://)" +
                 guest + R"(", createEmptyMovieClip("guest", 1));
)");
    host::moveClock(1'000'000);
    player->playFrame();  // the guest comes, and starts with the next one
    std::filesystem::remove(guest);
    steps.clear();
    player->timers.add(std::make_unique<TimerNote>(), 1, false, nullptr);
    // Makes both the timer of 1 ms and the next frame due, so that a single playFrame has all the
    // work to do.
    host::moveClock(1'000'000);
    auto* request = new UrlRequest(*player, nullptr);
    request->url.assign("FSCommand:x");
    player->submitRequest(request);

    player->playFrame();
    // Timers come first, then the frame's actions, then onLoadInit for the guest. The line ends
    // belong to the traced texts, the spaces to note().
    EXPECT_EQ(steps, "timer actions\n loaded\n");
    // The command goes to the player's log, not to steps. Its arguments are the request's target,
    // which is empty here.
    EXPECT_EQ(player->taken(), "FSCommand:x() ");
}

TEST_F(PlayStepTest, RestsWhileItMust) {
    struct Case {
        const char* name;
        void (*set)(TestPlayer& p);
        void (*clear)(TestPlayer& p);
    };
    const Case cases[] = {
        {"a step runs", [](TestPlayer& p) { p.lifetime.inPlayStep = true; },
         [](TestPlayer& p) { p.lifetime.inPlayStep = false; }},
        {"suspended", [](TestPlayer& p) { ++p.playback.suspensionCount; },
         [](TestPlayer& p) { --p.playback.suspensionCount; }},
        {"modal", [](TestPlayer& p) { p.beginModal(); }, [](TestPlayer& p) { p.endModal(); }},
        {"printing", [](TestPlayer& p) { p.lifetime.printing = true; },
         [](TestPlayer& p) { p.lifetime.printing = false; }},
        {"paused", [](TestPlayer& p) { p.pause(); }, [](TestPlayer& p) { p.resume(); }},
        {"quit", [](TestPlayer& p) { p.lifetime.quitRequested = true; }, [](TestPlayer&) {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // A frame is due before the state is set, so an empty list means that the state held it
        // back.
        host::moveClock(1'000'000);
        c.set(*player);
        player->playFrame();
        EXPECT_TRUE(frames.empty());
        c.clear(*player);
        // 100 ms is more than one frame's 83.3, and the frames missed while resting must not
        // follow in a bunch.
        host::moveClock(100'000);
        player->playFrame();
        EXPECT_EQ(frames.size(), 1u);
        frames.clear();
    }
    EXPECT_EQ(player->taken(), "FSCommand:quit() ");
}

TEST_F(PlayStepTest, DamagedContentEndsTheMovieAndNothingElse) {
    player->reportDamagedContent();
    // A frame is due, but playFrame deals with the report instead: it clears the flag and leaves
    // level 0 without a movie.
    player->playFrame();
    EXPECT_TRUE(frames.empty());
    EXPECT_FALSE(player->playback.badContent);
    EXPECT_FALSE(player->rootMovie->headerRead());
    player->show(kMovie);  // the next movie plays
    host::moveClock(1'000'000);
    player->playFrame();
    EXPECT_EQ(frames.size(), 1u);
}

TEST_F(PlayStepTest, KeepsTheRateOverAMinute) {
    for (int rate : {12, 30, 60}) {
        SCOPED_TRACE(rate);
        setRate(rate);
        frames.clear();
        play(60'000);
        EXPECT_NEAR(int(frames.size()), rate * 60, 1);
        const double period = 1e6 / rate;
        double worst = 0;
        for (size_t i = 1; i < frames.size(); ++i) {
            // Measures from the first frame, not from the one before, so small errors that add up
            // show: 1 ms late at each frame would be 59 ms by the sixtieth, while 60 frames a
            // second allow about 2.7.
            worst = std::max(worst, std::abs(frames[i] - frames[0] - i * period));
        }
        EXPECT_LE(worst, period / 10 + 1000);  // one tick: no drift
    }
}

TEST_F(PlayStepTest, DropsFramesAfterAStall) {
    setRate(12);
    play(1000);
    frames.clear();
    // No tick comes in this second, so 12 frames are missed. The next second must bring its own
    // 12, not 24.
    host::moveClock(1'000'000);
    const uint64_t late = readMicroseconds();
    play(1000);
    EXPECT_NEAR(int(frames.size()), 12, 1);
    EXPECT_GE(frames[1] - late, 83'000u);  // no second frame at once

    // A short delay is made up for.
    frames.clear();
    host::moveClock(120'000);
    // The 120 ms and these 880 make one second, for which the full 12 frames are expected, give or
    // take one.
    play(880);
    EXPECT_NEAR(int(frames.size()), 12, 1);
}

TEST_F(PlayStepTest, PlaysOnWhenMillisecondsPass31Bits) {
    setRate(12);
    // Goes to 500 ms before the largest signed 32-bit number of milliseconds, so the second that
    // follows crosses it halfway. moveClock adds to the time, hence the subtraction, and the
    // product needs 64 bits.
    host::moveClock((uint64_t{0x7FFFFFFF} - 500) * 1000 - readMicroseconds());
    player->setFrameRate();
    player->timers.add(std::make_unique<TimerNote>(), 100, true, nullptr);
    play(1000);
    EXPECT_NEAR(int(frames.size()), 12, 1);
    // "timer" has one t and frames leave steps alone, so this counts the timer's calls, about ten
    // in a second.
    EXPECT_GE(std::count(steps.begin(), steps.end(), 't'), 8);
}

}  // namespace
