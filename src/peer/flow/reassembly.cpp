/*
 * Collects fragments in any order and joins neighbours into runs. insert() returns the run that
 * the new fragment now belongs to, and take() removes a run and returns its data.
 */
#include "peer/flow/reassembly.h"

#include "peer/flow/flow.h"

namespace peer {

Reassembly::Run Reassembly::insert(uint64_t sequenceNumber, uint8_t flags, ByteView data) {
    uint64_t first = sequenceNumber, last = sequenceNumber;
    // Only the two ends of a run hold a valid otherEnd, and a neighbour is always such an end. If
    // 5 arrives between 3-4 and 6-7, 4 leads to 3 and 6 to 7, and then 3 and 7 are pointed at each
    // other.
    const auto before = fragments_.find(sequenceNumber - 1), after = fragments_.find(sequenceNumber + 1);
    if (flags & kMorePrecedes && before != fragments_.end() && before->second.flags & kMoreFollows)
        first = before->second.otherEnd;
    if (flags & kMoreFollows && after != fragments_.end() && after->second.flags & kMorePrecedes)
        last = after->second.otherEnd;

    // The number must not be held already: emplace() would keep the old fragment while bytes_
    // counted the new data.
    fragments_.emplace(sequenceNumber, Fragment{Bytes(data), flags, sequenceNumber});
    bytes_ += data.size();
    fragments_.at(first).otherEnd = last;
    fragments_.at(last).otherEnd = first;
    return runFrom(first);
}

Reassembly::Run Reassembly::runFrom(uint64_t first) const {
    const Fragment& start = fragments_.at(first);
    return {first, start.otherEnd, !(start.flags & kMorePrecedes),
            !(fragments_.at(start.otherEnd).flags & kMoreFollows)};
}

// The run must still be held in full, as find() is not checked.
Bytes Reassembly::take(const Run& run) {
    auto fragment = fragments_.find(run.first);
    Bytes data = std::move(fragment->second.data);
    while ((fragment = fragments_.erase(fragment)) != fragments_.end() && fragment->first <= run.last)
        data += fragment->second.data;
    bytes_ -= data.size();
    return data;
}

}  // namespace peer
