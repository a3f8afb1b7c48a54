#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "foundation/clock.h"

// The sizes and the times of the frames of about the last second.
class FrameRateHistory {
  public:
    struct Rates {
        double framesPerSecond = 0, bytesPerSecond = 0;
    };

    void add(uint32_t bytes, double window);  // 0 bytes: a frame that was dropped. `window`: frames to keep
    void clear() { *this = {}; }
    Rates rates() const;
    // Whether a frame of this moment keeps to the rate, at once or on average.
    bool isNextDue(double framesPerSecond) const;

  private:
    struct Record {
        double elapsedMs;
        uint32_t bytes;
    };
    std::deque<Record> records_;  // the newest first
    std::optional<Moment> lastAddition_;
};
