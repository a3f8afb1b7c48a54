/*
 * Derives the timeout from measured round trips, and the number of bytes that may be in flight
 * from acknowledgements, losses and timeouts. Below slowStartThreshold_ the window normally grows
 * by what was acknowledged, otherwise by a fixed gain for each step.
 */
#include "peer/session/congestion.h"

#include <algorithm>

namespace peer {
namespace {

constexpr Milliseconds kShortestTimeout = 250, kLongestBackOff = 10'000;

constexpr size_t kWindowAfterTimeout = 1024;
constexpr size_t kLargeFlight = 67'200;  // above it a loss costs an eighth of the window, not half
constexpr size_t kStepsInWindow = 16, kSmallestStep = 64, kLargestStep = 4800;
constexpr size_t kNormalGain = 48, kGentleGain = 16;  // for each step
constexpr size_t kLargestIncrease = 1500;

}  // namespace

void RoundTrip::addSample(Milliseconds time) {
    // Needs the old mean, so it comes before smoothed_ changes. A first sample of 100 gives a
    // variance of 50 and a raw timeout of 100 + 200 + 1 = 301.
    variance_ =
        measured_ ? (3 * variance_ + std::max(smoothed_, time) - std::min(smoothed_, time)) / 4 : time / 2;
    smoothed_ = std::max<Milliseconds>(measured_ ? (7 * smoothed_ + time) / 8 : time, 1);
    measured_ = true;
    rawTimeout_ = smoothed_ + 4 * variance_ + 1;
    timeout_ = std::max(rawTimeout_, kShortestTimeout);
}

void RoundTrip::backOff() {
    timeout_ = std::min(lengthened(timeout_) + 1, std::max(rawTimeout_, kLongestBackOff));
}

void CongestionWindow::onAcknowledged(size_t inFlightBefore, size_t inFlightNow, Growth growth) {
    if (size_ > inFlightBefore) return;  // only a window that was full has been put to the test
    const size_t acknowledged = inFlightBefore - std::min(inFlightNow, inFlightBefore);
    size_t increase = acknowledged;
    if (growth == Growth::kGentle || size_ >= slowStartThreshold_) {
        const size_t step = std::clamp(size_ / kStepsInWindow, kSmallestStep, kLargestStep);
        accumulator_ += acknowledged;
        // A window of 16000 has steps of 1000: 2500 acknowledged bytes make two steps, or 96 bytes
        // at the normal gain, and 500 carry over.
        increase = accumulator_ / step * (growth == Growth::kGentle ? kGentleGain : kNormalGain);
        accumulator_ %= step;
    }
    size_ = std::max(size_ + std::min(increase, kLargestIncrease), kSmallest);
}

void CongestionWindow::onLoss(size_t inFlightBefore, bool sendsTimeCritical) {
    const bool mild = sendsTimeCritical || inFlightBefore > kLargeFlight;
    // 40000 in flight leaves 20000, 80000 leaves 70000.
    size_ = slowStartThreshold_ = std::max(mild ? inFlightBefore * 7 / 8 : inFlightBefore / 2, kSmallest);
    accumulator_ = 0;
}

void CongestionWindow::onTimeout(bool hadDataInFlight) {
    // A timeout can raise the threshold but not lower it.
    slowStartThreshold_ = std::max(size_ * 3 / 4, slowStartThreshold_);
    size_ = hadDataInFlight ? kWindowAfterTimeout : kSmallest;
    accumulator_ = 0;
}

}  // namespace peer
