#pragma once

#include <cstddef>

#include "peer/base/timers.h"

// How long a session waits for an answer and how much it sends ahead of one: numbers alone, no packets.
namespace peer {

class RoundTrip {
  public:
    void addSample(Milliseconds time);
    void forget() { measured_ = false; }  // on a new path the next sample starts afresh
    void backOff();

    Milliseconds smoothed() const { return smoothed_; }
    Milliseconds variance() const { return variance_; }
    Milliseconds timeout() const { return timeout_; }

  private:
    bool measured_ = false;
    Milliseconds smoothed_ = 200, variance_ = 0;
    Milliseconds rawTimeout_ = 3000, timeout_ = 3000;
};

// The square root of 2, near enough: the factor by which waits grow.
constexpr Milliseconds lengthened(Milliseconds wait) {
    return wait * 1414 / 1000;
}

class CongestionWindow {
  public:
    enum class Growth { kNormal, kGentle };  // gentle beside time-critical traffic

    size_t size() const { return size_; }

    void onAcknowledged(size_t inFlightBefore, size_t inFlightNow, Growth growth);
    void onLoss(size_t inFlightBefore, bool sendsTimeCritical);
    void onTimeout(bool hadDataInFlight);

  private:
    static constexpr size_t kSmallest = 3072;

    size_t size_ = kSmallest;
    size_t slowStartThreshold_ = 0x3fffffff;
    size_t accumulator_ = 0;  // acknowledged bytes that have not yet earned a step
};

}  // namespace peer
