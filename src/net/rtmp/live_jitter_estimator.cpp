/*
 * Turns the arrival times of messages into a delay for each slot of stream time, then into one
 * weighted average.
 */
#include "net/rtmp/live_jitter_estimator.h"

#include <algorithm>
#include <utility>

void LiveJitterEstimator::addSample(int32_t timestamp, int32_t durationMs, Moment arrival) {
    // The comparison is unsigned, so a timestamp before the slot's start begins a new slot too: -1
    // counts as 4294967295.
    if (slotHasBegun_ && uint32_t(timestamp - slotStart_) >= uint32_t(kSlotMs)) {
        std::shift_right(delays_.begin(), delays_.end(), 1);
        slotsUsed_ = std::min(slotsUsed_ + 1, delays_.size());
        restartSlot();
    }
    if (!std::exchange(slotHasBegun_, true)) slotStart_ = timestamp;
    if (!std::exchange(measuring_, true)) {
        firstArrival_ = arrival;
        firstTimestamp_ = timestamp;
        earliest_ = latest_ = 0;
    }
    const int64_t lateness = arrival - firstArrival_ - int32_t(timestamp - firstTimestamp_);
    earliest_ = std::min(earliest_, lateness);
    latest_ = std::max(latest_, lateness);
    const int64_t delay = latest_ - earliest_ + durationMs;
    // The lower bound is the slot's own value, so within a slot the delay can only grow, even
    // across reset().
    delays_[0] = int32_t(std::clamp<int64_t>(delay, delays_[0], kMaxDelay));
}

int32_t LiveJitterEstimator::estimate() const {
    int64_t sum = 0, weights = 0, weight = 1, older = 0;  // Fibonacci numbers, from the oldest slot on
    // Three slots weigh 1, 1 and 2: delays of 100, 100 and 300 from the oldest on give 800 / 4 =
    // 200.
    for (size_t slot = slotsUsed_; slot--; older = std::exchange(weight, weight + older)) {
        sum += weight * delays_[slot];
        weights += weight;
    }
    return std::max(int32_t(sum / weights), kMinDelay);
}

void LiveJitterEstimator::reset() {
    measuring_ = false;
}

void LiveJitterEstimator::restartSlot() {
    delays_[0] = 0;
    slotHasBegun_ = measuring_ = false;
}
