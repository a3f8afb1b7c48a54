#pragma once

#include <chrono>
#include <future>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "foundation/platform_thread.h"

namespace host {

// Finds out what devices there are on a thread of its own, as the system may take its time.
template <class Device>
class DeviceSearch {
  public:
    DeviceSearch(std::vector<Device> (*find)(), std::chrono::milliseconds patience)
        : find_(find), patience_(patience) {}

    // Nothing: the system hangs. It is not asked again before it has answered. Whoever doesn't wait gets the
    // answer before, and the next time this one.
    std::optional<std::vector<Device>> ask(bool waits = true) {
        using namespace std::chrono_literals;
        std::unique_lock guard(lock_);
        if (!lastAnswer_.valid() || lastAnswer_.wait_for(0s) == std::future_status::ready) {
            if (lastAnswer_.valid()) known_ = lastAnswer_.get();
            std::packaged_task<std::vector<Device>()> search(find_);
            lastAnswer_ = search.get_future();
            asked_ = std::chrono::steady_clock::now();
            std::thread thread = tryThread(std::move(search));
            if (!thread.joinable()) return lastAnswer_ = {}, std::nullopt;
            thread.detach();
        }
        if (!waits && known_) return known_;
        const auto answer = lastAnswer_;
        const auto end = asked_ + patience_;
        guard.unlock();
        if (answer.wait_until(end) != std::future_status::ready) return std::nullopt;
        return answer.get();
    }

  private:
    std::vector<Device> (*const find_)();
    const std::chrono::milliseconds patience_;
    std::mutex lock_;
    std::shared_future<std::vector<Device>> lastAnswer_;
    std::optional<std::vector<Device>> known_;  // from the answer before
    std::chrono::steady_clock::time_point asked_;
};

}  // namespace host
