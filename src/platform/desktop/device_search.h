#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "foundation/platform_thread.h"
#include "platform/host/device_place.h"

namespace host {

// Finds out what devices there are on a thread of its own, as the system may take its time. It looks on as
// long as somebody asks now and then. The thread uses it until the program has ended.
template <class Device>
class DeviceSearch {
  public:
    DeviceSearch(std::vector<Device> (*find)(), std::chrono::milliseconds patience)
        : find_(find), patience_(patience) {}

    // What it has found last; `afresh`: what there is now. Nothing: the system hangs. Only the first question
    // and fresh ones may take longer than anybody notices, and those that come while there is no device.
    std::optional<std::vector<Device>> ask(bool afresh = false) {
        std::unique_lock guard(lock_);
        askedAt_ = Clock::now();
        if (!isWaitedFor_ && (afresh || !isLooking_)) {
            isWaitedFor_ = true;
            waitedSince_ = askedAt_;
            changed_.notify_all();
        }
        if (!isLooking_) {
            std::thread thread = tryThread([this] { look(); });
            if (!thread.joinable()) return known_;
            thread.detach();
            isLooking_ = true;
        }
        // Where there was none, the user may have plugged one in before he has asked again.
        const auto patienceNow = afresh || !known_ ? patience_ : known_->empty() ? kForNewDevice : kUnnoticed;
        changed_.wait_until(guard, waitedSince_ + std::min(patience_, patienceNow),
                            [&] { return !isWaitedFor_; });
        return known_;
    }

    std::optional<Device> find(const DevicePlace& place) {
        const std::vector<Device> devices = ask().value_or(std::vector<Device>());
        const int index = place.in(namesOf(devices));
        return index < 0 ? std::nullopt : std::optional(devices[size_t(index)]);
    }

    static std::vector<std::string> namesOf(const std::vector<Device>& devices) {
        std::vector<std::string> names;
        for (const Device& device : devices) names.push_back(device.name);
        return names;
    }

  private:
    using Clock = std::chrono::steady_clock;
    using Milliseconds = std::chrono::milliseconds;
    static constexpr Milliseconds kUnnoticed{100}, kForNewDevice{1000};  // that a question may take
    static constexpr Milliseconds kBetweenLooks{500}, kAfterQuestion{2000};

    void look() {
        std::unique_lock guard(lock_);
        while (Clock::now() < askedAt_ + kAfterQuestion) {
            guard.unlock();
            std::vector<Device> found = find_();
            guard.lock();
            known_ = std::move(found);
            isWaitedFor_ = false;
            changed_.notify_all();
            changed_.wait_for(guard, kBetweenLooks, [&] { return isWaitedFor_; });
        }
        isLooking_ = false;
    }

    std::vector<Device> (*const find_)();
    const std::chrono::milliseconds patience_;
    std::mutex lock_;  // for what follows
    std::condition_variable changed_;
    std::optional<std::vector<Device>> known_;
    bool isLooking_ = false, isWaitedFor_ = false;
    Clock::time_point askedAt_, waitedSince_;
};

}  // namespace host
