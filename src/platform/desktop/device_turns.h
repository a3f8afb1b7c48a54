#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <string>

namespace host {

// Threads that open devices do so one by one for each device. Who waits for one that hangs soon gives up, so
// they are never many, however often movies try again. The threads use it until the program has ended.
class DeviceTurns {
  public:
    // False: it was not done, as the one before is still at it.
    template <class Work>
    bool run(const std::string& device, Work work) {
        std::unique_lock guard(lock_);
        const auto isFree = [&] { return !busy_.contains(device); };
        if (!changed_.wait_for(guard, std::chrono::seconds(1), isFree)) return false;
        busy_.insert(device);
        guard.unlock();
        work();
        guard.lock();
        busy_.erase(device);
        changed_.notify_all();
        return true;
    }

  private:
    std::mutex lock_;  // for what follows
    std::condition_variable changed_;
    std::set<std::string> busy_;
};

}  // namespace host
