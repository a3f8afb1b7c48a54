#include <gdk/gdkx.h>

#include <utility>

#include "platform/desktop/gtk_window.h"

namespace host {
namespace {

// The display's answer, which no other program's hold on the keyboard changes.
bool hasFocus(Window* window) {
    GdkDisplay* const display = gtk_widget_get_display(window->frame);
    GdkWindow* const frame = gtk_widget_get_window(window->frame);
    if (!frame || !GDK_IS_X11_DISPLAY(display)) return false;
    Display* const xDisplay = gdk_x11_display_get_xdisplay(display);
    ::Window focused = None, root = None, parent = None, *children = nullptr;
    int revert = 0;
    unsigned count = 0;
    XGetInputFocus(xDisplay, &focused, &revert);
    if (focused == GDK_WINDOW_XID(frame)) return true;
    if (focused == None || focused == PointerRoot) return false;
    gdk_x11_display_error_trap_push(display);  // the window may be gone
    if (XQueryTree(xDisplay, focused, &root, &parent, &children, &count) && children) XFree(children);
    gdk_x11_display_error_trap_pop_ignored(display);
    return parent == GDK_WINDOW_XID(frame);  // the toolkit keeps a window in it for the keyboard
}

// To a menu, or to the desktop for a key of its own, such as that for the volume.
bool isKeyboardLent(Window* window) {
    if (GTK_IS_MENU_SHELL(gtk_grab_get_current())) return true;
    return window->focus.isActive && !gtk_window_is_active(GTK_WINDOW(window->frame)) && hasFocus(window);
}

void lookForFocus(void* data) {
    Window* window = static_cast<Window*>(data);
    if (isKeyboardLent(window)) return watchKeyboard(window);
    const bool on = gtk_window_is_active(GTK_WINDOW(window->frame));
    // The display may have yet to hear that a menu leaves the keyboard to the window. Its answer is there
    // when the timer looks again.
    if (std::exchange(window->focus.wasLent, false) && !on)
        return gdk_display_sync(gtk_widget_get_display(window->frame));
    stopTimer(std::exchange(window->focus.lookTimer, nullptr));
    Visit visit(window);
    if (on)
        askForHeldKeys(window->frame);
    else
        finishWord(window, gtk_get_current_event_time());
    const bool isNews = std::exchange(window->focus.isActive, on) != on;
    turnMethodToField(window);
    if (isNews && visit.events()) visit.events()->activated(on);
    if (on) tellMissedReleases(window);
}

void activeChanged(GObject*, GParamSpec*, gpointer data) {
    lookForFocus(data);
}

}  // namespace

void connectFocus(Window* window) {
    g_signal_connect(window->frame, "notify::is-active", G_CALLBACK(activeChanged), window);
}

void watchKeyboard(Window* window) {
    if (!window->focus.lookTimer) window->focus.lookTimer = startTimer(50, 50, lookForFocus, window);
    window->focus.wasLent = true;
    turnMethodToField(window);
}

bool isActive(Window* window) {
    return window->focus.isActive;
}

}  // namespace host
