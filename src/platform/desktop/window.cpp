/*
 * Builds a GTK window from a menu bar above a drawing area, and turns GTK's signals into calls of
 * the window's events. Drawing is done in two steps: draw and fill change the picture and ask for
 * a redraw of the part that changed, and paint later brings the picture to the screen. A window
 * starts hidden in openWindow, gets its waiting sizes in showWindow and is taken apart in
 * closeWindow. Its memory may outlast closeWindow, since the last Visit to end is what deletes it.
 */
#include "platform/host/window.h"

#include <gdk/gdkx.h>
#include <cassert>

#include <climits>
#include <utility>

#include "memory/script_thread.h"
#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"

namespace host {
namespace {

// Holds a window from openWindow to closeWindow. One that is closed but still visited is no longer
// in here.
std::vector<Window*> windows;

// Each pixel of the picture is one of the screen.
gboolean paint(GtkWidget*, cairo_t* cr, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    ViewPicture& picture = window->picture;
    cairo_save(cr);
    // GTK's units are larger than pixels on a dense screen: at density 2 a picture 800 pixels wide
    // has to cover 400 units.
    cairo_scale(cr, 1.0 / picture.density(), 1.0 / picture.density());
    cairo_set_source_surface(cr, picture.surface(), 0, 0);
    cairo_paint(cr);
    // Has to come before paintComposed, which would otherwise draw with the picture's scale.
    cairo_restore(cr);
    paintComposed(window, cr);
    return TRUE;
}

// Answers FALSE so that the other handlers of this event run too, among them the one for full
// screen that connectSize adds.
gboolean stateChanged(GtkWidget*, GdkEventWindowState* event, gpointer data) {
    Visit visit(static_cast<Window*>(data));
    if (visit.events() && event->changed_mask & GDK_WINDOW_STATE_ICONIFIED)
        visit.events()->seen(!(event->new_window_state & GDK_WINDOW_STATE_ICONIFIED));
    return FALSE;
}

gboolean closeAsked(GtkWidget*, GdkEvent*, gpointer data) {
    Visit visit(static_cast<Window*>(data));
    if (visit.events()) visit.events()->closeRequested();
    // TRUE keeps GTK from destroying the window by itself. It stays open until closeWindow is
    // called.
    return TRUE;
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
    // The label's style context holds a reference of its own, so this one can go.
    g_object_unref(style);
    gtk_widget_set_halign(notice, GTK_ALIGN_CENTER);
    gtk_widget_set_valign(notice, GTK_ALIGN_START);
    gtk_widget_set_margin_top(notice, 40);
    // From here on the overlay owns the label, which therefore goes when closeWindow destroys the
    // frame.
    gtk_overlay_add_overlay(overView, notice);
    gtk_overlay_set_overlay_pass_through(overView, notice, TRUE);
    return notice;
}

}  // namespace

// Visits nest: if an event handler calls closeWindow, the visit in there takes the count from 2 to
// 1 and the window lives on. The handler's own visit then finds no events at 0 and deletes it,
// after the last use.
Visit::~Visit() {
    if (--window_->visits == 0 && !window_->events) delete window_;
}

const std::vector<Window*>& openWindows() {
    return windows;
}

// GLib returns a new string with bad bytes replaced, which has to be freed here once it is copied.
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
        // Scale 1 makes w and h count the picture's own pixels; paint takes care of the density.
        // GDK also accepts a null window, which is what a view has before it is realized.
        return gdk_window_create_similar_image_surface(gtk_widget_get_window(view), CAIRO_FORMAT_RGB24, w, h,
                                                       1);
    };
    Window* window = new Window{
        .events = events,
        .picture = {width, height, makePicture},
        .frame = gtk_window_new(GTK_WINDOW_TOPLEVEL),
        .bar = gtk_menu_bar_new(),
        .view = view,
        .inputMethod = {gtk_im_multicontext_new()},
    };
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
    // Shows what is inside the frame but not the frame itself, which stays hidden until
    // showWindow.
    gtk_widget_show_all(column);
    // All handlers connected here have the window as their data. closeWindow finds them by it, so
    // one with other data would stay connected.
    g_signal_connect(window->view, "draw", G_CALLBACK(paint), window);
    g_signal_connect(window->frame, "window-state-event", G_CALLBACK(stateChanged), window);
    g_signal_connect(window->frame, "delete-event", G_CALLBACK(closeAsked), window);
    connectMouse(window);
    connectFocus(window);
    connectSize(window);
    window->picture.resize(width, height, gtk_widget_get_scale_factor(view));
    // Only noted for now: isApplied is still false, so the frame is resized in applySizes.
    requestSize(window, width, height);
    return window;
}

void closeWindow(Window* window) {
    assert(script_thread::isCurrent());
    // Keeps the window in memory to the end of this function, even though its events are cleared
    // on the way.
    Visit visit(window);
    cancelDialogs(window);
    std::erase(windows, window);
    // Handlers that ask for visit.events() fall silent from here on, and the last Visit is now
    // free to delete the window.
    window->events = nullptr;
    window->inputMethod.field = nullptr;  // the event that has led here may still ask for it
    window->inputMethod.composition.forget();
    // The timers carry the window as their data and would run with a deleted one.
    for (Timer* timer : {window->size.lookTimer, window->mouse.leaveTimer, window->focus.lookTimer,
                         window->inputMethod.caretTimer, window->inputMethod.dropTimer, window->noticeTimer})
        stopTimer(timer);
    if (window->popUp) gtk_widget_destroy(window->popUp);
    gtk_menu_shell_cancel(GTK_MENU_SHELL(window->bar));  // an open menu would look for its window
    // Has to happen before the frame is destroyed, as that can still send signals. The screen
    // outlives the window, so its "monitors-changed" handler would be called with a dangling
    // pointer.
    for (gpointer object :
         {gpointer(window->frame), gpointer(window->bar), gpointer(window->view),
          gpointer(window->inputMethod.context), gpointer(gtk_widget_get_screen(window->frame))})
        g_signal_handlers_disconnect_matched(object, G_SIGNAL_MATCH_DATA, 0, 0, nullptr, nullptr, window);
    // Gives back the reference that came from creating the context in openWindow.
    g_object_unref(window->inputMethod.context);
    gtk_widget_destroy(window->frame);
}

void showWindow(Window* window) {
    assert(script_thread::isCurrent());
    // Before the window is presented, so that it appears in the size asked for. Later calls change
    // nothing, as applySizes works once per window.
    applySizes(window);
    gtk_window_present(GTK_WINDOW(window->frame));
}

void setTitle(Window* window, const char* title) {
    gtk_window_set_title(GTK_WINDOW(window->frame), validText(title).c_str());
}

void hideNotice(Window* window) {
    // The pointer is cleared along with the timer, so that neither showNotice nor closeWindow
    // stops it a second time.
    stopTimer(std::exchange(window->noticeTimer, nullptr));
    if (window->notice) gtk_widget_hide(window->notice);
}

// The label is made for the first notice and used again for later ones. A new text replaces the
// one still showing and gets its full time.
void showNotice(Window* window, const char* text, int ms) {
    if (!window->notice) window->notice = makeNotice(GTK_OVERLAY(gtk_widget_get_parent(window->view)));
    gtk_label_set_text(GTK_LABEL(window->notice), text);
    gtk_widget_show(window->notice);
    // Otherwise the timer of the notice before would hide this one too early.
    stopTimer(window->noticeTimer);
    const auto hide = [](void* data) { hideNotice(static_cast<Window*>(data)); };
    window->noticeTimer = startTimer(ms, ms, hide, window);
}

// X11 has the profile of the first screen as "_ICC_PROFILE" and those of others with their number behind it.
std::string displayProfile(Window* window) {
    GdkDisplay* display = gdk_display_get_default();
    GdkWindow* frame = window ? gtk_widget_get_window(window->frame) : nullptr;
    GdkMonitor* monitor = frame ? gdk_display_get_monitor_at_window(display, frame) : nullptr;
    std::string name = "_ICC_PROFILE";
    // Starts at 1 because the first monitor has the bare name; the second gives "_ICC_PROFILE_1".
    // Without a window, or before it has a GdkWindow, monitor is null, nothing matches and the
    // first screen's profile is taken.
    for (int i = 1; i < gdk_display_get_n_monitors(display); ++i)
        if (gdk_display_get_monitor(display, i) == monitor) name += "_" + std::to_string(i);
    guchar* data = nullptr;
    int length = 0;
    constexpr gulong kLongest = 16 << 20;
    if (!gdk_property_get(gdk_get_default_root_window(), gdk_atom_intern(name.c_str(), FALSE), GDK_NONE, 0,
                          kLongest, FALSE, nullptr, nullptr, &length, &data))
        return {};
    // A profile is binary and may contain zeros, so its length counts, not a terminator.
    const std::string profile(reinterpret_cast<char*>(data), size_t(length));
    g_free(data);
    return profile;
}

int density(Window* window) {
    return window->picture.density();
}

static void show(Window* window, Box changed) {
    // An empty box means that the picture has not changed.
    if (!changed.w) return;
    const int density = window->picture.density();
    // Rounds outwards to whole units of the view. At density 2, x = 3 and w = 4 are the pixels 3
    // to 6: left is 1, right is 6 / 2 = 3, and the 3 units cover the pixels 2 to 7.
    const int left = changed.x / density, top = changed.y / density;
    const int right = (changed.x + changed.w - 1) / density, bottom = (changed.y + changed.h - 1) / density;
    const Box box = {left, top, right - left + 1, bottom - top + 1}, moved = window->inputMethod.shown.line;
    gtk_widget_queue_draw_area(window->view, box.x, box.y, box.w, box.h);
    // paintComposed draws on top of the picture, so a change that touches the shown line has all
    // of that line painted again, not just a part.
    if (intersection(box, moved).w)
        gtk_widget_queue_draw_area(window->view, moved.x, moved.y, moved.w, moved.h);
    followPicture(window);
}

void draw(Window* window, const Pixels& from, Box source, Box target) {
    assert(script_thread::isCurrent());
    show(window, window->picture.draw(from, source, target));
}

void fill(Window* window, Box box, uint32_t rgb) {
    show(window, window->picture.fill(box, rgb));
}

int doubleClickMs() {
    int ms = 0;
    g_object_get(gtk_settings_get_default(), "gtk-double-click-time", &ms, nullptr);
    return ms;
}

int doubleClickPixels() {
    int pixels = 0;
    g_object_get(gtk_settings_get_default(), "gtk-double-click-distance", &pixels, nullptr);
    return pixels;
}

int caretMs() {
    gboolean blinks = TRUE;
    int ms = 0;
    g_object_get(gtk_settings_get_default(), "gtk-cursor-blink", &blinks, "gtk-cursor-blink-time", &ms,
                 nullptr);
    // GTK's setting is the whole cycle, on and off, so 1200 gives 600 for each half. A caret that
    // does not blink gets a time that is never up in practice.
    return blinks ? ms / 2 : INT_MAX;
}

}  // namespace host
