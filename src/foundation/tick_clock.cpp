#include "foundation/tick_clock.h"

#include <algorithm>

#include "foundation/clock.h"

// Where the counter stands still or jumps, on old processors or in a computer that has slept, the clock
// itself is read until the two agree again for a while.
uint64_t TickClock::readClock() {
    constexpr uint64_t kPeriod = 1000, kMeasuredTime = 10'000;       // microseconds
    constexpr double kSlowest = 1.0 / 400, kFastest = 1.0 / 10'000;  // of real counters
    const uint64_t now = readMicroseconds(), ticks = __builtin_ia32_rdtsc();
    const uint64_t last = start_ + (std::min(ticks - startTicks_, validTicks_) * speed_ >> kSpeedBits);
    const double elapsed = double(now - first_),
                 expected = double(ticks - firstTicks_) * microsecondsPerTick_;
    const bool isKnown = microsecondsPerTick_ > 0;
    if (!first_ || (isKnown && std::abs(expected - elapsed) > kPeriod)) {
        first_ = now;
        firstTicks_ = ticks;
        microsecondsPerTick_ = 0;
    } else if (elapsed >= kMeasuredTime) {
        const double speed = elapsed / double(ticks - firstTicks_);
        microsecondsPerTick_ = speed <= kSlowest && speed >= kFastest ? speed : 0;
        if (!microsecondsPerTick_) first_ = 0;
    }
    validTicks_ = microsecondsPerTick_ > 0 ? uint64_t(kPeriod / microsecondsPerTick_) : 0;
    speed_ = uint64_t(microsecondsPerTick_ * double(uint64_t{1} << kSpeedBits));
    startTicks_ = ticks;
    return start_ = std::max(now, last);
}
