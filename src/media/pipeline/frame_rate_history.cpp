/*
 * Measures a stream's rates over its latest frames. A record holds the time since the addition
 * before it, so the first call to add() only starts the clock.
 */
#include "media/pipeline/frame_rate_history.h"

#include "foundation/clock.h"

void FrameRateHistory::add(uint32_t bytes, double window) {
    const Moment now = Moment::now();
    if (lastAddition_) records_.push_front({double(now - *lastAddition_), bytes});
    lastAddition_ = now;
    size_t kept = 0;
    // Goes beyond the window until a frame with bytes is kept: after 20 dropped ones and a window
    // of 15, 21 records stay.
    for (bool hasFrame = false; kept < records_.size() && (double(kept) < window || !hasFrame); ++kept) {
        hasFrame |= records_[kept].bytes != 0;
    }
    records_.resize(kept);
}

FrameRateHistory::Rates FrameRateHistory::rates() const {
    double seconds = 0, bytes = 0, frames = 0;
    for (const Record& record : records_) {
        seconds += record.elapsedMs / 1000.0;
        bytes += record.bytes;
        frames += record.bytes != 0;
    }
    return seconds > 0 ? Rates{frames / seconds, bytes / seconds} : Rates{};
}

bool FrameRateHistory::isNextDue(double framesPerSecond) const {
    if (framesPerSecond <= 0) return false;
    if (!lastAddition_) return true;
    const double interval = 1000 / framesPerSecond, elapsed = double(millisecondsSince(*lastAddition_));
    double sum = elapsed;
    for (const Record& record : records_) sum += record.elapsedMs;
    // At 10 frames a second, records of 120 and 130 and 60 since then make 310, enough for three
    // frames.
    return elapsed >= interval || sum >= interval * double(records_.size() + 1);
}
