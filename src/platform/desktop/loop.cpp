#include "platform/host/loop.h"

#include <X11/Xlib.h>
#include <fcntl.h>
#include <gdk/gdkwayland.h>
#include <gtk/gtk.h>
#include <locale.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>
#include <wayland-client-core.h>
#include <cassert>

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "memory/script_thread.h"
#include "platform/desktop/event_queue.h"
#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"
#include "platform/host/print.h"

namespace host {

// GLib makes, counts and frees the whole record.
struct Timer {
    GSource source;
    double due, period;  // in microseconds of GLib's clock
    double regularDue;   // without a rest
    void (*fire)(void*);
    void* arg;
};

struct Watch {
    // What has to wait is not looked at: the loop would find it ready again and again.
    void listen(bool on) {
        for (void* each : listening) g_source_remove_unix_fd(source, each);
        listening.clear();
        if (!on) return;
        for (const int descriptor : descriptors)
            listening.push_back(g_source_add_unix_fd(source, descriptor, G_IO_IN));
    }

    std::vector<int> descriptors;
    void (*ready)(void*);
    void* arg;
    GSource* source = nullptr;
    std::vector<void*> listening = {};  // GLib's names for them
};

namespace {

std::vector<Timer*> timers;
std::vector<Watch*> watches;
bool quiet = false, quitAsked = false;

void (*lossAct)(void*) = nullptr;
void* lossArgument = nullptr;
XIOErrorHandler toolkitsLossHandler = nullptr;  // ends the program

void saveAll() {
    if (lossAct) lossAct(lossArgument);
    quitAsked = true;  // nobody would see a dialog
    const QuietLoop quiet;
    finishPrinting();
}

// Inside whatever call of Xlib's has met the broken connection.
int onDisplayLost(Display* display) {
    saveAll();
    return toolkitsLossHandler(display);
}

// On Wayland the toolkit ends the program as soon as its event source meets the broken connection. This one
// comes before it.
bool isWaylandLost() {
    wl_display* const display = gdk_wayland_display_get_wl_display(gdk_display_get_default());
    pollfd connection = {wl_display_get_fd(display), 0, 0};
    return poll(&connection, 1, 0) > 0 && connection.revents & (POLLHUP | POLLERR);
}

void watchWayland() {
    static GSourceFuncs functions = {[](GSource*, gint* timeout) -> gboolean {
                                         *timeout = -1;
                                         return isWaylandLost();
                                     },
                                     [](GSource*) -> gboolean { return isWaylandLost(); },
                                     [](GSource*, GSourceFunc, gpointer) -> gboolean {
                                         saveAll();
                                         _exit(1);
                                     },
                                     nullptr,
                                     nullptr,
                                     nullptr};
    GSource* const watch = g_source_new(&functions, sizeof(GSource));
    g_source_set_priority(watch, G_PRIORITY_HIGH);
    g_source_attach(watch, nullptr);
    g_source_unref(watch);
}

void setDue(Timer* timer, double due) {
    timer->due = due;
    if (!quiet) g_source_set_ready_time(&timer->source, gint64(due));
}

void schedule(Timer* timer, double due) {
    timer->regularDue = due;
    setDue(timer, due);
}

// GLib does not dispatch a source again while it is being dispatched, whatever loop runs inside.
gboolean fireTimer(GSource* source, GSourceFunc, gpointer) {
    Timer* timer = reinterpret_cast<Timer*>(source);
    const double now = double(g_get_monotonic_time());
    schedule(timer, timer->due + timer->period > now ? timer->due + timer->period : now + timer->period);
    timer->fire(timer->arg);
    // A movie that is slower than its frame rate must leave the desktop's own work a gap.
    const double next = double(g_get_monotonic_time()) + 1000;
    if (!g_source_is_destroyed(source) && timer->due < next) schedule(timer, next);
    return G_SOURCE_CONTINUE;
}

GSourceFuncs timerFunctions = {nullptr, nullptr, fireTimer, nullptr, nullptr, nullptr};

gboolean tellReady(gpointer data) {
    const Watch* const watch = static_cast<Watch*>(data);
    watch->ready(watch->arg);  // may stop the watch
    return G_SOURCE_CONTINUE;
}

GSourceFuncs watchFunctions = {
    nullptr, nullptr, [](GSource*, GSourceFunc callback, gpointer watch) { return callback(watch); },
    nullptr, nullptr, nullptr};

// While a dialog is open the toolkit drops what asks to close the window behind it.
void handleEvent(GdkEvent* event) {
    if (isAnswerTooEarly(event)) return;
    noteKey(event);
    const bool isForDialog = event->type == GDK_DELETE && gtk_grab_get_current();
    const auto behind = std::ranges::find_if(openWindows(), [&](const Window* window) {
        return isForDialog && window->frame == gtk_get_event_widget(event);
    });
    if (behind == openWindows().end()) return gtk_main_do_event(event);
    Visit visit(*behind);
    if (visit.events()) visit.events()->closeRequested();
}

// Where a job has closed the outputs, the display's connection would get their numbers, and what is written
// there would break it.
void openClosedOutputs() {
    int opened;
    do {
        opened = open("/dev/null", O_RDWR);
    } while (opened >= 0 && opened <= STDERR_FILENO);
    close(opened);
}

}  // namespace

bool start(int& argc, char** argv) {
    assert(script_thread::isCurrent());
    openClosedOutputs();
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);  // a file at its limit does not grow, and that is all
    // Wayland keeps the places of windows, the keys that are held and the screen's size from programs.
    if (!gdk_display_get_default()) gdk_set_allowed_backends("x11,*");
    const bool started = gtk_init_check(&argc, &argv);
    if (started) event_queue::start(handleEvent);
    setlocale(LC_NUMERIC, "C");  // GTK has switched to the user's language, which may write "0,5"
    return started;
}

void run() {
    assert(script_thread::isCurrent());
    // The first picture comes first: reading the desktop's icons takes longer than a small movie.
    constexpr guint kIconAfterMs = 300;
    auto showIcon = [](gpointer) -> gboolean {
        constexpr char kIcon[] = "zindo-player";  // as it is installed
        gtk_window_set_default_icon_name(kIcon);  // for windows to come only
        GList* const shown = gtk_window_list_toplevels();
        for (GList* window = shown; window; window = window->next)
            gtk_window_set_icon_name(GTK_WINDOW(window->data), kIcon);
        g_list_free(shown);
        return G_SOURCE_REMOVE;
    };
    g_timeout_add(kIconAfterMs, showIcon, nullptr);
    if (!quitAsked) gtk_main();
    quitAsked = false;
}

bool isQuitting() {
    return quitAsked;
}

void quit() {
    assert(script_thread::isCurrent());
    quitAsked = true;
    cancelDialogs();
    if (gtk_main_level() > 0) gtk_main_quit();
}

void whenDisplayIsLost(void (*act)(void*), void* arg) {
    lossAct = act;
    lossArgument = arg;
    static bool isWatched = false;
    if (std::exchange(isWatched, true)) return;
    if (GDK_IS_WAYLAND_DISPLAY(gdk_display_get_default())) return watchWayland();
    toolkitsLossHandler = XSetIOErrorHandler(onDisplayLost);
}

void handleEvents(int ms) {
    bool over = false;
    const guint end = g_timeout_add(
        guint(std::max(ms, 0)),
        [](gpointer flag) -> gboolean {
            *static_cast<bool*>(flag) = true;
            return G_SOURCE_CONTINUE;
        },
        &over);
    while (!over) g_main_context_iteration(nullptr, TRUE);
    g_source_remove(end);
}

Timer* startTimer(double firstMs, double periodMs, void (*fire)(void*), void* arg) {
    assert(script_thread::isCurrent());
    Timer* timer = reinterpret_cast<Timer*>(g_source_new(&timerFunctions, sizeof(Timer)));
    timer->period = std::max(periodMs, 1.0) * 1000;
    timer->fire = fire;
    timer->arg = arg;
    timers.push_back(timer);
    // Behind input, level with repainting: neither can starve the other.
    g_source_set_priority(&timer->source, GDK_PRIORITY_REDRAW);
    delayTimer(timer, firstMs);
    g_source_attach(&timer->source, nullptr);
    return timer;
}

void delayTimer(Timer* timer, double ms) {
    assert(script_thread::isCurrent());
    schedule(timer, double(g_get_monotonic_time()) + std::max(ms, 0.0) * 1000);
}

void restTimer(Timer* timer, double untilMs) {
    assert(script_thread::isCurrent());
    setDue(timer, std::max(timer->regularDue, std::ceil(untilMs * 1000)));
}

void stopTimer(Timer* timer) {
    assert(script_thread::isCurrent());
    if (!timer) return;
    std::erase(timers, timer);
    g_source_destroy(&timer->source);
    g_source_unref(&timer->source);
}

Watch* startWatch(const std::vector<int>& descriptors, void (*ready)(void*), void* arg) {
    assert(script_thread::isCurrent());
    Watch* const watch = new Watch{descriptors, ready, arg};
    watch->source = g_source_new(&watchFunctions, sizeof(GSource));
    g_source_set_callback(watch->source, tellReady, watch, nullptr);
    watch->listen(!quiet);
    watches.push_back(watch);
    g_source_attach(watch->source, nullptr);
    return watch;
}

void stopWatch(Watch* watch) {
    assert(script_thread::isCurrent());
    if (!watch) return;
    std::erase(watches, watch);
    g_source_destroy(watch->source);
    g_source_unref(watch->source);
    delete watch;
}

static void setQuiet(bool on) {
    if (std::exchange(quiet, on) == on) return;
    event_queue::keepUsersEvents(on);
    for (Watch* watch : watches) watch->listen(!on);
    for (Timer* timer : timers) g_source_set_ready_time(&timer->source, on ? -1 : gint64(timer->due));
}

QuietLoop::QuietLoop(bool isQuiet) : before_(quiet) {
    setQuiet(isQuiet);
}

QuietLoop::~QuietLoop() {
    setQuiet(before_);
}

}  // namespace host
