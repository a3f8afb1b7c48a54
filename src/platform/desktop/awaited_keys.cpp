#include "platform/desktop/awaited_keys.h"

#include "platform/desktop/gtk_window.h"
#include "platform/host/input_method.h"

// A question goes to the method first, and comes back behind the keys: it is a key that no keyboard has, and
// has come up.

namespace host {
namespace {

bool isQuestionOut = false;
guint32 awaitedUntil = 0;

}  // namespace

GdkEvent* makeKeyOfNoKeyboard(Window* window, GdkEventType type) {
    GdkEvent* const event = gdk_event_new(type);
    event->key.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(window->frame)));
    event->key.keyval = GDK_KEY_VoidSymbol;
    GdkSeat* const seat = gdk_display_get_default_seat(gtk_widget_get_display(window->frame));
    gdk_event_set_device(event, gdk_seat_get_keyboard(seat));
    return event;
}

void awaitKeys(Window* window, guint32 until) {
    constexpr gint64 kPatience = 300'000;  // microseconds; one that hangs is no reason to lose the click
    if (isQuestionOut || gtk_grab_get_current() || !hasInputMethod()) return;
    isQuestionOut = true;
    awaitedUntil = until;
    GdkEvent* const question = makeKeyOfNoKeyboard(window, GDK_KEY_RELEASE);
    question->key.time = awaitedUntil;
    gtk_main_do_event(question);
    gdk_event_free(question);
    if (!isQuestionOut) return;
    const QuietLoop quiet;
    const gint64 end = g_get_monotonic_time() + kPatience;
    while (isQuestionOut && g_get_monotonic_time() < end)
        if (!g_main_context_iteration(nullptr, FALSE)) g_usleep(200);
    isQuestionOut = false;
}

bool isAwaitedKey(const GdkEvent* event) {
    return isQuestionOut && (event->type == GDK_KEY_PRESS || event->type == GDK_KEY_RELEASE) &&
           (awaitedUntil == GDK_CURRENT_TIME || int32_t(event->key.time - awaitedUntil) <= 0);
}

void endAwaiting() {
    isQuestionOut = false;
}

}  // namespace host
