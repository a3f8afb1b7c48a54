#include <gdk/gdkx.h>

#include <algorithm>
#include <bitset>

#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"

// A movie chooses the moment of its questions: while its user plays with Return, or clicks where "Save" will
// appear. So a question takes neither keys nor clicks until it has been seen, and no key that was down
// before. Whoever goes on pressing has not looked: each hasty answer starts the time anew.

namespace host {
namespace {

constexpr double kTimeToSeeMs = 600;
// A long time between two looks counts for little: nothing was painted meanwhile, and what was pressed is
// heard before the next look.
constexpr double kLookMs = 50, kLongestLookMs = 100;

GtkWidget* question = nullptr;  // that was looked at last
bool isAside = false;           // the keyboard is with a list of its own, or on its way back
double seenMs = 0;
gint64 lastLook = 0;                 // microseconds
std::bitset<kKeyCodes> heldTooLong;  // keys by Linux event code
Timer* lookTimer = nullptr;          // runs while a movie asks

bool hasManager(GtkWidget* window) {
    GdkScreen* const screen = gtk_widget_get_screen(window);
    return !GDK_IS_X11_SCREEN(screen) ||
           gdk_x11_screen_supports_net_wm_hint(screen, gdk_atom_intern_static_string("_NET_ACTIVE_WINDOW"));
}

GtkWidget* frontWindow() {
    GtkWidget* const grabbing = gtk_grab_get_current();
    GtkWidget* const window = grabbing ? gtk_widget_get_toplevel(grabbing) : nullptr;
    return GTK_IS_WINDOW(window) ? window : nullptr;
}

bool isList(GtkWidget* window) {
    return window && gtk_window_get_window_type(GTK_WINDOW(window)) == GTK_WINDOW_POPUP;
}

// What the user must answer now.
GtkWidget* innermost() {
    GtkWidget* const window = frontWindow();
    return isList(window) ? question : window;
}

// Whoever opens a dialog out of a question that he has seen expects it, and knows the question when he comes
// back. Only what such a dialog asks itself, as whether to replace a file, comes unexpected.
constexpr char kKnownWindow[] = "zindo-is-known";

bool isKnown(GtkWidget* window) {
    return g_object_get_data(G_OBJECT(window), kKnownWindow);
}

void setKnown(GtkWidget* window, bool known) {
    g_object_set_data(G_OBJECT(window), kKnownWindow, GINT_TO_POINTER(known));
}

void turnTo(GtkWidget* window) {
    if (question) {
        const bool isOpener = gtk_window_get_transient_for(GTK_WINDOW(window)) == GTK_WINDOW(question);
        const bool isSeen = seenMs >= kTimeToSeeMs;
        setKnown(question, isOpener && isSeen);
        if (isOpener) setKnown(window, isSeen && !GTK_IS_MESSAGE_DIALOG(window));
    }
    g_set_weak_pointer(&question, window);
}

void look(void*) {
    const gint64 now = g_get_monotonic_time();
    const double passedMs = double(now - std::exchange(lastLook, now)) / 1000;
    GtkWidget* const window = innermost();
    if (!window) return;
    const bool isActive = gtk_window_is_active(GTK_WINDOW(window)) || !hasManager(window);
    const bool isNew = window != question;
    if (isNew) turnTo(window);
    const bool isExpected = isNew && isKnown(window);
    isAside = isList(frontWindow()) || isExpected || (isAside && !isActive);
    if (!isNew && (isActive || isAside)) {
        seenMs += std::min(passedMs, kLongestLookMs);
        return;
    }
    seenMs = isExpected ? kTimeToSeeMs : 0;
    askForHeldKeys(window);
    heldTooLong = keysDown();
}

}  // namespace

void watchQuestions(bool on) {
    if (on == (lookTimer != nullptr)) return;
    g_clear_weak_pointer(&question);
    isAside = false;
    seenMs = 0;
    stopTimer(std::exchange(lookTimer, nullptr));
    if (on) lookTimer = startTimer(0, kLookMs, look, nullptr);
}

bool isAnswerTooEarly(const GdkEvent* event) {
    if (!lookTimer) return false;
    if (innermost() != question) {  // input comes before timers
        const std::bitset<kKeyCodes> held = keysDown();
        look(nullptr);
        heldTooLong &= held;  // without the key of this event
    }
    const bool isSeen = question && question == innermost() && seenMs >= kTimeToSeeMs;
    const auto isHasty = [isSeen] {
        if (!isSeen) seenMs = 0;
        return !isSeen;
    };
    switch (event->type) {
        case GDK_KEY_PRESS:
        case GDK_KEY_RELEASE: {
            const unsigned code = event->key.hardware_keycode - 8u;
            if (code >= heldTooLong.size()) return isHasty();
            if (event->type == GDK_KEY_RELEASE) {
                heldTooLong.reset(code);
                return false;
            }
            if (isHasty()) heldTooLong.set(code);
            return heldTooLong[code];
        }
        case GDK_BUTTON_PRESS:
        case GDK_2BUTTON_PRESS:
        case GDK_3BUTTON_PRESS:
        case GDK_TOUCH_BEGIN:
        case GDK_SCROLL:
            return isHasty();
        default:
            return false;
    }
}

}  // namespace host
