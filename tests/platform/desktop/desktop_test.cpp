/*
 * Tests the host layer against a live X display, GTK and ALSA. A test sends input through shell
 * commands, runs the event loop until a condition holds, then compares the lines that the sketch
 * window has heard, the pixels on the screen or the sound that was pulled. Calls that open a
 * dialog block the main thread, so a second thread plays the user and is joined afterwards. ALSA
 * functions defined here stand before those of the library and fail or hang when a flag says so.
 * The flags and environment variables belong to the whole process, so a test sets what it needs
 * before it opens a device.
 */
#include <alsa/asoundlib.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gio/gdesktopappinfo.h>
#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>
#include <clocale>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <numeric>
#include <thread>
#include <utility>

#include "platform/desktop/device_search.h"
#include "platform/host/audio.h"
#include "platform/host/clipboard.h"
#include "platform/host/clock.h"
#include "platform/host/closing.h"
#include "platform/host/dialog.h"
#include "platform/host/file.h"
#include "platform/host/menu.h"
#include "platform/host/print.h"
#include "platform/host/system.h"
#include "tests/platform/desktop/desktop.h"
#include "tests/support/count_threads.h"
#include "tests/support/no_more_threads.h"

// Between the program and ALSA: a device that has lost its server can be recovered, but never works again.
static std::atomic<bool> lostItsServer = false;
// The handle that was given the error. Closing this one ends the outage, closing another does not.
static std::atomic<snd_pcm_t*> deviceThatLostIt = nullptr;
// Counts over the whole process, so a test compares it with an earlier value and not with zero.
static std::atomic<int> framesPlayed = 0;

// Finds the library's own function for a wrapper of the same name. The lookup goes through the
// library's handle, since the default search would find the wrapper again and call it without end.
template <class Function>
static Function* ofLibrary(const char* name) {
    // Opened at the first call and never closed, so the function pointers stay valid.
    static void* const alsa = dlopen("libasound.so.2", RTLD_NOW);
    return reinterpret_cast<Function*>(dlsym(alsa, name));
}

// During an outage the comma operator first notes the device and then yields the error, for each
// write until that device is closed. Otherwise the frames are counted before the real call, so the
// count is of frames offered, not of those the device accepted.
extern "C" snd_pcm_sframes_t snd_pcm_writei(snd_pcm_t* device, const void* frames, snd_pcm_uframes_t count) {
    if (lostItsServer) return deviceThatLostIt = device, -EPIPE;
    framesPlayed += int(count);
    return ofLibrary<decltype(snd_pcm_writei)>("snd_pcm_writei")(device, frames, count);
}

// Shares the flag with writing, so one outage can hit a loudspeaker or a microphone, whichever is
// used first.
extern "C" snd_pcm_sframes_t snd_pcm_readi(snd_pcm_t* device, void* frames, snd_pcm_uframes_t count) {
    if (lostItsServer) return deviceThatLostIt = device, -EPIPE;
    return ofLibrary<decltype(snd_pcm_readi)>("snd_pcm_readi")(device, frames, count);
}

// The one place that ends an outage. A program that merely recovers its device and tries again
// keeps getting the error, so a test can tell from the cleared flag that the device was really
// given up.
extern "C" int snd_pcm_close(snd_pcm_t* device) {
    if (device == deviceThatLostIt) lostItsServer = false;
    return ofLibrary<decltype(snd_pcm_close)>("snd_pcm_close")(device);
}

// ALSA lists a card without asking it anything.
static std::atomic<bool> hasCardThatHangs = false;
// The array is a hint list with one entry, closed by a null. That entry is the array's own
// address, so the same comparison recognises both the list and the hint in it.
static void* cardThatHangs[] = {cardThatHangs, nullptr};

// Replaces the whole list while the flag is set, so no card of the real machine shows up beside
// this one.
extern "C" int snd_device_name_hint(int card, const char* kind, void*** hints) {
    if (hasCardThatHangs) return *hints = cardThatHangs, 0;
    return ofLibrary<decltype(snd_device_name_hint)>("snd_device_name_hint")(card, kind, hints);
}

// The caller frees what it gets, hence the copies on the heap. The key is compared by its
// characters, and each key other than NAME is answered with "Card".
extern "C" char* snd_device_name_get_hint(const void* hint, const char* key) {
    if (hint == cardThatHangs) return strdup(key == std::string("NAME") ? "plughw:0" : "Card");
    return ofLibrary<decltype(snd_device_name_get_hint)>("snd_device_name_get_hint")(hint, key);
}

// The list is a static array, so the library must not try to free it.
extern "C" int snd_device_name_free_hint(void** hints) {
    if (hints == cardThatHangs) return 0;
    return ofLibrary<decltype(snd_device_name_free_hint)>("snd_device_name_free_hint")(hints);
}

// Blocks for as long as the flag is true. To let it go, a test has to clear the flag and then
// notify. The open fails even then, so this card never yields a device.
extern "C" int snd_pcm_open(snd_pcm_t** device, const char* name, snd_pcm_stream_t stream, int mode) {
    if (name == std::string("plughw:0")) return hasCardThatHangs.wait(true), -ENODEV;
    return ofLibrary<decltype(snd_pcm_open)>("snd_pcm_open")(device, name, stream, mode);
}

// Runs on an X server of its own, mostly without a window manager. xdotool and xclip play the user and other
// programs.
namespace {

// Presses keys as soon as a dialog is there. The program itself waits for that, so that they come before it
// can have been seen, however slow the machine is.
class HastyUser {
  public:
    // The title is anchored at both ends, so a window whose title merely contains it does not
    // match. The && sends the keys only after a window was found and has the focus.
    HastyUser(const std::string& title, const std::string& keys)
        : command_("xdotool search --onlyvisible --name '^" + title + "$' windowfocus --sync && xdotool " +
                   keys) {}
    // The timer holds a bare pointer to this object and must stop before the object goes.
    ~HastyUser() { host::stopTimer(timer_); }
    // A copy would hold the same timer and stop it a second time, while the callback went on using
    // the first object.
    HastyUser(const HastyUser&) = delete;
    HastyUser& operator=(const HastyUser&) = delete;

    // For the thread that plays the user. The thread that runs the timer must not call it: the
    // keys are pressed from there, so it would wait forever.
    void wait() const {
        while (!hasPressed_) usleep(1000);
    }

  private:
    // Runs the command at each tick until it succeeds once; a failed search leaves the flag false
    // for the next try. The call returns when xdotool has ended, so the program handles no event
    // between finding the window and the last key.
    static void tryIt(void* user) {
        auto& self = *static_cast<HastyUser*>(user);
        if (!self.hasPressed_) self.hasPressed_ = !system(self.command_.c_str());
    }

    const std::string command_;
    std::atomic<bool> hasPressed_ = false;
    // Must stay the last member. The callback reads the command and the flag through `this`, and
    // members are initialised in the order of their declaration.
    host::Timer* const timer_ = host::startTimer(1, 1, tryIt, this);
};

// Another program that takes the keyboard for a key of its own, as the desktop does for the volume.
class KeyboardTaker {
  public:
    KeyboardTaker() {
        // The grab sends the keys to this connection instead of the window that has the focus.
        // With asynchronous modes the other events keep flowing.
        XGrabKeyboard(display_, DefaultRootWindow(display_), False, GrabModeAsync, GrabModeAsync,
                      CurrentTime);
        // Returns when the server has handled what was sent, so keys pressed after the constructor
        // already meet the grab.
        XSync(display_, False);
    }
    // The server drops a client's grabs with its connection, so the keyboard is free again without
    // a separate call.
    ~KeyboardTaker() { XCloseDisplay(display_); }

  private:
    Display* const display_ = XOpenDisplay(nullptr);
};

// As the desktop does when its user presses the key for that.
void toggleFullScreen(const std::string& title) {
    // Stays 0 if no window has that title; the expectation on the number read then reports it.
    unsigned long window = 0;
    FILE* const found = popen(("xdotool search --name '^" + title + "$'").c_str(), "r");
    EXPECT_EQ(fscanf(found, "%lu", &window), 1);
    pclose(found);
    Display* const display = XOpenDisplay(nullptr);
    constexpr long kToggle = 2, kByUser = 2;
    // Cleared as a whole, so the field for a second property, which is not set below, stays 0 and
    // names none.
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = XInternAtom(display, "_NET_WM_STATE", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = kToggle;
    event.xclient.data.l[1] = long(XInternAtom(display, "_NET_WM_STATE_FULLSCREEN", False));
    event.xclient.data.l[3] = kByUser;
    // Goes to the root window with the substructure masks, since that is where a window manager
    // listens for such requests. Sent to the window itself it would not reach the manager.
    XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask | SubstructureNotifyMask,
               &event);
    // Closing also sends what Xlib still holds in its buffer; without it the message might never
    // leave.
    XCloseDisplay(display);
}

// The user's programs write down how they were started. The toolkit looks only once where they are.
const struct Programs {
    // Runs before main, as the object is a global one, so the variables are set by the time a test
    // first uses the toolkit.
    Programs() {
        // An array and not a pointer to a literal, because mkdtemp writes the final name into it.
        char name[] = "/tmp/zindo-desktop-XXXXXX";
        folder = mkdtemp(name);
        setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
        setenv("XDG_DATA_HOME", folder.c_str(), 1);
        for (const char* made : {"/applications", "/Loaded"})
            std::filesystem::create_directory(folder + made);
        std::ofstream(folder + "/user-dirs.dirs") << "XDG_DOWNLOAD_DIR=\"" << folder << "/Loaded\"\n";
        // Names no program for http or mailto. The test of links relies on that gap: http has to
        // find the browser all the same, and mail finds nothing until a program is set.
        std::ofstream(folder + "/mimeapps.list")
            << "[Default Applications]\nx-scheme-handler/https=web.desktop\n"
               "x-scheme-handler/game=game.desktop\n";
        // A script of one line that is run through sh, so it needs no permission to execute. It
        // adds its arguments and the startup id to a file, which lastStart() reads.
        std::ofstream(folder + "/note") << "echo $* $DESKTOP_STARTUP_ID >>" << folder << "/started\n";
        for (const std::string each : {"web", "mail", "game"})
            std::ofstream(folder + "/applications/" + each + ".desktop")
                << "[Desktop Entry]\nType=Application\nStartupNotify=true\nName=" << each << "\nExec=sh "
                << folder << "/note " << each << " %u\n";
    }
    ~Programs() { std::filesystem::remove_all(folder); }

    // Waits for the line of the next start and deletes the file, so that the following call cannot
    // read the same start again. If no program starts, the result is empty.
    std::string lastStart() const {
        std::string line;
        runUntil([&] { return bool(std::getline(std::ifstream(folder + "/started"), line)); });
        std::filesystem::remove(folder + "/started");
        return line;
    }

    std::string folder;
} programs;

// Runs openbox for as long as the object lives. Most tests do without, so those that need one
// create it locally.
class WindowManager {
  public:
    // The file with the process id tells both ends of its life: it is filled once openbox has been
    // launched and removed when openbox has ended. The constructor returns after the launch, which
    // is earlier than the moment when the manager takes over, so tests wait for that themselves.
    WindowManager() {
        act("(openbox --sm-disable & echo $! >" + id_ + "; wait; rm " + id_ + ") >/dev/null 2>&1 & " +
            "until [ -s " + id_ + " ]; do sleep 0.01; done");
    }
    // Until its end it gives back windows, and would take the keyboard from the next test's.
    ~WindowManager() { act("kill $(cat " + id_ + "); while [ -e " + id_ + " ]; do sleep 0.01; done"); }

  private:
    const std::string id_ = host::folder(host::Folder::kTemporary) + "/manager.id";
};

TEST_F(Desktop, MouseReachesTheViewAndItsPictureTheScreen) {
    // Turns a place in the view into one on the screen: the view begins `top` pixels down, so y 60
    // becomes top + 60.
    auto at = [&](int x, int y) { return std::to_string(x) + " " + std::to_string(top + y) + " "; };
    // X counts the two directions of the wheel as buttons 4 and 5 and the right button as 3; the
    // sketch hears them as 3, -3 and button 2. The mouse goes to x 400, outside the view, while
    // the button is down, so the leave is told after the release and not before it.
    act("xdotool mousemove " + at(50, 60) + "mousedown 1 mousemove " + at(80, 61) + "mousemove " +
        at(400, 61) + "mouseup 1 mousemove " + at(20, 100) + "click 4 click 5 click 3");
    EXPECT_TRUE(runUntil([&] { return sketch.heard.size() == 9; }));
    EXPECT_EQ(sketch.heard,
              (Lines{"press 50,60 1", "drag 80,61 0", "drag 400,61 0", "release 400,61 1", "leave 400,61 0",
                     "wheel 20,100 3", "wheel 20,100 -3", "press 20,100 2", "release 20,100 2"}));
    EXPECT_EQ(host::buttons(), 0u);
    // The pressed spot has turned red while a pixel ten to the right is still white, so the
    // picture has its marks in the right place and is not just filled.
    EXPECT_TRUE(runUntil([&] { return screenPixel(50, top + 60) == 0xFF0000; }));
    EXPECT_EQ(screenPixel(60, top + 60), 0xFFFFFFu);
}

TEST_F(Desktop, AReleaseThatADialogHadIsToldWithTheNextMove) {
    auto at = [&](int x, int y) { return std::to_string(x) + " " + std::to_string(top + y) + " "; };
    act("xdotool mousemove " + at(50, 60) + "mousedown 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("press 50,60 1"); }));
    std::vector<host::Field> fields(1);
    // runForm() returns when the dialog ends, so whoever answers it needs a thread of its own.
    std::thread user(answer, "Form", "mouseup 1 key Return");
    // The result is the index of the button, here 0 for the only one.
    EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"OK"}), 0);
    user.join();
    act("xdotool mousemove " + at(80, 61) + "click 4");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("wheel 80,61 3"); }));
    // The release is told with the place before the dialog, not with 80,61 where the mouse turns
    // up later, and just once.
    EXPECT_EQ(std::count(sketch.heard.begin(), sketch.heard.end(), "release 50,60 1"), 1)
        << "where it was seen last: " << testing::PrintToString(sketch.heard);
}

// For which the display names no button as it leaves the view and comes back.
TEST_F(Desktop, AFingerThatDragsOverTheEdgeGoesOnPressing) {
    auto at = [&](int x, int y) { return std::to_string(x) + " " + std::to_string(top + y) + " "; };
    act("xdotool mousemove " + at(50, 60) + "mousedown 1");
    GdkDisplay* const display = gdk_display_get_default();
    GdkDevice* const pointer = gdk_seat_get_pointer(gdk_display_get_default_seat(display));
    // A second device of the pointer's own class that reports a touchscreen as its source. The
    // events below keep the real pointer as their device and name this one as where they come
    // from.
    const auto finger = GDK_DEVICE(g_object_new(G_OBJECT_TYPE(pointer), "name", "finger", "display", display,
                                                "input-source", GDK_SOURCE_TOUCHSCREEN, nullptr));
    // A new event is zeroed, so its state names no button although button 1 is down. Neither
    // crossing may be taken for a release.
    for (const GdkEventType type : {GDK_LEAVE_NOTIFY, GDK_ENTER_NOTIFY}) {
        GdkEvent* const event = gdk_event_new(type);
        GdkWindow* const view = gdk_device_get_window_at_position(pointer, nullptr, nullptr);
        // gdk_event_free() gives up the event's reference to its window, so the event needs one of
        // its own.
        event->crossing.window = GDK_WINDOW(g_object_ref(view));
        event->crossing.x = 50;
        event->crossing.y = 60;
        gdk_event_set_device(event, pointer);
        gdk_event_set_source_device(event, finger);
        // The queue takes a copy, which is why the event can be freed right away.
        gdk_event_put(event);
        gdk_event_free(event);
        // A command that does nothing: the point is to give the queued event its turn before the
        // buttons are checked.
        act("true");
        EXPECT_EQ(host::buttons(), 1u);
    }
    act("xdotool mousemove " + at(80, 61) + "mouseup 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("release 80,61 1"); }));
    EXPECT_EQ(sketch.heard, (Lines{"press 50,60 1", "drag 50,60 0", "drag 80,61 0", "release 80,61 1"}));
    g_object_unref(finger);
}

// A hand does not wait for a movie that builds its next page or pastes a text.
TEST_F(Desktop, WhatTheUserDoesMeanwhileKeepsItsOrder) {
    auto at = [&](int x, int y) { return std::to_string(x) + " " + std::to_string(top + y) + " "; };
    // The pause lets the handler get well into its work. The rest is a release, a full second
    // stroke and a move without a button, all of which arrive while nobody handles events.
    const std::string meanwhile = "sleep 0.3; xdotool mouseup 1 mousemove " + at(60, 70) + "mousedown 1 " +
                                  "mousemove " + at(90, 90) + "mouseup 1 mousemove " + at(120, 20);
    act("echo -n text | xclip -selection clipboard");
    // Two calls that have to look at the waiting events from inside a handler. Neither may lose an
    // input or tell it out of turn.
    const std::function<void()> works[] = {[] { host::isCloseAsked(); },
                                           [] { EXPECT_FALSE(host::clipboardTypes().empty()); }};
    for (const auto& work : works) {
        act("xdotool mousemove " + at(50, 60));
        sketch.heard.clear();
        sketch.work = [&](const host::MouseInput&) {
            // Taken away first, so that the inputs which follow do not start the work again.
            sketch.work = nullptr;
            const host::WorkingWindow working(sketch.window, true);
            EXPECT_EQ(system(meanwhile.c_str()), 0);
            work();
        };
        act("xdotool mousedown 1");
        EXPECT_TRUE(runUntil([&] { return std::ranges::count(sketch.heard, "release 90,90 1") > 0; }));
        // The first release keeps the place 50,60, since the mouse moved on after it. The moves to
        // 60,70 and 120,20 happen with no button down and are not in the list.
        EXPECT_EQ(sketch.heard, (Lines{"press 50,60 1", "release 50,60 1", "press 60,70 1", "drag 90,90 0",
                                       "release 90,90 1"}));
    }
}

// Also out of a move: until the next picture the toolkit itself reads nothing.
TEST_F(Desktop, TheCloseButtonIsSeenWhileAMovieWorks) {
    for (const char* start : {"mousemove 120 120", "click 1"}) {
        bool isAsked = false;
        sketch.work = [&](const host::MouseInput&) {
            sketch.work = nullptr;
            const host::WorkingWindow working(sketch.window, true);
            EXPECT_EQ(system("xdotool key ctrl+w; sleep 0.3"), 0);
            // Asking must not use up the request, so both calls have to say yes.
            isAsked = host::isCloseAsked() && host::isCloseAsked();  // whoever asks next hears the same
        };
        act(std::string("xdotool ") + start);
        // Seeing the keys early does not swallow them either: the sketch still hears them when
        // their turn comes.
        EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("down 0D 0100 w"); }));
        EXPECT_TRUE(isAsked) << start;
        sketch.heard.clear();
    }
}

// Keys mean the same to whoever looks at them before their turn.
TEST_F(Desktop, KeysCloseABusyMovieWhereTheyWouldCloseAnIdleOne) {
    // `before` is pressed while the program is idle, `meanwhile` while it works or, in the second
    // round, is idle too. The last two cases press the same keys and differ in `writes` alone,
    // which turns the outcome round.
    const struct {
        const char *before, *meanwhile;
        bool writes, isAsked;
    } cases[] = {
        {"keydown ctrl keydown a keyup ctrl", "key ctrl+w", false, true},
        {"mousemove 110 110", "keydown ctrl keydown a key w keyup a", false, true},
        {"keydown a", "keydown ctrl keyup a key w", false, false},
        {"keydown a", "keydown ctrl keyup a key w", true, true},
    };
    // Each case runs busy and then idle, and both rounds must agree on whether the menu command 2
    // was chosen.
    for (const auto& c : cases) {
        const bool isBusy[] = {true, false};
        for (const bool waits : isBusy) {
            SCOPED_TRACE(std::string(c.before) + ", " + c.meanwhile + (waits ? " while it works" : ""));
            const std::string keys = std::string("xdotool ") + c.meanwhile;
            bool isAsked = false;
            sketch.writes = c.writes;
            act(std::string("xdotool ") + c.before);
            sketch.heard.clear();
            if (waits)
                sketch.work = [&](const host::MouseInput&) {
                    sketch.work = nullptr;
                    const host::WorkingWindow working(sketch.window, true);
                    EXPECT_EQ(system((keys + "; sleep 0.3").c_str()), 0);
                    isAsked = host::isCloseAsked();
                };
            // In the busy round the click starts the work, and the work presses the keys. In the
            // idle round they are pressed directly.
            act(waits ? "xdotool click 1" : keys);
            // Both rounds end with both keys up, whatever the case left down. The release of Ctrl,
            // code 37, is then the sign that all has been heard.
            act("xdotool keyup a keyup ctrl");
            EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 37 0000 "); }));
            EXPECT_EQ(sketch.hasHeard("chosen 2"), c.isAsked) << testing::PrintToString(sketch.heard);
            // Stays false in the idle round, since nobody asks there.
            EXPECT_EQ(isAsked, waits && c.isAsked);
        }
    }
}

TEST_F(Desktop, EachMoveIsToldUnlessTheMovieFallsBehind) {
    int ticks = 0;
    const auto playFrame = [](void* count) {
        ++*static_cast<int*>(count);
        host::handleEvents(1);  // as a script does that waits
    };
    // Its frames handle events themselves, so moves can reach the sketch from inside a timer as
    // well as from the main loop.
    host::Timer* const frames = host::startTimer(1, 1, playFrame, &ticks);
    // All of a stroke is there when the button's press has been handled.
    const auto draw = [&](int moves, int msForEach) {
        // One command for the whole stroke: for 8 moves it goes from x 51 to 58 at the same
        // height.
        std::string stroke = "xdotool";
        for (int i = 1; i <= moves; ++i) stroke += " mousemove " + std::to_string(50 + i) + " 100";
        act("xdotool mousemove 50 100");
        sketch.heard.clear();
        sketch.work = [&](const host::MouseInput& input) {
            // The press runs the stroke to its end, so when the handler returns all moves are
            // waiting. The ticks are counted from there.
            if (input.kind == host::MouseInput::kDown) {
                EXPECT_EQ(system(stroke.c_str()), 0);
                ticks = 0;
            }
            host::sleepMs(msForEach);
        };
        act("xdotool mousedown 1");
        // The stroke was given in screen coordinates, so its height in the view is 100 - top. This
        // last move must be told even if others before it are dropped.
        const std::string last =
            "drag " + std::to_string(50 + moves) + "," + std::to_string(100 - top) + " 0";
        EXPECT_TRUE(runUntil([&] { return sketch.hasHeard(last); }));
        sketch.work = nullptr;
        act("xdotool mouseup 1");
        return std::ranges::count_if(sketch.heard, [](const auto& line) { return line.starts_with("drag"); });
    };
    EXPECT_EQ(draw(8, 0), 8);
    // At 20 ms each, 100 moves would keep the sketch busy for two seconds. Fewer than 20 are told,
    // so it skips to where the mouse is now.
    EXPECT_LT(draw(100, 20), 20);
    EXPECT_GT(ticks, 1) << "frames go on between the moves";
    host::stopTimer(frames);
}

TEST_F(Desktop, KeysComeWithTheirPlaceAndText) {
    const AccentKey accentKey;
    // A line holds the key's code, the modifiers and the text, with the numbers in hex. Ctrl is
    // 0100 and Shift 0200, so Ctrl+Shift gives 0300. The code belongs to the key and not to its
    // letter: h is 04 with and without Shift. A dead key tells its accent together with the next
    // letter.
    const struct {
        const char *keys, *down;
    } cases[] = {
        {"h", "down 04 0000 h"},
        {"Shift+h", "down 04 0200 H"},
        {"Alt+h", "down 04 0800 h"},
        {"Left", "down 7B 0000 "},
        {"Return", "down 24 0000 "},
        {"Escape", "down 35 0000 "},
        {"F10", "down 6D 0000 "},
        {"ctrl+shift+o", "down 1F 0300 O"},
        {"Control_L", "down 37 0100 "},
        {"KP_Home", "down 73 0000 "},
        {"dead_acute e", "down 0E 0000 \u00E9"},
    };
    for (const auto& c : cases) {
        sketch.heard.clear();
        act(std::string("xdotool key ") + c.keys);
        EXPECT_TRUE(sketch.hasHeard(c.down)) << c.keys << ": " << testing::PrintToString(sketch.heard);
    }

    // A key comes up with what it has typed, whatever has happened meanwhile.
    act("xdotool keydown shift keydown 38 keyup shift keyup 38");
    EXPECT_TRUE(sketch.hasHeard("up 00 0000 A")) << testing::PrintToString(sketch.heard);

    // One bit for each of 128 key codes: byte code >> 3, bit code & 7. A has code 0, so byte 0
    // becomes 1. Caps Lock has code 39 in hex, which is byte 7 and bit 1, so that byte becomes 2.
    uint8_t keys[16];
    act("xdotool key Caps_Lock keydown a");
    host::keyMap(keys);
    EXPECT_EQ(keys[0], 1) << "A is held";
    EXPECT_EQ(keys[7], 2) << "Caps Lock is on";
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("repeat 00 0400 A"); }));
    act("xdotool keyup a key Caps_Lock");
    host::keyMap(keys);
    // Both bits are gone once A is released and the lock switched off; a lock counts as held for
    // as long as it is on.
    EXPECT_EQ(keys[0] | keys[7], 0);
    EXPECT_TRUE(sketch.hasHeard("down 39 0400 on") && sketch.hasHeard("down 39 0000 off"))
        << "whoever hears of the key sees its lock changed: " << testing::PrintToString(sketch.heard);
}

// The repeats of two seconds are there when the movie hears the first.
TEST_F(Desktop, AHeldKeyIsUpSoonHoweverSlowItsMovieIs) {
    sketch.work = [&](const host::MouseInput&) {
        sketch.work = nullptr;
        // Returns after two seconds, with the press, its repeats and the release all waiting.
        EXPECT_EQ(system("xdotool keydown Left sleep 2 keyup Left"), 0);
        // From now on each key costs the sketch 20 ms, so handling all the repeats would delay the
        // release.
        sketch.msForKey = 20;
    };
    act("xdotool mousedown 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 7B 0000 "); }));
    // Fewer than 15 repeats at 20 ms keep the delay below 0.3 seconds.
    EXPECT_LT(std::ranges::count(sketch.heard, "repeat 7B 0000 "), 15);
    act("xdotool mouseup 1");
}

// A movie may work for longer than the user needs to switch a lock and write on.
TEST_F(Desktop, LocksAreToldAsEachKeyHasFoundThem) {
    // Each lock is switched twice and ends as it began, so both runs start alike. Between them a
    // is typed with Caps Lock on and b with it off.
    const std::string keys = "xdotool key Caps_Lock a Caps_Lock Num_Lock Num_Lock b";
    const auto hear = [&](const std::string& action) {
        sketch.heard.clear();
        act(action);
        EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 0B 0000 b"); }));
        // The second run begins with a mouse press that the first does not have. Without it the
        // two lists can be compared line by line.
        std::erase_if(sketch.heard, [](const auto& line) { return line.starts_with("press"); });
        return sketch.heard;
    };
    const Lines idle = hear(keys);
    sketch.work = [&](const host::MouseInput&) {
        sketch.work = nullptr;
        const host::WorkingWindow working(sketch.window, true);
        EXPECT_EQ(system((keys + "; sleep 0.3").c_str()), 0);
        // Makes the program look at the waiting keys before their turn, after the locks have
        // already changed back. The keys must still be told with the locks of their own moment.
        host::isCloseAsked();
    };
    EXPECT_EQ(hear("xdotool mousedown 1"), idle);
    act("xdotool mouseup 1");
}

TEST_F(Desktop, HeldKeysOutlastAMomentWithoutTheKeyboard) {
    // Left has code 7B, so its bit is number 3 of byte 15.
    const auto isLeftHeld = [] {
        uint8_t keys[16];
        host::keyMap(keys);
        return (keys[0x7B >> 3] >> (0x7B & 7) & 1) != 0;
    };
    act("xdotool keydown Left keydown a");
    ASSERT_TRUE(runUntil([&] { return sketch.hasHeard("down 00 0000 a"); }))
        << testing::PrintToString(sketch.heard);
    {
        // Holds the keyboard until the end of this block. The key a goes up in that time, so its
        // release never reaches the window as an event, and yet it has to be told.
        const KeyboardTaker volume;
        act("xdotool keyup a; sleep 0.2");
    }
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 00 0000 a"); }));
    EXPECT_TRUE(isLeftHeld());
    // Left is still down, so it must not be reported up, and so short a loss of the keyboard does
    // not make the window inactive.
    EXPECT_FALSE(sketch.hasHeard("up 7B 0000 ") || sketch.hasHeard("inactive"))
        << testing::PrintToString(sketch.heard);

    std::vector<host::Field> fields(1);
    // Now Left comes up while a dialog has the keyboard. The window learns of it once it has the
    // keyboard back.
    std::thread user(answer, "Form", "keyup Left key Return");
    EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"OK"}), 0);
    user.join();
    act(turnTo("Sketch"));
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 7B 0000 "); }));
    // Code 24 is the Return that closed the dialog. Its press went to the dialog, so the window
    // must not hear of its release.
    EXPECT_FALSE(isLeftHeld() || sketch.hasHeard("up 24 0000 "));
}

// Some desktops take the keyboard, and with it the release of a key, without telling anybody.
TEST_F(Desktop, AKeyIsUpWhoeverHasHeardOfIt) {
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    const auto takeReleases = [](GtkWidget*, GdkEventKey* event, gpointer) -> gint {
        return event->type == GDK_KEY_RELEASE;
    };
    const guint snooper = gtk_key_snooper_install(takeReleases, nullptr);
    // The pause is there to show that silence is not taken for a release: both keys are really
    // down and must stay so.
    act("xdotool keydown d keydown Left; sleep 0.6");
    EXPECT_TRUE(sketch.hasHeard("down 02 0000 d"));
    EXPECT_FALSE(sketch.hasHeard("up 02 0000 d") || sketch.hasHeard("up 7B 0000 "));
    // Just one of the two goes up, so the program has to find out about each key by itself.
    act("xdotool keyup d");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 02 0000 d"); }));
    EXPECT_FALSE(sketch.hasHeard("up 7B 0000 "));
    act("xdotool keyup Left");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("up 7B 0000 "); }));
    // The snooper works for the whole toolkit and would swallow the releases of later tests too.
    gtk_key_snooper_remove(snooper);
    G_GNUC_END_IGNORE_DEPRECATIONS
}

// As a VNC server does with letters that its keyboard lacks.
TEST_F(Desktop, LettersOnKeysThatNoKeyboardHasAreTyped) {
    constexpr int kFreeKey = 250;
    Display* const display = XOpenDisplay(nullptr);
    // A keysym that the ordinary layout does not offer is put on a key code of its own.
    KeySym letter = XStringToKeysym("adiaeresis");
    XChangeKeyboardMapping(display, kFreeKey, 1, &letter, 1);
    XCloseDisplay(display);
    // The pause gives the news of the changed mapping time to reach the program before the key
    // comes.
    act("sleep 0.2; xdotool key " + std::to_string(kFreeKey));
    EXPECT_TRUE(runUntil([&] { return sketch.heard.size() == 2; }));
    // The key has no place on the keyboard and is told as 7F, but its text is right both when it
    // goes down and when it comes up.
    EXPECT_EQ(sketch.heard, (Lines{"down 7F 0000 \u00E4", "up 7F 0000 \u00E4"}));
}

TEST_F(Desktop, AFileThatIsMissingCannotBeChosen) {
    char folder[] = "/tmp/desktopXXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const std::string there = std::string(folder) + "/there";
    std::ofstream(there) << "x";
    // The first answer names a missing file, which brings up a message. Return dismisses that, and
    // the dialog must still be open for the second answer, where Ctrl+A replaces the old name.
    std::thread user([&] {
        answer("Choose", "type '/missing' && xdotool key Return");
        readIt();
        use("key Return");
        answer("Choose", "key ctrl+a type '" + there + "' && xdotool key Return");
    });
    EXPECT_EQ(host::runFileDialog(sketch.window, {.title = "Choose", .folder = folder}), Lines{there});
    user.join();
    std::filesystem::remove_all(folder);
}

TEST_F(Desktop, LinksOpenInTheUsersProgramForMailOrHisBrowserAndInFront) {
    constexpr char kMail[] = "x-scheme-handler/mailto", kLetter[] = "mailto:a@b.test?subject=c";
    // Gives the program a recent action of the user, whose time is later expected in the id that
    // the started program receives.
    act("xdotool click 1");
    ASSERT_TRUE(runUntil([&] { return !sketch.heard.empty(); }));
    // Programs installed on the machine may offer to handle mail and would make the next call
    // succeed. Their claims are removed, so that no program is left for it.
    g_autolist(GAppInfo) others = g_app_info_get_all_for_type(kMail);
    for (GList* each = others; each; each = each->next)
        g_app_info_remove_supports_type(G_APP_INFO(each->data), kMail, nullptr);
    EXPECT_EQ(host::openUrl(kLetter, "", ""), host::Opening::kNoProgram);

    g_autoptr(GDesktopAppInfo) mail = g_desktop_app_info_new("mail.desktop");
    ASSERT_TRUE(g_app_info_set_as_default_for_type(G_APP_INFO(mail), kMail, nullptr));
    // The last case has a program of its own in the list of defaults, yet goes to the browser as
    // http does.
    const std::pair<const char*, std::string> cases[] = {{kLetter, "mail "},
                                                         {"https://a.test/b", "web "},
                                                         {"http://a.test/b", "web "},
                                                         {"game:start", "web "}};
    for (const auto& [url, program] : cases) {
        EXPECT_EQ(host::openUrl(url, "", ""), host::Opening::kDone);
        const std::string start = programs.lastStart();
        EXPECT_TRUE(start.starts_with(program + url + " ")) << start;
        // Of the click: without it the window manager leaves the program behind the movie.
        const size_t time = start.rfind("_TIME");
        EXPECT_TRUE(time != start.npos && std::stoul(start.substr(time + 5)) > 0) << start;
    }

    // Browsers from packages may see what the user loads, and no temporary files.
    EXPECT_EQ(host::openUrl("https://a.test/b", "c=d", ""), host::Opening::kDone);
    const std::string start = programs.lastStart(), before = "web ";
    ASSERT_TRUE(start.starts_with(before + programs.folder + "/Loaded/")) << start;
    // The line reads "web", the page, then the id. The page is what lies between the first blank
    // and the next.
    const std::filesystem::path page =
        start.substr(before.size(), start.find(' ', before.size()) - before.size());
    EXPECT_TRUE(std::filesystem::exists(page));
    // The page holds what the user sends, so its folder is open to its owner alone.
    EXPECT_EQ(std::filesystem::status(page.parent_path()).permissions(), std::filesystem::perms::owner_all);
}

TEST_F(Desktop, AQuestionTakesNoAnswerBeforeItWasSeen) {
    // Once the key is pressed twice, and once it is held down, so that its repeats go on after the
    // dialog has appeared.
    for (const char* hasty : {"key Return key Return", "keydown Return"}) {
        std::vector<host::Field> fields = {{host::Field::kInput, "Name", ""}};
        const HastyUser hastyUser("Form", hasty);
        std::thread user([&] {
            hastyUser.wait();
            Shown::wait(1500);
            use("keyup Return");
            readIt();
            use("type a && xdotool key Return");
        });
        // The result 1 is OK, and below the text is "a". Had a hasty Return counted, the form
        // would have ended earlier and with an empty name.
        EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"Cancel", "OK"}), 1);
        user.join();
        EXPECT_EQ(fields[0].value, "a") << hasty;
    }
    // One that the user has asked for takes what he types at once.
    std::vector<host::Field> fields = {{host::Field::kInput, "Name", ""}};
    std::thread user(
        [] { EXPECT_EQ(system((turnTo("Form") + "xdotool type b && xdotool key Return").c_str()), 0); });
    // The same keys without any pause now succeed, because the user is said to have asked for this
    // form.
    EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"Cancel", "OK"}, host::AskedBy::kUser), 1);
    user.join();
    EXPECT_EQ(fields[0].value, "b");
    // So does a message, which asks nothing.
    std::thread reader([] { EXPECT_EQ(system((turnTo("Message") + "xdotool key Return").c_str()), 0); });
    std::vector<host::Field> message(1);
    EXPECT_EQ(host::runForm(sketch.window, "Message", message, {"OK"}), 0);
    reader.join();
}

TEST_F(Desktop, APrintDialogWaitsForWhoeverHasNotAskedForItAndLosesNoChoice) {
    // Lives until the end of the test, so all the dialogs below are opened under a window manager.
    const WindowManager manager;
    EXPECT_TRUE(runUntil([&] { return !host::isActive(sketch.window); })) << "the manager takes over";
    const std::string printAtOnce = "key Tab space", choosePrinter = "key Tab Down ",
                      chooseLandscape = "key shift+Tab Right Tab Tab space sleep 0.4 key Down Return ",
                      print = "key alt+p alt+p Return";
    for (const host::AskedBy askedBy : {host::AskedBy::kMovie, host::AskedBy::kUser}) {
        const bool isMovie = askedBy == host::AskedBy::kMovie;
        const HastyUser hastyUser("Print", printAtOnce);
        std::thread user([&] {
            hastyUser.wait();
            // Where the user has asked, his hasty keys have already ended the dialog and nothing
            // is left to answer.
            if (!isMovie) return;
            readIt();
            use(choosePrinter + chooseLandscape + print);
        });
        host::PrintJob* const job = host::choosePrinter(sketch.window, 1, 1, askedBy);
        user.join();
        ASSERT_TRUE(job);
        // Compares a number with a truth value: 1 after landscape was chosen in the movie's round,
        // 0 in the user's round, where the dialog was printed from as it stood.
        EXPECT_EQ(job->quarterTurns, isMovie) << "his hasty keys count only where he has asked";
        host::freePrintJob(job);
    }
    // What he opens out of a dialog that he has seen takes his keys at once.
    char folder[] = "/tmp/desktopXXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    // Ends the loop of the thread below. It has to be set before the join, or the thread would
    // press keys forever.
    std::atomic<bool> isDone = false;
    std::thread user([&] {
        answer("Print", choosePrinter + "Tab space");
        const std::string name = std::string("xdotool type '") + folder + "/named' && xdotool key Return";
        EXPECT_EQ(system((turnTo("Select a filename") + name).c_str()), 0);
        // The keys on their own: for a window that goes xdotool would leave Return down.
        const char* const print =
            "xdotool search --onlyvisible --name '^Print$' windowfocus sleep 0.5 && "
            "xdotool key shift+Tab Return";
        while (!isDone) std::ignore = system(print);
    });
    host::PrintJob* const job = host::choosePrinter(sketch.window, 1, 1);
    isDone = true;
    user.join();
    ASSERT_TRUE(job);
    // A minimal PostScript document of one page is enough to print.
    const std::string document = std::string(folder) + "/document";
    std::ofstream(document) << "%!PS\nshowpage\n";
    // The callback reports a failure if it is ever called.
    EXPECT_TRUE(host::printFile(job, document.c_str(), [] { ADD_FAILURE(); }));
    // The file is looked for only after this call, since printing goes on by itself until then.
    host::finishPrinting();
    EXPECT_TRUE(std::filesystem::exists(std::string(folder) + "/named.pdf"));
    std::filesystem::remove_all(folder);
}

TEST_F(Desktop, SizesOfTheProgramCountAtOnceThoseOfTheDesktopAreTold) {
    host::setViewSize(sketch.window, 500, 400);
    // Draws into the last pixel of the new size at once, without waiting for the window to have
    // grown.
    host::fill(sketch.window, {499, 399, 1, 1}, 0x0000FF);
    EXPECT_TRUE(runUntil([&] { return screenPixel(499, top + 399) == 0x0000FF; }));
    act("sleep 0.3");
    // A change that the program made itself is not told back to it.
    EXPECT_EQ(sketch.heard, Lines{});
    // The size given here is that of the whole window. With `top` added for the part above the
    // view, the view becomes 350x250.
    act("xdotool search --name '^Sketch$' windowsize 350 " + std::to_string(250 + top));
    EXPECT_TRUE(runUntil([&] { return sketch.heard.size() == 2; }));
    EXPECT_EQ(sketch.heard, (Lines{"resized 350x250", "resized 350x250"})) << "while it lasts and at the end";
}

TEST_F(Desktop, FullScreenAndBackWithAWindowManagerAndWithoutOne) {
    // The last pixel of the screen, which is covered in full screen and free again afterwards.
    const host::Box screen = host::screenBox(sketch.window), corner = {screen.w - 1, screen.h - 1, 1, 1};
    const auto pointer = [&] {
        host::pointer(sketch.window, &x, &y);
        return std::pair(x, y);
    };
    // Goes to full screen and back, once without a manager and once with one. It also checks that
    // the mouse keeps its place on the screen while its coordinates in the view change.
    const auto fillAndReturn = [&] {
        // Ends at 60,100 in the window: 50,90 and then 10 more each way. In the view that is 60,
        // 100 - top.
        act("xdotool search --name '^Sketch$' mousemove --window %1 50 90 mousemove_relative 10 10");
        EXPECT_TRUE(runUntil([&] { return pointer() == std::pair(60, 100 - top); }));
        int onScreenX = 0, onScreenY = 0;
        gdk_device_get_position(gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_display_get_default())),
                                nullptr, &onScreenX, &onScreenY);
        host::setFullScreen(sketch.window, true);
        // The view now begins in the corner of the screen, so coordinates in the view and on the
        // screen are the same.
        EXPECT_EQ(pointer(), std::pair(onScreenX, onScreenY)) << "the mouse stands still";
        host::fill(sketch.window, corner, 0x0000FF);
        EXPECT_TRUE(runUntil([&] { return screenPixel(corner.x, corner.y) == 0x0000FF; }));
        host::setFullScreen(sketch.window, false);
        EXPECT_EQ(pointer(), std::pair(60, 100 - top));
        host::fill(sketch.window, {0, 0, 300, 200}, 0x0000FF);
        // The corner shows the bare background, which is black, and the view is filled again.
        EXPECT_TRUE(runUntil(
            [&] { return screenPixel(corner.x, corner.y) == 0 && screenPixel(150, 150) == 0x0000FF; }));
    };
    fillAndReturn();
    host::setFullScreen(sketch.window, true);
    // Adds a smaller mode and switches to it while the window fills the screen, so the view has to
    // follow the screen's size.
    act("xrandr --newmode small 0 800 0 0 0 600 0 0 0; xrandr --addmode screen small; "
        "xrandr --output screen --mode small");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("resized 800x600"); })) << "the screen has changed";
    act("xrandr --output screen --mode " + std::to_string(screen.w) + "x" + std::to_string(screen.h));
    const std::string whole = "resized " + std::to_string(screen.w) + "x" + std::to_string(screen.h);
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard(whole); }));
    host::setFullScreen(sketch.window, false);
    const WindowManager manager;
    EXPECT_TRUE(runUntil([&] { return !host::isActive(sketch.window); })) << "the manager takes over";
    sketch.heard.clear();

    fillAndReturn();
    act("sleep 0.6");
    // Here the program asked for the change itself, so no line about a new size may follow.
    for (const std::string& line : sketch.heard) EXPECT_EQ(line.find("resized"), std::string::npos) << line;

    toggleFullScreen("Sketch");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("fills the screen"); }));
    // The window already fills the screen by the desktop's wish. Asking for the same again must
    // not be told a second time, as the count below confirms.
    host::setFullScreen(sketch.window, true);
    toggleFullScreen("Sketch");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("leaves the screen"); }));
    host::setFullScreen(sketch.window, false);
    EXPECT_EQ(std::ranges::count(sketch.heard, "fills the screen"), 1);

    act("xdotool search --name '^Sketch$' windowminimize");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("minimised"); }));
    act("xdotool search --name '^Sketch$' windowmap");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("seen"); }));
}

TEST_F(Desktop, MenusAskForTheirStateAndReportTheChoice) {
    act("xdotool mousemove 15 10 click 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("opening 129"); }));
    EXPECT_TRUE(runUntil([&] { return screenPixel(60, top) != 0xFFFFFF; })) << "the menu lies over the view";
    clickInMenu("30 " + std::to_string(top + 12), "chosen 1");
    // The shortcut leads to the same command as the click, so the line is now there twice.
    act("xdotool key ctrl+o");
    EXPECT_EQ(std::count(sketch.heard.begin(), sketch.heard.end(), "chosen 1"), 2);

    act("xdotool mousemove 100 100");
    sketch.heard.clear();
    // Returns while the menu is still to come. The choice arrives later through the event loop.
    host::popUpMenu(sketch.window, 100, 50, {13242, "", {{6, 0, "Select All", ""}}});
    EXPECT_EQ(sketch.heard, Lines{}) << "nothing comes from inside the call";
    EXPECT_TRUE(runUntil([&] { return screenPixel(110, top + 51) != 0xFFFFFF; }));
    act("sleep 0.2; xdotool key Down Return");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("chosen 6"); }));
    act("sleep 0.2");
    EXPECT_FALSE(sketch.hasHeard("inactive")) << "the window keeps the keyboard while its menu is open";
}

TEST_F(Desktop, WhatIsDraggedStaysWhereItWasWhenAMenuTakesTheRelease) {
    auto at = [&](int x, int y) { return std::to_string(x) + " " + std::to_string(top + y) + " "; };
    act("xdotool mousemove " + at(50, 60) + "mousedown 1 mousemove " + at(80, 61));
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("drag 80,61 0"); }));
    host::popUpMenu(sketch.window, 100, 50, {13242, "", {{6, 0, "Select All", ""}}});
    EXPECT_TRUE(runUntil([&] { return screenPixel(110, top + 51) != 0xFFFFFF; }));
    act("sleep 1; xdotool mousemove " + at(20, 150) + "mouseup 1");  // closes the menu
    EXPECT_TRUE(runUntil([&] { return screenPixel(110, top + 51) == 0xFFFFFF; }));
    act("xdotool mousemove " + at(30, 160) + "click 4");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("wheel 30,160 3"); }));
    // As the menu goes, the mouse may leave, but not before the release.
    const auto release = std::ranges::find(sketch.heard, "release 80,61 1");
    const auto isLeave = [](const std::string& line) { return line.starts_with("leave"); };
    sketch.heard.erase(std::remove_if(release, sketch.heard.end(), isLeave), sketch.heard.end());
    EXPECT_EQ(sketch.heard, (Lines{"press 50,60 1", "drag 80,61 0", "release 80,61 1", "wheel 30,160 3"}));
}

// With Shift: any other key would do something in the menu.
TEST_F(Desktop, AKeyThatComesUpInAMenuIsUpAfterwards) {
    // The point is one on the screen that the open menu covers; its colour tells when the menu is
    // there.
    const struct {
        std::function<void()> open;
        int x, y;  // inside it
    } menus[] = {{[] { act("xdotool mousemove 15 10 click 1"); }, 60, top},
                 {[&] {
                      host::popUpMenu(sketch.window, 100, 50, {13242, "", {{6, 0, "Select All", ""}}});
                  },
                  110, top + 51}};
    for (const auto& menu : menus) {
        sketch.heard.clear();
        act("xdotool keydown shift");
        EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("down 38 0200 "); }));
        menu.open();
        EXPECT_TRUE(runUntil([&] { return screenPixel(menu.x, menu.y) != 0xFFFFFF; }));
        act("xdotool keyup shift");
        // A click beside the menu closes it. After that the window must hear of the Shift that
        // came up while the menu had the keyboard.
        clickInMenu("280 200", "up 38 0000 ");
    }
}

// How often the toolkit complains meanwhile.
int complaintsDuring(const std::function<void()>& act) {
    int complaints = 0;
    // Messages that reach the default handler are counted instead of printed.
    const GLogFunc usual = g_log_set_default_handler(
        [](const char*, GLogLevelFlags, const char*, gpointer count) { ++*static_cast<int*>(count); },
        &complaints);
    act();
    // The handler holds the address of a local variable, so the former one has to be back before
    // this function returns.
    g_log_set_default_handler(usual, nullptr);
    return complaints;
}

TEST_F(Desktop, AWindowThatGoesClosesItsOpenMenu) {
    host::openMenuBar(sketch.window);
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("opening 129"); }));
    // The window is closed with its menu still open, and the toolkit must not find anything to
    // complain about.
    EXPECT_EQ(complaintsDuring([&] { sketch.close(); }), 0);
}

TEST_F(Desktop, AClickMayCloseTheWindowInWhichTheUserWrites) {
    act("xdotool key a");
    // Closes the window from inside the handling of its own click, so whatever runs after the
    // handler has to cope with a window that is gone.
    sketch.work = [&](const host::MouseInput& input) {
        if (input.kind == host::MouseInput::kDown) sketch.close();
    };
    EXPECT_EQ(complaintsDuring([] { act("xdotool click 1"); }), 0);
    EXPECT_TRUE(runUntil([&] { return !sketch.window; }));
}

TEST_F(Desktop, FormsTakeTextAndEndWithQuit) {
    std::vector<host::Field> fields = {{host::Field::kText, "", "Which movie?"},
                                       {host::Field::kRequired, "Address", ""},
                                       {host::Field::kRadio, "One", "", true},
                                       {host::Field::kRadio, "Two", "", false}};
    std::thread user([] {
        // Return does nothing while the text is missing.
        answer("Form", "key Return type 'a.zmv' && xdotool key Tab Down Return");
    });
    // The first Return, with the required address still empty, did not end the form. Otherwise the
    // address checked below would be missing.
    EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"Cancel", "Open"}), 1);
    user.join();
    EXPECT_EQ(fields[1].value, "a.zmv");
    EXPECT_FALSE(fields[2].on);
    EXPECT_TRUE(fields[3].on);

    host::Timer* timer = host::startTimer(
        50, 1000, [](void*) { host::quit(); }, nullptr);
    // -1 stands for a form that ended with the program and not by a button.
    EXPECT_EQ(host::runForm(nullptr, "Form", fields, {"OK"}), -1);
    // Takes up the quit that ended the form, before the next dialog is tried.
    host::run();
    EXPECT_TRUE(
        host::runFileDialog(sketch.window, {.title = "File", .filters = {{"Movies", {".zmv"}}}}).empty());
    host::run();
    host::stopTimer(timer);
}

TEST_F(Desktop, AMessageInLargeLettersNamesItsFileAndFitsOnTheScreen) {
    const std::string files[] = {
        "/The water cycle, by Marie and Jonas.zmv",
        "/The water cycle, and what it means for those who live by the river and for the fields around them, "
        "by Marie and Jonas.zmv"};
    // Two real paths, whose names must be readable in full, and an address of a thousand letters
    // without a blank, which would stretch the dialog beyond the screen if it were not broken or
    // cut.
    std::vector<host::Field> fields = {
        {.kind = host::Field::kAddress, .value = "/home/marie/School/Natural sciences" + files[0]},
        {.kind = host::Field::kAddress, .value = "/home/marie/School/Natural sciences" + files[1]},
        {.kind = host::Field::kAddress, .value = "http://" + std::string(1000, 'm')}};
    // Called by a timer while the form is open. The form holds the toolkit's grab, which is how it
    // is found from outside. The response at the end closes it, so runForm() returns.
    const auto look = [](void* shown) {
        GtkWidget* const dialog = gtk_grab_get_current();
        EXPECT_LT(gtk_widget_get_allocated_width(dialog), host::screenBox(nullptr).w);
        // The list belongs to the caller, the widgets in it do not, so just the list is freed.
        GList* const rows =
            gtk_container_get_children(GTK_CONTAINER(gtk_dialog_get_content_area(GTK_DIALOG(dialog))));
        for (int row : {0, 1})
            static_cast<std::vector<std::string>*>(shown)->emplace_back(
                gtk_label_get_text(GTK_LABEL(gtk_grid_get_child_at(GTK_GRID(rows->data), 0, row))));
        g_list_free(rows);
        gtk_dialog_response(GTK_DIALOG(dialog), GTK_RESPONSE_CANCEL);
    };
    for (const char* font : {"Sans 10", "Sans 20"}) {
        g_object_set(gtk_settings_get_default(), "gtk-font-name", font, nullptr);
        std::vector<std::string> shown;
        host::Timer* const reader = host::startTimer(500, 1e6, look, &shown);
        host::runForm(sketch.window, "Form", fields, {"OK"});
        host::stopTimer(reader);
        // Exactly one look must have happened: none leaves the list empty, a second one would make
        // it four.
        ASSERT_EQ(shown.size(), 2u);
        // The path may be shortened at its front, but the name of the file has to be there to its
        // last letter.
        for (int row : {0, 1}) EXPECT_TRUE(shown[row].ends_with(files[row])) << shown[row];
    }
    // The font is set for the whole toolkit and would change the sizes in later tests.
    gtk_settings_reset_property(gtk_settings_get_default(), "gtk-font-name");
}

TEST_F(Desktop, AFormOfTheProgramOutlivesTheWindowBelowIt) {
    bool isOver = false;
    // The first timer closes the window under the form, the second marks that the form is still
    // there long after and ends it. Had the form gone with the window, runForm() would return
    // before the mark is set.
    host::Timer* const timers[] = {
        host::startTimer(
            50, 1e6, [](void* below) { static_cast<Sketch*>(below)->close(); }, &sketch),
        host::startTimer(
            500, 1e6,
            [](void* over) {
                *static_cast<bool*>(over) = true;
                host::quit();
            },
            &isOver)};
    std::vector<host::Field> fields(1);
    host::runForm(nullptr, "Form", fields, {"OK"});
    EXPECT_TRUE(isOver);
    for (host::Timer* timer : timers) host::stopTimer(timer);
    // A quit waits to be taken up only if the second timer has fired. Without one, run() would
    // have nothing to end it.
    if (isOver) host::run();
}

TEST_F(Desktop, QuitEndsTheQuestionOfAFileDialog) {
    char folder[] = "/tmp/desktopXXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    std::ofstream(std::string(folder) + "/there") << "x";
    // The name is that of an existing file, so Return brings up the question whether to replace
    // it.
    std::thread user(answer, "Keep", "key Return");
    // Looks every 50 ms for that question and quits the program as soon as it is there. Both the
    // question and the dialog behind it have to end, with nothing chosen.
    host::Timer* timer = host::startTimer(
        50, 50,
        [](void*) {
            GList* windows = gtk_window_list_toplevels();
            for (GList* item = windows; item; item = item->next)
                if (GTK_IS_MESSAGE_DIALOG(item->data)) host::quit();
            g_list_free(windows);
        },
        nullptr);
    EXPECT_TRUE(host::runFileDialog(
                    sketch.window,
                    {.kind = host::FileDialog::kSave, .title = "Keep", .folder = folder, .name = "there"})
                    .empty());
    user.join();
    host::run();
    host::stopTimer(timer);
    std::filesystem::remove_all(folder);
}

TEST_F(Desktop, DialogsBringTheirWindowWithThem) {
    Sketch late(300, 200);  // a script of its first frame may ask for a dialog before it is shown
    host::setTitle(late.window, "Late");
    std::thread user([] {
        // Waits for the window itself to appear, with a command that changes nothing, before the
        // form is answered.
        answer("Late", "getwindowfocus");
        answer("Form", "key Return");
    });
    std::vector<host::Field> fields(1);
    EXPECT_EQ(host::runForm(late.window, "Form", fields, {"OK"}), 0);
    user.join();
}

TEST_F(Desktop, NoDialogOpensOnceTheProgramEnds) {
    std::vector<host::Field> fields(1);
    // Nobody plays the user here: a dialog that opened all the same would wait for an answer that
    // never comes.
    host::quit();
    EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"OK"}), -1);
    EXPECT_TRUE(host::runFileDialog(sketch.window, {.title = "File"}).empty());
    host::run();
}

// Counts what it is asked for.
bool pullSilence(void* total, void* data, int count, double) {
    // A frame is four bytes, two channels of 16 bits.
    memset(data, 0, size_t(count) * 4);
    *static_cast<std::atomic<int>*>(total) += count;
    return true;
}

TEST_F(Desktop, WhereNothingPlaysTheSoundOutputRests) {
    // Five seconds in frames, 220500. After that much silence the output is expected to stop
    // asking.
    constexpr int kPause = 5 * 44100;
    std::atomic<int> frames = 0;
    host::AudioOutput* const output = host::openAudioOutput(
        44100, 2, 16,
        [](void* total, void* data, int count, double latency) {
            pullSilence(total, data, count, latency);
            // Says that nothing plays, though the buffer was filled. pullSilence() on its own
            // returns true and keeps an output running.
            return false;
        },
        &frames);
    // Compares the count over half a second; at rest it does not move.
    const auto isAskedNoMore = [&] {
        const int before = frames;
        act("sleep 0.5");
        return frames == before;
    };
    int wokenAt = 0;
    // Twice, since an output that was woken has to rest again after the same pause and not just
    // the first time.
    for (int rests = 1; rests <= 2; ++rests) {
        EXPECT_TRUE(runUntil([&] { return frames >= wokenAt + kPause; }));
        // On a busy machine the clock has taken some of the silence beside the device.
        constexpr int kMostTries = 6;
        int tries = 1;
        while (!isAskedNoMore() && tries < kMostTries) ++tries;
        EXPECT_LT(tries, kMostTries);
        wokenAt = frames;
        host::wakeAudioOutput(output);
    }
    // 8820 frames are 0.2 seconds, enough to see that the last wake has worked too.
    EXPECT_TRUE(runUntil([&] { return frames >= wokenAt + 8820; }));
    host::closeAudioOutput(output);
}

TEST_F(Desktop, SoundKeepsItsPaceWithoutASoundCard) {
    // Neither a missing device nor one that takes everything at once may hurry the movie.
    const std::string folder = host::folder(host::Folder::kTemporary);
    // An empty configuration defines no default device, so there is nothing to open.
    std::ofstream(folder + "/none.conf");
    std::ofstream(folder + "/null.conf") << "pcm.default { type null }";
    for (const char* config : {"/none.conf", "/null.conf"}) {
        setenv("ALSA_CONFIG_PATH", (folder + config).c_str(), 1);
        std::atomic<int> frames = 0;
        const uint64_t start = host::microseconds();
        host::AudioOutput* output = host::openAudioOutput(44100, 2, 16, pullSilence, &frames);
        EXPECT_TRUE(runUntil([&] { return frames >= 66150; })) << config;
        host::closeAudioOutput(output);
        // 66150 frames last 1.5 seconds. The output may pull some in advance, but less than 0.9
        // seconds would mean that the movie was hurried.
        EXPECT_GE(host::microseconds() - start, 900'000u) << config;
    }
}

// The default device writes into a small pipe. Whoever reads it is the loudspeaker, and keeps the pace.
class Loudspeaker {
  public:
    // Makes the pipe and points ALSA to it, so the object has to exist before the output is
    // opened. The device takes its samples at any speed, and the pipe alone slows it down.
    Loudspeaker() : pipe_(host::folder(host::Folder::kTemporary) + "/speaker") {
        mkfifo(pipe_.c_str(), 0600);
        std::ofstream(pipe_ + ".conf")
            << "pcm.default { type file slave.pcm { type null } file \"" << pipe_ << "\" format raw }";
        setenv("ALSA_CONFIG_PATH", (pipe_ + ".conf").c_str(), 1);
    }
    ~Loudspeaker() {
        // Reads to the end of the pipe, so a writer that is still busy can finish instead of being
        // stuck.
        for (char rest[4096]; read(end_, rest, sizeof rest) > 0;) continue;  // until the device is closed
        close(end_);
        unlink(pipe_.c_str());
    }

    void wake() {
        // Opening a pipe for reading waits until somebody has it open for writing, so this returns
        // once the device is there.
        end_ = open(pipe_.c_str(), O_RDONLY);
        // 4096 bytes are 1024 frames, about 23 ms. A larger pipe would hide how far ahead the
        // program has written.
        fcntl(end_, F_SETPIPE_SZ, 4096);
        wokenAt_ = host::microseconds();
        framesPlayed_ = 0;
    }
    void sleep() { close(end_); }

    // What it plays until `seconds` after it woke, also when it is late: the numbers of the blocks.
    std::vector<int> playUntil(double seconds) {
        // Goes by the time since wake() and carries on where the last call ended. A block that is
        // already due is read without a pause, so after a delay it catches up at once.
        std::vector<int> blocks;
        int16_t frames[441][2];
        for (; framesPlayed_ < seconds * 44100; framesPlayed_ += 441) {
            const auto due = wokenAt_ + uint64_t(framesPlayed_ * 1e6 / 44100), now = host::microseconds();
            if (now < due) usleep(useconds_t(due - now));
            size_t got = 0;
            // A read may bring part of a block, so it goes on until the block is full. The end of
            // the pipe and an error both count as 0 and stop it.
            for (ssize_t part = 1; part > 0 && got < sizeof frames; got += size_t(part))
                part = std::max<ssize_t>(read(end_, (char*)frames + got, sizeof frames - got), 0);
            if (got < sizeof frames) break;  // the device was closed
            // All samples of a block hold the same number, so the first one tells which it is.
            blocks.push_back(frames[0][0]);
        }
        return blocks;
    }

  private:
    const std::string pipe_;
    int end_ = -1, framesPlayed_ = 0;
    uint64_t wokenAt_ = 0;
};

// Blocks of 10 ms that hold their number, from 1.
struct NumberedSound {
    // Fills both channels with the next number as long as there is sound and with zeros
    // afterwards. The return value tells the output whether something still plays. One call has to
    // ask for exactly 10 ms if a number is to match one block of the loudspeaker.
    static bool pull(void* sound, void* frames, int count, double) {
        auto& self = *static_cast<NumberedSound*>(sound);
        const bool plays = self.played < self.length;
        std::fill_n(static_cast<int16_t*>(frames), 2 * count, int16_t(plays ? ++self.played : 0));
        return plays;
    }

    // The default is the largest number that a sample can hold. Both are atomic, as the test
    // changes and reads them while the output pulls.
    std::atomic<int> length = INT16_MAX, played = 0;
};

// The numbers from first to last, both included: blocks(1, 3) gives 1, 2, 3.
std::vector<int> blocks(int first, int last) {
    std::vector<int> all(size_t(last - first + 1));
    std::iota(all.begin(), all.end(), first);
    return all;
}

TEST_F(Desktop, ASpeakerThatWakesSlowlyPlaysEachSoundFromItsStart) {
    Loudspeaker speaker;
    NumberedSound sound = {.length = 50};
    host::AudioOutput* const output = host::openAudioOutput(44100, 2, 16, NumberedSound::pull, &sound);
    // Longer than the whole sound of half a second. An output that did not wait for the device
    // would have played it to nobody.
    act("sleep 0.8");
    speaker.wake();
    std::vector<int> played = speaker.playUntil(60);
    speaker.sleep();
    // 50 blocks of sound and five seconds of silence, which are 500 more. The output then closes
    // the device, which ends playUntil() long before its 60 seconds.
    EXPECT_GE(played.size(), 550u);  // then the output rests
    // Silence fills the device first. Later sounds wait behind as much.
    const auto first = std::ranges::find(played, 1);
    EXPECT_GE(first - played.begin(), 6);
    played.erase(played.begin(), first);
    // If fewer came, the list is filled up with zeros and the comparison fails.
    played.resize(50);
    EXPECT_EQ(played, blocks(1, 50));

    sound.length = 100;
    host::wakeAudioOutput(output);
    act("sleep 0.8");
    // The speaker sleeps again, and the 50 new blocks have not been pulled after 0.8 seconds: the
    // sound waits for its device.
    EXPECT_EQ(sound.played, 50);
    EXPECT_TRUE(runUntil([&] { return sound.played == 100; }));  // one that never wakes holds nobody up
    host::closeAudioOutput(output);
    // Opens the other end of the pipe, so that an open for writing which still waits there can
    // finish.
    speaker.wake();
}

TEST_F(Desktop, ASpeakerWhoseServerHasStalledPlaysOn) {
    // Once shortly after the start and once when the sound has been running for a while.
    for (const double stallsAt : {0.1, 1.5}) {
        Loudspeaker speaker;
        NumberedSound sound;
        host::AudioOutput* const output = host::openAudioOutput(44100, 2, 16, NumberedSound::pull, &sound);
        speaker.wake();
        speaker.playUntil(stallsAt);
        // Nobody reads for two seconds, so the pipe fills and the device stands still.
        act("sleep 2");
        speaker.playUntil(stallsAt + 2);  // at once
        // Having caught up, the next second must bring all of its 100 blocks of 10 ms.
        EXPECT_EQ(speaker.playUntil(stallsAt + 3).size(), 100u) << stallsAt;
        host::closeAudioOutput(output);
    }
}

TEST_F(Desktop, ASoundServerThatHangsHoldsNobodyUp) {
    // It stands for one: a device whose samples go into a pipe that nobody reads.
    const std::string folder = host::folder(host::Folder::kTemporary), pipe = folder + "/pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // Open for both directions, it does not wait for a partner, and the device finds a reader that
    // never reads.
    const int unread = open(pipe.c_str(), O_RDWR);
    std::ofstream(folder + "/hangs.conf")
        << "pcm.default { type file slave.pcm { type null } file \"" << pipe << "\" format raw }";
    setenv("ALSA_CONFIG_PATH", (folder + "/hangs.conf").c_str(), 1);
    // Static, so its address stays valid even if a stuck thread were to use it after the test.
    static std::atomic<int> frames = 0;
    host::AudioOutput* output = host::openAudioOutput(44100, 2, 16, pullSilence, &frames);
    EXPECT_TRUE(runUntil([&] { return frames >= 22050; }));  // movies go by what has been pulled
    const uint64_t start = host::microseconds();
    host::closeAudioOutput(output);
    EXPECT_LT(host::microseconds() - start, 5'000'000u);
    const int heard = frames;
    // Empties the pipe, so a write that was stuck can return. A short read means that nothing more
    // is waiting. The count must not move now: an output that was closed pulls no more.
    for (char samples[65536]; read(unread, samples, sizeof samples) == sizeof samples;) continue;
    EXPECT_EQ(frames, heard);
}

TEST_F(Desktop, AMicrophoneThatHangsHoldsNobodyUp) {
    // To open it waits until somebody writes into its pipe.
    const std::string folder = host::folder(host::Folder::kTemporary), pipe = folder + "/spoken";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    std::ofstream(folder + "/waits.conf")
        << "pcm.default { type file slave.pcm { type null } file \"/dev/null\" infile \"" << pipe
        << "\" format raw }";
    setenv("ALSA_CONFIG_PATH", (folder + "/waits.conf").c_str(), 1);
    const uint64_t start = host::microseconds();
    // If each call waited for the device even briefly, a hundred of them would break the limit
    // below.
    for (int i = 0; i < 100; ++i) EXPECT_EQ(host::audioInputs(), Lines{"Default"});
    EXPECT_EQ(host::openAudioInput({"Default", 0}, 8000), nullptr);
    EXPECT_LT(host::microseconds() - start, 5'000'000u);

    // Returns when the other end is opened, so this and the open that hangs in the program let
    // each other go.
    const int speaker = open(pipe.c_str(), O_WRONLY);
    host::AudioInput* input = nullptr;
    // The first calls may still find the device busy opening. Once there is an input, the
    // condition stays true and opens no second one.
    ASSERT_TRUE(runUntil([&] { return input || (input = host::openAudioInput({"Default", 0}, 8000)); }));
    std::vector<int16_t> spoken(800), heard(800);
    std::iota(spoken.begin(), spoken.end(), int16_t(-400));
    // 800 samples of two bytes, counting from -400 to 399, so a lost or shifted one shows.
    EXPECT_EQ(write(speaker, spoken.data(), 1600), 1600);
    int count = 0;
    EXPECT_TRUE(runUntil([&] {
        // A read may return fewer samples than asked for, so the rest is appended behind them.
        if (count < 800) count += host::readAudioInput(input, &heard[size_t(count)], 800 - count, 10);
        return count == 800;
    }));
    EXPECT_EQ(heard, spoken);
    host::closeAudioInput(input);
    close(speaker);

    // The pipe has no writer again, so a new search hangs as the first did. The list has to come
    // quickly all the same.
    const uint64_t later = host::microseconds();
    EXPECT_EQ(host::audioInputs(), Lines{"Default"});
    EXPECT_LT(host::microseconds() - later, 450'000u);
    // Opens the pipe once more for a moment, which frees whatever is still waiting for it.
    close(open(pipe.c_str(), O_WRONLY));
}

TEST_F(Desktop, AMicrophoneThatHangsTakesOneThread) {
    const std::string folder = host::folder(host::Folder::kTemporary);
    std::ofstream(folder + "/null.conf") << "pcm.default { type null }";
    setenv("ALSA_CONFIG_PATH", (folder + "/null.conf").c_str(), 1);
    hasCardThatHangs = true;
    EXPECT_TRUE(runUntil([] { return host::audioInputs() == Lines{"Default", "Card"}; }));
    // Counted after the card has been listed, so the threads that the listing needs are already
    // included.
    const size_t before = countThreads();
    for (int i = 0; i < 4; ++i) EXPECT_FALSE(host::openAudioInput({"Card", 0}, 8000));
    // Four attempts to open the same hanging card may cost one further thread together, not one
    // each.
    EXPECT_LE(countThreads(), before + 1);
    // First the flag, then the notice: a waiter that is woken while the flag is still true goes
    // back to sleep.
    hasCardThatHangs = false;
    hasCardThatHangs.notify_all();
    EXPECT_TRUE(runUntil([] { return host::audioInputs() == Lines{"Default"}; }));
}

TEST_F(Desktop, DevicesThatTakeTheirTimeAreFoundInTheEndAndHoldUpNobodyAgain) {
    struct Device {
        std::string name;
    };
    // Static, because the search is never deleted and may still run `find` when the test is over.
    static std::atomic<bool> isSlow = true;
    auto find = [] {
        isSlow.wait(true);
        return std::vector<Device>{{"Desk"}};
    };
    auto& search = *new host::DeviceSearch<Device>(find, std::chrono::seconds(1));
    // No answer yet, which is different from an answer with an empty list.
    EXPECT_FALSE(search.ask(true));
    auto answer = [] {
        isSlow = false;
        isSlow.notify_all();
    };
    answer();
    EXPECT_TRUE(runUntil([&] { return search.ask().has_value(); }));
    // With no pause and after three seconds, the device is slow once more. The known answer has to
    // come at once in both cases.
    for (const int pauseMs : {0, 3000}) {  // after which it has stopped looking
        std::this_thread::sleep_for(std::chrono::milliseconds(pauseMs));
        isSlow = true;
        const uint64_t start = host::microseconds();
        for (int i = 0; i < 100; ++i) EXPECT_TRUE(search.ask());
        // A hundred questions together take less than the one second given to the search, so not
        // even one of them has waited that long.
        EXPECT_LT(host::microseconds() - start, 900'000u);
        answer();
    }
}

TEST_F(Desktop, ADeviceThatIsPluggedInIsThereWhenTheUserTriesAgain) {
    struct Device {
        std::string name;
    };
    static std::atomic<bool> isPlugged = false;
    auto find = [] {
        if (isPlugged) std::this_thread::sleep_for(std::chrono::milliseconds(200));  // it wakes
        return std::vector<Device>(isPlugged ? 1 : 0);
    };
    auto& search = *new host::DeviceSearch<Device>(find, std::chrono::seconds(5));
    // An answer is there, and it says that there are no devices.
    EXPECT_EQ(search.ask(true)->size(), 0u);
    std::this_thread::sleep_for(std::chrono::seconds(3));  // meanwhile it has stopped looking
    isPlugged = true;
    // The old answer was empty, so this call has to wait the 200 ms for a new search instead of
    // repeating it.
    EXPECT_EQ(search.ask()->size(), 1u);
}

TEST_F(Desktop, AfterARestartOfTheSoundServerItsDevicesAreOpenedAnew) {
    const std::string folder = host::folder(host::Folder::kTemporary);
    std::ofstream(folder + "/null.conf") << "pcm.default { type null }";
    setenv("ALSA_CONFIG_PATH", (folder + "/null.conf").c_str(), 1);
    std::atomic<int> frames = 0;
    // Set before the device is opened, so that its very first write fails.
    lostItsServer = true;
    host::AudioOutput* output = host::openAudioOutput(44100, 2, 16, pullSilence, &frames);
    // The flag falls when the failing device is closed, so this waits for the output to give it
    // up.
    EXPECT_TRUE(runUntil([] { return !lostItsServer; }));
    const int before = framesPlayed;
    // Frames reach the library again, so a new device has taken the place of the old one.
    EXPECT_TRUE(runUntil([&] { return framesPlayed > before; }));
    host::closeAudioOutput(output);

    ASSERT_EQ(host::audioInputs(), Lines{"Default"});
    host::AudioInput* input = host::openAudioInput({"Default", 0}, 8000);
    ASSERT_TRUE(input);
    lostItsServer = true;
    int16_t samples[80];
    // -1 tells the caller that the microphone is lost, whereas a pause in the sound gives no
    // error.
    EXPECT_TRUE(runUntil([&] { return host::readAudioInput(input, samples, 80, 10) == -1; }));
    host::closeAudioInput(input);
    // The device was closed for good, which is what clears the flag.
    EXPECT_FALSE(lostItsServer);
}

TEST_F(Desktop, WithoutFurtherThreadsThereIsNoSound) {
    std::atomic<int> frames = 0;
    // Threads cannot be started while this exists. Both calls then have to return null instead of
    // ending the program.
    const NoMoreThreads none;
    EXPECT_FALSE(host::openAudioOutput(44100, 2, 16, pullSilence, &frames));
    EXPECT_FALSE(host::openAudioInput({"Default", 0}, 8000));
}

// Makes its data when somebody asks for it. The text repeats the type asked for, so a test sees
// which request has arrived, and the losses are counted to show that each is told once.
struct Promise : host::ClipboardSource {
    int losses = 0;
    std::string provide(const std::string& type) override { return "<" + type + ">"; }
    void lost() override { ++losses; }
};

TEST_F(Desktop, ClipboardIsSharedWithOtherPrograms) {
    Promise promise;
    std::string data;
    host::offerClipboard({"text/plain", "ZMVR"}, &promise);
    act("test \"$(xclip -selection clipboard -o)\" = '<text/plain>'");
    act("test \"$(xclip -selection clipboard -o -t ZMVR)\" = '<ZMVR>'");
    EXPECT_EQ(promise.losses, 0);

    const std::string file = host::folder(host::Folder::kTemporary) + "/text", id = file + ".id";
    std::ofstream(file) << "d\u00E9j\u00E0";
    // With -quiet xclip stays in the foreground of its shell, so the id written down is that of
    // the process that serves the clipboard and can be stopped below.
    act("xclip -quiet -selection clipboard -i " + file + " >/dev/null 2>&1 & echo $! >" + id);
    EXPECT_TRUE(runUntil([&] { return promise.losses == 1; }));
    EXPECT_EQ(host::clipboardTypes(), Lines{"text/plain"});
    EXPECT_TRUE(host::readClipboard("text/plain", &data));
    EXPECT_EQ(data, "d\u00E9j\u00E0");

    // The other program takes its time: nothing may reach this one while it waits in its own call.
    int fired = 0;
    host::Timer* timer = host::startTimer(
        0, 1, [](void* count) { ++*static_cast<int*>(count); }, &fired);
    // A stopped owner does not answer, so reading the clipboard has to wait for it.
    act("kill -STOP $(cat " + id + ")");
    // The keys come while the program waits inside its call. Then the owner is let go, which lets
    // the call finish.
    std::thread user([&] {
        EXPECT_EQ(system(("sleep 0.3; xdotool key a b; sleep 0.1; kill -CONT $(cat " + id + ")").c_str()), 0);
    });
    // Set back right before the call, so that ticks from the time before it do not count.
    fired = 0;
    EXPECT_TRUE(host::readClipboard("text/plain", &data));
    EXPECT_EQ(fired, 0);
    EXPECT_EQ(sketch.heard, Lines{});
    user.join();
    // The keys were kept and are told after the call, complete and in order: two presses and two
    // releases.
    EXPECT_TRUE(runUntil([&] { return sketch.heard.size() == 4; }));
    EXPECT_EQ(sketch.heard, (Lines{"down 00 0000 a", "up 00 0000 a", "down 0B 0000 b", "up 0B 0000 b"}));
    EXPECT_GT(fired, 0);
    host::stopTimer(timer);

    // Offering no types empties the clipboard, also where another program has owned it until now.
    host::offerClipboard({}, nullptr);
    EXPECT_EQ(host::clipboardTypes(), Lines{});
}

TEST_F(Desktop, NumbersKeepTheirPointAndTheUserMayCloseInAnEvent) {
    // The toolkit takes over the user's locale when it starts. In some of them numbers are written
    // with a comma, so this category has to stay at "C".
    EXPECT_STREQ(setlocale(LC_NUMERIC, nullptr), "C");
    GList* frames = gtk_window_list_toplevels();
    // Asks the windows to close as their close button would. The sketch hears of it and has no
    // window afterwards.
    for (GList* frame = frames; frame; frame = frame->next)
        if (gtk_widget_get_visible(GTK_WIDGET(frame->data))) gtk_window_close(GTK_WINDOW(frame->data));
    g_list_free(frames);
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("close"); }));
    EXPECT_EQ(sketch.window, nullptr);
}

}  // namespace
