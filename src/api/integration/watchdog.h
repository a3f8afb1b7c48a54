// The time limit of scripts. It counts from the outermost entry into them.
//
// Entries are many and short, so none of them starts or stops an alarm: one alarm stays set, and whoever
// hears it asks whether the time has really run out.
#pragma once

#include <atomic>
#include <cstdint>

#include "foundation/time_task.h"

namespace ork2 {

class Watchdog {
  public:
    enum class Verdict {
        kInTime,
        kTimeout,   // the script gets an error that it may catch, and as much time again
        kTerminate  // that is used up too; every script up to the outermost one is ended
    };

    explicit Watchdog(std::atomic<uint32_t>& attention) : attention_(attention) {}

    void start(int32_t limitMs);
    void pause(bool paused);  // while a dialog waits for the user
    Verdict judge();          // when `attention` has been raised

  private:
    void startTime(uint64_t now);  // also of what the engines do for scripts
    void setAlarm(int64_t ms);

    std::atomic<uint32_t>& attention_;
    TimeTask alarm_;
    int32_t limitMs_ = 0;
    uint64_t deadline_ = 0, pausedAt_ = 0;  // microseconds
    bool warned_ = false;
};

}  // namespace ork2
