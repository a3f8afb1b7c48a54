#pragma once

#include <algorithm>

#include "peer/base/timers.h"

namespace peer {

// The rate of a flow and the share of its fragments that arrive, over a window that slides.
class FlowStatistics {
  public:
    explicit FlowStatistics(Milliseconds now) : start_(now) {}

    // `quietRatio` stands for the time in which nothing was counted.
    void account(uint64_t bytes, uint64_t good, uint64_t bad, Milliseconds now, double quietRatio);
    double rate(Milliseconds now) const;  // bytes a second
    double ratio(Milliseconds now, double quietRatio) const;

    uint64_t totalBytes() const { return totalBytes_; }
    bool hasGoodCount() const { return good_ > 0; }

  private:
    Milliseconds age(Milliseconds now) const { return std::max<Milliseconds>(now - start_, 1); }
    double blend(Milliseconds now, double previous, double current, double quiet) const;

    static constexpr Milliseconds kWindow = 5000;

    Milliseconds start_;
    uint64_t bytes_ = 0, good_ = 0, bad_ = 0, totalBytes_ = 0;
    double previousRate_ = 0, previousRatio_ = 1;
};

}  // namespace peer
