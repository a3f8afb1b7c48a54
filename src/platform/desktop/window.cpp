#include "platform/host/window.h"

#include <gdk/gdkx.h>
#include <cassert>

#include <algorithm>
#include <climits>
#include <cmath>
#include <utility>

#include "memory/script_thread.h"
#include "platform/desktop/event_queue.h"
#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"

namespace host {
namespace {

// How long a size must stand to be the last, and how long the desktop has to grant one that the player asked
// for.
constexpr double kSizeSettlesMs = 150, kSizeGrantedMs = 400;
constexpr int kLooksForFullScreen = 20;  // then the desktop counts as one without it

std::vector<Window*> windows;
uint32_t heldButtons = 0;

// The toolkit's buttons 1, 2, 3 are primary, middle, secondary.
int buttonNumber(guint button) {
    return button == 1 ? 1 : button == 3 ? 2 : button == 2 ? 3 : 0;
}

uint32_t buttonsOf(guint state) {
    return (state & GDK_BUTTON1_MASK ? 1 : 0) | (state & GDK_BUTTON3_MASK ? 2 : 0) |
           (state & GDK_BUTTON2_MASK ? 4 : 0);
}

// Each pixel of the picture is one of the screen.
gboolean paint(GtkWidget*, cairo_t* cr, gpointer data) {
    ViewPicture& picture = static_cast<Window*>(data)->picture;
    cairo_scale(cr, 1.0 / picture.density(), 1.0 / picture.density());
    cairo_set_source_surface(cr, picture.surface(), 0, 0);
    cairo_paint(cr);
    return TRUE;
}

void tell(Window* window, MouseInput::Kind kind, int button, int wheel, guint state, int age = 0) {
    Visit visit(window);
    if (visit.events())
        visit.events()->mouse({kind, window->x, window->y, button, wheel, modifiersOf(state), age});
}

int ageOf(const GdkEventButton* event, Window* window) {
    constexpr int kLongest = 60000;  // beyond that the display's clock is another one
    GdkWindow* const frame = gtk_widget_get_window(window->frame);
    const guint32 now =
        GDK_IS_X11_WINDOW(frame) ? gdk_x11_get_server_time(frame) : guint32(g_get_monotonic_time() / 1000);
    const int age = int(now - event->time);
    return age > 0 && age < kLongest ? age : 0;
}

// First tells of a release that a menu, a dialog or the desktop has had in the window's place. What was
// dragged stays where the player saw it last.
void movePointer(Window* window, double x, double y, guint state) {
    heldButtons = buttonsOf(state);
    if (!(heldButtons & 1) && std::exchange(window->pressed, false))
        tell(window, MouseInput::kUp, 1, 0, state);
    window->x = int(std::floor(x));
    window->y = int(std::floor(y));
    const Box view = window->picture.view();
    window->pointerOver = window->x >= 0 && window->y >= 0 && window->x < view.w && window->y < view.h;
    window->pointerCame |= window->pointerOver;
}

// The mouse left the view; during a drag that is kept back until the buttons are up.
void leave(Window* window, guint state) {
    if (heldButtons == 0 && std::exchange(window->pointerCame, false))
        tell(window, MouseInput::kLeave, 0, 0, state);
}

gboolean mouseMoved(GtkWidget*, GdkEventMotion* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    const std::pair before(window->x, window->y);
    movePointer(window, event->x, event->y, event->state);
    // Displays also tell of parts of a pixel.
    if (!visit.events() || before == std::pair(window->x, window->y)) return TRUE;
    visit.events()->mouse({.x = window->x,
                           .y = window->y,
                           .modifiers = modifiersOf(event->state),
                           .moreMoves = event_queue::isMoveNext()});
    return TRUE;
}

gboolean buttonPressed(GtkWidget*, GdkEventButton* event, gpointer data) {
    const int button = buttonNumber(event->button);
    if (event->type != GDK_BUTTON_PRESS || button == 0) return TRUE;  // double clicks come as presses too
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    movePointer(window, event->x, event->y, event->state);
    if (!visit.events()) return TRUE;
    heldButtons |= 1u << (button - 1);
    window->pressed |= button == 1;
    finishWord(window, event->time);
    tell(window, MouseInput::kDown, button, 0, event->state, ageOf(event, window));
    isWriting(window);
    return TRUE;
}

gboolean buttonReleased(GtkWidget*, GdkEventButton* event, gpointer data) {
    const int button = buttonNumber(event->button);
    if (button == 0) return TRUE;
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    if (button == 1) window->pressed = false;
    movePointer(window, event->x, event->y, event->state);
    if (!visit.events()) return TRUE;
    heldButtons &= ~(1u << (button - 1));
    tell(window, MouseInput::kUp, button, 0, event->state, ageOf(event, window));
    if (!window->pointerOver) leave(window, event->state);
    return TRUE;
}

// What the toolkit makes up when a menu or dialog opens or closes does not know the buttons.
guint stateOf(const GdkEventCrossing* event) {
    auto state = GdkModifierType(event->state);
    if (event->mode == GDK_CROSSING_GTK_GRAB || event->mode == GDK_CROSSING_GTK_UNGRAB)
        gdk_window_get_device_position(event->window,
                                       gdk_event_get_device(reinterpret_cast<const GdkEvent*>(event)),
                                       nullptr, nullptr, &state);
    return state;
}

void leaveLater(void* data) {
    Window* window = static_cast<Window*>(data);
    stopTimer(std::exchange(window->leaveTimer, nullptr));
    if (!window->pointerOver) leave(window, 0);
}

gboolean mouseLeft(GtkWidget*, GdkEventCrossing* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    window->pointerOver = false;
    heldButtons = buttonsOf(stateOf(event));
    // The toolkit makes such an event up while a menu or dialog opens, which may be inside a call of the
    // player's.
    if (event->mode != GDK_CROSSING_GTK_GRAB)
        leave(window, event->state);
    else if (!window->leaveTimer)
        window->leaveTimer = startTimer(0, 1000, leaveLater, window);
    return TRUE;
}

gboolean wheelTurned(GtkWidget*, GdkEventScroll* event, gpointer data) {
    constexpr int kLinesOfNotch = 3;
    static double rest = 0;  // touchpads send parts of a notch
    if (event->direction == GDK_SCROLL_SMOOTH)
        rest -= event->delta_y * kLinesOfNotch;
    else
        rest = event->direction == GDK_SCROLL_UP     ? kLinesOfNotch
               : event->direction == GDK_SCROLL_DOWN ? -kLinesOfNotch
                                                     : 0;
    const int lines = int(std::clamp(rest, -100.0, 100.0));
    rest -= lines;
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    movePointer(window, event->x, event->y, event->state);
    if (lines) tell(window, MouseInput::kWheel, 0, lines, event->state);
    return TRUE;
}

// No event tells that the view has moved, or grown, under a mouse that stands still.
void findPointer(Window* window) {
    GdkWindow* const view = gtk_widget_get_window(window->view);
    GdkDisplay* const display = gtk_widget_get_display(window->view);
    GdkDevice* const pointer = gdk_seat_get_pointer(gdk_display_get_default_seat(display));
    if (!view || gdk_device_get_window_at_position(pointer, nullptr, nullptr) != view) return;
    int x = 0, y = 0;
    GdkModifierType state = {};
    gdk_window_get_device_position(view, pointer, &x, &y, &state);
    if (!std::exchange(window->pointerGuessed, false) && x == window->x && y == window->y) return;
    movePointer(window, x, y, state);
    tell(window, MouseInput::kMove, 0, 0, state);
}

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
    const bool isThere = canFillScreen(window->frame)
                             ? fillsScreen(window) == (window->windowed.w > 0)
                             : hasPicture(window, gtk_widget_get_allocated_width(window->view),
                                          gtk_widget_get_allocated_height(window->view));
    if (isThere) window->looksForFullScreen = 0;
    return window->looksForFullScreen > 0 && --window->looksForFullScreen > 0;
}

// Tells each new size, and the last one again when it has stood for a while.
void checkSize(void* data) {
    Window* window = static_cast<Window*>(data);
    if (isOnItsWay(window)) return;
    Visit visit(window);
    const int density = gtk_widget_get_scale_factor(window->view), largest = ViewPicture::kMaxSide / density;
    const int w = std::min(gtk_widget_get_allocated_width(window->view), largest);
    const int h = std::min(gtk_widget_get_allocated_height(window->view), largest);
    const bool changed = !hasPicture(window, w, h);
    if (!changed) {
        stopTimer(std::exchange(window->sizeTimer, nullptr));
        if (!std::exchange(window->resizing, false)) return findPointer(window);
    }
    window->resizing = changed;
    window->picture.resize(w, h, density);
    gtk_widget_queue_draw(window->view);
    if (visit.events()) visit.events()->resized(w, h, changed);
    if (!changed && visit.events()) findPointer(window);
}

void viewAllocated(GtkWidget*, GdkRectangle* size, gpointer data) {
    Window* window = static_cast<Window*>(data);
    if (hasPicture(window, size->width, size->height)) return;
    if (!window->sizeTimer)
        window->sizeTimer = startTimer(0, kSizeSettlesMs, checkSize, window);
    else if (window->resizing)
        delayTimer(window->sizeTimer, 0);
}

// The window has come to another screen, or the user has set this one.
void scaleChanged(GtkWidget* view, GParamSpec*, gpointer data) {
    GdkRectangle size;
    gtk_widget_get_allocation(view, &size);
    viewAllocated(view, &size, data);
}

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

// To a menu, or to the desktop for a key of its own, such as that for the volume. For the player the window
// stays what it was meanwhile.
bool isKeyboardLent(Window* window) {
    if (GTK_IS_MENU_SHELL(gtk_grab_get_current())) return true;
    return window->active && !gtk_window_is_active(GTK_WINDOW(window->frame)) && hasFocus(window);
}

void checkActive(void* data) {
    Window* window = static_cast<Window*>(data);
    if (isKeyboardLent(window)) return watchKeyboard(window);
    const bool on = gtk_window_is_active(GTK_WINDOW(window->frame));
    // The display may have yet to hear that a menu leaves the keyboard to the window. Its answer is there
    // when the timer looks again.
    if (std::exchange(window->wasLent, false) && !on)
        return gdk_display_sync(gtk_widget_get_display(window->frame));
    stopTimer(std::exchange(window->activeTimer, nullptr));
    Visit visit(window);
    if (on)
        askForHeldKeys(window->frame);
    else
        finishWord(window, gtk_get_current_event_time());
    if (std::exchange(window->active, on) != on) {
        isWriting(window);
        if (visit.events()) visit.events()->activated(on);
    }
    if (on) tellMissedReleases(window);
}

void activeChanged(GObject*, GParamSpec*, gpointer data) {
    checkActive(data);
}

// While the window is on its way, what comes may be the answer to an earlier wish of the player's.
void followFullScreen(Window* window, WindowEvents& events, bool isFull) {
    if (isFull == (window->windowed.w > 0)) {
        window->looksForFullScreen = 0;
    } else if (!window->looksForFullScreen) {
        events.screenFilled(isFull);
    }
}

gboolean stateChanged(GtkWidget*, GdkEventWindowState* event, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    Visit visit(window);
    const auto changed = [&](GdkWindowState state) { return visit.events() && event->changed_mask & state; };
    if (changed(GDK_WINDOW_STATE_ICONIFIED))
        visit.events()->seen(!(event->new_window_state & GDK_WINDOW_STATE_ICONIFIED));
    if (changed(GDK_WINDOW_STATE_FULLSCREEN))
        followFullScreen(window, *visit.events(), event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN);
    return FALSE;
}

gboolean closeAsked(GtkWidget*, GdkEvent*, gpointer data) {
    Visit visit(static_cast<Window*>(data));
    if (visit.events()) visit.events()->closeRequested();
    return TRUE;
}

void showCursor(Window* window) {
    constexpr const char* kNames[] = {"default", "pointer", "grab", "text", "none"};
    GdkWindow* view = gtk_widget_get_window(window->view);
    if (!view) return;
    GdkCursor* cursor = gdk_cursor_new_from_name(gdk_window_get_display(view), kNames[int(window->cursor)]);
    gdk_window_set_cursor(view, cursor);
    if (cursor) g_object_unref(cursor);
}

void viewRealized(GtkWidget* view, gpointer data) {
    gtk_im_context_set_client_window(static_cast<Window*>(data)->inputMethod, gtk_widget_get_window(view));
    event_queue::takeMovesOf(view);
}

// The pointer may jump into the view and stand still there.
gboolean mouseEntered(GtkWidget*, GdkEventCrossing* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    showCursor(window);  // reading the theme of the cursors can wait until one is seen
    const guint state = stateOf(event);
    movePointer(window, event->x, event->y, state);
    tell(window, MouseInput::kMove, 0, 0, state);
    return FALSE;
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
    window->resizing = false;
    stopTimer(window->sizeTimer);
    window->sizeTimer = startTimer(kSizeGrantedMs, kSizeSettlesMs, checkSize, window);
}

void requestSize(Window* window, int w, int h) {
    window->wanted = {0, 0, std::clamp(w, 1, ViewPicture::kMaxSide), std::clamp(h, 1, ViewPicture::kMaxSide)};
    if (window->shown)
        gtk_window_resize(GTK_WINDOW(window->frame), window->wanted.w, window->wanted.h + barHeight(window));
}

void limitSize(Window* window) {
    if (!window->shown || !window->largest.w) return;
    const int bar = barHeight(window);
    GdkGeometry limits = {};
    limits.min_width = window->smallest.w;
    limits.min_height = window->smallest.h + bar;
    limits.max_width = window->largest.w;
    limits.max_height = window->largest.h + bar;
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
    if (window->windowed.w > 0 && !canFillScreen(window->frame)) coverScreen(window);
}

// Near the view's upper edge. The mouse goes through it.
GtkWidget* makeNotice(GtkOverlay* overView) {
    constexpr char kStyle[] =
        "label { background: rgba(0,0,0,0.75); color: white; padding: 10px 20px; border-radius: 6px; }";
    GtkWidget* const notice = gtk_label_new(nullptr);
    GtkCssProvider* style = gtk_css_provider_new();
    gtk_css_provider_load_from_data(style, kStyle, -1, nullptr);
    gtk_style_context_add_provider(gtk_widget_get_style_context(notice), GTK_STYLE_PROVIDER(style),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    g_object_unref(style);
    gtk_widget_set_halign(notice, GTK_ALIGN_CENTER);
    gtk_widget_set_valign(notice, GTK_ALIGN_START);
    gtk_widget_set_margin_top(notice, 40);
    gtk_overlay_add_overlay(overView, notice);
    gtk_overlay_set_overlay_pass_through(overView, notice, TRUE);
    return notice;
}

void hideNotice(void* data) {
    Window* window = static_cast<Window*>(data);
    stopTimer(std::exchange(window->noticeTimer, nullptr));
    if (window->notice) gtk_widget_hide(window->notice);
}

}  // namespace

Visit::~Visit() {
    if (--window_->visits == 0 && !window_->events) delete window_;
}

void watchKeyboard(Window* window) {
    if (!window->activeTimer) window->activeTimer = startTimer(50, 50, checkActive, window);
    window->wasLent = true;
}

const std::vector<Window*>& openWindows() {
    return windows;
}

std::string validText(const std::string& text) {
    char* valid = g_utf8_make_valid(text.data(), gssize(text.size()));
    const std::string result = valid;
    g_free(valid);
    return result;
}

Window* openWindow(WindowEvents* events, const char* title, int width, int height) {
    assert(script_thread::isCurrent());
    GtkWidget* const view = gtk_drawing_area_new();
    // In memory that the display shares, so that nothing is copied on the way to the screen.
    const auto makePicture = [view](int w, int h) {
        return gdk_window_create_similar_image_surface(gtk_widget_get_window(view), CAIRO_FORMAT_RGB24, w, h,
                                                       1);
    };
    Window* window = new Window{
        events, {width, height, makePicture}, gtk_window_new(GTK_WINDOW_TOPLEVEL), gtk_menu_bar_new(),
        view,   gtk_im_multicontext_new()};
    windows.push_back(window);
    connectKeys(window);  // before the menu bar, which would take keys for itself
    connectInputMethod(window);
    setTitle(window, title);

    GtkWidget* column = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
    gtk_container_add(GTK_CONTAINER(window->frame), column);
    gtk_box_pack_start(GTK_BOX(column), window->bar, FALSE, FALSE, 0);
    GtkWidget* overView = gtk_overlay_new();
    gtk_container_add(GTK_CONTAINER(overView), window->view);
    gtk_box_pack_start(GTK_BOX(column), overView, TRUE, TRUE, 0);
    fillMenuBar(window);
    gtk_widget_show_all(column);
    gtk_widget_add_events(window->view, GDK_POINTER_MOTION_MASK | GDK_BUTTON_PRESS_MASK |
                                            GDK_BUTTON_RELEASE_MASK | GDK_ENTER_NOTIFY_MASK |
                                            GDK_LEAVE_NOTIFY_MASK | GDK_SCROLL_MASK | GDK_SMOOTH_SCROLL_MASK);
    const struct {
        GtkWidget* widget;
        const char* signal;
        GCallback handler;
    } connections[] = {
        {window->view, "draw", G_CALLBACK(paint)},
        {window->view, "realize", G_CALLBACK(viewRealized)},
        {window->view, "size-allocate", G_CALLBACK(viewAllocated)},
        {window->view, "motion-notify-event", G_CALLBACK(mouseMoved)},
        {window->view, "button-press-event", G_CALLBACK(buttonPressed)},
        {window->view, "button-release-event", G_CALLBACK(buttonReleased)},
        {window->view, "enter-notify-event", G_CALLBACK(mouseEntered)},
        {window->view, "leave-notify-event", G_CALLBACK(mouseLeft)},
        {window->view, "scroll-event", G_CALLBACK(wheelTurned)},
        {window->view, "notify::scale-factor", G_CALLBACK(scaleChanged)},
        {window->frame, "notify::is-active", G_CALLBACK(activeChanged)},
        {window->frame, "window-state-event", G_CALLBACK(stateChanged)},
        {window->frame, "delete-event", G_CALLBACK(closeAsked)},
    };
    for (const auto& c : connections) g_signal_connect(c.widget, c.signal, c.handler, window);
    g_signal_connect(gtk_widget_get_screen(window->frame), "monitors-changed", G_CALLBACK(screensChanged),
                     window);
    window->picture.resize(width, height, gtk_widget_get_scale_factor(view));
    requestSize(window, width, height);
    return window;
}

void closeWindow(Window* window) {
    assert(script_thread::isCurrent());
    Visit visit(window);
    cancelDialogs(window);
    std::erase(windows, window);
    window->events = nullptr;
    window->writtenField = nullptr;  // the event that has led here may still ask for it
    window->composed.clear();
    for (Timer* timer : {window->sizeTimer, window->leaveTimer, window->activeTimer, window->noticeTimer,
                         window->caretTimer})
        stopTimer(timer);
    if (window->popUp) gtk_widget_destroy(window->popUp);
    gtk_menu_shell_cancel(GTK_MENU_SHELL(window->bar));  // an open menu would look for its window
    for (gpointer object : {gpointer(window->frame), gpointer(window->view), gpointer(window->inputMethod),
                            gpointer(gtk_widget_get_screen(window->frame))})
        g_signal_handlers_disconnect_matched(object, G_SIGNAL_MATCH_DATA, 0, 0, nullptr, nullptr, window);
    g_object_unref(window->inputMethod);
    gtk_widget_destroy(window->frame);
}

void showWindow(Window* window) {
    assert(script_thread::isCurrent());
    if (!std::exchange(window->shown, true)) {
        requestSize(window, window->wanted.w, window->wanted.h);
        limitSize(window);
    }
    gtk_window_present(GTK_WINDOW(window->frame));
}

void setTitle(Window* window, const char* title) {
    gtk_window_set_title(GTK_WINDOW(window->frame), validText(title).c_str());
}

void setViewSize(Window* window, int w, int h) {
    assert(script_thread::isCurrent());
    expectSize(window, w, h);
    requestSize(window, w, h);
}

void setSizeLimits(Window* window, int minW, int minH, int maxW, int maxH) {
    window->smallest = {0, 0, minW, minH};
    window->largest = {0, 0, maxW, maxH};
    limitSize(window);
}

// Until the desktop has done its part, the mouse is where it will be then.
static void shiftPointer(Window* window, Box from, Box to) {
    window->x += from.x - to.x;
    window->y += from.y - to.y;
    window->pointerGuessed = true;
}

void setFullScreen(Window* window, bool on) {
    assert(script_thread::isCurrent());
    if (on == (window->windowed.w > 0)) return;
    const Box view = window->picture.view();
    const bool isBare = !canFillScreen(window->frame);
    // By the desktop's own doing; it knows the size of before, too.
    const bool isThere = !isBare && !window->looksForFullScreen && fillsScreen(window) == on;
    window->looksForFullScreen = isThere ? 0 : kLooksForFullScreen;
    gtk_widget_set_visible(window->bar, !on);
    GtkWindow* const frame = GTK_WINDOW(window->frame);
    const Box screen = screenBox(window);
    if (on) {
        if (GdkWindow* const shown = gtk_widget_get_window(window->view))
            gdk_window_get_origin(shown, &window->windowedView.x, &window->windowedView.y);
        shiftPointer(window, window->windowedView, screen);
        window->windowed = view;
        gtk_window_get_position(frame, &window->windowed.x, &window->windowed.y);
        expectSize(window, screen.w, screen.h);
        if (!isThere) gtk_window_fullscreen(frame);
        if (isBare) coverScreen(window);
    } else {
        const Box size = std::exchange(window->windowed, {});
        shiftPointer(window, screen, window->windowedView);
        hideNotice(window);
        expectSize(window, size.w, size.h);
        if (isThere) return;
        gtk_window_unfullscreen(frame);
        if (isBare) gtk_window_move(frame, size.x, size.y);
        requestSize(window, size.w, size.h);
    }
}

void showNotice(Window* window, const char* text, int ms) {
    if (!window->notice) window->notice = makeNotice(GTK_OVERLAY(gtk_widget_get_parent(window->view)));
    gtk_label_set_text(GTK_LABEL(window->notice), text);
    gtk_widget_show(window->notice);
    stopTimer(window->noticeTimer);
    window->noticeTimer = startTimer(ms, ms, hideNotice, window);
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
    ViewRange range = {std::max(bar.width, window->smallest.w), window->smallest.h, ViewPicture::kMaxSide,
                       ViewPicture::kMaxSide};
    if (GdkMonitor* const monitor = monitorOf(window)) {
        const bool hasFrame = canFillScreen(window->frame);
        GdkRectangle area;
        gdk_monitor_get_workarea(monitor, &area);  // without panels
        range.maxWidth = std::max(area.width - (hasFrame ? kFrameWidth : 0), range.minWidth);
        range.maxHeight = std::max(area.height - (hasFrame ? kFrameHeight : 0) - bar.height, range.minHeight);
    }
    return range;
}

// X11 has the profile of the first screen as "_ICC_PROFILE" and those of others with their number behind it.
std::string displayProfile(Window* window) {
    GdkDisplay* display = gdk_display_get_default();
    GdkWindow* frame = window ? gtk_widget_get_window(window->frame) : nullptr;
    GdkMonitor* monitor = frame ? gdk_display_get_monitor_at_window(display, frame) : nullptr;
    std::string name = "_ICC_PROFILE";
    for (int i = 1; i < gdk_display_get_n_monitors(display); ++i)
        if (gdk_display_get_monitor(display, i) == monitor) name += "_" + std::to_string(i);
    guchar* data = nullptr;
    int length = 0;
    constexpr gulong kLongest = 16 << 20;
    if (!gdk_property_get(gdk_get_default_root_window(), gdk_atom_intern(name.c_str(), FALSE), GDK_NONE, 0,
                          kLongest, FALSE, nullptr, nullptr, &length, &data))
        return {};
    const std::string profile(reinterpret_cast<char*>(data), size_t(length));
    g_free(data);
    return profile;
}

int density(Window* window) {
    return window->picture.density();
}

static void show(Window* window, Box changed) {
    if (!changed.w) return;
    const int density = window->picture.density();
    const int left = changed.x / density, top = changed.y / density;
    const int right = (changed.x + changed.w - 1) / density, bottom = (changed.y + changed.h - 1) / density;
    gtk_widget_queue_draw_area(window->view, left, top, right - left + 1, bottom - top + 1);
}

void draw(Window* window, const Pixels& from, Box source, Box target) {
    assert(script_thread::isCurrent());
    show(window, window->picture.draw(from, source, target));
}

void fill(Window* window, Box box, uint32_t rgb) {
    show(window, window->picture.fill(box, rgb));
}

void setCursor(Window* window, Cursor cursor) {
    if (window->cursor == cursor) return;
    window->cursor = cursor;
    showCursor(window);
}

bool pointer(Window* window, int* x, int* y) {
    *x = window->x;
    *y = window->y;
    return window->pointerOver;
}

uint32_t buttons() {
    return heldButtons;
}

bool isActive(Window* window) {
    return window->active;
}

int doubleClickMs() {
    int ms = 0;
    g_object_get(gtk_settings_get_default(), "gtk-double-click-time", &ms, nullptr);
    return ms;
}

int caretMs() {
    gboolean blinks = TRUE;
    int ms = 0;
    g_object_get(gtk_settings_get_default(), "gtk-cursor-blink", &blinks, "gtk-cursor-blink-time", &ms,
                 nullptr);
    return blinks ? ms / 2 : INT_MAX;
}

}  // namespace host
