/*
 * Checks that a delayed task raises its flag only after its delay in running time, with pauses
 * left out, and that a stopped task cannot be resumed. It needs the real clock, which is switched
 * off again at the end.
 */
#include "foundation/time_task.h"

#include <gtest/gtest.h>

#include <thread>

#include "foundation/clock.h"
#include "platform/headless/headless.h"

namespace {

TEST(TimeTask, StandsStillWhilePaused) {
    host::useRealClock(true);
    int32_t flag = 0;  // another thread raises it
    auto isUp = [&flag] { return __atomic_load_n(&flag, __ATOMIC_ACQUIRE) == 1; };
    auto wait = [](int ms) {
        const uint64_t end = readMicroseconds() + ms * 1000;
        while (readMicroseconds() < end) std::this_thread::yield();
    };
    auto raised = [&](int mostMs) {
        for (int ms = 0; ms < mostMs && !isUp(); ++ms) wait(1);
        return isUp();
    };
    constexpr int kDelayMs = 500, kToleranceMs = 2;
    TimeTask task;
    const uint64_t started = readMicroseconds();
    task.start(kDelayMs, &flag);
    wait(20);
    task.pause();
    const uint64_t paused = readMicroseconds();
    // Longer than the whole delay, so a task that ignored the pause would have raised the flag.
    wait(kDelayMs + 50);
    EXPECT_FALSE(isUp());
    const uint64_t resumed = readMicroseconds();
    task.resume();
    EXPECT_TRUE(raised(5000));
    // Adds the time before the pause to the time since resuming; the sum must reach 498 ms.
    EXPECT_GE(paused - started + readMicroseconds() - resumed, (kDelayMs - kToleranceMs) * 1000u);

    task.start(20, &flag);
    task.stop();
    __atomic_store_n(&flag, 0, __ATOMIC_RELEASE);  // on a busy machine it may have gone off before
    task.resume();
    wait(60);
    EXPECT_FALSE(isUp());
    host::useRealClock(false);
}

}  // namespace
