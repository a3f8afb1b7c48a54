/*
 * Runs at most one host alarm towards a flag; while paused it keeps just the milliseconds left,
 * and `flag_` tells a paused task from a stopped one.
 */
#include "foundation/time_task.h"

#include <algorithm>

void TimeTask::start(int32_t delayMs, int32_t* flag) {
    stop();
    flag_ = flag;
    leftMs_ = delayMs;
    resume();
}

void TimeTask::resume() {
    if (alarm_ || !flag_) return;
    startedAt_ = host::microseconds();
    // A pause that comes after the alarm was due leaves less than zero.
    alarm_ = host::startAlarm(static_cast<int>(std::max<int64_t>(leftMs_, 0)), flag_);
}

void TimeTask::pause() {
    if (!alarm_) return;
    host::stopAlarm(alarm_);
    alarm_ = nullptr;
    leftMs_ -= static_cast<int64_t>(host::microseconds() - startedAt_) / 1000;
}

void TimeTask::stop() {
    pause();
    flag_ = nullptr;
}
