/*
 * Reads the POSIX clocks as microseconds or milliseconds, and puts the calling thread to sleep.
 */
#include "platform/host/clock.h"

#include <time.h>

namespace host {
namespace {

timespec read(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return now;
}

}  // namespace

uint64_t microseconds() {
    const timespec now = read(CLOCK_MONOTONIC);
    return uint64_t(now.tv_sec) * 1'000'000 + now.tv_nsec / 1000;
}

double wallClockMs() {
    const timespec now = read(CLOCK_REALTIME);
    return double(now.tv_sec) * 1000 + now.tv_nsec / 1'000'000;
}

void sleepMs(int ms) {
    if (ms <= 0) return;
    // 1500 gives 1 s and 500'000'000 ns; nanosleep refuses a nanosecond part of a whole second.
    const timespec time = {ms / 1000, ms % 1000 * 1'000'000L};
    nanosleep(&time, nullptr);
}

}  // namespace host
