#include "platform/desktop/event_queue.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>
#include <vector>

#include "platform/desktop/awaited_keys.h"
#include "platform/desktop/gtk_window.h"

namespace host::event_queue {
namespace {

constexpr gint64 kLongestTurn = 10'000;  // microseconds of work, then steps let frames and pictures pass
constexpr gint64 kMostBehind = 30'000;   // what a movie may need for the steps that wait

std::deque<Queued> events;
const Queued* inHand = nullptr;  // that has waited and is handled now
void (*handleEvent)(GdkEvent*) = nullptr;
GSource* turns = nullptr;  // ready while events wait
bool keepsUsersEvents = false;
gint64 turnTime = 0;  // spent on events since others had a turn

// How long a step takes, with all that has its turn until the next one that waits.
struct Pace {
    void add(gint64 time) { times[++count % times.size()] = time; }
    void extendLast(gint64 time) { times[count % times.size()] = time; }
    // Without the longest: now and then a script builds a page, or the collector works.
    gint64 usual() const {
        const gint64 all = std::accumulate(times.begin(), times.end(), gint64(0));
        return (all - std::ranges::max(times)) / gint64(times.size() - 1);
    }

    std::array<gint64, 4> times = {};
    size_t count = 0;
} pace;
gint64 lastStep = 0;      // when it was begun
bool isFollowed = false;  // something waited at its end

// From a move of the mouse until the next picture is drawn the toolkit reads nothing from the display. A
// movie may work for long meanwhile: while one of these lives, everything that has arrived can be had.
class Reading {
  public:
    Reading() {
        for (const Window* window : openWindows()) {
            GdkFrameClock* const clock = gtk_widget_get_frame_clock(window->frame);
            if (!clock || !g_object_get_data(G_OBJECT(clock), kPaused)) continue;
            g_signal_emit_by_name(clock, "resume-events");
            resumed_.push_back(clock);
        }
    }
    ~Reading() {
        for (GdkFrameClock* clock : resumed_) g_signal_emit_by_name(clock, "flush-events");
    }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

    static void follow(GdkFrameClock* clock) {
        const auto note = [](GdkFrameClock* clock, gpointer isPaused) {
            g_object_set_data(G_OBJECT(clock), kPaused, isPaused);
        };
        using Note = void (*)(GdkFrameClock*, gpointer);
        g_signal_connect(clock, "flush-events", G_CALLBACK(Note(note)), clock);
        g_signal_connect(clock, "resume-events", G_CALLBACK(Note(note)), nullptr);
    }

  private:
    static constexpr char kPaused[] = "events-paused";
    std::vector<GdkFrameClock*> resumed_;
};

// In a view. Menus and dialogs leave theirs to the toolkit.
bool isMove(const GdkEvent* event) {
    return event->type == GDK_MOTION_NOTIFY && !gdk_window_get_event_compression(event->motion.window);
}

// A key that is held down, of which the player has heard.
bool isRepeat(const GdkEvent* event) {
    const auto isHeld = [event](const Window* window) {
        return std::ranges::count(window->heardKeys, event->key.hardware_keycode - 8u, &HeardKey::code) > 0;
    };
    return event->type == GDK_KEY_PRESS && std::ranges::any_of(openWindows(), isHeld);
}

// Of the many of a hand that goes on with something.
bool isStep(const GdkEvent* event) {
    return isMove(event) || isRepeat(event);
}

bool isSameStep(const GdkEvent* event, const GdkEvent* later) {
    if (isMove(event)) return isMove(later) && later->motion.window == event->motion.window;
    return later->type == event->type && later->key.hardware_keycode == event->key.hardware_keycode;
}

bool isForPrograms(const GdkEvent* event) {
    switch (event->type) {
        case GDK_DAMAGE:
        case GDK_PROPERTY_NOTIFY:
        case GDK_SELECTION_CLEAR:
        case GDK_SELECTION_REQUEST:
        case GDK_SELECTION_NOTIFY:
        case GDK_OWNER_CHANGE:
            return true;
        default:
            return false;
    }
}

bool passesUsersEvents(const GdkEvent* event) {
    return isForPrograms(event) || isAwaitedKey(event);
}

// What an input method hands back is older than all that has not yet been handled.
void keep(EventPtr event) {
    std::optional<MethodAnswer> answer = hearWaitingKey(event.get());
    const auto place = isHandedBack(event.get())
                           ? std::ranges::find_if_not(events, isHandedBack, &Queued::get)
                           : events.end();
    events.insert(place, {std::move(event), std::move(answer)});
}

void handle(GdkEvent* event) {
    const bool isOneStep = isStep(event);
    const gint64 start = g_get_monotonic_time();
    handleEvent(event);
    const gint64 passed = g_get_monotonic_time() - start;
    turnTime += passed;
    if (!isOneStep) return;
    pace.add(passed);
    lastStep = start;
    isFollowed = !waiting().empty();
}

void handle(const Queued& queued) {
    const Queued* const outer = std::exchange(inHand, &queued);
    handle(queued.get());
    inHand = outer;
}

// Until then nobody else had a turn.
bool mustLetPass(const GdkEvent* event) {
    return turnTime > kLongestTurn && isStep(event);
}

// With equal priority each source has its turn.
void arrange() {
    const int priority =
        !events.empty() && mustLetPass(events.front().get()) ? GDK_PRIORITY_REDRAW : GDK_PRIORITY_EVENTS;
    if (g_source_get_priority(turns) != priority) g_source_set_priority(turns, priority);
}

std::deque<Queued>::iterator next() {
    return keepsUsersEvents ? std::ranges::find_if(events, passesUsersEvents, &Queued::get) : events.begin();
}

void eventCame(GdkEvent* event, gpointer) {
    if (event->type == GDK_EXPOSE)
        return handleEvent(event);  // the toolkit is painting: it comes from no queue
    const bool mayPass = keepsUsersEvents ? passesUsersEvents(event) : !mustLetPass(event);
    if (mayPass && next() == events.end()) return handle(event);
    keep(EventPtr(gdk_event_copy(event)));
    arrange();
}

bool isTooLate(const GdkEvent* event) {
    const auto isJoined = [event](const GdkEvent* later) { return isSameStep(event, later); };
    if (keepsUsersEvents || !isStep(event)) return false;
    const auto behind = std::ranges::find_if_not(waiting(), isJoined, &Queued::get) - events.begin();
    return behind * pace.usual() > kMostBehind;
}

gboolean isReady(GSource*, gint* timeout) {
    if (timeout) *timeout = -1;
    return next() != events.end();
}

Queued takeNext() {
    const auto place = next();
    Queued taken = std::move(*place);
    events.erase(place);
    return taken;
}

gboolean handleNext(GSource*, GSourceFunc, gpointer) {
    if (next() == events.end()) return G_SOURCE_CONTINUE;  // a loop inside another source has been here
    if (std::exchange(isFollowed, false)) pace.extendLast(g_get_monotonic_time() - lastStep);
    if (mustLetPass(next()->get())) turnTime = 0;
    Queued queued = takeNext();
    while (isTooLate(queued.get())) queued = takeNext();
    arrange();  // the loop may run inside
    handle(queued);
    arrange();
    return G_SOURCE_CONTINUE;
}

GSourceFuncs turnFunctions = {
    isReady, [](GSource* source) { return isReady(source, nullptr); }, handleNext, nullptr, nullptr, nullptr};

}  // namespace

void start(void (*handle)(GdkEvent*)) {
    if (turns) return;
    handleEvent = handle;
    turns = g_source_new(&turnFunctions, sizeof(GSource));
    g_source_set_can_recurse(turns, TRUE);
    g_source_attach(turns, nullptr);
    gdk_event_handler_set(eventCame, nullptr, nullptr);
}

void takeMovesOf(GtkWidget* view) {
    gdk_window_set_event_compression(gtk_widget_get_window(view), FALSE);
    Reading::follow(gtk_widget_get_frame_clock(view));
}

const std::deque<Queued>& waiting() {
    const Reading reading;
    while (GdkEvent* event = gdk_event_get()) keep(EventPtr(event));
    return events;
}

const MethodAnswer* earlyAnswerTo(const GdkEventKey* event) {
    return inHand && &inHand->event->key == event && inHand->answer ? &*inHand->answer : nullptr;
}

bool isMoveNext() {
    return !waiting().empty() && isMove(events.front().get());
}

void handleOlderKeys() {
    while (!waiting().empty() && isHandedBack(events.front().get()) && next() == events.begin())
        handle(takeNext());
    arrange();
}

void keepUsersEvents(bool on) {
    keepsUsersEvents = on;
    arrange();
}

}  // namespace host::event_queue
