#pragma once

#include <cstdint>
#include <map>
#include <memory>

class Movie;
class SecurityContext;

// What a timer calls. Each script machine derives its own record, which is a root region for the function,
// the arguments and the security context that it holds: the timers themselves hold nothing collected.
class TimerCallback {
  public:
    enum class Result {
        kDone,      // the function has run, or there is none any more
        kDeferred,  // the call waits in the player's job list, with a job for `finishFire` behind it
    };

    virtual ~TimerCallback() = default;
    // Runs the function. A script error must not pass through this call, nor through `finish`.
    virtual Result call(int32_t timerId) = 0;
    // After the function: drops its result and runs the actions that it left pending. False when the player
    // is closing, which ends the timer.
    virtual bool finish() = 0;
    // May code of this context cancel the timer?
    virtual bool mayCancel(const SecurityContext* caller) const = 0;
    virtual const SecurityContext* owner() const {
        return nullptr;
    }  // of one that may refuse, for the message
};

// The interval timers of one player, for both script machines; script thread only. Callbacks may add and
// cancel timers, their own too.
class IntervalTimerManager {
  public:
    enum class Cancelled { kYes, kUnknown, kRefused };

    IntervalTimerManager();
    ~IntervalTimerManager();

    // An interval below 1 ms counts as 1. The movie is only compared, never followed. Ids count from 1.
    int32_t add(std::unique_ptr<TimerCallback> callback, double intervalMs, bool repeats, const Movie* movie);
    // A script that forgets its timers must not fill the memory: it gets no more then.
    bool isFull() const { return timers_.size() >= 1 << 16; }
    Cancelled cancel(int32_t id, const SecurityContext* caller);
    const SecurityContext* ownerOf(int32_t id);  // null when cancelled
    void cancelMovie(const Movie* movie);
    void cancelAll();

    // Fires what is due, in order of due time and each timer at most once. The next interval begins when the
    // call is over, so a late timer does not make up for the calls it missed. Inside a callback: nothing.
    void fireDue();
    uint64_t nextDue() const;  // microseconds, as readMicroseconds() has them; without end when there is none

    // Completes a deferred call. Nothing when the timer was cancelled meanwhile.
    void finishFire(int32_t id);

  private:
    struct IntervalTimer;

    IntervalTimer* find(int32_t id);  // null when cancelled
    void finish(IntervalTimer& timer);
    void removeCancelled();

    std::map<int32_t, std::unique_ptr<IntervalTimer>> timers_;
    int32_t lastId_ = 0;
    int running_ = 0;  // calls under way: while there are any, cancelled timers stay allocated
    bool firing_ = false;
};
