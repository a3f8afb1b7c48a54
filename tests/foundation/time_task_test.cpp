#include "foundation/time_task.h"

#include <gtest/gtest.h>

#include "foundation/clock.h"
#include "platform/headless/headless.h"

namespace {

TEST(TimeTask, StandsStillWhilePaused) {
    host::useRealClock(true);
    volatile int32_t flag = 0;
    auto wait = [](int ms) {
        const uint64_t end = readMicroseconds() + ms * 1000;
        while (readMicroseconds() < end) yieldThread();
    };
    auto raised = [&](int mostMs) {
        for (int ms = 0; ms < mostMs && !flag; ++ms) wait(1);
        return flag == 1;
    };
    TimeTask task;
    task.start(200, const_cast<int32_t*>(&flag));
    wait(20);
    task.pause();
    wait(250);
    EXPECT_FALSE(flag);
    const uint64_t resumed = readMicroseconds();
    task.resume();
    EXPECT_TRUE(raised(5000));
    EXPECT_GE(readMicroseconds() - resumed, 100'000u);

    flag = 0;
    task.start(20, const_cast<int32_t*>(&flag));
    task.stop();
    task.resume();
    wait(60);
    EXPECT_FALSE(flag);
    host::useRealClock(false);
}

}  // namespace
