#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

namespace peer {

// A set of 64-bit numbers as ranges that neither overlap nor touch. Both ends belong to a range, and one
// whose end is below its start is empty. Work goes by ranges, never by numbers: a peer chooses those.
class RangeSet {
  public:
    using Ranges = std::map<uint64_t, uint64_t>;  // start, end

    const Ranges& ranges() const { return ranges_; }
    bool isEmpty() const { return ranges_.empty(); }
    size_t rangeCount() const { return ranges_.size(); }
    uint64_t lowest() const { return isEmpty() ? 0 : ranges_.begin()->first; }
    uint64_t highest() const { return isEmpty() ? 0 : ranges_.rbegin()->second; }
    bool containsValue(uint64_t value) const;

    void add(uint64_t value) { addRange(value, value); }
    void addRange(uint64_t start, uint64_t end);
    uint64_t removeRange(uint64_t start, uint64_t end);  // how many numbers went

  private:
    Ranges::iterator firstEndingAtOrAfter(uint64_t value);

    Ranges ranges_;
};

}  // namespace peer
