#include <gdk/gdkx.h>
#include <cassert>

#include <algorithm>
#include <utility>

#include "memory/script_thread.h"
#include "platform/desktop/gtk_window.h"

namespace host {
namespace {

// How long a size must stand to be the last, and how long the desktop has to grant one that the player asked
// for.
constexpr double kSizeSettlesMs = 150, kSizeGrantedMs = 400;
constexpr int kLooksForFullScreen = 20;  // then the desktop counts as one without it

// False for a bare display, as kiosks have it, which leaves places and sizes to the programs.
bool canFillScreen(GtkWidget* frame) {
    GdkScreen* screen = gtk_widget_get_screen(frame);
    return !GDK_IS_X11_SCREEN(screen) ||
           gdk_x11_screen_supports_net_wm_hint(screen,
                                               gdk_atom_intern_static_string("_NET_WM_STATE_FULLSCREEN"));
}

bool fillsScreen(Window* window) {  // for the desktop
    GdkWindow* const frame = gtk_widget_get_window(window->frame);
    return frame && (gdk_window_get_state(frame) & GDK_WINDOW_STATE_FULLSCREEN);
}

bool hasPicture(Window* window, int w, int h) {
    return Box{0, 0, w, h} == window->picture.view() &&
           window->picture.density() == gtk_widget_get_scale_factor(window->view);
}

// On its way into full screen, or out of it, a window has sizes that nobody wants.
bool isOnItsWay(Window* window) {
    FullScreen& full = window->fullScreen;
    const bool isThere = canFillScreen(window->frame)
                             ? fillsScreen(window) == full.isOn
                             : hasPicture(window, gtk_widget_get_allocated_width(window->view),
                                          gtk_widget_get_allocated_height(window->view));
    if (isThere) full.looks = 0;
    return full.looks > 0 && --full.looks > 0;
}

void lookAtSize(void* data) {
    Window* window = static_cast<Window*>(data);
    if (isOnItsWay(window)) return;
    Visit visit(window);
    const int density = gtk_widget_get_scale_factor(window->view), largest = ViewPicture::kMaxSide / density;
    const int w = std::min(gtk_widget_get_allocated_width(window->view), largest);
    const int h = std::min(gtk_widget_get_allocated_height(window->view), largest);
    const bool changed = !hasPicture(window, w, h);
    if (!changed) {
        stopTimer(std::exchange(window->size.lookTimer, nullptr));
        if (!std::exchange(window->size.isPassing, false)) return findMouse(window);
    }
    window->size.isPassing = changed;
    window->picture.resize(w, h, density);
    gtk_widget_queue_draw(window->view);
    if (visit.events()) visit.events()->resized(w, h, changed);
    if (!changed && visit.events()) findMouse(window);
}

void viewAllocated(GtkWidget*, GdkRectangle* size, gpointer data) {
    Window* window = static_cast<Window*>(data);
    if (hasPicture(window, size->width, size->height)) return;
    if (!window->size.lookTimer)
        window->size.lookTimer = startTimer(0, kSizeSettlesMs, lookAtSize, window);
    else if (window->size.isPassing)
        delayTimer(window->size.lookTimer, 0);
}

// The window has come to another screen, or the user has set this one.
void scaleChanged(GtkWidget* view, GParamSpec*, gpointer data) {
    GdkRectangle size;
    gtk_widget_get_allocation(view, &size);
    viewAllocated(view, &size, data);
}

int barHeight(Window* window) {
    int height = 0;
    if (gtk_widget_get_visible(window->bar)) gtk_widget_get_preferred_height(window->bar, nullptr, &height);
    return height;
}

// The player's size holds from now on; what the desktop makes of it is looked at a little later.
void expectSize(Window* window, int w, int h) {
    window->picture.resize(w, h, window->picture.density());
    gtk_widget_queue_draw(window->view);
    window->size.isPassing = false;
    stopTimer(window->size.lookTimer);
    window->size.lookTimer = startTimer(kSizeGrantedMs, kSizeSettlesMs, lookAtSize, window);
}

void limitSize(Window* window) {
    const ViewSize& size = window->size;
    if (!size.isApplied || !size.largest.w) return;
    const int bar = barHeight(window);
    GdkGeometry limits = {};
    limits.min_width = size.smallest.w;
    limits.min_height = size.smallest.h + bar;
    limits.max_width = size.largest.w;
    limits.max_height = size.largest.h + bar;
    gtk_window_set_geometry_hints(GTK_WINDOW(window->frame), nullptr, &limits,
                                  GdkWindowHints(GDK_HINT_MIN_SIZE | GDK_HINT_MAX_SIZE));
}

GdkMonitor* monitorOf(Window* window) {
    GdkDisplay* const display = gdk_display_get_default();
    GdkWindow* const frame = window ? gtk_widget_get_window(window->frame) : nullptr;
    GdkMonitor* const monitor =
        frame ? gdk_display_get_monitor_at_window(display, frame) : gdk_display_get_primary_monitor(display);
    return monitor ? monitor : gdk_display_get_monitor(display, 0);
}

void coverScreen(Window* window) {
    const Box screen = screenBox(window);
    gtk_window_move(GTK_WINDOW(window->frame), screen.x, screen.y);
    requestSize(window, screen.w, screen.h);
}

// A screen was turned, enlarged or switched on.
void screensChanged(GdkScreen*, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    if (window->fullScreen.isOn && !canFillScreen(window->frame)) coverScreen(window);
}

// The desktop has begun or ended full screen. While the window is on its way, that may be the answer to an
// earlier wish of the player's.
gboolean frameStateChanged(GtkWidget*, GdkEventWindowState* event, gpointer data) {
    if (!(event->changed_mask & GDK_WINDOW_STATE_FULLSCREEN)) return FALSE;
    Window* const window = static_cast<Window*>(data);
    Visit visit(window);
    FullScreen& full = window->fullScreen;
    const bool isFull = event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN;
    if (isFull == full.isOn) {
        // Only from now on does GTK add a title bar that it draws itself.
        if (full.looks && !isFull) requestSize(window, full.view.w, full.view.h);
        full.looks = 0;
    } else if (!full.looks) {
        visit.events()->screenFilled(isFull);
    }
    return FALSE;
}

// By the desktop, unless it has done so already; without one that could, by the window itself.
void fillScreen(Window* window, bool isDone) {
    FullScreen& full = window->fullScreen;
    const Box screen = screenBox(window);
    full.view = window->picture.view();
    if (GdkWindow* const shown = gtk_widget_get_window(window->view))
        gdk_window_get_origin(shown, &full.view.x, &full.view.y);
    gtk_window_get_position(GTK_WINDOW(window->frame), &full.frameX, &full.frameY);
    expectMouse(window, full.view, screen);
    expectSize(window, screen.w, screen.h);
    if (!isDone) gtk_window_fullscreen(GTK_WINDOW(window->frame));
    if (!canFillScreen(window->frame)) coverScreen(window);
}

void leaveScreen(Window* window, bool isDone) {
    const FullScreen& full = window->fullScreen;
    expectMouse(window, screenBox(window), full.view);
    hideNotice(window);
    expectSize(window, full.view.w, full.view.h);
    if (isDone) return;
    gtk_window_unfullscreen(GTK_WINDOW(window->frame));
    if (!canFillScreen(window->frame)) gtk_window_move(GTK_WINDOW(window->frame), full.frameX, full.frameY);
    requestSize(window, full.view.w, full.view.h);
}

}  // namespace

void connectSize(Window* window) {
    g_signal_connect(window->view, "size-allocate", G_CALLBACK(viewAllocated), window);
    g_signal_connect(window->view, "notify::scale-factor", G_CALLBACK(scaleChanged), window);
    g_signal_connect_after(window->frame, "window-state-event", G_CALLBACK(frameStateChanged), window);
    g_signal_connect(gtk_widget_get_screen(window->frame), "monitors-changed", G_CALLBACK(screensChanged),
                     window);
}

void requestSize(Window* window, int w, int h) {
    const Box wanted = {0, 0, std::clamp(w, 1, ViewPicture::kMaxSide),
                        std::clamp(h, 1, ViewPicture::kMaxSide)};
    window->size.wanted = wanted;
    if (window->size.isApplied)
        gtk_window_resize(GTK_WINDOW(window->frame), wanted.w, wanted.h + barHeight(window));
}

void applySizes(Window* window) {
    if (std::exchange(window->size.isApplied, true)) return;
    requestSize(window, window->size.wanted.w, window->size.wanted.h);
    limitSize(window);
}

void setViewSize(Window* window, int w, int h) {
    assert(script_thread::isCurrent());
    expectSize(window, w, h);
    requestSize(window, w, h);
}

void setSizeLimits(Window* window, int minW, int minH, int maxW, int maxH) {
    window->size.smallest = {0, 0, minW, minH};
    window->size.largest = {0, 0, maxW, maxH};
    limitSize(window);
}

void setFullScreen(Window* window, bool on) {
    assert(script_thread::isCurrent());
    FullScreen& full = window->fullScreen;
    if (on == full.isOn) return;
    // By the desktop's own doing; it knows the size of before, too.
    const bool isDone = canFillScreen(window->frame) && !full.looks && fillsScreen(window) == on;
    full.isOn = on;
    full.looks = isDone ? 0 : kLooksForFullScreen;
    gtk_widget_set_visible(window->bar, !on);
    if (on)
        fillScreen(window, isDone);
    else
        leaveScreen(window, isDone);
}

Box screenBox(Window* window) {
    GdkMonitor* const monitor = monitorOf(window);
    if (!monitor) return {};
    GdkRectangle area;
    gdk_monitor_get_geometry(monitor, &area);
    return {area.x, area.y, area.width, area.height};
}

ViewRange viewRange(Window* window) {
    // The desktop tells how wide its frames are only once they are there.
    constexpr int kFrameWidth = 12, kFrameHeight = 44;
    GtkRequisition bar = {};
    if (gtk_widget_get_visible(window->bar)) gtk_widget_get_preferred_size(window->bar, &bar, nullptr);
    ViewRange range = {std::max(bar.width, window->size.smallest.w), window->size.smallest.h,
                       ViewPicture::kMaxSide, ViewPicture::kMaxSide};
    if (GdkMonitor* const monitor = monitorOf(window)) {
        const bool hasFrame = canFillScreen(window->frame);
        GdkRectangle area;
        gdk_monitor_get_workarea(monitor, &area);  // without panels
        range.maxWidth = std::max(area.width - (hasFrame ? kFrameWidth : 0), range.minWidth);
        range.maxHeight = std::max(area.height - (hasFrame ? kFrameHeight : 0) - bar.height, range.minHeight);
    }
    return range;
}

}  // namespace host
