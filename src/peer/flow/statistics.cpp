/*
 * Counts go into a window of five seconds. Once that is over, its blended figures are kept as the
 * previous ones, which the next window starts from.
 */
#include "peer/flow/statistics.h"

namespace peer {

void FlowStatistics::account(uint64_t bytes, uint64_t good, uint64_t bad, Milliseconds now,
                             double quietRatio) {
    if (age(now) > kWindow) {
        previousRate_ = rate(now);
        previousRatio_ = ratio(now, quietRatio);
        // At an age of 7000 ms the new window has already run for 2000; beyond 10000 it starts
        // afresh.
        start_ = age(now) > 2 * kWindow ? now : start_ + kWindow;
        bytes_ = good_ = bad_ = 0;
    }
    bytes_ += bytes;
    totalBytes_ += bytes;
    good_ += good;
    bad_ += bad;
}

// The current window's figure fades in while the window fills, and out during one more.
double FlowStatistics::blend(Milliseconds now, double previous, double current, double quiet) const {
    const double windows = double(age(now)) / double(kWindow);
    // With 10000 bytes after 2500 ms the current rate is 4000, and a previous 2000 makes the
    // result 3000.
    if (windows <= 1) return windows * current + (1 - windows) * previous;
    return windows <= 2 ? (2 - windows) * current + (windows - 1) * quiet : quiet;
}

double FlowStatistics::rate(Milliseconds now) const {
    return blend(now, previousRate_, double(bytes_) / double(std::min(age(now), kWindow)) * 1000, 0);
}

double FlowStatistics::ratio(Milliseconds now, double quietRatio) const {
    return blend(now, previousRatio_, bad_ ? double(good_) / (double(good_) + double(bad_)) : 1, quietRatio);
}

}  // namespace peer
