#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class IntervalTimer;
class MovieThread;
class SecurityContext;

// What a timer calls. Each script machine derives its own record, which is a root region for the function,
// the arguments and the security context it holds: the timer itself holds nothing collected.
class TimerCallback {
  public:
    enum class Result {
        done,      // the function has run, or could not be found
        deferred,  // the call waits in the player's job list, behind it a job that calls `finishFire`
    };

    virtual ~TimerCallback() = default;
    // Runs the function. A script error must not pass through this call.
    virtual Result call(IntervalTimer& timer) = 0;
    // After the function: drops its result and runs actions that it left pending. False when the player is
    // closing: the timer then does not start again.
    virtual bool finish() = 0;
    // May code of this context cancel the timer?
    virtual bool mayCancel(const SecurityContext* caller) const = 0;
};

class IntervalTimer {
  public:
    const int32_t id;
    MovieThread* const movie;  // only compared, never followed

    // Completes a fired timer: `TimerCallback::finish`, then the interval starts again from now. Jobs keep
    // the id and ask `IntervalTimerManager::find` for the timer, because it may have been cancelled
    // meanwhile.
    void finishFire();

  private:
    friend class IntervalTimerManager;
    IntervalTimer(int32_t id, MovieThread* movie, std::unique_ptr<TimerCallback> callback, double intervalMs,
                  bool repeats);

    std::unique_ptr<TimerCallback> callback;
    uint64_t interval;  // microseconds
    uint64_t due;
    bool repeats;
    bool waiting = false;  // a deferred call has not finished
    bool cancelled = false;
};

// The interval timers of one player, for both script machines; script thread only. Timers may be added and
// cancelled while others fire, also by their own callbacks.
class IntervalTimerManager {
  public:
    enum class Cancelled { yes, unknown, refused };

    // An interval below 1 ms counts as 1. Ids count from 1 and are not used again.
    int32_t add(std::unique_ptr<TimerCallback> callback, double intervalMs, bool repeats, MovieThread* movie);
    Cancelled cancel(int32_t id, const SecurityContext* caller);
    void cancelMovie(const MovieThread* movie);
    void cancelAll();
    IntervalTimer* find(int32_t id) const;  // null when cancelled

    // Fires what is due, in order of due time, each timer at most once. A call from inside a callback does
    // nothing.
    void fireDue();

  private:
    void removeCancelled();

    std::vector<std::unique_ptr<IntervalTimer>> timers;
    int32_t lastId = 0;
    bool firing = false;
};
