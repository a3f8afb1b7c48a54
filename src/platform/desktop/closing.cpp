#include "platform/host/closing.h"

#include <gdk/gdkx.h>

#include <algorithm>
#include <cassert>

#include "memory/script_thread.h"
#include "platform/desktop/event_queue.h"
#include "platform/desktop/gtk_window.h"

namespace host {

// `keys`: as they are down before the event.
static bool asksToClose(GdkEvent* event, Window* window, bool keysClose, KeysAhead& keys) {
    const bool isKey = event->type == GDK_KEY_PRESS || event->type == GDK_KEY_RELEASE;
    const std::string command = isKey ? keys.follow(event->key) : "";
    GtkWidget* const widget = gtk_get_event_widget(event);
    if (!widget || gtk_widget_get_toplevel(widget) != window->frame) return false;
    return event->type == GDK_DELETE || (keysClose && (command == "Ctrl+W" || command == "Ctrl+Q"));
}

// Without a compositor, what has lain over a window stays in it until it is painted anew, as a dialog does
// that the movie has waited for. The toolkit paints in the event loop only.
static void paintExposed() {
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    for (const Window* window : openWindows())
        if (GdkWindow* const frame = gtk_widget_get_window(window->frame); frame && GDK_IS_X11_WINDOW(frame))
            gdk_window_process_updates(frame, TRUE);
    G_GNUC_END_IGNORE_DEPRECATIONS
    gdk_display_flush(gdk_display_get_default());
}

bool isCloseAsked() {
    assert(script_thread::isCurrent());
    constexpr gint64 kBetweenLooks = 250000;  // microseconds
    static gint64 lastLook = 0;
    static uint64_t askedWork = 0;  // in which the last look has found it; that stays so until the work ends
    const gint64 now = g_get_monotonic_time();
    const WorkingWindow* const working = WorkingWindow::innermost_;
    if (!working || std::ranges::count(openWindows(), working->window_) == 0) return false;
    if (askedWork != working->number_ && now - lastLook >= kBetweenLooks) {
        lastLook = now;
        KeysAhead keys(*working->window_);
        for (const event_queue::Queued& queued : event_queue::waiting())
            if (asksToClose(queued.get(), working->window_, working->keysClose_, keys))
                askedWork = working->number_;
        paintExposed();
    }
    return askedWork == working->number_ && !WorkingWindow::mustFinish();
}

}  // namespace host
