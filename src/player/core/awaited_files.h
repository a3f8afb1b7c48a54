#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

// The files that a movie stands still for, while a slow disk gives them: the ids of their streams. They come
// in the order in which they were asked for, and nothing that was asked for later comes before them.
class AwaitedFiles {
  public:
    operator int() const { return int(streams_.size()); }  // how many
    int countBefore(int32_t stream) const {
        return int(std::ranges::lower_bound(streams_, stream) - streams_.begin());
    }
    void add(int32_t stream) { streams_.insert(streams_.begin() + countBefore(stream), stream); }
    void remove(int32_t stream) { streams_.erase(streams_.begin() + countBefore(stream)); }

  private:
    std::vector<int32_t> streams_;  // oldest first
};
