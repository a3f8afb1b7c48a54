#include <gdk/gdkx.h>
#include <gio/gio.h>

#include <utility>
#include <vector>

#include "platform/host/loop.h"
#include "platform/host/system.h"

// Desktops darken and lock the screen by themselves, and hold back while a program asks them to. A bare X
// server has its own clock, which counts from the last touch of the user.

namespace host {
namespace {

constexpr char kProgram[] = "zindo-player", kReason[] = "A movie fills the screen";

struct Desktop {
    const char *name, *path, *hold, *release;
    GVariant* (*request)();
};
constexpr Desktop kDesktops[] = {
    {"org.gnome.SessionManager", "/org/gnome/SessionManager", "Inhibit", "Uninhibit",
     [] {
         constexpr guint32 kBeingIdle = 8, kNoWindow = 0;
         return g_variant_new("(susu)", kProgram, kNoWindow, kReason, kBeingIdle);
     }},
    {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "Inhibit", "UnInhibit",
     [] { return g_variant_new("(ss)", kProgram, kReason); }},
};

struct Hold {
    const Desktop* desktop;
    guint32 cookie;
};

int wishes = 0;
std::vector<Hold> holds;
GDBusConnection* bus = nullptr;
Timer* touches = nullptr;

void call(const Desktop& desktop, const char* method, GVariant* arguments, GAsyncReadyCallback done) {
    g_dbus_connection_call(bus, desktop.name, desktop.path, desktop.name, method, arguments, nullptr,
                           G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, done,
                           const_cast<Desktop*>(&desktop));
}

void release(Hold hold) {
    call(*hold.desktop, hold.desktop->release, g_variant_new("(u)", hold.cookie), nullptr);
}

// The film may be over by now.
void held(GObject*, GAsyncResult* result, gpointer desktop) {
    g_autoptr(GVariant) answer = g_dbus_connection_call_finish(bus, result, nullptr);
    if (!answer || !g_variant_is_of_type(answer, G_VARIANT_TYPE("(u)"))) return;
    Hold hold{static_cast<const Desktop*>(desktop), 0};
    g_variant_get(answer, "(u)", &hold.cookie);
    wishes ? holds.push_back(hold) : release(hold);
}

void askDesktops() {
    if (!bus || !wishes) return;
    for (const Desktop& desktop : kDesktops) call(desktop, desktop.hold, desktop.request(), held);
}

// Looking for a bus takes long where there is none, and then there will be none later.
void findBus() {
    static bool isAsked = false;
    if (std::exchange(isAsked, true)) return askDesktops();
    const auto found = [](GObject*, GAsyncResult* result, gpointer) {
        bus = g_bus_get_finish(result, nullptr);
        if (bus) g_dbus_connection_set_exit_on_close(bus, FALSE);
        askDesktops();
    };
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, found, nullptr);
}

void touch(void*) {
    GdkDisplay* const display = gdk_display_get_default();
    if (!GDK_IS_X11_DISPLAY(display)) return;
    XResetScreenSaver(gdk_x11_display_get_xdisplay(display));
    gdk_display_flush(display);
}

}  // namespace

AwakeScreen::AwakeScreen() {
    constexpr double kTouchPeriodMs = 30000;
    if (wishes++) return;
    touches = startTimer(0, kTouchPeriodMs, touch, nullptr);
    findBus();
}

AwakeScreen::~AwakeScreen() {
    if (--wishes) return;
    stopTimer(std::exchange(touches, nullptr));
    for (const Hold& hold : std::exchange(holds, {})) release(hold);
}

}  // namespace host
