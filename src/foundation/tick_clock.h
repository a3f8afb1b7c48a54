#pragma once

#include <cstdint>

// readMicroseconds for one thread that asks very often. In between readings of that clock it goes by the
// processor's counter, which costs a third. It does not run backwards.
class TickClock {
  public:
    uint64_t microseconds() {
        const uint64_t ticks = __builtin_ia32_rdtsc() - startTicks_;
        if (ticks >= validTicks_) [[unlikely]]
            return readClock();
        return start_ + (ticks * speed_ >> kSpeedBits);
    }

  private:
    static constexpr int kSpeedBits = 40;  // behind the point of speed_

    uint64_t readClock();

    uint64_t startTicks_ = 0, validTicks_ = 0;  // 0: how fast it counts is not known
    uint64_t speed_ = 0;                        // microseconds for each tick
    uint64_t start_ = 0;                        // microseconds
    uint64_t firstTicks_ = 0, first_ = 0;       // when both were read for the first time
    double microsecondsPerTick_ = 0;
};
