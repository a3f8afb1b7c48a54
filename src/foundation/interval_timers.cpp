/*
 * Keeps timers by id, calls those whose time has come and removes them once nobody can still hold
 * a pointer to them. `fireDue` calls each due callback; a finished call goes through `finish` at
 * once, a deferred one when `finishFire` comes with its id. Cancelling only marks a timer while
 * `running_` is above zero, and `removeCancelled` frees the marked ones afterwards.
 */
#include "foundation/interval_timers.h"

#include <algorithm>
#include <cassert>
#include <vector>

#include "foundation/clock.h"
#include "memory/script_thread.h"

struct IntervalTimerManager::IntervalTimer {
    int32_t id;
    const Movie* movie;
    std::unique_ptr<TimerCallback> callback;
    uint64_t interval;  // microseconds, like `due`: the millisecond clock wraps
    bool repeats;
    uint64_t due;
    bool cancelled = false;

    void restart() { due = readMicroseconds() + interval; }
};

IntervalTimerManager::IntervalTimerManager() = default;
IntervalTimerManager::~IntervalTimerManager() = default;

int32_t IntervalTimerManager::add(std::unique_ptr<TimerCallback> callback, double intervalMs, bool repeats,
                                  const Movie* movie) {
    assert(script_thread::isCurrent());
    // The cap keeps the conversion to microseconds in range: 1e15 ms is 1e18, well below the limit
    // of uint64_t, with room to add the clock.
    constexpr double kLongest = 1e15;
    // The comparison also catches NaN.
    double ms = intervalMs >= 1 ? std::min(intervalMs, kLongest) : 1;
    auto timer = std::make_unique<IntervalTimer>(
        IntervalTimer{++lastId_, movie, std::move(callback), uint64_t(ms * 1000), repeats, 0});
    timer->restart();
    timers_.emplace(lastId_, std::move(timer));
    return lastId_;
}

IntervalTimerManager::IntervalTimer* IntervalTimerManager::find(int32_t id) {
    auto found = timers_.find(id);
    return found == timers_.end() || found->second->cancelled ? nullptr : found->second.get();
}

IntervalTimerManager::Cancelled IntervalTimerManager::cancel(int32_t id, const SecurityContext* caller) {
    assert(script_thread::isCurrent());
    IntervalTimer* timer = find(id);
    if (!timer) {
        return Cancelled::kUnknown;
    }
    // Asked before anything changes, so a refused timer runs on. `cancelMovie` and `cancelAll` do
    // not ask.
    if (!timer->callback->mayCancel(caller)) {
        return Cancelled::kRefused;
    }
    timer->cancelled = true;
    if (running_ == 0) {
        timers_.erase(id);
    }
    return Cancelled::kYes;
}

const SecurityContext* IntervalTimerManager::ownerOf(int32_t id) {
    const IntervalTimer* timer = find(id);
    return timer ? timer->callback->owner() : nullptr;
}

void IntervalTimerManager::cancelMovie(const Movie* movie) {
    for (auto& [id, timer] : timers_) {
        timer->cancelled |= timer->movie == movie;
    }
    removeCancelled();
}

void IntervalTimerManager::cancelAll() {
    for (auto& [id, timer] : timers_) {
        timer->cancelled = true;
    }
    removeCancelled();
}

void IntervalTimerManager::fireDue() {
    assert(script_thread::isCurrent());
    // In a nested call, the timer being called would still be due and would fire again.
    if (firing_) {
        return;
    }
    uint64_t now = readMicroseconds();
    // Timers added by a callback wait for the next `fireDue`. The plain pointers stay valid
    // because nothing is erased while `running_` is raised.
    std::vector<IntervalTimer*> due;
    for (auto& [id, timer] : timers_) {
        if (timer->due <= now) {
            due.push_back(timer.get());
        }
    }
    if (due.empty()) {
        return;
    }
    // Timers due at the same moment keep the order of the map, which is by id.
    std::stable_sort(due.begin(), due.end(), [](auto* a, auto* b) { return a->due < b->due; });

    // No guard resets these two, so an exception from a callback would leave `firing_` set and
    // stop all later firing.
    firing_ = true;
    running_++;
    for (IntervalTimer* timer : due) {
        // An earlier callback of this round may have cancelled it.
        if (timer->cancelled) {
            continue;
        }
        if (timer->callback->call(timer->id) == TimerCallback::Result::kDone) {
            finish(*timer);
        } else if (timer->repeats) {
            timer->restart();  // goes on even when the player drops its list of jobs
        } else {
            timer->due = UINT64_MAX;  // has fired; `finishFire` ends it
        }
    }
    running_--;
    firing_ = false;
    removeCancelled();
}

uint64_t IntervalTimerManager::nextDue() const {
    uint64_t next = UINT64_MAX;
    for (const auto& [id, timer] : timers_) {
        if (!timer->cancelled) {
            next = std::min(next, timer->due);
        }
    }
    return next;
}

void IntervalTimerManager::finishFire(int32_t id) {
    assert(script_thread::isCurrent());
    if (IntervalTimer* timer = find(id)) {
        // The callback may cancel its own timer; the count keeps the record allocated until
        // `finish` has restarted it.
        running_++;
        finish(*timer);
        running_--;
        removeCancelled();
    }
}

void IntervalTimerManager::finish(IntervalTimer& timer) {
    // The callback stands first in the "&&" so that it also runs for timers that do not repeat.
    bool goesOn = timer.callback->finish() && timer.repeats;
    timer.cancelled |= !goesOn;
    timer.restart();
}

void IntervalTimerManager::removeCancelled() {
    if (running_ == 0) {
        std::erase_if(timers_, [](const auto& entry) { return entry.second->cancelled; });
    }
}
