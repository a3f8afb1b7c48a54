#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "foundation/clock.h"

// How much of a live stream to hold back so that it plays without gaps: as much as the messages' arrival has
// lately varied against their timestamps. That is measured in slots of stream time; the newer a slot, the
// more it counts.
class LiveJitterEstimator {
  public:
    static constexpr int32_t kMinDelay = 120, kMaxDelay = 3000;  // milliseconds

    void addSample(int32_t timestamp, int32_t durationMs, Moment arrival);
    int32_t estimate() const;

    void reset();        // the stream pauses: what comes next is not compared with what came before
    void restartSlot();  // and the current slot forgets what it has seen

  private:
    static constexpr int32_t kSlotMs = 10000;

    std::array<int32_t, 16> delays_ = {};  // the current slot's first
    size_t slotsUsed_ = 1;
    int32_t slotStart_ = 0;
    bool slotHasBegun_ = false, measuring_ = false;
    // The first message that is measured, and how much later than by its timestamp the others came.
    Moment firstArrival_;
    int32_t firstTimestamp_ = 0;
    int64_t earliest_ = 0, latest_ = 0;
};
