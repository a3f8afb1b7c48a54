#pragma once

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "platform/host/clock.h"
#include "platform/host/system.h"
#include "tests/platform/sketch.h"

#include <X11/Xlib.h>

// A window on an X server of its own, and the user before it, whom xdotool plays.

using Lines = std::vector<std::string>;

// Runs the event loop until `done`, at most a minute: a busy machine takes its time.
inline bool runUntil(std::function<bool()> done) {
    const uint64_t end = host::microseconds() + 60'000'000;
    struct Check {
        std::function<bool()>& done;
        uint64_t end;
    } check = {done, end};
    host::Timer* timer = host::startTimer(
        0, 5,
        [](void* arg) {
            Check* c = static_cast<Check*>(arg);
            if (c->done() || host::microseconds() > c->end) host::quit();
        },
        &check);
    host::run();
    host::stopTimer(timer);
    return done();
}

// Lets another program act while the event loop runs, and hears what it has sent.
inline void act(const std::string& command) {
    std::atomic<int> result = -1;
    std::thread program([&] { result = system(command.c_str()); });
    while (!runUntil([&] { return result != -1; })) {
        // It may be waiting for a window of this program, which needs the event loop.
    }
    program.join();
    EXPECT_EQ(result, 0) << command;
    bool hasHeardAll = false;
    runUntil([&] {
        gdk_display_sync(gdk_display_get_default());
        return hasHeardAll = hasHeardAll || !gdk_events_pending();
    });
}

// Waits for a window of that title and gives it the keyboard. xdotool fails when any other window goes while
// it looks; then it looks again.
inline std::string turnTo(const std::string& title) {
    return "until xdotool search --sync --onlyvisible --name '^" + title +
           "$' windowfocus --sync; do sleep 0.1; done; ";
}

// Counts the time in which the program gets to show something: on a busy machine that may be much less than
// has passed.
class Shown {
  public:
    static void wait(int ms) {
        constexpr int kPauseMs = 10, kMostPauses = 6000;
        const int end = ticks_ + ms / kTickMs;
        for (int i = 0; i < kMostPauses && ticks_ < end; ++i) usleep(kPauseMs * 1000);
    }

    Shown() = default;
    ~Shown() { host::stopTimer(timer_); }
    Shown(const Shown&) = delete;
    Shown& operator=(const Shown&) = delete;

  private:
    static constexpr int kTickMs = 50;
    static inline std::atomic<int> ticks_ = 0;

    host::Timer* const timer_ = host::startTimer(
        kTickMs, kTickMs, [](void*) { ++ticks_; }, nullptr);
};

// Those of the user's threads, while a dialog runs.
inline void use(const std::string& actions) {
    EXPECT_EQ(system(("xdotool " + actions).c_str()), 0);
}
inline void readIt() {
    Shown::wait(1000);
}
inline void answer(const std::string& title, const std::string& actions) {
    EXPECT_EQ(system(turnTo(title).c_str()), 0);
    readIt();
    use(actions);
}

inline uint32_t screenPixel(int x, int y) {
    GdkPixbuf* pixels = gdk_pixbuf_get_from_window(gdk_get_default_root_window(), x, y, 1, 1);
    const guchar* p = gdk_pixbuf_get_pixels(pixels);
    const uint32_t rgb = uint32_t(p[0] << 16 | p[1] << 8 | p[2]);
    g_object_unref(pixels);
    return rgb;
}

// As German keyboards have it, where the toolkit's own one writes "=".
class AccentKey {
  public:
    AccentKey() { map("dead_acute", "dead_grave"); }
    ~AccentKey() { map("equal", "plus"); }

  private:
    static void map(const char* plain, const char* shifted) {
        constexpr int kKey = 21;
        Display* const display = XOpenDisplay(nullptr);
        KeySym symbols[] = {XStringToKeysym(plain), XStringToKeysym(shifted)};
        XChangeKeyboardMapping(display, kKey, 2, symbols, 1);
        XCloseDisplay(display);
        act("sleep 0.2");
    }
};

class Desktop : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        int argc = 0;
        setenv("LC_ALL", "C.UTF-8", 1);
        ASSERT_TRUE(host::start(argc, nullptr));
    }

    void SetUp() override {
        unsetenv("ALSA_CONFIG_PATH");  // the device of another test
        // First the mouse: a window that opens below it is told where it is, and may hear of a later move
        // only with its next picture.
        act("xdotool mousemove 100 100");
        host::showWindow(sketch.window);
        act(turnTo("Sketch"));
        ASSERT_TRUE(
            runUntil([&] { return host::isActive(sketch.window) && host::pointer(sketch.window, &x, &y); }));
        top = 100 - y;
        sketch.heard.clear();
    }

    // A menu that has only just opened may overhear a click.
    void clickInMenu(const std::string& place, const std::string& answer) {
        for (int clicks = 0; clicks < 50 && !sketch.hasHeard(answer); ++clicks)
            act("xdotool mousemove " + place + " click 1; sleep 0.3");
        EXPECT_TRUE(sketch.hasHeard(answer)) << testing::PrintToString(sketch.heard);
    }

    Shown shown;
    Sketch sketch{300, 200};
    int x = 0, y = 0;
    int top = 0;  // where the view begins on the screen, below the menu bar
};
