#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "foundation/clock.h"

// A device by its name, and by how many of the same name come before it. Lists of devices have it at
// different numbers: the system's changes when others are plugged in or out, and each player has its own.
struct DevicePlace {
    // -1: it is not there now. Of too few with its name it is the last.
    int in(const std::vector<std::string>& names) const {
        int found = -1;
        for (size_t i = 0, seen = 0; i < names.size() && seen <= namesakes; ++i) {
            if (names[i] != name) continue;
            found = int(i);
            ++seen;
        }
        return found;
    }
    auto operator<=>(const DevicePlace&) const = default;

    std::string name;
    size_t namesakes;
};

// The devices that scripts can choose from. One that comes later takes the number of one that has gone, else
// the next.
class DeviceNames {
  public:
    // A search takes time, and movies may ask in each frame: who asks again and again never waits for it.
    const std::vector<std::string>& update(std::vector<std::string> (*search)(bool waits)) {
        constexpr int32_t kPauseMs = 1000, kOftenMs = 2 * kPauseMs;
        const int64_t pause = millisecondsSince(searchedAt_);
        if (pause < kPauseMs) return names_;
        const std::vector<std::string> found = search(pause > kOftenMs);
        for (const std::string& name : found) {
            if (std::ranges::count(names_, name) >= std::ranges::count(found, name)) continue;
            const auto gone = std::ranges::find_if(names_, [&](const std::string& known) {
                return std::ranges::count(found, known) < std::ranges::count(names_, known);
            });
            if (gone == names_.end()) {
                names_.push_back(name);
            } else {
                *gone = name;
            }
        }
        searchedAt_ = Moment::now();
        return names_;
    }
    DevicePlace at(int index) const {
        const std::string& name = names_[size_t(index)];
        return {name, size_t(std::count(names_.begin(), names_.begin() + index, name))};
    }
    int indexOf(const DevicePlace& place) const { return place.in(names_); }

    // The number of the default device: the one that the user has chosen takes it over once it is there.
    int defaultIndex(const std::string& chosen) {
        const auto found = std::ranges::find(names_, chosen);
        if (found != names_.end()) defaultIndex_ = int(found - names_.begin());
        return defaultIndex_;
    }

  private:
    std::vector<std::string> names_;
    int defaultIndex_ = 0;
    Moment searchedAt_;
};
