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
    TimeTask task;
    task.start(200, &flag);
    wait(20);
    task.pause();
    wait(250);
    EXPECT_FALSE(isUp());
    const uint64_t resumed = readMicroseconds();
    task.resume();
    EXPECT_TRUE(raised(5000));
    EXPECT_GE(readMicroseconds() - resumed, 100'000u);

    __atomic_store_n(&flag, 0, __ATOMIC_RELEASE);
    task.start(20, &flag);
    task.stop();
    task.resume();
    wait(60);
    EXPECT_FALSE(isUp());
    host::useRealClock(false);
}

}  // namespace
