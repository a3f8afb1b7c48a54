#pragma once

#include <cstdint>
#include <map>

#include "peer/base/bytes.h"

namespace peer {

// The fragments that a receive flow holds, on their way to being messages. Neighbours of one message form a
// run, whose two ends know each other: storing costs the same in whatever order fragments come.
class Reassembly {
  public:
    static constexpr size_t kFragmentOverhead = 64;  // so that empty fragments weigh something

    struct Run {
        uint64_t first, last;
        bool begins, ends;  // its message
        bool isComplete() const { return begins && ends; }
    };

    bool isEmpty() const { return fragments_.empty(); }
    size_t bytes() const { return bytes_; }
    size_t weight() const { return bytes_ + fragments_.size() * kFragmentOverhead; }

    Run insert(uint64_t sequenceNumber, uint8_t flags, ByteView data);  // a new number; answers with its run
    Run firstRun() const { return runFrom(fragments_.begin()->first); }
    Bytes take(const Run& run);

  private:
    struct Fragment {
        Bytes data;
        uint8_t flags;
        uint64_t otherEnd;  // of its run, while it is one end
    };

    Run runFrom(uint64_t first) const;

    std::map<uint64_t, Fragment> fragments_;
    size_t bytes_ = 0;
};

}  // namespace peer
