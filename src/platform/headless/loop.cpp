/*
 * Runs the event loop on a clock that moves in steps of one millisecond. `run`, `handleEvents`,
 * `step` and `stepUntil` all lead to `stepOnce`, which moves the clock, makes the calls put off by
 * `later`, tells the watches, fires the timers and pulls sound, in that order. Callbacks may start
 * and stop timers and watches or step the loop again, so calls and watches are walked through in
 * copies, and a timer that is firing is neither entered again nor deleted under its caller.
 */
#include "platform/host/loop.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>
#include <cassert>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"
#include "platform/host/clock.h"

namespace host {

struct Timer {
    double due, period;  // in milliseconds of the clock
    void (*fire)(void*);
    void* arg;
    // `restTimer` moves only `due`; this keeps the time to go back to.
    double regularDue = due;  // without a rest
    bool firing = false, stopped = false;
};

struct Watch {
    std::vector<int> descriptors;
    void (*ready)(void*);
    void* arg;
};

namespace {

std::vector<Timer*> timers;
std::vector<Watch*> watches;
std::vector<std::function<void()>> calls;
bool quitAsked = false;
int firingsCounted = 0;
void (*waitingAct)(void*) = nullptr;
void* waitingArg;

double nowMs() {
    return double(microseconds()) / 1000;
}

Timer* nextDue(double now) {
    Timer* first = nullptr;
    // Of two timers due at the same time the one started first wins, as only an earlier time
    // replaces the choice.
    for (Timer* timer : timers)
        if (!timer->firing && timer->due <= now && (!first || timer->due < first->due)) first = timer;
    return first;
}

void fireDueTimers() {
    const double now = nowMs();
    while (Timer* timer = nextDue(now)) {
        // The next time is set before the callback runs, so a delay that the callback asks for
        // stays in force.
        timer->due += timer->period;
        // Missed periods are dropped, not made up for: with `due` 10, a period of 5 and `now` 30,
        // the sum 15 is past, so the timer is next due at 35.
        if (timer->due <= now) timer->due = now + timer->period;
        timer->regularDue = timer->due;
        timer->firing = true;
        ++firingsCounted;
        timer->fire(timer->arg);
        timer->firing = false;
        // `stopTimer` has already taken it off the list, but left the deletion to this place
        // because `fire` was still running.
        if (timer->stopped) delete timer;
    }
}

void tellWatches() {
    for (const Watch* const watch : std::vector(watches)) {
        const auto isReady = [](int descriptor) {
            pollfd wait{descriptor, POLLIN, 0};
            return ::poll(&wait, 1, 0) > 0;
        };
        // An earlier callback in this round may have stopped and deleted this watch, so the
        // pointer is looked up before it is followed.
        const bool isLeft = std::ranges::count(watches, watch) > 0;
        if (isLeft && std::ranges::any_of(watch->descriptors, isReady)) watch->ready(watch->arg);
    }
}

void stepOnce() {
    moveClock(1000);
    std::vector<std::function<void()>> ready;
    // Calls that are added while these run wait for the next step.
    ready.swap(calls);
    for (auto& call : ready) call();
    tellWatches();
    fireDueTimers();
    pullSound();
}

// Whether another thread runs, or would if the machine had the time.
bool doOthersWork() {
    const std::string own = std::to_string(gettid());
    std::error_code gone;  // they end while this looks
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", gone)) {
        if (thread.path().filename() == own) continue;
        std::ifstream file(thread.path() / "stat");
        std::string line;
        std::getline(file, line);
        // The state letter follows the thread's name, which stands in parentheses and may contain
        // some itself; hence the search from the end. In "12 (a) b) R 1" it finds the R. A thread
        // that has ended gives an empty line and is passed over.
        const size_t name = line.rfind(") ");
        if (name != line.npos && line[name + 2] != 'S') return true;
    }
    return false;
}

// The clock of the tests must not run ahead of them. Some never rest: these are waited for once.
void letOthersWork() {
    constexpr int kPatienceMs = 2000;
    // Kept between calls: once 2000 is reached, each further call pauses for 1 ms and gives up,
    // until a look finds all others at rest and sets it back to 0.
    static int waitedMs = 0;
    do {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (!doOthersWork()) {
            waitedMs = 0;
            return;
        }
    } while (++waitedMs < kPatienceMs);
}

}  // namespace

void later(std::function<void()> call) {
    calls.push_back(std::move(call));
}

bool start(int&, char**) {
    assert(script_thread::isCurrent());
    becomeMainThread();
    signal(SIGPIPE, SIG_IGN);
    return true;
}

void run() {
    assert(script_thread::isCurrent());
    while (!quitAsked) stepOnce();
    // Reset so that `run` can be called again; a `quit` that comes before `run` makes it return
    // without a step.
    quitAsked = false;
}

void quit() {
    assert(script_thread::isCurrent());
    quitAsked = true;
}

void whenDisplayIsLost(void (*)(void*), void*) {}

void handleEvents(int ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (waitingAct) waitingAct(waitingArg);
    step(ms);
}

void whileWaiting(void (*act)(void*), void* arg) {
    waitingAct = act;
    waitingArg = arg;
}

Timer* startTimer(double firstMs, double periodMs, void (*fire)(void*), void* arg) {
    assert(script_thread::isCurrent());
    // A period of at least 1 ms puts the next time past `now`; with 0, `fireDueTimers` would find
    // the same timer due for ever.
    Timer* timer = new Timer{nowMs() + firstMs, std::max(periodMs, 1.0), fire, arg};
    timers.push_back(timer);
    return timer;
}

void delayTimer(Timer* timer, double ms) {
    assert(script_thread::isCurrent());
    timer->regularDue = timer->due = nowMs() + ms;
}

// `untilMs` is a time of the clock, not a duration. With a regular time of 100, resting until 150
// gives 150, and a later call with 0 brings back 100.
void restTimer(Timer* timer, double untilMs) {
    timer->due = std::max(timer->regularDue, untilMs);
}

void stopTimer(Timer* timer) {
    assert(script_thread::isCurrent());
    if (!timer) return;
    std::erase(timers, timer);
    if (timer->firing)
        timer->stopped = true;
    else
        delete timer;
}

int firings() {
    return std::exchange(firingsCounted, 0);
}

void step(int ms) {
    script_thread::clearUnusedStack();  // or its words would lie between the frames of all that follows
    for (; ms > 0; --ms) stepOnce();
}

Watch* startWatch(const std::vector<int>& descriptors, void (*ready)(void*), void* arg) {
    watches.push_back(new Watch{descriptors, ready, arg});
    return watches.back();
}

void stopWatch(Watch* watch) {
    std::erase(watches, watch);
    delete watch;
}

bool stepUntil(bool (*done)(void*), void* arg, int maxMs) {
    script_thread::clearUnusedStack();
    for (; maxMs > 0; --maxMs) {
        if (done(arg)) return true;
        letOthersWork();
        stepOnce();
    }
    // Asked once more, as the last step may have finished it; with `maxMs` 0 this is the only
    // question.
    return done(arg);
}

}  // namespace host
