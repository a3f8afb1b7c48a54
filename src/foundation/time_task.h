#pragma once

#include <cstdint>

#include "platform/host/clock.h"

// Raises a flag once, some time from now, also while the script thread is busy. The time can stand still in
// between. The flag must live until the task is stopped or gone.
class TimeTask {
  public:
    TimeTask() = default;
    ~TimeTask() { stop(); }
    TimeTask(const TimeTask&) = delete;
    TimeTask& operator=(const TimeTask&) = delete;

    void start(int32_t delayMs, int32_t* flag);  // the flag becomes 1
    void pause();
    void resume();  // for the time that was left
    void stop();

  private:
    host::Alarm* alarm_ = nullptr;
    int32_t* flag_ = nullptr;
    int64_t leftMs_ = 0;
    uint64_t startedAt_ = 0;  // microseconds
};
