/*
 * Holds scripts to a deadline that is looked at when an alarm raises `attention_`. start() moves
 * the deadline at an entry, and judge() compares the clock with it and sets the next alarm. The
 * first overrun grants one more full limit, the next one ends the scripts.
 */
#include "api/integration/watchdog.h"

#include <algorithm>
#include <utility>

#include "foundation/patience.h"
#include "platform/host/clock.h"
#include "vm2/core/core.h"

namespace ork2 {

static_assert(OrkCore::kInterruptDue == 1, "an alarm stores 1");

// Also now and then before that: the user may want to close the window.
void Watchdog::setAlarm(int64_t ms) {
    constexpr int64_t kBetweenLooks = 300;
    alarm_.start(int32_t(std::min(ms, kBetweenLooks)), reinterpret_cast<int32_t*>(&attention_));
}

void Watchdog::startTime(uint64_t now) {
    deadline_ = now + uint64_t(limitMs_) * 1000;
    patience::renewUntil(deadline_);
}

void Watchdog::start(int32_t limitMs) {
    // With the limit unchanged, the alarm set earlier still serves, and judge() renews it.
    const bool isKnown = std::exchange(limitMs_, limitMs) == limitMs;
    warned_ = false;
    startTime(host::microseconds());
    if (!isKnown) setAlarm(limitMs);
}

void Watchdog::pause(bool paused) {
    if (paused) {
        pausedAt_ = host::microseconds();
    } else if (pausedAt_) {
        deadline_ += host::microseconds() - std::exchange(pausedAt_, 0);
    }
}

Watchdog::Verdict Watchdog::judge() {
    const uint64_t now = host::microseconds();
    if (now < deadline_) {
        // Rounded up: 1500 microseconds left make 2 ms, so the alarm does not ring just before the
        // deadline.
        setAlarm(int64_t(deadline_ - now) / 1000 + 1);
        return Verdict::kInTime;
    }
    if (warned_) {
        attention_ |= OrkCore::kInterruptDue;  // for the scripts around this one
        return Verdict::kTerminate;
    }
    warned_ = true;
    startTime(now);
    setAlarm(limitMs_);
    return Verdict::kTimeout;
}

}  // namespace ork2
