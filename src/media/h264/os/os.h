#pragma once

#include <atomic>
#include <climits>
#include <condition_variable>
#include <mutex>

// How far a picture is decoded. One thread signals, any number wait. A picture that ends early, for whatever
// reason, must still signal `kAllLines`, or its readers wait for ever.

class H264Progress {
  public:
    static constexpr int kAllLines = INT_MAX;

    void reset() { lines_.store(0, std::memory_order_relaxed); }  // before the picture's job is handed out
    void signal(int finishedLines);
    int waitFor(int neededLines) {  // tells how many are finished
        if (lines_.load(std::memory_order_acquire) < neededLines) waitSlowly(neededLines);
        return lines_.load(std::memory_order_acquire);
    }

  private:
    void waitSlowly(int neededLines);

    std::atomic<int> lines_ = kAllLines;
    std::mutex mutex_;
    std::condition_variable changed_;
};
