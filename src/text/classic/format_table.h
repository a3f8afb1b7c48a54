#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <vector>

// The distinct formats of one field, which cells name by 16-bit indexes. Records never move.
//
// A script may invent formats without end, so records that no cell names any more are used again. Therefore
// an index must be in a cell before the next intern().
template <class Format>
class FormatTable {
  public:
    int32_t size() const { return static_cast<int32_t>(records_.size()); }
    Format& operator[](uint16_t index) { return records_[index]; }
    const Format& operator[](uint16_t index) const { return records_[index]; }
    auto begin() { return records_.begin(); }
    auto end() { return records_.end(); }

    // -1 when the table is full. `markUsed` gets a vector<bool> and sets the indexes that cells name.
    template <class MarkUsed>
    int32_t intern(const Format& format, MarkUsed markUsed) {
        int32_t index = std::find(records_.begin(), records_.end(), format) - records_.begin();
        if (index == size()) {
            index = firstUnused();
            if (index == size() && size() >= sweepAt_) {
                used_.assign(used_.size(), false);
                markUsed(used_);
                const auto live = static_cast<int32_t>(std::count(used_.begin(), used_.end(), true));
                sweepAt_ = std::clamp(2 * live, kFirstSweep, kMost);
                index = firstUnused();
            }
            if (index == kMost) return -1;
            if (index == size()) {
                records_.push_back(format);
                used_.push_back(true);
            } else {
                records_[index] = format;
            }
        }
        used_[index] = true;
        return index;
    }

  private:
    static constexpr int32_t kFirstSweep = 64, kMost = 0x10000;

    int32_t firstUnused() const { return std::find(used_.begin(), used_.end(), false) - used_.begin(); }

    std::deque<Format> records_;
    std::vector<bool> used_;  // false: no cell named it at the last sweep, and nobody has asked for it since
    int32_t sweepAt_ = kFirstSweep;
};
