/*
 * Sets a caller's flag to 1 once a number of milliseconds has passed, unless the alarm is stopped
 * first. startAlarm queues an alarm by its due time and wakes one detached thread, which sleeps
 * until the earliest is due, stores the flag and drops the entry. One mutex guards the queue. An
 * alarm that went off still has to go to stopAlarm, which frees it.
 */
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "foundation/platform_thread.h"
#include "platform/host/clock.h"

namespace host {

struct Alarm {
    std::chrono::steady_clock::time_point due;
    int32_t* flag;
};

namespace {

// One thread serves all alarms. It never ends, so its state is never destroyed.
struct AlarmClock {
    std::mutex mutex;
    std::condition_variable changed;
    std::multimap<std::chrono::steady_clock::time_point, Alarm*> pending;
    bool runs = false;

    // Without a thread the alarms wait until the system gives one.
    void start() {
        if (runs) return;
        std::thread thread = tryThread([this] { run(); });
        runs = thread.joinable();
        if (runs) thread.detach();
    }

    void run() {
        std::unique_lock lock(mutex);
        for (;;) {
            if (pending.empty()) {
                changed.wait(lock);
                continue;
            }
            auto first = pending.begin();
            if (std::chrono::steady_clock::now() < first->first) {
                // wait_until takes the time by reference, and stopAlarm may erase this entry
                // during the wait: hence the copy.
                changed.wait_until(lock, std::chrono::steady_clock::time_point(first->first));
                continue;
            }
            // Stored under the mutex: once stopAlarm has returned, this thread no longer touches
            // the flag.
            __atomic_store_n(first->second->flag, 1, __ATOMIC_RELEASE);
            pending.erase(first);
        }
    }
};

AlarmClock& alarmClock() {
    static AlarmClock* const clock = new AlarmClock;
    return *clock;
}

}  // namespace

Alarm* startAlarm(int ms, int32_t* flag) {
    Alarm* alarm = new Alarm{std::chrono::steady_clock::now() + std::chrono::milliseconds(ms), flag};
    AlarmClock& clock = alarmClock();
    std::lock_guard lock(clock.mutex);
    clock.start();
    clock.pending.emplace(alarm->due, alarm);
    clock.changed.notify_one();
    return alarm;
}

void stopAlarm(Alarm* alarm) {
    AlarmClock& clock = alarmClock();
    {
        std::lock_guard lock(clock.mutex);
        // Alarms may share a due time, so the pointer decides. One that went off is not found.
        auto [from, to] = clock.pending.equal_range(alarm->due);
        for (auto it = from; it != to; ++it)
            if (it->second == alarm) {
                clock.pending.erase(it);
                break;
            }
    }
    delete alarm;
}

}  // namespace host
