#include <gdk/gdkx.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/desktop/event_queue.h"
#include "platform/desktop/gtk_window.h"

namespace host {
namespace {

uint32_t heldButtons = 0;

// The toolkit's buttons 1, 2, 3 are primary, middle, secondary.
int buttonNumber(guint button) {
    return button == 1 ? 1 : button == 3 ? 2 : button == 2 ? 3 : 0;
}

uint32_t buttonsOf(guint state) {
    return (state & GDK_BUTTON1_MASK ? 1 : 0) | (state & GDK_BUTTON3_MASK ? 2 : 0) |
           (state & GDK_BUTTON2_MASK ? 4 : 0);
}

void tell(Window* window, MouseInput::Kind kind, int button, int wheel, guint state, int age = 0) {
    Visit visit(window);
    const Mouse& mouse = window->mouse;
    if (visit.events())
        visit.events()->mouse({kind, mouse.x, mouse.y, button, wheel, modifiersOf(state), age});
}

int ageOf(const GdkEventButton* event, Window* window) {
    constexpr int kLongest = 60000;  // beyond that the display's clock is another one
    GdkWindow* const frame = gtk_widget_get_window(window->frame);
    const guint32 now =
        GDK_IS_X11_WINDOW(frame) ? gdk_x11_get_server_time(frame) : guint32(g_get_monotonic_time() / 1000);
    const int age = int(now - event->time);
    return age > 0 && age < kLongest ? age : 0;
}

// A menu, a dialog or the desktop may have had the release in the window's place. What was dragged stays
// where the player saw it last, so this comes before anything else that the mouse has done since.
void tellMissedRelease(Window* window, guint state) {
    if (!(heldButtons & 1) && std::exchange(window->mouse.heardPress, false))
        tell(window, MouseInput::kUp, 1, 0, state);
}

void moveMouse(Window* window, double x, double y, guint state) {
    Mouse& mouse = window->mouse;
    heldButtons = buttonsOf(state);
    tellMissedRelease(window, state);
    mouse.x = int(std::floor(x));
    mouse.y = int(std::floor(y));
    const Box view = window->picture.view();
    mouse.isOver = mouse.x >= 0 && mouse.y >= 0 && mouse.x < view.w && mouse.y < view.h;
    mouse.heardOver |= mouse.isOver;
}

// The mouse left the view; during a drag that is kept back until the buttons are up.
void leave(Window* window, guint state) {
    if (heldButtons == 0 && std::exchange(window->mouse.heardOver, false))
        tell(window, MouseInput::kLeave, 0, 0, state);
}

gboolean mouseMoved(GtkWidget*, GdkEventMotion* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    const Mouse& mouse = window->mouse;
    const std::pair before(mouse.x, mouse.y);
    moveMouse(window, event->x, event->y, event->state);
    // Displays also tell of parts of a pixel.
    if (!visit.events() || before == std::pair(mouse.x, mouse.y)) return TRUE;
    visit.events()->mouse({.x = mouse.x,
                           .y = mouse.y,
                           .modifiers = modifiersOf(event->state),
                           .moreMoves = event_queue::isMoveNext()});
    return TRUE;
}

gboolean buttonPressed(GtkWidget*, GdkEventButton* event, gpointer data) {
    const int button = buttonNumber(event->button);
    if (event->type != GDK_BUTTON_PRESS || button == 0) return TRUE;  // double clicks come as presses too
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    moveMouse(window, event->x, event->y, event->state);
    if (!visit.events()) return TRUE;
    heldButtons |= 1u << (button - 1);
    window->mouse.heardPress |= button == 1;
    finishWord(window, event->time);
    tell(window, MouseInput::kDown, button, 0, event->state, ageOf(event, window));
    turnMethodToField(window);
    return TRUE;
}

// A menu that has the keyboard would get the keys that are still on their way.
gboolean barPressed(GtkWidget*, GdkEventButton* event, gpointer data) {
    Visit visit(static_cast<Window*>(data));
    finishWord(static_cast<Window*>(data), event->time);
    return !visit.events();
}

gboolean buttonReleased(GtkWidget*, GdkEventButton* event, gpointer data) {
    const int button = buttonNumber(event->button);
    if (button == 0) return TRUE;
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    if (button == 1) window->mouse.heardPress = false;
    moveMouse(window, event->x, event->y, event->state);
    if (!visit.events()) return TRUE;
    heldButtons &= ~(1u << (button - 1));
    tell(window, MouseInput::kUp, button, 0, event->state, ageOf(event, window));
    if (!window->mouse.isOver) leave(window, event->state);
    return TRUE;
}

// What the toolkit makes up when a menu or dialog opens or closes does not know the buttons, nor does any
// such event know the one that a finger stands for.
guint stateOf(const GdkEventCrossing* crossing, const Mouse& mouse) {
    const auto event = reinterpret_cast<const GdkEvent*>(crossing);
    auto state = GdkModifierType(crossing->state);
    GdkDevice* const source = gdk_event_get_source_device(event);
    if (source && gdk_device_get_source(source) == GDK_SOURCE_TOUCHSCREEN)
        return mouse.heardPress ? state | GDK_BUTTON1_MASK : state;
    if (crossing->mode == GDK_CROSSING_GTK_GRAB || crossing->mode == GDK_CROSSING_GTK_UNGRAB)
        gdk_window_get_device_position(crossing->window, gdk_event_get_device(event), nullptr, nullptr,
                                       &state);
    return state;
}

void leaveLater(void* data) {
    Window* window = static_cast<Window*>(data);
    stopTimer(std::exchange(window->mouse.leaveTimer, nullptr));
    if (!window->mouse.isOver) leave(window, 0);
}

gboolean mouseLeft(GtkWidget*, GdkEventCrossing* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    window->mouse.isOver = false;
    heldButtons = buttonsOf(stateOf(event, window->mouse));
    // The toolkit makes such an event up while a menu or dialog opens, which may be inside a call of the
    // player's.
    if (event->mode == GDK_CROSSING_GTK_GRAB) {
        if (!window->mouse.leaveTimer) window->mouse.leaveTimer = startTimer(0, 1000, leaveLater, window);
        return TRUE;
    }
    tellMissedRelease(window, event->state);
    leave(window, event->state);
    return TRUE;
}

constexpr int kLinesOfNotch = 3;

gboolean wheelTurned(GtkWidget*, GdkEventScroll* event, gpointer data) {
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
    moveMouse(window, event->x, event->y, event->state);
    const bool isUnknown =
        event->direction == GDK_SCROLL_SMOOTH && event->delta_x == 0 && event->delta_y == 0;
    window->mouse.unknownTurn = isUnknown ? event->time : 0;
    if (lines) tell(window, MouseInput::kWheel, 0, lines, event->state);
    return TRUE;
}

// Where the mouse has just come into the window, some displays do not tell how far the first notch has turned
// the wheel. The button that stands for it follows, and as the view has heard of the notch itself, the
// toolkit gives that to the frame.
gboolean notchFollowed(GtkWidget*, GdkEventScroll* event, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    const bool isUp = event->direction == GDK_SCROLL_UP, isDown = event->direction == GDK_SCROLL_DOWN;
    if ((isUp || isDown) && event->time && std::exchange(window->mouse.unknownTurn, 0) == event->time)
        tell(window, MouseInput::kWheel, 0, isUp ? kLinesOfNotch : -kLinesOfNotch, event->state);
    return FALSE;
}

void showCursor(Window* window) {
    constexpr const char* kNames[] = {"default", "pointer", "grab", "text", "none"};
    GdkWindow* view = gtk_widget_get_window(window->view);
    if (!view) return;
    GdkCursor* cursor =
        gdk_cursor_new_from_name(gdk_window_get_display(view), kNames[int(window->mouse.cursor)]);
    gdk_window_set_cursor(view, cursor);
    if (cursor) g_object_unref(cursor);
}

// The pointer may jump into the view and stand still there.
gboolean mouseEntered(GtkWidget*, GdkEventCrossing* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    showCursor(window);  // reading the theme of the cursors can wait until one is seen
    const guint state = stateOf(event, window->mouse);
    moveMouse(window, event->x, event->y, state);
    tell(window, MouseInput::kMove, 0, 0, state);
    return FALSE;
}

void wantEvents(GtkWidget* view, gpointer) {
    event_queue::takeMovesOf(view);
}

}  // namespace

void connectMouse(Window* window) {
    gtk_widget_add_events(window->view, GDK_POINTER_MOTION_MASK | GDK_BUTTON_PRESS_MASK |
                                            GDK_BUTTON_RELEASE_MASK | GDK_ENTER_NOTIFY_MASK |
                                            GDK_LEAVE_NOTIFY_MASK | GDK_SCROLL_MASK | GDK_SMOOTH_SCROLL_MASK);
    const struct {
        const char* signal;
        GCallback handler;
    } connections[] = {
        {"realize", G_CALLBACK(wantEvents)},
        {"motion-notify-event", G_CALLBACK(mouseMoved)},
        {"button-press-event", G_CALLBACK(buttonPressed)},
        {"button-release-event", G_CALLBACK(buttonReleased)},
        {"enter-notify-event", G_CALLBACK(mouseEntered)},
        {"leave-notify-event", G_CALLBACK(mouseLeft)},
        {"scroll-event", G_CALLBACK(wheelTurned)},
    };
    for (const auto& c : connections) g_signal_connect(window->view, c.signal, c.handler, window);
    g_signal_connect(window->frame, "scroll-event", G_CALLBACK(notchFollowed), window);
    g_signal_connect(window->bar, "button-press-event", G_CALLBACK(barPressed), window);
}

void findMouse(Window* window) {
    GdkWindow* const view = gtk_widget_get_window(window->view);
    GdkDisplay* const display = gtk_widget_get_display(window->view);
    GdkDevice* const pointer = gdk_seat_get_pointer(gdk_display_get_default_seat(display));
    if (!view || gdk_device_get_window_at_position(pointer, nullptr, nullptr) != view) return;
    int x = 0, y = 0;
    GdkModifierType state = {};
    gdk_window_get_device_position(view, pointer, &x, &y, &state);
    const Mouse& mouse = window->mouse;
    if (!std::exchange(window->mouse.isGuessed, false) && x == mouse.x && y == mouse.y) return;
    moveMouse(window, x, y, state);
    tell(window, MouseInput::kMove, 0, 0, state);
}

void expectMouse(Window* window, Box from, Box to) {
    window->mouse.x += from.x - to.x;
    window->mouse.y += from.y - to.y;
    window->mouse.isGuessed = true;
}

void setCursor(Window* window, Cursor cursor) {
    if (window->mouse.cursor == cursor) return;
    window->mouse.cursor = cursor;
    showCursor(window);
}

bool pointer(Window* window, int* x, int* y) {
    *x = window->mouse.x;
    *y = window->mouse.y;
    return window->mouse.isOver;
}

uint32_t buttons() {
    return heldButtons;
}

}  // namespace host
