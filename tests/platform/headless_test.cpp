/*
 * Drives the headless platform the way a user and a clock would, and checks what a program gets to
 * see of it. Time stands still until a test steps it or sleeps on the main thread, so timers,
 * sound and late notices can be checked to the millisecond. Input is sent to a window or prepared
 * as an answer, and its effects are read back as events, pixels, samples or shown texts. Reading
 * such a record also empties it in several tests, which is why some begin by throwing away what
 * was there.
 */
#include "platform/headless/headless.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <thread>

#include "platform/host/audio.h"
#include "platform/host/clipboard.h"
#include "platform/host/clock.h"
#include "platform/host/dialog.h"
#include "tests/platform/sketch.h"
#include "tests/support/waiting.h"

namespace {

using Lines = std::vector<std::string>;

// Notes when its timer fires and changes that timer from inside its own callback: the second
// firing puts off the next one, the fourth ends the series.
struct Ticks {
    std::vector<double> at;  // milliseconds since the start
    host::Timer* timer = nullptr;
    double start = double(host::microseconds()) / 1000;

    static void tick(void* self) { static_cast<Ticks*>(self)->note(); }
    void note() {
        at.push_back(double(host::microseconds()) / 1000 - start);
        if (at.size() == 2) host::delayTimer(timer, 50);
        if (at.size() == 4) host::stopTimer(timer);
    }
};

TEST(Headless, TimersKeepThePaceOfTheSteppedClock) {
    Ticks ticks;
    // The timer's address is stored before the clock is stepped, so the callback finds it set when
    // it first needs it.
    ticks.timer = host::startTimer(0, 12.5, Ticks::tick, &ticks);
    host::step(200);
    // Due at 0 and 12.5, the first two are seen at the whole milliseconds 1 and 13. The delay
    // counts from the clock, 13 + 50 = 63, and the next is due at 75.5, seen at 76. The stop keeps
    // a fifth from coming within the 200 ms.
    EXPECT_EQ(ticks.at, (std::vector<double>{1, 13, 63, 76}));
}

TEST(Headless, FiringsThatWereMissedAreDropped) {
    struct Slow {
        int fired = 0;
        static void tick(void* self) {
            // Sleeping on the main thread moves the stepped clock, here from 10 to 45, past the
            // firings due at 20, 30 and 40.
            if (++static_cast<Slow*>(self)->fired == 1) host::sleepMs(35);
        }
    } slow;
    host::Timer* timer = host::startTimer(10, 10, Slow::tick, &slow);
    host::step(10);
    EXPECT_EQ(slow.fired, 1);
    host::step(10);  // the one that is late comes at once, those it ran over never
    EXPECT_EQ(slow.fired, 2);
    // The late firing began a new interval: it came at 46, so the next is due at 56, one
    // millisecond after the previous step ended at 55.
    host::step(1);
    EXPECT_EQ(slow.fired, 3);
    host::stopTimer(timer);
}

TEST(Headless, QuitBeforeRunEndsItAtOnce) {
    host::quit();
    host::run();
    // The first run has used up the early quit, so the second one gets its own from a timer.
    host::Timer* timer = host::startTimer(
        100, 100, [](void*) { host::quit(); }, nullptr);
    host::run();
    host::stopTimer(timer);
}

TEST(Headless, ClocksMoveOnlyWhenAsked) {
    int argc = 0;
    ASSERT_TRUE(host::start(argc, nullptr));
    host::setWallClock(5000);
    const uint64_t before = host::microseconds();
    // A sleep on another thread leaves the stepped clock alone. The join makes sure that it is
    // over before the clock is read.
    std::thread([] { host::sleepMs(2); }).join();
    EXPECT_EQ(host::microseconds(), before);
    host::step(5);
    host::sleepMs(2);
    // The step gives 5 ms and the sleep on the main thread 2 ms, for both clocks alike: 7000
    // microseconds, and 5000 + 7 on the wall.
    EXPECT_EQ(host::microseconds(), before + 7000);
    EXPECT_EQ(host::wallClockMs(), 5007);
    host::useRealClock(true);
    EXPECT_TRUE(waitUntil([&] { return host::microseconds() >= before + 9000; }));
    host::useRealClock(false);
    // Two readings in a row are equal again, as the clock stands still once more.
    EXPECT_EQ(host::microseconds(), host::microseconds());
}

// Alarms run in real time and set their integer from outside this thread, hence the atomic loads.
// Nothing here steps the clock or handles events while it waits.
TEST(Headless, AlarmsGoOffWhileTheMainThreadIsBusy) {
    int32_t first = 0, second = 0, stopped = 0, late = 0;
    host::Alarm* alarms[] = {host::startAlarm(3600000, &late), host::startAlarm(5, &first),
                             host::startAlarm(30, &second)};
    host::stopAlarm(host::startAlarm(15, &stopped));
    stopped = 0;  // on a busy machine it may have gone off before it was stopped
    EXPECT_TRUE(waitUntil([&] { return __atomic_load_n(&second, __ATOMIC_ACQUIRE); }));
    // The alarm of 30 ms has gone off, so the one of 5 ms must have done so before, and the one of
    // an hour must not.
    EXPECT_EQ(__atomic_load_n(&first, __ATOMIC_ACQUIRE), 1);
    EXPECT_EQ(__atomic_load_n(&late, __ATOMIC_ACQUIRE), 0);
    EXPECT_EQ(stopped, 0);
    // Stopping is also due for alarms that have already gone off.
    for (host::Alarm* alarm : alarms) host::stopAlarm(alarm);
}

TEST(Headless, AProgramHearsItsUserAndShowsPixels) {
    Sketch sketch(200, 100);
    host::showWindow(sketch.window);
    EXPECT_TRUE(sketch.heard.empty());  // nothing reaches the program from inside its own calls
    host::step(1);
    EXPECT_TRUE(host::isActive(sketch.window));
    // Throws away the boxes of the first drawing, so that the next call returns what the press
    // alone has changed.
    host::redrawn(sketch.window);

    host::sendMouse(sketch.window, {.kind = host::MouseInput::kDown, .x = 50, .y = 60, .button = 1});
    EXPECT_EQ(host::buttons(), 1u);
    // The sketch draws a square of 8 around the pointer: 50 - 4 = 46 and 60 - 4 = 56.
    EXPECT_EQ(host::redrawn(sketch.window), (std::vector<host::Box>{{46, 56, 8, 8}}));
    const host::Pixels& frame = host::frame(sketch.window);
    // A row is given in bytes and a pixel has four, so the division turns it into pixels. The mask
    // drops the top byte, which is no colour.
    auto pixel = [&](int x, int y) { return frame.data[y * (frame.rowBytes / 4) + x] & 0xFFFFFF; };
    EXPECT_EQ(pixel(46, 56), 0xFF0000u);
    EXPECT_EQ(pixel(45, 56), 0xFFFFFFu);
    // The release at 250 lies outside the window of 200, yet reaches it, while the pointer no
    // longer counts as inside.
    host::sendMouse(sketch.window, {.kind = host::MouseInput::kUp, .x = 250, .y = 60, .button = 1});
    int x, y;
    EXPECT_FALSE(host::pointer(sketch.window, &x, &y));

    host::sendKey(sketch.window, {.key = 0x04, .text = "H"});
    uint8_t keys[16];
    host::keyMap(keys);
    // The map has one bit for each key: key 0x04 is bit 4 of byte 0, which is 0x10.
    EXPECT_EQ(keys[0], 0x10);
    // Looks for the letter typed above without depending on a font: some dark pixels in the corner
    // are enough.
    int dark = 0;
    for (y = 0; y < 24; ++y)
        for (x = 0; x < 24; ++x) dark += pixel(x, y) < 0x808080;
    EXPECT_GT(dark, 10);

    host::sendMenu(sketch.window, 129, 1);
    host::setMenuItem(129, 1, false, false);
    // With the item switched off the menu still opens, but nothing is chosen. That gives the
    // second "opening 129" below without a "chosen 1".
    host::sendMenu(sketch.window, 129, 1);
    host::sendClose(sketch.window);
    EXPECT_EQ(host::window(0), nullptr);
    EXPECT_EQ(sketch.heard, (Lines{"active", "press 50,60 1", "release 250,60 1", "down 04 0000 H",
                                   "opening 129", "chosen 1", "opening 129", "close"}));
}

TEST(Headless, PopUpMenusAndFullScreen) {
    Sketch sketch(200, 100);
    host::shown();
    // The second item is disabled, so sending it is not heard, though both menus are recorded as
    // shown. The empty title leaves the line break at the start of each record.
    const host::Menu menu = {13241, "", {{1, 7, "Zoom In", ""}, {2, 0, "Zoom Out", "", false}}};
    for (int item : {1, 2}) {
        host::popUpMenu(sketch.window, 10, 10, menu);
        host::sendMenu(sketch.window, 13241, item);
    }
    EXPECT_EQ(sketch.heard, Lines{"chosen 1"});
    EXPECT_EQ(host::shown(), (Lines{"\nZoom In\nZoom Out", "\nZoom In\nZoom Out"}));

    host::setFullScreen(sketch.window, true);
    EXPECT_EQ(host::frame(sketch.window).width, host::screenBox(sketch.window).w);
    host::setFullScreen(sketch.window, false);
    EXPECT_EQ(host::frame(sketch.window).width, 200);
}

// The script's timer fires at 5 and handles events for 20 ms inside its callback, until 25.
// Meanwhile the other timer fires at 6, 11, 16 and 21, but the script's own firings do not enter
// it again. The waiting hook is called once for the whole wait.
TEST(Headless, AWaitingScriptHandlesEventsButNotItsOwnTimer) {
    struct Waiting {
        int entered = 0, others = 0, acts = 0;
        static void tick(void* self) {
            ++static_cast<Waiting*>(self)->entered;
            host::handleEvents(20);
        }
    } waiting;
    host::whileWaiting([](void* self) { ++static_cast<Waiting*>(self)->acts; }, &waiting);
    host::Timer* script = host::startTimer(5, 5, Waiting::tick, &waiting);
    host::Timer* other = host::startTimer(
        6, 5, [](void* self) { ++static_cast<Waiting*>(self)->others; }, &waiting);
    host::step(5);
    // The hook points to a local object, so it must be taken away before that goes.
    host::whileWaiting(nullptr, nullptr);
    EXPECT_EQ(waiting.entered, 1);
    EXPECT_EQ(waiting.others, 4);
    EXPECT_EQ(waiting.acts, 1);
    host::stopTimer(script);
    host::stopTimer(other);
}

TEST(Headless, EachStepPullsItsSound) {
    struct Tone {
        int16_t next = 0;
        static bool pull(void* self, void* frames, int count, double) {
            for (int i = 0; i < count * 2; ++i)
                static_cast<int16_t*>(frames)[i] = static_cast<Tone*>(self)->next++;
            return true;
        }
        // Fills 8 bit samples with 255, their loudest value. The result of memset is a pointer
        // that is not null, which counts as true.
        static bool loud(void*, void* frames, int count, double) {
            return memset(frames, 255, size_t(count) * 2);
        }
    } tone;
    host::heard();
    host::AudioOutput* output = host::openAudioOutput(44100, 2, 16, Tone::pull, &tone);
    host::step(10);
    const std::vector<int16_t> heard = host::heard();
    // 10 ms at 44100 Hz are 441 frames, with two channels 882 samples. Counted from 0, the last
    // one is 881.
    ASSERT_EQ(heard.size(), 882u);
    EXPECT_EQ(heard.back(), 881);
    host::AudioOutput* second = host::openAudioOutput(44100, 2, 8, Tone::loud, nullptr);
    host::step(1);
    // The first tone goes on at 882 and the loud one is near the top of 16 bits, so their sum has
    // to be cut at 32767 instead of wrapping to a negative value.
    EXPECT_EQ(host::heard().front(), 32767) << "mixed without running over";
    host::closeAudioOutput(output);
    host::closeAudioOutput(second);
    host::step(1);
    EXPECT_TRUE(host::heard().empty());
}

TEST(Headless, DialogsTakeOnePreparedAnswer) {
    std::vector<host::Field> fields = {{host::Field::kText, "", "Where?"},
                                       {host::Field::kRequired, "Address", ""}};
    const Lines buttons = {"Browse...", "Open"};
    host::shown();
    // An answer names the button and the texts for the fields that take one, so this text goes to
    // the second field. The first call uses it up, and the next finds none and returns -1.
    host::answer(1, {"http://a.test/"});
    EXPECT_EQ(host::runForm(nullptr, "Open", fields, buttons), 1);
    EXPECT_EQ(fields[1].value, "http://a.test/");
    EXPECT_EQ(host::runForm(nullptr, "Open", fields, buttons), -1);
    host::answer(1, {""});
    EXPECT_EQ(host::runForm(nullptr, "Open", fields, buttons), -1)
        << "the default button is off without a text";
    EXPECT_EQ(host::shown()[0], "Open\nWhere?\nAddress\n[Browse...]\n[Open]");

    host::answer(0, {"/a.zmv"});
    EXPECT_EQ(host::runFileDialog(nullptr, {}), Lines{"/a.zmv"});
    EXPECT_EQ(host::runFileDialog(nullptr, {}), Lines{});
}

// Answers with the asked type before its text, so that a test sees which type was requested, and
// counts its losses.
struct Promise : host::ClipboardSource {
    std::string text;
    int losses = 0;
    explicit Promise(const char* text) : text(text) {}
    std::string provide(const std::string& type) override { return type + " " + text; }
    void lost() override { ++losses; }
};

TEST(Headless, ClipboardAsksItsSourceAndTellsItOfTheLossLater) {
    Promise first("one"), second("two");
    std::string data;
    host::offerClipboard({"text/plain"}, &first);
    // A new offer by the same source replaces the old one and is no loss for it: the count is
    // still 0 further down.
    host::offerClipboard({"text/plain", "ZMVR"}, &first);
    EXPECT_TRUE(host::readClipboard("ZMVR", &data));
    EXPECT_EQ(data, "ZMVR one");
    host::offerClipboard({"text/plain"}, &second);
    EXPECT_FALSE(host::readClipboard("ZMVR", &data));
    EXPECT_EQ(first.losses, 0);
    // The loss is told when events are next handled, not inside the call that caused it. A source
    // therefore has to live until then.
    host::step(1);
    EXPECT_EQ(first.losses, 1);
    host::offerClipboard({}, nullptr);
    EXPECT_TRUE(host::clipboardTypes().empty());
    host::step(1);
    EXPECT_EQ(second.losses, 1);
}

TEST(Headless, ShortcutsFollowTheSignNotThePlace) {
    host::setMenuBar(
        {{129, "File", {{1, 0, "Open", "Ctrl+O"}, {2, 0, "Off", "Ctrl+W", false}}},
         {132, "View", {{4, 0, "In", "Ctrl++"}, {5, 0, "Play", "Ctrl+Return"}, {6, 0, "-", ""}}}});
    // A match is the menu's number in the upper 16 bits plus the item's number, and 0 means none.
    constexpr int kFile = 129 << 16, kView = 132 << 16;
    // The typed sign decides first: "r" at the place of "o" finds nothing. A sign that is not
    // Latin, such as "щ", falls back on the key's place. Caps Lock is ignored, and Shift is
    // forgiven for "+", which may need it, but not for a letter. Disabled items are still found,
    // so whoever asks has to heed their state.
    const struct {
        const char* what;
        host::KeyInput input;
        int found;
    } cases[] = {
        {"letter", {.key = 0x1F, .modifiers = host::kCtrl, .text = "o"}, kFile + 1},
        {"letter with Caps Lock",
         {.key = 0x1F, .modifiers = host::kCtrl | host::kCapsLock, .text = "O"},
         kFile + 1},
        {"the same place on a Russian keyboard",
         {.key = 0x1F, .modifiers = host::kCtrl, .text = "щ"},
         kFile + 1},
        {"the same place on another Latin keyboard", {.key = 0x1F, .modifiers = host::kCtrl, .text = "r"}, 0},
        {"with Shift", {.key = 0x1F, .modifiers = host::kCtrl | host::kShift, .text = "O"}, 0},
        {"without Ctrl", {.key = 0x1F, .text = "o"}, 0},
        {"disabled item", {.key = 0x0D, .modifiers = host::kCtrl, .text = "w"}, kFile + 2},
        {"sign that needs Shift",
         {.key = 0x18, .modifiers = host::kCtrl | host::kShift, .text = "+"},
         kView + 4},
        {"sign of the keypad", {.key = 0x45, .modifiers = host::kCtrl, .text = "+"}, kView + 4},
        {"named key", {.key = 0x24, .modifiers = host::kCtrl}, kView + 5},
        {"key without a sign", {.key = 0x7B, .modifiers = host::kCtrl}, 0},
    };
    for (const auto& c : cases) EXPECT_EQ(host::findShortcut(c.input), c.found) << c.what;
}

}  // namespace
